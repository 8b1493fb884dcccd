#pragma once

#include "Runtime/Core/DynamicBitSet.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Jobs/JobFence.h"

#include <span>

class BaseRenderer;
class VFXBatch;

/// Tells which effects a cull has seen: a bit for each that a batch holds. A job fills it; wait for it before reading.
struct VFXCullVisibility
{
    VFXCullVisibility() = default;
    VFXCullVisibility(const VFXCullVisibility&) = delete;
    ~VFXCullVisibility() { WaitForJob(); }

    void WaitForJob();
    void Clear();
    /// Starts the job. All renderers must be those of effects.
    void ScheduleCullJob(std::span<const BaseRenderer* const> renderers);
    void MarkVisibleRenderers(std::span<const BaseRenderer* const> renderers);
    void MarkInstanceVisible(const VFXBatch& batch, uint32_t instance);

    JobFence fence;
    core::hash_map<const VFXBatch*, DynamicBitSet> visibleInstances{kMemTempJobAlloc};
};
