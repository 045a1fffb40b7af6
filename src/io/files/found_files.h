#pragma once

#include <memory>

#include "core/file/dir.h"

// Files and directories found in a backup. An item stays usable after the walk went on.
namespace FileSystem {

class Item {
public:
    virtual ~Item() = default;
    virtual Common::String GetPath() = 0;
    virtual uint32_t GetAttributes() = 0;    // as DOS has them; 0 when they are not known
    virtual uint64_t GetCreationTime() = 0;  // times are those of Common::i_dir::iterator
    virtual uint64_t GetModificationTime() = 0;
    virtual uint64_t GetAccessTime() = 0;
    virtual Common::Error GetError() = 0;  // of reading the item
};

class RegularFile : public Item {
public:
    virtual std::unique_ptr<Common::i_file> Open() = 0;  // null: GetError tells why
};

class Directory : public Item {};

// While it is valid it stands on an item.
class Iterator {
public:
    virtual ~Iterator() = default;
    virtual std::shared_ptr<Item> GetCurrent() = 0;  // a new one each time; null when not valid
    virtual bool IsValid() = 0;
    virtual void Next() = 0;
};

// One entry of a directory, or the directory itself.
std::unique_ptr<Iterator> CreateSingleItemIterator(std::shared_ptr<Common::i_dir> directory,
                                                   std::unique_ptr<Common::i_dir::iterator> entry);

// A directory, then all that is in it, each directory before what it holds. GetCurrent throws
// ArchivedDirectoryFailed for a directory that tells nothing of itself; the last Next throws when
// the walk could not list all directories. Without a directory there is nothing.
std::unique_ptr<Iterator> CreateRecursiveItemIterator(std::shared_ptr<Common::i_dir> root);

}  // namespace FileSystem
