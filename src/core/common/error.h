#pragma once

#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>

#include "core/common/message_id.h"
#include "core/common/source_location.h"
#include "core/text/format.h"

namespace Common {

struct ErrorParameter;
struct ErrorRecord;

// An error code and the place that raises it.
struct ErrorCode {
    constexpr ErrorCode(uint32_t code, Here raised_here = {}) : value(code), here(raised_here) {}

    uint32_t value;
    Here here;
};

// The same with the text that belongs to the code.
struct RaisedText {
    constexpr RaisedText(const ErrorText& text, Here here = {})
        : code(text.code, here), message(text.message) {}

    ErrorCode code;
    MessageId message;
};

// The one error value and exception type. It holds a chain of shared records: the outermost says
// what failed, its reason why. Without a record it means success.
//
//     throw Common::Error(Messages::ComponentNotFound, id);
//     throw Common::Error(Messages::CannotReadFile).AddReason(file.TakeError());
//
// Errors that share records may be used on different threads; one error object may not.
// The agent defines this class's identity and reads the records, whose layout is error_record.h's.
class __attribute__((visibility("default"))) Error {
public:
    Error() = default;
    Error(const Error& other);
    Error(Error&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
    Error& operator=(Error other) noexcept;
    ~Error();

    // An error with a catalogue text, whose placeholders "{0}" to "{n}" take the arguments.
    template <class... Arguments>
    explicit Error(const RaisedText& text, const Arguments&... arguments)
        : Error(text.code, text.message, arguments...) {}

    // The same for a text that has no code of its own. The code 0 gives success, here and below.
    template <class... Arguments>
    Error(const ErrorCode& code, MessageId text, const Arguments&... arguments)
        : Error(code, Format(text, arguments...).c_str()) {}
    Error(const ErrorCode& code, MessageId text);

    explicit Error(const ErrorCode& code);
    Error(const ErrorCode& code, const char* text);  // each byte is one character
    Error(const ErrorCode& code, const char16_t* text);
    Error(const ErrorCode& code, const String& text) : Error(code, text.c_str()) {}

    // Shares an existing record; null gives success.
    explicit Error(ErrorRecord* record);

    // Adds a named parameter to the outermost record. Gives this error.
    Error& With(const char* name, const std::string& text);
    Error& With(const char* name, const String& text);
    Error& With(const char* name, uint64_t number);

    // Makes the other error the reason of this one, in place of an earlier reason. A success
    // becomes the other error. Gives this error.
    Error& AddReason(Error reason);

    uint32_t GetCode() const;
    explicit operator bool() const { return record_ != nullptr; }
    Error GetReason() const;
    SourceLocation GetLocation() const;
    String GetMessage() const;  // of the outermost record alone; ErrorToText gives all

    // The first record of the chain with this code, as an error of its own; else success.
    Error FindByCode(uint32_t code) const;

    // Parameters of the outermost record; 0 or null when it has none of that name and kind.
    uint64_t GetNumberParameter(const char* name) const;
    const char* GetAnsiParameter(const char* name) const;
    const char16_t* GetWideParameter(const char* name) const;
    const char* GetParameterNames() const;  // "path,$module"; null for success

    const ErrorRecord* GetRecord() const { return record_; }

private:
    Error& With(const ErrorParameter& parameter);

    // Its definition, in the agent's library, is what makes the class one and the same there and
    // here: an error thrown on one side is caught on the other.
    virtual void DummyVirtualMethod();

    ErrorRecord* record_ = nullptr;
};

// Adds the C library's error as the reason.
Error& AddPosixError(Error& error, int error_number, Here here = {});
inline Error AddPosixError(Error&& error, int error_number, Here here = {}) {
    return AddPosixError(error, error_number, here);
}

}  // namespace Common
