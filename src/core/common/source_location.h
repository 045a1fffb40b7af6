#pragma once

#include <cstdint>

namespace Common {

// The place of a call. As the last parameter `Here here = {}` it is the place of the caller.
struct Here {
    constexpr Here(const char* source_file = __builtin_FILE(),
                   const char* calling_function = __builtin_FUNCTION(),
                   uint32_t source_line = __builtin_LINE())
        : file(source_file), function(calling_function), line(source_line) {}

    const char* file;
    const char* function;
    uint32_t line;
};

// Where an error was raised, as every error record carries it. The texts live until process exit.
struct SourceLocation {
    SourceLocation() = default;
    SourceLocation(const Here& here);

    uint64_t id = 0;             // a value of the source file plus the line
    const char* file = nullptr;  // below src/: "core/file/posix_file.cpp"
    const char* function = nullptr;
    uint32_t line = 0;
};

}  // namespace Common
