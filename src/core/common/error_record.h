#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "core/common/error.h"

// The record behind Common::Error: one block, shared with the agent, which reads, copies and
// releases the module's records as the module does the agent's.
//
//    0  reference count (8)        32  location id (8)    64  size of the block (4); in a C
//    8  code (4)                   40  source file (8)        library record its errno
//   16  reason: a record, or null  48  function (8)       68  offset of the parameters' names (4)
//   24  operations (8)             56  line (4)           72  message: a text reference (8)
//                                                         80  parameters (8 each), then texts
//
// A text reference is 0 for no text, an offset from the start of the block when it is below the
// block's size, and otherwise the address of a text in the message catalogue.
namespace Common {

// What a kind of record can do. `name` is that of a parameter; an unknown one gives 0 or null.
struct ErrorRecordOps {
    void (*Destroy)(ErrorRecord* record);
    ErrorRecord* (*Clone)(const ErrorRecord* record);  // count 1, no reason; null without memory
    void (*AppendMessage)(const ErrorRecord* record, String& text);  // replaces the text
    uint64_t (*GetNumberParameter)(const ErrorRecord* record, const char* name);
    const char* (*GetAnsiParameter)(const ErrorRecord* record, const char* name);
    const char16_t* (*GetWideParameter)(const ErrorRecord* record, const char* name);
    const char* (*GetParameterNames)(const ErrorRecord* record);  // separated by commas
};

struct ErrorRecord {
    uint64_t reference_count;
    uint32_t code;
    ErrorRecord* reason;
    const ErrorRecordOps* operations;
    SourceLocation location;
    uint32_t size;       // errno in a C library record
    uint32_t names = 0;  // 0 without parameters of its own
};

static_assert(offsetof(ErrorRecord, reason) == 16 && offsetof(ErrorRecord, operations) == 24 &&
              offsetof(ErrorRecord, location) == 32 && offsetof(ErrorRecord, size) == 64 &&
              sizeof(ErrorRecord) == 72);

constexpr uint32_t kPosixErrorCode = 0xFFF1;
constexpr uint32_t kOutOfMemoryCode = 0xFFF2;

// Builders. Each gives a record with count 0, null for the code 0, or the static out-of-memory
// record when there is no memory.
ErrorRecord* MakePosixErrorRecord(int error_number, const SourceLocation& location);
ErrorRecord* MakeErrorRecord(uint32_t code, const SourceLocation& location);
ErrorRecord* MakeNarrowTextErrorRecord(uint32_t code, const char* text,
                                       const SourceLocation& location);
ErrorRecord* MakeWideTextErrorRecord(uint32_t code, const char16_t* text,
                                     const SourceLocation& location);
ErrorRecord* GetOutOfMemoryErrorRecord();

void AddReference(ErrorRecord* record);      // null is allowed, here and below
void ReleaseReference(ErrorRecord* record);  // frees what the chain no longer needs

// A named parameter of a record; texts belong to the record.
struct ErrorParameter {
    using Value = std::variant<uint64_t, const char*, const char16_t*>;

    std::string name;
    Value value;
};

// All parameters, "$module" included, in the order of the record's names.
std::vector<ErrorParameter> GetParameters(const ErrorRecord* record);

// Builds a record with exactly these parameters, as the builders above do.
ErrorRecord* MakeParameterErrorRecord(uint32_t code, const char16_t* text,
                                      const std::vector<ErrorParameter>& parameters,
                                      const SourceLocation& location);

// A copy of the record, without its reason, that has one more parameter; count 0.
ErrorRecord* MakeErrorRecordWith(const ErrorRecord* record, const ErrorParameter& parameter);

}  // namespace Common
