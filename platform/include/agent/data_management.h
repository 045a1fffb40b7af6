#pragma once

#include <cstdint>

// The agent's data management layer, found by these component ids.
namespace Dml {

class PostOffice;
class ObjectRegistry;

constexpr uint32_t kPostOfficeId = 272;
constexpr uint32_t kObjectRegistryId = 273;

}  // namespace Dml
