#pragma once

#include <cstdint>

class GfxDevice;
class RenderingCommandBuffer;

/// Tells shaders for which effects of a batch they work: "instancingConstants". Shaders that draw declare it as a
/// `vec4`, and take the bits; kernels as whole numbers.
struct VFXInstancingConstants
{
    /// Sets the constants for the next draws.
    void Apply(GfxDevice& device) const;
    /// Sets the constants for a compute shader, by its instance ID.
    void Apply(RenderingCommandBuffer& commands, int32_t shader) const;

    uint32_t instanceCount = 1;
    uint32_t activeCount = 1; ///< effects of the batch that are awake
    uint32_t batchCapacity = 0;
    uint32_t firstInstance = 0; ///< in the run of effects that are drawn together
};
