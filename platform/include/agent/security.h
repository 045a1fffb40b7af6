#pragma once

#include <cstdint>

// The agent's security library: who a thread or the process works for. Where a number is given, 0
// is success. Tokens are counted; who queries one has a reference to it.
extern "C" {

struct SecurityToken {
    void* reserved[2];
    const char16_t* first_text;  // either may be null
    const char16_t* second_text;
    uint32_t flags;  // 8: an administrator
};

// The token of the user whom the calling thread impersonates, or null.
uint32_t Security_QueryImpersonationToken(uint64_t location_id, SecurityToken** token);
uint32_t Security_QueryProcessToken(uint64_t location_id, SecurityToken** token);

// 0: the user is not in the group, 1: is in it; other results are neither.
uint32_t Security_CheckGroupMembership(SecurityToken* token, const char16_t* group,
                                       uint32_t* result);

void Security_IncRefCount(SecurityToken* token);
void Security_DecRefCount(SecurityToken* token);

// The last failure as the image of an error, for the caller to `delete[]`; null when there is none.
void Security_GetLastError(char** image, uint32_t* size);
}
