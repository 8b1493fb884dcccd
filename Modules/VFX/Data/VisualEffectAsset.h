#pragma once

#include "Modules/VFX/Data/VFXCPUBuffer.h"
#include "Modules/VFX/Data/VisualEffectInfo.h"

class VFXValueContainer;

/// The base of everything that visual effects are made of.
class VisualEffectObject : public NamedObject
{
    DECLARE_NATIVE_CLASS(VisualEffectObject, NamedObject, 2059678085)

public:
    using NamedObject::NamedObject;
};

/// A visual effect as the graph's compiler has left it: systems that spawn, move and draw particles, the buffers that
/// they share, and the expressions from which they take their values. VisualEffect components play it.
///
/// An asset of another version than the engine's, or with contents that don't fit together, is empty.
///
/// Nobody changes it once it is read, but for the caches of its tasks.
class VisualEffectAsset final : public VisualEffectObject
{
    DECLARE_NATIVE_CLASS(VisualEffectAsset, VisualEffectObject, 2058629509)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr uint32_t kRuntimeVersion = 35;

    /// The threads on which effects may be updated.
    enum ParallelUpdateMode : uint32_t
    {
        kMainThreadOnly = 0,
        kAnyThread = 2
    };

    VisualEffectAsset(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

    void MainThreadCleanup() override;

    const VisualEffectInfo& GetInfo() const { return m_Infos; }
    const VFXExpressionContainer& GetExpressions() const { return m_Infos.expressions; }
    const dynamic_array<VFXSystemDesc>& GetSystems() const { return m_Systems; }
    const dynamic_array<VFXEventDesc>& GetEvents() const { return m_Infos.events; }
    const dynamic_array<VFXCPUBufferDesc>& GetCPUBuffers() const { return m_Infos.cpuBuffers; }
    const dynamic_array<VFXGPUBufferDesc>& GetBuffers() const { return m_Infos.buffers; }
    const dynamic_array<VFXTemporaryGPUBufferDesc>& GetTemporaryBuffers() const { return m_Infos.temporaryBuffers; }

    /// Describes the attributes that events can have. It is empty when there are none.
    const VFXCPUBufferDesc& GetEventAttributeDesc() const;
    /// The attributes of events that are sent without any.
    const VFXCPUBuffer& GetDefaultEventAttribute() const { return m_DefaultEventAttribute; }

    ParallelUpdateMode GetParallelUpdateMode() const { return m_ParallelUpdateMode; }
    /// The number of layers: one more than the highest layer of a system.
    uint32_t GetLayerCount() const { return m_LayerCount; }
    /// The number of effects that one batch may hold. At least 1.
    uint32_t GetInstancingCapacity() const;

    /// Fills the container with the values with which an effect begins.
    void ApplyPropertySheet(VFXValueContainer& values) const;
    /// Makes systems look for the processors of their tasks again.
    void ResetTaskCaches() const;

private:
    void FinishRead();
    bool HasRightVersion() const;
    bool IsSound() const;
    void ClearContent();
    ParallelUpdateMode ComputeParallelUpdateMode() const;
    uint32_t ComputeLayerCount() const;

    VisualEffectInfo m_Infos;
    dynamic_array<VFXSystemDesc> m_Systems;

    // These are made from the stored data.
    VFXCPUBuffer m_DefaultEventAttribute;
    ParallelUpdateMode m_ParallelUpdateMode = kAnyThread;
    uint32_t m_LayerCount = 0;
};
