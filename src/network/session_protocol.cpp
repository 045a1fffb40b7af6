/*
 * Splits one stream into channels. A single thread reads the packets and puts data into the queue
 * of the channel it belongs to, from which Receive takes it. What is to be sent is collected in
 * the outbox or goes straight from the caller's buffers, and is_sending_ keeps a second thread off
 * the socket meanwhile. A channel stands in one map under its own ID and, once accepted, in
 * another under the peer's. End marks the channels as closed and wakes whoever waits.
 */
#include "network/session_protocol.h"

#include <cstring>
#include <limits>

#include "core/common/tracing.h"
#include "core/threads/thread_pool.h"

namespace Network {
namespace {

// Every packet is a header and a body. A body begins with the sender's ID of the channel, which in
// an answer to OpenPacket is followed by that of the receiver.
enum PacketType : uint16_t {
    EndPacket = 1,        // of the session; no body
    OpenPacket = 2,       // then the connect data
    AcceptPacket = 3,     // with both IDs
    ShutdownPacket = 4,   // nothing more will be sent over the channel
    ClosePacket = 5,      // of the channel
    DataPacket = 6,       // then the data
    KeepAlivePacket = 7,  // a zero in place of the ID
};

constexpr size_t kMaxSmallBody = 256;  // of all packets but those with data
constexpr size_t kMaxConnectData = kMaxSmallBody - sizeof(ChannelID);
constexpr size_t kMaxData = std::numeric_limits<uint32_t>::max() - sizeof(ChannelID);

constexpr std::chrono::minutes kPatience{2};  // with a peer that accepts nothing
constexpr std::chrono::seconds kGoodbyeTime{1};
constexpr size_t kMaxChunk = 256 * 1024;
constexpr size_t kMaxUnread = 64 << 20;  // of a whole session; then the peer has to wait
constexpr size_t kMaxQueued = 1 << 20;   // of data with which its sender doesn't wait
constexpr size_t kMaxOutbox = 64 << 20;

}  // namespace

// Sent as it lies in memory: packed to 2 + 4 = 6 bytes and in the machine's own byte order, so
// both ends have to agree on it.
struct [[gnu::packed]] PacketHeader {
    PacketType Type;
    uint32_t Length;  // of the body
};

namespace {

struct [[gnu::packed]] DataHeader {
    PacketHeader Header;
    ChannelID Id;
};

DataHeader MakeHeader(PacketType type, ChannelID id, size_t size) {
    // The length includes the ID: 100 bytes of data give 104. kMaxData is 4 bytes short of the
    // 32-bit limit so that this sum can't overflow.
    return {{type, static_cast<uint32_t>(sizeof(ChannelID) + size)}, id};
}

void Append(std::vector<uint8_t>& packets, PacketType type, ChannelID id, ConstBytes rest = {}) {
    Network::Append(packets, {AsBytes(MakeHeader(type, id, rest.size())), rest});
}

// Whether the peer keeps a rule; if not, the session ends.
bool Keeps(bool rule, const char* complaint) {
    if (!rule) Common::TraceTextMessage(3, 3, 0, complaint);
    return rule;
}

}  // namespace

std::shared_ptr<Channel> SessionState::Open(ConstBytes connect_data, bool wait) {
    if (connect_data.size() > kMaxConnectData) return nullptr;
    std::unique_lock lock(mutex_);
    const auto channel = AddChannel();
    if (!channel) return nullptr;
    Append(outbox_, OpenPacket, channel->Id, connect_data);
    lock.unlock();
    // Flush locks the mutex itself, so it must be called without it.
    Flush();

    lock.lock();
    if (!wait || WaitUntilAccepted(*channel, lock)) return channel;
    lock.unlock();
    // Takes the channel out of the map and tells the peer, which may still accept it;
    // HandleAccepted puts up with such a late answer.
    Close(*channel);
    return nullptr;
}

std::shared_ptr<Channel> SessionState::AddChannel() {
    // IDs run from 1 to 4294967294 and are never used again. Zero stays free, as it means "not
    // accepted yet" in RemoteId. After the last one no more channels can be opened in this
    // session.
    if (has_ended_ || last_id_ == std::numeric_limits<ChannelID>::max() - 1) return nullptr;
    const auto channel = std::make_shared<Channel>(++last_id_);
    channels_.emplace(channel->Id, channel);
    return channel;
}

bool SessionState::WaitUntilAccepted(const Channel& channel, std::unique_lock<std::mutex>& lock) {
    const auto is_decided = [&] { return channel.RemoteId || !channel.CanSend(); };
    const auto patience = channel.SendTimeout.count() ? channel.SendTimeout : kPatience;
    // True says only that the peer has accepted. The channel may have ended since, so Send looks
    // at CanSend again afterwards.
    return changed_.wait_for(lock, patience, is_decided) && channel.RemoteId;
}

// Its user reads no more, which makes room for the other channels.
void SessionState::StopReceiving(Channel& channel) {
    channel.PeerSendsNoMore = true;  // what still comes is dropped
    channel.Received.clear();
    // The exchange leaves zero, so a second call takes nothing off the total twice. HandleData may
    // be waiting for this room.
    unread_ -= std::exchange(channel.Unread, 0);
    WakeAll();
}

// Whatever waits there ends.
void SessionState::EndForUser(Channel& channel) {
    channel.SendsNoMore = channel.HasEnded = true;
    StopReceiving(channel);
    channel.Arrived.notify_all();
}

void SessionState::WakeAll() {
    turn_.notify_all();
    changed_.notify_all();
}

void SessionState::Remove(const Channel& channel) {
    // Before the peer has accepted, RemoteId is 0, which is never a key here, and nothing is
    // erased.
    remote_channels_.erase(channel.RemoteId);
    channels_.erase(channel.Id);  // perhaps the last reference
    WakeAll();
}

void SessionState::Close(Channel& channel) {
    std::unique_lock lock(mutex_);
    StopReceiving(channel);
    // What was sent before the peer had accepted has still to go out.
    changed_.wait_for(lock, kGoodbyeTime, [&] {
        // HandleAccepted moves these packets to the outbox and wakes this wait, so the close
        // queued below comes after them. If a second passes first, the close goes out without them
        // and they are lost.
        return channel.EarlyPackets.empty() || channel.IsClosedByPeer || channel.HasEnded;
    });
    if (!channels_.contains(channel.Id)) return;  // the peer has closed it
    Append(outbox_, ClosePacket, channel.Id);
    Remove(channel);
    lock.unlock();
    Flush();
}

bool SessionState::Send(Channel& channel, ConstBytes first, ConstBytes second, ConstBytes third) {
    const size_t size = first.size() + second.size() + third.size();
    if (size > kMaxData) return false;
    const DataHeader header = MakeHeader(DataPacket, channel.Id, size);

    std::unique_lock lock(mutex_);
    // Data for a channel that isn't accepted yet is stored while it fits in 1 MiB; a larger amount
    // waits below for the answer. A channel that can't send any more goes there too and fails at
    // once.
    const bool is_early = !channel.RemoteId && channel.EarlyPackets.size() + size <= kMaxQueued;
    if (is_early && channel.CanSend()) {
        Append(channel.EarlyPackets, {AsBytes(header), first, second, third});
        return true;
    }
    if (!WaitUntilAccepted(channel, lock)) return false;

    // Out of time on the way, it would cut its packet and with it the session. So it goes with the
    // small ones.
    if (channel.SendTimeout.count()) {
        const auto can_go_on = [&] { return outbox_.size() < kMaxQueued || !channel.CanSend(); };
        // The limit is checked before the packet is added, so a single large one still gets in.
        // Running out of time ends the channel, not the session, and true later on means queued
        // rather than sent.
        if (!changed_.wait_for(lock, channel.SendTimeout, can_go_on)) EndForUser(channel);
        if (!channel.CanSend()) return false;
        Append(outbox_, {AsBytes(header), first, second, third});
        lock.unlock();
        Flush();
        return true;
    }
    turn_.wait(lock, [&] { return !channel.CanSend() || !is_sending_; });
    if (!channel.CanSend()) {
        // SendOutbox wakes just one waiting thread. If that is this one and it leaves without
        // passing the wake-up on, another could sleep although the turn is free.
        turn_.notify_one();  // it may be that of another channel
        return false;
    }

    is_sending_ = true;
    // Lets Interrupt see whether it is this channel's data that holds up the socket.
    sender_ = &channel;
    std::vector<uint8_t> packets = std::exchange(outbox_, {});  // they came first
    Append(packets, {AsBytes(header)});
    lock.unlock();
    const bool is_sent =
        socket_->Send(packets, first, second) && (third.empty() || socket_->Send(third));
    // Part of the packet may have gone out, and the peer could no longer tell where the next one
    // starts; so the whole session ends.
    if (!is_sent) End();
    lock.lock();
    sender_ = nullptr;
    SendOutbox(lock);
    return is_sent;
}

// Leaves the turn to send to the next one.
void SessionState::SendOutbox(std::unique_lock<std::mutex>& lock) {
    // The caller holds the lock and has set is_sending_. Packets queued while the lock is off go
    // out in the next round, and the flag is cleared under the same lock that found the outbox
    // empty. Flush relies on this when it returns because somebody is sending.
    while (!outbox_.empty() && !has_ended_) {
        const auto packets = std::exchange(outbox_, {});
        lock.unlock();
        if (!socket_->Send(packets)) End();
        lock.lock();
    }
    is_sending_ = false;
    turn_.notify_one();
    changed_.notify_all();
}

// Has the outbox sent, by another thread: nobody waits with a small packet.
void SessionState::Flush() {
    {
        const std::lock_guard lock(mutex_);
        if (is_sending_ || outbox_.empty() || has_ended_) return;
        // Set before the thread exists, so that no second one is started and WaitForSenders waits
        // for this one too.
        is_sending_ = true;
    }
    const auto send = [self = shared_from_this()] {
        std::unique_lock lock(self->mutex_);
        self->SendOutbox(lock);
    };
    try {
        Common::CreateThread(send);
    } catch (...) {
        Common::TraceCommonError(3, Common::ConvertAnyExceptionToError());
        End();
        // As the session has ended, this sends nothing; it gives back the turn taken above,
        // without which WaitForSenders would wait forever.
        send();
    }
}

size_t SessionState::Receive(Channel& channel, MutableBytes first, MutableBytes second,
                             bool partial) {
    // Taken before the session's mutex and held throughout, since ReadChunk lets go of the mutex
    // while it copies from the first chunk.
    const std::lock_guard one_at_a_time(channel.Receiving);
    std::unique_lock lock(mutex_);
    channel.IsReceiving = true;
    channel.IsInterrupted = false;

    const auto is_over = [&] {
        // An ended or interrupted channel stops at once, but after the peer has shut down or
        // closed, what had arrived is still read to the end.
        return channel.HasEnded || channel.IsInterrupted ||
               (!channel.HasData() && (channel.PeerSendsNoMore || channel.IsClosedByPeer));
    };
    size_t received = 0;
    while (!first.empty() || !second.empty()) {
        if (first.empty()) std::swap(first, second);
        // With `partial`, whatever is there is enough once something was read. Otherwise the call
        // goes on until both buffers are full, and a smaller count tells that the channel was over
        // or interrupted.
        if (is_over() || (partial && received && !channel.HasData())) break;
        if (channel.HasData()) {
            const size_t size = ReadChunk(channel, first, lock);
            first = first.subspan(size);
            received += size;
            continue;
        }
        const auto can_go_on = [&] { return channel.HasData() || is_over(); };
        // The time limit holds for each wait, not for the whole call: with 5 s, data that comes
        // every 4 s never runs into it. When it does run out, EndForUser makes is_over true and
        // the loop stops.
        if (!channel.ReceiveTimeout.count()) {
            channel.Arrived.wait(lock, can_go_on);
        } else if (!channel.Arrived.wait_for(lock, channel.ReceiveTimeout, can_go_on)) {
            EndForUser(channel);
        }
    }
    channel.IsReceiving = false;
    return received;
}

size_t SessionState::ReadChunk(Channel& channel, MutableBytes data,
                               std::unique_lock<std::mutex>& lock) {
    // A copy of the pointer, because StopReceiving may clear the queue while the mutex is off. The
    // bytes between Read and Written don't change any more; HandleData writes behind them.
    const std::shared_ptr<Chunk> chunk = channel.Received.front();
    const size_t size = std::min(data.size(), chunk->Written - chunk->Read);
    lock.unlock();
    std::memcpy(data.data(), &chunk->Data[chunk->Read], size);
    lock.lock();
    chunk->Read += size;
    // Compared with the full size, not with what is written: of a chunk of 1000 bytes with 300
    // written and read, the rest is still to come, so it stays in the queue. Its whole cost of
    // 1128 is given back at the end.
    if (chunk->Read == chunk->Size && !channel.Received.empty()) {  // not dropped meanwhile
        channel.Received.pop_front();
        channel.Unread -= chunk->GetCost();
        unread_ -= chunk->GetCost();
        changed_.notify_all();
    }
    return size;
}

bool SessionState::Interrupt(Channel& channel) {
    std::unique_lock lock(mutex_);
    // After ShutdownSend, or once the channel has ended, an interrupt is final; before that it
    // only stops a Receive that is running.
    if (channel.SendsNoMore) EndForUser(channel);
    const bool ends_receiving = channel.IsReceiving;
    channel.IsInterrupted = ends_receiving;
    const bool cuts_packet = channel.HasEnded && sender_ == &channel;
    channel.Arrived.notify_all();
    lock.unlock();
    // The thread that sends this channel's data is in the socket without the lock and can't be
    // stopped alone, so the session ends with it.
    if (cuts_packet) End();
    return ends_receiving;
}

void SessionState::ShutdownSend(Channel& channel) {
    {
        const std::lock_guard lock(mutex_);
        if (std::exchange(channel.SendsNoMore, true) || channel.IsClosedByPeer) return;
        // Before the peer has accepted, the packet goes behind the early data, which it must not
        // overtake.
        Append(channel.RemoteId ? outbox_ : channel.EarlyPackets, ShutdownPacket, channel.Id);
        WakeAll();
    }
    Flush();
}

void SessionState::SetTimeouts(Channel& channel, std::chrono::milliseconds send,
                               std::chrono::milliseconds receive) {
    const std::lock_guard lock(mutex_);
    channel.SendTimeout = send;
    channel.ReceiveTimeout = receive;
}

bool SessionState::SendKeepAlive() {
    {
        const std::lock_guard lock(mutex_);
        if (has_ended_) return false;
        // Something is on its way already, which serves as well. If that fails, the session ends
        // and the next call gives false.
        if (is_sending_) return true;
        Append(outbox_, KeepAlivePacket, 0);
    }
    Flush();
    return true;
}

void SessionState::End(bool says_goodbye) {
    {
        std::unique_lock lock(mutex_);
        // What is on its way has as long as the goodbye.
        if (says_goodbye)
            changed_.wait_for(lock, kGoodbyeTime, [this] { return !is_sending_ || has_ended_; });
        // The first caller does the rest; any later one leaves here. From now on Flush starts no
        // sending either.
        if (std::exchange(has_ended_, true)) return;
        for (const auto& [id, channel] : channels_) {
            channel->IsClosedByPeer = true;
            channel->Arrived.notify_all();
        }
        channels_.clear();
        remote_channels_.clear();
        WakeAll();
        // Somebody is still in the middle of a packet, and a goodbye would land inside it.
        if (is_sending_) says_goodbye = false;
    }
    if (says_goodbye) {
        socket_->SetTimeouts(kGoodbyeTime, {});
        socket_->Send(AsBytes(PacketHeader{EndPacket, 0}));
    }
    socket_->ShutdownSend();
    socket_->Interrupt();
}

void SessionState::WaitForSenders() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !is_sending_; });
}

