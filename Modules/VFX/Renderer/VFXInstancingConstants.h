#pragma once

#include <cstdint>

class GfxDevice;

/// Tells shaders of visual effects which effects of a batch the next draws are for: "instancingConstants". They are
/// whole numbers, for a `vec4` whose bits the shader takes.
struct VFXInstancingConstants
{
    void Apply(GfxDevice& device) const;

    uint32_t instanceCount = 1;
    uint32_t activeCount = 1; ///< of those that are awake
    uint32_t activeIndex = 0; ///< the first one's place among these
    uint32_t drawIndex = 0;   ///< its place in the run that is drawn together
};
