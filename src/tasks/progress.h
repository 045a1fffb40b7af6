#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "core/common/error.h"

// Progress of a long operation as a tree. Each unit has a total, its share of its parent, and a
// current amount; a composite unit's current amount follows from those of its subunits. The root
// tells its handler each whole step.
//
// Any thread may use any unit. The handlers are called one at a time for each tree, by whoever
// causes the change; what they throw comes out of that call. A unit ends with Finalize, or when it
// is released. Once it has ended its operations throw "The object is invalid.", and so do changes
// of its subunits; a second Finalize throws that or does nothing.
namespace VizOdiziv {

class ProgressUnitView {
public:
    virtual ~ProgressUnitView() = default;
    virtual double GetTotal() = 0;
    virtual double GetCurrent() = 0;
};

// A unit that its user advances. The current amount stays within 0 and the total.
class ProgressUnit : public ProgressUnitView {
public:
    virtual void SetCurrent(double value) = 0;
    virtual void IncreaseCurrent(double delta) = 0;

    // Ends the unit with the outcome of its work; to its parent it is then complete.
    virtual void Finalize(const Common::Error& error) = 0;
};

enum ProgressUnitType : uint32_t { PUT_SIZE_LIMITED = 0, PUT_UNLIMITED = 1 };

// How the end of a unit goes along with that of its parent or its subunits; bits.
enum ProgressUnitFinalizeMethod : uint32_t {
    PUFM_PARENT_DRIVEN = 1,    // the subunit ends when its parent ends
    PUFM_CHILDREN_DRIVEN = 2,  // the composite ends, with the errors of its subunits, once each
                               // that was added with a finalize method has had its Finalize
};

// A unit made of subunits, which share its total in proportion to their sizes. Whoever holds a
// subunit keeps the composite alive as well, unless that is driven by its children and the subunit
// was added without a method.
class ProgressCompositeUnit : public ProgressUnitView {
public:
    virtual ProgressUnitType GetUnitType() = 0;
    virtual double GetSize() = 0;

    // A subunit with a name gets a progress handler of its own. With a size limit the subunit
    // counts its own subunits against that limit, and those beyond it no more; without one, against
    // the sum of their sizes.
    virtual std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(const Common::String& name,
                                                                       double size) = 0;
    virtual std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(uint32_t finalize_method,
                                                                       const Common::String& name,
                                                                       double size) = 0;
    virtual std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(const Common::String& name,
                                                                       double size,
                                                                       double size_limit) = 0;
    virtual std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(uint32_t finalize_method,
                                                                       const Common::String& name,
                                                                       double size,
                                                                       double size_limit) = 0;
    virtual std::shared_ptr<ProgressUnit> AddSubunit(const Common::String& name, double size) = 0;
    virtual std::shared_ptr<ProgressUnit> AddSubunit(uint32_t finalize_method,
                                                     const Common::String& name, double size) = 0;

    virtual void Finalize(const Common::Error& error) = 0;
};

// Shows progress to somebody: `current` of `total` steps, and the outcome at the end.
class ProgressHandler {
public:
    virtual ~ProgressHandler() = default;
    virtual void SetProgress(uint32_t current, uint32_t total) = 0;
    virtual void Finalize(const Common::Error& error) = 0;
};

class RootProgressHandler : public ProgressHandler {
public:
    virtual std::shared_ptr<ProgressHandler> CreateUnitProgressHandler(
        const Common::String& name) = 0;
};

// The root of a new tree. Its handler hears of step 0 at once and then of each new step; at the end
// of the last one and the outcome.
std::shared_ptr<ProgressCompositeUnit> CreateRootProgressUnit(
    std::shared_ptr<RootProgressHandler> handler, uint32_t steps);

// A handler that shows the steps of the root, and nothing of its named subunits.
using ShowProgress = std::function<void(uint32_t current, uint32_t total)>;
std::shared_ptr<RootProgressHandler> CreateRootProgressHandler(ShowProgress show);

// Handlers and a unit that accept everything and show it to nobody.
std::shared_ptr<RootProgressHandler> CreateNullRootProgressHandler();
std::shared_ptr<ProgressHandler> CreateNullUnitProgressHandler();
std::shared_ptr<ProgressUnit> CreateNullProgressUnit();

}  // namespace VizOdiziv
