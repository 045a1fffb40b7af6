#include "network/client_credentials.h"

#include <gtest/gtest.h>

#include "support/hex.h"

namespace Network {
namespace {

TEST(DefaultClientCredentials, AreHandedOutOnce) {
    const struct {
        uint32_t method;
        Common::String user, password;
        const char* token;
        ClientAuthHandler::Status first, second;
    } cases[] = {
        {0, u"a", u"b", "61 00 00 00 62 00 00 00", ClientAuthHandler::Complete,
         ClientAuthHandler::Failed},
        {0, u"", u"", "00 00 00 00", ClientAuthHandler::Complete, ClientAuthHandler::Failed},
        {0,
         {u"a\0b", 3},
         u"c",
         "61 00 00 00 63 00 00 00",
         ClientAuthHandler::Complete,
         ClientAuthHandler::Failed},
        {32, u"a", u"b", "", ClientAuthHandler::Complete, ClientAuthHandler::Complete},
        {64, u"a", u"b", "", ClientAuthHandler::Complete, ClientAuthHandler::Complete},
        {16, u"a", u"b", "", ClientAuthHandler::Failed, ClientAuthHandler::Failed},
    };
    for (const auto& c : cases) {
        const auto handler =
            GetDefaultClientAuthProvider().CreateHandler(c.method, u"", c.user, c.password);
        std::vector<uint8_t> token{1, 2, 3};
        EXPECT_EQ(handler->Step({}, token), c.first) << c.method;
        EXPECT_EQ(Hex(token), c.token);
        EXPECT_EQ(handler->Step({}, token), c.second) << c.method;
        EXPECT_EQ(Hex(token), "");
    }
}

}  // namespace
}  // namespace Network
