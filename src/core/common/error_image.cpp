#include "core/common/error_image.h"

#include <cstring>
#include <deque>
#include <mutex>
#include <new>
#include <set>
#include <vector>

#include "core/common/error_record.h"
#include "core/common/messages.h"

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

    // Its text, if any, lives as long as the reader and the image.
    ErrorParameter::Value GetValue(char type) {
        if (type == 'N') return GetNumber<uint64_t>();
        if (type == 'A') return GetText().data();
        if (type == 'W') return wide_values_.emplace_back(GetWideText()).c_str();
        Fail();
        return {};
    }

    void Fail() {
        rest_ = {};
        has_failed_ = true;
    }
    bool HasFailed() const { return has_failed_; }

private:
    std::string_view rest_;
    std::deque<String> wide_values_;
    bool has_failed_ = false;
};

// The agent asks for each by its name, which takes time that grows with the square of their number.
// No real error has nearly as many.
constexpr size_t kMostParameters = 100;

// The process-wide copy of a text, which lives until process exit; null when there is no memory, or
// when peers have sent more of them than there can be source files and functions.
const char* InternText(std::string_view text) {
    // Never destroyed: errors are read until the very end of the process.
    static auto& mutex = *new std::mutex;
    static auto& texts = *new std::set<std::string, std::less<>>;
    static size_t room = 4 << 20;

    const std::lock_guard lock(mutex);
    if (const auto found = texts.find(text); found != texts.end()) return found->c_str();
    if (text.size() + 100 > room) return nullptr;
    try {
        const char* copy = texts.emplace(text).first->c_str();
        room -= text.size() + 100;
        return copy;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

// The next record; success at the end of the image and at a flaw.
Error ReadRecord(ImageReader& image) {
    const auto code = image.GetNumber<uint32_t>();
    SourceLocation location;
    location.id = image.GetNumber<uint64_t>();
    const String message = image.GetWideText();

    std::vector<ErrorParameter> parameters;
    for (auto name = image.GetText(); !name.empty(); name = image.GetText()) {
        const char type = image.GetNumber<char>();
        if (name == "$file" && type == 'A')
            location.file = InternText(image.GetText());
        else if (name == "$func" && type == 'A')
            location.function = InternText(image.GetText());
        else if (name == "$line" && type == 'N')
            location.line = static_cast<uint32_t>(image.GetNumber<uint64_t>());
        else
            parameters.push_back({std::string(name), image.GetValue(type)});

        const bool passes_for_two = name.find(',') != name.npos;
        if (passes_for_two || parameters.size() > kMostParameters) image.Fail();
    }
    if (image.HasFailed()) return {};
    return Error(MakeParameterErrorRecord(code, message.c_str(), parameters, location));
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
    std::vector<Error> records;
    while (Error record = ReadRecord(reader)) records.push_back(std::move(record));

    Error error;
    for (; !records.empty(); records.pop_back())
        error = std::move(records.back().AddReason(std::move(error)));
    return error;
}

Error DeserializeError(const void* image, size_t size) {
    const std::string_view bytes(static_cast<const char*>(image), size);
    const Error error = FromBinary(bytes);
    return error || bytes == ToBinary({}) ? error : Error(Messages::CannotDeserializeError);
}

}  // namespace Common
