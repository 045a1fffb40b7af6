#pragma once

#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/agent/components.h"

// The agent's components with a folder for what they know, which is removed in the end.
class AgentData {
public:
    ~AgentData() { std::filesystem::remove_all(folder); }

    void Write(const std::string& file, const std::string& text, mode_t mode = 0600) {
        std::ofstream(folder + "/" + file) << text;
        chmod((folder + "/" + file).c_str(), mode);
    }

    const std::string folder = MakeFolder();
    Components components{folder};

private:
    static std::string MakeFolder() {
        std::string name = std::filesystem::temp_directory_path() / "agent_data.XXXXXX";
        return mkdtemp(name.data());
    }
};
