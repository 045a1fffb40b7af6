#pragma once

#include "core/common/tracing.h"
#include "network/browsing/smb/browser.h"

namespace Network {

// Stands before all locks of a call, so that it tells of new workgroups when nobody is kept
// waiting.
class SambaBrowser::NewsTeller {
public:
    explicit NewsTeller(SambaBrowser& browser) : browser_(browser) {}
    NewsTeller(const NewsTeller&) = delete;
    NewsTeller& operator=(const NewsTeller&) = delete;
    ~NewsTeller() {
        if (!browser_.has_news_.exchange(false)) return;
        std::unique_lock lock(browser_.mutex_);
        const auto callback = browser_.change_callback_;
        lock.unlock();
        if (callback) Common::TraceExceptionOf(callback);
    }

private:
    SambaBrowser& browser_;
};

}  // namespace Network
