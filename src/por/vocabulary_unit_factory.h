#pragma once
#include "por/unit_factory.h"
namespace Por::Construction {
inline UnitFactory& GetDefaultVocabularyUnitFactory() {
    static const auto factory = CreateInMemoryUnitFactory();
    return *factory;
}
}  // namespace Por::Construction
