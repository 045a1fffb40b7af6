#include "hostdeck/requests/catalogue.h"

#include <algorithm>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/locations.h"
#include "hostdeck/requests/messages.h"
#include "hostdeck/server/management_server.h"
#include "por/copy_unit.h"
#include "por/for_each.h"
#include "por/traits_and_properties.h"
#include "por/value_type.h"
#include "service/catalogue_report.h"
#include "service/service_holder.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Guid;
using Common::String;
using Common::TraceErrorAtLevel4;
using Common::TraceTextAtLevel1;
using Common::Utf16FromUtf8;

namespace {

// The application that the add-on's plans name, and the command of backup activities.
constexpr char16_t kApplicationId[] = u"8F0372E1-9FED-42C3-8F8D-664FDD223C5E";
constexpr char kBackupCommandId[] = "D332948D-A7A9-4E07-B76C-253DCF6E17FB";

constexpr uint32_t kProtectionRuns = 1;
constexpr uint32_t kActivityFinished = 5;

class ReportCollector final : public Dml::ReportReader {
public:
    explicit ReportCollector(Por::Construction::UnitFactory& factory) : factory_(factory) {}

    using ReportReader::Read;
    void Read(const Por::View::Unit* object) override {
        if (object) rows.emplace_back(Por::Util::CopyUnit(*object, factory_));
    }

    Catalogue::Rows rows;

private:
    Por::Construction::UnitFactory& factory_;
};

Guid ToGuid(const std::string& text) { return Common::ParseGuidOrNull(text.c_str()); }

Por::Unit MakePattern(const char* type) {
    Por::Unit pattern;
    pattern.Match(Por::Is(type));
    return pattern;
}

Por::Unit MakePlanPattern(const std::string& plan_id) {
    Por::Unit pattern = MakePattern("Vuva::Dto::ProtectionPlan");
    pattern["CentralizedProtectionPlan"] = ToGuid(plan_id);
    return pattern;
}

// Shows in the log what lies where an id was expected.
template <class Value>
void TraceValue(const Value& value) {
    constexpr const char16_t* kNames[] = {
        u"NILVALUE", u"BOOLEAN",   u"BYTE",   u"SBYTE",  u"WORD",
        u"SWORD",    u"DWORD",     u"SDWORD", u"QWORD",  u"SQWORD",
        u"DOUBLE",   u"BLOBVALUE", u"GUID",   u"STRING", u"ERRORVALUE",
    };
    const String name = kNames[uint32_t(TypeOfValue(value))];
    if constexpr (requires { Common::ToUtf16String(value.Get()); })
        TraceTextAtLevel1(name + u" = {0}", value.Get());
    else
        TraceTextAtLevel1(name);
}

// Whether the test holds for the texts of a pair.
template <class Test>
bool AnyPair(const Por::ConstUnit& pairs, Test test) {
    if (!pairs.Exists()) return false;
    return Por::AnyOf(pairs.GetArray(), [&](const Por::View::Unit& pair) {
        const auto text = [&](const char* name) {
            const Por::View::Property* property = Por::Util::FindProperty(pair, name);
            return property ? Por::Util::GetValueOr<String>(property->Unit(), {}) : String();
        };
        return test(text("first"), text("second"));
    });
}

}  // namespace

Catalogue::Rows Catalogue::CollectReport(const Por::Unit& pattern,
                                         std::initializer_list<const char*> mask) const {
    const Core::ServiceHolder services(components_);
    auto& factory = services.GetUnitFactory();
    Por::Unit wanted;
    for (const char* path : mask) wanted[path] = Por::NilTag();

    ReportCollector collector(factory);
    const auto report = Dml::Report(
        Dml::CreateServiceHolder(&services.GetPostOffice(), &services.GetObjectRegistry(),
                                 &factory),
        Dml::RequestOrigin(Common::Here()),
        Dml::SetMask(Dml::Query(pattern, Por::ConstUnit()), wanted.Clone(), factory), collector);
    const auto canceller = CreateStandardCanceller();
    Common::ThrowIfError(Async::PerformSynchronously(*report, *canceller));
    return std::move(collector.rows);
}

Por::ConstUnit Catalogue::CollectFirstReportUnit(const Por::Unit& pattern,
                                                 std::initializer_list<const char*> mask) const {
    const Rows rows = CollectReport(pattern, mask);
    return rows.empty() ? Por::ConstUnit() : rows.front();
}

Catalogue::Rows Catalogue::GetSlicesForResource(const HostdeckResource& resource) const {
    constexpr uint32_t kArchiveType = 2;
    Por::Unit pattern = MakePattern("DMS::Cache::Slice");
    pattern[".Attributes.Archive.Type"] = kArchiveType;
    pattern[".Attributes.Instances"].Match(
        Por::ValueIncludedInArray(Utf16FromUtf8(resource.InstanceId)));
    return CollectReport(
        pattern, {".Attributes.Archive.Settings.Attributes",
                  ".Attributes.Archive.Settings.ProtectedByPassword", ".Attributes.CreationTime",
                  ".Attributes.Location.ID", ".Attributes.Location.Name",
                  ".Attributes.MetaInformation", ".Attributes.Instances", ".Attributes.SliceUri",
                  ".Attributes.ArchiveUri", ".Attributes.Archive.ID", ".Attributes.ID"});
}

