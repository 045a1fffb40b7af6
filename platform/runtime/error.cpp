#include "core/common/error.h"

// The one definition that gives Common::Error its type information and its table of operations.
void Common::Error::DummyVirtualMethod() {}
