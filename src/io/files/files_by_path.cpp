#include "io/files/files_by_path.h"

#include <algorithm>
#include <set>

#include "core/common/exception.h"
#include "core/file/file_checks.h"
#include "io/files/messages.h"

namespace FileSystem {

using Common::i_dir;
using Common::String;

namespace {

constexpr char16_t kSeparators[] = u"/\\";

// A path as its names; the separator is the first that it has.
using Names = std::vector<String>;
Names SplitPath(const String& path) {
    const size_t first = path.find_first_of(kSeparators);
    const char16_t separator = first == String::npos ? u'/' : path[first];
    Names names;
    for (size_t start = 0; start < path.size();) {
        const size_t end = std::min(path.find(separator, start), path.size());
        if (end > start) names.push_back(path.substr(start, end - start));
        start = end + 1;
    }
    return names;
}

// Null when there is none. What lies beneath the error is no matter: the backup's own files may end
// too early, or be missing.
std::unique_ptr<i_dir::iterator> FindEntry(i_dir& directory, const String& name) {
    auto entry = directory.GetIterator(name);
    const Common::Error error = entry ? entry->TakeError() : directory.TakeError();
    const uint32_t code = error.GetCode();
    if (code == Messages::FileNotFound.code || code == Messages::EndOfFile.code) return nullptr;
    Common::ThrowIfError(error);
    return entry;
}

class ArchivedItemsIterator final : public Iterator {
public:
    ArchivedItemsIterator(const std::vector<ArchivedItemRequest>& requests,
                          std::shared_ptr<i_dir> directory)
        : directory_(std::move(directory)) {
        if (!directory_) return;
        std::set<Names> trees;
        for (const auto& request : requests) {
            requests_.emplace_back(SplitPath(request.Path), request.Recursive);
            if (request.Recursive) trees.insert(requests_.back().first);
        }
        std::erase_if(requests_, [&](const auto& request) {
            Names names = request.first;
            while (!names.empty()) {
                names.pop_back();
                if (trees.contains(names)) return true;
            }
            return false;
        });
        std::ranges::sort(requests_);
        OpenNext();
    }

    std::shared_ptr<Item> GetCurrent() override {
        return IsValid() ? current_->GetCurrent() : nullptr;
    }
    bool IsValid() override { return current_ && current_->IsValid(); }
    void Next() override {
        if (!IsValid()) return;
        current_->Next();
        OpenNext();
    }

private:
    // Goes on to the next request of which there is something.
    void OpenNext() {
        while (!IsValid() && !requests_.empty()) {
            current_ = Open(requests_.back().first, requests_.back().second);
            requests_.pop_back();
        }
    }

    std::unique_ptr<Iterator> Open(const Names& names, bool is_recursive) const {
        std::shared_ptr<i_dir> directory = directory_;
        for (size_t i = 0; i < names.size(); ++i) {
            if (names[i] == u"." || names[i] == u"..") return nullptr;
            auto entry = FindEntry(*directory, names[i]);
            if (!entry) return nullptr;
            if (!IsDirectory(entry->GetType())) {
                if (i + 1 < names.size()) return nullptr;
                return CreateSingleItemIterator(std::move(directory), std::move(entry));
            }
            directory = Common::EnsureOpenedFileObject(directory->OpenDir(*entry), *directory);
        }
        if (is_recursive) return CreateRecursiveItemIterator(std::move(directory));
        auto self = directory->GetSelfIterator();
        if (!self) throw Common::Error(Messages::ArchivedDirectoryFailed, directory->GetDirPath());
        return CreateSingleItemIterator(std::move(directory), std::move(self));
    }

    const std::shared_ptr<i_dir> directory_;
    std::vector<std::pair<Names, bool>> requests_;  // those to come, the next one last
    std::unique_ptr<Iterator> current_;
};

}  // namespace

std::unique_ptr<Iterator> CreateArchivedItemsIterator(
    const std::vector<ArchivedItemRequest>& requests, std::shared_ptr<i_dir> directory) {
    return std::make_unique<ArchivedItemsIterator>(requests, std::move(directory));
}

}  // namespace FileSystem
