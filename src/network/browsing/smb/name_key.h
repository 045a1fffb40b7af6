#pragma once

#include "core/text/case_mapping.h"

namespace Network {

// Under which a name of the SMB network is found.
inline Common::String MakeSmbKey(Common::String name) {
    Common::ToUpperCase(name);
    return name;
}

}  // namespace Network
