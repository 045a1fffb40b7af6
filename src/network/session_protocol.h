#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "network/buffered_reader.h"

namespace Network {

using ChannelID = uint32_t;
struct PacketHeader;

// Data on its way from the peer. One thread fills it while another reads what is there.
struct Chunk {
    explicit Chunk(size_t size)
        : Data(std::make_unique_for_overwrite<uint8_t[]>(size)), Size(size) {}

    size_t GetCost() const { return Size + 128; }  // with what the chunk itself takes

    const std::unique_ptr<uint8_t[]> Data;
    const size_t Size;
    size_t Written = 0, Read = 0;
};

// One end of a channel. Guarded by the session's mutex, but for `Receiving`.
struct Channel {
    explicit Channel(ChannelID id) : Id(id) {}

    bool CanSend() const { return !SendsNoMore && !IsClosedByPeer; }
    bool HasData() const {
        return !Received.empty() && Received.front()->Written > Received.front()->Read;
    }

    const ChannelID Id;
    std::mutex Receiving;  // one call at a time

    ChannelID RemoteId = 0;             // 0: the peer has not accepted yet
    std::vector<uint8_t> EarlyPackets;  // wait until it has

    std::deque<std::shared_ptr<Chunk>> Received;
    size_t Unread = 0;  // what these cost
    std::condition_variable Arrived;
    std::chrono::milliseconds SendTimeout{}, ReceiveTimeout{};  // 0: none
    bool IsReceiving = false, IsInterrupted = false;

    bool SendsNoMore = false, PeerSendsNoMore = false;
    bool IsClosedByPeer = false;  // or the session has ended
    bool HasEnded = false;        // its user wants nothing more of it
};

// What a session, its channels and its threads share. One mutex guards it all; nobody holds it
// while he sends, receives or calls out.
//
// One thread at a time sends. Small packets never wait for their turn: they go to the outbox, which
// whoever sends takes along. The thread that receives sends nothing itself, or the two ends of a
// session could wait for each other.
class SessionState : public std::enable_shared_from_this<SessionState> {
public:
    // Called for a channel that the peer has opened.
    using OpenHandler = std::function<void(std::shared_ptr<Channel>, ConstBytes connect_data)>;

    explicit SessionState(std::shared_ptr<StreamSocket> socket) : socket_(std::move(socket)) {}

    std::shared_ptr<Channel> Open(ConstBytes connect_data, bool wait);
    bool Send(Channel& channel, ConstBytes first, ConstBytes second, ConstBytes third);
    size_t Receive(Channel& channel, MutableBytes first, MutableBytes second, bool partial);
    void SetTimeouts(Channel& channel, std::chrono::milliseconds send,
                     std::chrono::milliseconds receive);
    bool Interrupt(Channel& channel);
    void ShutdownSend(Channel& channel);
    void Close(Channel& channel);

    void ReceivePackets(const OpenHandler& on_open);  // until the session ends
    bool SendKeepAlive();
    void End(bool says_goodbye = false);
    void WaitForSenders();

    StreamSocket& GetSocket() const { return *socket_; }

private:
    std::shared_ptr<Channel> AddChannel();
    bool WaitUntilAccepted(const Channel& channel, std::unique_lock<std::mutex>& lock);
    void StopReceiving(Channel& channel);
    void EndForUser(Channel& channel);
    void Remove(const Channel& channel);
    void WakeAll();
    size_t ReadChunk(Channel& channel, MutableBytes data, std::unique_lock<std::mutex>& lock);

    void Flush();
    void SendOutbox(std::unique_lock<std::mutex>& lock);

    bool HandlePacket(BufferedReader& reader, const PacketHeader& header,
                      const OpenHandler& on_open);
    bool HandleData(BufferedReader& reader, size_t size);
    bool HandleOpen(ChannelID remote_id, ConstBytes connect_data, const OpenHandler& on_open);
    bool HandleAccepted(ChannelID remote_id, ChannelID id);
    void HandleEnd(ChannelID remote_id, bool is_closed);

    const std::shared_ptr<StreamSocket> socket_;

    std::mutex mutex_;
    std::condition_variable turn_;     // to send, or a channel can't send any more
    std::condition_variable changed_;  // anything else but that data has arrived
    std::map<ChannelID, std::shared_ptr<Channel>> channels_, remote_channels_;
    ChannelID last_id_ = 0;
    std::vector<uint8_t> outbox_;
    bool is_sending_ = false;
    const Channel* sender_ = nullptr;  // whose data is being sent
    size_t unread_ = 0;                // of all channels that have a user
    bool has_ended_ = false;
};

}  // namespace Network
