#include "por/memory/construction_registry.h"

#include <map>

namespace Por {

void RegisterConstructionFunction(const Common::String& type_name, ConstructionStep* step) {
    static auto& steps = *new std::map<Common::String, ConstructionStep*>;
    steps[type_name] = step;
}

}  // namespace Por
