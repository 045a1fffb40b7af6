#include "tasks/progress.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <type_traits>
#include <utility>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/threads/mutex.h"
#include "tasks/disposable.h"

namespace VizOdiziv {
namespace {

class Unit;

// What is settled about a unit when it is made.
struct UnitTraits {
    double total = 0;
    std::optional<double> size_limit = {};
    uint32_t finalize_method = 0;

    std::weak_ptr<Unit> parent = {};
    std::shared_ptr<Unit> kept_parent = {};  // null where the parent may go before the unit
    bool counts = true;                      // false: the parent was full when the unit was added
    bool tracked = false;                    // the parent waits for its Finalize, or calls it
    bool refuses_second_finalize = false;

    std::shared_ptr<ProgressHandler> handler = {};  // of the root and of units with a name
    uint32_t steps = 100;
    std::shared_ptr<RootProgressHandler> root_handler = {};  // null below the root
};

// Any unit of a tree. Users see one of its two interfaces: a unit is either advanced or divided.
//
// A subunit keeps its parent alive. But a parent keeps the subunits that it tracks: there the
// handles that users hold keep the parent instead.
class Unit final : public ProgressUnit,
                   public ProgressCompositeUnit,
                   public std::enable_shared_from_this<Unit>,
                   private Disposable {
public:
    // One mutex for the whole tree, held while a change travels up.
    Unit(std::shared_ptr<Common::Mutex> mutex, UnitTraits traits)
        : mutex_(std::move(mutex)), traits_(std::move(traits)) {
        if (traits_.handler) traits_.handler->SetProgress(0, traits_.steps);
    }
    ~Unit() override;

    double GetTotal() override;
    double GetCurrent() override;
    void SetCurrent(double value) override;
    void IncreaseCurrent(double delta) override;
    void Finalize(const Common::Error& error) override;

    ProgressUnitType GetUnitType() override;
    double GetSize() override;
    std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(const Common::String& name,
                                                               double size) override {
        return Add<ProgressCompositeUnit>({}, name, size);
    }
    std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(uint32_t finalize_method,
                                                               const Common::String& name,
                                                               double size) override {
        return Add<ProgressCompositeUnit>(finalize_method, name, size);
    }
    std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(const Common::String& name,
                                                               double size,
                                                               double size_limit) override {
        return Add<ProgressCompositeUnit>({}, name, size, size_limit);
    }
    std::shared_ptr<ProgressCompositeUnit> AddCompositeSubunit(uint32_t finalize_method,
                                                               const Common::String& name,
                                                               double size,
                                                               double size_limit) override {
        return Add<ProgressCompositeUnit>(finalize_method, name, size, size_limit);
    }
    std::shared_ptr<ProgressUnit> AddSubunit(const Common::String& name, double size) override {
        return Add<ProgressUnit>({}, name, size);
    }
    std::shared_ptr<ProgressUnit> AddSubunit(uint32_t finalize_method, const Common::String& name,
                                             double size) override {
        Common::CheckExpression(!(finalize_method & PUFM_CHILDREN_DRIVEN),
                                "!(finalizeMethod & PUFM_CHILDREN_DRIVEN)");
        return Add<ProgressUnit>(finalize_method, name, size);
    }

private:
    void OnChangedCurrent(double value);
    void OnChangedSubunits(double total_change, double current_change);
    void TellParent();
    void ReportStep();

    template <class Interface>
    std::shared_ptr<Interface> Add(std::optional<uint32_t> finalize_method,
                                   const Common::String& name, double size,
                                   std::optional<double> size_limit = {}, Common::Here here = {});
    std::shared_ptr<ProgressHandler> CreateUnitProgressObserver(const Common::String& name);
    std::shared_ptr<Unit> Track(const std::shared_ptr<Unit>& subunit);

    void End();
    void Complete();
    void OnChildFinalized(const std::shared_ptr<Unit>& subunit, const Common::Error& error);
    void InvokeSafely(void (Unit::*step)());

    const std::shared_ptr<Common::Mutex> mutex_;
    const UnitTraits traits_;

    double current_ = 0;
    double told_current_ = 0;  // what the parent has counted
    double subunits_total_ = 0;
    double subunits_current_ = 0;
    uint32_t last_step_ = 0;

    std::set<std::shared_ptr<Unit>> tracked_subunits_;
    Common::Error error_;     // so far
    bool finalized_ = false;  // Finalize was called
    bool ended_ = false;      // End was called, by Finalize or because the subunits ended
};

// How much of the total is done, from 0 to 1.
double GetFraction(double current, double total) {
    return total > 0 ? std::max(0.0, std::min(1.0, current / total)) : 0.0;
}

// ---- A change travels up ---------------------------------------------------------------------

void Unit::SetCurrent(double value) {
    const Common::MutexGuard guard(*mutex_);
    OnChangedCurrent(std::min(traits_.total, std::max(0.0, value)));
}

void Unit::IncreaseCurrent(double delta) {
    const Common::MutexGuard guard(*mutex_);
    SetCurrent(current_ + delta);
}

// The unit's own handler hears of it first, that of the root last.
void Unit::OnChangedCurrent(double value) {
    EnsureNotDisposed();
    current_ = value;
    ReportStep();
    TellParent();
}

// Also of changes that it missed because a handler failed.
void Unit::TellParent() {
    if (!traits_.counts) return;
    const double change = current_ - std::exchange(told_current_, current_);
    if (const auto parent = traits_.parent.lock()) parent->OnChangedSubunits(0, change);
}

void Unit::OnChangedSubunits(double total_change, double current_change) {
    subunits_total_ += total_change;
    subunits_current_ += current_change;
    const double size = traits_.size_limit.value_or(subunits_total_);
    OnChangedCurrent(traits_.total * GetFraction(subunits_current_, size));
}

void Unit::ReportStep() {
    if (!traits_.handler) return;
    const double steps = traits_.steps * GetFraction(current_, traits_.total);
    const auto step = static_cast<uint32_t>(std::floor(steps + 0.5));
    if (std::exchange(last_step_, step) != step) traits_.handler->SetProgress(step, traits_.steps);
}

// ---- Subunits --------------------------------------------------------------------------------

template <class Interface>
std::shared_ptr<Interface> Unit::Add(std::optional<uint32_t> finalize_method,
                                     const Common::String& name, double size,
                                     std::optional<double> size_limit, Common::Here here) {
    const Common::MutexGuard guard(*mutex_);
    EnsureNotDisposed(here);

    UnitTraits added{.total = std::max(0.0, size),
                     .size_limit = size_limit,
                     .finalize_method = finalize_method.value_or(0),
                     .parent = weak_from_this()};
    const bool driven = (traits_.finalize_method & PUFM_CHILDREN_DRIVEN) ||
                        (added.finalize_method & PUFM_PARENT_DRIVEN);
    if (!driven) added.kept_parent = shared_from_this();
    added.tracked = driven && finalize_method.has_value();  // also with the method 0
    added.counts = !(traits_.size_limit && subunits_total_ >= *traits_.size_limit);
    added.handler = CreateUnitProgressObserver(name);
    added.refuses_second_finalize =
        added.tracked || (std::is_same_v<Interface, ProgressUnit> && added.handler);

    const auto subunit = std::make_shared<Unit>(mutex_, std::move(added));
    if (subunit->traits_.counts) OnChangedSubunits(subunit->traits_.total, 0);
    return subunit->traits_.tracked ? Track(subunit) : subunit;
}

// The handler for a new unit below this one; null without a name. The root makes it, so this fails
// below a unit that has ended. The errors show the name of this function.
std::shared_ptr<ProgressHandler> Unit::CreateUnitProgressObserver(const Common::String& name) {
    EnsureNotDisposed();
    if (traits_.root_handler)
        return name.empty() ? nullptr : traits_.root_handler->CreateUnitProgressHandler(name);
    const auto parent = traits_.parent.lock();
    Common::CheckExpression(parent != nullptr, "observer");
    return parent->CreateUnitProgressObserver(name);
}

// Keeps the subunit until its Finalize. The result is the handle for its user.
std::shared_ptr<Unit> Unit::Track(const std::shared_ptr<Unit>& subunit) {
    struct Handle {
        std::shared_ptr<Unit> parent;
        std::shared_ptr<Unit> subunit;  // goes first
    };
    const auto handle = std::make_shared<Handle>(Handle{shared_from_this(), subunit});
    tracked_subunits_.insert(subunit);
    return {handle, subunit.get()};
}

// ---- The end ---------------------------------------------------------------------------------

// A unit that its subunits have ended is still waited for by its parent, until its own Finalize.
void Unit::Finalize(const Common::Error& error) {
    const Common::MutexGuard guard(*mutex_);
    if (std::exchange(finalized_, true) && traits_.refuses_second_finalize)
        throw Common::Error(Messages::ObjectInvalid);
    if (!ended_) error_ = error;
    End();
    if (!traits_.tracked) return;
    if (const auto parent = traits_.parent.lock())
        parent->OnChildFinalized(shared_from_this(), error);
}

// First the subunits that end with this unit, which still counts them; then the unit itself.
void Unit::End() {
    if (std::exchange(ended_, true)) return;
    const auto subunits = tracked_subunits_;  // each leaves the set when it ends
    for (const auto& subunit : subunits) {
        if ((subunit->traits_.finalize_method & PUFM_PARENT_DRIVEN) && !subunit->finalized_)
            subunit->Finalize(error_);
    }
    Complete();
}

// From here on the unit is invalid, and complete to its parent.
void Unit::Complete() {
    if (!Dispose()) return;
    current_ = traits_.total;
    TellParent();
    ReportStep();
    if (traits_.handler) traits_.handler->Finalize(error_);
}

void Unit::OnChildFinalized(const std::shared_ptr<Unit>& subunit, const Common::Error& error) {
    tracked_subunits_.erase(subunit);
    if (ended_ || !(traits_.finalize_method & PUFM_CHILDREN_DRIVEN)) return;
    error_ = Common::AppendErrorChain(error_, error);
    if (tracked_subunits_.empty()) End();
}

// Completes the unit also when its end failed halfway. The subunits that are left have no handle
// any more, but others may still hold their subunits.
Unit::~Unit() {
    InvokeSafely(&Unit::End);
    InvokeSafely(&Unit::Complete);
    for (const auto& subunit : tracked_subunits_) subunit->InvokeSafely(&Unit::End);
}

void Unit::InvokeSafely(void (Unit::*step)()) {
    const Common::MutexGuard guard(*mutex_);
    Common::TraceExceptionOf([&] { (this->*step)(); });
}

// ---- Questions -------------------------------------------------------------------------------

double Unit::GetTotal() {
    EnsureNotDisposed();
    return traits_.total;
}

double Unit::GetCurrent() {
    const Common::MutexGuard guard(*mutex_);
    EnsureNotDisposed();
    return current_;
}

ProgressUnitType Unit::GetUnitType() {
    EnsureNotDisposed();
    return traits_.size_limit ? PUT_SIZE_LIMITED : PUT_UNLIMITED;
}

double Unit::GetSize() {
    const Common::MutexGuard guard(*mutex_);
    EnsureNotDisposed();
    return traits_.size_limit.value_or(subunits_total_);
}

class PlainRootProgressHandler final : public RootProgressHandler, private Disposable {
public:
    explicit PlainRootProgressHandler(ShowProgress show) : show_(std::move(show)) {}

