/*
 * Implements the error value as a counted handle on a chain of records. The Make functions give a
 * new record with a count of 0, and the constructor from a record, to which the others here
 * delegate, adds the first reference. With and AddReason leave a record that other errors share
 * unchanged: they move this handle to a new record or a clone.
 */
#include "core/common/error.h"

#include <atomic>

#include "core/common/error_record.h"
#include "core/common/message_catalogue.h"

namespace Common {

Error::Error(const ErrorCode& code) : Error(MakeErrorRecord(code.value, code.here)) {}

Error::Error(const ErrorCode& code, MessageId text) : Error(code, GetMessageText(text)) {}

Error::Error(const ErrorCode& code, const char* text)
    : Error(MakeNarrowTextErrorRecord(code.value, text, code.here)) {}

Error::Error(const ErrorCode& code, const char16_t* text)
    : Error(MakeWideTextErrorRecord(code.value, text, code.here)) {}

Error::Error(ErrorRecord* record) : record_(record) { AddReference(record_); }

Error::Error(const Error& other) : Error(other.record_) {}

Error& Error::operator=(Error other) noexcept {
    std::swap(record_, other.record_);
    return *this;
}

Error::~Error() { ReleaseReference(record_); }

Error& Error::With(const char* name, const std::string& text) {
    return With(ErrorParameter{name, text.c_str()});
}

Error& Error::With(const char* name, const String& text) {
    return With(ErrorParameter{name, text.c_str()});
}

Error& Error::With(const char* name, uint64_t number) { return With(ErrorParameter{name, number}); }

Error& Error::With(const ErrorParameter& parameter) {
    if (!record_) return *this;
    Error extended(MakeErrorRecordWith(record_, parameter));
    // The new record starts without a reason, so the old one's is carried over.
    if (record_->reason) extended.AddReason(GetReason());
    return *this = std::move(extended);
}

Error& Error::AddReason(Error reason) {
    if (!record_) return *this = std::move(reason);
    // A held out-of-memory record counts at least 2, its own 1 and the handle's, so it is cloned
    // and not changed. In e.AddReason(e) the argument is a second holder, and the clone keeps the
    // chain from pointing to itself.
    if (std::atomic_ref(record_->reference_count) != 1) {
        ErrorRecord* own = record_->operations->Clone(record_);
        if (!own) return *this;  // without memory the reason is lost, not the error
        // The clone already counts 1 and has no reason, so it needs no AddReference.
        ReleaseReference(std::exchange(record_, own));
    }
    // The earlier reason leaves with the parameter, whose destructor releases it.
    std::swap(record_->reason, reason.record_);
    return *this;
}

uint32_t Error::GetCode() const { return record_ ? record_->code : 0; }

Error Error::GetReason() const { return Error(record_ ? record_->reason : nullptr); }

SourceLocation Error::GetLocation() const { return record_ ? record_->location : SourceLocation(); }

String Error::GetMessage() const {
    String message;
    if (record_) record_->operations->AppendMessage(record_, message);
    return message;
}

Error Error::FindByCode(uint32_t code) const {
    ErrorRecord* record = record_;
    while (record && record->code != code) record = record->reason;
    return Error(record);
}

uint64_t Error::GetNumberParameter(const char* name) const {
    return record_ ? record_->operations->GetNumberParameter(record_, name) : 0;
}

// The text can lie inside the record and end with the last error that holds it; calling With on
// this error can be enough.
const char* Error::GetAnsiParameter(const char* name) const {
    return record_ ? record_->operations->GetAnsiParameter(record_, name) : nullptr;
}

const char16_t* Error::GetWideParameter(const char* name) const {
    return record_ ? record_->operations->GetWideParameter(record_, name) : nullptr;
}

const char* Error::GetParameterNames() const {
    return record_ ? record_->operations->GetParameterNames(record_) : nullptr;
}

Error& AddPosixError(Error& error, int error_number, Here here) {
    return error.AddReason(Error(MakePosixErrorRecord(error_number, here)));
}

}  // namespace Common
