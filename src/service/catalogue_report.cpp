#include "service/catalogue_report.h"

#include "por/traits_and_properties.h"
#include "service/messages.h"

namespace Dml {
namespace {

class ReportAction final : public Async::Action {
public:
    ReportAction(const std::shared_ptr<ServiceHolder>& holder, PostOffice& post_office,
                 const RequestOrigin& origin, const Query& query, ReportReader& reader)
        : holder_(holder),
          post_office_(post_office),
          origin_(origin),
          query_(query),
          reader_(&reader, [](ReportReader*) {}) {}

    std::shared_ptr<Async::Job> Perform(Async::ActionHandler& handler) override {
        const auto job = post_office_.Report(origin_, query_, reader_, handler);
        return Async::BindToJobLife(Async::BindToJobLife(job, reader_), holder_);
    }

private:
    const std::shared_ptr<ServiceHolder> holder_;
    PostOffice& post_office_;
    const RequestOrigin origin_;
    const Query query_;
    const std::shared_ptr<ReportReader> reader_;  // the caller's: the agent cannot release it
};

}  // namespace

std::shared_ptr<ServiceHolder> CreateServiceHolder(PostOffice* post_office,
                                                   ObjectRegistry* object_registry,
                                                   Por::Construction::UnitFactory* unit_factory) {
    return std::make_shared<ServiceHolder>(post_office, object_registry, unit_factory);
}

PostOffice& RequirePostOffice(const ServiceHolder& holder, Common::Here here) {
    if (holder.post_office) return *holder.post_office;
    throw Common::Error(Common::RaisedText(Messages::ServiceHolderLacks, here), "PostOffice");
}

Query SetMask(const Query& query, std::unique_ptr<Por::Construction::Unit> mask,
              Por::Construction::UnitFactory& factory) {
    auto options = Por::Util::CopyCompositeOrCreate(query.Options.get(), factory);
    Por::Util::AddTrait(*options, "Mask", std::move(mask), factory);
    Query masked(query);
    masked.Options = std::move(options);
    return masked;
}

std::unique_ptr<Async::Action> Report(const std::shared_ptr<ServiceHolder>& holder,
                                      const RequestOrigin& origin, const Query& query,
                                      ReportReader& reader) {
    return std::make_unique<ReportAction>(holder, RequirePostOffice(*holder), origin, query,
                                          reader);
}

}  // namespace Dml
