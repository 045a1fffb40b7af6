#pragma once

#include <span>
#include <vector>

#include "hostdeck/json_rpc_error.h"
#include "hostdeck/locations.h"
#include "hostdeck/request_records.h"

// The messages that panels and the add-on exchange, JSON-RPC 2.0 in UTF-8:
//
//     {"id": 7, "jsonrpc": "2.0", "method": "mount", "params": {"recoveryPoint": 1700000000}}
//     {"id":7,"jsonrpc":"2.0","result":{"pathes":["/mnt/a"]}}
//     {"error":{"code":-32601,"message":"..."},"id":7,"jsonrpc":"2.0"}
namespace VizOdiziv::Hostdeck {

struct Method;  // methods.h

class JsonRpcRequest {
public:
    // Parses and checks a request; what is wrong with it is its result. An id or a method of a type
    // that can't be converted throws a Json::Exception.
    explicit JsonRpcRequest(std::span<const char> text);

    const HostdeckError& GetResult() const { return result_; }
    int32_t GetId() const { return id_; }
    const Method* GetMethod() const { return method_; }       // null unless the request is valid
    const Json::Value& GetParams() const { return params_; }  // without nulls

    // What may be traced of the request, secrets hidden; of what is no JSON the length alone.
    std::string GetTraceText() const { return trace_text_; }

private:
    HostdeckError Parse(std::span<const char> text);

    int32_t id_ = 0;
    const Method* method_ = nullptr;
    Json::Value params_;
    std::string trace_text_;
    HostdeckError result_;
};

// Begins with an empty result, or with the error of the request.
class JsonRpcResponse {
public:
    explicit JsonRpcResponse(const JsonRpcRequest& request)
        : id_(request.GetId()), error_(request.GetResult()) {}

    const HostdeckError& GetError() const { return error_; }
    void SetError(HostdeckError error);  // hides secrets of URIs in its message

    // Within a catch block: the code and message for what was thrown. Gives the failure with it as
    // the reason.
    Common::Error SetCaughtError(Common::Error failure);

    // The result of each method; each replaces what was there.
    void SetEmptyResult() { result_ = Json::objectValue; }
    void SetRecoveryPoints(const RecoveryPointLocations& locations);
    void SetMountPaths(const std::vector<std::string>& paths);
    void SetBackupInfo(const BackupInfo& info, bool is_enabled, int32_t progress);  // -1: unknown
    void SetBackupProgress(int32_t progress);
    void SetCloudArchivesTotalSize(uint64_t size);
    void SetUrl(const std::string& url);
    void SetCloudGroupInfo(const std::string& usage, const std::string& privileges);  // JSON each
    void SetCloudUserInfo(const CloudUserInfo& user);
    void SetPermissions(bool run, bool configure);
    void SetBackupPlanInfo(const BackupPlanInfoRecord& plan);
    void SetInstanceId(const std::string& id);
    void SetMetadata(const std::string& metadata);

    bool IsResultEmpty() const { return result_.empty(); }

    std::string Serialize() const;  // ends in one line feed

private:
    const int32_t id_;
    HostdeckError error_;
    Json::Value result_ = Json::objectValue;
};

}  // namespace VizOdiziv::Hostdeck
