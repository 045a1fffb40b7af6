#pragma once

#include "core/file/dir.h"
#include "core/registry/item.h"

namespace Common::Registry {

// A key's file is its name between these two.
struct FileNaming {
    String prefix;
    String suffix;

    // The whole name of a file that does not fit.
    String GetKeyName(const String& file_name) const;
};

// A folder that is a key; the files in it are its subkeys.
struct DirInitializer {
    String path;
    FileNaming naming;
};

// Every file of the folder is listed, by its whole name where it does not fit the naming.
class CommonDirItem final : public Item {
public:
    // A missing folder has no keys. It is created with the first one.
    explicit CommonDirItem(const DirInitializer& initializer);

    std::unique_ptr<ItemIterator> CreateIterator() override;
    std::unique_ptr<ItemIterator> Find(Sort sort, const String& name) override;
    std::unique_ptr<Item> CreateSubitem(Sort sort, const String& name) override;

private:
    class Iterator;
    String GetFileName(const String& name) const;

    const std::unique_ptr<rio_dir> folder_;
    const FileNaming naming_;
};

}  // namespace Common::Registry
