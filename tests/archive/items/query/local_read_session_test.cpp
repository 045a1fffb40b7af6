/*
 * Runs queries over a small in-memory tree through a session that hands out numbers for open views
 * and blobs. A view is opened from a selection, read frame by frame until an empty frame, and
 * closed; a blob is opened by the number of an item in a view and is then read on its own. The
 * tree's OnCall hook lets a test throw, cancel or dispose while the session is busy reading. The
 * use count of the tree shows whether the session still holds any readers.
 */
#include "archive/items/query/local_read_session.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/text/utf16.h"
#include "support/item_tree.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kCanceled = 0x4000F;
constexpr uint32_t kObjectInvalid = 0x15D0015;
constexpr uint32_t kExpressionFailed = 0x15D001F;

std::string Text(const std::unique_ptr<Buffer>& buffer) {
    return {reinterpret_cast<const char*>(buffer->GetData()), buffer->GetDataSize()};
}

struct LocalReadSessionTest : testing::Test {
    LocalReadSessionTest() { resolver->SetRoot(root); }

    // Each item as its query, its number and its path.
    std::string ReadAll(const ItemSelection& selection, uint32_t frame_size) {
        const uint64_t view = session.OpenView(selection);
        std::string result;
        // Only an empty frame marks the end; a short one doesn't. The frame size must be at least
        // 1, or the loop would stop before the first item.
        for (;;) {
            const auto frame = session.ReadNextFrame(view, frame_size);
            EXPECT_LE(frame.size(), frame_size);
            for (const ItemData& item : frame)
                result += GetTreeProperty<std::string>(item.Properties.at(0x10000), "QueryIndex") +
                          ':' + std::to_string(item.Id) + ':' +
                          Common::Utf8FromUtf16(item.Uid.FullPath) + ' ';
            if (frame.empty()) break;
        }
        session.CloseView(view);
        return result;
    }

    // What the readers of views and blobs hold of the tree.
    long CountHolders() {
        // What the finder has cached would otherwise be counted as well.
        finder->Clear();
        return tree.use_count() - 2;  // this and the root
    }

    // Members are initialized in the order of declaration, and each step uses earlier ones: the
    // root needs the tree and the resolver, the resolver needs the finder, and the session needs
    // them all. The constructor body sets the root on the resolver once everything exists.
    const std::shared_ptr<ItemTree> tree = std::make_shared<ItemTree>(
        TreeItem{.Children = {{.Uid = {u"a", 5, 7},
                               .Properties = {{0, {{"Size", uint64_t{1}}}}, {258, {}}},
                               .Blobs = {{{.Tag = 1, .Rank = 2}, ToBuffer("0123456789", 10)}},
                               .Children = {{.Uid = {u"1"}}, {.Uid = {u"2"}}},
                               .Rank = 3},
                              {.Uid = {u"b"}, .Properties = {{0, {{"Size", uint64_t{2}}}}}},
                              {.Uid = {u"c"}}}});
    const std::shared_ptr<ItemByUidFinder> finder = std::make_shared<ItemByUidFinder>();
    const std::shared_ptr<LinkResolver> resolver = std::make_shared<LinkResolver>(finder);
    const std::shared_ptr<ItemReader> root = tree->OpenRoot(resolver);
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    LocalReadSession session{CreateMultiStorageQueryProcessorFactory({}, resolver, finder),
                             canceller, std::make_shared<HandleGenerator>()};
    // A single default query, which yields five items numbered from 0: a, a/1, a/2, b and c. The
    // root itself isn't among them.
    const ItemSelection all{{ItemQuery()}};
};

TEST_F(LocalReadSessionTest, GivesTheSameItemsInFramesOfEverySize) {
    const ItemQuery children{.What = {.Path = u"a", .Traversal = TraversalKind::Children}};
    const ItemQuery nothing{.What = {.Path = u"x"}};
    const ItemQuery none{.Limit = {.Count = 0}};
    // The queries give 0, 2, 0, 5 and 0 items, seven in all, so the sizes 6, 7 and 8 lie around
    // the total. Item numbers run on from one query to the next, while QueryIndex also counts the
    // queries without results.
    for (const uint32_t size : {1, 2, 3, 6, 7, 8, 1000})
        EXPECT_EQ(ReadAll({{nothing, children, none, ItemQuery(), nothing}}, size),
                  "1:0:a/1 1:1:a/2 3:2:a 3:3:a/1 3:4:a/2 3:5:b 3:6:c ");
    EXPECT_EQ(ReadAll({{nothing}}, 10), "");
    EXPECT_EQ(CountHolders(), 0);

    const uint64_t view = session.OpenView(all);
    // An empty frame that was asked for with size 0 doesn't end or advance the view: the next read
    // still starts with item 0.
    EXPECT_TRUE(session.ReadNextFrame(view, 0).empty());
    EXPECT_EQ(session.ReadNextFrame(view, 1).at(0).Id, 0u);
}

