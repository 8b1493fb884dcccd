/*
 * Does a spawner's work in small parts: tasks that add to the particle count, one that writes an
 * attribute and one that evaluates expressions, with a factory that chooses by type. Tasks that
 * need values look up their places when they are created, but read them again when they use them,
 * so changed values count without new tasks. The counting tasks share one Process, which reports a
 * new loop and then adds what Count returns while the spawner is looping. The other two don't ask
 * for the phase.
 */
#include "Modules/VFX/Spawners/VFXSpawnerTask.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Expressions/VFXExpressionEvaluator.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

// Passes the spawner's state along, which lets expressions read it. The :: is needed, because this
// method hides the free function of the same name.
void VFXSpawnerUpdate::EvaluateExpressions(uint32_t begin, uint32_t end) const
{
    ::EvaluateExpressions(effect.GetAssetData()->GetExpressions(), effect.GetValueStore(), begin, end,
                          {.step = step,
                           .camera = context.camera,
                           .bakedCurves = effect.GetInstance().batch->GetBakedCurveTexture(),
                           .spawnerState = &state});
}

uint32_t FindSpawnerValue(VisualEffect& effect, uint32_t expressionIndex, uint32_t wordCount)
{
    const dynamic_array<Expression>& expressions = effect.GetAssetData()->GetExpressions().expressions;
    if (expressionIndex >= expressions.size())
        return kVFXNoIndex;
    const auto index = uint32_t(expressions[expressionIndex].valueIndex);
    // Callers ask for as many words as they will read, one for a float and two for a range. Later
    // reads rely on this and only compare the index with kVFXNoIndex.
    return effect.GetValueStore().HasWords(index, wordCount) ? index : kVFXNoIndex;
}

bool VFXSpawnerTask::IsEnabled(VisualEffect& effect) const
{
    return m_Enabled == kVFXNoIndex || effect.GetValueStore().Get<bool>(m_Enabled);
}

namespace
{
/// Finds a task's value by its name. Of several values with that name, the last one counts.
uint32_t FindValue(const VFXTaskDesc& desc, VisualEffect& effect, FastPropertyName name, uint32_t wordCount)
{
    // If the last one has no usable value, the result is kVFXNoIndex; earlier ones with that name
    // are not tried.
    for (size_t i = desc.values.size(); i > 0; --i)
        if (desc.values[i - 1].name == name)
            return FindSpawnerValue(effect, desc.values[i - 1].index, wordCount);
    return kVFXNoIndex;
}

/// Two numbers between which one is drawn.
class Range
{
public:
    Range(const VFXTaskDesc& desc, VisualEffect& effect, FastPropertyName name)
        : m_Index(FindValue(desc, effect, name, 2))
    {
    }

    bool IsThere() const { return m_Index != kVFXNoIndex; }
    // Call this only if IsThere. Between 2 and 6, a random 0.25 gives 4 * 0.25 + 2 = 3. A number
    // is taken from the step's generator even if both ends are equal, so one more or one fewer
    // draw changes all that follow.
    float Draw(const VFXSpawnerUpdate& update) const
    {
        const auto range = update.effect.GetValueStore().Get<Vector2f>(m_Index);
        return (range.y - range.x) * update.step.random->GetFloat() + range.x;
    }

private:
    const uint32_t m_Index;
};

const FastPropertyName s_Enabled("_vfx_enabled");
const FastPropertyName s_Rate("Rate");
const FastPropertyName s_Count("Count");
const FastPropertyName s_Delay("Delay");
const FastPropertyName s_Number("nb");
const FastPropertyName s_Period("period");

// --- Those that count particles. Without their values they do nothing. ---

class CountingTask : public VFXSpawnerTask
{
public:
    using VFXSpawnerTask::VFXSpawnerTask;

    void Process(const VFXSpawnerUpdate& update) final
    {
        // Has to come first, as OnNewLoop and Count read the values without a test.
        if (!HasValues())
            return;
        // A loop is new in its first update, which may be in the delay before it. Count then finds
        // the numbers drawn here when the looping phase begins.
        if (update.state.IsNewLoop())
            OnNewLoop(update);
        // Adds to the count instead of setting it, so several tasks in a spawner sum up.
        if (update.state.GetLoopState() == kVFXSpawnerLooping && IsEnabled(update.effect))
            update.state.SetSpawnCount(update.state.GetSpawnCount() + Count(update));
    }

protected:
    virtual bool HasValues() const = 0;
    /// Called even while the task is disabled, so that later random numbers stay the same.
    virtual void OnNewLoop(const VFXSpawnerUpdate& update) {}
    virtual float Count(const VFXSpawnerUpdate& update) = 0;
};

class VFXSpawnerConstantRateTask final : public CountingTask
{
public:
    VFXSpawnerConstantRateTask(uint32_t enabled, const VFXTaskDesc& desc, VisualEffect& effect)
        : CountingTask(enabled), m_Rate(FindValue(desc, effect, s_Rate, 1))
    {
    }

private:
    bool HasValues() const override { return m_Rate != kVFXNoIndex; }
    float Count(const VFXSpawnerUpdate& update) override
    {
        // A rate of 30 and a step of 0.02 seconds give 0.6 particles. The spawner carries such
        // fractions over to its next update.
        return update.effect.GetValueStore().Get<float>(m_Rate) * update.state.deltaTime;
    }

