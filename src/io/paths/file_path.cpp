#include "io/paths/file_path.h"

#include <algorithm>
#include <ranges>

#include "core/common/explain.h"
#include "core/file/messages.h"
#include "io/paths/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::Explain;
using Common::Here;
using Common::String;

constexpr char16_t kSeparator = u'/';

struct FilePathInformation {
    String root;
    String relative_path;
};

FilePathInformation GetFilePathInformation(const String& path) {
    const size_t start = std::min(path.find_first_not_of(kSeparator), path.size());
    if (start == path.size() && start != 1) throw Error(Messages::PathNotIdentified);
    return {start ? u"/" : u"", path.substr(start)};
}

void CheckNoneEmpty(const std::vector<String>& components) {
    if (std::ranges::any_of(components, &String::empty)) throw Error(Messages::PathComponentEmpty);
}

FilePathParts Split(const String& path) {
    const auto [root, relative_path] = GetFilePathInformation(path);
    FilePathParts parts = {root, {}};
    for (const auto component : relative_path | std::views::split(kSeparator))
        if (!component.empty()) parts.components.emplace_back(component.begin(), component.end());
    return parts;
}

String Build(const FilePathParts& parts) {
    String path = parts.root;
    if (!path.empty() && !GetFilePathInformation(path).relative_path.empty())
        throw Error(Messages::InvalidPathRoot, path);
    CheckNoneEmpty(parts.components);
    for (const String& component : parts.components) {
        if (component.find(kSeparator) != String::npos)
            throw Error(Messages::PathComponentForbidden, component, String(1, kSeparator));
        if (&component != &parts.components.front()) path += kSeparator;
        path += component;
    }
    GetFilePathInformation(path);  // no root and no components are no path
    return path;
}

// Empty when there is none.
String GetParentPath(const String& path) {
    FilePathParts parts = Split(path);
    if (parts.components.empty()) return {};
    parts.components.pop_back();
    if (parts.components.empty()) return parts.root;
    return Build(parts) + kSeparator;
}

String Existing(String part) {
    if (part.empty()) throw Error(Messages::PathComponentEmpty);
    return part;
}

}  // namespace

FilePathParts SplitFilePath(const String& path, Here here) {
    const auto split = [&] { return Split(path); };
    return Explain({Messages::CannotSplitFilePath, here}, split, path);
}

String BuildFilePath(const FilePathParts& parts, Here here) {
    return Explain({Messages::CannotBuildFilePath, here}, [&] { return Build(parts); });
}

String ExtractFileName(const String& path, Here here) {
    const auto extract = [&] {
        const FilePathParts parts = Split(path);
        return Existing(path.ends_with(kSeparator) ? String() : parts.components.back());
    };
    return Explain({Messages::CannotExtractFileName, here}, extract, path);
}

String ExtractFilePath(const String& path, Here here) {
    const auto extract = [&] { return Existing(GetParentPath(path)); };
    return Explain({Messages::CannotExtractFilePath, here}, extract, path);
}

String ExtractFileExtension(const String& path, Here here) {
    const auto extract = [&] {
        const String name = ExtractFileName(path);
        const size_t dot = name.rfind(u'.');
        return dot == String::npos ? String() : name.substr(dot + 1);
    };
    return Explain({Messages::CannotExtractFileExtension, here}, extract, path);
}

String ExtractBaseFileName(const String& path, Here here) {
    const auto extract = [&] {
        const String name = ExtractFileName(path);
        return name.substr(0, name.rfind(u'.'));
    };
    return Explain({Messages::CannotExtractBaseFileName, here}, extract, path);
}

String ReplaceFileExtension(const String& path, const String& extension, Here here) {
    const auto replace = [&] {
        String name = ExtractBaseFileName(path);
        if (!extension.empty()) name += u'.' + extension;
        const String parent = GetParentPath(path);
        return parent.empty() ? name : ConcatFilePath(parent, name);
    };
    return Explain({Messages::CannotReplaceFileExtension, here}, replace, path, extension);
}

String ConcatFilePath(const String& path, const String& name, Here here) {
    const auto concat = [&] {
        FilePathParts parts = SplitFilePath(path);
        if (!GetFilePathInformation(name).root.empty())
            throw Error(Messages::PathNotRelative, name);
        for (String& component : Split(name).components)
            parts.components.push_back(std::move(component));
        return BuildFilePath(parts);
    };
    return Explain({Messages::CannotConcatFilePath, here}, concat, path, name);
}

String ExtractRootPath(const String& path, Here here) {
    const auto extract = [&] { return Existing(GetFilePathInformation(path).root); };
    return Explain({Messages::CannotExtractRootPath, here}, extract, path);
}

String ExtractRelativePath(const String& path, Here here) {
    const auto extract = [&] { return GetFilePathInformation(path).relative_path; };
    return Explain({Messages::CannotExtractRelativePath, here}, extract, path);
}

bool IsRelativePath(const String& path, Here here) {
    const auto is_relative = [&] { return GetFilePathInformation(path).root.empty(); };
    return Explain({Messages::CannotTellRelativePath, here}, is_relative, path);
}

}  // namespace VizOdiziv
