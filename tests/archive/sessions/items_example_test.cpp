// The examples of docs/items.md. The last test sees to it that they stand there as they do here.

#include <gtest/gtest.h>

#include "archive/items/query/local_read_session.h"
#include "archive/items/readers/joined_storages.h"
#include "archive/sessions/client/simple_items_reader.h"
#include "io/enumerators.h"
#include "io/streams/input_streams.h"
#include "support/document.h"

namespace VizOdiziv {
namespace {

// A tree held by value: the children live inside their parent's vector, so a pointer to one of
// them is good only while the whole tree exists and stays unchanged.
struct Page {
    ItemUid Uid;  // with the page's own name for its path
    std::string Text;
    std::vector<Page> Pages;
};

class PageReader final : public ItemReader {
public:
    explicit PageReader(std::shared_ptr<const Page> page) : page_(std::move(page)) {}

    std::vector<uint32_t> GetPropertyRanks() const override { return {0}; }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        if (rank != 0) return ItemReader::ReadProperties(rank, properties);  // throws
        // Size is the number of bytes in Text. The query below filters and sorts by it, and the
        // client reads that many bytes of the blob.
        properties = {{"Size", uint64_t{page_->Text.size()}}};
    }

    std::vector<BlockInfo> GetBlobs() const override { return {{.Tag = 1}}; }
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override {
        if (tag != 1) return ItemReader::ReadBlob(tag);  // throws
        return CreateInputStreamOverBuffer(ToBuffer(page_->Text.data(), page_->Text.size()));
    }

    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        // The lambda holds page_ by shared pointer and not by way of this, so the enumerator can
        // still open children after this reader is gone.
        const auto open = [page = page_](size_t index) -> std::shared_ptr<ItemReader> {
            // The aliasing constructor of shared_ptr makes a pointer to the child that shares
            // ownership of the whole tree. No page is copied, and a reader of the deepest page
            // alone keeps the tree alive.
            return std::make_shared<PageReader>(
                std::shared_ptr<const Page>(page, &page->Pages[index]));
        };
        return MakeTransformingEnumerator(
            MakeContainerEnumerator(std::views::iota(size_t{0}, page_->Pages.size())), open);
    }

    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return page_->Uid; }

private:
    const std::shared_ptr<const Page> page_;
};

class PageStorage final : public ItemStorageReader {
public:
    explicit PageStorage(Page root) : root_(std::make_shared<Page>(std::move(root))) {}

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>&) override {
        return std::make_shared<PageReader>(root_);
    }

private:
    const std::shared_ptr<const Page> root_;
};

class OpenArchive {
public:
    explicit OpenArchive(const std::vector<std::shared_ptr<ItemStorageReader>>& storages) {
        // One finder goes to both the link resolver and the query processors, so that they share
        // it.
        const auto finder = std::make_shared<ItemByUidFinder>();
        const auto resolver = CreateSessionLinkResolver(storages, finder);
        session_ = std::make_shared<LocalReadSession>(
            CreateMultiStorageQueryProcessorFactory(storages, resolver, finder),
            CreateStandardCanceller(), std::make_shared<HandleGenerator>());
    }
    ~OpenArchive() { session_->Dispose(); }

    std::unique_ptr<ItemsReader> SelectItems(const ItemSelection& selection) const {
        return CreateSimpleItemsReader(session_, selection, 100);
    }

private:
    std::shared_ptr<LocalReadSession> session_;
};

TEST(ItemsExample, IsAskedByClients) {
    Page backup{{kSessionItemName, kSessionItemType, 100}, "", {}};
    backup.Pages = {
        {{u"cover"}, "Mail", {}}, {{u"intro"}, "Welcome", {}}, {{u"end"}, "Thank you", {}}};
    // The storage's root is an unnamed page with the backup as its only child, which is why the
    // path of the query starts with the name of the backup.
    const OpenArchive session({std::make_shared<PageStorage>(Page{{}, "", {backup}})});

    ItemQuery query;
    query.What.Path = u"Session";
    query.What.Traversal = TraversalKind::Children;
    // Greater is strict: Mail has 4 bytes and drops out, while Welcome with 7 and Thank you with 9
    // pass. The descending sort then puts Thank you first, and the texts are joined without a
    // separator.
    query.Where.ItemFilter = MakeAttributeGreaterPredicate("Size", 4);
    query.Sort = ByAttributesSortRule{{{.Name = "Size", .Ascending = false}}};
    query.Limit.Count = 10;

    std::string texts;
    const auto items = session.SelectItems({.Queries = {query}});
    for (; items->IsValid(); items->MoveNext()) {
        const auto item = items->GetDataReader();
        const auto size = GetTreeProperty<uint64_t>(ReadItemProperties(*item, 0), "Size");
        const auto text = item->ReadBlob(1)->Read(size);
        texts.append(reinterpret_cast<const char*>(text->GetData()), text->GetDataSize());
    }

    EXPECT_EQ(texts, "Thank youWelcome");
}

TEST(ItemsExample, StandsInTheDocument) {
    ExpectExamples("docs/items.md", "tests/archive/sessions/items_example_test.cpp", 3);
}

}  // namespace
}  // namespace VizOdiziv
