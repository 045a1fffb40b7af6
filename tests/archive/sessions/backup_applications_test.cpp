/*
 * Checks how a set of application names is read from a backup's meta information, a map of named
 * sections, out of XML or a comma-separated list.
 */
#include "archive/sessions/backup_applications.h"

#include <gtest/gtest.h>

#include "archive/sessions/messages.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

TEST(SliceInfo, TellsTheApplicationsOfABackup) {
    // The application without an id adds nothing, and the second applications block is ignored, so
    // D stays out.
    const Common::String kSection =
        u"<aaib_metainfo><other id='X'/><applications><application id='B'/><application/>"
        u"<other id='C'/><application id='A'/></applications><applications><application id='D'/>"
        u"</applications></aaib_metainfo>";
    // An aaib_metainfo section wins even if it names nothing. The list is split at commas and not
    // trimmed: "A, B,,A" gives "A", " B" and "".
    const struct {
        std::map<std::string, Common::String> information;
        std::set<std::string> applications;
    } cases[] = {
        {{{"aaib_metainfo", kSection}}, {"A", "B"}},
        {{{"aaib_metainfo", u"<metainfo>" + kSection + u"</metainfo>"}}, {"A", "B"}},
        {{{"aaib_metainfo", u"<other>" + kSection + u"</other>"}}, {}},
        {{{"aaib_metainfo", u"<aaib_metainfo/>"}, {"applications", u"A"}}, {}},
        {{{"applications", u"A, B,,A"}}, {"", " B", "A"}},
        {{{"applications", u""}}, {""}},
        {{{"other", u"A"}}, {}},
    };
    for (const auto& [information, applications] : cases)
        EXPECT_EQ(GetApplicationsFromMetaInformation(information), applications)
            << Common::Utf8FromUtf16(information.begin()->second);

    // Empty text counts as broken XML, not as an empty set.
    for (const char16_t* broken : {u"", u"<aaib_metainfo>"})
        EXPECT_EQ(ThrownError([&] {
                      GetApplicationsFromMetaInformation({{"aaib_metainfo", broken}});
                  }).GetCode(),
                  Messages::CannotParseXml.code);
}

}  // namespace
}  // namespace VizOdiziv
