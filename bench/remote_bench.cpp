// Archive sessions on another agent: one whose bridge there does nothing, against a plain loopback
// socket that moves as many bytes; and one that lists an archive and reads small files, against the
// same in this process.

#include <thread>

#include "archive/places/archive_place.h"
#include "archive/sessions/client/simple_archive_session.h"
#include "archive/sessions/remote/remote_bridge.h"
#include "loopback.h"
#include "side_by_side.h"
#include "support/archive_agent.h"
#include "support/recording_bridge.h"
#include "support/remote_folder_session.h"
#include "support/temp_directory.h"

namespace {

using namespace VizOdiziv;
using Bench::Compare;
using Bench::ConnectLoopback;
using Bench::Time;

// Pits sessions through a remote bridge against two baselines: a bare socket exchange, then a
// session on the same folder in this process. In the first half the agent gives out one
// MemoryBridge, which drops writes and answers reads without storage, so the time goes to the
// calls and the transport. In the second half WriteItems fills a temporary folder, and ReadItems
// or ReadFiles walks it through either session. Filling the folder and opening for reading stay
// outside the timing; the writing test counts its connection and session as well.
constexpr size_t kBlock = 256 << 10, kBlocks = 2000;
constexpr uint32_t kItems = 100'000, kFiles = 10'000;

// Every blob is endless.
class MemoryBridge final : public RecordingBridge {
public:
    using RecordingBridge::RecordingBridge;

