/*
 * Checks that looking up a message gives a stable pointer and keeps errno, and that a process with
 * a damaged catalogue aborts. The second test links this program into a temporary folder, zips a
 * catalogue beside the link and runs the first test there as a child process.
 */
#include "core/common/message_catalogue.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <fstream>

#include "core/common/module_path.h"
#include "core/file/messages.h"
#include "core/file/posix_folder.h"
#include "core/resources/module_resources.h"

namespace Common {
namespace {

TEST(MessageCatalogue, GivesTextsAndLeavesErrno) {
    errno = 77;
    const char16_t* text = GetMessageText(Messages::EndOfFile);
    EXPECT_EQ(errno, 77);
    EXPECT_EQ(String(text), u"The end of the file has been reached.");
    EXPECT_EQ(GetMessageText(Messages::EndOfFile), text);
    EXPECT_TRUE(IsCatalogueText(text));
    EXPECT_FALSE(IsCatalogueText(u"another text"));
}

using MessageCatalogueFile = PosixFolder;

// Runs the test above in a process whose resources lie in an archive beside its program.
TEST_F(MessageCatalogueFile, IsRefusedUnlessItsSizeAndFormatAreRight) {
    const std::string catalogue = LoadModuleResource("hostdeck_agent.msg");
    std::string other_format = catalogue;
    // The length stays the same, so this case is refused for its content alone.
    --other_format[4];
    // A shell reports a process ended by SIGABRT as 128 + 6.
    const std::string aborted = "134\n";
    const struct {
        std::string catalogue;
        std::string status;
    } cases[] = {
        {catalogue, "0\n"}, {catalogue + 'x', aborted}, {other_format, aborted}, {"cut", aborted}};

    Shell("ln -s '" + GetModuleFilePath() + "' caf\xC3\xA9");
    for (const auto& c : cases) {
        std::ofstream(path_ + "/hostdeck_agent.msg", std::ios::binary) << c.catalogue;
        Shell("zip caf\xC3\xA9.dat hostdeck_agent.msg");
        // The shard variables override those of an outer run, which could leave the child without
        // a test and let it succeed. The dot in the filter keeps the child from running this test
        // again, and the braces send the shell's own words on an abort to the log, so that just
        // the status is compared.
        EXPECT_EQ(Shell("ulimit -c 0;"
                        "{ GTEST_TOTAL_SHARDS=1 GTEST_SHARD_INDEX=0 ./caf\xC3\xA9 "
                        "--gtest_filter=MessageCatalogue.*; } "
                        ">log 2>&1; echo $?"),
                  c.status)
            << Shell("cat log");
    }
}

}  // namespace
}  // namespace Common
