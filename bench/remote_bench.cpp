// An archive session on another agent, whose bridge there does nothing but keep data in memory,
// against a plain loopback socket that moves as many bytes, and against a session of this process.

#include <thread>

#include "archive/places/archive_place.h"
#include "archive/sessions/client/simple_archive_session.h"
#include "archive/sessions/remote/remote_bridge.h"
#include "loopback.h"
#include "side_by_side.h"
#include "support/archive_agent.h"
#include "support/recording_bridge.h"

namespace {

using namespace VizOdiziv;
using Bench::Compare;
using Bench::ConnectLoopback;
using Bench::Time;

constexpr size_t kBlock = 256 << 10, kBlocks = 2000;
constexpr uint32_t kItems = 100'000;

// Every blob is endless.
class MemoryBridge final : public RecordingBridge {
public:
    using RecordingBridge::RecordingBridge;

    std::unique_ptr<Buffer> ReadNextBlock(uint64_t, uint64_t size) override {
        return CreateUninitializedBuffer(size);
    }
    void PostBatch(const std::shared_ptr<WriteOperationsBatch>&) override {}
};

std::shared_ptr<MemoryBridge> MakeMemory() {
    TreeItem root;
    for (uint32_t i = 0; i < kItems; ++i)
        root.Children.push_back(
            {.Uid = {u"item " + Common::ToUtf16String(i), 1, 100},
             .Properties = {{0, {{"Size", uint64_t{i}}, {"Name", Common::String(u"some text")}}}}});
    return std::make_shared<MemoryBridge>(std::make_shared<ItemTree>(std::move(root)));
}

void ReadItems(const std::shared_ptr<ArchiveSessionBridge>& bridge) {
    ArchiveOpenParameters parameters;
    parameters.SessionOptions = {{"RestoreItemsFrameSize", uint64_t{1000}}};
    const auto session = CreateSimpleArchiveSession(bridge, u"site", MODE_READ, parameters,
                                                    CreateStandardCanceller());
    const auto items =
        session->SelectItems({{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
    for (; items->IsValid(); items->MoveNext()) Bench::Use(items->GetUid().BackupTime);
}

// The same calls as plain bytes: some there, then some back.
void Exchange(size_t there, size_t back, size_t count) {
    const auto [near, far] = ConnectLoopback();
    const auto exchange = [count](int socket, size_t first, size_t second, bool begins) {
        std::vector<uint8_t> data(std::max(first, second), 1);
        const auto transfer = [&](bool sends, size_t size) {
            for (size_t done = 0; done < size;)
                done += sends ? send(socket, &data[done], size - done, 0)
                              : recv(socket, &data[done], size - done, MSG_WAITALL);
        };
        for (size_t i = 0; i < count; ++i) {
            transfer(begins, first);
            transfer(!begins, second);
        }
    };
    std::jthread peer(exchange, far->GetDescriptor(), there, back, false);
    exchange(near->GetDescriptor(), there, back, true);
}

}  // namespace

int main() {
    const auto memory = MakeMemory();
    ArchiveAgent agent([&] { return memory; });
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    const auto connect = [&] {
        const auto bridge = CreateRemoteSessionBridge(CreateReconnectingRequestExecutor(
            [&] {
                auto [near, far] = ConnectLoopback();
                agent.Serve(far);
                return Connectivity::CreateClientStreamSocketConnection(near, {});
            },
            {}, *canceller, nullptr));
        return bridge;
    };

    Bench::PrintHead("500 MiB", "plain socket");
    const std::shared_ptr<Buffer> data = CreateUninitializedBuffer(kBlock);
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
    const auto bridge = connect();
    bridge->Open(u"site", MODE_READ, {});
    for (const size_t readers : {1, 3})
        Compare(
            readers == 1 ? "reading 256 KiB at a time" : "the same by three threads",
            [&] {
                return Time([&] {
                    std::vector<std::jthread> threads;
                    for (size_t i = 0; i < readers; ++i)
                        threads.emplace_back([&] {
                            for (size_t j = 0; j < kBlocks / readers; ++j)
                                bridge->ReadNextBlock(1, kBlock);
                        });
                });
            },
            [&] { return Time([] { Exchange(1, kBlock, kBlocks); }); });

    Bench::PrintHead("100,000 items", "this process");
    Compare(
        "in frames of 1,000", [&] { return Time([&] { ReadItems(connect()); }); },
        [&] { return Time([&] { ReadItems(memory); }); });
}
