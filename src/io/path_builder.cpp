#include "io/path_builder.h"

#include "core/common/error.h"
#include "io/escaper.h"
#include "io/messages.h"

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
    if (name.empty()) throw Common::Error(Messages::EmptyChildName);
    const auto component = GetComponentEscaper().Escape(name);
    return CreatePathBuilder(path_.empty() ? component : path_ + kSeparator + component);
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

}  // namespace VizOdiziv
