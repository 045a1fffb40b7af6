/*
 * Turns the return addresses on the calling thread's stack into text. The C library describes each
 * address, FormatFrame splits that description at its last brackets and plus sign, and Demangle
 * makes C++ names readable.
 */
#include "core/common/stack_trace.h"

#include <cxxabi.h>
#include <execinfo.h>

#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <memory>

namespace Common {
namespace {

std::string Demangle(const std::string& function) {
    // The result comes from malloc, hence std::free. It is null for a text that is no mangled
    // name, such as an empty one, which is then kept unchanged.
    const std::unique_ptr<char, void (*)(void*)> readable(
        abi::__cxa_demangle(function.c_str(), nullptr, nullptr, nullptr), std::free);
    return readable ? readable.get() : function;
}

// Puts the C library's "module(function+offset) [address]" into columns.
std::string FormatFrame(const std::string& symbol) {
    char line[4096];
    // Searched from the end, so that brackets in the module's path do no harm: "/a(1)/b.so(f+0x1a)
    // [0x7f]" gives the module "/a(1)/b.so", the function "f" and the offset "0x1a".
    const size_t open = symbol.rfind('(');
    const size_t close = symbol.rfind(')');
    if (open == symbol.npos || close == symbol.npos || close < open) {
        std::snprintf(line, sizeof line, "%-40s", symbol.c_str());
        return line;
    }

    std::string function = symbol.substr(open + 1, close - open - 1);
    std::string offset;
    if (const size_t plus = function.rfind('+'); plus != function.npos) {
        offset = function.substr(plus + 1);
        function.resize(plus);
    }
    // A longer line, say with a huge template name, is cut to 4095 characters.
    std::snprintf(line, sizeof line, "%-30s ( %-40s  %c %-6s) %s", symbol.substr(0, open).c_str(),
                  Demangle(function).c_str(), offset.empty() ? ' ' : '+', offset.c_str(),
                  symbol.c_str() + close + 1);
    return line;
}

}  // namespace

std::vector<std::string> DumpStackTrace() {
    void* addresses[32];
    const int count = backtrace(addresses, std::size(addresses));
    // One block holds the array and its texts, so a single free releases both. It is null if
    // memory runs out, and the list then stays empty.
    const std::unique_ptr<char*[], void (*)(void*)> symbols(backtrace_symbols(addresses, count),
                                                            std::free);
    std::vector<std::string> lines;
    for (int i = 0; symbols && i < count; ++i) lines.push_back(FormatFrame(symbols[i]));
    return lines;
}

}  // namespace Common
