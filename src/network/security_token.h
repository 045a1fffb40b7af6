#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <optional>

#include "agent/security.h"
#include "core/common/error.h"

inline void intrusive_ptr_add_ref(SecurityToken* token) { Security_IncRefCount(token); }
inline void intrusive_ptr_release(SecurityToken* token) { Security_DecRefCount(token); }

// The users for whom threads and processes work, as the agent's security library knows them. Its
// failures are thrown.
//
// This only tells who they are. The agent alone makes a thread work for somebody else, and what it
// has set goes along to the threads that are started there (tasks/thread_with_environment.h).
namespace Security {

// One user. Copies share the library's token.
class Token {
public:
    // Throws InvalidSecurityToken for a null handle.
    explicit Token(boost::intrusive_ptr<SecurityToken> handle);

    Common::String GetFirstText() const;
    Common::String GetSecondText() const;

    bool TestFlagBit1() const { return handle_->flags & 0x2; }
    bool TestFlagBit3() const { return handle_->flags & 0x8; }  // an administrator
    bool TestFlagBit5() const { return handle_->flags & 0x20; }

    // 1 for a member, 0 for another user; 0xFFFFFFFF and 0xFFFFFFFE are neither.
    uint32_t CheckGroupMembership(const Common::String& group) const;
    bool IsMemberOf(const Common::String& group) const { return CheckGroupMembership(group) == 1; }

    boost::intrusive_ptr<SecurityToken> GetHandle() const { return handle_; }

private:
    boost::intrusive_ptr<SecurityToken> handle_;  // never null
};

// The token of somebody who may have none.
using TokenSource = std::optional<Token>;

// Throws NoSecurityToken when there is none.
Token GetToken(const TokenSource& source);

// Whom the calling thread impersonates, if anybody.
TokenSource GetImpersonationToken(Common::Here here = {});
Token GetProcessToken(Common::Here here = {});

// Whom the calling thread works for: the first of these two that there is.
Token GetEffectiveToken(Common::Here here = {});

// The library's last failure.
Common::Error MakeSecurityCoreError(Common::Here here = {});

}  // namespace Security
