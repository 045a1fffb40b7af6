#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/common/shared_blob.h"
#include "core/common/source_location.h"
#include "por/access/const_unit.h"

namespace Async {
class ActionHandler;
class Job;
}  // namespace Async

// The agent's catalogue of plans, backups and whatever else it manages. The order of fields and of
// virtual functions is part of the interface.
namespace Dml {

constexpr uint32_t kPostOfficeId = 272;
constexpr uint32_t kObjectRegistryId = 273;

// The code that asks.
struct RequestOrigin {
    explicit RequestOrigin(const Common::SourceLocation& location)
        : LocationId(location.id), File(location.file ? location.file : ""), Line(location.line) {}

    uint64_t LocationId;
    std::string File;
    uint32_t Line;
    Common::SharedBlob Data;  // nothing here fills it
};

// Which objects are wanted, and how. An accessor that denotes no unit leaves its part empty.
struct Query {
    Query(const Por::ConstUnit& pattern, const Por::ConstUnit& options)
        : Pattern(pattern.GetShared()), Options(options.GetShared()) {}

    std::shared_ptr<const Por::View::Unit> Pattern;  // as MatchUnit reads it
    std::shared_ptr<const Por::View::Unit> Options;  // a composite, whose traits are the options
};

// Takes the objects of a report. The agent chooses the thread.
class ReportReader {
public:
    ReportReader() = default;
    ReportReader(const ReportReader&) = delete;
    virtual ~ReportReader() = default;

    virtual void Read(const Por::View::Unit* object) = 0;  // lasts for the call; may be null
    virtual void Read(const Por::ConstUnit& object) { Read(object.GetShared().get()); }
};

class PostOffice {
public:
    virtual ~PostOffice() = default;
    virtual void Reserved2() {}

    // Starts a report. The reader gets its objects, then the handler its end, once; all that may
    // happen before this returns.
    virtual std::shared_ptr<Async::Job> Report(RequestOrigin origin, const Query& query,
                                               const std::shared_ptr<ReportReader>& reader,
                                               Async::ActionHandler& handler) = 0;
};

class ObjectRegistry {  // whoever makes reports has to have it; nothing here calls it
public:
    virtual ~ObjectRegistry() = default;
};

}  // namespace Dml
