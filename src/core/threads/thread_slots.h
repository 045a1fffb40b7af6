#pragma once

#include <cstdint>

// Slots that hold one pointer for each thread, for objects that need a slot of their own; else use
// thread_local.
namespace Common::Tls {

constexpr uint32_t OUT_OF_INDEXES = 0xFFFFFFFF;  // no slot; passing it below is a safe assertion

// Gives the slot's key, or OUT_OF_INDEXES when there are too many. At the end of a thread the
// destructor, if any, receives the thread's value unless that is null.
uint32_t Allocate(void (*destructor)(void* value));
bool Free(uint32_t key);

// The calling thread's value: null until it sets one.
void* GetValue(uint32_t key);
bool SetValue(uint32_t key, void* value);

}  // namespace Common::Tls
