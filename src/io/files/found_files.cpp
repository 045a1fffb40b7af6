#include "io/files/found_files.h"

#include "core/common/exception.h"
#include "core/file/tree_walk.h"
#include "io/files/messages.h"

namespace FileSystem {

using Common::Error;
using Common::i_dir;
using Common::String;

namespace {

template <class Interface>
class ItemImpl : public Interface {
public:
    ItemImpl(String path, i_dir::iterator& entry)
        : path_(std::move(path)),
          attributes_(entry.GetDOSAttributes()),
          creation_time_(entry.GetCreationTime()),
          modification_time_(entry.GetModificationTime()),
          access_time_(entry.GetAccessTime()),
          error_(entry.TakeError()) {}

    String GetPath() override { return path_; }
    uint32_t GetAttributes() override { return attributes_ == Common::kUnknown ? 0 : attributes_; }
    uint64_t GetCreationTime() override { return creation_time_; }
    uint64_t GetModificationTime() override { return modification_time_; }
    uint64_t GetAccessTime() override { return access_time_; }
    Error GetError() override { return error_; }

protected:
    void SetError(Error error) { error_ = std::move(error); }

private:
    const String path_;
    const uint32_t attributes_;
    const uint64_t creation_time_;
    const uint64_t modification_time_;
    const uint64_t access_time_;
    Error error_;
};

class FileItem final : public ItemImpl<RegularFile> {
public:
    FileItem(i_dir& directory, i_dir::iterator& entry)
        : ItemImpl(directory.GetDirPath() + entry.GetName(), entry),
          directory_(directory.OpenDir(u".")),
          identifier_(entry.GetIdentifier()) {
        if (!directory_) SetError(directory.TakeError());
    }

    std::unique_ptr<Common::i_file> Open() override {
        if (!directory_) return nullptr;
        auto file = directory_->OpenI(*identifier_, Common::kShared);
        if (!file) SetError(directory_->TakeError());
        return file;
    }

private:
    const std::unique_ptr<i_dir> directory_;
    const std::unique_ptr<Common::file_identifier> identifier_;
};

std::shared_ptr<Item> MakeItem(i_dir& directory, i_dir::iterator& entry) {
    const Common::EntryType type = entry.GetType();
    if (type == Common::EntryType::File) return std::make_shared<FileItem>(directory, entry);
    if (IsListedDirectory(type))
        return std::make_shared<ItemImpl<Directory>>(directory.GetDirPath(), entry);
    return std::make_shared<ItemImpl<Item>>(directory.GetDirPath() + entry.GetName(), entry);
}

class SingleItemIterator final : public Iterator {
public:
    SingleItemIterator(std::shared_ptr<i_dir> directory, std::unique_ptr<i_dir::iterator> entry)
        : directory_(std::move(directory)), entry_(std::move(entry)) {}

    std::shared_ptr<Item> GetCurrent() override {
        return entry_ ? MakeItem(*directory_, *entry_) : nullptr;
    }
    bool IsValid() override { return entry_ != nullptr; }
    void Next() override { entry_.reset(); }

private:
    const std::shared_ptr<i_dir> directory_;
    std::unique_ptr<i_dir::iterator> entry_;
};

class RecursiveItemIterator final : public Iterator {
public:
    explicit RecursiveItemIterator(std::shared_ptr<i_dir> root)
        : root_(std::move(root)), files_(*root_, {.reports_root = true}) {
        Step();
    }

    std::shared_ptr<Item> GetCurrent() override {
        if (!is_valid_) return nullptr;
        i_dir& directory = *files_.GetDir();
        if (i_dir::iterator* entry = files_.GetCurrentIterator())
            return MakeItem(directory, *entry);
        const auto self = directory.GetSelfIterator();
        if (!self) throw Error(Messages::ArchivedDirectoryFailed, directory.GetDirPath());
        return MakeItem(directory, *self);
    }
    bool IsValid() override { return is_valid_; }
    void Next() override {
        if (is_valid_) Step();  // after its end the walk would begin anew
    }

private:
    void Step() {
        is_valid_ = files_.Advance();
        if (!is_valid_) Common::ThrowIfError(files_.TakeError());
    }

    const std::shared_ptr<i_dir> root_;
    Common::FilesIterator files_;
    bool is_valid_ = false;
};

}  // namespace

std::unique_ptr<Iterator> CreateSingleItemIterator(std::shared_ptr<i_dir> directory,
                                                   std::unique_ptr<i_dir::iterator> entry) {
    return std::make_unique<SingleItemIterator>(std::move(directory), std::move(entry));
}

std::unique_ptr<Iterator> CreateRecursiveItemIterator(std::shared_ptr<i_dir> root) {
    if (!root) return CreateSingleItemIterator(nullptr, nullptr);
    return std::make_unique<RecursiveItemIterator>(std::move(root));
}

}  // namespace FileSystem