uint64_t Catalogue::GetCloudArchivesTotalSize(const HostdeckResource& resource) const {
    Por::Unit pattern = MakePattern("DMS::Cache::Archive");
    pattern[".Attributes.InstanceID"] = Utf16FromUtf8(resource.InstanceId);
    pattern[".Attributes.Deleted"] = false;
    uint64_t total = 0;
    for (const auto& row : CollectReport(pattern, {".Attributes.Location.ID", ".Attributes.Size"}))
        if (IsOnlineLocation(row[".Attributes.Location.ID"].GetValue<String>({})))
            total += row[".Attributes.Size"].GetValue<uint64_t>(0);
    return total;
}

String Catalogue::GetStorageUriForSlice(const String& slice) const {
    for (const auto& row : CollectReport(MakePattern("DMS::BackupLocation"), {".ID.StorageUri"})) {
        const String uri = row[".ID.StorageUri"].GetValue<String>({});
        const bool found = IsPathInLocation(uri, slice);
        TraceTextAtLevel1(
            found
                ? u"HostdeckAddon::GetStorageUriForSlice: found storageUri={0} for slice {1}"
                : u"HostdeckAddon::GetStorageUriForSlice: storageUri={0} is not path for slice {1}",
            HideSecretsInUris(uri), HideSecretsInUris(slice));
        if (found) return uri;
    }
    return {};
}

bool Catalogue::IsResourceInPlan(const HostdeckResource& resource,
                                 const std::string& plan_id) const {
    const Rows rows =
        CollectReport(MakePlanPattern(plan_id), {"CentralizedProtectionPlan", ".__cache.Sources"});
    return std::ranges::any_of(rows, [&](const Por::ConstUnit& row) {
        const auto sources = row[".__cache.Sources"];
        return sources.Exists() &&
               std::ranges::any_of(GetResourceIds(sources.GetUnit()), [&](const std::string& id) {
                   return id.find(resource.InstanceId) != id.npos;
               });
    });
}

std::string Catalogue::FindLocalPlanId(const std::string& plan_id) const {
    const Rows rows =
        CollectReport(MakePlanPattern(plan_id),
                      {".Options.SpecificParameters.Applications",
                       ".Options.BackupOptions.PrePostDataCommands.PostCommands.Command",
                       ".Options.BackupOptions.PrePostDataCommands.PreCommands.Command", "ID"});
    const auto names_application = [](const Por::ConstUnit& row) {
        const auto applications = row[".Options.SpecificParameters.Applications"];
        return applications.Exists() && applications.IsArray() &&
               applications.ContainsValue(kApplicationId);
    };
    const auto runs_tools = [](const Por::ConstUnit& row) {
        const auto commands = row[".Options.BackupOptions.PrePostDataCommands"];
        const auto runs = [&](const char* path, const char* tool) {
            return commands[path]["Command"].GetValue<String>({}).find(Utf16FromUtf8(tool)) !=
                   String::npos;
        };
        return runs("PostCommands", kPostCaptureTool) && runs("PreCommands", kPreCaptureTool);
    };
    auto found = std::ranges::find_if(rows, names_application);
    if (found == rows.end()) found = std::ranges::find_if(rows, runs_tools);
    return found == rows.end() ? "" : (*found)["ID"].GetValue<Guid>({}).ToString();
}

HostdeckError Catalogue::GetOwnerIdByPlan(const std::string& plan_id, Guid& owner) const {
    const auto plan = CollectFirstReportUnit(MakePlanPattern(plan_id), {"OwnerID"});
    if (!plan.Exists()) return HostdeckError(Error(Messages::PlanIdNotFound, ToGuid(plan_id)));
    owner = plan["OwnerID"].GetValue<Guid>({});
    return {};
}

HostdeckError Catalogue::GetBackupInfoFromInstance(const HostdeckResource& resource,
                                                   BackupInfo& info) const {
    Por::Unit pattern = MakePattern("InstanceManagement::Instance");
    pattern["ID"] = ToGuid(resource.InstanceId);
    const Rows rows =
        CollectReport(pattern, {"LastBackup", ".NextBackupTime.Time", ".Parameters.Name"});
    if (rows.size() != 1) {
        TraceErrorAtLevel4(Error(Messages::NotOneInstance, rows.size()));
        return {kInternalError, Format(Messages::NoBackupInformation)};
    }
    const Por::ConstUnit& row = rows.front();
    if (const auto names = row[".Parameters.Name"]; names.Exists())
        info.Name = names[0].GetValue<String>({});
    info.LastBackup = row["LastBackup"].GetValue<int64_t>(info.LastBackup);
    info.NextBackup = row[".NextBackupTime.Time"].GetValue<int64_t>(0);
    return {};
}

