#pragma once

#include <cstdint>

/// Tells which ways the engine takes through its code, and which numbers it compares on them. Only a build by the
/// preset "fuzz" tells: in others there are neither.
namespace EngineTrace
{
struct Comparison
{
    uint64_t has, wants;
    uint32_t width; ///< in bytes; 0 where there is none
};

/// Since the last call, those that no earlier call has seen.
bool FindNewWays();
/// One of the latest, by any number.
Comparison GetComparison(uint32_t number);
} // namespace EngineTrace
