#pragma once

#include <functional>

#include "core/registry/dir_item.h"
#include "core/registry/tag_item.h"

namespace Common::Registry {

// A key file, which any number of threads and processes load, save and remove at the same time. A
// save locks the first byte of the file, writes a new one beside it and lets that take its name.
// Whoever waited for the lock then holds a file that has lost its name, and starts again. So a file
// is never seen half-written, and loading takes no lock, with which it could hold up saves. What
// stands in it: tag_item.h. In which folder it lies: standard_tree.cpp.
//
// A file without bytes is a key that is being created, or whose creation was cut off: an empty one.
// But editors empty a file, too, before they write it: so whoever loads one that was emptied just
// now waits a second or two for its text.
//
// Failures are thrown; then the file is as it was, unless just its new name isn't on the disk yet.
class FileAccessor {
public:
    FileAccessor(std::unique_ptr<rio_dir> folder, FileNaming naming, String file_name);

    String GetKeyName() const { return naming_.GetKeyName(file_name_); }

    // Null for an empty file and for none.
    std::unique_ptr<xml_tag> Load();

    // Replaces the document, null for none, by what `update` makes of it; null leaves all as it is.
    // A file that is no key file stays what it is, too.
    using Update = std::function<std::unique_ptr<xml_tag>(const xml_tag* document)>;
    void Save(const Update& update);

    void Remove();  // it may be gone already

private:
    enum class Access { Read, Write };
    std::unique_ptr<ri_file> Open(Access access);
    std::unique_ptr<ri_file> OpenOrCreate();
    String FindAnySpelling() const;
    void Replace(const xml_tag& document, int old_descriptor);
    std::string GetPath() const;

    const std::unique_ptr<rio_dir> folder_;
    const FileNaming naming_;
    String file_name_;
};

// Gives what the operation on a key's file gives. An error names the key.
template <class Operation>
auto RunForKey(const String& name, Operation operation) {
    try {
        return operation();
    } catch (Error& error) {
        error.With("Key", name);
        throw;
    }
}

// A key file as a key. It is loaded at the start; changes are saved by Save, or at the end, where a
// failure can only be traced.
class FileItem final : public Item {
public:
    FileItem(std::unique_ptr<rio_dir> folder, FileNaming naming, String file_name);
    ~FileItem() override;

    void Create();  // writes the file if there is none

    std::unique_ptr<ItemIterator> CreateIterator() override { return GetRoot().CreateIterator(); }
    std::unique_ptr<Item> CreateSubitem(Sort sort, const String& name) override {
        return GetRoot().CreateSubitem(sort, name);
    }
    void Save() override;
    void OnDelete() override { document_.original.reset(); }

private:
    TagItem GetRoot() { return {*document_.current, document_}; }

    FileAccessor file_;
    KeyDocument document_;
};

}  // namespace Common::Registry
