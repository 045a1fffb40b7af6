#include "core/resources/module_resources.h"

#include <gmock/gmock.h>

#include "core/common/module_path.h"
#include "core/file/posix_folder.h"
#include "core/file/read_all_text.h"
#include "core/resources/xml_resource.h"

namespace Common {
namespace {

using testing::HasSubstr;
using testing::Pointee;
using testing::StartsWith;

class ModuleResources : public PosixFolder {
protected:
    // The content of "text" among the resources of a module in the folder.
    String ReadText(const std::string& module, const std::vector<std::string>& languages = {}) {
        const auto directory = CreateModuleResourceDir(Utf16FromUtf8(path_ + module));
        const auto file = OpenResource(directory.get(), "text", languages);
        String text;
        return file && !ReadAllText(*file, text) ? text : u"none";
    }
};

TEST_F(ModuleResources, LieInTheModuleAsAnArchiveThatUnzipAccepts) {
    Shell("objcopy --dump-section .zip=archive '" + GetModuleFilePath() + "' copy");
    EXPECT_THAT(Shell("unzip -t archive"), HasSubstr("No errors detected"));
    const std::string script = LoadModuleResource("cpanel_detection_script.py");
    EXPECT_THAT(script, StartsWith("#!/usr/sbin/quorpsh\r\n"));
    EXPECT_EQ(Shell("unzip -p archive cpanel_detection_script.py"), script);
    EXPECT_EQ(LoadModuleResource("missing"), "");
}

TEST_F(ModuleResources, MayLieBesideTheModule) {
    Shell(
        "mkdir lib.d; echo -n inside > text; zip lib.d/agent.so text; cp lib.d/agent.so "
        "lib.d/agent");
    EXPECT_EQ(ReadText("/lib.d/agent.so"), u"inside");
    EXPECT_EQ(ReadText("/lib.d/agent"), u"inside");
    EXPECT_EQ(ReadText("/lib.d/missing"), u"none");
    Shell("echo -n beside > text; zip lib.d/agent.dat text");
    EXPECT_EQ(ReadText("/lib.d/agent.so"), u"beside");
    EXPECT_EQ(ReadText("/lib.d/agent"), u"beside");
}

TEST_F(ModuleResources, AreOpenedInTheFirstLanguageThatTheyHave) {
    Shell("mkdir de es_ES; for i in . de es_ES; do echo -n $i > $i/text; done; zip -r module .");
    EXPECT_EQ(ReadText("/module.zip", {"es", "es_ES", "de"}), u"es_ES");
    EXPECT_EQ(ReadText("/module.zip", {"en", "de"}), u".");
    EXPECT_EQ(ReadText("/module.zip", {"fr"}), u"none");
}

TEST(XmlResource, NamesTheFileOfAResource) {
    EXPECT_THAT(FindXmlResource("plesk_detection_script"),
                Pointee(String(u"plesk_detection_script.py")));
    EXPECT_THAT(FindXmlResource("QUORVAN_INTERNAL"), Pointee(String()));
    EXPECT_EQ(FindXmlResource("missing"), nullptr);
}

}  // namespace
}  // namespace Common
