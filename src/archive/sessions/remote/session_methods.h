#pragma once

#include "archive/sessions/remote/protocol.h"

namespace VizOdiziv {

// The calls of archive sessions: methods of ArchiveBridge. The first argument is always the id of
// the session, then come those of the function in session_bridge.h, then its result.
enum SessionMethod : uint32_t {
    CREATE_SESSION = 1,
    OPEN = 2,
    CANCEL = 3,
    CLOSE = 4,
    DELETE_ROOTS = 5,
    OPEN_BLOB = 6,
    READ_NEXT_BLOCK = 7,
    CLOSE_BLOB = 8,
    OPEN_VIEW = 9,
    READ_NEXT_FRAME = 10,
    CANCEL_VIEW = 11,
    CLOSE_VIEW = 12,  // has the view twice
    PERFORM_BATCH = 15,
    GET_DELETABLE_VERSIONS = 16,
    DELETE_ITEMS = 17,
    OPEN_STORAGE_ITEM = 18,
    CHECK_ITEMS = 19,
    READ_BLOCK = 20,
    CHECK = 21,
    SET_WRITE_SPEED = 22,
    SET_WRITE_SPEED_PERCENT = 23,
};

template <class... Arguments>
RecordBytes MakeRequest(SessionMethod method, const Arguments&... arguments) {
    return SerializeRequest({ArchiveBridge, method}, arguments...);
}

}  // namespace VizOdiziv
