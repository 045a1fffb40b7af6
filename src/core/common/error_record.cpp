#include "core/common/error_record.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <new>
#include <span>
#include <string_view>

#include "core/common/message_catalogue.h"

namespace Common {
namespace {

// The identity of this module, the parameter "$module" of every record it builds.
constexpr char kModuleName[] = "hostdeck_agent_lxa64_28500";

constexpr size_t kMessageOffset = sizeof(ErrorRecord);
constexpr size_t kParametersOffset = kMessageOffset + sizeof(uint64_t);

std::atomic_ref<uint64_t> Count(ErrorRecord* record) {
    return std::atomic_ref(record->reference_count);
}

uint64_t& Field(ErrorRecord* record, size_t offset) {
    return *reinterpret_cast<uint64_t*>(reinterpret_cast<char*>(record) + offset);
}

uint64_t Field(const ErrorRecord* record, size_t offset) {
    return Field(const_cast<ErrorRecord*>(record), offset);
}

template <class Character>
const Character* GetText(const ErrorRecord* record, size_t offset) {
    const uint64_t reference = Field(record, offset);
    if (reference == 0) return nullptr;
    const auto* inside = reinterpret_cast<const char*>(record) + reference;
    return reference < record->size ? reinterpret_cast<const Character*>(inside)
                                    : reinterpret_cast<const Character*>(reference);
}

// A text on its way into a record: nothing, a catalogue text that is only pointed to, or a copy.
struct StoredText {
    StoredText() = default;
    explicit StoredText(const char* text) : start(text), size(text ? std::strlen(text) + 1 : 0) {}
    explicit StoredText(const char16_t* text)
        : start(text), size(text ? 2 * std::char_traits<char16_t>::length(text) + 2 : 0) {
        if (IsCatalogueText(text)) size = 0;
    }

    // Even, so that a UTF-16 text behind an 8-bit one is aligned.
    size_t GetRoom() const { return size + size % 2; }

