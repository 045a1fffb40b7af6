#include <gtest/gtest.h>

#include "archive/sessions/location_archives.h"
#include "archive/sessions/open_session.h"
#include "archive/storages/choose_storage.h"
#include "core/text/strict_utf8.h"
#include "support/agent_data.h"
#include "support/document.h"
#include "support/temporary_folder.h"

namespace VizOdiziv {
namespace {

TEST(SessionExample, BringsACardBack) {
    const TemporaryFolder archives;
    const Common::String folder = Common::ConvertFromUtf8(archives.Path());
    AgentData agent_data;
    Components& components = agent_data.components;

    const ArchiveSessionOpener archive(
        nullptr,
        CreateRawArchiveAccessOverComponents(components, CreateStandardStorageFactory(),
                                             CreateDefaultMessengerFactory(),
                                             LockMode::ArchiveManager),
        {.PlaceUri = folder, .StreamName = u"site", .ArchiveName = u"site"}, {},
        CreateStandardCanceller());
    {
        const auto session = archive.Open(MODE_APPEND);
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
    const auto session = archive.Open(MODE_READ);
    ItemQuery query;
    query.What = {.BackupTime = 100, .Path = u"Session/card", .Traversal = TraversalKind::Item};
    const auto card = session->SelectItems({.Queries = {query}})->GetDataReader();
    const auto blob = card->ReadBlob(1);
    std::string text;
    for (auto block = blob->Read(1 << 20); block->GetDataSize() != 0; block = blob->Read(1 << 20))
        text.append(block->GetData(), block->GetData() + block->GetDataSize());
    EXPECT_STREQ(text.c_str(), "Wish you were here.");
}

TEST(SessionExample, StandsInTheDocument) {
    ExpectExamples("docs/sessions.md", "tests/archive/sessions/session_example_test.cpp", 3);
}

}  // namespace
}  // namespace VizOdiziv
