#include "unit_file.h"

#include <json/json.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <system_error>

#include "core/common/exception.h"
#include "core/text/to_guid.h"
#include "por/access/path_utils.h"
#include "por/array_utils.h"
#include "por/memory/default_unit_factory.h"
#include "por/traits_and_properties.h"

namespace {

using Por::Construction::Unit;

constexpr uint32_t kWrongFile = 3;

int64_t ParseTime(const std::string& text) {
    std::tm time{};
    const char* const end = strptime(text.c_str(), "%Y-%m-%d %H:%M:%S", &time);
    if (!end || *end) throw std::invalid_argument("No time like 2026-12-31 23:59:59.");
    return timegm(&time);
}

Common::Error ParseError(const std::string& text) {
    if (text.empty()) return {};
    size_t end;
    const uint32_t code = std::stoul(text, &end, 0);
    const size_t message = std::min(text.find_first_not_of(' ', end), text.size());
    return {code, Common::Utf16FromUtf8(text.substr(message))};
}

std::unique_ptr<Unit> MakeValue(const Json::Value& json, const std::string& kind) {
    auto& factory = Por::Util::GetDefaultUnitFactory();
    if (kind == "i32") return factory.CreateInt32(json.asInt());
    if (kind == "i64") return factory.CreateInt64(json.asInt64());
    if (kind == "u64") return factory.CreateUInt64(json.asUInt64());
    if (kind == "time") return factory.CreateInt64(ParseTime(json.asString()));
    if (kind == "guid") return factory.CreateGuid(Common::ToGuid(json.asString()));
    if (kind == "error") return factory.CreateError(ParseError(json.asString()));
    if (!kind.empty()) throw std::invalid_argument("There is no such kind.");

    if (json.isNull()) return factory.CreateNil();
    if (json.isBool()) return factory.CreateBool(json.asBool());
    if (json.isString()) return factory.CreateString(Common::Utf16FromUtf8(json.asString()));
    return factory.CreateUInt32(json.asUInt());
}

std::unique_ptr<Unit> MakeUnit(const Json::Value& json, const std::string& kind = "");

void AddMember(Unit& composite, const std::string& name, const Json::Value& json) {
    const size_t colon = std::min(name.rfind(':'), name.size());
    auto unit = MakeUnit(json, colon < name.size() ? name.substr(colon + 1) : "");

    auto& factory = Por::Util::GetDefaultUnitFactory();
    const std::string path = name.substr(0, colon);
    std::string owner_path = path;
    bool is_trait;
    const Por::Title trait = Por::Util::PopLastToken(owner_path, &is_trait);
    if (!is_trait) {
        const std::shared_ptr<Unit> root(std::shared_ptr<void>(), &composite);  // owns nothing
        Por::Util::PutUnitInLocation(root, std::move(unit), "." + path, factory);
        return;
    }
    Unit* const owner = Por::Util::FindUnitByPath(owner_path, &composite);
    if (!owner) throw std::invalid_argument("There is nothing that could have this trait.");
    Por::Util::AddTrait(*owner, trait, std::move(unit), factory);
}

std::unique_ptr<Unit> MakeUnit(const Json::Value& json, const std::string& kind) {
    auto& factory = Por::Util::GetDefaultUnitFactory();
    if (json.isArray()) {
        auto array = factory.CreateArray();
        for (const Json::Value& element : json)
            Por::AddArrayElement(*array, MakeUnit(element, kind));
        return array;
    }
    if (!json.isObject()) return MakeValue(json, kind);

    // Sorted, a unit comes before what its path begins.
    auto composite = factory.CreateComposite();
    for (const std::string& name : json.getMemberNames()) {
        try {
            AddMember(*composite, name, json[name]);
        } catch (...) {
            throw Common::ConvertAnyExceptionToError(Common::Error(kWrongFile, name.c_str()));
        }
    }
    return composite;
}

}  // namespace

std::unique_ptr<Unit> ReadUnitFile(const std::string& path) {
    try {
        std::ifstream file(path);
        if (!file) throw std::system_error(errno, std::generic_category());
        Json::Value json;
        file >> json;
        return MakeUnit(json);
    } catch (...) {
        const std::string name = std::filesystem::weakly_canonical(path);
        throw Common::ConvertAnyExceptionToError(Common::Error(kWrongFile, name.c_str()));
    }
}
