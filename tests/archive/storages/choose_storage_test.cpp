/*
 * Checks which storages a factory offers for a place, judged by the place's URI, the open mode and
 * OpenFlag, and how two factories are joined into one. GetStorages drives both tests: it wraps an
 * empty memory place under the wanted URI, calls Create and keeps just the storage names, in their
 * order.
 */
#include "archive/storages/choose_storage.h"

#include <gtest/gtest.h>

#include "archive/items/open_parameters.h"
#include "support/memory_place.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::String;
using Names = std::vector<String>;

struct PlaceWithUri final : ArchivePlaceDelegate {
    // The URI is only a label here: the place beneath is always a new memory one, opened for
    // appending.
    explicit PlaceWithUri(const String& uri)
        : ArchivePlaceDelegate(OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND)),
          Uri(uri) {}
    String GetUri() override { return Uri; }
    const String Uri;
};

// Has storages that can neither be read nor written.
struct NamedStorages final : StorageFactory {
    explicit NamedStorages(Names names) : StorageNames(std::move(names)) {}
    std::vector<ItemStorage> Create(const std::shared_ptr<ArchivePlace>&, const String&, uint32_t,
                                    const ArchiveOpenParameters&) override {
        std::vector<ItemStorage> storages;
        // Ignores the place, mode and parameters. Both pointers are null, so a test may look at
        // the names but not use the storages.
        for (const String& name : StorageNames) storages.push_back({name, nullptr, nullptr, {}});
        return storages;
    }
    const Names StorageNames;
};

// The defaults stand for a plain folder opened for appending, so a test names only what differs
// from that.
Names GetStorages(StorageFactory& factory, const String& uri = u"file:///folder",
                  uint32_t mode = MODE_APPEND, bool is_archive3 = false) {
    ArchiveOpenParameters parameters;
    parameters.OpenFlag = is_archive3;
    Names names;
    for (const ItemStorage& storage :
         factory.Create(std::make_shared<PlaceWithUri>(uri), u"site", mode, parameters))
        names.push_back(storage.Name);
    return names;
}

TEST(StandardStorageFactory, KnowsWhatIsWhere) {
    const auto factory = CreateStandardStorageFactory();
    // Vectors are compared with their order, so SqliteRanked must come before Incremental.
    EXPECT_EQ(GetStorages(*factory), (Names{u"SqliteRanked", u"Incremental"}));
    EXPECT_EQ(GetStorages(*factory,
                          u"avfs:/online?provider=P&storage=S&account=A&computer=C&stream=x"
                          u"&slice_offset=1&authProtoVersion=2"),
              Names{u"Archive2"});
    // The same folder as in the first check: the added mode flag alone replaces both storages with
    // Archive2.
    EXPECT_EQ(GetStorages(*factory, u"file:///folder", MODE_APPEND | MODE_FLAG_NEW_FORMAT),
              Names{u"Archive2"});
    // With OpenFlag set, a folder opened for reading must give an error, not an empty list.
    EXPECT_EQ(
        ThrownError([&] { GetStorages(*factory, u"file:///folder", MODE_READ, true); }).GetCode(),
        0x15E0028u);
}

TEST(CompositeStorageFactory, HasEachStorageOnce) {
    // The first factory's names come first, and a name that the second repeats is not added again:
    // A, B with B, C gives A, B, C. An empty first factory leaves the second's names as they are.
    const struct {
        Names first, second, expected;
    } cases[] = {{{u"A", u"B"}, {u"B", u"C"}, {u"A", u"B", u"C"}},
                 {{u"A", u"B"}, {u"A", u"B"}, {u"A", u"B"}},
                 {{}, {u"A"}, {u"A"}}};
    for (const auto& c : cases)
        EXPECT_EQ(
            GetStorages(*CreateCompositeStorageFactory(std::make_shared<NamedStorages>(c.first),
                                                       std::make_shared<NamedStorages>(c.second))),
            c.expected);
}

}  // namespace
}  // namespace VizOdiziv
