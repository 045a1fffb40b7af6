/*
 * Holds the table of the methods that panels may call and finds a row by its name. The parser of
 * requests uses a row to refuse unknown methods and absent parameters, then keeps a pointer to it.
 * Besides, each row names the handler's operation, the kind of worker it needs and its limits.
 */
#include "hostdeck/exchange/methods.h"

#include <algorithm>

#include "hostdeck/exchange/messages.h"

namespace VizOdiziv::Hostdeck {
namespace {

using enum RequestKind;
using Handler = HostdeckHandler;

// May come under either name. The parameters below have one name only, which then serves as the
// other one too.
constexpr Method::Parameter kSlice{Messages::SliceAbsent, "recoveryPoint", "sliceURI"};
constexpr Method::Parameter kIsEnabled{Messages::IsEnabledAbsent, "isEnabled"};
constexpr Method::Parameter kPanelType{Messages::PanelTypeAbsent, "panelType"};
constexpr Method::Parameter kSearchByPrePost{Messages::SearchByPrePostAbsent, "searchByPrePost"};

// Names for the last two fields of a row, which are false where a row leaves them out.
constexpr bool kAgain = false, kOnce = true, kMachineOnly = true;

// A new method is a line here, and what docs/panels.md lists besides.
constexpr Method kMethods[] = {
    {"getRecoveryPoints", &Handler::GetRecoveryPoints, Slow},
    {"mount", &Handler::Mount, Mount, {kSlice}},
    {"unmount", &Handler::UMount, Mount, {kSlice}},
    {"unmountAll", &Handler::UmountAll, Mount},
    {"getBackupInfo", &Handler::GetBackupInfo, Slow},
    {"recoverMachine", &Handler::Recover, Slow, {kSlice}, kOnce},
    {"runBackup", &Handler::RunBackup, Slow, {}, kOnce},
    {"getPermissions", &Handler::GetPermissions, Quick},
    {"configureBackup", &Handler::ConfigureBackup, Slow, {kIsEnabled}, kOnce},
    {"configureAAVBPlan", &Handler::ConfigureBackup, Slow, {kIsEnabled, kPanelType}, kOnce},
    {"getCloudArchivesTotalSize", &Handler::GetCloudArchivesTotalSize, Quick},
    {"getBackupConsoleSsoUrl", &Handler::GetBackupConsoleSsoUrl, Slow, {}, kAgain, kMachineOnly},
    {"getCloudGroupInfo", &Handler::GetCloudGroupInfo, Slow, {}, kAgain, kMachineOnly},
    {"getCloudUserInfo", &Handler::GetCloudUserInfo, Slow, {}, kAgain, kMachineOnly},
    {"setCloudUserInfo", &Handler::SetCloudUserInfo, Slow, {}, kOnce, kMachineOnly},
    {"getBackupPlanInfo", &Handler::GetBackupPlanInfo, Slow},
    {"getBackupProgress", &Handler::GetBackupProgress, Slow},
    {"getInstanceInfo", nullptr, Quick},
    {"getPanelMetaData", &Handler::GetPanelMetaData, Slow, {kSlice}},
    {"editBackupPlan", &Handler::EditBackupPlan, Slow, {kPanelType, kSearchByPrePost}, kOnce},
};

}  // namespace

// Compares the whole text, with case: "mount" is found, "Mount" isn't. The pointer leads into the
// constant table, so it stays valid and nobody has to free it.
const Method* FindMethod(const std::string& name) {
    const auto* const found = std::ranges::find(kMethods, name, &Method::name);
    return found == std::end(kMethods) ? nullptr : found;
}

}  // namespace VizOdiziv::Hostdeck
