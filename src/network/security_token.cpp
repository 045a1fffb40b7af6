/*
 * Turns the status codes and raw pointers of the agent's security calls into exceptions and
 * counted tokens. Both lookups go through Query; a null token after success means that nobody is
 * impersonated, but for the process the Token constructor makes it an error. Failures are built
 * from the error image that the library hands out.
 */
#include "network/security_token.h"

#include <memory>

#include "core/common/error_image.h"
#include "network/messages.h"

namespace Security {
namespace {

using Handle = boost::intrusive_ptr<SecurityToken>;

// Takes over the reference that the library gives.
Handle Query(decltype(Security_QueryProcessToken)& query, Common::Here caller,
             Common::Here here = {}) {
    SecurityToken* token = nullptr;
    if (query(Common::SourceLocation(caller).id, &token) != 0) throw MakeSecurityCoreError(here);
    return Handle(token, false);
}

}  // namespace

Token::Token(Handle handle) : handle_(std::move(handle)) {
    if (!handle_) throw Common::Error(Messages::InvalidSecurityToken);
}

Common::String Token::GetFirstText() const { return Common::ToUtf16String(handle_->first_text); }
Common::String Token::GetSecondText() const { return Common::ToUtf16String(handle_->second_text); }

uint32_t Token::CheckGroupMembership(const Common::String& group) const {
    uint32_t result = 0;
    if (Security_CheckGroupMembership(handle_.get(), group.c_str(), &result) != 0)
        throw MakeSecurityCoreError();
    // 0, 1 and 0xFFFFFFFF pass as they are; an answer such as 2 becomes 0xFFFFFFFE, so IsMemberOf,
    // which compares with 1, takes it for no member.
    return result <= 1 || result == 0xFFFFFFFF ? result : 0xFFFFFFFE;
}

Token GetToken(const TokenSource& source) {
    if (!source) throw Common::Error(Messages::NoSecurityToken);
    return *source;
}

TokenSource GetImpersonationToken(Common::Here here) {
    Handle handle = Query(Security_QueryImpersonationToken, here);
    return handle ? TokenSource(std::move(handle)) : std::nullopt;
}

Token GetProcessToken(Common::Here here) { return Token(Query(Security_QueryProcessToken, here)); }

Token GetEffectiveToken(Common::Here here) {
    const TokenSource source = GetImpersonationToken(here);
    return source ? *source : GetProcessToken(here);
}

Common::Error MakeSecurityCoreError(Common::Here here) {
    char* image = nullptr;
    uint32_t size = 0;
    Security_GetLastError(&image, &size);
    // Owns the image before it is decoded, so that it is freed whether FromBinary returns or
    // throws.
    const std::unique_ptr<const char[]> owner(image);
    if (image)
        if (Common::Error error = Common::FromBinary({image, size})) return error;
    return Common::Error(Common::RaisedText(Messages::InvalidSecurityResult, here));
}

}  // namespace Security
