#include "support/archive_agent.h"

#include <gtest/gtest.h>

#include "archive/sessions/remote/batch_encoding.h"
#include "archive/sessions/remote/messages.h"
#include "archive/sessions/remote/query_encoding.h"
#include "archive/sessions/remote/session_methods.h"
#include "core/common/exception.h"
#include "core/threads/operational_context.h"

namespace VizOdiziv {
namespace {

// The argument that nothing reads.
struct OpenParameters {};
void ReadFields(Serialization::FlatDeserializer&, OpenParameters&) {}

std::vector<uint8_t> GetBytes(const std::unique_ptr<Buffer>& buffer) {
    return {buffer->GetData(), buffer->GetData() + buffer->GetDataSize()};
}

}  // namespace

struct ArchiveAgent::Client final : Connectivity::ConnectionRequestHandler {
    Client(MethodDispatcher& calls, std::shared_ptr<Network::StreamSocket> stream)
        : dispatcher(calls),
          connection(Connectivity::CreateClientStreamSocketConnection(std::move(stream), {})) {
        connection->SetConnectionRequestHandler(this);
        connection->Start();
    }
    ~Client() override {
        connection->Close();
        connection->SetConnectionRequestHandler(nullptr);
    }

    void OnRequest(Connectivity::Connection&, uint64_t id, Connectivity::Packet packet) override {
        calling = this;
        dispatcher.Process(connection, id, packet);
    }
    void OnRequestKind2(Connectivity::Connection&, uint64_t, Connectivity::Packet) override {}
    void OnRequestAbandoned(Connectivity::Connection&, uint64_t) override {}

    MethodDispatcher& dispatcher;
    const std::shared_ptr<Connectivity::Connection> connection;
    std::shared_ptr<ClientSession> session;

