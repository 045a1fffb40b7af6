/*
 * Checks how sets of chain numbers are kept in storage properties, how FindLastChain picks the
 * newest usable chain for each open mode, and how deletion is noticed and planned. The fixture
 * keeps one set of memory streams under the place, so a test can cut, delete or restore a stream,
 * or make calls fail through OnCall, while the place stays open. Most tests write streams, record
 * their numbers in S.chains, disturb the streams and then search. The tests of deletion plans at
 * the end need no place.
 */
#include "archive/storages/chains.h"

#include <gtest/gtest.h>

#include "archive/places/stream_names.h"
#include "core/file/checked_operations.h"
#include "core/file/messages.h"
#include "core/text/base64.h"
#include "support/hex.h"
#include "support/memory_place.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using Chains = std::set<uint64_t>;

// Handed to FindLastChain and ActualChainRegistry as their way from number to stream name. The
// tests also look for this name as a substring, so their chain numbers stay at one digit: chain_1
// would match chain_10 too.
String GetStreamName(uint64_t chain) {
    return u"chain_" + Common::Utf16FromUtf8(std::to_string(chain));
}

class ChainsTest : public testing::Test {
protected:
    void WriteChain(uint64_t chain) {
        const auto file = place->OpenForWrite(GetStreamName(chain), STREAM_OLD_FORMAT);
        Common::CheckedWrite(*file, "data", 4);
        Common::CheckedFlush(*file);
    }

    // Cuts what the location has of the chain.
    void DamageChain(uint64_t chain) {
        // Works on the streams beneath the open place and leaves just the first 6 bytes of each
        // match. The name is searched for as a part, since a stored file's name may hold more than
        // the chain's.
        for (const String& file : streams->GetNames())
            if (file.find(GetStreamName(chain)) != file.npos)
                streams->Store(file, streams->Load(file).substr(0, 6));
    }

    // Must be declared before place, whose initializer uses it. Places opened later on the same
    // streams see what earlier ones left there.
    std::shared_ptr<MemoryStreams> streams = std::make_shared<MemoryStreams>();
    std::shared_ptr<ArchivePlace> place = OpenMemoryPlace(streams, MODE_APPEND);
};

TEST_F(ChainsTest, AreListedInAProperty) {
    // A property that was never set reads as an empty list, not as an error.
    EXPECT_EQ(ReadChainList(*place, u"a"), Chains());
    WriteChainList(*place, u"a", {7});
    // Pins the stored form itself, as a round trip alone would still pass if writer and reader
    // changed together.
    EXPECT_EQ(Hex(*Common::Base64Decode(*place->FindStorageProperty(u"a"))),
              "A5 76 FE A8 03 01 01 A3 01 02 83 07 00 00 00 00 00 00 00");

    // Begins with the largest 64-bit number, then adds the current size each time: 1, 2 and so on
    // up to 299, which makes 300 different entries.
    Chains many{~uint64_t{0}};
    while (many.size() < 300) many.insert(many.size());
    for (const Chains& chains : {Chains(), many}) {
        WriteChainList(*place, u"a", chains);
        EXPECT_EQ(ReadChainList(*place, u"a"), chains);
    }

    // A property that exists but can't be parsed must throw, unlike an absent one.
    for (const char16_t* damaged : {u"", u"?", u"pXb+qAMBAaP/"}) {
        place->SetStorageProperty(u"a", damaged);
        EXPECT_TRUE(ThrownError([&] { ReadChainList(*place, u"a"); }));
    }
}

