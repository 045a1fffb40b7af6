#pragma once

#include <functional>
#include <memory>

#include "core/threads/thread.h"

namespace Network {

// Who wants to be told of changes; whoever drops it hears no more.
struct ChangeListener {
    using Callback = std::function<void(const std::shared_ptr<ChangeListener>& listener)>;

    // Guarded by the notifier.
    Callback OnChange;
    bool IsQueued = false;
};

// Tells listeners that something has changed, one after the other on a thread of its own. Each is
// told once and then rests until it asks again. Any thread may call, a listener too.
class ChangeNotifier {
public:
    ChangeNotifier();
    ~ChangeNotifier();  // waits for a listener that is being told, unless that is who calls

    // Asks for the next change; without a callback nothing is told any more. Throws when no thread
    // can be had.
    void Enable(const std::shared_ptr<ChangeListener>& listener, ChangeListener::Callback callback);
    void Rearm(const std::shared_ptr<ChangeListener>& listener);

    void Notify();

private:
    struct State;

    // Shared with the thread, which a listener may leave behind.
    const std::shared_ptr<State> state_;
    std::shared_ptr<Common::ThreadAccessor> thread_;
};

}  // namespace Network
