/*
 * Reads what the agent knows of plans, backups, protections and activities, and decides which of
 * it belongs to a resource. Queries are built as patterns and go through CollectReport, which
 * blocks until the report is complete and returns copied rows without repeats. IsOwn decides whose
 * a backup is, and MakeBackup turns its row into addresses that name the backup and not its
 * archive. Several local plans may stand for one plan of the server, so they are sorted with the
 * most fitting first and tried in that order. Nothing is kept between calls.
 */
#include "hostdeck/requests/catalogue.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/locations.h"
#include "hostdeck/requests/messages.h"
#include "io/paths/location_uri.h"
#include "por/access/path_utils.h"
#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/for_each.h"
#include "por/traits_and_properties.h"
#include "por/value_type.h"
#include "por/write_binary_image.h"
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
// Parsed to a GUID for the query, while the ID above is compared as text with what a plan lists.
constexpr char kBackupCommandId[] = "D332948D-A7A9-4E07-B76C-253DCF6E17FB";

// GetBackupInfoFromActivity asks for this state, and GetBackupProgressFromActivity drops the rows
// that have it.
constexpr uint32_t kActivityFinished = 5;
constexpr uint32_t kArchiveType = 2;  // of backups

// Without what is nil, as an optional value arrives that isn't set, and without traits.
std::unique_ptr<Por::Construction::Unit> CopyWhatIsSet(const Por::View::Unit& source,
                                                       Por::Construction::UnitFactory& factory) {
    // Tested for what lies inside arrays and composites, not for the source itself: if that is
    // nil, it is copied as nil.
    const auto is_set = [](const Por::View::Unit& unit) {
        return Por::Util::GetValueTypeIndex(unit) != Por::ValueType::Nil;
    };
    return Por::VisitUnit(
        source, Por::Overloaded{
                    [&](const Por::View::ArrayValue& array) {
                        auto copy = factory.CreateArray();
                        ForEach(array, [&](const Por::View::Unit& element) {
                            // What follows a nil element moves up: an array of nil and 7 becomes
                            // an array of 7 alone.
                            if (is_set(element))
                                Por::GetArrayValue(*copy).PushBack(CopyWhatIsSet(element, factory));
                        });
                        return copy;
                    },
                    [&](const Por::View::CompositeValue& composite) {
                        auto copy = factory.CreateComposite();
                        ForEach(composite, [&](const Por::View::Property& property) {
                            // A nil property is left out altogether, so that Exists on a collected
                            // row tells whether a value was set.
                            if (is_set(property.Unit()))
                                Por::Util::AddProperty(*copy, property.Name(),
                                                       CopyWhatIsSet(property.Unit(), factory),
                                                       factory);
                        });
                        return copy;
                    },
                    [&](const auto&) { return Por::Util::CopyUnit(source, factory); },
                });
}

// The agent may call it on several threads, and with the same object twice.
class ReportCollector final : public Dml::ReportReader {
public:
    // The factory is held by reference and has to outlive the collector.
    explicit ReportCollector(Por::Construction::UnitFactory& factory) : factory_(factory) {}

    using ReportReader::Read;
    void Read(const Por::View::Unit* object) override {
        if (!object) return;
        // Held over the copy, the check and the append, because IsNew notes the index that the row
        // will get.
        const std::lock_guard lock(mutex_);
        auto row = CopyWhatIsSet(*object, factory_);
        // IsNew has to come before the move, as it reads the row.
        if (IsNew(*row)) rows.emplace_back(std::move(row));
    }

