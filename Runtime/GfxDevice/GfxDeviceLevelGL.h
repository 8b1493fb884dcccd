#pragma once

#include <cstdint>

/// The level of an OpenGL context: its version, and for ES a common set of extensions. Stored programs name it, too.
enum GfxDeviceLevelGL : uint32_t
{
    kGfxLevelNone,
    kGfxLevelES2,
    kGfxLevelES3,
    kGfxLevelES31,
    kGfxLevelES31AEP,
    kGfxLevelES32,
    kGfxLevelCore32,
    kGfxLevelCore33,
    kGfxLevelCore40,
    kGfxLevelCore41,
    kGfxLevelCore42,
    kGfxLevelCore43,
    kGfxLevelCore44,
    kGfxLevelCore45,
    kGfxLevelCount
};

constexpr bool IsESLevel(uint32_t level)
{
    return level >= kGfxLevelES2 && level <= kGfxLevelES32;
}
constexpr bool IsCoreLevel(uint32_t level)
{
    return level >= kGfxLevelCore32 && level <= kGfxLevelCore45;
}
/// The levels with compute shaders, and all that came with them.
constexpr bool IsComputeLevel(uint32_t level)
{
    return (level >= kGfxLevelES31 && level <= kGfxLevelES32) || (level >= kGfxLevelCore43 && level <= kGfxLevelCore45);
}
