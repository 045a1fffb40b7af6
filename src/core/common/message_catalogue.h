#pragma once

#include "core/common/message_id.h"

namespace Common {

// The text of a message in the user's language. The first call of the process loads the catalogue
// from the module's resources; without a valid one the process aborts. The text is never freed.
// Null for the thread that loads the catalogue, while it does. Leaves errno as it was.
const char16_t* GetMessageText(MessageId id);

// Whether the text lies inside the loaded catalogue, and so need not be copied to be kept.
bool IsCatalogueText(const void* text);

}  // namespace Common
