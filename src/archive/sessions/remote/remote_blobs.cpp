#include "archive/sessions/remote/remote_blobs.h"

#include <algorithm>
#include <ranges>

#include "core/common/exception.h"
#include "core/common/tracing.h"

namespace VizOdiziv {
namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t kAtOnce = 32;  // are asked for when no more than these are left
constexpr uint64_t kBeginning = 64 << 10;

// No more are asked for while all views together have more than these. When the line breaks, an
// agent still knows its last 256 replies, and a call whose reply it has forgotten fails.
constexpr size_t kMostOfAllViews = 96;

// A tape has to be wound to the blob, and what is read ahead of its turn would wind it back and
// forth. Nobody else takes so long for so little.
constexpr std::chrono::seconds kWinding(3);

// Makes the call when its last owner goes.
std::shared_ptr<void> MakeCloser(RemoteRequestExecutor& executor, RecordBytes call) {
    const auto close = [call = std::move(call)](RemoteRequestExecutor* executor) {
        Common::TraceExceptionOf([&] { executor->Start(call); });
    };
    return std::shared_ptr<RemoteRequestExecutor>(&executor, close);
}

}  // namespace

// Its calls follow one another on the thread of the connection; whoever has waited for their end
// may read it.
struct RemoteBlobs::Blob {
    RecordBytes Continue(Connectivity::Packet reply) {
        uint64_t left = kBeginning - Beginning.size();
        if (Handle == 0) {
            DecodeReply(reply, Session, 0, 0, 0, Out(Handle));  // only its place counts
            Closer = MakeCloser(Executor, MakeRequest(CLOSE_BLOB, Session, Handle));
        } else {
            std::vector<uint8_t> block;
            DecodeReply(reply, Session, Handle, 0, left, true, Out(block));
            Common::CheckExpression(block.size() <= left, "block.size() <= left");
            left -= block.size();
            Beginning.insert(Beginning.end(), block.begin(), block.end());
            IsWhole = block.empty();  // a short one needn't be the last
            if (IsWhole || left == 0) return {};
        }
        return MakeRequest(READ_BLOCK, Session, Handle, uint64_t{Beginning.size()}, left, true,
                           std::vector<uint8_t>());
    }

    RemoteRequestExecutor& Executor;
    const uint64_t Session;
    uint64_t Handle = 0;  // stays so where it can't be opened
    std::shared_ptr<void> Closer = {};
    std::vector<uint8_t> Beginning = {};
    bool IsWhole = false;
};

// ---- Opening

void RemoteBlobs::Expect(uint64_t handle, std::span<const BlobName> blobs) {
    const uint64_t session = session_.Get();
    const std::lock_guard lock(mutex_);
    const auto [found, is_new] = views_.try_emplace(handle);
    View& view = found->second;
    if (is_new)
        view.Closer = MakeCloser(executor_, MakeRequest(CLOSE_VIEW, session, handle, handle));

    const BlobName& first = blobs.front();
    const bool is_expected =
        std::ranges::find(view.Blobs, first, &ExpectedBlob::Name) != view.Blobs.end();
    const bool is_next = is_expected || (!is_new && view.Next.value_or(first) == first);
    view.Next = blobs.size() > 1 ? std::optional(blobs[1]) : std::nullopt;
    view.InOrder = is_next ? view.InOrder + 1 : 0;
    if (!is_next || !is_small_ || is_tape_ || is_stopped_) return;

    auto next = blobs.begin();
    if (is_expected)
        next = std::ranges::next(std::ranges::find(blobs, view.Blobs.back().Name), 1, blobs.end());
    else
        view.Blobs.clear();  // they have been passed over
    size_t open = opened_.size();
    if (view.Blobs.size() + open > kAtOnce) return;
    for (const View& other : std::views::values(views_)) open += other.Blobs.size();
    if (open > kMostOfAllViews) return;
    for (size_t left = std::min(kAtOnce, 4 * view.InOrder); left > 0 && next != blobs.end();
         --left, ++next) {
        const auto blob = std::make_shared<Blob>(executor_, session);
        const auto calls = executor_.Start(
            MakeRequest(OPEN_BLOB, session, handle, next->ItemId, next->Tag, uint64_t{0}),
            [blob, closer = view.Closer](auto reply) { return blob->Continue(reply); });
        view.Blobs.push_back({*next, blob, calls});
    }
}

