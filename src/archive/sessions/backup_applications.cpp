/*
 * Extracts the set of application IDs from a backup's meta information, which holds them either as
 * XML or as a list with commas. The XML entry decides alone if it is there, even when it turns out
 * to name no application.
 */
#include "archive/sessions/backup_applications.h"

#include "archive/sessions/messages.h"
#include "core/common/error.h"
#include "core/file/memory_file.h"
#include "core/xml/xml_reader.h"

namespace VizOdiziv {
namespace {

using Common::Utf8FromUtf16;
using Common::xml_tag;

std::unique_ptr<xml_tag> ReadMetaInformation(const std::string& text) {
    Common::buf_ifile file(text.data(), text.size());
    std::unique_ptr<xml_tag> root;
    uint32_t line, column;
    if (!LoadXml(root, file, line, column))
        throw Common::Error(Messages::CannotParseXml).AddReason(file.TakeError());
    return root;
}

// Accepts the section inside a metainfo tag or as the outermost tag itself; anything else gives
// null, which the caller takes as no applications.
const xml_tag* FindSection(const xml_tag& root, std::string_view name) {
    if (root.Name == "metainfo") return root.FindChild(name);
    return root.Name == name ? &root : nullptr;
}

std::set<std::string> ReadApplicationIds(const xml_tag& section) {
    std::set<std::string> ids;
    const xml_tag* const applications = section.FindChild("applications");
    if (!applications) return ids;
    // Elements of another name and those without an id are skipped, not treated as errors.
    for (const auto& application : applications->Children)
        if (application->Name == "application" && application->Attributes.contains("id"))
            ids.insert(Utf8FromUtf16(application->GetAttribute("id")));
    return ids;
}

}  // namespace

std::set<std::string> GetApplicationsFromMetaInformation(
    const std::map<std::string, Common::String>& meta_information) {
    if (const auto xml = meta_information.find("aaib_metainfo"); xml != meta_information.end()) {
        const auto root = ReadMetaInformation(Utf8FromUtf16(xml->second));
        const xml_tag* const section = FindSection(*root, "aaib_metainfo");
        return section ? ReadApplicationIds(*section) : std::set<std::string>();
    }
    std::set<std::string> ids;
    if (const auto list = meta_information.find("applications"); list != meta_information.end()) {
        // The added comma ends the last ID like the others: "A,B" becomes "A,B," and gives A and
        // B, and an empty text becomes "," and gives one empty ID.
        std::string text = Utf8FromUtf16(list->second) + ',';
        for (size_t begin = 0, end; (end = text.find(',', begin)) != text.npos; begin = end + 1)
            ids.insert(text.substr(begin, end - begin));
    }
    return ids;
}

}  // namespace VizOdiziv
