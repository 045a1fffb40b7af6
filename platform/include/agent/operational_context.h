#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "core/common/error.h"

// What the agent knows about the operation that a thread works for. The order of the virtual
// functions is part of the interface.
namespace Core {

// The properties of a request; an event and the response to it.
using NamedTexts = std::map<std::string, Common::String>;

// The user on whose behalf an operation runs. Each question writes its answer and gives success.
class UserInfo {
public:
    virtual ~UserInfo() = default;
    virtual Common::Error GetTokenString1(Common::String& text) const = 0;
    virtual Common::Error GetTokenString2(Common::String& text) const = 0;
    virtual Common::Error GetTokenFlag1(bool& flag) const = 0;
    virtual Common::Error IsAdministrator(bool& answer) const = 0;
    virtual Common::Error GetAdministratorFlag(bool& flag) const = 0;
    virtual Common::Error GetTokenFlag5(bool& flag) const = 0;
    virtual Common::Error CheckGroupMembership(const Common::String& group, bool& answer) const = 0;
    virtual Common::Error CopyToken(void*& token) const = 0;  // the caller's own reference
    virtual std::shared_ptr<UserInfo> Clone() const = 0;
};

// A snapshot of an operational context, which outlives it.
class OperationalContextData {
public:
    virtual ~OperationalContextData() = default;
    virtual const Common::SourceLocation& GetCreationLocation() const = 0;
    virtual std::shared_ptr<const NamedTexts> GetProperties() const = 0;
    virtual uint64_t GetClientId() const = 0;
    virtual uint64_t GetRequestContentVersion() const = 0;
    virtual const UserInfo& GetUserInfo() const = 0;
};

struct OperationalProgress {
    uint32_t total = 0;
    uint32_t current = 0;
    Common::String text;
    std::vector<uint64_t> values;
    int64_t time = 0;  // seconds since 1970
};

// Takes the agent's requests to an operation, on any thread.
class OperationalHandler {
public:
    virtual Common::Error RequestCancel() = 0;
    virtual Common::Error SecondRequest() = 0;  // nothing here has to act on it
    virtual ~OperationalHandler() = default;
};

class OperationalContext {
public:
    virtual ~OperationalContext() = default;
    virtual const Common::SourceLocation& GetCreationLocation() const = 0;
    virtual void GetProperties(NamedTexts& properties) const = 0;
    virtual const UserInfo& GetUserInfo() const = 0;

    // Asks whoever can decide on the event, and writes the answer and the response.
    virtual Common::Error HandleEvent(const NamedTexts& event, uint32_t& answer,
                                      NamedTexts& response) = 0;

    virtual void Reserved6() = 0;  // these two are only used inside the agent
    virtual void* Reserved7() = 0;

    virtual void SetProgress(const OperationalProgress& progress) = 0;
    virtual void SetOperationalHandler(std::shared_ptr<OperationalHandler> handler) = 0;  // or null
    virtual uint64_t GetClientId() const = 0;
    virtual Common::Error GetConnectionText(Common::String& text) const = 0;
    virtual uint64_t GetRequestContentVersion() const = 0;
    virtual Common::Error AddSessionHandler(void* handler, void* argument) = 0;
    virtual std::shared_ptr<const OperationalContextData> GetData() = 0;  // null: has none
};

}  // namespace Core

// The calling thread's context, which the thread does not own; null for none. The version of this
// interface is 1. False when the agent refuses.
extern "C" bool GetOperationalContext(Core::OperationalContext** context, uint32_t version);
extern "C" bool SetOperationalContext(Core::OperationalContext* context, uint32_t version);