TEST_F(LocalReadSessionTest, ReadsThePropertiesOfTheRanks) {
    const auto read = [&](std::optional<std::set<uint32_t>> ranks) {
        ItemSelection selection = all;
        selection.Options.PropertyRanks = std::move(ranks);
        return session.ReadNextFrame(session.OpenView(selection), 1).at(0);
    };
    const std::vector<BlockInfo> blobs{{.Tag = 1, .Rank = 2}};
    const PropertyTree size{{"Size", uint64_t{1}}};
    PropertyTree computed{{"QueryIndex", uint64_t{0}}, {"QueryResultDepth", uint64_t{1}}};

    // The braces make an empty optional, which means no restriction. A set that is present but
    // empty, as in the last check, selects no ranks at all.
    const ItemData whole = read({});
    EXPECT_EQ(whole.Uid, (ItemUid{u"a", 5, 7}));
    EXPECT_EQ(whole.Rank, 3u);
    EXPECT_EQ(whole.Properties, (PropertySets{{0, size}, {258, {}}, {0x10000, computed}}));
    EXPECT_EQ(whole.Blobs, blobs);

    // Rank 7, which the item lacks, is passed over without error. The computed set 0x10000 comes
    // along although it wasn't asked for.
    EXPECT_EQ(read({{0, 7}}).Properties, (PropertySets{{0, size}, {0x10000, computed}}));
    // Rank 255 is what brings in the list of blobs; 256 doesn't.
    EXPECT_EQ(read({{255, 258}}).Blobs, blobs);
    EXPECT_TRUE(read({{256}}).Blobs.empty());
    EXPECT_TRUE(read({std::set<uint32_t>()}).Blobs.empty());
}

TEST_F(LocalReadSessionTest, KeepsTheErrorOfAView) {
    const uint64_t view = session.OpenView(all);
    session.ReadNextFrame(view, 1);
    // The hook fails at a/2. Item a went out in the first frame, so the next one has a/1 in hand
    // when the error strikes: a/1 is delivered, and the error waits for the following call.
    tree->OnCall = [](const std::string& call) {
        if (call == "GetPropertyRanks 2") throw Common::Error(Common::ErrorCode(5), "damaged");
    };
    const auto read = [&] { session.ReadNextFrame(view, 3); };
    EXPECT_EQ(session.ReadNextFrame(view, 3).size(), 1u) << "what came before it";
    EXPECT_EQ(ThrownError(read).GetCode(), 5u);
    // The tree works again, but the view has stored its error and repeats it instead of trying
    // anew.
    tree->OnCall = nullptr;
    EXPECT_EQ(ThrownError(read).GetCode(), 5u);

    session.CloseView(view);
    EXPECT_EQ(CountHolders(), 0);
    EXPECT_EQ(ThrownError([&] { session.OpenView({}); }).GetCode(), 0x15E000Du);
}

TEST_F(LocalReadSessionTest, CancelsAViewInTheMiddleOfAFrame) {
    const uint64_t view = session.OpenView(all);
    const uint64_t ended = session.OpenView(all);
    EXPECT_EQ(session.ReadNextFrame(ended, 5).size(), 5u);
    // CancelView is called from inside ReadNextFrame on the same thread, so the session must not
    // hold a lock that CancelView needs while it reads the tree. Unlike an error, a cancel gives
    // no partial frame: the item already read is dropped.
    tree->OnCall = [&](const std::string& call) {
        if (call == "GetPropertyRanks 1") session.CancelView(view);
    };
    EXPECT_EQ(ThrownError([&] { session.ReadNextFrame(view, 5); }).GetCode(), kCanceled);
    tree->OnCall = nullptr;
    EXPECT_EQ(ThrownError([&] { session.ReadNextFrame(view, 5); }).GetCode(), kCanceled);

    const uint64_t other = session.OpenView(all);
    EXPECT_EQ(session.ReadNextFrame(other, 1).size(), 1u);
    // This canceller was given to the session when it was built, so it stops a view that nobody
    // cancelled by number. The view that has already delivered its five items still answers with
    // an empty frame.
    canceller->Cancel();
    EXPECT_EQ(ThrownError([&] { session.ReadNextFrame(other, 1); }).GetCode(), kCanceled);
    EXPECT_TRUE(session.ReadNextFrame(ended, 5).empty());
}