void SessionState::ReceivePackets(const OpenHandler& on_open) {
    BufferedReader reader(*socket_);
    PacketHeader header;
    try {
        while (reader.Read(AsMutableBytes(header)) && header.Type != EndPacket &&
               HandlePacket(reader, header, on_open)) {
        }
    } catch (...) {
        // Also catches what the handler of an opened channel throws, which thus ends the session.
        Common::TraceCommonError(3, Common::ConvertAnyExceptionToError());
    }
    End();
}

// False once the stream has ended or the peer has broken a rule. Packets for a channel that has
// gone are normal.
bool SessionState::HandlePacket(BufferedReader& reader, const PacketHeader& header,
                                const OpenHandler& on_open) {
    // Comes first because data may be far longer than the 4 to 256 bytes that the other packets
    // are held to below.
    if (header.Type == DataPacket) return HandleData(reader, header.Length);

    uint8_t buffer[kMaxSmallBody];
    const bool fits = header.Length >= sizeof(ChannelID) && header.Length <= sizeof(buffer);
    if (!Keeps(fits, "Invalid packet size.") || !reader.Read({buffer, header.Length})) return false;
    ChannelID ids[2]{};
    // For an OpenPacket the second ID holds connect data or zeros. It is used for AcceptPacket
    // alone, whose length must be that of both.
    std::memcpy(ids, buffer, std::min<size_t>(header.Length, sizeof(ids)));

    switch (header.Type) {
        case OpenPacket:
            return HandleOpen(ids[0], {buffer + sizeof(ChannelID), buffer + header.Length},
                              on_open);
        case AcceptPacket:
            return header.Length == sizeof(ids) && HandleAccepted(ids[0], ids[1]);
        case ShutdownPacket:
        case ClosePacket:
            HandleEnd(ids[0], header.Type == ClosePacket);
            return header.Length == sizeof(ChannelID);
        case KeepAlivePacket:
            return true;
        default:
            return Keeps(false, "Invalid packet type.");
    }
}

