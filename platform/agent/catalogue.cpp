#include "catalogue.h"

#include <future>
#include <mutex>
#include <vector>

#include "agent/data_management.h"
#include "core/common/dynamic_caster.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/threads/event.h"
#include "por/access/unit_match.h"
#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/for_each.h"
#include "por/memory/default_unit_factory.h"
#include "por/traits_and_properties.h"
#include "tasks/job_control.h"
#include "tasks/messages.h"
#include "unit_file.h"

namespace Dml {
namespace {

using Por::View::Unit;

class ReportJob final : public Async::Job {
public:
    void Reserved2() override {}
    void Reserved3() override {}
    void Cancel() override { canceled.Set(); }

    Common::Event canceled{true, false};
};

// What the mask names of an object. A composite has its traits in any case.
std::unique_ptr<Por::Construction::Unit> CopyMasked(const Unit& source, const Unit& mask) {
    auto& factory = Por::Util::GetDefaultUnitFactory();
    if (!Por::Util::IsComposite(source) || !Por::Util::IsComposite(mask))
        return Por::Util::CopyUnit(source, factory);
    auto copy = factory.CreateComposite();
    Por::Util::ApplyTraits(source, *copy, factory);
    Por::ForEach(Por::Util::GetCompositeValue(mask), [&](const Por::View::Property& wanted) {
        if (auto* const found = Por::Util::FindProperty(source, wanted.Name()))
            Por::Util::AddProperty(*copy, wanted.Name(), CopyMasked(found->Unit(), wanted.Unit()),
                                   factory);
    });
    return copy;
}

class Catalogue final : public Core::Component,
                        public Common::DynamicCasterImpl,
                        public PostOffice,
                        public ObjectRegistry {
public:
    explicit Catalogue(const std::string& folder) : path_(folder + "/catalogue.json") {
        RegisterInterface<PostOffice>(*this);
        RegisterInterface<ObjectRegistry>(*this);
    }

    uint32_t GetVersion() override { return 1; }

    std::shared_ptr<Async::Job> Report(RequestOrigin, const Query& query,
                                       const std::shared_ptr<ReportReader>& reader,
                                       Async::ActionHandler& handler) override {
        const auto job = std::make_shared<ReportJob>();
        auto report = std::async(
            std::launch::async, [this, job, query = query, reader = reader, &handler]() mutable {
                // Who hears of the end may take down all that the report used.
                const Common::Error result = Run(*job, std::move(query), std::move(reader));
                handler.Completed(result);
            });
        const std::lock_guard lock(mutex_);
        std::erase_if(reports_, [](const std::future<void>& ended) {
            return ended.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        });
        reports_.push_back(std::move(report));
        return job;
    }

private:
    Common::Error Run(ReportJob& job, const Query query,
                      const std::shared_ptr<ReportReader> reader) const {
        try {
            const auto objects = ReadUnitFile(path_);
            const Unit* const mask = query.Options && Por::Util::HasTrait(*query.Options, "Mask")
                                         ? &Por::Util::GetUniqueTraitByName(*query.Options, "Mask")
                                         : nullptr;
            Por::ForEach(Por::GetArrayValue(*objects), [&](const Unit& object) {
                if (const auto* pause =
                        Por::Util::FindValue<const Por::View::ScalarValue<uint32_t>>(object))
                    return job.canceled.Wait(pause->Get() * 1000);
                if (job.canceled.Wait(0)) return true;
                if (!query.Pattern || Por::MatchUnit(object, *query.Pattern))
                    reader->Read(mask ? CopyMasked(object, *mask).get() : &object);
                return false;
            });
        } catch (...) {
            const Common::Error error = Common::ConvertAnyExceptionToError();
            Common::TraceErrorAtLevel4(error);
            return error;
        }
        return job.canceled.Wait(0) ? Common::Error(Messages::AsyncCanceled) : Common::Error();
    }

    const std::string path_;
    std::mutex mutex_;
    std::vector<std::future<void>> reports_;  // their destructors wait
};

}  // namespace
}  // namespace Dml

std::unique_ptr<Core::Component> OpenCatalogue(const std::string& folder) {
    return std::make_unique<Dml::Catalogue>(folder);
}
