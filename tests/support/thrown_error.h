#pragma once

#include "core/common/error.h"

// The error that the call throws, or success when it returns.
template <class Call>
Common::Error ThrownError(Call&& call) {
    try {
        call();
    } catch (const Common::Error& error) {
        return error;
    }
    return Common::Error();
}
