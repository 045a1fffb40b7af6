#include "por/access/path_utils.h"

#include <algorithm>
#include <concepts>
#include <string_view>

#include "core/text/number_text.h"
#include "por/array_utils.h"
#include "por/for_each.h"
#include "por/module_error.h"
#include "por/traits_and_properties.h"

namespace Por::Util {
namespace {

Title UnescapePathToken(std::string_view token) {
    std::string name(token);
    for (size_t i = token.find('&'); i < name.size(); i = name.find('&', i + 1)) {
        if (name.compare(i, 3, "&d;") == 0) name.replace(i, 3, ".");
        if (name.compare(i, 3, "&r;") == 0) name.replace(i, 3, "^");
    }
    return name;
}

// Looking up, cutting off the last token and placing (PutUnitInLocation) cut a path in three ways,
// which differ in what they make of '^' and of doubled separators.

// The end of the token that begins at a position. A separator in first place and two equal ones in
// a row belong to the token.
size_t FindTokenEnd(std::string_view path, size_t begin) {
    for (size_t i = begin + 1; i < path.size(); ++i) {
        if (!IsPathSeparator(path[i])) continue;
        if (path.substr(i + 1, 1) != path.substr(i, 1)) return i;
        ++i;
    }
    return path.size();
}

// The same from the end towards the start.
size_t FindLastSeparator(std::string_view path) {
    for (size_t i = path.size() - 1; i-- > 0;) {
        if (!IsPathSeparator(path[i])) continue;
        if (i == 0 || path[i - 1] != path[i]) return i;
        --i;
    }
    return path.npos;
}

// The property of that name, or the element whose index the name is.
template <class Unit>
Unit* FindPart(Unit& unit, const Title& name) {
    return VisitUnit<Unit>(unit, [&](auto& value) -> Unit* {
        using Value = std::remove_cvref_t<decltype(value)>;
        Unit* found = nullptr;
        if constexpr (std::derived_from<Value, View::CompositeValue>) {
            ForEach(value, name, [&](auto& property) { found = &property.Unit(); });
        } else if constexpr (std::derived_from<Value, View::ArrayValue>) {
            uint64_t index = 0;
            if (Common::ParseNumberText(index, Common::Utf16FromUtf8(name.GetText()), 10))
                found = GetArrayElement(unit, index);
        }
        return found;
    });
}

template <class Unit>
Unit* Find(std::string_view path, Unit* unit) {
    for (size_t position = 0; unit && position < path.size();) {
        char separator = '.';
        if (IsPathSeparator(path[position])) separator = path[position++];
        if (position == path.size()) break;

        const size_t end = FindTokenEnd(path, position);
        const Title name = UnescapePathToken(path.substr(position, end - position));
        position = end;
        if constexpr (std::is_const_v<Unit>) {
            if (separator == '^') {
                unit = &GetUniqueTraitByName(*unit, name);
                continue;
            }
        }
        unit = FindPart(*unit, name);
    }
    return unit;
}

Construction::Unit& FindOrCreateBranch(Construction::Unit& unit, const Title& name,
                                       Construction::UnitFactory& factory) {
    if (Construction::Property* property = FindProperty(unit, name)) return property->Unit();
    auto branch = factory.CreateComposite();
    Construction::Unit& created = *branch;
    AddProperty(unit, name, std::move(branch), factory);
    return created;
}

}  // namespace

void AppendToPath(std::string& path, std::string_view name) {
    path += '.';
    if (std::none_of(name.begin(), name.end(), IsPathSeparator)) {
        path += name;
        return;
    }
    for (char symbol : name) {
        if (IsPathSeparator(symbol))
            path += symbol == '.' ? "&d;" : "&r;";
        else
            path += symbol;
    }
}

const View::Unit* FindUnitByPath(const std::string& path, const View::Unit* root) {
    return Find(path, root);
}

Construction::Unit* FindUnitByPath(const std::string& path, Construction::Unit* root) {
    return Find(path, root);
}

Title PopLastToken(std::string& path, bool* is_trait) {
    if (is_trait) *is_trait = false;
    if (path.empty() || (path.size() == 1 && IsPathSeparator(path[0]))) return {};
    const size_t separator = FindLastSeparator(path);
    if (separator == path.npos) return UnescapePathToken(std::exchange(path, {}));
    if (is_trait) *is_trait = path[separator] == '^';
    const Title name = UnescapePathToken(std::string_view(path).substr(separator + 1));
    path.resize(separator);
    return name;
}

std::shared_ptr<Construction::Unit> PutUnitInLocation(std::shared_ptr<Construction::Unit> root,
                                                      std::unique_ptr<Construction::Unit> unit,
                                                      const std::string& path,
                                                      Construction::UnitFactory& factory) {
    if (path.empty()) return unit;
    if (path[0] != '.') throw ModuleError(Messages::PathBeginsWrong, path);
    if (path.size() == 1) throw ModuleError(Messages::PathTokenEmpty, path);
    if (path.back() == '.') throw ModuleError(Messages::PathEndsWrong, path);
    const std::string_view names = path;
    const size_t last = names.rfind('.') + 1;
    auto property = factory.CreateProperty(UnescapePathToken(names.substr(last)), std::move(unit));

    if (!root) root = factory.CreateComposite();
    Construction::Unit* parent = root.get();
    size_t begin = 1;
    while (begin < last && IsComposite(*parent)) {
        const size_t end = names.find('.', begin);
        const Title name = UnescapePathToken(names.substr(begin, end - begin));
        if (!name.IsEmpty()) parent = &FindOrCreateBranch(*parent, name, factory);
        begin = end + 1;
    }
    if (!IsComposite(*parent)) {
        // An element of an array can be found by path but not placed. That fails below, like a
        // property of a root that is no composite.
        const bool is_element = FindUnitByPath(path, root.get()) && begin == last;
        if (!is_element && parent != root.get()) throw Common::Error(Messages::InternalPorError);
    }
    GetCompositeValue(*parent).Set(std::move(property));
    return root;
}

void RemoveUnitAtPath(Construction::Unit& root, const std::string& path) {
    if (!FindUnitByPath(path, &root)) return;
    std::string parent_path = path;
    const Title name = PopLastToken(parent_path);
    if (name.IsEmpty()) return;
    Construction::Unit* parent = FindUnitByPath(parent_path, &root);
    if (!parent) throw ModuleError(Messages::BranchNotFound, parent_path);
    DeleteProperty(*parent, name);
}

}  // namespace Por::Util
