#include "hostdeck/locations.h"

#include <algorithm>

#include "core/common/error.h"
#include "core/file/os_path.h"
#include "core/text/string_utils.h"
#include "core/uri/hide_secrets.h"
#include "hostdeck/messages.h"
#include "io/paths/location_uri.h"

namespace VizOdiziv::Hostdeck {

using Common::String;

namespace {

constexpr std::u16string_view kSmb = u"smb://";

// "SERVER/SHARE/FOLDER/", in one case and with one kind of separator. Those before an "@" belong to
// the logon, as in Common::Uri: "smb://DOMAIN\user@server".
String MakeComparableShare(String path) {
    const bool has_logon = !path.starts_with(u'\\');
    path.erase(0, path.starts_with(kSmb) ? kSmb.size() : IsNetworkPath(path) ? 2 : 0);
    const size_t at = has_logon ? path.rfind(u'@', path.find(u'/')) : path.npos;
    std::replace(path.begin() + (at == path.npos ? 0 : at), path.end(), u'\\', u'/');
    if (!path.ends_with(u'/')) path += u'/';
    return Common::ToUpper(std::move(path));
}

String MakeComparable(const String& address) {
    try {
        const Common::Uri uri(address);
        if (uri.GetHost().empty()) return uri.ToText();
        return MakeComparableShare(u"//" + uri.GetHost() + uri.GetPath()) + uri.GetQuery() +
               uri.GetFragment();
    } catch (const Common::Error&) {
        return address;
    }
}

}  // namespace

// A text that is no URI is none of an online storage.
bool IsOnlineLocation(const String& location) {
    try {
        return IsOnlineStorageUri(location);
    } catch (const Common::Error&) {
        return false;
    }
}

bool IsNetworkPath(const String& location) {
    return location.starts_with(u"\\\\") || location.starts_with(u"//");
}

bool IsShare(const String& location) {
    return location.starts_with(kSmb) || IsNetworkPath(location);
}

String GetSharePassword(const String& share) {
    if (!share.starts_with(kSmb)) return {};
    const String server = share.substr(0, share.find(u'/', kSmb.size()));
    const size_t colon = server.find(u':', kSmb.size()), at = server.rfind(u'@');
    return at == String::npos || colon > at ? String() : server.substr(colon + 1, at - colon - 1);
}

bool NeedsLogon(const String& location) {
    return IsShare(location) && GetSharePassword(location).empty();
}

bool IsKnownLocation(const String& location) {
    return IsOnlineLocation(location) || location.starts_with(u'/') ||
           location.starts_with(u"nfs://") || location.starts_with(kSmb) || IsNetworkPath(location);
}

const char* GetLocationKind(const String& location) {
    if (IsOnlineLocation(location)) return "online";
    return location.starts_with(u'/') && !IsNetworkPath(location) ? "local_folder" : "unknown";
}

String LocationToMountPath(const String& location) {
    if (IsOnlineLocation(location))
        return u'/' + GetOnlineComputerName(location) + u'/' + GetOnlineStreamName(location);
    return IsNetworkPath(location) ? String(kSmb) + location.substr(2) : location;
}

bool IsSamePlace(const String& one, const String& other) {
    return one == other || MakeComparable(one) == MakeComparable(other);
}

bool IsPathInLocation(const String& location, const String& path) {
    if (location.empty()) return false;
    if (!IsShare(location)) return path.starts_with(location);
    return MakeComparableShare(path).starts_with(MakeComparableShare(location));
}

String SliceNameToAccountName(const String& slice, Common::Here here) {
    const OnlineAccountInfo account = GetOnlineAccountInfo(slice);
    if (account.AuthProtoVersion != 0 || account.Account.find_first_of(u"/\\") != String::npos)
        throw Common::Error(Common::RaisedText(Messages::SystemError, here));
    return account.Account;
}

String GetProductDataFolder() {
    return Common::JoinPath(
        Common::QueryDirectoryFullPathByID(Common::KnownDirectory::ProductState), u"Tessarine");
}

String GetOnlineBackupFolder() { return Common::JoinPath(GetProductDataFolder(), u"OnlineBackup"); }

String GetCertificatePath(const String& slice) {
    return GetOnlineBackupFolder() + u"/Default/" + SliceNameToAccountName(slice) + u".crt";
}

void RecoveryPointLocations::WriteTo(Json::Value& result) const {
    Json::Value all(Json::arrayValue);
    Json::Value locations(Json::arrayValue);
    for (const auto& [id, location] : locations_) {
        Json::Value points(Json::arrayValue);
        for (const int64_t point : location.points) {
            points.append(Json::Int64{point});
            all.append(Json::Int64{point});
        }
        Json::Value entry;
        // Customers read this, and the logon is the provider's.
        const auto show = [](const String& text) {
            return Common::HideSecretsInUris(Common::Utf8FromUtf16(text), std::string::npos);
        };
        entry["id"] = show(id);
        entry["name"] = show(location.name);
        entry["type"] = location.kind;
        entry["recoveryPoints"] = points;
        locations.append(entry);
    }
    result["recoveryPoints"] = all;
    result["locations"] = locations;
}

}  // namespace VizOdiziv::Hostdeck
