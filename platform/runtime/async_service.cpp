#include "agent/async_service.h"

#include <atomic>

namespace {

std::atomic<Async::AsyncService*> offered_service = nullptr;

}  // namespace

void GetAsyncService(Async::AsyncService** service) {
    if (Async::AsyncService* offered = offered_service) *service = offered;
}

void SetAsyncService(Async::AsyncService* service) { offered_service = service; }
