#pragma once

#include <memory>

#include "hostdeck/exchange/methods.h"

namespace VizOdiziv::Hostdeck {

// Takes in the requests of panels: a thread watches their folders, workers carry them out. How many
// at once, and who waits for whom, request_list.h decides.
class TaskManager {
public:
    explicit TaskManager(HostdeckHandler& handler);
    ~TaskManager() { Stop(); }
    TaskManager(const TaskManager&) = delete;
    TaskManager& operator=(const TaskManager&) = delete;

    bool Start();  // once; a failure is traced

    // From now on no request begins. To be called before anything that requests need is stopped:
    // what fails afterwards has not failed by itself. Any thread may call it, at any time.
    void Close();

    // Comes back when the handler has finished with its requests and they have their answers, or
    // wait for the next start. A worker whom a container's file system keeps is left behind.
    void Stop();

private:
    class Workers;
    const std::shared_ptr<Workers> workers_;  // shared with those who are left behind
};

}  // namespace VizOdiziv::Hostdeck