    void SetProgress(uint32_t current, uint32_t total) override {
        EnsureNotDisposed();
        show_(current, total);
    }
    void Finalize(const Common::Error&) override {
        EnsureNotDisposed();
        Dispose();
    }
    std::shared_ptr<ProgressHandler> CreateUnitProgressHandler(const Common::String&) override {
        EnsureNotDisposed();
        return CreateNullUnitProgressHandler();
    }

private:
    const ShowProgress show_;
};

}  // namespace

std::shared_ptr<ProgressCompositeUnit> CreateRootProgressUnit(
    std::shared_ptr<RootProgressHandler> handler, uint32_t steps) {
    return std::make_shared<Unit>(
        std::make_shared<Common::Mutex>(),
        UnitTraits{.total = 1, .handler = handler, .steps = steps, .root_handler = handler});
}

std::shared_ptr<RootProgressHandler> CreateRootProgressHandler(ShowProgress show) {
    return std::make_shared<PlainRootProgressHandler>(std::move(show));
}

std::shared_ptr<RootProgressHandler> CreateNullRootProgressHandler() {
    return CreateRootProgressHandler([](uint32_t, uint32_t) {});
}

std::shared_ptr<ProgressHandler> CreateNullUnitProgressHandler() {
    return CreateNullRootProgressHandler();
}

std::shared_ptr<ProgressUnit> CreateNullProgressUnit() {
    return CreateRootProgressUnit(CreateNullRootProgressHandler(), 100)->AddSubunit({}, 1);
}

}  // namespace VizOdiziv
