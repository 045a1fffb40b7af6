#include "hostdeck/requests/mount_output.h"

#include <boost/algorithm/string/replace.hpp>
#include <map>
#include <sstream>

#include "core/common/tracing.h"
#include "core/text/number_text.h"
#include "core/text/string_utils.h"
#include "core/uri/hide_secrets.h"
#include "core/uri/uri_escaping.h"
#include "hostdeck/locations.h"

namespace VizOdiziv::Hostdeck {

using Common::String;

MountToolOutput::MountToolOutput(const std::string& output) {
    std::map<std::string, std::string> found;
    std::string device;
    for (size_t i = 0; (i = output.find_first_of("DM", i)) != output.npos;) {
        const auto starts_with = [&](const char* prefix) {
            return output.compare(i, 7, prefix) == 0;
        };
        const bool is_device = starts_with("DEVICE:");
        if (!is_device && !starts_with("MNTDIR:")) {
            ++i;
            continue;
        }
        const size_t end = std::min(output.find('\n', i), output.size());
        const std::string value = output.substr(i + 7, end - i - 7);
        if (is_device)
            devices.insert(device = value);
        else if (!device.empty())
            found[device] = value;
        i = end;
    }
    for (const auto& [name, folder] : found) folders.push_back(folder);
}

// The last line "Error 0x29B1396: text" counts, in any case, perhaps behind "| ".
HostdeckError ParseMountToolError(const std::string& output, const MountOptions& options) {
    HostdeckError error(kInternalError, GetShownText(output, options));
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) {
        String text = Common::Utf16FromUtf8(line);
        if (text.starts_with(u"| ")) text.erase(0, 2);
        const size_t colon = text.find(u':');
        if (!Common::StartsWithIgnoreCase(text, u"error") || colon == String::npos) continue;
        String number = Common::Trim(text.substr(5, colon - 5));
        if (number.starts_with(u"0x")) number.erase(0, 2);
        uint64_t code = 0;
        if (!Common::ParseNumberText(code, number, 16)) {
            Common::TraceTextAtLevel1(u"Hostdeck: Error code {0} is not a number",
                                      GetShownText(line, options));
            continue;
        }
        const std::string message = GetShownText(line.substr(line.find(':') + 1), options);
        error = HostdeckError(GetRefusalCode(code, kInternalError),
                              Common::Trim(Common::Utf16FromUtf8(message)));
    }
    return error;
}

int32_t GetRefusalCode(uint64_t error, int32_t otherwise) {
    constexpr uint64_t kWrongPassword = 0x029B1396, kNoAccess = 0x00040014;
    return error == kWrongPassword ? kPasswordWrong
           : error == kNoAccess    ? kAccessDenied
                                   : otherwise;
}

// A customer may have chosen the archive's password, and sees in the answer what that has hidden.
// So the share's secrets go first, in the text and in his password: else this could break up a URI
// or match half a secret.
std::string GetShownText(std::string text, const MountOptions& options) {
    constexpr std::string_view kGap("\0", 1);  // no option holds it
    std::map<std::string, std::string> values(options.begin(), options.end());
    std::string& net_password = values["--net-password"];
    if (net_password.empty())
        Common::TraceExceptionOf([&] {
            const auto share = Common::Utf16FromUtf8(values["--filename"]);
            net_password = Common::Utf8FromUtf16(Common::UnescapeUri(GetSharePassword(share)));
        });
    const auto hide = [&](std::string shown) {
        boost::replace_all(shown, net_password, kGap);
        return Common::HideSecretsInUris(shown, std::string::npos);
    };
    const std::string password = hide(values["--password"]);
    text = hide(text);
    boost::replace_all(text, password, kGap);
    // One that holds the share's password also matches what stands beside that, and a gap which is
    // larger than usual would tell him that he has guessed it.
    const bool may_be_guess = !password.empty() && !net_password.empty();
    if (may_be_guess && text.find(kGap) != text.npos) return Common::kHidden;
    boost::replace_all(text, kGap, Common::kHidden);
    return Common::HideSecretsInUris(text);  // cut last, or it might end with half a password
}

}  // namespace VizOdiziv::Hostdeck
