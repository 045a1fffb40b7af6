#pragma once

#include <cstdlib>

#include "support/temporary_folder.h"

// Where the code under test has its temporary files. Only root may write to the machine's own
// folder.
inline const int g_is_temp_directory_set =
    setenv("APP_TEMP_DIR", std::filesystem::temp_directory_path().c_str(), 0);

// Has them as long as it lives.
class TempDirectory : public TemporaryFolder {
public:
    TempDirectory() { setenv("APP_TEMP_DIR", Path().c_str(), 1); }
    ~TempDirectory() { setenv("APP_TEMP_DIR", before_.c_str(), 1); }

private:
    const std::string before_ = getenv("APP_TEMP_DIR");
};