HostdeckError Catalogue::GetBackupInfoFromItemProtection(const HostdeckResource& resource,
                                                         const std::string& local_plan_id,
                                                         BackupInfo& info) const {
    Por::Unit pattern = MakePattern("Vuva::Dto::ItemProtection");
    pattern["InstanceID"] = ToGuid(resource.InstanceId);
    pattern[".Local.PlanID"] = ToGuid(local_plan_id);
    const auto row = CollectFirstReportUnit(
        pattern, {".NextBackupTime.Time", "State", ".LastFinishInfo.ActivityID"});
    if (!row.Exists()) {
        TraceErrorAtLevel4(Error(Messages::NoItemProtection));
        return {kInternalError, Format(Messages::NoBackupInformation)};
    }
    if (row["NextBackupTime"].Exists())
        info.NextBackup = row[".NextBackupTime.Time"].GetValue<int64_t>(0);
    GetBackupInfoFromActivity(row[".LastFinishInfo.ActivityID"].GetValue<Guid>({}), info);
    if (info.LastBackup && row["State"].GetValue<uint32_t>(0) == kProtectionRuns)
        info.Status = BackupInfo::kRunning;
    return {};
}

void Catalogue::GetBackupInfoFromActivity(const Guid& activity, BackupInfo& info) const {
    Por::Unit pattern = MakePattern("Tol::History::Plain::Activity");
    pattern["ID"] = activity;
    pattern["State"] = kActivityFinished;
    const auto row = CollectFirstReportUnit(pattern, {".Period.FinishTime", "CompletionResult"});
    if (!row.Exists()) return;
    info.LastBackup = row[".Period.FinishTime"].GetValue<int64_t>(0);
    info.RecordResult(row["CompletionResult"].GetValue<Error>({}));
}

int32_t Catalogue::GetBackupProgressFromActivity(const HostdeckResource& resource,
                                                 const std::string& plan_id) const {
    Por::Unit pattern = MakePattern("Tol::History::Plain::Activity");
    pattern[".Details.CommandID"] = Common::ParseGuidOrNull(kBackupCommandId);
    pattern[".Environment.InstanceID"] = ToGuid(resource.InstanceId);
    pattern[".Environment.CentralizedProtectionPlan"] = ToGuid(plan_id);
    for (const auto& row : CollectReport(pattern, {".Progress.Current", "State"}))
        if (row["Progress"].Exists() && row["State"].GetValue<uint32_t>(0) != kActivityFinished)
            return row[".Progress.Current"].GetValue<uint32_t>(0);
    return -1;
}

std::vector<std::string> GetResourceIds(const Por::View::Unit& unit) {
    std::vector<std::string> ids;
    const auto collect = [&](const Por::View::Unit& inner) {
        std::ranges::move(GetResourceIds(inner), std::back_inserter(ids));
    };
    const auto collect_property = [&](const Por::View::Property& property) {
        const auto* text =
            Por::Util::FindValue<const Por::View::ComplexValue<String>>(property.Unit());
        if (!text)
            collect(property.Unit());
        else if (std::string(property.Name().GetText()).find("LocalID") != std::string::npos)
            ids.push_back(Common::Utf8FromUtf16(text->Get()));
    };
    Por::VisitUnit(unit, Por::Overloaded{
                             [&](const Por::View::ArrayValue& array) { ForEach(array, collect); },
                             [&](const Por::View::CompositeValue& composite) {
                                 ForEach(composite, collect_property);
                             },
                             [](const auto& value) { TraceValue(value); },
                         });
    return ids;
}

Por::ConstUnit FindItemByCreationTime(const std::vector<Por::ConstUnit>& rows, int64_t time) {
    Por::ConstUnit found;
    for (const Por::ConstUnit& row : rows) {
        const auto attributes = row["Attributes"];
        if (attributes["CreationTime"].GetValue<int64_t>(0) != time) continue;
        if (IsKnownLocation(GetMetaValue(attributes["MetaInformation"], u"slice-stream-name")))
            return row;
        if (!found.Exists()) found = row;
    }
    return found;
}

String GetMetaValue(const Por::ConstUnit& pairs, const String& key) {
    String value;
    AnyPair(pairs, [&](const String& first, const String& second) {
        if (first != key) return false;
        value = second;
        return true;
    });
    return value;
}

bool HasMetaPair(const Por::ConstUnit& pairs, const String& key, const String& value) {
    return AnyPair(pairs, [&](const String& first, const String& second) {
        return first == key && second == value;
    });
}

bool IsInArchive(const Por::ConstUnit& row, const String& uri) {
    return GetMetaValue(row[".Attributes.MetaInformation"], u"slice-stream-name") == uri;
}

}  // namespace VizOdiziv::Hostdeck
