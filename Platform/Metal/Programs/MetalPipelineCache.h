#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Programs/StateObjectCache.h"
#include "Runtime/Jobs/JobFence.h"

#include <list>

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
    static constexpr uint32_t kMostStreams = 8;
    static constexpr uint8_t kNoStream = 255;

    GpuProgramMetal* vertexProgram = nullptr;
    GpuProgramMetal* fragmentProgram = nullptr;
    const VertexDeclaration* declaration = nullptr; ///< null: the draw has no vertices
    const DeviceBlendState* blendState = nullptr;
    RemapKey fragmentRemapKey = kIdentityRemapKey;
    uint32_t fragmentProgramNumber = 0; ///< since a later program may get the same address
    uint16_t attachmentFormats = 0;     ///< see AttachmentFormatRegistry
    uint16_t vertexBufferBase = 0;      ///< the binding of the first stream
    uint8_t isTessellated : 1 = 0;
    uint8_t topologyClass : 2 = 0; ///< a Gpu::PrimitiveTopologyClass
    uint8_t isRasterizationDisabled : 1 = 0;
    uint8_t unused : 4 = 0;
    uint8_t strides[kMostStreams] = {}; ///< 0: the same for all vertices
    uint8_t padding[7] = {};            ///< caches compare all bytes
};
static_assert(sizeof(MetalPipelineKey) == 64);

/// Returns null, with a message in the log, when the GPU refuses it.
Gpu::Ref<Gpu::RenderPipelineState> CreateRenderPipelineState(const MetalPipelineKey& key);

/// Each vertex program has a cache of its pipelines. It keeps failures as null, so that they aren't tried again.
using MetalPipelineCache = StateObjectCache<MetalPipelineKey, Gpu::Ref<Gpu::RenderPipelineState>>;

/// Makes pipelines ahead of their first draw, on jobs, and only a few at a time. A draw that comes earlier makes its
/// pipeline itself.
///
///     queue.Enqueue(key);
///
/// Any thread may use it.
class PipelineCreationQueue
{
public:
    /// Makes as many at once as GraphicsCaps::m_MaxAsyncPSOJobCount says.
    PipelineCreationQueue();
    /// Waits for what has begun, and forgets the rest.
    ~PipelineCreationQueue() { Forget(nullptr); }

    /// Asks for a pipeline. Nothing happens when it is there, or on its way.
    void Enqueue(const MetalPipelineKey& key, const JobFence& dependsOn = {});
    /// Call it before a program goes. Null stands for all programs.
    void Forget(const GpuProgramMetal* program);

private:
    struct Request
    {
        PipelineCreationQueue* queue;
        MetalPipelineKey key;
        JobFence dependsOn;
        JobFence job = {};
        bool isDone = false;

        bool Uses(const GpuProgramMetal* program) const;
    };

    void StartJobs();
    static void RunJob(void* request);

    const uint32_t m_MostJobs;
    Mutex m_Mutex; // guards what follows
    std::list<Request> m_Waiting;
    std::list<Request> m_Started; // the next call removes finished ones
    uint32_t m_RunningCount = 0;
};
