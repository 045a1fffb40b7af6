#include "network/security_token.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <grp.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <cstring>

#include "core/common/error_image.h"
#include "support/thrown_error.h"

namespace {

int references = 0;                    // that the module holds
uint32_t membership = 0;               // the library's answer unless it is 0
const std::string* failure = nullptr;  // the image of the error with which the library fails

template <class Function>
Function* Library(Function&, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// These stand before the library's own functions.
uint32_t Security_QueryImpersonationToken(uint64_t id, SecurityToken** token) {
    const uint32_t result =
        Library(Security_QueryImpersonationToken, "Security_QueryImpersonationToken")(id, token);
    references += *token != nullptr;
    return result;
}

uint32_t Security_QueryProcessToken(uint64_t id, SecurityToken** token) {
    if (failure) return 1;
    ++references;
    return Library(Security_QueryProcessToken, "Security_QueryProcessToken")(id, token);
}

uint32_t Security_CheckGroupMembership(SecurityToken* token, const char16_t* group,
                                       uint32_t* result) {
    if (membership) return *result = membership, 0;
    return Library(Security_CheckGroupMembership, "Security_CheckGroupMembership")(token, group,
                                                                                   result);
}

void Security_IncRefCount(SecurityToken* token) {
    ++references;
    Library(Security_IncRefCount, "Security_IncRefCount")(token);
}

void Security_DecRefCount(SecurityToken* token) {
    --references;
    Library(Security_DecRefCount, "Security_DecRefCount")(token);
}

void Security_GetLastError(char** image, uint32_t* size) {
    *size = failure->size();
    *image = failure->empty() ? nullptr : new char[*size];
    if (*image) std::memcpy(*image, failure->data(), *size);
}

namespace Security {
namespace {

TEST(Token, IsThatOfTheThreadOrElseOfTheProcess) {
    {
        EXPECT_FALSE(GetImpersonationToken());
        const Token process = GetEffectiveToken();
        EXPECT_EQ(process.GetSecondText(), Common::ToUtf16String(geteuid()));
        EXPECT_EQ(process.TestFlagBit3(), geteuid() == 0);
        EXPECT_FALSE(process.TestFlagBit1() || process.TestFlagBit5());
        EXPECT_TRUE(process.IsMemberOf(Common::Utf16FromUtf8(getgrgid(getegid())->gr_name)));
        EXPECT_FALSE(process.IsMemberOf(u"no such group"));

        if (geteuid() == 0) {
            setfsuid(1);
            const TokenSource source = GetImpersonationToken();
            const Token thread = GetEffectiveToken();
            setfsuid(0);
            EXPECT_EQ(GetToken(source).GetSecondText(), u"1");
            EXPECT_EQ(thread.GetSecondText(), u"1");
            EXPECT_FALSE(thread.TestFlagBit3());
        }
        TokenSource source = process;
        const TokenSource copy = source;
        source.reset();
        EXPECT_EQ(GetToken(copy).GetFirstText(), process.GetFirstText());
    }
    EXPECT_EQ(references, 0);
}

TEST(Token, KnowsMembersFromUnclearAnswers) {
    const Token token = GetProcessToken();
    const std::pair<uint32_t, uint32_t> cases[] = {
        {1, 1}, {2, 0xFFFFFFFE}, {0xFFFFFFFF, 0xFFFFFFFF}};
    for (const auto& [answer, expected] : cases) {
        membership = answer;
        EXPECT_EQ(token.CheckGroupMembership(u"group"), expected);
        EXPECT_EQ(token.IsMemberOf(u"group"), answer == 1);
    }
    membership = 0;
}

TEST(Token, FailsAsTheLibraryTells) {
    const std::pair<std::string, uint32_t> cases[] = {
        {Common::ToBinary(Common::Error(7)), 7}, {"", 0x2740004}, {"unreadable", 0x2740004}};
    for (const auto& [image, code] : cases) {
        failure = &image;
        EXPECT_EQ(ThrownError([] { GetProcessToken(); }).GetCode(), code) << image;
    }
    failure = nullptr;
    EXPECT_EQ(ThrownError([] { GetToken({}); }).GetCode(), 0x2740003u);
    EXPECT_EQ(ThrownError([] { Token(nullptr); }).GetCode(), 0x2740002u);
}

}  // namespace
}  // namespace Security
