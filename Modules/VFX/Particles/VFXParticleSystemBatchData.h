#pragma once

#include "Modules/VFX/Batches/VFXBatch.h"
#include "Modules/VFX/Gpu/VFXIndirectArgsBuilder.h"
#include "Modules/VFX/Particles/VFXParticleBatchSystemInfo.h"
#include "Modules/VFX/Particles/VFXReadbackRange.h"

#include <atomic>

class Material;
class VFXParticleSystem;

/// The work for the graphics device in one update of one effect.
struct VFXParticleStep
{
    uint32_t particleBound = 0; ///< no particle has a higher number
    uint32_t seed = 0;
    dynamic_array<uint32_t> graphValues;
    /// The number of the first new particle. For a system that takes events, it is the entry with their number, as a
    /// VFXIndirectArgsHandle.
    uint32_t spawnIndex = 0;
    uint32_t requestCount = 0;          ///< how many requests there are for new particles
    dynamic_array<uint32_t> attributes; ///< those of each request, as shaders read them
    dynamic_array<uint32_t> spawnSums;  ///< for each request, the new particles up to its end
    dynamic_array<VFXIndirectArgsHandle> eventOutputs;
};

/// The particles of all effects of a batch. They lie in the same buffers, and each step of a frame moves them together.
///
/// Effects leave their steps here, each in its own slot. When the last effect of the batch is updated, the steps become
/// commands for the graphics device. An effect with fewer steps than others takes part in the last ones.
class VFXParticleSystemBatchData final : public VFXBatchSystem
{
public:
    VFXParticleSystemBatchData(const VisualEffectAsset& asset, const VFXParticleBatchSystemInfo& info, VFXBatch& batch);
    ~VFXParticleSystemBatchData() override;

    void BeginFrame(uint32_t pendingUpdates) override;
    void UpdateInstance(uint32_t slot, uint32_t updateIndex, VisualEffect& effect) override;
    void RecordFrame(VFXUpdateContext& context) override;
    void EndFrame() override {} // commands for cameras need the steps until the next frame
    void Reset() override;

    /// The state of one effect.
    struct Instance
    {
        dynamic_array<VFXParticleStep> steps; ///< of this frame
        VFXParticleSystem* system = nullptr;  ///< null: it is not updated in this frame
        uint32_t activeIndex = kVFXNoIndex;   ///< its place among the effects that took part in the last step
        uint32_t aliveCount = 0;              ///< how many particles were alive, as last read back from the device
        MinMaxAABB bounds{Vector3f::kZero, Vector3f::kZero}; ///< around these particles, with the padding
        Vector3f boundsPadding = Vector3f::kZero;
        uint32_t resetFrame = 0; ///< what is read back of earlier frames doesn't concern the effect
    };
    Instance& GetInstance(uint32_t slot) { return m_Instances[slot]; }
    const Instance& GetInstance(uint32_t slot) const { return m_Instances[slot]; }

    // These count the particles that are alive.

    bool IsCounting() const { return m_Counts.IsBusy(); }
    /// The frame of the latest counts. It is 0 when none have come.
    uint32_t GetCountedFrame() const { return m_CountedFrame; }
    void CountSoon(uint32_t frame); ///< counts the particles in that frame, or before

    // These are for drawing.

    Material* GetOutputMaterial(uint32_t output) const;
    VFXIndirectArgsHandle GetOutputArguments(uint32_t output) const { return m_OutputArguments[output]; }
    uint32_t GetActiveCount() const { return m_Steps.empty() ? 0 : uint32_t(m_Steps.back().slots.size()); }
    uint32_t GetBatchCapacity() const { return uint32_t(m_Instances.size()); }

private:
    static constexpr uint32_t kBoundsWords = 6;

    /// A group of effects for which a task has the same values. One dispatch does them all.
    struct Group
    {
        uint32_t hash;
        VisualEffect* effect;           ///< the first of the group
        dynamic_array<uint32_t> places; ///< the places of all in the step
        dynamic_array<uint32_t> bounds; ///< sums of the effects' particle bounds
        dynamic_array<uint32_t> spawns; ///< sums of the new particles
        uint32_t threadCount = 0;       ///< each effect begins a new group of threads
    };
    /// A step of all effects that take part in it. Each array has the parts of one effect after the other.
    struct Step
    {
        dynamic_array<uint32_t> slots;
        dynamic_array<uint32_t> contextData; ///< the particle bound and the seed
        dynamic_array<uint32_t> graphValues;
        dynamic_array<uint32_t> spawnParameters;
        dynamic_array<uint32_t> attributes;
        dynamic_array<uint32_t> spawnSums;
        dynamic_array<uint32_t> requestSums; ///< sums of the effects' requests
        dynamic_array<VFXIndirectArgsHandle> eventOutputs;
        dynamic_array<dynamic_array<Group>> groups; ///< by the task's instanceSplitIndex
        bool isUploaded = false;
    };

