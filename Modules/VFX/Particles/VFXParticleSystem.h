#pragma once

#include "Modules/VFX/Particles/VFXParticleSystemBatchData.h"

/// The particles of one effect. The graphics device moves them together with those of the batch: this class counts
/// them, and tells the batch what each update is to do.
class VFXParticleSystem final : public VFXSystem
{
public:
    VFXParticleSystem(VisualEffect& owner, uint32_t systemIndex);

    void Reset() override;
    void Update(VFXStepParameters& step, VFXUpdateContext& context) override;
    /// Spawns particles for an event. The first attribute is their number.
    void InitFromEvent(const uint32_t* attributes, VFXStepParameters& step) override;

    // VFXParticleDraws.cpp
    void CollectOutputs(dynamic_array<VFXOutputEntry>& outputs) override;
    size_t GetDrawDataSize(uint32_t taskIndex) const override;
    void PrepareDraw(VFXDrawRecord& record, uint32_t taskIndex, ShaderPropertySheet& properties) override;

    void AddBounds(MinMaxAABB& bounds) const override;
    void GetParticleSystemInfo(VFXParticleSystemInfo& info) const override;
    uint32_t GetAliveCount() const override;
    MinMaxAABB GetComputedBounds() const override;
    Vector3f GetBoundsPadding() const override { return GetInstance().boundsPadding; }
    bool IsSleeping() const override { return m_IsSleeping; }

private:
    const VFXParticleBatchSystemInfo& GetInfo() const { return static_cast<const VFXParticleBatchSystemInfo&>(m_Info); }
    VFXParticleSystemBatchData& GetBatchData() const
    {
        return static_cast<VFXParticleSystemBatchData&>(*m_BatchSystem);
    }
    VFXParticleSystemBatchData::Instance& GetInstance() const { return GetBatchData().GetInstance(GetInstanceSlot()); }

    void Spawn(const uint32_t* attributes, const VFXGPURemapper& remapper);
    const VFXParticleSystem* GetParent() const;
    bool ShouldSleep(const VFXParticleSystem* parent) const;
    uint32_t GetParticleBound() const { return GetInfo().IsCountedByDevice() ? GetDesc().capacity : m_TotalSpawned; }
    void ResetBuffers();
    void WriteGraphValues(dynamic_array<uint32_t>& values) const;
    void AddEventOutputs(VFXParticleStep& record, VFXUpdateContext& context);
    AABB GetBounds() const;

    // The changes since the last step
    uint32_t m_PendingSpawnCount = 0;
    uint32_t m_RequestCount = 0;
    dynamic_array<uint32_t> m_Attributes; // as shaders read them
    dynamic_array<uint32_t> m_SpawnSums;

    uint32_t m_TotalSpawned = 0;
    uint32_t m_LastSpawnFrame = 0;
    uint32_t m_EventFrame = 0; // in which other systems could last take events from it
    bool m_IsSleeping = true;
};
