/*
 * Puts one archive through random rounds of backups, kills, deletions and consolidations, and
 * compares what it holds with a model in memory. BackupWriter makes its changes twice, in the
 * archive and in a tree of Node, and Read turns an archive item back into such a tree. Deletions
 * keeps the trees of the surviving backups in backups_, in the order in which GetBackups lists
 * them, so that an index means the same backup on both sides. Writer and fixture draw their
 * choices from one generator, so an added or moved draw changes everything that a seed gives after
 * it.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <map>
#include <random>
#include <set>

#include "archive/format/append_archive.h"
#include "archive/format/maintenance.h"
#include "archive/format/read_only_archive.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/writing/output_archive.h"
#include "core/common/exception.h"
#include "support/folder_archive.h"
#include "support/temporary_folder.h"

namespace ArchiveApi {
namespace {

using std::filesystem::path;

// ---- Items, as they were written or are read

struct Node {
    // Compares the children by this same operator, so a single comparison covers a whole tree.
    bool operator==(const Node&) const = default;

    std::map<uint32_t, std::string> attributes;
    std::map<std::string, Node> children;
};

constexpr uint32_t kName = 1, kShared = 3, kIsFolder = 4, kIsComplete = 7;  // resident
// Nonresident. Write picks the kind of an attribute by naming these ids, so a new one has to be
// added to its condition too.
constexpr uint32_t kContent = 2, kUnhashed = 5, kEmpty = 6;

// Puts both kinds into one map under the plain id: the flag that Write adds to kShared is cleared,
// so the keys equal those of Node::attributes. An attribute of size 0 still gets its entry, with
// an empty value.
std::map<uint32_t, std::string> ReadAttributes(Item& item) {
    std::map<uint32_t, std::string> values;
    for (const uint32_t kind : {ATTRIBUTE_RESIDENT, ATTRIBUTE_NONRESIDENT})
        for (const auto attributes = item.EnumAttributes(kind); attributes->Next();) {
            std::string& value = values[ClearDedublicatedFlag(attributes->GetId())];
            value.resize(attributes->Size());
            EXPECT_EQ(attributes->Read(value.data(), value.size()), value.size());
        }
    return values;
}

using Children = std::map<std::string, std::shared_ptr<Item>>;

// A folder that is a new version has the children of the first one.
Children ListChildren(Item& item) {
    Children children;
    // Null for an item that is linked to no other; then its own children are listed.
    const auto first = item.GetRootLinkedItem();
    for (const auto items = (first ? *first : item).EnumSubitems(); items->Next();) {
        auto child = items->GetItem();
        std::string name = ReadAttributes(*child)[kName];
        // Two children of the same name fail the test here, where the map would otherwise hide one
        // of them.
        EXPECT_TRUE(children.emplace(std::move(name), std::move(child)).second);
    }
    return children;
}

Node Read(Item& item) {
    Node node{ReadAttributes(item), {}};
    for (const auto& [name, child] : ListChildren(item)) node.children[name] = Read(*child);
    return node;
}

// ---- Random backups

class BackupWriter {
public:
    BackupWriter(std::mt19937& random, std::function<void()> on_item)
        : random_(random), on_item_(std::move(on_item)) {}

    // Takes over some of an earlier item, which can be null.
    void Fill(Item& item, Node& node, Item* old_item, const Node& old_node, int level = 0) {
        // About seven of eight old children are taken over. Their names come from the archive, and
        // at() throws if the model does not know one of them.
        if (old_item)
            for (const auto& [name, old_child] : ListChildren(*old_item))
                if (!IsOneIn(8))
                    TakeOver(item, node.children[name], *old_child, old_node.children.at(name),
                             level);
        for (int left = random_() % 6; left > 0; --left) {
            const std::string name = std::to_string(random_());
            const auto child = item.CreateSubitem();
            Node& child_node = node.children[name];
            Write(*child, child_node, kName, name);
            // New folders are made at levels 0 to 2 only, which ends the recursion: a folder made
            // at level 2 is filled at level 3, where the new children are all files.
            if (level < 3 && IsOneIn(3)) {
                Write(*child, child_node, kIsFolder, "");
                Fill(*child, child_node, nullptr, {}, level + 1);
            } else {
                WriteContents(*child, child_node);
            }
        }
    }

    // Writes an attribute to the archive and to the model. The += makes an entry even for an empty
    // value, so kIsFolder, kIsComplete and kEmpty are expected back as well.
    static void Write(Item& item, Node& node, uint32_t id, const std::string& value) {
        const uint32_t kind = id == kContent || id == kUnhashed || id == kEmpty
                                  ? ATTRIBUTE_NONRESIDENT
                                  : ATTRIBUTE_RESIDENT;
        item.WriteAttribute(id, id == kShared ? kind | DEDUBLICATED_RESIDENT : kind, value.data(),
                            value.size());
        node.attributes[id] += value;
    }

private:
    bool IsOneIn(int count) { return random_() % count == 0; }

    // Noise, some of it equal.
    std::string MakeContent() {
        // Made once by an engine with its default seed, so it is the same in every run and takes
        // nothing from random_.
        static const std::string noise = [] {
            std::string bytes(500'000, '\0');
            // The standard does not allow a character type as the result of this engine, hence
            // uint16_t and the cast below.
            std::independent_bits_engine<std::mt19937, 8, uint16_t> engine;
            for (char& byte : bytes) byte = char(engine());
            return bytes;
        }();
        constexpr size_t kSizes[] = {0, 10, 3000, 9000, 70'000, 300'000};
        // The last start is 190'000 and the greatest size 300'000, which ends at 490'000, within
        // the noise, so substr never cuts a piece short. With 20 starts and 6 sizes, equal and
        // overlapping pieces come up often.
        return noise.substr(random_() % 20 * 10'000, kSizes[random_() % std::size(kSizes)]);
    }

    void WriteContents(Item& item, Node& node) {
        // Comes when the item has its name but no contents yet, so a kill can leave an item half
        // written.
        on_item_();
        if (IsOneIn(3)) Write(item, node, kShared, std::string(100, char('a' + random_() % 5)));
        if (IsOneIn(4)) Write(item, node, kEmpty, "");
        if (!IsOneIn(8)) Write(item, node, kContent, MakeContent());
        if (IsOneIn(6)) Write(item, node, kUnhashed, MakeContent());
    }

    // Carries an old child over in one of four ways: a folder as a link without children of its
    // own or as a new folder filled again, a file as a link with longer content or as a new item
    // with the old attributes. In each case node becomes what Read should find afterwards.
    void TakeOver(Item& parent, Node& node, Item& old_item, const Node& old_node, int level) {
        const bool is_folder = old_node.attributes.contains(kIsFolder);
        const bool is_reference = is_folder && IsOneIn(3), is_changed = !is_folder && IsOneIn(4);
        const auto item = is_reference || is_changed ? parent.CreateLinkedSubitem(old_item.GetId())
                                                     : parent.CreateSubitem();
        for (const uint32_t id : {kName, kIsFolder, kShared})
            if (const auto value = old_node.attributes.find(id); value != old_node.attributes.end())
                Write(*item, node, id, value->second);
        if (is_reference) {
            // No children are written: ListChildren finds them through the root of the links, so
            // the whole old subtree is expected.
            node = old_node;
        } else if (is_folder) {
            Fill(*item, node, &old_item, old_node, level + 1);
        } else if (is_changed) {
            // A file without content gives an empty string here, and then only the new part is
            // written. The old kUnhashed and kEmpty are left out of both the archive and node.
            std::string content = ReadAttributes(old_item)[kContent];
            Write(*item, node, kContent, content += MakeContent());
        } else {
            on_item_();
            // The resident attributes were written above, and this brings the nonresident ones, so
            // together they match a copy of the old node.
            item->DeriveNonresidentAttributes(old_item);
            node = old_node;
        }
    }

    // A reference to the generator of the fixture, so that one seed drives both.
    std::mt19937& random_;
    const std::function<void()> on_item_;
};

// ---- Archives

class Deletions : public testing::TestWithParam<const char*> {
protected:
    std::shared_ptr<Stream> Open(const char* file) {
        return OpenArchiveFile(folder_.Path() / file, GetParam());
    }

    // Adds a backup on top of a random earlier one. With is_killed the archive is closed without
    // Save, and if the chosen moment came, both files are put back to their state at that moment.
    // Only a backup that was not killed gets into backups_.
    void Backup(bool is_killed) {
        constexpr auto kReplace = std::filesystem::copy_options::overwrite_existing;
        const path data = folder_.Path() / "data";
        // Opened beforehand so that both files exist: file_size and copy_file throw for a missing
        // one.
        for (const char* file : {"metadata", "data"}) Open(file);
        const uint64_t old_size = file_size(data);
        int left = random_() % 30;
        const auto on_item = [&] {  // what a kill leaves at this moment
            // With left at 2, the first two calls count down and the third makes the copy, leaving
            // left at -1. A backup with too few items ends with left at 0 or more, which later
            // tells that there is no copy.
            if (!is_killed || left-- != 0) return;
            for (const char* file : {"metadata", "data"})
                copy_file(folder_.Path() / file, killed_.Path() / file, kReplace);
        };
        Node node;
        {
            AppendArchiveImpl archive(Open("metadata"), Open("data"), operation_value_);
            ArchiveOptions& options = archive.GetArchiveOptions();
            options.SetSchemaVersion(1);
            options.SetDeduplication(random_() % 2);
            if (random_() % 2) options.SetFlushUnitCount(1);

            const auto backups = GetBackups(archive);
            // The same index picks the item from the archive and its tree from backups_.
            const size_t old = backups.empty() ? 0 : random_() % backups.size();
            const auto backup = archive.CreateSubitem();
            BackupWriter::Write(*backup, node, kName, std::to_string(random_()));
            BackupWriter(random_, on_item)
                .Fill(*backup, node, backups.empty() ? nullptr : backups[old].get(),
                      backups.empty() ? Node() : backups_[old]);
            // Written last, so a backup that was cut short lacks it and GetBackups passes over it.
            BackupWriter::Write(*backup, node, kIsComplete, "");
            backup->Close();
            const_cast<std::shared_ptr<Item>&>(backup).reset();
            if (!is_killed) archive.Save();
        }
        if (!is_killed) {
            backups_.push_back(node);
        } else if (left < 0) {
            // Done after the block above has closed the archive, so that nothing it writes while
            // closing can land on top of the copies.
            for (const char* file : {"metadata", "data"})
                copy_file(killed_.Path() / file, folder_.Path() / file, kReplace);
            // With 1000 bytes before and 5000 now, the file is cut to between 1000 and 4999 bytes.
            // It never gets shorter than it was before this backup, while the metadata keeps its
            // full length.
            if (random_() % 2 && file_size(data) > old_size)  // the end did not reach the disk
                resize_file(data, old_size + random_() % (file_size(data) - old_size));
        }
    }

    // Those that are complete.
    static std::vector<std::shared_ptr<Item>> GetBackups(Archive& archive) {
        std::vector<std::shared_ptr<Item>> backups;
        for (const auto items = archive.EnumSubitems(); items->Next();)
            if (ReadAttributes(*items->GetItem()).contains(kIsComplete))
                backups.push_back(items->GetItem());
        return backups;
    }

    // Deletes at least one backup, the one at first, and each other with a chance of one in three.
    // There must be a backup, or the remainder by size() would divide by zero.
    void Delete() {
        AppendArchiveImpl archive(Open("metadata"), Open("data"), operation_value_);
        const size_t first = random_() % backups_.size();
        // Goes from last to first, so that an erased entry does not shift those still to be
        // visited.
        for (size_t i = backups_.size(); i-- > 0;) {
            if (i != first && random_() % 3) continue;
            GetBackups(archive)[i]->InvalidateItem();
            backups_.erase(backups_.begin() + i);
        }
        archive.Save();
    }

    // Writes the new metadata to a fresh "~" and moves it over the old one only if Execute gave no
    // error. The operation is a temporary, gone before the rename.
    void Consolidate(uint64_t used_size) {
        std::filesystem::remove(folder_.Path() / "~");
        Common::ThrowIfError(
            CreateConsolidateOperation(Open("metadata"), Open("data"), Open("~"), used_size)
                ->Execute());
        rename(folder_.Path() / "~", folder_.Path() / "metadata");
    }

    // The assertions leave only this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE to
    // stop as well.
    void CheckBackups() {
        InputArchiveImpl archive(Open("metadata"), Open("data"));
        const auto backups = GetBackups(archive);
        ASSERT_EQ(backups.size(), backups_.size());
        for (size_t i = 0; i != backups.size(); ++i) ASSERT_TRUE(Read(*backups[i]) == backups_[i]);
    }

    // The units of the data file that some item needs.
    uint64_t CountUsedBytes() {
        const auto metadata = Open("metadata"), data = Open("data");
        RiFilesInputArchive archive(*metadata->GetIFile(), data->GetIFile(),
                                    std::make_shared<ArchiveOptions>());
        // Both map the offset of a unit to its size. As used is keyed by offset, a unit that
        // several items share counts once.
        std::map<uint64_t, uint64_t> units, used;
        for (const auto unit = archive.GetInputDataStreamManager()->GetUnitInfoIterator();
             unit->IsValid(); unit->Next())
            if (unit->GetCurrent().unit_offset < file_size(folder_.Path() / "data"))  // not cut off
                units[unit->GetCurrent().unit_offset] =
                    UnitHeader{unit->GetCurrent().word}.GetUnitSize();
        // Takes the known units that start within the span of a mark. With units at 0, 100 and
        // 150, a mark at 0 of size 150 takes the first two. If no unit starts exactly at the mark,
        // nothing is taken.
        const auto use = [&](Mark& mark) {
            const uint64_t start = mark.GetUnitOffset(), end = start + mark.GetUnitSize();
            for (auto unit = units.find(start); unit != units.end() && unit->first < end; ++unit)
                used.insert(*unit);
        };
        // Walks all items with a stack of its own instead of recursion, and collects the marks of
        // their hashes and content parts.
        std::vector<std::shared_ptr<InputItem>> items{archive.GetRoot()};
        while (!items.empty()) {
            const auto item = items.back();
            items.pop_back();
            for (ChildCursor cursor; item->MoveToNextChild(cursor);)
                items.push_back(item->GetChild(cursor));
            if (const auto hash = item->GetHashMark()) use(*hash);
            for (const NonresidentAttribute& attribute : item->GetNonresidentAttributes())
                for (const NonresidentPart& part : attribute.parts) use(*part.begin);
        }
        uint64_t size = 0;
        for (const auto& [offset, unit_size] : used) size += unit_size;
        return size;
    }

    const TemporaryFolder folder_, killed_;
    // Declared before random_, which is initialized from it.
    const int seed_ = testing::UnitTest::GetInstance()->random_seed();
    std::mt19937 random_{uint32_t(seed_)};
    std::vector<Node> backups_;  // that there are
    // Handed to each AppendArchiveImpl. It is kUnusedDataIsFree while data has been freed but the
    // metadata not yet consolidated, and 0 otherwise.
    uint32_t operation_value_ = 0;
};

INSTANTIATE_TEST_SUITE_P(Passwords, Deletions, testing::Values("", "secret"));

TEST_P(Deletions, LeaveAllOthersAndFreeTheRest) {
    SCOPED_TRACE(testing::Message() << "--gtest_random_seed=" << seed_);
    for (int i = 0; i != 15; ++i) {
        SCOPED_TRACE(i);
        for (int left = 1 + random_() % 3; left > 0; --left) Backup(random_() % 4 == 0);
        ASSERT_NO_FATAL_FAILURE(CheckBackups());
        if (random_() % 2 || backups_.empty()) continue;
        Delete();
        // The size of what is still used, which Consolidate takes and which CountUsedBytes has to
        // confirm below.
        const uint64_t used_size = FreeUnusedData(*Open("metadata"), *Open("data"));
        ASSERT_NO_FATAL_FAILURE(CheckBackups());
        operation_value_ = kUnusedDataIsFree;
        // One time in three the round ends here, so the next backups go into an archive with freed
        // data and its old metadata.
        if (random_() % 3 == 0) continue;  // it did not come to the rest
        operation_value_ = 0;
        Consolidate(used_size);
        ASSERT_NO_FATAL_FAILURE(CheckBackups());
        // Counted anew from the consolidated metadata, so a unit wrongly kept or wrongly given up
        // would show as a difference.
        ASSERT_EQ(used_size, CountUsedBytes());
    }
}

}  // namespace
}  // namespace ArchiveApi
