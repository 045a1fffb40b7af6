#pragma once

#include <mutex>
#include <vector>

#include "core/threads/thread.h"
#include "hostdeck/exchange/file_observer.h"
#include "hostdeck/exchange/handler.h"

namespace VizOdiziv::Hostdeck {

// Takes in the requests of panels: a thread watches their folders, workers carry them out.
class TaskManager {
public:
    explicit TaskManager(HostdeckHandler& handler);
    ~TaskManager() { Stop(); }
    TaskManager(const TaskManager&) = delete;
    TaskManager& operator=(const TaskManager&) = delete;

    bool Start();  // once; a failure is traced

    // Comes back when the requests at work have their answers. The others stay for the next start.
    void Stop();

private:
    void Run();
    void HireWorker();
    void Work();
    RequestKind Execute(const Request& request);
    void Scan(const Request& folder);

    HostdeckHandler& handler_;
    RequestList requests_;
    std::unique_ptr<FileObserver> observer_;
    const Common::Descriptor stop_;  // readable when the thread is to end
    std::unique_ptr<Common::Thread> thread_;

    std::mutex mutex_;  // guards the workers; some may have left
    std::vector<std::shared_ptr<Common::ThreadAccessor>> workers_;
};

}  // namespace VizOdiziv::Hostdeck