    const void* start = nullptr;
    size_t size = 0;
};

ErrorRecord* Allocate(size_t size) {
    return reinterpret_cast<ErrorRecord*>(new (std::nothrow) char[size]);
}

void DestroyRecord(ErrorRecord* record) { delete[] reinterpret_cast<char*>(record); }

ErrorRecord* CloneBytes(const ErrorRecord* record, size_t size) {
    ErrorRecord* clone = Allocate(size);
    if (!clone) return nullptr;
    constexpr size_t kStart = offsetof(ErrorRecord, code);  // other threads may change the count
    std::memcpy(reinterpret_cast<char*>(clone) + kStart,
                reinterpret_cast<const char*>(record) + kStart, size - kStart);
    clone->reference_count = 1;
    clone->reason = nullptr;
    return clone;
}

ErrorRecord* CloneRecord(const ErrorRecord* record) { return CloneBytes(record, record->size); }

// For the kinds without texts, whose size field may hold something else than the size of the block:
// the errno, and 64 in the out-of-memory record.
ErrorRecord* CloneHeader(const ErrorRecord* record) {
    return CloneBytes(record, sizeof(ErrorRecord));
}

void NoMessage(const ErrorRecord*, String& text) { text.clear(); }
void PosixMessage(const ErrorRecord* record, String& text) {
    char buffer[256];
    text = Utf16FromUtf8(strerror_r(static_cast<int>(record->size), buffer, sizeof buffer));
}
void NarrowMessage(const ErrorRecord* record, String& text) {
    text = AsciiToWide(GetText<char>(record, kMessageOffset));
}
void WideMessage(const ErrorRecord* record, String& text) {
    text = ToUtf16String(GetText<char16_t>(record, kMessageOffset));
}

uint64_t NoNumber(const ErrorRecord*, const char*) { return 0; }
uint64_t PosixNumber(const ErrorRecord* record, const char* name) {
    return std::strcmp(name, "code") == 0 ? record->size : 0;
}
const char* ModuleName(const ErrorRecord*, const char* name) {
    return std::strcmp(name, "$module") == 0 ? kModuleName : nullptr;
}
const char16_t* NoWideText(const ErrorRecord*, const char*) { return nullptr; }
const char* ModuleOnly(const ErrorRecord*) { return "$module"; }
const char* CodeAndModule(const ErrorRecord*) { return "code,$module"; }

constexpr ErrorRecordOps kPosixOps = {DestroyRecord, CloneHeader, PosixMessage, PosixNumber,
                                      ModuleName,    NoWideText,  CodeAndModule};
constexpr ErrorRecordOps kPlainOps = {DestroyRecord, CloneHeader, NoMessage, NoNumber,
                                      ModuleName,    NoWideText,  ModuleOnly};
constexpr ErrorRecordOps kNarrowOps = {DestroyRecord, CloneRecord, NarrowMessage, NoNumber,
                                       ModuleName,    NoWideText,  ModuleOnly};
constexpr ErrorRecordOps kWideOps = {DestroyRecord, CloneRecord, WideMessage, NoNumber,
                                     ModuleName,    NoWideText,  ModuleOnly};

ErrorRecord g_out_of_memory = {1, kOutOfMemoryCode, nullptr, &kPlainOps, {}, 64};

// A record whose texts follow its header, the message first; none for a kind without texts. The
// names of its parameters, if any, are the last text.
ErrorRecord* Build(uint32_t code, const SourceLocation& location, const ErrorRecordOps& operations,
                   std::span<const StoredText> texts, std::string_view names = {}) {
    if (code == 0) return nullptr;
    size_t size = sizeof(ErrorRecord) + texts.size() * sizeof(uint64_t);
    size_t position = size;
    for (const StoredText& text : texts) size += text.GetRoom();
    size += names.size();

    ErrorRecord* record = size <= std::numeric_limits<uint32_t>::max() ? Allocate(size) : nullptr;
    if (!record) return GetOutOfMemoryErrorRecord();
    *record = {0, code, nullptr, &operations, location, static_cast<uint32_t>(size)};
    size_t field = kMessageOffset;
    for (const StoredText& text : texts) {
        // A text without a size is stored as its address: null, in the catalogue, or a number.
        Field(record, field) = text.size ? position : reinterpret_cast<uint64_t>(text.start);
        if (text.size)
            std::memcpy(reinterpret_cast<char*>(record) + position, text.start, text.size);
        position += text.GetRoom();
        field += sizeof(uint64_t);
    }
    if (!names.empty()) {
        record->names = static_cast<uint32_t>(position);
        std::memcpy(reinterpret_cast<char*>(record) + position, names.data(), names.size());
    }
    return record;
}

// ---- Records with parameters: a UTF-16 text record with one more field for each ----
//
// The types stand behind the names: "path,size,$module", "AN". They are 'A' for an 8-bit text, 'W'
// for a UTF-16 text and 'N' for a number. "$module" without a type is this module's name.

// Cuts the first name off a list.
std::string_view TakeName(std::string_view& names) {
    const std::string_view name = names.substr(0, names.find(','));
    names.remove_prefix(std::min(name.size() + 1, names.size()));
    return name;
}

const char* GetNames(const ErrorRecord* record) {
    return reinterpret_cast<const char*>(record) + record->names;
}

// Hands the name and the value of each parameter to `visit`, until it gives true.
template <class Visit>
void VisitParameters(const ErrorRecord* record, const Visit& visit) {
    std::string_view names = GetNames(record);
    size_t field = kParametersOffset;
    for (const char* type = names.data() + names.size() + 1; *type; ++type) {
        ErrorParameter::Value value = Field(record, field);
        if (*type == 'A') value = GetText<char>(record, field);
        if (*type == 'W') value = GetText<char16_t>(record, field);
        if (visit(TakeName(names), value)) return;
        field += sizeof(uint64_t);
    }
    if (!names.empty()) visit(names, kModuleName);
}

// The first parameter of that name decides: nothing when it is of another type.
template <class Value>
Value FindParameter(const ErrorRecord* record, const char* name) {
    Value found = {};
    VisitParameters(record, [&](std::string_view each, const ErrorParameter::Value& value) {
        if (each != name) return false;
        if (const Value* wanted = std::get_if<Value>(&value)) found = *wanted;
        return true;
    });
    return found;
}

constexpr ErrorRecordOps kParameterOps = {
    DestroyRecord,
    CloneRecord,
    WideMessage,
    FindParameter<uint64_t>,
    FindParameter<const char*>,
    FindParameter<const char16_t*>,
    GetNames,
};

struct StoreParameter {
    std::string& types;
    std::vector<StoredText>& texts;

