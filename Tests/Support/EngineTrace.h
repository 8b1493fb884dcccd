#pragma once

#include <cstdint>

/// Tells which branches the engine's code takes, and which numbers it compares on its way. Only builds of the preset
/// "fuzz" have either.
namespace EngineTrace
{
struct Comparison
{
    uint64_t has, wants;
    uint32_t width; ///< in bytes; 0 where there is none
};

/// Whether the engine has taken branches since the last call that no earlier call has seen.
bool FindNewWays();
/// Returns one of the latest comparisons. Any number will do.
Comparison GetComparison(uint32_t number);
} // namespace EngineTrace