    static inline thread_local Client* calling;  // on the connection's own thread
};

ArchiveAgent::ArchiveAgent(BridgeMaker make_bridge, LoopbackAgent::Settings settings)
    : make_bridge_(std::move(make_bridge)),
      dispatcher_(MakeMethods(),
                  [](Connectivity::Connection&) {
                      Common::CheckExpression(Client::calling->session != nullptr, "session");
                      return Client::calling->session;
                  }),
      loopback_(std::move(settings), [this](auto stream) { Serve(std::move(stream)); }) {}

ArchiveAgent::~ArchiveAgent() = default;

Connectivity::AgentConnectionArguments ArchiveAgent::GetArguments() const {
    return {.HostName = "127.0.0.1",
            .UserName = {},
            .Password = {},
            .Port = loopback_.GetAddress().GetPort()};
}

void ArchiveAgent::Serve(std::shared_ptr<Network::StreamSocket> stream) {
    std::list<Client> added, ended;  // made and freed without the lock
    added.emplace_back(dispatcher_, std::move(stream));
    const std::lock_guard lock(mutex_);
    for (auto next = clients_.begin(); next != clients_.end();) {
        const auto client = next++;
        if (!client->connection->IsConnected()) ended.splice(ended.end(), clients_, client);
    }
    clients_.splice(clients_.end(), added);
}

void ArchiveAgent::Forget() {
    const std::lock_guard lock(mutex_);
    sessions_.clear();
    bridges_.clear();
}

void ArchiveAgent::Disconnect() {
    const std::lock_guard lock(mutex_);
    for (const Client& client : clients_) client.connection->Close();
}

std::pair<uint32_t, Core::NamedTexts> ArchiveAgent::AskClient(const Core::NamedTexts& event) {
    std::unique_lock lock(mutex_);
    answer_ = {};
    auto answer = answer_.get_future();
    const RecordBytes request =
        SerializeRequest({ClientServices, 1}, uint64_t{5}, uint64_t{0}, event);
    SendCall(*clients_.back().connection, 0, request);
    lock.unlock();
    return answer.get();
}

std::shared_ptr<ArchiveSessionBridge> ArchiveAgent::GetBridge(uint64_t session) {
    // The bridge starts threads, and the context of a remote call has nothing for them.
    Core::OperationalContextAccessorImpl().SetContext(nullptr);
    const std::lock_guard lock(mutex_);
    return bridges_.at(session - 1);
}

void ArchiveAgent::OpenClientSession(Client& client, Common::Guid& id) {
    const std::lock_guard lock(mutex_);
    if (!sessions_.contains(id)) id.Generate();
    auto& session = sessions_[id];
    if (!session) session = std::make_shared<ClientSession>();
    client.session = session;
}

std::vector<RemoteMethod> ArchiveAgent::MakeMethods() {
    std::vector<RemoteMethod> methods;
    RemoteMethod open_session = MakeMethod({ServerServices, 1}, true, [](Common::Guid&) {});
    open_session.Prepare = [this](Serialization::FlatDeserializer& body) {
        Common::Guid id;
        ReadField(body, 1, id);
        OpenClientSession(*Client::calling, id);
        return [this, id] {
            if (OnClient) OnClient();
            Serialization::FlatSerializer to(kProtocolFormat, Serialization::Utf8Strings);
            WriteField(to, 1, id);
            return to.TakeResult();
        };
    };
    methods.push_back(std::move(open_session));
    methods.push_back(
        MakeMethod({ServerServices, 2}, false,
                   [this](uint64_t id, uint32_t answer, const Core::NamedTexts& response) {
                       EXPECT_EQ(id, 5);
                       answer_.set_value({answer, response});
                   }));

    const auto add = [&](SessionMethod method, auto function) {
        methods.push_back(MakeMethod({ArchiveBridge, method}, false, std::move(function)));
    };
    add(CREATE_SESSION, [this](uint64_t& session) {
        const std::lock_guard lock(mutex_);
        bridges_.push_back(make_bridge_());
        session = bridges_.size();
    });
    add(OPEN, [this](uint64_t session, Common::String name, uint32_t mode, OpenParameters) {
        GetBridge(session)->Open(name, mode, Parameters);
    });
    add(CANCEL, [this](uint64_t session) { GetBridge(session)->Cancel(); });
    add(CLOSE, [this](uint64_t session, bool commit) { GetBridge(session)->Close(commit); });
    add(DELETE_ROOTS, [this](uint64_t session, int64_t first, int64_t last) {
        GetBridge(session)->DeleteRoots(first, last);
    });
    add(OPEN_BLOB,
        [this](uint64_t session, uint64_t view, uint64_t item, uint8_t tag, uint64_t& blob) {
            blob = GetBridge(session)->OpenBlob(view, item, tag);
        });
    add(READ_NEXT_BLOCK,
        [this](uint64_t session, uint64_t blob, uint64_t size, std::vector<uint8_t>& bytes) {
            bytes = GetBytes(GetBridge(session)->ReadNextBlock(blob, size));
        });
    add(READ_BLOCK, [this](uint64_t session, uint64_t blob, uint64_t offset, uint64_t size,
                           bool sequential, std::vector<uint8_t>& bytes) {
        bytes = GetBytes(GetBridge(session)->ReadBlock(blob, offset, size, sequential));
    });
    add(CLOSE_BLOB,
        [this](uint64_t session, uint64_t blob) { GetBridge(session)->CloseBlob(blob); });
    add(OPEN_VIEW, [this](uint64_t session, const ItemSelection& selection, uint64_t& view) {
        view = GetBridge(session)->OpenView(selection);
    });
    add(READ_NEXT_FRAME, [this](uint64_t session, uint64_t view, uint32_t count, ItemFrame& frame) {
        frame.Items = GetBridge(session)->ReadNextFrame(view, count);
    });
    add(CANCEL_VIEW,
        [this](uint64_t session, uint64_t view) { GetBridge(session)->CancelView(view); });
    add(CLOSE_VIEW,
        [this](uint64_t session, uint64_t view, uint64_t) { GetBridge(session)->CloseView(view); });
    add(PERFORM_BATCH, [this](uint64_t session, WriteOperationsBatch batch) {
        GetBridge(session)->PostBatch(std::make_shared<WriteOperationsBatch>(std::move(batch)));
    });
    add(GET_DELETABLE_VERSIONS,
        [this](uint64_t session, BackupTimes backups, BackupTimes& deletable) {
            deletable = GetBridge(session)->GetDeletableVersions(backups);
        });
    add(DELETE_ITEMS, [this](uint64_t session, BackupTimes backups) {
        GetBridge(session)->DeleteItems(backups);
    });
    add(OPEN_STORAGE_ITEM, [this](uint64_t session, Common::String storage, uint64_t handle,
                                  StorageItemOptions options) {
        GetBridge(session)->OpenStorageItem(storage, handle, options);
    });
    add(CHECK_ITEMS, [this](uint64_t session, BackupTimes backups, bool& result) {
        result = GetBridge(session)->CheckItems(backups);
    });
    add(CHECK, [this](uint64_t session, bool& result) { result = GetBridge(session)->Check(); });
    add(SET_WRITE_SPEED,
        [this](uint64_t session, uint32_t speed) { GetBridge(session)->SetWriteSpeed(speed); });
    add(SET_WRITE_SPEED_PERCENT, [this](uint64_t session, uint32_t percent) {
        GetBridge(session)->SetWriteSpeedPercent(percent);
    });
    return methods;
}

}  // namespace VizOdiziv