    // CollectReport moves them out once the report has been performed and no thread adds to them.
    Catalogue::Rows rows;

private:
    // An object may have changed when it comes again. But several backups may have one id, that of
    // their archive, and one time: they are the same if all is.
    bool IsNew(const Por::View::Unit& row) {
        // An ID at the top names the object for certain. Rows without one, such as those read by
        // `.Attributes.ID`, need the closer look below.
        const auto* const id = Por::Util::FindUnitByPath(".ID", &row);
        std::string key = GetImage(id ? id : Por::Util::FindUnitByPath(".Attributes.ID", &row));
        // Without any ID nothing can be compared, so the row is kept, even if it comes twice.
        if (key.empty()) return true;
        if (!id) key += GetImage(Por::Util::FindUnitByPath(".Attributes.CreationTime", &row));
        // The size is the index of this row only because Read appends it next, under the same
        // lock.
        const auto [first, is_new] = known_.try_emplace(std::move(key), rows.size());
        // With a certain ID the first row stays and later ones are dropped, whatever has changed
        // in them.
        if (is_new || id) return is_new;
        // The image of the first row is made only when its key repeats, which spares the work for
        // the others. Take A and B with one ID and time but other addresses: at B the image of A
        // is noted and B is kept as new; when A comes again its image is known and it is dropped.
        images_.insert(GetImage(&rows[first->second].GetUnit()));
        return images_.insert(GetImage(&row)).second;
    }

    // Empty without a unit.
    static std::string GetImage(const Por::View::Unit* unit) {
        Por::Blob image;
        if (unit) Por::Util::WriteBinaryImage(*unit, image);
        return {image.begin(), image.end()};
    }

    Por::Construction::UnitFactory& factory_;
    std::mutex mutex_;
    std::unordered_map<std::string, size_t> known_;  // the first row with each key
    std::unordered_set<std::string> images_;         // of rows with a key that repeats
};

// Text that is no GUID gives the null one.
Guid ToGuid(const std::string& text) { return Common::ParseGuidOrNull(text.c_str()); }

// Matches all objects of the type; callers narrow it by setting properties on the result.
Por::Unit MakePattern(const char* type) {
    Por::Unit pattern;
    pattern.Match(Por::Is(type));
    return pattern;
}

// Finds the local plans made from one plan of the server, of which there may be several.
Por::Unit MakePlanPattern(const std::string& plan_id) {
    Por::Unit pattern = MakePattern("Vuva::Dto::ProtectionPlan");
    pattern["CentralizedProtectionPlan"] = ToGuid(plan_id);
    return pattern;
}

// ---- Rows of local plans

constexpr std::initializer_list<const char*> kPlanProperties = {
    ".Options.SpecificParameters.Applications",
    ".Options.BackupOptions.PrePostDataCommands.PostCommands.Command",
    ".Options.BackupOptions.PrePostDataCommands.PreCommands.Command",
    ".__cache.Sources",
    "ID",
    "OwnerID"};

// A plan without cached sources protects nothing here.
bool Protects(const Por::ConstUnit& row, const HostdeckResource& resource) {
    const auto sources = row[".__cache.Sources"];
    return sources.Exists() &&
           std::ranges::any_of(GetResourceIds(sources.GetUnit()), [&](const std::string& id) {
               // The source's ID may have other text around the instance's, so it needn't be
               // equal.
               return id.find(resource.InstanceId) != id.npos;
           });
}

// A missing ID or owner becomes the null GUID. The sources decide `IsPresent`, so the mask of the
// query has to name them.
LocalPlan MakePlan(const Por::ConstUnit& row, const HostdeckResource& resource) {
    return {row["ID"].GetValue<Guid>({}), row["OwnerID"].GetValue<Guid>({}),
            Protects(row, resource)};
}

bool NamesApplication(const Por::ConstUnit& row) {
    const auto applications = row[".Options.SpecificParameters.Applications"];
    return applications.Exists() && applications.IsArray() &&
           applications.ContainsValue(kApplicationId);
}

bool RunsCaptureTools(const Por::ConstUnit& row) {
    const auto commands = row[".Options.BackupOptions.PrePostDataCommands"];
    // The tool may stand anywhere in the command, with a path before it or arguments after. A
    // missing command reads as empty text, in which no tool is found.
    const auto runs = [&](const char* path, const char* tool) {
        return commands[path]["Command"].GetValue<String>({}).find(Utf16FromUtf8(tool)) !=
               String::npos;
    };
    // One tool alone isn't enough: each has to be in its own place, before and after the capture.
    return runs("PostCommands", kPostCaptureTool) && runs("PreCommands", kPreCaptureTool);
}

