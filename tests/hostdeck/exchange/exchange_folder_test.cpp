/*
 * Plays both sides of an exchange through two folders in a container: a panel puts a request into
 * one, and the answer appears under the same name in the other. TakeRequest reads a request and
 * remembers which file it was, MarkRequest notes its state, and WriteAnswer writes the answer and
 * removes that request. ListRequests tells what is left to do and clears away what nobody waits
 * for. Further tests cover races, odd files, a full disk and links that lead out of the container.
 */
#include "hostdeck/exchange/exchange_folder.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <fstream>
#include <thread>

#include "core/file/file_error.h"
#include "hostdeck/settings.h"
#include "support/read_answer.h"
#include "support/temporary_folder.h"

using namespace VizOdiziv::Hostdeck;
namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

class ExchangeFolder : public testing::Test {
protected:
    ExchangeFolder() {
        fs::create_directories(in);
        fs::create_directories(out);
    }

    void Put(const std::string& name, const std::string& text) { std::ofstream(in / name) << text; }

    const TemporaryFolder folder;
    const std::string root = folder.Path() / "container";
    const fs::path in = root + kExchangeInFolder, out = root + kExchangeOutFolder;
    // This lies beside the root, so anything read or written here has left the container.
    const fs::path outside = folder.Path() / "outside";
};

}  // namespace

TEST_F(ExchangeFolder, TakesARequestAndPutsTheAnswerBeside) {
    Put("a", "question");
    const auto request = TakeRequest(root, "a");
    ASSERT_TRUE(request);
    EXPECT_EQ(request->text, "question");
    // Taking a request just reads it. It stays in the list until it is marked or answered.
    EXPECT_EQ(ListRequests(root, 10, false), std::vector<std::string>{"a"});
    MarkRequest(root, "a", *request, RequestMark::Begun);
    EXPECT_TRUE(ListRequests(root, 10, false).empty());
    // The mark hides the request from this list, but the file must stay for the answer to be
    // matched with it.
    EXPECT_TRUE(fs::exists(in / "a"));

    WriteAnswer(root, "a", *request, "answer");
    EXPECT_EQ(ReadAnswer(out / "a"), "answer");
    EXPECT_TRUE(fs::is_empty(in));
    // The answer is the single entry, so no temporary file has been left beside it.
    EXPECT_EQ(std::distance(fs::directory_iterator(out), {}), 1);
    EXPECT_FALSE(TakeRequest(root, "a"));

    // What has come meanwhile under the same name is another request, even if the first was deleted
    // before and its inode is used again.
    Put("b", "first");
    auto first = TakeRequest(root, "b");
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // one tick of its clock
    Put("new", "second");
    fs::rename(in / "new", in / "b");
    // Giving the first request the inode of the second imitates a reused inode. The two can then
    // be told apart by their times, which is why the test has waited above.
    first->inode = TakeRequest(root, "b")->inode;
    WriteAnswer(root, "b", *first, "answer");
    EXPECT_EQ(TakeRequest(root, "b")->text, "second");
}

TEST_F(ExchangeFolder, LetsAPanelUseANameAgainOnceItIsAnswered) {
    int lost = 0;
    for (int i = 0; i < 300; ++i) {
        Put("a", "first");
        Put("new", "second");
        const auto first = TakeRequest(root, "a");
        // The panel watches for the answer and at once puts its next request under the same name.
        // If the answer appeared before the old request was gone, the removal could hit the new
        // one. That depends on timing, hence the 300 rounds.
        std::thread panel([&] {
            while (access((out / "a").c_str(), F_OK) != 0) continue;
            fs::rename(in / "new", in / "a");
        });
        WriteAnswer(root, "a", *first, "answer");
        panel.join();
        lost += !fs::exists(in / "a");
        fs::remove(out / "a");
    }
    EXPECT_EQ(lost, 0);
}

TEST_F(ExchangeFolder, DeletesWhatNobodyWaitsFor) {
    for (const char* name : {"old", "unanswerable", "begun", "new"}) Put(name, "x");
    fs::last_write_time(in / "old", fs::file_time_type::clock::now() - std::chrono::seconds(130));
    MarkRequest(root, "unanswerable", *TakeRequest(root, "unanswerable"),
                RequestMark::Unanswerable);
    MarkRequest(root, "begun", *TakeRequest(root, "begun"), RequestMark::Begun);
    fs::create_directory(in / "folder");
    // Without the last argument being true, a begun request is left out. With it, as after a
    // restart of the work, the begun one is listed again, and the one 130 seconds old is gone.
    EXPECT_THAT(ListRequests(root, 10, false), testing::UnorderedElementsAre("new", "old"));
    EXPECT_THAT(ListRequests(root, 10, true), testing::UnorderedElementsAre("new", "begun"));
    // What remains is new, begun and the folder, which is never listed as a request.
    EXPECT_EQ(std::distance(fs::directory_iterator(in), {}), 3);
}