TEST_F(ChainsTest, TheLastIsTheNewestWholeOne) {
    for (const uint64_t chain : {2, 3, 4, 5}) WriteChain(chain);
    DamageChain(4);
    DamageChain(5);
    // Chains 2 and 3 are whole, 4 and 5 are cut and 6 was never written. With 2 to 5 listed, the
    // search passes over 5 and 4, marks both as corrupted and returns 3, yet Highest stays 5.
    // Highest also counts numbers already marked, such as 9, but not the missing 6.
    const struct {
        Chains listed, corrupted;
        std::optional<uint64_t> last, highest;
        Chains corrupted_after;
    } cases[] = {
        {{}, {}, {}, {}, {}},
        {{2, 3, 6}, {}, 3, 3, {}},  // nobody has 6
        {{2, 3, 4, 5}, {}, 3, 5, {4, 5}},
        {{4, 5}, {}, {}, 5, {4, 5}},
        {{2, 3}, {3}, 3, 3, {3}},  // it was only out of reach
        {{2, 3}, {9}, 3, 9, {9}},
        {{2, 3}, {1}, 3, 3, {1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        WriteChainList(*place, u"S.chains", c.listed);
        // The rows share one place, so marks left by the row before must go first. A row without
        // marks thus starts with no property at all.
        place->RemoveStorageProperty(u"S.chains.corrupted");
        if (!c.corrupted.empty()) WriteChainList(*place, u"S.chains.corrupted", c.corrupted);
        const LastChains found = FindLastChain(*place, u"S", MODE_APPEND, GetStreamName);
        EXPECT_EQ(found.Last, c.last);
        EXPECT_EQ(found.Highest, c.highest);
        EXPECT_EQ(ReadChainList(*place, u"S.chains.corrupted"), c.corrupted_after);
        // ReadChainList gives an empty set both for an absent property and for an empty list, so
        // this checks separately that no property is left when nothing is corrupted.
        EXPECT_EQ(place->FindStorageProperty(u"S.chains.corrupted").has_value(),
                  !c.corrupted_after.empty());
    }
}

TEST_F(ChainsTest, OneThatCannotBeReadJustNowStopsWritersOnly) {
    for (const uint64_t chain : {1, 2}) WriteChain(chain);
    WriteChainList(*place, u"S.chains", {1, 2});
    streams->OnCall = [](const std::string& call) {
        if (call.starts_with("Read ") && call.find("chain_2") != call.npos)
            throw Error(Messages::CannotReadFile);
    };
    const auto find = [&](uint32_t mode) {
        return FindLastChain(*place, u"S", mode, GetStreamName).Last;
    };
    EXPECT_EQ(find(MODE_READ), 1);
    // A writer gets the read error itself, where the reader above falls back to chain 1.
    for (const uint32_t mode : {MODE_APPEND, MODE_APPEND_NEW, MODE_MODIFY})
        EXPECT_TRUE(ThrownError([&] { find(mode); }).FindByCode(Messages::CannotReadFile.code));
    streams->OnCall = nullptr;
    // The failed searches have not written chain 2 off: once it can be read again, it is the last
    // one.
    EXPECT_EQ(find(MODE_APPEND_NEW), 2);

    for (const String& file : streams->GetNames())
        if (file.find(GetStreamName(2)) != file.npos) streams->DeleteStream(file);
    EXPECT_EQ(find(MODE_READ), 1);
    EXPECT_EQ(find(MODE_APPEND_NEW), 1) << "it is lost";
}

TEST_F(ChainsTest, ABadSectorStopsNobodyWhoBeginsANewOneButDeniedAccessDoes) {
    for (const uint64_t chain : {1, 2, 3}) WriteChain(chain);
    WriteChainList(*place, u"S.chains", {1, 2});
    const Error denied(Messages::FileAccessDenied), in_use(Messages::DriveNotReady);
    // The outer code is the same for every number, so rows built with this differ only in the
    // attached errno: EAGAIN stops the search, while EIO, EBADMSG and EUCLEAN let it go on to
    // chain 1.
    const auto fail_with = [](int number) {
        return Common::AddPosixError(Error(Messages::CannotReadFile), number);
    };
    // Reads of names containing "first" fail until chain_3 is read, and those containing "later"
    // fail from then on; "none" matches nothing. In the first row chain 2 fails, chain 3 can be
    // read and chain 2 fails again, so 1 is returned. In the third row chain 3 fails too, and the
    // search throws. An empty "last" means an error is expected.
    const struct {
        uint32_t mode;
        std::string first, later;  // what can't be read: a bad sector, or the network
        std::optional<uint64_t> last;
        Error error = Error(Messages::CannotReadFile);
    } cases[] = {
        {MODE_APPEND_NEW, "chain_2", "chain_2", 1},
        {MODE_APPEND_NEW, "chain_2", "none", 2},
        {MODE_APPEND_NEW, "chain_", "chain_", {}},
        {MODE_APPEND, "chain_2", "chain_2", {}},
        {MODE_MODIFY, "chain_2", "chain_2", {}},
        {MODE_READ, "chain_2", "chain_2", 1, denied},
        {MODE_APPEND, "chain_2", "chain_2", {}, denied},
        {MODE_APPEND_NEW, "chain_2", "chain_2", {}, denied},
        {MODE_APPEND_NEW, "chain_2", "chain_2", {}, Error(Messages::InvalidFile).AddReason(denied)},
        {MODE_APPEND_NEW, "chain_2", "none", 2, denied},
        {MODE_APPEND_NEW, "chain_2", "chain_2", {}, in_use},
        {MODE_APPEND_NEW, "chain_2", "chain_2", {}, fail_with(EAGAIN)},
        {MODE_APPEND_NEW, "chain_2", "chain_2", 1, fail_with(EIO)},
        {MODE_APPEND_NEW, "chain_2", "chain_2", 1, fail_with(EBADMSG)},
        {MODE_APPEND_NEW, "chain_2", "chain_2", 1, fail_with(EUCLEAN)},
        {MODE_APPEND_NEW, "chain_2", "chain_2", {}, Error(Messages::Canceled)},
    };
    // Nothing is reset between rows: the second must find chain 2 although the first passed over
    // it.
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        int other_reads = 0;
        streams->OnCall = [&](const std::string& call) {
            if (!call.starts_with("Read ")) return;
            // Counted before the pattern is chosen, so the first read of chain_3 already falls
            // under "later".
            other_reads += call.find("chain_3") != call.npos;
            if (call.find(other_reads ? c.later : c.first) != call.npos) throw c.error;
        };
        LastChains found;
        const Error error = ThrownError([&] {
            found = FindLastChain(*place, u"S", c.mode, GetStreamName,
                                  [](uint64_t) { return std::vector{GetStreamName(3)}; });
        });
        streams->OnCall = nullptr;
        EXPECT_EQ(!error, c.last.has_value());
        EXPECT_TRUE(!error || error.FindByCode(c.error.GetCode()));
        EXPECT_EQ(found.Last, c.last);
        // Chain 2 counts here even when only 1 is usable. After an error, found keeps its initial
        // empty values.
        EXPECT_EQ(found.Highest, c.last ? std::optional<uint64_t>(2) : std::nullopt);
    }
}

TEST_F(ChainsTest, AReaderWhoIsNotLetInSeesNoOlderOne) {
    for (const uint64_t chain : {1, 2}) WriteChain(chain);
    WriteChainList(*place, u"S.chains", {1, 2});
    const auto find = [&](const Error& error) {
        streams->OnCall = [&](const std::string& call) {
            // Fails the opening, not the reading as in the test before: there a denied read still
            // let a reader fall back to chain 1, here a denied opening must throw.
            if (call.starts_with("OpenStream ") && call.find("chain_2") != call.npos) throw error;
        };
        return FindLastChain(*place, u"S", MODE_READ, GetStreamName).Last;
    };
    const Error denied(Messages::FileAccessDenied), unreadable(Messages::CannotReadFile);
    EXPECT_TRUE(ThrownError([&] { find(denied); }).FindByCode(denied.GetCode()));
    EXPECT_EQ(find(unreadable), 1);
}

TEST_F(ChainsTest, OneIsLostOnlyIfItStaysSo) {
    for (const uint64_t chain : {1, 2}) WriteChain(chain);
    WriteChainList(*place, u"S.chains", {1, 2});
    place->Commit(NewGuid(), true);
    place->Close();
    String file;
    for (const String& name : streams->GetNames()) {
        if (name.find(GetStreamName(2)) != name.npos) file = name;
        if (name.find(u"_gen") != name.npos) streams->DeleteStream(name);  // files may be missing
    }
    // Kept so that the hook below can put the stream back after deleting it.
    const std::string bytes = streams->Load(file);
    for (const uint32_t mode : {MODE_READ, MODE_APPEND_NEW, MODE_MODIFY})
        for (const std::string call : {"DoesStreamExist ", "OpenStream "}) {
            SCOPED_TRACE(call + std::to_string(mode));
            place = OpenMemoryPlace(streams, mode);
            int calls = 0;
            // The first matching call finds the stream gone and the second finds it back, so a
            // search that gave up after one miss would return 1. Restoring it also leaves the
            // stream in place for the next round.
            streams->OnCall = [&](const std::string& next) {
                if (!next.starts_with(call) || next.find("chain_2") == next.npos) return;
                if (++calls == 1) streams->DeleteStream(file);
                if (calls == 2) streams->Store(file, bytes);
            };
            EXPECT_EQ(FindLastChain(*place, u"S", mode, GetStreamName).Last, 2);
            streams->OnCall = nullptr;
            // Shows that the search really asked twice through this kind of call; otherwise the
            // hook might never have come into play.
            EXPECT_GE(calls, 2);
        }
}

TEST_F(ChainsTest, AreActualUntilSomebodyDeletesThem) {
    for (const uint64_t chain : {1, 2, 3}) WriteChain(chain);
    place->GetDeletionCoordinator()->StartMetadataUpdate();
    place->Commit(NewGuid(), true);
    place->Close();

    place = OpenMemoryPlace(streams, MODE_MODIFY);
    const auto get_actual = [](ActualChainRegistry& registry) {
        Chains chains;
        for (const uint64_t chain : {1, 2, 3, 4})
            if (registry.IsActual(chain)) chains.insert(chain);
        return chains;
    };
    const Chains listed{1, 2, 4};
    // Chain 4 is listed but has no stream, and 3 has a stream but isn't listed. Before any
    // deletion the list alone decides, so 4 counts as actual. After chain 2 is deleted the same
    // registry drops 4 as well, leaving 1.
    ActualChainRegistry before(place, listed, GetStreamName);
    EXPECT_EQ(get_actual(before), listed) << "as long as nothing was deleted the list is right";
    place->Delete(GetStreamName(2));
    EXPECT_EQ(get_actual(before), Chains{1});

    // Another reader, who still has the old metadata.
    ActualChainRegistry reader(OpenMemoryPlace(streams, MODE_READ), listed, GetStreamName);
    EXPECT_EQ(get_actual(reader), Chains{1});
}

TEST(ChainPlans, HoldOnlyWholeChains) {
    // Time 21 belongs to both chain 2 and chain 3, so one backup can appear under two chains.
    const DeletionPlan chains{{1, {-5, 10}}, {2, {20, 21}}, {3, {21, 30}}};
    const struct {
        BackupTimes backups;
        DeletionPlan grouped, kept;
    } cases[] = {
        {{}, {}, {}},
        {{15}, {}, {}},
        {{-5, 10, 15, 20}, {{1, {-5, 10}}, {2, {20}}}, {{1, {-5, 10}}}},
        {{20, 21}, {{2, {20, 21}}, {3, {21}}}, {{2, {20, 21}}}},
    };
    // For times -5, 10, 15 and 20, grouping drops 15, which is in no chain, and puts 20 under
    // chain 2. Chain 2 also needs 21, so just chain 1 is kept. For 20 and 21, chain 2 is complete,
    // while chain 3 lacks 30 and goes.
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(GroupByChain(chains, c.backups), c.grouped);
        // Takes the expected grouping, not the computed one, so a fault in one function doesn't
        // fail the other's check.
        EXPECT_EQ(KeepFullyCoveredChains(chains, c.grouped), c.kept);
    }
}

}  // namespace
}  // namespace VizOdiziv
