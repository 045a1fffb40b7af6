/*
 * Passes property sets through a writer that replaces their BackupTime and looks at what reaches
 * the writer behind it. The logging writer prefixes each line with the ranks of the items above,
 * so one shared string covers the root and its descendants. A second test makes sure that the
 * refusing base writer rejects AddChild but can still be closed.
 */
#include "archive/items/item_writer_decorators.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// Notes each set of properties with the ranks of the items above it.
struct LoggingWriter final : InvalidItemWriter {
    LoggingWriter(std::string& writer_log, std::string writer_path)
        : log(writer_log), path(std::move(writer_path)) {}

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        log += path + "properties " + std::to_string(rank);
        for (const auto& [name, value] : properties)
            log += " " + name + "=" + ExtractPropertyValue<std::string>(value);
        log += "\n";
    }
    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid&) override {
        return std::make_shared<LoggingWriter>(log, path + std::to_string(rank) + "/");
    }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank, const ItemUid& uid) override {
        // Both kinds of children log the same path, so the expected text doesn't tell them apart.
        return CreateChild(rank, uid);
    }

    std::string& log;
    const std::string path;
};

TEST(BackupTimeOverridingItemWriter, ChangesTheMainPropertiesOfAllItems) {
    std::string log;
    // The 0 is the rank whose set is changed on this item. The time -5 is stored as an unsigned
    // 64-bit number, 2^64 - 5 = 18446744073709551611.
    BackupTimeOverridingItemWriter writer(std::make_shared<LoggingWriter>(log, ""), 0, -5);
    const PropertyTree properties{{"BackupTime", uint64_t{7}}, {"Size", uint64_t{1}}};
    writer.WriteProperties(0, properties);
    writer.WriteProperties(5, properties);
    // A set without BackupTime must not gain one.
    writer.WriteProperties(0, {{"Size", uint64_t{1}}});
    const auto child = writer.CreateChild(5, {u"folder"});
    // This child was created with rank 5, so its set of rank 0 passes unchanged. Below it, the
    // rank given at creation decides again: 6 under 6 and 2 under 2 are replaced.
    child->WriteProperties(0, properties);
    child->CreateReferencedChild(6, {u"file"})->WriteProperties(6, properties);
    child->AddChild({.Rank = 2, .Uid = {u"file"}, .Properties = {{2, properties}}});
    EXPECT_EQ(log,
              "properties 0 BackupTime=18446744073709551611 Size=1\n"
              "properties 5 BackupTime=7 Size=1\n"
              "properties 0 Size=1\n"
              "5/properties 0 BackupTime=7 Size=1\n"
              "5/6/properties 6 BackupTime=18446744073709551611 Size=1\n"
              "5/2/properties 2 BackupTime=18446744073709551611 Size=1\n");
}

// Also what other writers have by way of CreateBlob and CreateChild.
TEST(InvalidItemWriter, RefusesAllButItsEnd) {
    // Creating a child succeeds here, so the refusal must come from AddChild itself, as the
    // location in the error confirms.
    struct : InvalidItemWriter {
        std::shared_ptr<ItemWriter> CreateChild(uint32_t, const ItemUid&) override {
            return std::make_shared<InvalidItemWriter>();
        }
    } writer;
    const Common::Error error = ThrownError([&] { writer.AddChild({}); });
    EXPECT_EQ(error.GetCode(), 0x15D0016u);
    EXPECT_STREQ(error.GetLocation().function, "AddChild");
    writer.Close();
}

}  // namespace
}  // namespace VizOdiziv