TEST_F(ExchangeFolder, IsNeitherHeldUpNorFloodedByWhatIsNoRequest) {
    // Opening a fifo to read normally waits for a writer, and none comes here, so a plain open
    // would hang the test.
    mkfifo((in / "fifo").c_str(), 0600);
    Put("large", "");
    fs::resize_file(in / "large", 1 << 30);
    fs::create_symlink("/etc/passwd", in / "link");
    for (const char* name : {"fifo", "large", "link"}) {
        const auto request = TakeRequest(root, name);
        ASSERT_TRUE(request) << name;
        // One byte beyond the limit is enough to show that a request is too large, without reading
        // the whole GiB. The fifo and the link give an empty text.
        EXPECT_EQ(request->text.size(), name == "large"s ? kLargestRequest + 1 : 0) << name;
        WriteAnswer(root, name, *request, "no");
    }
    EXPECT_TRUE(fs::is_empty(in));
    // Answering has removed the link itself and not the file it points to.
    EXPECT_TRUE(fs::exists("/etc/passwd"));
}

// Otherwise it would be carried out again and again.
TEST_F(ExchangeFolder, LosesARequestWhoseAnswerHasNoPlace) {
    for (const bool is_link : {false, true}) {  // to the requests: an answer there would be another
        fs::remove(out);
        if (is_link) fs::create_symlink("in", out);
        Put("a", "question");
        WriteAnswer(root, "a", *TakeRequest(root, "a"), "answer");
        // This checks two things: the request is gone although it got no answer, and no answer has
        // landed among the requests through the link.
        EXPECT_TRUE(fs::is_empty(in)) << is_link;
    }
}

// The request has taken the last room.
TEST_F(ExchangeFolder, AnswersOnAFullDisk) {
    if (mount("test", root.c_str(), "tmpfs", 0, "size=64k") != 0)
        GTEST_SKIP() << "may not mount here";
    fs::create_directories(in);
    fs::create_directories(out);
    Put("a", "question");
    // The filler asks for 1 MiB on a disk of 64 KiB and so takes what is left. The answer can then
    // use just the room that the request gives back.
    std::ofstream(root + "/filler") << std::string(1 << 20, 'x');
    WriteAnswer(root, "a", *TakeRequest(root, "a"), "answer");
    EXPECT_EQ(ReadAnswer(out / "a"), "answer");
    // The mount has to go before the temporary folder is deleted.
    EXPECT_EQ(umount2(root.c_str(), MNT_DETACH), 0);
}

// A customer can put links wherever he likes in his container. They lead to its own files.
TEST_F(ExchangeFolder, StaysInTheContainerWhateverLinksSay) {
    fs::create_directories(outside / "out");
    std::ofstream(outside / "a") << "secret";
    fs::remove_all(in);
    fs::remove_all(out);
    fs::create_symlink(outside, in);
    // Steps up end at the root. Seen from the container, that is its own root, so the path leads
    // to a place inside it that doesn't exist yet, and the calls below throw.
    fs::create_symlink("../../../../../../../" + outside.string() + "/out", out);
    EXPECT_THROW(TakeRequest(root, "a"), Common::Error);
    EXPECT_THROW(ListRequests(root, 10, true), Common::Error);
    EXPECT_THROW(WriteAnswer(root, "a", {}, "answer"), Common::Error);

    fs::create_directories(root + outside.string() + "/out");  // there the links lead
    // The folder now exists in the container but holds no such file, which means no request and is
    // not an error.
    EXPECT_FALSE(TakeRequest(root, "a"));
    std::ofstream(root + outside.string() + "/a") << "his own";
    const auto request = TakeRequest(root, "a");
    EXPECT_EQ(request->text, "his own");
    WriteAnswer(root, "a", *request, "answer");
    EXPECT_EQ(ReadAnswer(root + outside.string() + "/out/a"), "answer");
    EXPECT_TRUE(fs::is_empty(outside / "out"));

    // An answer replaces a link instead of following it.
    fs::remove(out);
    fs::create_directory(out);
    fs::create_symlink(outside / "a", out / "b");
    // The empty request matches no file, and the answer is written all the same.
    WriteAnswer(root, "b", {}, "answer");
    EXPECT_FALSE(fs::is_symlink(out / "b"));
    EXPECT_EQ(ReadAnswer(outside / "a"), "secret");
}
