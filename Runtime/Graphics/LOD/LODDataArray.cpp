#include "Runtime/Graphics/LOD/LODDataArray.h"

#include <algorithm>
#include <bit>

uint32_t EncodeLODFade(uint8_t rendererMask, uint8_t groupMask, float groupFade)
{
    constexpr float kWhole = 65535;
    const auto encode = [](float fade, LODFadeMode mode) { return (uint32_t(kWhole * fade) & 0xFFFF) | mode << 16; };
    const int levels = std::popcount(groupMask);
    if (levels == 1)
        return encode(groupFade, groupFade != 0 ? kLODFadeSingle : kLODFadeNone);
    if (levels != 2 || (groupMask & rendererMask) == groupMask)
        return 0;
    // Both levels must differ from each other, and from one that doesn't fade.
    const float fade =
        groupFade <= 0.5F ? std::clamp(groupFade, 0.001F, 0.499F) : std::clamp(groupFade, 0.501F, 0.999F);
    return encode(fade, rendererMask / 2 & groupMask ? kLODFadeCoarse : kLODFadeDetailed);
}