bool SessionState::HandleData(BufferedReader& reader, size_t size) {
    ChannelID id;
    if (!Keeps(size >= sizeof(id), "Invalid packet size.") || !reader.Read(AsMutableBytes(id)))
        return false;
    size -= sizeof(id);

    while (size > 0) {
        // 600 KiB of data make chunks of 256, 256 and 88 KiB. The peer's stated length thus never
        // decides how much is allocated at once.
        const auto chunk = std::make_shared<Chunk>(std::min(size, kMaxChunk));
        size -= chunk->Size;
        for (size_t written = 0; written < chunk->Size;) {
            const size_t count = reader.ReadSome({&chunk->Data[written], chunk->Size - written});
            if (count == 0) return false;
            written += count;

            std::unique_lock lock(mutex_);
            const auto found = remote_channels_.find(id);  // anew each time: it may have gone
            // The bytes have been read nonetheless and are dropped, so that the reader stands at
            // the next header afterwards.
            if (found == remote_channels_.end() || found->second->PeerSendsNoMore) continue;
            Channel& channel = *found->second;
            // The old value is zero only for the first piece that is kept, so the chunk is queued
            // and its full cost counted once; later pieces just extend it.
            if (!std::exchange(chunk->Written, written)) {
                channel.Received.push_back(chunk);
                channel.Unread += chunk->GetCost();
                unread_ += chunk->GetCost();
            }
            channel.Arrived.notify_all();
        }
        std::unique_lock lock(mutex_);
        // While this waits, nothing is read from the socket, for the other channels either. The
        // limit can be passed by the chunk just added.
        changed_.wait(lock, [this] { return unread_ < kMaxUnread || has_ended_; });
    }
    return true;
}