    void operator()(uint64_t number) {
        types += 'N';
        texts.emplace_back().start = reinterpret_cast<const void*>(number);
    }
    void operator()(const char* text) {
        if (text == kModuleName) return;  // the last, which needs no field
        types += 'A';
        texts.emplace_back(text);
    }
    void operator()(const char16_t* text) {
        types += 'W';
        texts.emplace_back(text);
    }
};

}  // namespace

ErrorRecord* GetOutOfMemoryErrorRecord() { return &g_out_of_memory; }

ErrorRecord* MakePosixErrorRecord(int error_number, const SourceLocation& location) {
    ErrorRecord* record = Build(kPosixErrorCode, location, kPosixOps, {});
    if (record != &g_out_of_memory) record->size = static_cast<uint32_t>(error_number);
    return record;
}

ErrorRecord* MakeErrorRecord(uint32_t code, const SourceLocation& location) {
    return Build(code, location, kPlainOps, {});
}

ErrorRecord* MakeNarrowTextErrorRecord(uint32_t code, const char* text,
                                       const SourceLocation& location) {
    const StoredText message(text);
    return Build(code, location, kNarrowOps, {&message, 1});
}

ErrorRecord* MakeWideTextErrorRecord(uint32_t code, const char16_t* text,
                                     const SourceLocation& location) {
    const StoredText message(text);
    return Build(code, location, kWideOps, {&message, 1});
}

ErrorRecord* MakeParameterErrorRecord(uint32_t code, const char16_t* text,
                                      const std::vector<ErrorParameter>& parameters,
                                      const SourceLocation& location) {
    std::string names, types;
    std::vector<StoredText> texts{StoredText(text)};
    for (const ErrorParameter& each : parameters) {
        names.append(names.empty() ? "" : ",").append(each.name);
        std::visit(StoreParameter{types, texts}, each.value);
    }
    return Build(code, location, kParameterOps, texts, names + '\0' + types + '\0');
}

ErrorRecord* MakeErrorRecordWith(const ErrorRecord* record, const ErrorParameter& parameter) {
    std::vector<ErrorParameter> parameters = GetParameters(record);
    std::erase_if(parameters, [](const ErrorParameter& each) { return each.name == "$module"; });
    parameters.push_back(parameter);
    parameters.push_back({"$module", kModuleName});

    String copy;
    record->operations->AppendMessage(record, copy);
    const char16_t* message = copy.empty() ? nullptr : copy.c_str();
    // A catalogue text is referred to, not copied.
    if (record->operations->AppendMessage == WideMessage)
        message = GetText<char16_t>(record, kMessageOffset);
    return MakeParameterErrorRecord(record->code, message, parameters, record->location);
}

void AddReference(ErrorRecord* record) {
    if (record) ++Count(record);
}

void ReleaseReference(ErrorRecord* record) {
    while (record && --Count(record) == 0) {
        ErrorRecord* reason = record->reason;
        record->operations->Destroy(record);
        record = reason;
    }
}

std::vector<ErrorParameter> GetParameters(const ErrorRecord* record) {
    std::vector<ErrorParameter> parameters;
    const ErrorRecordOps& operations = *record->operations;
    if (&operations == &kParameterOps) {
        VisitParameters(record, [&](std::string_view name, const ErrorParameter::Value& value) {
            parameters.push_back({std::string(name), value});
            return false;
        });
        return parameters;
    }

    const char* list = operations.GetParameterNames(record);
    for (std::string_view names = list ? list : ""; !names.empty();) {
        const std::string name(TakeName(names));
        if (name.empty()) continue;
        if (const char* text = operations.GetAnsiParameter(record, name.c_str()))
            parameters.push_back({name, text});
        else if (const char16_t* wide = operations.GetWideParameter(record, name.c_str()))
            parameters.push_back({name, wide});
        else
            parameters.push_back({name, operations.GetNumberParameter(record, name.c_str())});
    }
    return parameters;
}

}  // namespace Common
