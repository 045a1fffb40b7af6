#pragma once

#include <deque>

#include "archive/items/query/read_session.h"
#include "archive/sessions/remote/request_executor.h"
#include "archive/sessions/remote/session_methods.h"
#include "core/common/optional.h"

namespace VizOdiziv {

// The blobs of a session on another agent, as a ReadSession has them. Small files would take longer
// to call for than to receive: so while blobs are opened in the order of their view, and the last
// one was small, the next ones are opened and their first 64 KiB read before anybody asks for them.
//
// Any thread may use it.
class RemoteBlobs {
public:
    // Both outlive it. The session is there once the archive is open.
    RemoteBlobs(RemoteRequestExecutor& executor, const Core::Optional<uint64_t>& session)
        : executor_(executor), session_(session) {}

    void Expect(uint64_t view, std::span<const BlobName> blobs);
    uint64_t Open(uint64_t view, const BlobName& name);
    std::unique_ptr<Buffer> Read(uint64_t blob, uint64_t offset, uint64_t size, bool sequential);

    // Nobody waits for these two.
    void Close(uint64_t blob);
    void CloseView(uint64_t view);

    // Closes what was opened in vain, and waits until all is closed over there that should be.
    void Finish();

    // Gives nothing more that was read ahead: the session is cancelled, or ends.
    void Stop();

private:
    struct Blob;
    struct ExpectedBlob {
        BlobName Name;
        std::shared_ptr<Blob> Data;
        std::shared_ptr<CallSeries> Calls;
    };
    struct View {
        std::shared_ptr<void> Closer = {};    // shared with the calls that need the view
        std::deque<ExpectedBlob> Blobs = {};  // in their order
        std::optional<BlobName> Next = {};    // behind the last one that was opened
        size_t InOrder = 0;                   // how many were opened so, one after the other
    };

    uint64_t OpenExpected(uint64_t view, const BlobName& name);
    std::unique_ptr<Buffer> ReadBeginning(uint64_t blob, uint64_t offset, uint64_t size);

    template <class... Arguments>
    void Ask(SessionMethod method, const Arguments&... arguments);

    RemoteRequestExecutor& executor_;
    const Core::Optional<uint64_t>& session_;

    std::mutex mutex_;
    std::map<uint64_t, View> views_;
    std::map<uint64_t, std::shared_ptr<const Blob>> opened_;  // that were expected
    bool is_small_ = false;                                   // the blob that was read last
    bool is_tape_ = false;
    bool is_stopped_ = false;
};

}  // namespace VizOdiziv