// ---- Rows of backups

// Whether it has data of anybody but the resource.
bool HoldsOthers(const Por::ConstUnit& row, const HostdeckResource& resource) {
    // No list of instances means that no others are known, which gives false. An entry that isn't
    // text counts as somebody else's.
    const auto instances = row[".Attributes.Instances"];
    return instances.Exists() && Por::AnyOf(instances.GetArray(), [&](const Por::View::Unit& id) {
               return Por::Util::GetValueOr<String>(id, {}) != Utf16FromUtf8(resource.InstanceId);
           });
}

// Who opens a backup sees all that is in it.
bool IsOwn(const Por::ConstUnit& row, const HostdeckResource& resource) {
    // A backup that lists no instances is nobody's. One that lists A and B is the machine's if the
    // machine is A, but not a container's, even if that is A, since it would see the data of B.
    const auto instances = row[".Attributes.Instances"];
    return instances.Exists() && instances.ContainsValue(Utf16FromUtf8(resource.InstanceId)) &&
           !(resource.IsContainer && HoldsOthers(row, resource));
}

FoundBackup MakeBackup(const Por::ConstUnit& row) {
    const auto attributes = row["Attributes"];
    const String archive = GetStream(row);
    // An address that only names the archive is emptied, so that callers can tell by it whether
    // the backup has one of its own.
    const auto get_own = [&](const char* name) {
        const String address = attributes[name].GetValue<String>({});
        return IsSamePlace(address, archive) ? String() : address;
    };
    // `MayHaveTwin` isn't known from one row; GetBackupsOfTime sets it from all rows of that
    // second.
    FoundBackup backup{
        .Id = get_own("ID"),
        .Uri = get_own("SliceUri"),
        .Archive = archive,
        .Time = attributes["CreationTime"].GetValue<int64_t>(0),
        .Plan = GetMaker(row),
        .HasPassword = attributes[".Archive.Settings.ProtectedByPassword"].GetValue<bool>(false)};
    // Without a stream name the archive is empty, and any ID starts with that, so both addresses
    // then stay as they are.
    if (backup.Id.starts_with(archive)) return backup;  // surely its own
    // Else one may be the archive's, by another path than its stream has: an ID that ends with the
    // same file, or one with which the other begins.
    const auto get_file = [](const String& path) { return path.substr(FindLastElement(path)); };
    // With the stream `/m/x.tib` and the ID `/n/x.tib` the last elements are equal, so the ID is
    // taken for the archive's. It moves to `Uri` if that is empty, as it may be the only address
    // there is.
    const bool is_archive = get_file(backup.Id) == get_file(archive);
    if (is_archive && backup.Uri.empty()) backup.Uri = backup.Id;
    // The longer of two nested addresses is the backup's. From the ID `P/x` and the URI `P/x/1`
    // the ID goes; the other way round the URI does.
    if (is_archive || backup.Uri.starts_with(backup.Id))
        backup.Id.clear();
    else if (backup.Id.starts_with(backup.Uri))
        backup.Uri.clear();
    return backup;
}

// The rows have to be those of one second from all resources, or a twin that belongs to somebody
// else goes unseen. With the streams a, a and b, only b is alone; an archive that isn't among them
// gives false too.
bool IsAloneIn(const Catalogue::Rows& rows_of_second, const String& archive) {
    return std::ranges::count_if(rows_of_second, [&](const Por::ConstUnit& row) {
               return IsSamePlace(GetStream(row), archive);
           }) == 1;
}

