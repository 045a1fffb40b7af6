#include "core/common/error_image.h"

#include <cstring>
#include <limits>
#include <new>
#include <vector>

#include "core/common/error_record.h"

namespace Common {
namespace {

constexpr char kVersion = 1;

template <class Number>
void AppendNumber(std::string& bytes, Number number) {
    bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

void AppendText(std::string& bytes, std::string_view text) { (bytes += text) += '\0'; }

struct AppendValue {
    std::string& bytes;

    void operator()(uint64_t number) { AppendNumber(bytes += 'N', number); }
    void operator()(const char* text) { AppendText(bytes += 'A', text); }
    void operator()(const char16_t* text) { AppendText(bytes += 'W', Utf8FromUtf16(text)); }
};

void AppendParameter(std::string& bytes, const ErrorParameter& parameter) {
    AppendText(bytes, parameter.name);
    std::visit(AppendValue{bytes}, parameter.value);
}

// Takes an image apart. After the first flaw there is nothing left: zeros and empty texts.
class ImageReader {
public:
    explicit ImageReader(std::string_view bytes) : rest_(bytes) {}

    template <class Number>
    Number GetNumber() {
        Number number = 0;
        if (rest_.size() < sizeof number) {
            Fail();
        } else {
            std::memcpy(&number, rest_.data(), sizeof number);
            rest_.remove_prefix(sizeof number);
        }
        return number;
    }

    std::string_view GetText() {
        const size_t end = rest_.find('\0');
        if (end == rest_.npos) {
            Fail();
            return {};
        }
        const std::string_view text = rest_.substr(0, end);
        rest_.remove_prefix(end + 1);
        return text;
    }

    String GetWideText() {
        const std::string_view text = GetText();
        String wide;
        if (!ConvertUtf8ToUtf16(wide, text.data(), text.size())) Fail();
        return wide;
    }

    void Fail() {
        rest_ = {};
        has_failed_ = true;
    }
    bool HasFailed() const { return has_failed_; }

private:
    std::string_view rest_;
    bool has_failed_ = false;
};

// ---- Rebuilt records, which know their parameters by themselves ----
//
//    72  offset of the message (8)
//    80  offset of the names (4), then of each value (4)
//        message, UTF-16; values, each with its type before it; names, separated by commas
constexpr size_t kMessageField = sizeof(ErrorRecord);
constexpr size_t kOffsetTable = kMessageField + sizeof(uint64_t);

const char* At(const ErrorRecord* record, size_t offset) {
    return reinterpret_cast<const char*>(record) + offset;
}

// The first parameter of that name decides: null when it is of another type.
const char* FindValue(const ErrorRecord* record, std::string_view name, char type) {
    const auto* offset = reinterpret_cast<const uint32_t*>(At(record, kOffsetTable));
    std::string_view names = At(record, *offset);
    while (!names.empty()) {
        ++offset;
        if (TakeName(names) != name) continue;
        const char* value = At(record, *offset);
        return *value == type ? value + 1 : nullptr;
    }
    return nullptr;
}

void GetMessage(const ErrorRecord* record, String& text) {
    const auto offset = *reinterpret_cast<const uint64_t*>(At(record, kMessageField));
    text = reinterpret_cast<const char16_t*>(At(record, offset));
}

uint64_t GetNumber(const ErrorRecord* record, const char* name) {
    uint64_t number = 0;
    if (const char* value = FindValue(record, name, 'N'))
        std::memcpy(&number, value, sizeof number);
    return number;
}

const char* GetAnsiText(const ErrorRecord* record, const char* name) {
    return FindValue(record, name, 'A');
}

const char16_t* GetWideText(const ErrorRecord* record, const char* name) {
    return reinterpret_cast<const char16_t*>(FindValue(record, name, 'W'));
}

const char* GetNames(const ErrorRecord* record) {
    return At(record, *reinterpret_cast<const uint32_t*>(At(record, kOffsetTable)));
}

constexpr ErrorRecordOps kOperations = {DestroyRecord, CloneRecord, GetMessage, GetNumber,
                                        GetAnsiText,   GetWideText, GetNames};

const char* Intern(std::string_view text) { return InternText(text.data(), text.size()); }

void AppendWideText(std::string& bytes, const String& text) {
    bytes.append(reinterpret_cast<const char*>(text.c_str()), 2 * text.size() + 2);
}

// Each is looked up among all others: 60,000, which fit into a megabyte, took half a minute.
constexpr size_t kMostParameters = 1000;

// What follows the header of a rebuilt record.
class RecordBody {
public:
    explicit RecordBody(const String& message) { AppendWideText(texts_, message); }

    void AddParameter(std::string_view name, char type, ImageReader& image) {
        if (name.find(',') != name.npos) image.Fail();  // would pass for two names
        if (offsets_.size() > kMostParameters) image.Fail();
        names_.append(names_.empty() ? "" : ",").append(name);

        if (type == 'W' && texts_.size() % 2 == 0) texts_ += '\0';  // aligns the text itself
        offsets_.push_back(static_cast<uint32_t>(texts_.size()));
        texts_ += type;
        switch (type) {
            case 'N':
                return AppendNumber(texts_, image.GetNumber<uint64_t>());
            case 'A':
                return AppendText(texts_, image.GetText());
            case 'W':
                return AppendWideText(texts_, image.GetWideText());
            default:
                return image.Fail();
        }
    }

    // Null when the record would be too large.
    ErrorRecord* Build(uint32_t code, const SourceLocation& location) {
        offsets_[0] = static_cast<uint32_t>(texts_.size());
        AppendText(texts_, names_);
        const uint64_t start = kOffsetTable + offsets_.size() * sizeof(uint32_t);
        const uint64_t size = start + texts_.size();
        if (size > std::numeric_limits<uint32_t>::max()) return nullptr;
        for (uint32_t& offset : offsets_) offset += start;

        char* block = new char[size];
        std::memcpy(block + kMessageField, &start, sizeof start);
        std::memcpy(block + kOffsetTable, offsets_.data(), start - kOffsetTable);
        std::memcpy(block + start, texts_.data(), texts_.size());
        return new (block)
            ErrorRecord{0, code, nullptr, &kOperations, location, static_cast<uint32_t>(size)};
    }

private:
    std::string texts_;
    std::string names_;
    std::vector<uint32_t> offsets_{0};  // of the names and the values; within texts_ until built
};

// The next record, with count 0; null at the end of the image and at a flaw.
ErrorRecord* ReadRecord(ImageReader& image) {
    const auto code = image.GetNumber<uint32_t>();
    if (code == 0) return nullptr;
    SourceLocation location;
    location.id = image.GetNumber<uint64_t>();
    RecordBody body(image.GetWideText());

    for (auto name = image.GetText(); !name.empty(); name = image.GetText()) {
        const char type = image.GetNumber<char>();
        if (name == "$file" && type == 'A')
            location.file = Intern(image.GetText());
        else if (name == "$func" && type == 'A')
            location.function = Intern(image.GetText());
        else if (name == "$line" && type == 'N')
            location.line = static_cast<uint32_t>(image.GetNumber<uint64_t>());
        else
            body.AddParameter(name, type, image);
    }
    return image.HasFailed() ? nullptr : body.Build(code, location);
}

}  // namespace

std::string ToBinary(const Error& error) {
    std::string image(1, kVersion);
    for (const ErrorRecord* record = error.GetRecord(); record; record = record->reason) {
        String message;
        record->operations->AppendMessage(record, message);
        AppendNumber(image, record->code);
        AppendNumber(image, record->location.id);
        AppendText(image, Utf8FromUtf16(message));
        for (const ErrorParameter& parameter : GetParameters(record))
            AppendParameter(image, parameter);

        const SourceLocation& location = record->location;
        if (location.file) AppendParameter(image, {"$file", location.file});
        if (location.function) AppendParameter(image, {"$func", location.function});
        if (location.line) AppendParameter(image, {"$line", uint64_t{location.line}});
        image += '\0';
    }
    return image;
}

Error FromBinary(std::string_view image) {
    if (!image.starts_with(kVersion)) return {};
    ImageReader reader(image.substr(1));
    Error error;
    ErrorRecord* innermost = nullptr;
    while (ErrorRecord* record = ReadRecord(reader)) {
        if (innermost) {
            AddReference(record);
            innermost->reason = record;
        } else {
            error = Error(record);
        }
        innermost = record;
    }
    return error;
}

}  // namespace Common
