#pragma once

#include <sys/stat.h>

#include <fstream>
#include <string>

#include "platform/agent/components.h"
#include "support/temporary_folder.h"

// The agent's components with a folder for what they know, which is removed in the end.
class AgentData {
    const TemporaryFolder temporary_folder_;  // goes last

public:
    void Write(const std::string& file, const std::string& text, mode_t mode = 0600) {
        std::ofstream(folder + "/" + file) << text;
        chmod((folder + "/" + file).c_str(), mode);
    }

    const std::string folder = temporary_folder_.Path();
    Components components{folder};
};