    /// The data that commands get.
    struct Task
    {
        VFXParticleSystemBatchData* data;
        uint32_t step;
        uint32_t index = 0;
        VFXIndirectArgsHandle arguments = kInvalidVFXIndirectArgs;
    };
    template <void (VFXParticleSystemBatchData::*kFunction)(const Task&)>
    static void Run(const Task& task)
    {
        (task.data->*kFunction)(task);
    }
    template <void (VFXParticleSystemBatchData::*kFunction)(const Task&)>
    void Add(VFXTaskCommandList& list, uint32_t key, const Task& task)
    {
        list.Add<&Run<kFunction>>(key, task, &m_Batch);
    }
    uint32_t GetKey(uint32_t step, uint32_t order) const;

    // Called on the thread that updates the last effect.
    void AddToStep(Step& step, uint32_t slot, VFXParticleStep& record);
    void AddToGroups(Step& step, VisualEffect& effect, uint32_t bound, uint32_t spawnCount);
    bool IsParentAwake() const;
    void RecordStep(uint32_t step, VFXUpdateContext& context);
    void RecordCameraTasks(VFXUpdateContext& context);
    void RecordSort(VFXTaskCommandList& list, uint32_t key, const Task& task);
    void RecordOutputs(VFXUpdateContext& context);
    void AddDrawArguments(uint32_t output, VFXUpdateContext& context);
    void AddMeshArguments(uint32_t output, VFXUpdateContext& context);
    void AddCountCopy(uint32_t output, VFXIndirectArgsHandle arguments, VFXUpdateContext& context);
    void RecordReadbacks(VFXUpdateContext& context);

    // The commands, which run on the main thread
    void GrowBuffers(const Task& task);
    void ClearEventCounts(const Task& task);
    void ClearDrawCounts(const Task& task);
    void ClearDrawCountsOfCamera(const Task& task);
    void ClearBounds(const Task& task);
    void Upload(const Task& task);
    void Initialize(const Task& task);
    void InitializeFromEvents(const Task& task);
    void UpdateParticles(const Task& task);
    void UpdateStrips(const Task& task);
    void CopyEventCount(const Task& task);
    void CopyDrawCount(const Task& task);
    void ApplyOutputValues(const Task& task);
    void ReadCounts(const Task& task);
    void ReadBounds(const Task& task);

    GraphicsBuffer* GetBuffer(uint32_t index) const; ///< null: there is none
    void Reserve(uint32_t buffer, size_t wordCount);
    void UploadWords(uint32_t buffer, const dynamic_array<uint32_t>& words);
    void ClearCounts(const dynamic_array<uint32_t>& buffers);
    void CopyDeadListCount();
    void DispatchTask(const Task& task, bool isInitializing);
    void TakeCounts();
    void TakeBounds();

    const VFXParticleBatchSystemInfo& m_Info;
    VFXBatch& m_Batch;
    dynamic_array<Instance> m_Instances;                    // by slot
    dynamic_array<uint32_t> m_ActiveSlots;                  // of this frame
    dynamic_array<Step> m_Steps;                            // of this frame
    VisualEffect* m_Effect = nullptr;                       // whose values are those of all, where they don't differ
    dynamic_array<PPtr<Material>> m_OutputMaterials;        // they may go first when the game ends
    dynamic_array<VFXIndirectArgsHandle> m_OutputArguments; // of this frame

    VFXReadbackRange m_Counts; // of the dead
    VFXReadbackRange m_BoundsWords;
    const uint32_t m_CountInterval; // in frames; kVFXNoIndex: never
    std::atomic<uint32_t> m_NextCountFrame;
    uint32_t m_CountRequestFrame = 0;
    uint32_t m_BoundsRequestFrame = 0;
    uint32_t m_CountedFrame = 0;
};