// Of the row of a protection, or of none.
bool IsRunning(const Por::ConstUnit& protection) {
    // Without a row or a state the default 0 is read, so it counts as not running.
    constexpr uint32_t kProtectionRuns = 1;
    return protection["State"].GetValue<uint32_t>(0) == kProtectionRuns;
}

// Shows in the log what lies where an id was expected.
template <class Value>
void TraceValue(const Value& value) {
    // Indexed by the value's type, so the order has to be that of the type's enumeration, without
    // gaps.
    constexpr const char16_t* kNames[] = {
        u"NILVALUE", u"BOOLEAN",   u"BYTE",   u"SBYTE",  u"WORD",
        u"SWORD",    u"DWORD",     u"SDWORD", u"QWORD",  u"SQWORD",
        u"DOUBLE",   u"BLOBVALUE", u"GUID",   u"STRING", u"ERRORVALUE",
    };
    const String name = kNames[uint32_t(TypeOfValue(value))];
    // The value itself is logged only where it can be turned into text; for the others the name of
    // the type has to do.
    if constexpr (requires { Common::ToUtf16String(value.Get()); })
        TraceTextAtLevel1(name + u" = {0}", value.Get());
    else
        TraceTextAtLevel1(name);
}

// Whether the test holds for the texts of a pair.
template <class Test>
bool AnyPair(const Por::ConstUnit& pairs, Test test) {
    // A missing list has no pairs, so each test fails on it.
    if (!pairs.Exists()) return false;
    return Por::AnyOf(pairs.GetArray(), [&](const Por::View::Unit& pair) {
        const auto text = [&](const char* name) {
            // A pair without one of its two properties is still tested, with empty text in its
            // place.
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
    // Only the paths matter in the mask, so nil serves as the value.
    for (const char* path : mask) wanted[path] = Por::NilTag();

    ReportCollector collector(factory);
    const auto report = Dml::Report(
        Dml::CreateServiceHolder(&services.GetPostOffice(), &services.GetObjectRegistry(),
                                 &factory),
        Dml::RequestOrigin(Common::Here()),
        Dml::SetMask(Dml::Query(pattern, Por::ConstUnit()), wanted.Clone(), factory), collector);
    // Blocks until the agent has delivered all or `canceller_` ends it. A failure is thrown, so
    // callers never take part of a report for the whole.
    Common::ThrowIfError(Async::PerformSynchronously(*report, canceller_));
    // A member of a local object isn't moved by itself on return; without this all rows would be
    // copied.
    return std::move(collector.rows);
}

// Without a match the unit is an empty one, on which Exists is false. With several matches it is
// the one that arrived first.
Por::ConstUnit Catalogue::CollectFirstReportUnit(const Por::Unit& pattern,
                                                 std::initializer_list<const char*> mask) const {
    const Rows rows = CollectReport(pattern, mask);
    return rows.empty() ? Por::ConstUnit() : rows.front();
}

Catalogue::Rows Catalogue::GetSlicesForResource(const HostdeckResource& resource) const {
    Por::Unit pattern = MakePattern("DMS::Cache::Slice");
    pattern[".Attributes.Instances"].Match(
        Por::ValueIncludedInArray(Utf16FromUtf8(resource.InstanceId)));
    Rows rows = CollectSlices(pattern);
    // The pattern also finds backups that the resource shares with others, which a container must
    // not get.
    std::erase_if(rows, [&](const auto& row) { return !IsOwn(row, resource); });
    return rows;
}

std::vector<FoundBackup> Catalogue::GetBackupsOfTime(const HostdeckResource& resource,
                                                     int64_t time) const {
    // Asks for all backups of that second, not only the resource's, since IsAloneIn has to see the
    // others as well.
    const Rows rows = CollectSlicesOfTime(time);
    std::vector<FoundBackup> backups;
    for (const Por::ConstUnit& row : rows) {
        if (!IsOwn(row, resource)) continue;
        backups.push_back(MakeBackup(row));
        backups.back().MayHaveTwin = !IsAloneIn(rows, backups.back().Archive);
    }
    // The order needs the plans, which cost a query each; a single backup can do without.
    if (backups.size() < 2) return backups;

    std::map<Guid, Por::ConstUnit> plans;
    // Copies often come from one plan, which is then asked for once. A plan that is gone leaves an
    // empty row and fails each test below.
    for (const FoundBackup& backup : backups)
        if (!plans.contains(backup.Plan)) plans[backup.Plan] = FindPlan(backup.Plan);
    // Greater comes first, and the first test outweighs the rest: true, false, false stands before
    // false, true, true. Equal ones keep the order of the report. The first place matters, since a
    // recovery takes its plan from there and drops the backups of other plans.
    std::ranges::stable_sort(backups, std::greater(), [&](const FoundBackup& backup) {
        const auto& plan = plans[backup.Plan];
        return std::tuple(NamesApplication(plan) || RunsCaptureTools(plan),
                          Protects(plan, resource), IsKnownLocation(backup.Archive));
    });
    return backups;
}

std::optional<FoundBackup> Catalogue::FindBackupByUri(const HostdeckResource& resource,
                                                      const String& uri) const {
    // A container is searched only among its own backups, so the URI of somebody else's is simply
    // not found.
    const Rows rows = resource.IsContainer ? GetSlicesForResource(resource)
                                           : CollectSlices(MakePattern("DMS::Cache::Slice"));
    const auto found = std::ranges::find_if(rows, [&](const Por::ConstUnit& row) {
        const auto attributes = row["Attributes"];
        // The comparison is exact. A URI that names the archive matches each of its backups, and
        // the first in the report is taken.
        return attributes["ID"].GetValue<String>({}) == uri ||
               attributes["SliceUri"].GetValue<String>({}) == uri || GetStream(row) == uri;
    });
    return found == rows.end() ? std::nullopt : std::optional(MakeBackup(*found));
}

bool Catalogue::IsAlone(const String& archive, int64_t time) const {
    // Asks anew each time, as a backup with the same second may have been added.
    return IsAloneIn(CollectSlicesOfTime(time), archive);
}

Catalogue::Rows Catalogue::CollectSlicesOfTime(int64_t time) const {
    Por::Unit pattern = MakePattern("DMS::Cache::Slice");
    // Not limited to a resource; GetBackupsOfTime filters afterwards.
    pattern[".Attributes.CreationTime"] = time;
    return CollectSlices(pattern);
}

Catalogue::Rows Catalogue::CollectSlices(Por::Unit pattern) const {
    // Set here for all callers, so that none of them gets rows of another archive type.
    pattern[".Attributes.Archive.Type"] = kArchiveType;
    // The mask has to name what IsOwn, MakeBackup, GetStream and GetMaker read. A path missing
    // here would give them defaults instead of an error. The ID and time also let ReportCollector
    // recognise repeated rows.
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
    // The ID isn't read in the loop, but by it ReportCollector drops a row that comes twice, which
    // would else be added twice.
    for (const auto& row :
         CollectReport(pattern, {".Attributes.ID", ".Attributes.Location.ID", ".Attributes.Size"}))
        if (IsOnlineLocation(row[".Attributes.Location.ID"].GetValue<String>({})))
            total += row[".Attributes.Size"].GetValue<uint64_t>(0);
    return total;
}

std::vector<String> Catalogue::GetStorageUrisForSlice(const String& slice) const {
    std::vector<String> found;
    for (const auto& row : CollectReport(MakePattern("DMS::BackupLocation"), {".ID.StorageUri"})) {
        const String uri = row[".ID.StorageUri"].GetValue<String>({});
        const bool holds_it = IsPathInLocation(uri, slice);
        TraceTextAtLevel1(
            holds_it
                ? u"HostdeckAddon::GetStorageUriForSlice: found storageUri={0} for slice {1}"
                : u"HostdeckAddon::GetStorageUriForSlice: storageUri={0} is not path for slice {1}",
            HideSecretsInUris(uri), HideSecretsInUris(slice));
        if (!holds_it) continue;
        // Keeps inner locations before outer ones, as the logon for the closest is to be tried
        // first. With `/a` in the list, `/a/b` is put before it; with `/a/b` there first, no entry
        // contains `/a`, so it goes to the end.
        found.insert(std::ranges::find_if(
                         found, [&](const String& outer) { return IsPathInLocation(outer, uri); }),
                     uri);
    }
    return found;
}

bool Catalogue::IsResourceInPlan(const HostdeckResource& resource,
                                 const std::string& plan_id) const {
    // One local plan with the resource is enough. If the plan isn't on this machine there are no
    // rows, and the answer is false.
    return std::ranges::any_of(
        CollectReport(MakePlanPattern(plan_id), {"CentralizedProtectionPlan", ".__cache.Sources"}),
        [&](const Por::ConstUnit& row) { return Protects(row, resource); });
}

std::vector<LocalPlan> Catalogue::FindLocalPlans(const HostdeckResource& resource,
                                                 const std::string& plan_id) const {
    Rows rows = CollectReport(MakePlanPattern(plan_id), kPlanProperties);
    // Plans that protect the resource come first, whatever else they lack; naming the application
    // and running the tools only decide among equals. FindProtection tries them in this order.
    std::ranges::stable_sort(rows, std::greater(), [&](const Por::ConstUnit& row) {
        return std::tuple(Protects(row, resource), NamesApplication(row), RunsCaptureTools(row));
    });
    std::vector<LocalPlan> plans;
    for (const Por::ConstUnit& row : rows) plans.push_back(MakePlan(row, resource));
    return plans;
}

std::vector<LocalPlan> Catalogue::GetPlans(const HostdeckResource& resource,
                                           const Guid& first) const {
    std::vector<LocalPlan> plans;
    for (const auto& row : CollectReport(MakePattern("Vuva::Dto::ProtectionPlan"),
                                         {"ID", "OwnerID", ".__cache.Sources"}))
        plans.push_back(MakePlan(row, resource));
    // No plan is left out, only ordered: `first` leads if it is there, then those that protect the
    // resource. FindPassword and FindLogon put their entries together in this order, so it decides
    // which secret is tried first.
    std::ranges::stable_sort(plans, std::greater(), [&](const LocalPlan& plan) {
        return std::pair(plan.Id == first, plan.IsPresent);
    });
    return plans;
}

PlanTimes Catalogue::GetPlanTimes(const HostdeckResource& resource, BackupsOf whose) const {
    const bool of_others = whose == BackupsOf::Others;
    Por::Unit pattern = MakePattern("DMS::Cache::Slice");
    pattern[".Attributes.Archive.Type"] = kArchiveType;
    // For others there is no instance to ask for, so all backups are read and sorted out in the
    // loop.
    if (!of_others)
        pattern[".Attributes.Instances"].Match(
            Por::ValueIncludedInArray(Utf16FromUtf8(resource.InstanceId)));
    // Read once before the loop, or there would be a query for each backup.
    const PlanIds ids = GetPlanIds();
    PlanTimes times;
    for (const auto& row : CollectReport(
             pattern, {".Attributes.Archive.Settings.Attributes", ".Attributes.CreationTime",
                       ".Attributes.Instances", ".Attributes.MetaInformation"})) {
        // A machine's backup that also holds others passes either test, so it counts whichever is
        // asked for. A container's own never holds others.
        if (of_others ? !HoldsOthers(row, resource) : !IsOwn(row, resource)) continue;
        const int64_t time = row[".Attributes.CreationTime"].GetValue<int64_t>(0);
        // An existing key keeps its entry, and the reference leads to that. Times of 100, 300 and
        // 200 under one key leave 100, then 300, then 300.
        int64_t& newest = times.emplace(GetPlanKey(row, ids), time).first->second;
        newest = std::max(newest, time);
    }
    return times;
}

Catalogue::PlanIds Catalogue::GetPlanIds() const {
    PlanIds ids;
    for (const auto& row : CollectReport(MakePattern("Vuva::Dto::ProtectionPlan"),
                                         {"ID", "CentralizedProtectionPlan"})) {
        // Plans without a central ID are left out, so GetPlanKey falls back to the archive's name
        // for their backups.
        const Guid id = row["CentralizedProtectionPlan"].GetValue<Guid>({});
        if (Common::IsGuidNotNull(id)) ids[row["ID"].GetValue<Guid>({})] = id.ToString();
    }
    return ids;
}

Por::ConstUnit Catalogue::FindPlan(const Guid& local_plan_id) const {
    Por::Unit pattern = MakePattern("Vuva::Dto::ProtectionPlan");
    pattern["ID"] = local_plan_id;
    // Needs all of `kPlanProperties`, since the caller tests the row for the application, the
    // tools and the sources.
    return CollectFirstReportUnit(pattern, kPlanProperties);
}

HostdeckError Catalogue::GetBackupInfoFromInstance(const HostdeckResource& resource,
                                                   BackupInfo& info) const {
    Por::Unit pattern = MakePattern("InstanceManagement::Instance");
    pattern["ID"] = ToGuid(resource.InstanceId);
    const Rows rows =
        CollectReport(pattern, {"ID", "LastBackup", ".NextBackupTime.Time", ".Parameters.Name"});
    // None or several would leave open whose times these are, so nothing is guessed and `info`
    // stays untouched.
    if (rows.size() != 1) {
        TraceErrorAtLevel4(Error(Messages::NotOneInstance, rows.size()));
        return {kInternalError, Format(Messages::NoBackupInformation)};
    }
    const Por::ConstUnit& row = rows.front();
    if (const auto names = row[".Parameters.Name"]; names.Exists())
        info.Name = names[0].GetValue<String>({});
    // A missing time leaves what the caller had in `info`, while a missing next backup below is
    // set to 0.
    info.LastBackup = row["LastBackup"].GetValue<int64_t>(info.LastBackup);
    info.NextBackup = row[".NextBackupTime.Time"].GetValue<int64_t>(0);
    return {};
}

Por::ConstUnit Catalogue::FindProtection(const HostdeckResource& resource,
                                         const std::string& plan_id) const {
    Por::Unit pattern = MakePattern("Vuva::Dto::ItemProtection");
    pattern["InstanceID"] = ToGuid(resource.InstanceId);
    // A protection belongs to a local plan, not to the server's, so each one is tried. The
    // instance stays in the pattern and only the plan is replaced in each round.
    for (const LocalPlan& plan : FindLocalPlans(resource, plan_id)) {
        pattern[".Local.PlanID"] = plan.Id;
        const auto row = CollectFirstReportUnit(
            pattern, {".NextBackupTime.Time", "State", ".LastFinishInfo.ActivityID"});
        if (row.Exists()) return row;
    }
    // An empty row, which IsRunning reads as not running.
    return {};
}

HostdeckError Catalogue::GetBackupInfoFromItemProtection(const HostdeckResource& resource,
                                                         const std::string& plan_id,
                                                         BackupInfo& info) const {
    const auto row = FindProtection(resource, plan_id);
    if (!row.Exists()) {
        TraceErrorAtLevel4(Error(Messages::NoItemProtection));
        return {kInternalError, Format(Messages::NoBackupInformation)};
    }
    // Only a protection that has a next time replaces the instance's, which GetBackupInfo has read
    // before.
    if (row["NextBackupTime"].Exists())
        info.NextBackup = row[".NextBackupTime.Time"].GetValue<int64_t>(0);
    GetBackupInfoFromActivity(row[".LastFinishInfo.ActivityID"].GetValue<Guid>({}), info);
    // Has to follow the activity, which may set `LastBackup` and records the last result. A
    // running backup is shown as such only if an earlier one has a time: with 0 the status stays
    // as it was.
    if (info.LastBackup && IsRunning(row)) info.Status = BackupInfo::kRunning;
    return {};
}

// If there is no such finished activity, `info` keeps the time that it had from the instance.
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
    // The protection is asked first, because an activity that looks open doesn't prove that a
    // backup runs.
    if (!IsRunning(FindProtection(resource, plan_id))) return -1;
    Por::Unit pattern = MakePattern("Tol::History::Plain::Activity");
    pattern[".Details.CommandID"] = Common::ParseGuidOrNull(kBackupCommandId);
    pattern[".Environment.InstanceID"] = ToGuid(resource.InstanceId);
    pattern[".Environment.CentralizedProtectionPlan"] = ToGuid(plan_id);
    Rows open = CollectReport(pattern, {"ID", ".Progress.Current", "State"});
    // Sorted out here and not in the pattern, so that an activity without a state, which reads as
    // 0, still counts as open.
    std::erase_if(open, [](const Por::ConstUnit& row) {
        return row["State"].GetValue<uint32_t>(0) == kActivityFinished;
    });
    // A power cut leaves its activity open for ever.
    if (open.size() != 1 || !open.front()["Progress"].Exists()) return -1;
    // The progress exists but may lack a current value, which then counts as 0 and not as -1.
    return open.front()[".Progress.Current"].GetValue<uint32_t>(0);
}

// Walks through arrays and composites to any depth. From a composite with `LocalID` "a" and a list
// that holds a composite with `LocalID` "b" and the number 7 come "a" and "b", while 7 is only
// logged.
std::vector<std::string> GetResourceIds(const Por::View::Unit& unit) {
    std::vector<std::string> ids;
    const auto collect = [&](const Por::View::Unit& inner) {
        std::ranges::move(GetResourceIds(inner), std::back_inserter(ids));
    };
    const auto collect_property = [&](const Por::View::Property& property) {
        const auto* text =
            Por::Util::FindValue<const Por::View::ComplexValue<String>>(property.Unit());
        // Text ends the walk: it is taken if the name of its property contains `LocalID` and else
        // passed over. Text that stands directly in an array has no name, so it is logged and not
        // taken.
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

// Empty both when the key is missing and when its value is empty.
String GetMetaValue(const Por::ConstUnit& pairs, const String& key) {
    String value;
    AnyPair(pairs, [&](const String& first, const String& second) {
        if (first != key) return false;
        value = second;
        return true;
    });
    return value;
}

// Key and value have to stand in the same pair.
bool HasMetaPair(const Por::ConstUnit& pairs, const String& key, const String& value) {
    return AnyPair(pairs, [&](const String& first, const String& second) {
        return first == key && second == value;
    });
}

// This text serves as the archive's address, and is empty if the backup doesn't tell it.
String GetStream(const Por::ConstUnit& row) {
    return GetMetaValue(row[".Attributes.MetaInformation"], u"slice-stream-name");
}

// The ID is that of a local plan, as the keys in `PlanIds` are. It is null if the archive names no
// plan.
Guid GetMaker(const Por::ConstUnit& row) {
    return Common::ParseGuidOrNull(
        GetMetaValue(row[".Attributes.Archive.Settings.Attributes"], u"plan-id"));
}

// Backups of several local plans that stand for one of the server's get the same key. If `ids`
// leads from L1 to C1, a backup made by L1 gets C1; one made by L2, or by no known plan, gets the
// name of its archive.
std::string GetPlanKey(const Por::ConstUnit& row, const Catalogue::PlanIds& ids) {
    const Guid maker = GetMaker(row);
    const auto known = ids.find(maker);
    if (Common::IsGuidNotNull(maker) && known != ids.end()) return known->second;
    return Common::Utf8FromUtf16(
        GetMetaValue(row[".Attributes.MetaInformation"], u"raw_archive_name"));
}

}  // namespace VizOdiziv::Hostdeck
