#include "service/catalogue_changes.h"

using namespace Dml::Operation;

[[maybe_unused]] static const bool registered =
    Por::RegisterDtoObjects<Definition, CreateObject, UpdateObject, DeleteObject, UpdateByPattern,
                            DeleteByPattern, StoreOrUpdate, StoreOrConsolidate, CreateIfNotExist,
                            ConsolidateIfExists, BatchOperation>();
