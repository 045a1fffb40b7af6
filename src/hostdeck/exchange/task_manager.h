#pragma once

#include "core/threads/thread.h"
#include "hostdeck/exchange/file_observer.h"
#include "hostdeck/exchange/handler.h"
#include "tasks/simple_task_workflow.h"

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
    class Worker;

    void Run();
    void HireWorkers();
    RequestKind Execute(const Request& request);
    void Scan(const Request& folder);

    HostdeckHandler& handler_;
    RequestList requests_;
    std::unique_ptr<FileObserver> observer_;
    const Common::Descriptor stop_;  // readable when the thread is to end
    std::unique_ptr<Common::Thread> thread_;
    Concurrency::SimpleTaskWorkflow workflow_;  // ends first: its tasks use the others
};

}  // namespace VizOdiziv::Hostdeck
