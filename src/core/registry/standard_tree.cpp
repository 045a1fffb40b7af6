#include "core/registry/standard_tree.h"

#include <unistd.h>

#include <cstdlib>

#include "core/file/file_name_encoding.h"
#include "core/file/messages.h"
#include "core/process/system_account.h"

namespace Common::Registry {
namespace {

constexpr char16_t kBaseFolder[] = u"/etc/Quorvan";

String GetUserFolder() {
    UserInfo user;
    if (!GetUserInfo(getuid(), user)) {
        const char* const home = std::getenv("HOME");
        user.home = home ? home : "";
    }
    if (user.home.empty()) return kBaseFolder;
    return FromFileSystemName(user.home) + u"/." + Format(Messages::ProductFolder);
}

}  // namespace

StandardTree BuildStandardTree() { return BuildStandardTree(kBaseFolder, GetUserFolder()); }

StandardTree BuildStandardTree(const String& base_folder, const String& user_folder) {
    const String product = Format(Messages::ProductFolder);
    const auto folder = [&](const String& name, const String& path, const String& prefix = u"") {
        return StandardTree{name, {}, DirInitializer{path, {prefix, u".config"}}};
    };
    const StandardTree policies{u"Policies", {folder(product, base_folder + u"/Policies")}};
    const StandardTree software{u"Software", {folder(product, base_folder), policies}};
    return {u"root",
            {StandardTree{u"HKEY_LOCAL_MACHINE", {software}},
             folder(u"HKEY_CLASSES_ROOT", base_folder + u"/ClassesRoot"),
             folder(u"HKEY_USERS", base_folder + u"/Users"),
             folder(u"HKEY_CURRENT_USER", user_folder, u".hkcu_")}};
}

class MemItem::Iterator final : public ItemIterator {
public:
    explicit Iterator(std::shared_ptr<const StandardTree> tree) : tree_(std::move(tree)) {}

    void Next() override { ++index_; }
    bool IsValid() override { return index_ < tree_->children.size(); }
    String GetName() override { return GetTree().name; }
    std::unique_ptr<Item> GetItem() override {
        if (GetTree().folder) return std::make_unique<CommonDirItem>(*GetTree().folder);
        return std::make_unique<MemItem>(std::shared_ptr<const StandardTree>(tree_, &GetTree()));
    }
    void Delete() override { throw Error(Messages::RegistryNotSupported); }

private:
    const StandardTree& GetTree() { return tree_->children[index_]; }

    const std::shared_ptr<const StandardTree> tree_;
    size_t index_ = 0;
};

std::unique_ptr<ItemIterator> MemItem::CreateIterator() {
    return std::make_unique<Iterator>(tree_);
}

}  // namespace Common::Registry