TEST_F(LocalReadSessionTest, ReadsBlobs) {
    const uint64_t view = session.OpenView(all);
    session.ReadNextFrame(view, 5);
    // Readers of items without blobs are let go once read; that of item a is kept so that its blob
    // can be opened later.
    EXPECT_EQ(CountHolders(), 1) << "the only item with blobs";
    const uint64_t blob = session.OpenBlob(view, 0, 1);
    const uint64_t other = session.OpenBlob(view, 0, 1);
    EXPECT_EQ(view, 1u);
    EXPECT_EQ(blob, 2u);
    // Both items are known but have no blob with tag 2. Item 5 below is beyond the numbers 0 to 4
    // and fails with another code.
    for (const uint64_t item : {0, 1})
        EXPECT_EQ(ThrownError([&] { session.OpenBlob(view, item, 2); }).GetCode(), 0x15E001Du);
    EXPECT_EQ(ThrownError([&] { session.OpenBlob(view, 5, 1); }).GetCode(), kExpressionFailed);
    // Blobs that are already open outlive their view, and closing a view twice does no harm.
    session.CloseView(view);
    session.CloseView(view);
    EXPECT_EQ(ThrownError([&] { session.OpenBlob(view, 0, 1); }).GetCode(), kExpressionFailed);

    // With true the read moves the position to 3 + 2 = 5; with false it leaves it alone. The next
    // block therefore starts at "5", not at "2". The second handle to the same blob has its own
    // position and still begins at "0".
    EXPECT_EQ(Text(session.ReadBlock(blob, 3, 2, true)), "34");
    EXPECT_EQ(Text(session.ReadBlock(blob, 0, 2, false)), "01");
    EXPECT_EQ(Text(session.ReadNextBlock(blob, 100)), "56789");
    EXPECT_EQ(Text(session.ReadNextBlock(blob, 100)), "");
    EXPECT_EQ(Text(session.ReadNextBlock(other, 1)), "0");
    session.CloseBlob(blob);
    session.CloseBlob(blob);
    EXPECT_EQ(ThrownError([&] { session.ReadNextBlock(blob, 1); }).GetCode(), kExpressionFailed);
}

TEST_F(LocalReadSessionTest, KeepsOnlyTheLastFrameOpenWhereAsked) {
    ItemSelection selection = all;
    selection.Options = {.PropertyRanks = {{258}},  // whose results don't list blobs
                         .Parameters = {{{"NonCachingItemsCursor", true}}}};
    const uint64_t view = session.OpenView(selection);
    session.ReadNextFrame(view, 2);
    session.OpenBlob(view, 0, 1);
    // With this option the second frame replaces the first: items 2 and 3 can be looked up, 1 is
    // gone, and 4 hasn't been read yet.
    session.ReadNextFrame(view, 2);
    const auto open = [&](uint64_t id) {
        return ThrownError([&] { session.OpenBlob(view, id, 1); }).GetCode();
    };
    EXPECT_EQ(open(1), kExpressionFailed);
    EXPECT_EQ(open(2), 0x15E001Du);  // there, without such a blob
    EXPECT_EQ(open(3), 0x15E001Du);
    EXPECT_EQ(open(4), kExpressionFailed);
}

TEST_F(LocalReadSessionTest, HoldsNothingOnceDisposed) {
    const uint64_t view = session.OpenView(all);
    session.ReadNextFrame(view, 3);
    const uint64_t blob = session.OpenBlob(view, 0, 1);
    // Any call to the tree now disposes the session, so the first OpenView below is caught midway
    // and must report that itself. The order of the list matters for this reason.
    tree->OnCall = [&](const std::string&) { session.Dispose(); };
    const std::function<void()> calls[] = {
        [&] { session.OpenView(all); },  // disposed in the middle of it
        [&] { session.OpenView(all); },
        [&] { session.ReadNextFrame(view, 1); },
        [&] { session.CancelView(view); },
        [&] { session.CloseView(view); },
        [&] { session.OpenBlob(view, 0, 1); },
        [&] { session.ReadNextBlock(blob, 1); },
        [&] { session.ReadBlock(blob, 0, 1, true); },
        [&] { session.CloseBlob(blob); },
    };
    // Numbers that were valid before must now give the code for a disposed session, not the one
    // for an unknown number.
    for (const auto& call : calls) EXPECT_EQ(ThrownError(call).GetCode(), kObjectInvalid);
    EXPECT_EQ(CountHolders(), 0);
}

TEST_F(LocalReadSessionTest, IsReadCancelledAndDisposedByManyThreads) {
    std::atomic<int> frames = 0;
    // Shared by the four readers, so a cancel hits whichever view was opened last. It may be
    // closed by then, or still 0, which is why errors from CancelView are ignored.
    std::atomic<uint64_t> last_view = 0;
    const auto read = [&] {
        for (;;) {
            const uint64_t view = session.OpenView(all);
            last_view = view;
            const auto error = ThrownError([&] {
                while (!session.ReadNextFrame(view, 2).empty()) ++frames;
                session.ReadNextBlock(session.OpenBlob(view, 0, 1), 5);
            });
            // Nothing thrown gives an error that tests false. A cancel is expected and leads to
            // the next view; anything else leaves the endless loop, and the thread accepts only
            // the code for a disposed session.
            if (error && error.GetCode() != kCanceled) throw error;
            session.CloseView(view);
        }
    };
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] { EXPECT_EQ(ThrownError(read).GetCode(), kObjectInvalid); });
    while (frames < 1000) ThrownError([&] { session.CancelView(last_view); });
    session.Dispose();
    // The use count means something only after the readers have finished, since a running thread
    // could still hold part of the tree.
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(CountHolders(), 0);
}

}  // namespace
}  // namespace VizOdiziv
