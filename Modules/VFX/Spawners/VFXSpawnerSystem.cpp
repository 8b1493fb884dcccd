/*
 * Runs a spawner: checks its description, builds its tasks, and has them add up a particle count
 * in the batch's buffer. Events from outside come in through the public Play and Stop at position
 * 0. Update finds those of other spawners by reading their buffers, and both ways lead to the
 * private overloads. An update handles the play inputs first, then the tasks, the clock and the
 * stop inputs. Reset has to run before that, as it looks up the values and creates the tasks.
 */
#include "Modules/VFX/Batches/VFXBatch.h"
#include "Modules/VFX/Batches/VFXSystemKinds.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Spawners/VFXSpawnerTask.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Logging/LogEntry.h"

#include <bit>
#include <cmath>

namespace
{
const FastPropertyName s_PlayInput("spawner_input_OnPlay");
const FastPropertyName s_StopInput("spawner_input_OnStop");
const FastPropertyName s_Output("spawner_output");
const FastPropertyName s_SpawnCount("spawnCount");
const FastPropertyName s_LoopCount("LoopCount");
const FastPropertyName s_LoopDuration("LoopDuration");
const FastPropertyName s_DelayBeforeLoop("DelayBeforeLoop");
const FastPropertyName s_DelayAfterLoop("DelayAfterLoop");
const FastPropertyName s_FirstRange("start_a");

/// Decides how many particles come with each update, and with which attributes. The result goes into a buffer of the
/// batch, which particles, output events and other spawners read. What is less than a particle waits for the next
/// update.
class VFXSpawnerSystem final : public VFXSystem
{
public:
    VFXSpawnerSystem(VisualEffect& owner, uint32_t systemIndex)
        : VFXSystem(owner, systemIndex), m_State(GetInstanceSlot(), GetMemoryLabel())
    {
    }
    // The tasks go while m_State still exists, since they were created with a reference to it.
    ~VFXSpawnerSystem() override { ReleaseTasks(); }

    static bool IsValidDesc(const VFXSystemDesc& desc, const dynamic_array<VFXCPUBuffer>& buffers);

    void Reset() override;
    void Update(VFXStepParameters& step, VFXUpdateContext& context) override;
    void Play(const uint32_t* attributes, VFXStepParameters& step, VFXUpdateContext& context) override
    {
        Play(attributes, 0, {m_Owner, m_State, step, context});
    }
    void Stop(const uint32_t* attributes, VFXStepParameters& step, VFXUpdateContext& context) override
    {
        Stop(attributes, 0, {m_Owner, m_State, step, context});
    }
    void GetSpawnerState(VFXSpawnerState& state) const override
    {
        state.CopyFrom(m_State, m_WasNewLoop, m_LastSpawnCount);
    }

private:
    struct Range
    {
        uint32_t begin, end;
    };

    void ReleaseTasks();
    void Play(const uint32_t* attributes, uint32_t position, const VFXSpawnerUpdate& update);
    void Stop(const uint32_t* attributes, uint32_t position, const VFXSpawnerUpdate& update);
    const uint32_t* GetFiredInput(uint32_t buffer) const;
    void EvaluateRanges(const VFXSpawnerUpdate& update) const;
    template <class T>
    T ReadValue(uint32_t index, T missing) const
    {
        // A value that the effect doesn't have is replaced by the caller's default.
        return index != kVFXNoIndex ? GetValueStore().Get<T>(index) : missing;
    }
    VFXSpawnerLoopSettings ReadLoopSettings() const;