bool SessionState::HandleOpen(ChannelID remote_id, ConstBytes connect_data,
                              const OpenHandler& on_open) {
    std::unique_lock lock(mutex_);
    const bool is_new = remote_id && !remote_channels_.contains(remote_id);
    if (!Keeps(is_new, "Channels ID logic broken")) return false;
    // A peer that opens channels without reading the answers would let the outbox grow without
    // end; at 64 MiB the session ends instead.
    const auto channel = outbox_.size() < kMaxOutbox ? AddChannel() : nullptr;
    if (!channel) return false;
    channel->RemoteId = remote_id;
    remote_channels_.emplace(remote_id, channel);
    Append(outbox_, AcceptPacket, channel->Id, AsBytes(remote_id));
    lock.unlock();
    Flush();

    // Without the lock, since the handler may use the channel. It runs on the thread that
    // receives: if it waits for data or for the peer to accept another channel, it waits for
    // itself.
    on_open(channel, connect_data);
    return true;
}

bool SessionState::HandleAccepted(ChannelID remote_id, ChannelID id) {
    {
        const std::lock_guard lock(mutex_);
        const auto found = channels_.find(id);
        if (found == channels_.end()) return id <= last_id_;  // closed meanwhile
        Channel& channel = *found->second;
        const bool is_sound = remote_id && !channel.RemoteId &&
                              remote_channels_.emplace(remote_id, found->second).second;
        if (!Keeps(is_sound, "Channels ID logic broken")) return false;
        channel.RemoteId = remote_id;
        // Under the same lock that sets RemoteId, so data from a later Send can't get ahead of the
        // early packets.
        outbox_.insert(outbox_.end(), channel.EarlyPackets.begin(), channel.EarlyPackets.end());
        channel.EarlyPackets = {};
        changed_.notify_all();
    }
    Flush();
    return true;
}

void SessionState::HandleEnd(ChannelID remote_id, bool is_closed) {
    const std::lock_guard lock(mutex_);
    const auto found = remote_channels_.find(remote_id);
    if (found == remote_channels_.end()) return;
    // Keeps the channel alive through Remove, which may erase the last other reference.
    const std::shared_ptr<Channel> channel = found->second;
    channel->PeerSendsNoMore = true;
    // After a mere shutdown this end can go on sending, and the channel stays in both maps until
    // one side closes it.
    channel->IsClosedByPeer = is_closed;
    channel->Arrived.notify_all();
    if (is_closed) Remove(*channel);
}

}  // namespace Network
