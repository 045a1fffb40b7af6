#include "core/registry/dir_item.h"

#include "core/common/exception.h"
#include "core/file/directory_tree.h"
#include "core/file/file_name_encoding.h"
#include "core/file/posix_dir.h"
#include "core/registry/key_file.h"

namespace Common::Registry {

String FileNaming::GetKeyName(const String& file_name) const {
    const size_t length = prefix.size() + suffix.size();
    const bool fits =
        file_name.size() >= length && file_name.starts_with(prefix) && file_name.ends_with(suffix);
    return fits ? file_name.substr(prefix.size(), file_name.size() - length) : file_name;
}

CommonDirItem::CommonDirItem(const DirInitializer& initializer)
    : folder_(OpenCurrentDirectory()->OpenDir(u'/' + initializer.path)),
      naming_(initializer.naming) {
    if (!folder_) throw Error(Messages::CannotCreateRegistryFolder);
}

class CommonDirItem::Iterator final : public ItemIterator {
public:
    Iterator(const CommonDirItem& item, std::unique_ptr<i_dir::iterator> entry)
        : item_(item), entry_(std::move(entry)) {}

    void Next() override { entry_->Next(); }
    bool IsValid() override { return entry_ && entry_->IsOk(); }

    String GetName() override { return item_.naming_.GetKeyName(entry_->GetName()); }

    std::unique_ptr<Item> GetItem() override {
        return std::make_unique<FileItem>(item_.folder_->OpenDir(u"."), item_.naming_,
                                          entry_->GetName());
    }

    void Delete() override {
        FileAccessor file(item_.folder_->OpenDir(u"."), item_.naming_, entry_->GetName());
        RunForKey(GetName(), [&] { file.Remove(); });
    }

private:
    const CommonDirItem& item_;
    const std::unique_ptr<i_dir::iterator> entry_;
};

std::unique_ptr<ItemIterator> CommonDirItem::CreateIterator() {
    auto entries = folder_->GetIterator();
    const Error error = folder_->TakeError();
    if (error.GetCode() != Messages::FileNotFound.code) ThrowIfError(error);
    return std::make_unique<Iterator>(*this, std::move(entries));
}

// Empty for a name that no file of this folder can have.
String CommonDirItem::GetFileName(const String& name) const {
    String file_name = naming_.prefix + name + naming_.suffix;
    if (name.find(u'/') != name.npos || ToFileSystemName(file_name).empty()) return {};
    return file_name;
}

// A file that is being replaced can be missing in a listing, but not under its name.
std::unique_ptr<ItemIterator> CommonDirItem::Find(Sort sort, const String& name) {
    const String file_name = GetFileName(name);
    if (sort != Sort::KEY || file_name.empty()) return nullptr;
    auto entry = std::make_unique<Iterator>(*this, folder_->GetIterator(file_name));
    return entry->IsValid() ? std::move(entry) : Item::Find(sort, name);
}

std::unique_ptr<Item> CommonDirItem::CreateSubitem(Sort sort, const String& name) {
    String file_name = GetFileName(name);
    if (sort != Sort::KEY || file_name.empty())
        throw Error(Messages::RegistryNotSupported).With("Key", name);
    ThrowIfError(MakeDirectoryTree(*folder_));
    auto key = std::make_unique<FileItem>(folder_->OpenDir(u"."), naming_, std::move(file_name));
    key->Create();
    return key;
}

}  // namespace Common::Registry
