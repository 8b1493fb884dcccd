#pragma once

#include <cstdint>

class GlobalKeywordState;

// Drawing many copies of a mesh with one call: the values that differ from copy to copy, its instances, lie in arrays
// in constant buffers. See InstancingLayout and InstancedDraws.h.

/// Whether the device can do it.
bool IsGPUInstancingEnabled();

/// How devices want the arrays.
struct InstancingCapabilities
{
    static constexpr uint32_t kSizeStep = 2048; ///< of buffers, in bytes
    static constexpr uint32_t kShortestArray = 32, kArrayGrowth = 4;
    static constexpr int32_t kVariableArraySize = 2; ///< shaders declare it for arrays that are as long as their buffer

    bool hasVariableSize = false;    ///< kVariableArraySize has that meaning
    bool isAllocatedInSteps = false; ///< programs are made again for each length: there should be few
    bool hasExactSizes = false;      ///< else buffers have sizes in steps
    uint32_t maxBufferSize = 0;
    uint32_t maxInstanceCount = 0xFFFFFFFF;
};
InstancingCapabilities GetInstancingCapabilities();

/// Where the variants of a shader find the places of many instances.
enum InstancingMode : uint8_t
{
    kInstancingOff,
    kInstancingOn,         ///< out of arrays
    kInstancingProcedural, ///< as the shader likes
    kInstancingWeld        ///< out of the buffers of a BatchRendererGroup
};
void SetInstancingKeywords(GlobalKeywordState& keywords, InstancingMode mode);