uint64_t RemoteBlobs::Open(uint64_t view, const BlobName& name) {
    uint64_t blob = OpenExpected(view, name);
    // What has failed before may fail again, and tells why.
    if (blob == 0) Ask(OPEN_BLOB, view, name.ItemId, name.Tag, Out(blob));
    return blob;
}

uint64_t RemoteBlobs::OpenExpected(uint64_t view, const BlobName& name) {
    std::unique_lock lock(mutex_);
    const auto found = views_.find(view);
    if (found == views_.end()) return 0;
    auto& blobs = found->second.Blobs;
    const auto expected = std::ranges::find(blobs, name, &ExpectedBlob::Name);
    if (expected == blobs.end()) return 0;
    const ExpectedBlob blob = std::move(*expected);
    blobs.erase(expected);
    lock.unlock();
    executor_.Finish(*blob.Calls);

    lock.lock();
    if (is_stopped_) return 0;  // the calls may still be under way
    is_small_ = blob.Data->IsWhole;
    const uint64_t handle = blob.Data->Handle;
    if (handle == 0) return 0;
    opened_[handle] = blob.Data;
    return handle;
}

// ---- Reading

std::unique_ptr<Buffer> RemoteBlobs::Read(uint64_t blob, uint64_t offset, uint64_t size,
                                          bool sequential) {
    if (auto beginning = ReadBeginning(blob, offset, size)) return beginning;
    std::vector<uint8_t> bytes;
    Ask(READ_BLOCK, blob, offset, size, sequential, Out(bytes));
    {
        const std::lock_guard lock(mutex_);
        is_small_ = bytes.size() < size && offset + bytes.size() <= kBeginning;
    }
    return CreateBufferOverBlob(std::move(bytes));
}

std::unique_ptr<Buffer> RemoteBlobs::ReadBeginning(uint64_t handle, uint64_t offset,
                                                   uint64_t size) {
    const std::lock_guard lock(mutex_);
    const auto found = opened_.find(handle);
    if (found == opened_.end() || is_stopped_) return nullptr;
    const Blob& blob = *found->second;
    if (offset >= blob.Beginning.size()) return blob.IsWhole ? CreateEmptyBuffer() : nullptr;
    return ToBuffer(&blob.Beginning[offset], std::min(size, blob.Beginning.size() - offset));
}

template <class... Arguments>
void RemoteBlobs::Ask(SessionMethod method, const Arguments&... arguments) {
    const uint64_t session = session_.Get();
    const auto start = Clock::now();
    const RecordBytes reply = executor_.Execute(MakeRequest(method, session, arguments...));
    const auto time = Clock::now() - start;
    // Large blocks may take longer, and so may a new connection.
    if (time > kWinding * (1 + reply.size() / kBeginning) &&
        executor_.GetConnectionTime() < start) {
        const std::lock_guard lock(mutex_);
        is_tape_ = true;
    }
    DecodeReply(reply, session, arguments...);
}

// ---- Closing

void RemoteBlobs::Close(uint64_t blob) {
    const uint64_t session = session_.Get();
    const std::lock_guard lock(mutex_);
    if (opened_.erase(blob) == 0) executor_.Start(MakeRequest(CLOSE_BLOB, session, blob));
}

void RemoteBlobs::CloseView(uint64_t view) {
    const uint64_t session = session_.Get();
    const std::lock_guard lock(mutex_);
    if (views_.erase(view) == 0) executor_.Start(MakeRequest(CLOSE_VIEW, session, view, view));
}

void RemoteBlobs::Finish() {
    {
        const std::lock_guard lock(mutex_);
        for (auto& [handle, view] : views_) view.Blobs.clear();
    }
    executor_.FinishAll();
}

void RemoteBlobs::Stop() {
    const std::lock_guard lock(mutex_);
    is_stopped_ = true;
}

}  // namespace VizOdiziv
