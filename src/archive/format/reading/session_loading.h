#pragma once

#include "archive/format/reading/input_session.h"
#include "archive/format/reading/metadata_units.h"

// Reads the sessions of an archive. The error of damage is MetadataReadError, with the position of
// the record and what went wrong there as its reason.
namespace ArchiveApi {

// Reads all sessions when an archive is opened. The stream manager outlives it and its sessions.
class SessionPreloader {
public:
    explicit SessionPreloader(InputStreamManager& manager) : manager_(manager) {}

    // Gives how the last session ended. To be called once. A damaged record costs the rest of its
    // unit. Then the children of items that may have lost some end with MetadataReadError, and a
    // backup that is lost is a child of the root without a record. Throws
    // UnsupportedArchiveVersion for a newer format.
    PreloadSessionResult PreloadSessions();
    // All sessions in one. To be called once. Throws InvalidApiUsage when there are none.
    std::unique_ptr<InputSession> GetTotalSession();

    InputSession* GetLastSession() { return last_.get(); }  // null when there is none
    // The last item of the session before the last one, 0 when there is none.
    uint64_t GetLastCompleteItemId() const { return last_complete_item_id_; }
    const MetadataEnd& GetMetadataEnd() const { return end_; }

private:
    InputStreamManager& manager_;
    MetadataEnd end_;
    std::unique_ptr<InputSession> total_;  // without the last one
    std::unique_ptr<InputSession> last_;
    uint64_t last_complete_item_id_ = 0;
};

// The metadata holds something, but no session. It has no text.
constexpr uint32_t kNoSessionError = 0x170404;

// The options that the first session was written with, or the first one with this schema if any has
// it. Without any metadata they are the usual ones, and so they are with this schema where damage
// has left no beginning of a session.
std::shared_ptr<ArchiveOptions> CheckArchiveOptions(Common::ri_file& metadata,
                                                    uint16_t usual_schema = 0);
// Throws UnsupportedArchiveVersion for an archive whose schema is another one, and for metadata
// without a session unless 0 is expected.
void CheckArchiveSchema(Common::ri_file& metadata, uint16_t expected);

}  // namespace ArchiveApi
