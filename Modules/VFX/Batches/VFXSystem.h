#pragma once

#include "Modules/VFX/Data/VisualEffectInfo.h"
#include "Modules/VFX/Manager/VFXUpdateContext.h"
#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Math/MinMaxAABB.h"

class GraphicsBuffer;
class Material;
class ShaderPropertySheet;
class VFXBatchSystem;
class VFXSpawnerState;
class VFXSystem;
class VFXValueContainer;
class VisualEffect;
class VisualEffectAsset;

/// Information about a system of particles. Scripts know the layout.
struct VFXParticleSystemInfo
{
    uint32_t aliveCount = 0;
    uint32_t capacity = 0;
    bool isSleeping = false;
    AABB bounds = AABB::kZero;
};
static_assert(sizeof(VFXParticleSystemInfo) == 36);

/// An output task, which draws something of a system.
struct VFXOutputEntry
{
    /// Makes an entry with the priority of the task.
    VFXOutputEntry(VFXSystem& inSystem, uint32_t inTaskIndex, Material* inMaterial);

    Material* material; ///< may be null
    int32_t sortPriority;
    VFXSystem* system;
    uint32_t taskIndex;
};

/// The data of a system that a draw needs, in the memory of the frame's render nodes. Systems derive from it.
struct VFXDrawData
{
    virtual ~VFXDrawData() = default;

    uint32_t batchCapacity = kVFXNoIndex; ///< effects for which the batch has room, if it matters
    uint32_t meshKey = 0;                 ///< effects with different ones aren't drawn together
};

/// One output in one frame. Nothing is drawn without data, or without a function.
struct VFXDrawRecord
{
    VFXDrawData* data = nullptr; ///< the place for it, until the system has written it
    /// Draws the output. `channels` are those that the shader reads.
    void (*draw)(const VFXDrawData& data, uint32_t channels) = nullptr;
    /// Draws the same output of several effects at once. When it is null, each is drawn by itself.
    void (*drawInstanced)(const VFXDrawData& first, const RenderNodeQueue& queue, const RenderBatch& batch,
                          uint32_t channels) = nullptr;
};

/// The data that all effects of an asset share for one system. Some kinds derive from it.
struct VFXBatchSystemInfo
{
    VFXBatchSystemInfo(const VFXSystemDesc& inDesc, uint32_t inIndex) : desc(inDesc), index(inIndex) {}
    VFXBatchSystemInfo(const VFXBatchSystemInfo&) = delete;
    virtual ~VFXBatchSystemInfo() = default;

    const VFXSystemDesc& desc;
    const uint32_t index; ///< in the asset
};

/// A part of an effect that runs: a spawner, particles, a mesh, or an output event. Each VisualEffect has one for each
/// system of its asset, in the same order, but for those whose description is wrong.
///
/// Update runs on any thread, one effect at a time. What concerns the graphics device goes into the lists of the
/// context. All else is for the main thread.
class VFXSystem
{
public:
    VFXSystem(VisualEffect& owner, uint32_t systemIndex);
    VFXSystem(const VFXSystem&) = delete;
    virtual ~VFXSystem() = default;

    /// Called when the effect starts, or starts again.
    virtual void Reset() = 0;
    virtual void Update(VFXStepParameters& step, VFXUpdateContext& context) = 0;

    // Events call these, of which each kind of system knows some. `attributes` are the event's, as the asset lays them
    // out, or null without any.
    virtual void Play(const uint32_t* attributes, VFXStepParameters& step, VFXUpdateContext& context) {}
    virtual void Stop(const uint32_t* attributes, VFXStepParameters& step, VFXUpdateContext& context) {}
    virtual void InitFromEvent(const uint32_t* attributes, VFXStepParameters& step) {}

    /// Adds the outputs of the system, in the order of its tasks.
    virtual void CollectOutputs(dynamic_array<VFXOutputEntry>& outputs) {}
    /// The size of the VFXDrawData for an output.
    virtual size_t GetDrawDataSize(uint32_t taskIndex) const { return 0; }
    /// Makes the draw data in the record's place. `properties` are those of the output's material.
    virtual void PrepareDraw(VFXDrawRecord& record, uint32_t taskIndex, ShaderPropertySheet& properties) {}

    virtual void AddBounds(MinMaxAABB& bounds) const {}

    // Scripts read the state of particles and spawners through these.
    virtual void GetParticleSystemInfo(VFXParticleSystemInfo& info) const {}
    virtual void GetSpawnerState(VFXSpawnerState& state) const {}
    virtual uint32_t GetAliveCount() const { return 0; }
    virtual MinMaxAABB GetComputedBounds() const { return {Vector3f::kZero, Vector3f::kZero}; }
    virtual Vector3f GetBoundsPadding() const { return Vector3f::kZero; }
    /// Whether the system has nothing to simulate or to draw.
    virtual bool IsSleeping() const { return false; }

    VisualEffect& GetOwner() const { return m_Owner; }
    const VFXSystemDesc& GetDesc() const { return m_Info.desc; }
    uint32_t GetIndex() const { return m_Info.index; }

protected:
    MemLabelId GetMemoryLabel() const;
    uint32_t GetInstanceSlot() const; ///< of the effect in its batch
    GraphicsBuffer* GetInstanceBuffer(uint32_t bufferIndex) const;
    const VFXGPUBufferDesc& GetBufferDesc(uint32_t bufferIndex) const;

    VFXValueContainer& GetValueStore() const;
    uint32_t GetValueIndex(uint32_t expressionIndex) const; ///< among the effect's values
    const uint32_t* GetExpressionValueWords(uint32_t expressionIndex) const;
    Object* GetExpressionObject(uint32_t expressionIndex) const;

    VisualEffect& m_Owner;
    VFXBatchSystemInfo& m_Info;
    VFXBatchSystem* const m_BatchSystem; // null for kinds that have none
};

/// Makes the system of an effect that has joined its batch. Returns null, mostly with an error in the log, when its
/// description is wrong.
VFXSystem* CreateSystem(VisualEffect& effect, uint32_t systemIndex);
VFXBatchSystemInfo* CreateBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex);
/// Makes the shared part of a system for a batch. Returns null for kinds that have none.
VFXBatchSystem* CreateBatchSystem(const VisualEffectAsset& asset, VFXBatchSystemInfo& info, VFXBatch& batch);
