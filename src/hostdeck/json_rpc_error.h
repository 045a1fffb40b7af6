#pragma once

#include <json/value.h>

#include "core/common/error.h"

namespace VizOdiziv::Hostdeck {

// What a request is answered with when it fails. Errors of the management server get their codes in
// server/rest.cpp, those of the mount tool in requests/mount_output.cpp.
enum JsonRpcCode : int32_t {
    kSuccess = 0,
    kParseError = -32700,
    kInvalidRequest = -32600,
    kMethodNotFound = -32601,
    kInvalidParams = -32602,
    kInternalError = -32603,
    kNoPlan = -32000,
    kSliceNotFound = -32003,
    kRefused = -32004,
    kForbiddenForContainers = -32005,
    kSpaceQuotaReached = -32006,
    kAccountDisabled = -32007,
    kResourceQuotaReached = -32008,
    kAccessDenied = -32009,
    kAccountNotReadable = -32010,
    kArchiveNotFound = -32011,
    kPasswordWrong = -32012,
    kPlanNotEdited = -32013,
    kMayHaveBegun = -32014,
};

// The outcome of an operation of the add-on; by itself success. Operations return it; they also
// throw it, where a request is to be answered with its code and message.
struct HostdeckError {
    HostdeckError() = default;
    HostdeckError(int32_t code, const Common::String& message = {})
        : Code(code), Message(message) {}
    HostdeckError(int32_t code, const std::string& message)
        : Code(code), Message(Common::Utf16FromUtf8(message)) {}
    HostdeckError(int32_t code, const Common::Error& error)
        : Code(code), Message(error.GetMessage()), Error(error) {}
    explicit HostdeckError(const Common::Error& error) : HostdeckError(kInternalError, error) {}

    bool IsOk() const { return Code == kSuccess; }
    bool HasError() const { return !IsOk(); }

    int32_t Code = kSuccess;
    Common::String Message;  // for whoever asked
    Common::Error Error;     // what failed beneath, if it was an error

    // Of a request that the management server refused.
    int32_t StatusCode = 200;
    Json::Value Data;
};

}  // namespace VizOdiziv::Hostdeck
