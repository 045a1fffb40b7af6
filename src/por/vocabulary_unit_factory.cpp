#include "por/vocabulary_unit_factory.h"

#include <mutex>
#include <unordered_set>

#include "por/in_memory_unit_factory.h"
#include "por/module_error.h"
#include "por/object.h"
#include "por/vocabulary.h"

namespace Por::Construction {
namespace {

struct TitleHash {
    size_t operator()(const Title& title) const { return title.GetHash(); }
};
using Titles = std::unordered_set<Title, TitleHash>;

// Names and texts that stay where they are; whoever refers to one keeps all of them alive.
class StringVocabulary : public std::enable_shared_from_this<StringVocabulary> {
public:
    StringVocabulary() {
        for (const char* value : kVocabularyValues) values_.insert(Common::Utf16FromUtf8(value));
    }

    std::shared_ptr<const Title> GetName(const Title& name) {
        auto found = names_.find(name);  // without the lock: these never change
        if (found == names_.end()) {
            const std::lock_guard lock(mutex_);
            found = run_time_names_.insert(name).first;
        }
        return {shared_from_this(), &*found};
    }

    // Null for a text that is not in the vocabulary.
    std::shared_ptr<const Common::String> FindValue(const Common::String& value) {
        const auto found = values_.find(value);
        if (found == values_.end()) return nullptr;
        return {shared_from_this(), &*found};
    }

private:
    const Titles names_{kVocabularyNames.begin(), kVocabularyNames.end()};
    std::unordered_set<Common::String> values_;
    std::mutex mutex_;
    Titles run_time_names_;
};

class VocabularyStringValue final : public ComplexValue<Common::String> {
public:
    explicit VocabularyStringValue(std::shared_ptr<const Common::String> text)
        : text_(std::move(text)) {}

    const Common::String& Get() const override { return *text_; }
    void Set(const Common::String& text) override {
        text_ = std::make_shared<const Common::String>(text);
    }

private:
    std::shared_ptr<const Common::String> text_;
};

class VocabularyTraitHolder final : public View::Trait {
public:
    VocabularyTraitHolder(std::shared_ptr<const Title> name, std::unique_ptr<View::Unit> unit)
        : name_(std::move(name)), unit_(std::move(unit)) {
        if (!unit_) throw ModuleError(Messages::NullUnit);
    }

    const Title& Name() const override { return *name_; }
    const View::Unit& Unit() const override { return *unit_; }

private:
    const std::shared_ptr<const Title> name_;
    const std::unique_ptr<View::Unit> unit_;
};

class VocabularyPropertyHolder final : public Property {
public:
    VocabularyPropertyHolder(std::shared_ptr<const Title> name,
                             std::unique_ptr<Construction::Unit> unit)
        : name_(std::move(name)), unit_(std::move(unit)) {
        if (!unit_) throw ModuleError(Messages::NullUnit);
    }

    const Title& Name() const override { return *name_; }
    const View::Unit& Unit() const override { return *unit_; }
    Construction::Unit& Unit() override { return *unit_; }

private:
    const std::shared_ptr<const Title> name_;
    const std::unique_ptr<Construction::Unit> unit_;
};

class VocabularyUnitFactory final : public InMemoryUnitFactory {
public:
    std::unique_ptr<Unit> CreateString(const Common::String& value) override {
        auto shared = vocabulary_->FindValue(value);
        if (!shared) return InMemoryUnitFactory::CreateString(value);
        return std::make_unique<Object<VocabularyStringValue>>(std::move(shared));
    }
    std::unique_ptr<View::Trait> CreateTrait(const Title& name,
                                             std::unique_ptr<Unit> unit) override {
        return std::make_unique<VocabularyTraitHolder>(vocabulary_->GetName(name), std::move(unit));
    }
    std::unique_ptr<Property> CreateProperty(const Title& name,
                                             std::unique_ptr<Unit> unit) override {
        return std::make_unique<VocabularyPropertyHolder>(vocabulary_->GetName(name),
                                                          std::move(unit));
    }

private:
    const std::shared_ptr<StringVocabulary> vocabulary_ = std::make_shared<StringVocabulary>();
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
