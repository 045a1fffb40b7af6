#pragma once

#include <json/value.h>

#include <map>
#include <vector>

#include "core/common/source_location.h"
#include "core/text/utf16.h"

// Where backups lie, as texts: "avfs:/online?..." (an online storage), "/folder",
// "nfs://server/folder", "smb://server/share" or "//server/share", also with "\".
namespace VizOdiziv::Hostdeck {

bool IsOnlineLocation(const Common::String& location);
bool IsNetworkPath(const Common::String& location);  // "//server/share"
bool IsShare(const Common::String& location);        // that, or "smb://server/share"
bool NeedsLogon(const Common::String& location);     // a share whose address has no password
bool IsKnownLocation(const Common::String& location);

// The one in "smb://user:password@server/share", as it stands there; empty for other addresses.
Common::String GetSharePassword(const Common::String& share);

// For people: "online", "local_folder" or "unknown".
const char* GetLocationKind(const Common::String& location);

// As the mount tool takes it.
Common::String LocationToMountPath(const Common::String& location);

// Whether both lead to the same place: "/folder" may also be written as "file:///folder", and
// "//nas/share" as "smb://user@NAS/share".
bool IsSamePlace(const Common::String& one, const Common::String& other);

// Whether a backup's path lies in the location. That of a share ends where a folder does, whatever
// the case and whichever way it is written.
bool IsPathInLocation(const Common::String& location, const Common::String& path);

// Where the agent keeps its data, and that of online storages.
Common::String GetProductDataFolder();
Common::String GetOnlineBackupFolder();

// Of a backup in an online storage: its account, and the file of that account's certificate. They
// throw SystemError for an account of a kind that has none, and for a name that is no file name.
Common::String SliceNameToAccountName(const Common::String& slice, Common::Here here = {});
Common::String GetCertificatePath(const Common::String& slice);

// The recovery points of a resource, by the id of their location.
class RecoveryPointLocations {
public:
    void AddRecoveryPoint(const Common::String& id, int64_t creation_time) {
        locations_[id].points.push_back(creation_time);
    }
    void SetLocation(const Common::String& id, const Common::String& name,
                     const Common::String& location) {
        if (!name.empty()) locations_[id].name = name;  // not every backup tells it
        locations_[id].kind = GetLocationKind(location);
    }

    // Writes the members "recoveryPoints", of all locations, and "locations".
    void WriteTo(Json::Value& result) const;

private:
    struct Location {
        std::vector<int64_t> points;
        std::string kind;
        Common::String name;
    };
    std::map<Common::String, Location> locations_;
};

}  // namespace VizOdiziv::Hostdeck