    const uint32_t m_Rate;
};

/// Once in each loop.
class VFXSpawnerSingleShotTask final : public CountingTask
{
public:
    VFXSpawnerSingleShotTask(uint32_t enabled, const VFXTaskDesc& desc, VisualEffect& effect)
        : CountingTask(enabled), m_CountRange(desc, effect, s_Count), m_DelayRange(desc, effect, s_Delay)
    {
    }

private:
    bool HasValues() const override { return m_CountRange.IsThere() && m_DelayRange.IsThere(); }
    void OnNewLoop(const VFXSpawnerUpdate& update) override
    {
        m_HasFired = false;
        // Drawn once and kept, so that the moment doesn't move from update to update.
        m_Delay = m_DelayRange.Draw(update);
    }
    float Count(const VFXSpawnerUpdate& update) override
    {
        // The time is that before this update's step, so a delay of 0 fires in the first looping
        // update. With a delay of 0.05 and steps of 0.02, the times 0, 0.02 and 0.04 are too early
        // and 0.06 fires. A task that is disabled at that moment fires once it is enabled, if the
        // loop still runs.
        if (m_HasFired || !(m_Delay <= update.state.totalTime))
            return 0;
        m_HasFired = true;
        return m_CountRange.Draw(update);
    }

    const Range m_CountRange;
    const Range m_DelayRange;
    bool m_HasFired = false;
    float m_Delay = 0;
};

/// Spawns particles now and then, at most once in an update.
class VFXSpawnerPeriodicShotTask final : public CountingTask
{
public:
    VFXSpawnerPeriodicShotTask(uint32_t enabled, const VFXTaskDesc& desc, VisualEffect& effect)
        : CountingTask(enabled), m_CountRange(desc, effect, s_Number), m_PeriodRange(desc, effect, s_Period)
    {
    }

private:
    bool HasValues() const override { return m_CountRange.IsThere() && m_PeriodRange.IsThere(); }
    // The first shot comes after a period, not at the start of the loop.
    void OnNewLoop(const VFXSpawnerUpdate& update) override { m_NextShot = m_PeriodRange.Draw(update); }
    float Count(const VFXSpawnerUpdate& update) override
    {
        if (m_NextShot > update.state.totalTime)
            return 0;
        // Counts on from the planned time, not from the present one, so delays don't add up. With
        // a period of 0.1 and steps of 0.25, the shot due at 0.1 comes at 0.25 and the one due at
        // 0.2 comes at 0.5. The period is drawn before the count, and swapping them would change
        // the random results.
        m_NextShot += m_PeriodRange.Draw(update);
        return m_CountRange.Draw(update);
    }

    const Range m_CountRange;
    const Range m_PeriodRange;
    double m_NextShot = 0;
};

/// The rate goes from one random number to the next.
class VFXSpawnerVariableRateTask final : public CountingTask
{
public:
    VFXSpawnerVariableRateTask(uint32_t enabled, const VFXTaskDesc& desc, VisualEffect& effect)
        : CountingTask(enabled), m_RateRange(desc, effect, s_Number), m_PeriodRange(desc, effect, s_Period)
    {
    }

private:
    bool HasValues() const override { return m_RateRange.IsThere() && m_PeriodRange.IsThere(); }
    void OnNewLoop(const VFXSpawnerUpdate& update) override
    {
        // Each call moves m_NextRate into m_Rate and draws another. After the second, both rates
        // are new and nothing from the last loop is left. The first call's period is overwritten,
        // but its draw still uses up a random number.
        BeginSegment(update, 0); // draws the rate at the loop's start
        BeginSegment(update, 0);
    }
    void BeginSegment(const VFXSpawnerUpdate& update, double time)
    {
        m_Rate = m_NextRate;
        m_Begin = time;
        m_NextRate = m_RateRange.Draw(update);
        m_End = time + m_PeriodRange.Draw(update);
    }
    float Count(const VFXSpawnerUpdate& update) override
    {
        const double time = update.state.totalTime, length = m_End - m_Begin;
        if (length > 0 && time - m_Begin < length)
        {
            // The time can be before m_Begin when SetLoopState has set the clock back to 0; the
            // rate then stays at m_Rate. From 10 to 20 over 2 seconds, a time of 0.5 gives a part
            // of 0.25 and a rate of 12.5.
            const auto part = float(std::max((time - m_Begin) / length, 0.0));
            return (m_Rate + (m_NextRate - m_Rate) * part) * update.state.deltaTime;
        }
        // The next segment begins at the present time, even if the last one ended earlier, and
        // starts with the rate that one was going to. A period of 0 or less brings a new segment
        // with each update.
        BeginSegment(update, time);
        return m_Rate * update.state.deltaTime;
    }