    // The buffer is left unfilled, so a read costs an allocation and the transfer, and nobody may
    // rely on its content.
    std::unique_ptr<Buffer> ReadNextBlock(uint64_t, uint64_t size) override {
        return CreateUninitializedBuffer(size);
    }
    void PostBatch(const std::shared_ptr<WriteOperationsBatch>&) override {}
};

void WriteItems(ArchiveSession& session, uint32_t count, bool has_data) {
    const auto root = session.CreateItemWriter(u"SqliteRanked", nullptr);
    const auto backup = root->CreateChild(0, {u"Session", 1, 100});
    for (uint32_t i = 0; i < count; ++i) {
        ChildItemData item{0,
                           {u"item " + Common::ToUtf16String(i), 1, 100},
                           {{0, {{"Size", uint64_t{i}}, {"Name", Common::String(u"some text")}}}}};
        // Sizes run from 0 to 7,999 bytes and then start over: items 0 and 8,000 get empty blobs,
        // item 8,001 gets 1 byte. ReadFiles asks for the blob by the same id, 1.
        if (has_data) item.Blob = BlobData{{1}, CreateUninitializedBuffer(i % 8'000)};
        backup->AddChild(item);
    }
    backup->Close();
    root->Close();
    session.Close();
}

void ReadItems(ArchiveSession& session) {  // in frames of 1,000
    const auto items = session.SelectItems(
        {{{.What = {.Path = u"Session", .Traversal = TraversalKind::Children}, .Where = {}}}});
    uint32_t count = 0;
    for (; items->IsValid(); items->MoveNext()) ++count;
    // A listing that lost items would look fast, so the count is checked. This ties the function
    // to archives of exactly kItems items.
    if (count != kItems) std::abort();
}

void ReadFiles(ArchiveSession& session) {
    const auto items = session.SelectItems(
        {{{.What = {.Path = u"Session", .Traversal = TraversalKind::Children}, .Where = {}}}});
    for (; items->IsValid(); items->MoveNext()) {
        const auto blob = items->GetDataReader()->ReadBlob(1);
        // An empty buffer marks the end of a blob. The files written here stay below 8,000 bytes,
        // well within the 1 MiB asked for.
        while (blob->Read(1 << 20)->GetDataSize() != 0) {
        }
    }
}

// The same calls as plain bytes: some there, then some back.
void Exchange(size_t there, size_t back, size_t count) {
    const auto [near, far] = ConnectLoopback();
    // Both ends run this with the same sizes and opposite values of begins: one sends the first
    // part while the other receives it, then they swap for the second. With equal values both
    // would start by sending or both by waiting.
    const auto exchange = [count](int socket, size_t first, size_t second, bool begins) {
        std::vector<uint8_t> data(std::max(first, second), 1);
        const auto transfer = [&](bool sends, size_t size) {
            // One call may move fewer bytes than asked for, so the rest is tried again from where
            // it stopped.
            for (size_t done = 0; done < size;)
                done += sends ? send(socket, &data[done], size - done, 0)
                              : recv(socket, &data[done], size - done, MSG_WAITALL);
        };
        for (size_t i = 0; i < count; ++i) {
            transfer(begins, first);
            transfer(!begins, second);
        }
    };
    // Declared after the sockets, so that it is joined before they are closed.
    std::jthread peer(exchange, far->GetDescriptor(), there, back, false);
    exchange(near->GetDescriptor(), there, back, true);
}

}  // namespace

int main() {
    const auto memory = std::make_shared<MemoryBridge>();
    ArchiveAgent agent([&] { return memory; });
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    const auto connect = [&] {
        return CreateRemoteSessionBridge(CreateReconnectingRequestExecutor(
            [&] {
                // Every call makes a fresh pair of sockets, one end for the agent and one for the
                // client, so no connection is used twice.
                auto [near, far] = ConnectLoopback();
                agent.Serve(far);
                return Connectivity::CreateClientStreamSocketConnection(near, {});
            },
            {}, *canceller, nullptr));
    };

    Bench::PrintHead("500 MiB", "plain socket");
    const std::shared_ptr<Buffer> data = CreateUninitializedBuffer(kBlock);
    // The plain side sends 8 MiB and waits for a single byte in return, 62 times: 524,288,000 >>
    // 23.
    Compare(
        "writing",
        [&] {
            return Time([&] {
                const auto session =
                    CreateSimpleArchiveSession(connect(), u"site", MODE_APPEND, {}, canceller);
                const auto root = session->CreateItemWriter(u"SqliteRanked", nullptr);
                const auto item = root->CreateChild(0, {u"item", 1, 100});
                const auto blob = item->CreateBlob({1});
                for (size_t i = 0; i < kBlocks; ++i) blob->Write(data);
                blob->Close();
                item->Close();
                root->Close();
                session->Close();
            });
        },
        [&] { return Time([] { Exchange(8 << 20, 1, kBlocks * kBlock >> 23); }); });
    // One open bridge serves all the runs below and all their threads, while the plain side
    // connects anew within each run.
    const auto bridge = connect();
    bridge->Open(u"site", MODE_READ, {});
    for (const size_t readers : {1, 3})
        Compare(
            readers == 1 ? "reading 256 KiB at a time" : "the same by three threads",
            [&] {
                return Time([&] {
                    // The vector is destroyed at the end of the timed function and joins its
                    // threads there, so the time lasts until the slowest is done.
                    std::vector<std::jthread> threads;
                    for (size_t i = 0; i < readers; ++i)
                        threads.emplace_back([&] {
                            // Three readers take 2,000 / 3 = 666 blocks each, 1,998 in all.
                            for (size_t j = 0; j < kBlocks / readers; ++j)
                                bridge->ReadNextBlock(1, kBlock);
                        });
                });
            },
            [&] { return Time([] { Exchange(1, kBlock, kBlocks); }); });

    Bench::PrintHead("an archive in a folder", "this process");
    const auto compare = [&](const char* what, uint32_t count, bool has_data, auto read, int runs) {
        const TemporaryFolder folder;
        const auto parameters = MakeFolderParameters();
        // The writing session is a temporary, gone before the two reading sessions open the
        // folder.
        WriteItems(*OpenFolderSession(folder.Path(), MODE_APPEND, parameters, canceller), count,
                   has_data);
        const auto local = OpenFolderSession(folder.Path(), MODE_READ, parameters, canceller);
        const auto remote =
            OpenRemoteFolderSession(folder.Path(), MODE_READ, parameters, canceller);
        Compare(
            what, [&] { return Time([&] { read(*remote); }); },
            [&] { return Time([&] { read(*local); }); }, runs);
    };
    compare("listing 100,000 items", kItems, false, ReadItems, 20);
    compare("reading 10,000 small files", kFiles, true, ReadFiles, 5);
}
