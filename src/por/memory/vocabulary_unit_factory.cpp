#include "por/memory/vocabulary_unit_factory.h"

#include <memory>
#include <unordered_set>

#include "por/memory/in_memory_unit_factory.h"
#include "por/memory/unit_holder.h"
#include "por/memory/vocabulary.h"
#include "por/module_error.h"

namespace Por::Construction {
namespace {

struct TitleHash {
    size_t operator()(const Title& title) const { return title.GetHash(); }
};

// What the vocabulary holds lives as long as the process: units refer to it without a count, which
// all threads would write to. Null for what is not in it.
template <class Set>
const typename Set::value_type* Find(const Set& set, const typename Set::value_type& wanted) {
    const auto found = set.find(wanted);
    return found == set.end() ? nullptr : &*found;
}

const Title* FindName(const Title& name) {
    static const auto& names =
        *new std::unordered_set<Title, TitleHash>(kVocabularyNames.begin(), kVocabularyNames.end());
    return Find(names, name);
}

const Common::String* FindValue(const Common::String& value) {
    static const auto& values = *[] {
        auto* made = new std::unordered_set<Common::String>;
        for (const char* text : kVocabularyValues) made->insert(Common::Utf16FromUtf8(text));
        return made;
    }();
    return Find(values, value);
}

class VocabularyStringValue final : public ComplexValue<Common::String> {
public:
    explicit VocabularyStringValue(const Common::String& shared) : shared_(shared) {}

    const Common::String& Get() const override { return own_ ? *own_ : shared_; }
    void Set(const Common::String& text) override {
        own_ = std::make_unique<const Common::String>(text);
    }

private:
    const Common::String& shared_;
    std::unique_ptr<const Common::String> own_;  // once another text was set
};

class VocabularyTraitHolder final : public View::Trait {
public:
    VocabularyTraitHolder(const Title& name, std::unique_ptr<View::Unit> unit)
        : name_(name), unit_(std::move(unit)) {
        if (!unit_) throw ModuleError(Messages::NullUnit);
    }

    const Title& Name() const override { return name_; }
    const View::Unit& Unit() const override { return *unit_; }

private:
    const Title& name_;
    const std::unique_ptr<View::Unit> unit_;
};

class VocabularyPropertyHolder final : public Property {
public:
    VocabularyPropertyHolder(const Title& name, std::unique_ptr<Construction::Unit> unit)
        : name_(name), unit_(std::move(unit)) {
        if (!unit_) throw ModuleError(Messages::NullUnit);
    }

    const Title& Name() const override { return name_; }
    const View::Unit& Unit() const override { return *unit_; }
    Construction::Unit& Unit() override { return *unit_; }

private:
    const Title& name_;
    const std::unique_ptr<Construction::Unit> unit_;
};

class VocabularyUnitFactory final : public InMemoryUnitFactory {
public:
    std::unique_ptr<Unit> CreateString(const Common::String& value) override {
        if (const Common::String* shared = FindValue(value))
            return std::make_unique<Object<VocabularyStringValue>>(*shared);
        return InMemoryUnitFactory::CreateString(value);
    }
    std::unique_ptr<View::Trait> CreateTrait(const Title& name,
                                             std::unique_ptr<Unit> unit) override {
        if (const Title* shared = FindName(name))
            return std::make_unique<VocabularyTraitHolder>(*shared, std::move(unit));
        return InMemoryUnitFactory::CreateTrait(name, std::move(unit));
    }
    std::unique_ptr<Property> CreateProperty(const Title& name,
                                             std::unique_ptr<Unit> unit) override {
        if (const Title* shared = FindName(name))
            return std::make_unique<VocabularyPropertyHolder>(*shared, std::move(unit));
        return InMemoryUnitFactory::CreateProperty(name, std::move(unit));
    }
};

}  // namespace

std::unique_ptr<UnitFactory> CreateVocabularyUnitFactory() {
    return std::make_unique<VocabularyUnitFactory>();
}

UnitFactory& GetDefaultVocabularyUnitFactory() {
    static auto& factory = *new VocabularyUnitFactory;  // used until the very end
    return factory;
}

}  // namespace Por::Construction