    const Range m_RateRange;
    const Range m_PeriodRange;
    float m_Rate = 0;
    float m_NextRate = 0;
    double m_Begin = 0;
    double m_End = 0;
};

// --- Others ---

/// Writes a value into an attribute, whether the spawner runs or not.
class VFXSpawnerSetAttributeTask final : public VFXSpawnerTask
{
public:
    VFXSpawnerSetAttributeTask(uint32_t enabled, const VFXTaskDesc& desc, VisualEffect& effect,
                               const VFXSpawnerState& state)
        : VFXSpawnerTask(enabled)
    {
        const dynamic_array<Expression>& expressions = effect.GetAssetData()->GetExpressions().expressions;
        // Only the last value counts. When the constructor leaves early, m_Offset stays
        // kVFXNoIndex and Process does nothing.
        if (desc.values.empty() || desc.values.back().index >= expressions.size())
            return;
        const VFXMapping& value = desc.values.back();
        const uint32_t type = GetExpressionValueType(expressions[value.index]);
        if (!IsPlainValueType(type) || type == kVFXValueMatrix4x4)
        {
            LogError("Invalid VFXValueType: %d", type);
            return;
        }
        const VFXCPUBuffer::Attribute* const attribute =
            state.GetEventAttribute().GetBuffer().FindAttribute(value.name);
        m_WordCount = GetVFXValueTypeSize(type);
        m_Value = FindSpawnerValue(effect, value.index, m_WordCount);
        // The types have to be the same, since Process copies the words without converting them. A
        // valid offset also tells Process that m_Value and m_WordCount can be used.
        if (attribute && attribute->type == type && m_Value != kVFXNoIndex)
            m_Offset = attribute->offset;
    }

    void Process(const VFXSpawnerUpdate& update) override
    {
        uint32_t* const words = update.state.GetEventAttribute().GetWords();
        if (m_Offset != kVFXNoIndex && words && IsEnabled(update.effect))
            std::copy_n(update.effect.GetValueStore().GetWords(m_Value), m_WordCount, words + m_Offset);
    }

private:
    uint32_t m_Offset = kVFXNoIndex; // none: there is no such attribute
    uint32_t m_Value = 0;
    uint32_t m_WordCount = 0;
};

class VFXSpawnerEvaluateTask final : public VFXSpawnerTask
{
public:
    /// The values are pairs: from an expression up to another.
    VFXSpawnerEvaluateTask(uint32_t enabled, const VFXTaskDesc& desc) : VFXSpawnerTask(enabled), m_Values(desc.values)
    {
    }

    void Process(const VFXSpawnerUpdate& update) override
    {
        // A last value without a partner is left out. Tasks run in the order of the description,
        // so those that follow can use the results.
        for (size_t i = 0; i + 1 < m_Values.size(); i += 2)
            update.EvaluateExpressions(m_Values[i].index, m_Values[i + 1].index);
    }

private:
    // A reference into the description, which therefore has to outlive the task.
    const dynamic_array<VFXMapping>& m_Values;
};
} // namespace

// The state must have been through Init, because the task that sets an attribute searches its
// buffer. The caller owns the result.
VFXSpawnerTask* CreateSpawnerTask(const VFXTaskDesc& desc, VisualEffect& effect, VFXSpawnerState& state)
{
    const MemLabelId label = effect.GetMemoryLabel();
    const uint32_t enabled = FindValue(desc, effect, s_Enabled, 1);
    switch (desc.type)
    {
    case kVFXTaskConstantRate:
        return NewWithLabel<VFXSpawnerConstantRateTask>(label, enabled, desc, effect);
    case kVFXTaskSingleShot:
        return NewWithLabel<VFXSpawnerSingleShotTask>(label, enabled, desc, effect);
    case kVFXTaskPeriodicShots:
        return NewWithLabel<VFXSpawnerPeriodicShotTask>(label, enabled, desc, effect);
    case kVFXTaskVariableRate:
        return NewWithLabel<VFXSpawnerVariableRateTask>(label, enabled, desc, effect);
    case kVFXTaskScriptCallback:
        return CreateSpawnerCallbackTask(desc, effect, enabled);
    case kVFXTaskSetAttribute:
        return NewWithLabel<VFXSpawnerSetAttributeTask>(label, enabled, desc, effect, state);
    case kVFXTaskEvaluateExpressions:
        return NewWithLabel<VFXSpawnerEvaluateTask>(label, enabled, desc);
    }
    LogError("Failed to create spawner task");
    return nullptr;
}
