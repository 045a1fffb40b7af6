#pragma once

#include <memory>
#include <vector>

#include "por/module_error.h"
#include "por/unit_factory.h"

namespace Por::Util {

// Makes units of a sequence of events; UnitBuilderHandle says in which order.
class UnitAccumulator {
public:
    explicit UnitAccumulator(Construction::UnitFactory& factory) : factory_(factory) {
        frames_.emplace_back();
    }

    // The value of the open item; `create` makes its unit, unless the value is ignored.
    template <class Create>
    void AddValue(Create create) {
        if (!IgnoresValues()) Place(create());
    }
    void BeginArray();
    void Property(const Title& name);
    void Trait(const Title& name);
    void End();
    std::unique_ptr<Construction::Unit> Result() { return std::move(completed_); }

private:
    // What an open item stands for. The new ones own their unit; the others change one in place.
    enum class FrameKind {
        Root,
        NewProperty,
        ExistingProperty,
        ExistingArray,  // an existing property whose elements are rewritten one by one
        NewTrait,
        NewElement,
        ExistingElement,
    };

    struct Frame {
        FrameKind kind = FrameKind::Root;
        Title name;                          // of a property or a trait
        Construction::Unit* unit = nullptr;  // none until the first value
        std::unique_ptr<Construction::Unit> own;
        uint64_t next_element = 0;  // of an existing array

        void Take(std::unique_ptr<Construction::Unit> value) {
            own = std::move(value);
            unit = own.get();
        }
    };

    bool IgnoresValues() const;
    void Place(std::unique_ptr<Construction::Unit> value);
    void PushElement(std::unique_ptr<Construction::Unit> value);
    void AssignToExisting(const View::Unit& value);
    Construction::Unit& GetOpenUnit();

    Construction::UnitFactory& factory_;
    std::vector<Frame> frames_;  // the first is the root, the last the open item
    std::unique_ptr<Construction::Unit> completed_;
};

}  // namespace Por::Util
