#pragma once

#include "Host/Gpu/Commands/GpuState.h"

namespace Host::Gpu
{
constexpr uint32_t kMaxVaryings = 16;
using Float4 = std::array<float, 4>;
using AttributeValues = std::array<Color, kMaxBufferBindings>;

/// One run of a shader function: what it reads beside its bindings, and what it leaves behind.
struct Invocation
{
    const Bindings* bindings = nullptr;

    AttributeValues attributes; ///< of vertices, patches, or a kernel's thread

    // Vertex functions
    uint32_t vertexID = 0;
    uint32_t instanceID = 0;
    uint32_t baseVertex = 0;
    uint32_t baseInstance = 0;
    float pointSize = 1; ///< a result, like the next one
    uint32_t layer = 0;

    // For functions behind the tessellator
    uint32_t patchID = 0;
    Float4 positionInPatch = {};
    const AttributeValues* controlPoints = nullptr;

    // From vertex to fragment functions. Integers go bit by bit.
    Float4 position = {};
    std::array<Float4, kMaxVaryings> varyings = {};

    // Fragment functions
    bool isFrontFacing = true;
    uint32_t sampleID = 0;
    std::array<float, 2> pointCoord = {};
    std::array<Color, kMaxColorAttachments> colors; ///< results, from here on
    float depth = 0;
    uint32_t sampleMask = ~0u;
    bool isDiscarded = false;

    // Kernels
    Extent threadPositionInGrid;
    Extent threadPositionInThreadgroup;
    Extent threadgroupPositionInGrid;
    Extent threadsPerThreadgroup;
    Extent threadgroupsPerGrid;

    /// The differences between a value and that of the pixel to the right, and of the one below. The function has run
    /// for these two pixels before, and the values that it asked about were written down in their order.
    struct Slopes
    {
        Float4 x;
        Float4 y;
    };
    enum class Neighbor : uint8_t
    {
        None,
        Right,
        Below
    };
    Slopes GetSlopes(const Float4& value);

    Neighbor neighbor = Neighbor::None; ///< the pixel for which the function runs, if only for the slopes
    std::vector<Float4> valuesRight;
    std::vector<Float4> valuesBelow;
    size_t valueCount = 0; ///< how many slopes were asked for so far

    /// The invocation that runs on this thread.
    static thread_local Invocation* t_Current;
};

/// Lets the other threads of the group catch up. Only for kernels.
void WaitForThreadgroup();
} // namespace Host::Gpu
