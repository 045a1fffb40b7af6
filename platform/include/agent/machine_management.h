#pragma once

#include <string>

namespace MachineManagement {

// Tells the agent how to detect an application.
class DetectApplicationScriptProvider {
public:
    virtual ~DetectApplicationScriptProvider() = default;

    // A Python script that prints the application's identifier when it is installed on this machine
    // or, with `--container_id ID`, in that container. Otherwise it prints nothing.
    // The agent runs it.
    virtual std::string GetDetectionScript() = 0;
};

}  // namespace MachineManagement
