#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Programs/StateObjectCache.h"
#include "Runtime/Jobs/JobFence.h"

class GpuProgramMetal;
class VertexDeclaration;
struct DeviceBlendState;

/// Where a fragment program's inputs and outputs go in a pass with several subpasses: eight entries of four bits for
/// the inputs, then eight for the outputs.
using RemapKey = uint64_t;
constexpr RemapKey kIdentityRemapKey = 0x7654321076543210;

/// All that a render pipeline depends on.
struct MetalPipelineKey
{
    static constexpr uint8_t kNoStream = 255;

    GpuProgramMetal* vertexProgram = nullptr;
    GpuProgramMetal* fragmentProgram = nullptr;
    const VertexDeclaration* declaration = nullptr; ///< null: the draw has no vertices
    const DeviceBlendState* blendState = nullptr;
    RemapKey fragmentRemapKey = kIdentityRemapKey;
    uint16_t attachmentFormats = 0; ///< see AttachmentFormatRegistry
    uint16_t vertexBufferBase = 0;  ///< the binding of the first stream
    uint8_t isTessellated : 1 = 0;
    uint8_t topologyClass : 2 = 0; ///< a Gpu::PrimitiveTopologyClass
    uint8_t isRasterizationDisabled : 1 = 0;
    uint8_t unused : 4 = 0;
    uint8_t strides[8] = {}; ///< 0: the same for all vertices
    uint8_t padding[3] = {}; ///< caches compare all bytes
};
static_assert(sizeof(MetalPipelineKey) == 56);

struct CachedPipeline
{
    Gpu::Ref<Gpu::RenderPipelineState> pipeline;
    JobFence job; ///< that makes it
};
using MetalPipelineCache = StateObjectCache<MetalPipelineKey, CachedPipeline>;

/// Makes pipelines ahead of their first draw, on jobs, and not too many at once.
// Provisional: pipelines are made when they are needed.
class PipelineCreationQueue
{
};
