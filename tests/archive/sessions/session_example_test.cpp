#include <gtest/gtest.h>

#include "archive/items/open_parameters.h"
#include "archive/places/archive_place.h"
#include "support/document.h"
#include "support/folder_session.h"
#include "support/temporary_folder.h"

namespace VizOdiziv {
namespace {

class SessionExample : public testing::Test {
protected:
    std::shared_ptr<ArchiveSession> Open(uint32_t mode) const {
        return OpenFolderSession(folder_.Path(), mode, {}, CreateStandardCanceller());
    }

private:
    const TemporaryFolder folder_;
};

TEST_F(SessionExample, BringsACardBack) {
    {
        const auto session = Open(MODE_APPEND);
        const auto root = session->CreateItemWriter(u"SqliteRanked", nullptr);
        const auto backup = root->CreateChild(0, {kSessionItemName, kSessionItemType, 100});
        backup->WriteProperties(
            0, {{"BackupTime", uint64_t{100}}, {"ItemType", uint64_t{kSessionItemType}}});

        const char text[] = "Wish you were here.";
        backup->AddChild({.Rank = 1,
                          .Uid = {u"card", 0, 100},
                          .Properties = {{1, {{"Size", uint64_t{sizeof text}}}}},
                          .Blob = BlobData{{.Tag = 1, .Rank = 1}, ToBuffer(text, sizeof text)}});
        backup->Close();
        root->Close();
        session->Close();
    }
    const auto session = Open(MODE_READ);
    ItemQuery query;
    query.What = {.BackupTime = 100, .Path = u"Session/card", .Traversal = TraversalKind::Item};
    const auto card = session->SelectItems({.Queries = {query}})->GetDataReader();
    const auto size = GetTreeProperty<uint64_t>(ReadItemProperties(*card, 1), "Size");
    const auto text = card->ReadBlob(1)->Read(size);
    EXPECT_STREQ(reinterpret_cast<const char*>(text->GetData()), "Wish you were here.");
}

TEST_F(SessionExample, StandsInTheDocument) {
    ExpectExamples("docs/sessions.md", "tests/archive/sessions/session_example_test.cpp", 2);
}

}  // namespace
}  // namespace VizOdiziv
