/*
 * Checks a two-way table of property names and 16-bit ids. Encode finds or assigns an id, Register
 * fixes a given pair, and both feed the same numbering. Callbacks hear of the pairs already
 * present and then of new ones, for as long as their registration lives.
 */
#include "archive/items/property_name_encoder.h"

#include <gtest/gtest.h>

#include "archive/items/messages.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

TEST(PropertyNameEncoder, NumbersNamesAfterTheGreatest) {
    PropertyNameEncoder encoder;
    EXPECT_EQ(encoder.Encode("a"), 0);
    EXPECT_EQ(encoder.Encode("b"), 1);
    EXPECT_EQ(encoder.Encode("a"), 0);
    encoder.Register("c", 10);
    encoder.Register("c", 10);
    // An id below the greatest doesn't move the numbering back: the next new name gets 10 + 1 =
    // 11, and gaps stay unfilled.
    encoder.Register("d", 5);
    EXPECT_EQ(encoder.Encode("e"), 11);
    EXPECT_EQ(encoder.GetPropertyName(10), "c");
    EXPECT_EQ(encoder.GetPropertyName(5), "d");

    const auto code = [](auto call) { return ThrownError(call).GetCode(); };
    // 6 lies in a gap and 12 beyond the greatest id; both fail alike.
    EXPECT_EQ(code([&] { encoder.GetPropertyName(6); }), 0x15D000Bu);
    EXPECT_EQ(code([&] { encoder.GetPropertyName(12); }), 0x15D000Bu);
    EXPECT_EQ(code([&] { encoder.Register("f", 10); }), 0x15D000Bu);
    EXPECT_EQ(code([&] { encoder.Register("c", 12); }), 0x15D001Fu);
    EXPECT_EQ(code([&] { encoder.Register("", 12); }), 0x15D001Fu);
    EXPECT_EQ(code([&] { encoder.Encode(""); }), 0x15D001Fu);

    // The next id would be 65536, which two bytes can't hold. Names already known can still be
    // encoded.
    encoder.Register("last", 65535);
    EXPECT_EQ(ThrownError([&] { encoder.Encode("g"); }).GetMessage(),
              u"Value 65536 is out of range. Source type size: 8; Target type size: 2.");
    EXPECT_EQ(encoder.Encode("last"), 65535);
}

TEST(PropertyNameEncoder, TellsOfAllPairs) {
    struct Callback final : PropertyNameEncodingCallback {
        void OnPropertyRegistered(const std::string& name, uint16_t id) override {
            // Calls back into the encoder, so the pair must already be stored and no lock that
            // can't be re-entered may be held.
            EXPECT_EQ(encoder.Encode(name), id);
            log += name + std::to_string(id) + ' ';
            if (name == "a") throw Common::Error(Messages::OperationNotSupported);
        }
        explicit Callback(PropertyNameEncoder& callback_encoder) : encoder(callback_encoder) {}
        PropertyNameEncoder& encoder;
        std::string log;
    };
    PropertyNameEncoder encoder;
    encoder.Encode("b");
    encoder.Encode("a");
    const auto callback = std::make_shared<Callback>(encoder);
    {
        // The existing pairs are told at once, and the exception thrown for "a" must not keep "b"
        // from being told. The registration needs a name to live to the end of the block; after
        // that "e" goes unreported.
        const auto registration = encoder.AddCallback(callback);
        encoder.Encode("c");
        encoder.Encode("c");
        encoder.Register("d", 7);
        encoder.Register("d", 7);
    }
    encoder.Encode("e");
    EXPECT_EQ(callback->log, "a1 b0 c2 d7 ");
}

}  // namespace
}  // namespace VizOdiziv
