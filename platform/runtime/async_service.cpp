/*
 * Keeps one service pointer for the whole process; a query while none is set leaves the caller's
 * variable untouched.
 */
#include "agent/async_service.h"

#include <atomic>

namespace {

std::atomic<Async::AsyncService*> g_service = nullptr;

}  // namespace

void GetAsyncService(Async::AsyncService** service) {
    if (Async::AsyncService* offered = g_service) *service = offered;
}

void SetAsyncService(Async::AsyncService* service) { g_service = service; }
