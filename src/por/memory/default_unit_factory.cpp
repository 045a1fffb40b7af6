#include "por/memory/default_unit_factory.h"

#include "por/memory/in_memory_unit_factory.h"

namespace Por::Util {

Construction::UnitFactory& GetDefaultUnitFactory() {
    static auto& factory = *new Construction::InMemoryUnitFactory;  // used until the very end
    return factory;
}

}  // namespace Por::Util
