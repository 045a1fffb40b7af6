#pragma once

#include <memory>
#include <utility>

#include "core/common/optional.h"
#include "io/files/file_open.h"
#include "io/files/throwing_file.h"

// Directories and their entries that throw their errors. After one they can be used again.
namespace VizOdiziv {

// Walks the entries of a directory:
//
//     for (auto entry = directory->GetIterator(); !entry->IsEnd(); entry->Next()) ...
//
// Times are seconds since 1970 (UTC).
class IDirIterator {
public:
    explicit IDirIterator(std::unique_ptr<Common::i_dir::iterator> entry);

    bool IsEnd() { return Common::IsEndOfFileError(*entry_); }
    void Next();

    std::unique_ptr<Common::file_identifier> ID();
    Common::String FileName();
    uint64_t Size() { return Checked(entry_->GetEntrySize()); }
    Common::EntryType FileType() { return Checked(entry_->GetType()); }
    int64_t CreationTime() { return ToCommonTime(Checked(entry_->GetCreationTime())); }
    int64_t ModificationTime() { return ToCommonTime(Checked(entry_->GetModificationTime())); }
    Core::Optional<Common::String> SymbolicLinkTarget();  // null for other entries

private:
    static int64_t ToCommonTime(int64_t milliseconds) { return milliseconds / 1000; }

    template <class Value>
    Value Checked(Value value, Common::Here here = {}) {
        Common::EnsureFileObjectValid(*entry_, here);
        return value;
    }

    const std::unique_ptr<Common::i_dir::iterator> entry_;
};

// Over an i_dir or a ri_dir.
template <class Dir>
class DirAdapter {
public:
    explicit DirAdapter(std::unique_ptr<Dir> directory) : directory_(std::move(directory)) {
        Common::EnsureFileObjectNotNull(directory_.get());
        Common::EnsureFileValid(*directory_);
    }

    Common::String GetFullPath() { return Common::GetFullPath(*directory_); }

    std::unique_ptr<IDirIterator> GetIterator() {
        return std::make_unique<IDirIterator>(
            Common::EnsureOpenedFileObject(directory_->GetIterator(), *directory_));
    }
    std::unique_ptr<IDirIterator> GetIterator(const Common::String& name) {
        auto entry = Common::EnsureOpenedFileObject(directory_->GetIterator(name), *directory_);
        Common::EnsureFileObjectValid(*entry);
        return std::make_unique<IDirIterator>(std::move(entry));
    }

    // An IFileAdapter or a RIFileAdapter, as the directory's files are.
    auto OpenFile(const Common::String& name, uint8_t share_mode) {
        auto file = VizOdiziv::OpenFile(*directory_, name, share_mode);
        using File = typename decltype(file)::element_type;
        return std::make_unique<FileAdapter<File>>(std::move(file));
    }

    std::unique_ptr<DirAdapter> OpenDir(const Common::String& name) {
        return std::make_unique<DirAdapter>(VizOdiziv::OpenDir(*directory_, name));
    }

    // The directory that holds the file of that path, and the file's name.
    std::pair<std::unique_ptr<DirAdapter>, Common::String> OpenDirOfFile(
        const Common::String& path) {
        auto [directory, name] = VizOdiziv::OpenDirOfFile(*directory_, path);
        return {std::make_unique<DirAdapter>(std::move(directory)), std::move(name)};
    }

    // Other objects on the same directory.
    std::unique_ptr<DirAdapter<Common::i_dir>> AsInputDirAdapter() {
        return std::make_unique<DirAdapter<Common::i_dir>>(AsDir());
    }
    std::unique_ptr<Dir> AsDir() { return Common::DuplicateDir(*directory_); }

private:
    const std::unique_ptr<Dir> directory_;
};

template <class Dir>
std::unique_ptr<DirAdapter<Dir>> CreateDirAdapter(std::unique_ptr<Dir> directory) {
    return std::make_unique<DirAdapter<Dir>>(std::move(directory));
}

}  // namespace VizOdiziv
