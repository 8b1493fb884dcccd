#pragma once

#include "Modules/VFX/Data/VFXCPUBuffer.h"
#include "Modules/VFX/Gpu/VFXTemporaryGPUBuffer.h"
#include "Modules/VFX/Manager/VFXUpdateContext.h"
#include "Runtime/Core/DynamicBitSet.h"

#include <atomic>

class RenderingCommandBuffer;
class Texture2D;
class VFXBakedCurveTexture;
class VFXBatchedEffect;
class VisualEffect;

/// A system of all effects of a batch together, for those that run on the graphics device.
///
///     main thread      BeginFrame
///     any threads      UpdateInstance, once for each effect, when its own systems are updated
///     one of them      RecordFrame: after the last
///     main thread      EndFrame
class VFXBatchSystem
{
public:
    virtual ~VFXBatchSystem() = default;

    virtual void BeginFrame(uint32_t pendingUpdates) = 0;
    /// Takes part in the update of an effect. `updateIndex` counts those that are updated in this frame, from 0 on.
    virtual void UpdateInstance(uint32_t slot, uint32_t updateIndex, VisualEffect& effect) = 0;
    virtual void RecordFrame(VFXUpdateContext& context) = 0;
    virtual void EndFrame() = 0;
    /// Starts over, for other effects.
    virtual void Reset() = 0;
};

/// Effects of one asset that share buffers, and run together on the graphics device. Each has a slot, which it keeps.
/// See VFXBatchedEffect, which has the batches.
class VFXBatch
{
public:
    static constexpr uint32_t kNotUpdated = 0xFFFFFFFF;

    VFXBatch(uint32_t capacity, VFXBatchedEffect& owner);
    VFXBatch(const VFXBatch&) = delete;
    ~VFXBatch();

    uint32_t GetCapacity() const { return uint32_t(m_UpdateIndices.size()); }
    uint32_t GetInstanceCount() const { return m_InstanceCount; }
    uint64_t GetEmptiedFrame() const { return m_EmptiedFrame; }

    /// Takes a free slot, of which there must be one. Its part of the CPU buffers is reset.
    uint32_t AllocateSlot();
    void FreeSlot(uint32_t slot);
    /// Resets the systems, once all effects have left the batch.
    void ResetSystems();

    dynamic_array<VFXCPUBuffer>& GetCPUBuffers() { return m_CPUBuffers; }
    VFXGPUBuffer& GetGPUBuffer(uint32_t index) { return m_GPUBuffers[index]; }
    void ResizeGPUBuffer(uint32_t index, uint64_t sizeInBytes);
    /// Records a command that uploads data. The upload takes place when the commands run.
    static void SetBufferDataCommand(RenderingCommandBuffer& commands, const VFXGPUBuffer& buffer, const void* data,
                                     size_t size, size_t offset);
    /// The temporary buffer that the key's user wrote so many frames ago. It is made when it is asked for.
    /// `countMultiplier` is for buffers that have a part for each of a camera's views.
    VFXTemporaryGPUBuffer& GetOrCreateTemporaryBuffer(uint32_t descIndex, uint64_t key, uint32_t pastFrameIndex,
                                                      uint32_t countMultiplier);

    VFXBatchSystem* GetSystem(uint32_t index) const { return m_Systems[index]; } ///< null: it has none

    // The texture with what effects bake for shaders. Null when they bake nothing.
    Texture2D* GetBakeTexture() const { return m_BakeTexture; }
    VFXBakedCurveTexture* GetBakedCurveTexture() const { return m_BakedCurves; }

    // The steps of a frame: see VFXBatchedEffect.
    void RegisterForUpdate(uint32_t slot);
    void BeginFrame();
    void UpdateInstance(uint32_t slot, VisualEffect& effect, VFXUpdateContext& context);
    void EndFrame();

    uint64_t GetCPUMemorySize() const;
    uint64_t GetGPUMemorySize() const;

private:
    void FlushUpdate(VFXUpdateContext& context);

    VFXBatchedEffect& m_Owner;
    uint32_t m_InstanceCount = 0;
    DynamicBitSet m_Slots{kMemDefault}; // a bit for each that is taken
    uint64_t m_EmptiedFrame;            // in which the last effect left
    dynamic_array<VFXCPUBuffer> m_CPUBuffers;
    dynamic_array<VFXGPUBuffer> m_GPUBuffers;
    dynamic_array<VFXTemporaryGPUBuffer> m_TemporaryBuffers;
    dynamic_array<VFXBatchSystem*> m_Systems;
    dynamic_array<uint32_t> m_UpdateIndices; // by slot: the place in this frame's order, or kNotUpdated
    std::atomic<int32_t> m_PendingUpdates = 0;
    VFXBakedCurveTexture* m_BakedCurves = nullptr;
    Texture2D* m_BakeTexture = nullptr;
    int32_t m_BakeTextureID = 0;
};
