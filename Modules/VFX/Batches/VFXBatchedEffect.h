#pragma once

#include "Modules/VFX/Batches/VFXBatch.h"
#include "Modules/VFX/Batches/VFXSystem.h"
#include "Runtime/Core/HashMap.h"

/// Information about an asset's effects. Scripts know the layout of this struct, and of the next one.
struct VFXBatchedEffectInfo
{
    int32_t asset = 0; ///< instance ID
    uint32_t activeBatchCount = 0;
    uint32_t inactiveBatchCount = 0;
    uint32_t activeInstanceCount = 0;
    uint32_t unbatchedInstanceCount = 0;
    uint32_t totalInstanceCapacity = 0;
    uint32_t maxInstancePerBatchCapacity = 0;
    uint64_t totalGPUSizeInBytes = 0;
    uint64_t totalCPUSizeInBytes = 0;
};
static_assert(sizeof(VFXBatchedEffectInfo) == 48);

struct VFXBatchInfo
{
    uint32_t capacity = 0;
    uint32_t activeInstanceCount = 0;
};

/// All effects of one asset, in batches. An effect is known by the handle that it gets.
///
///     const uint32_t handle = batched.AddInstance(true);
///     ...
///     batched.RemoveInstance(handle);
///
/// A frame takes these steps. Only UpdateInstance runs on other threads than the main one, on many at a time:
///
///     RegisterForUpdate    for each effect that is to be updated
///     BeginFrame           tells how many steps of which length each takes
///     UpdateInstance       for each of them, when it is updated. The last of a batch runs the batch's own part.
///     EndFrame
class VFXBatchedEffect
{
public:
    static constexpr uint32_t kNoHandle = 0xFFFFFFFF;

    explicit VFXBatchedEffect(const VisualEffectAsset& asset);
    VFXBatchedEffect(const VFXBatchedEffect&) = delete;
    ~VFXBatchedEffect();

    const VisualEffectAsset& GetAsset() const { return m_Asset; }
    VFXBatchSystemInfo& GetSystemInfo(uint32_t index) const { return *m_SystemInfos[index]; }

    // --- Effects ---

    uint32_t AddInstance(bool allowInstancing);
    /// Removes an instance. Returns false when there is none.
    bool RemoveInstance(uint32_t handle);
    /// Removes the batches that have been empty for long, or all empty ones.
    void CleanupEmptyBatches(bool force);

    struct Location
    {
        VFXBatch* batch = nullptr;
        uint32_t slot = 0;
    };
    /// The place of an instance. It has no batch when there is no such instance.
    Location FindInstance(uint32_t handle) const;

    // --- A frame ---

    void ClearTaskCaches();
    void RegisterForUpdate(VisualEffect& effect);
    void BeginFrame(const VFXFrameTime& time);
    void UpdateInstance(VisualEffect& effect, VFXUpdateContext& context);
    void EndFrame();

    uint32_t GetStepCount() const { return m_StepCount; }
    float GetStepDelta() const { return m_StepDelta; }

    // --- For scripts ---

    void GetInfo(VFXBatchedEffectInfo& info) const;
    VFXBatchInfo GetBatchInfo(uint32_t index) const;

private:
    VFXBatch& GetFreeBatch(uint32_t capacity);
    void DestroyBatch(VFXBatch* batch);

    const VisualEffectAsset& m_Asset;
    uint32_t m_LastHandle = 0;
    dynamic_array<VFXBatchSystemInfo*> m_SystemInfos{kMemVFX};
    core::hash_map<uint32_t, Location> m_Instances{kMemVFX};
    dynamic_array<VFXBatch*> m_ActiveBatches{kMemVFX};
    dynamic_array<VFXBatch*> m_EmptyBatches{kMemVFX};
    uint32_t m_StepCount = 0;
    float m_StepDelta = 0;
};
