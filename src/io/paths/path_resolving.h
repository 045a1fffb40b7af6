#pragma once

#include <memory>

#include "core/common/source_location.h"
#include "core/file/dir.h"
#include "core/text/utf16.h"

namespace VizOdiziv {

// Is asked when access to a file is refused.
class AuthenticationStrategy {
public:
    virtual ~AuthenticationStrategy() = default;
    virtual bool Authenticate() = 0;  // true when access was arranged: it is tried again
};

std::unique_ptr<AuthenticationStrategy> CreateDummyAuthenticationStrategy();  // arranges nothing

// What a path may lead to, and what it leads to; bits.
enum ResolvedType : uint32_t { RT_NONE = 0, RT_DIRECTORY = 1, RT_FILE = 2 };

// Walks an absolute path and gives it back if all before its last component are directories and
// that is of an allowed type. Symbolic links are refused. `type` receives the type of the last
// component that was accepted. Where access is refused, the strategy is asked once.
Common::String ResolvePath(
    const Common::String& path, uint32_t allowed_types,
    std::unique_ptr<AuthenticationStrategy> strategy = CreateDummyAuthenticationStrategy(),
    ResolvedType* type = nullptr, Common::Here here = {});

// The full path of a directory without "." and "..". It need not exist; links are not followed.
Common::String NormalizeDirectoryPath(const Common::String& path, Common::Here here = {});
Common::String NormalizeDirectoryPath(Common::i_dir& base, const Common::String& path,
                                      Common::Here here = {});

}  // namespace VizOdiziv
