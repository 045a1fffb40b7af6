// Backups of folders in the archive format, one thread on either way. Then how archives grow: what
// a single item costs when there are up to 100 backups of 100,000 items.

#include <malloc.h>

#include <optional>

#include "archive/format/append_archive.h"
#include "archive/format/read_only_archive.h"
#include "backup_programs.h"
#include "support/folder_archive.h"

namespace {

using namespace ArchiveApi;
using std::filesystem::path;

// The two files come first in the constructor call and `arguments` follow them, so one helper
// serves both the appending and the reading archive.
template <class Archive, class... Arguments>
Archive Open(const path& folder, const std::string& password, Arguments... arguments) {
    return Archive(OpenArchiveFile(folder / "metadata", password),
                   OpenArchiveFile(folder / "data", password), arguments...);
}

// The lambdas copy the password, since the program returned here outlives the reference. Creating
// does nothing: the first backup opens its files in a folder that is still empty.
Bench::Program OurArchive(const std::string& password) {
    return {[](const path&) {},
            [=](const path& tree, const path& folder) {
                auto archive = Open<AppendArchiveImpl>(folder, password, 0);
                archive.GetArchiveOptions().SetDeduplication(true);
                BackupFolder(archive, tree);
                archive.Save();
            },
            [=](const path& folder, const path& target) {
                auto archive = Open<InputArchiveImpl>(folder, password);
                // Restores the last slice alone. There must be one, because `back` on an empty
                // list is undefined.
                RestoreSlice(*GetSlices(archive).back(), target);
            }};
}

// ---- How archives grow

constexpr int kFolders = 1000, kFilesInFolder = 100;
constexpr uint32_t kProperties = 1, kContent = 2;

// A backup of files that did not change since the last one.
void AddBackup(Archive& archive) {
    // Gives null for a missing enumerator as well as for one that has run out, so a backup with
    // nothing before it goes through the same loops as the others.
    const auto next = [](const std::shared_ptr<ItemEnumerator>& items) {
        return items && items->Next() ? items->GetItem() : nullptr;
    };
    const auto get_children = [](const std::shared_ptr<Item>& item) {
        return item ? item->EnumSubitems() : nullptr;
    };
    const auto slice = archive.CreateSubitem();
    const auto old_folders = get_children(archive.GetLastSubitem());
    for (int i = 0; i != kFolders; ++i) {
        const auto folder = slice->CreateSubitem();
        // Old and new folders are paired by position alone, and so are the files below. Names are
        // not compared, which works because each backup creates them in the same order.
        const auto old_files = get_children(next(old_folders));
        for (int j = 0; j != kFilesInFolder; ++j) {
            const auto file = folder->CreateSubitem();
            // Different for each file of a backup: i = 3 and j = 7 give "file 3 7" and 50 spaces,
            // 58 bytes.
            const std::string properties =
                "file " + std::to_string(i) + " " + std::to_string(j) + std::string(50, ' ');
            file->WriteAttribute(kProperties, ATTRIBUTE_RESIDENT, properties.data(),
                                 properties.size());
            // With an old file at hand only the properties are written anew, and the content is
            // derived from that file. Without one, as in the first backup, the content is written
            // too.
            if (const auto old_file = next(old_files))
                file->DeriveNonresidentAttributes(*old_file);
            else
                file->WriteAttribute(kContent, ATTRIBUTE_NONRESIDENT, properties.data(),
                                     properties.size());
        }
    }
}

// Needs an archive whose first slice has a folder with a file in it, since what `Next` returns is
// not looked at.
void ReadFirstFile(Archive& archive) {
    std::shared_ptr<ItemEnumerator> items = archive.EnumSubitems();
    // The first round goes from the slice to its folders, the second from the first folder to its
    // files.
    for (int depth = 0; depth != 2; ++depth) {
        items->Next();
        items = items->GetItem()->EnumSubitems();
    }
    items->Next();
    const auto content = items->GetItem()->EnumAttributes(ATTRIBUTE_NONRESIDENT);
    content->Next();
    std::string bytes(content->Size(), '\0');
    content->Read(bytes.data(), bytes.size());
    Bench::Use(bytes);
}

void PrintCostOfOne(const path& folder, int backups) {
    std::optional<InputArchiveImpl> archive;
    const auto open_archive = [&] {
        // The new files are opened first, then `emplace` destroys the archive held so far and
        // builds the next in its place. The timed call therefore includes closing the first
        // archive.
        archive.emplace(OpenArchiveFile(folder / "metadata"), OpenArchiveFile(folder / "data"));
    };
    open_archive();  // gets the memory that the next one uses again
    const Bench::Seconds open = Bench::Time(open_archive);
    const Bench::Seconds read = Bench::Time([&] { ReadFirstFile(*archive); });
    archive.reset();

    // Appends to a copy, so that the extra item does not get into the folder that the next backups
    // build on. The sync keeps the writing of the copy out of the time.
    const TemporaryFolder copy;
    std::filesystem::copy(folder, copy.Path());
    sync();
    const Bench::Seconds append = Bench::Time([&] {
        auto longer_archive = Open<AppendArchiveImpl>(copy.Path(), "", 0);
        longer_archive.GetArchiveOptions().SetDeduplication(true);
        const std::string content(100'000, 'x');
        longer_archive.CreateSubitem()->WriteAttribute(kContent, ATTRIBUTE_NONRESIDENT,
                                                       content.data(), content.size());
        longer_archive.Save();
    });
    std::printf("| %7d | %8.2f ms | %8.2f ms | %15.2f ms |\n", backups, open.count() * 1e3,
                read.count() * 1e3, append.count() * 1e3);
}

void ShowGrowth() {
    // Blocks below 32 MiB now come from the heap instead of mappings of their own, and up to 1 GiB
    // of free memory stays at its top.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);  // keep freed memory: page faults are not what is measured
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    std::puts("\n| backups | open        | read a file | open and append one |\n|---|---|---|---|");
    const TemporaryFolder folder;
    for (int backups = 1; backups <= 100; ++backups) {
        {
            // The inner scope closes the archive before its files are opened again or copied.
            auto archive = Open<AppendArchiveImpl>(folder.Path(), "", 0);
            AddBackup(archive);
            archive.Save();
        }
        if (backups == 1 || backups == 10 || backups == 100) PrintCostOfOne(folder.Path(), backups);
    }
}

}  // namespace

// The comparison goes first: its children are forks of this process and would inherit the malloc
// settings and the heap that ShowGrowth leaves.
int main() try {
    Bench::CompareWithOthers(OurArchive);
    ShowGrowth();
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
