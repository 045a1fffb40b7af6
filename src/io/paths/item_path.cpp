#include "io/paths/item_path.h"

#include <algorithm>

#include "core/common/error.h"
#include "io/paths/escaper.h"
#include "io/paths/messages.h"

namespace VizOdiziv {
namespace {

constexpr char16_t kSeparator = u'/';

const Escaper& GetComponentEscaper() {
    static const auto escaper = CreateStandardEscaper(kSeparator, u'\\');
    return *escaper;
}

}  // namespace

std::shared_ptr<PathBuilder> CreatePathBuilder(Common::String path) {
    return std::make_shared<PathBuilder>(std::move(path));
}

std::shared_ptr<PathBuilder> PathBuilder::AddChild(const Common::String& name) const {
    return CreatePathBuilder(GetChildPath(name));
}

Common::String PathBuilder::GetChildPath(const Common::String& name) const {
    if (name.empty()) throw Common::Error(Messages::EmptyChildName);
    Common::String path;
    path.reserve(path_.size() + 1 + name.size());  // listings make a path for each item
    if (!path_.empty()) path.append(path_) += kSeparator;
    path += GetComponentEscaper().Escape(name);
    return path;
}

Common::String PathBuilder::GetChild() const {
    if (path_.empty()) throw Common::Error(Messages::PathBuilderEmpty);
    Common::String name;
    GetComponentEscaper().FindLastUnescaped(path_, kSeparator, &name);
    return name;
}

std::shared_ptr<PathBuilder> PathBuilder::GetParentPath() const {
    if (path_.empty()) throw Common::Error(Messages::PathBuilderEmpty);
    const size_t separator = GetComponentEscaper().FindLastUnescaped(path_, kSeparator);
    return CreatePathBuilder(separator == Escaper::kNone ? u"" : path_.substr(0, separator));
}

std::vector<PathStep> SplitPath(std::u16string_view path) {
    std::vector<PathStep> steps;
    for (size_t start = 0; start <= path.size(); start = steps.back().End + 1) {
        Common::String name;
        const auto rest = path.substr(start);
        const size_t length = GetComponentEscaper().FindFirstUnescaped(rest, kSeparator, &name);
        steps.push_back({std::move(name), start + std::min(length, rest.size())});
    }
    return steps;
}

}  // namespace VizOdiziv
