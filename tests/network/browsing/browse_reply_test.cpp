/*
 * Checks ParseBrowseReply against packets from MakeBrowseReply: one rich reply whose contents must
 * come back, and one small reply that is altered field by field or cut short. A reply that does
 * not fit gives an empty optional, so the second test looks at nothing but has_value.
 */
#include "network/browsing/browse_reply.h"

#include <gmock/gmock.h>

#include "network/browsing/make_browse_reply.h"

namespace Network {
namespace {

using testing::ElementsAre;
using testing::Optional;

TEST(ParseBrowseReply, ReadsWhatAComputerTellsOfItself) {
    const auto reply = ParseBrowseReply(MakeBrowseReply(
        u"näme", 0x12345678, 50000, {{1, 2, 3}, {0xFFFF, 0, 0}, {2, 4, 5}, {1, 6, 7}}));
    ASSERT_TRUE(reply);
    EXPECT_EQ(reply->Name, u"näme");
    EXPECT_EQ(reply->ServerId, 0x12345678u);
    EXPECT_EQ(reply->Port, 50000);
    EXPECT_EQ(reply->ServerFlags, 0x24);
    EXPECT_THAT(reply->SystemTriple, Optional(ElementsAre(3, 0, 61)));

    std::vector<std::array<uint16_t, 4>> services;
    // Id 1 was sent twice and its last versions, 6 to 7, hold. The 0xFFFF item is not among the
    // services.
    for (const auto& [id, versions] : reply->Services)
        services.push_back({id, versions.MinVersion, versions.MaxVersion, versions.Group});
    EXPECT_THAT(services, ElementsAre(ElementsAre(1, 6, 7, 1), ElementsAre(2, 4, 5, 1)));
}

TEST(ParseBrowseReply, RefusesWhatDoesNotFit) {
    const std::vector<uint8_t> good = MakeBrowseReply(u"ab", 0, 0, {{1, 2, 3}});
    // The cases count on this layout: 24 bytes of header, 4 of name, 6 for the service. A name of
    // 5 units from 24 thus ends at 34 and fits, one of 6 ends at 36; a service at 29 would need
    // 35.
    ASSERT_EQ(good.size(), 34u);
    const struct {
        size_t offset;
        uint16_t value;
        bool fits;
    } cases[] = {
        {2, 0, true},                        // the short header
        {2, 2, false},                       // an unknown form
        {12, 23, false},                     // a name within the header
        {12, 34, false},                     // behind the end
        {12, 0xFFFF, false}, {14, 5, true},  // as far as the end
        {14, 6, false},      {14, 0xFFFF, false},
        {16, 0, false},      {16, 29, false},  // services without room for the last byte
        {18, 2, false},      {18, 0xFFFF, false},
    };
    for (const auto& [offset, value, fits] : cases) {
        std::vector<uint8_t> reply = good;
        // The fields have 16 bits, low byte first.
        reply[offset] = static_cast<uint8_t>(value);
        reply[offset + 1] = static_cast<uint8_t>(value >> 8);
        EXPECT_EQ(ParseBrowseReply(reply).has_value(), fits) << offset << ": " << value;
    }
    // No cut reply counts, and none is read beyond its end.
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_FALSE(ParseBrowseReply(std::vector(good.begin(), good.begin() + size))) << size;
}

}  // namespace
}  // namespace Network
