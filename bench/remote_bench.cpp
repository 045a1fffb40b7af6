// An archive session on another agent, whose bridge there does nothing but keep data in memory,
// against a plain loopback socket that moves as many bytes, and against a session of this process.

#include <netinet/in.h>

#include <thread>

#include "archive/places/archive_place.h"
#include "archive/sessions/client/simple_archive_session.h"
#include "archive/sessions/remote/remote_bridge.h"
#include "network/sockets/connect.h"
#include "side_by_side.h"
#include "support/archive_agent.h"
#include "support/recording_bridge.h"

namespace {

using namespace VizOdiziv;
using Bench::Compare;
using Bench::Time;
using Sockets =
    std::pair<std::shared_ptr<Network::StreamSocket>, std::shared_ptr<Network::StreamSocket>>;

constexpr size_t kBlock = 256 << 10, kBlocks = 2000;
constexpr uint32_t kItems = 100'000;

Sockets ConnectLoopback() {
    const Common::Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    listen(listener.Get(), 1);
    sockaddr_in bound{};
    socklen_t length = sizeof(bound);
    getsockname(listener.Get(), reinterpret_cast<sockaddr*>(&bound), &length);
    bound.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto client = Network::ConnectTcp({reinterpret_cast<sockaddr*>(&bound), length});
    return {client, Network::CreateInterruptibleSocket(
                        Common::Descriptor(accept(listener.Get(), nullptr, nullptr)))};
}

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

void ReadItems(ArchiveSessionBridge& bridge) {
    const uint64_t view =
        bridge.OpenView({{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
    while (!bridge.ReadNextFrame(view, 1000).empty()) {
    }
    bridge.CloseView(view);
}

// As many bytes as all blocks, in one direction.
void MoveBytes() {
    const auto [near, far] = ConnectLoopback();
    const std::vector<uint8_t> data(kBlock, 1);
    std::jthread receiver([socket = far->GetDescriptor()] {
        std::vector<uint8_t> received(kBlock);
        while (recv(socket, received.data(), kBlock, MSG_WAITALL) > 0) {
        }
    });
    for (size_t i = 0; i < kBlocks; ++i)
        for (size_t sent = 0; sent < kBlock;)
            sent += send(near->GetDescriptor(), &data[sent], kBlock - sent, 0);
    near->ShutdownSend();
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
        [&] { return Time(MoveBytes); });
    const auto bridge = connect();
    bridge->Open(u"site", MODE_READ, {});
    Compare(
        "reading 256 KiB at a time",
        [&] {
            return Time([&] {
                for (size_t i = 0; i < kBlocks; ++i) bridge->ReadNextBlock(1, kBlock);
            });
        },
        [&] { return Time(MoveBytes); });

    Bench::PrintHead("100,000 items", "this process");
    Compare(
        "in frames of 1,000", [&] { return Time([&] { ReadItems(*bridge); }); },
        [&] { return Time([&] { ReadItems(*memory); }); });
}