    VFXSpawnerState m_State;
    // Places among the effect's values
    uint32_t m_LoopCount = kVFXNoIndex;
    uint32_t m_LoopDuration = kVFXNoIndex;
    uint32_t m_DelayBeforeLoop = kVFXNoIndex;
    uint32_t m_DelayAfterLoop = kVFXNoIndex;
    dynamic_array<Range> m_Ranges; // of expressions that read the state
    dynamic_array<VFXSpawnerTask*> m_Tasks;
    // Buffers of the batch
    dynamic_array<uint32_t> m_PlayInputs;
    dynamic_array<uint32_t> m_StopInputs;
    // Of the last update
    float m_LastSpawnCount = 0;
    bool m_WasNewLoop = false;
};

bool VFXSpawnerSystem::IsValidDesc(const VFXSystemDesc& desc, const dynamic_array<VFXCPUBuffer>& buffers)
{
    for (size_t i = 0; i < desc.tasks.size(); ++i)
        if (!(desc.tasks[i].type & kVFXSpawnerTaskCategory))
        {
            LogError("Unexpected task in spawner at : %i", int(i));
            return false;
        }
    bool hasOutput = false;
    for (const VFXMapping& mapping : desc.buffers)
    {
        if (mapping.name != s_PlayInput && mapping.name != s_StopInput && mapping.name != s_Output)
        {
            LogError("Unexpected buffer output : %s", mapping.name.GetName());
            return false;
        }
        // Checked before the buffer is looked up below. Reset and Update index the buffers without
        // another check.
        if (mapping.index >= buffers.size())
        {
            LogError("BufferMapping is out of range : %i (max %i)", int(mapping.index), int(buffers.size()));
            return false;
        }
        // The count has to be a float in the first word, because GetSpawnCount, SetSpawnCount and
        // GetFiredInput go straight to that word.
        const VFXCPUBuffer::Attribute* const count = buffers[mapping.index].FindAttribute(s_SpawnCount);
        if (!count || count->type != kVFXValueFloat || count->offset != 0)
        {
            LogError("VFXCPUBuffer except a spawnCount in the layout");
            return false;
        }
        hasOutput |= mapping.name == s_Output;
    }
    // Reset takes the output's index without a test, so a spawner without an output must not be
    // created.
    if (!hasOutput)
        LogError("Unable to retrieve expected spawner_output");
    return hasOutput;
}

void VFXSpawnerSystem::ReleaseTasks()
{
    for (VFXSpawnerTask* task : m_Tasks)
        DeleteWithLabel(task, GetMemoryLabel());
    // Leaves an empty list, so that Reset can fill it anew and the destructor can call this at any
    // time.
    m_Tasks.clear();
}

void VFXSpawnerSystem::Reset()
{
    ReleaseTasks();
    const VFXSystemDesc& desc = GetDesc();
    m_PlayInputs.clear();
    m_StopInputs.clear();
    // IsValidDesc lets only three names through, so what is neither output nor play input is a
    // stop input. The order in these lists gives the positions that Init and Update use.
    for (const VFXMapping& mapping : desc.buffers)
        if (mapping.name != s_Output)
            (mapping.name == s_PlayInput ? m_PlayInputs : m_StopInputs).push_back(mapping.index);

    const auto findValue = [&](FastPropertyName name)
    { return FindSpawnerValue(m_Owner, FindMappedIndex(desc.values, name), 1); };
    m_LoopCount = findValue(s_LoopCount);
    m_LoopDuration = findValue(s_LoopDuration);
    m_DelayBeforeLoop = findValue(s_DelayBeforeLoop);
    m_DelayAfterLoop = findValue(s_DelayAfterLoop);
    m_Ranges.clear();
    // From the first range on, the values are taken in pairs by their place, whatever their names.
    // Of five entries, the first four make two ranges and the fifth is left out.
    if (const VFXMapping* first = FindMapping(desc.values, s_FirstRange))
        for (; desc.values.end() - first >= 2; first += 2)
            m_Ranges.push_back({first[0].index, first[1].index});

    const uint32_t output = FindMappedIndex(desc.buffers, s_Output);
    // Needs the input lists from above, and has to come before the tasks: one that sets an
    // attribute looks for it in the state's buffer when it is created.
    m_State.Init(m_Owner, m_Owner.GetInstance().batch->GetCPUBuffers()[output], m_PlayInputs, m_StopInputs);
    // A task that can't be created is left out, and the others still work.
    for (const VFXTaskDesc& task : desc.tasks)
        if (VFXSpawnerTask* created = CreateSpawnerTask(task, m_Owner, m_State))
            m_Tasks.push_back(created);
    m_LastSpawnCount = 0;
    m_WasNewLoop = false;
}

// --- What it does ---

void VFXSpawnerSystem::EvaluateRanges(const VFXSpawnerUpdate& update) const
{
    for (const Range& range : m_Ranges)
        update.EvaluateExpressions(range.begin, range.end);
}

VFXSpawnerLoopSettings VFXSpawnerSystem::ReadLoopSettings() const
{
    // Without any of these values, the spawner starts at once and loops without end, since the
    // default count and duration are -1 and the delays are 0.
    const VFXSpawnerLoopSettings missing;
    return {.loopCount = ReadValue(m_LoopCount, missing.loopCount),
            .loopDuration = ReadValue(m_LoopDuration, missing.loopDuration),
            .delayBeforeLoop = ReadValue(m_DelayBeforeLoop, missing.delayBeforeLoop),
            .delayAfterLoop = ReadValue(m_DelayAfterLoop, missing.delayAfterLoop)};
}

void VFXSpawnerSystem::Play(const uint32_t* attributes, uint32_t position, const VFXSpawnerUpdate& update)
{
    // The attributes come first, as the expressions can read the state. The settings are read
    // after the expressions, which may compute them, and the tasks hear of it when the state has
    // started.
    m_State.ApplyInput(attributes, position);
    EvaluateRanges(update);
    m_State.Start(ReadLoopSettings());
    for (VFXSpawnerTask* task : m_Tasks)
        task->OnPlay(update);
}

void VFXSpawnerSystem::Stop(const uint32_t* attributes, uint32_t position, const VFXSpawnerUpdate& update)
{
    // Evaluated before the state changes, so the expressions still see the attributes and the
    // phase from before the stop.
    EvaluateRanges(update);
    m_State.Stop(attributes, position);
    for (VFXSpawnerTask* task : m_Tasks)
        task->OnStop(update);
}

/// The attributes that another spawner has written, if it has spawned anything.
const uint32_t* VFXSpawnerSystem::GetFiredInput(uint32_t buffer) const
{
    const VFXBatchedEffect::Location location = m_Owner.GetInstance();
    const uint32_t* const words = location.batch->GetCPUBuffers()[buffer].GetRecord(location.slot);
    // The first word is the count. A spawner that has only a fraction such as 0.6 has not fired,
    // and a NaN fails the comparison too.
    return words && std::bit_cast<float>(words[0]) >= 1 ? words : nullptr;
}

void VFXSpawnerSystem::Update(VFXStepParameters& step, VFXUpdateContext& context)
{
    const VFXSpawnerUpdate update = {m_Owner, m_State, step, context};
    // Position 0 belongs to events from outside. The number goes up for inputs that haven't fired
    // as well, or the later ones would get the wrong remapper.
    uint32_t position = 1;
    for (const uint32_t input : m_PlayInputs)
    {
        if (const uint32_t* attributes = GetFiredInput(input))
        {
            // The input's attributes begin with its own spawn count. This spawner's count is put
            // back afterwards, so that it doesn't take over the other's number.
            const float count = m_State.GetSpawnCount();
            Play(attributes, position, update);
            m_State.SetSpawnCount(count);
        }
        ++position;
    }

    const float left = m_State.GetSpawnCount();
    // With 2.5 particles in each update, the first leaves 2.5. The next keeps 0.5 of that, adds
    // 2.5 and gives 3, and the one after starts from 0 again. A new loop drops the fraction, and
    // so does a count that isn't finite, which would otherwise stay for good.
    const float fraction = m_State.IsNewLoop() || !std::isfinite(left) ? 0 : left - std::trunc(left);
    // Cleared before the expressions and tasks run, so that they see only what this update has
    // added so far.
    m_State.SetSpawnCount(0);
    EvaluateRanges(update);
    // Comes after the expressions that may compute the settings, and before the tasks, which read
    // deltaTime and the phase.
    m_State.BeginUpdate(ReadLoopSettings(), step.deltaTime);
    for (VFXSpawnerTask* task : m_Tasks)
        task->Process(update);
    m_LastSpawnCount = m_State.GetSpawnCount();
    m_WasNewLoop = m_State.IsNewLoop();
    m_State.AdvanceTime();
    // Added after m_LastSpawnCount has been taken, which therefore holds what the tasks have
    // counted, without the rest from before.
    m_State.SetSpawnCount(m_State.GetSpawnCount() + fraction);

    // Stopping comes last, so the particles counted in this update still appear. Positions go on
    // from the play inputs: after two of those, the first stop input has position 3.
    for (const uint32_t input : m_StopInputs)
    {
        if (const uint32_t* attributes = GetFiredInput(input))
        {
            const float count = m_State.GetSpawnCount();
            Stop(attributes, position, update);
            m_State.SetSpawnCount(count);
        }
        ++position;
    }
}
} // namespace

VFXSystem* CreateSpawnerSystem(VisualEffect& effect, uint32_t systemIndex)
{
    // The constructor and Reset check nothing themselves, so a description that fails here gives
    // no system but null. The caller still has to call Reset before the first update.
    if (!VFXSpawnerSystem::IsValidDesc(effect.GetAssetData()->GetSystems()[systemIndex],
                                       effect.GetInstance().batch->GetCPUBuffers()))
        return nullptr;
    return NewWithLabel<VFXSpawnerSystem>(effect.GetMemoryLabel(), effect, systemIndex);
}
