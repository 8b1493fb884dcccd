#include "Modules/VFX/Manager/VFXCullVisibility.h"

#include "Modules/VFX/Batches/VFXBatch.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Runtime/Profiler/ProfilerMarker.h"

static ProfilerMarker s_CullJob("VFX.CullJob", kProfilerVFX);

namespace
{
struct CullJobData
{
    VFXCullVisibility& target;
    dynamic_array<const BaseRenderer*> renderers;
};

void RunCullJob(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_CullJob);
    auto* data = static_cast<CullJobData*>(userData);
    data->target.MarkVisibleRenderers(data->renderers);
    DeleteWithLabel(data, kMemTempJobAlloc);
}
} // namespace

void VFXCullVisibility::WaitForJob()
{
    SyncFence(fence);
}

void VFXCullVisibility::Clear()
{
    WaitForJob();
    visibleInstances.clear();
}

void VFXCullVisibility::ScheduleCullJob(std::span<const BaseRenderer* const> renderers)
{
    WaitForJob();
    dynamic_array<const BaseRenderer*> copy(renderers.data(), renderers.data() + renderers.size(), kMemTempJobAlloc);
    ScheduleJob(fence, &RunCullJob,
                new (AllocateWithLabel(sizeof(CullJobData), alignof(CullJobData), kMemTempJobAlloc))
                    CullJobData{*this, dynamic_array<const BaseRenderer*>(std::move(copy), kMemTempJobAlloc)});
}

void VFXCullVisibility::MarkVisibleRenderers(std::span<const BaseRenderer* const> renderers)
{
    for (const BaseRenderer* renderer : renderers)
    {
        const auto& effect = static_cast<const VFXRenderer&>(*renderer);
        if (effect.batch)
            MarkInstanceVisible(*effect.batch, effect.batchInstanceIndex);
    }
}

void VFXCullVisibility::MarkInstanceVisible(const VFXBatch& batch, uint32_t instance)
{
    DynamicBitSet& instances = visibleInstances.try_emplace(&batch, kMemTempJobAlloc).first->second;
    if (instances.size() == 0)
        instances.Resize(batch.GetCapacity());
    if (instance < instances.size())
        instances.Set(instance, true);
}
