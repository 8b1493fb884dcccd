#pragma once

#include "Modules/VFX/Spawners/VFXSpawnerState.h"

struct VFXStepParameters;
struct VFXTaskDesc;
struct VFXUpdateContext;

/// The state of an update of a spawner, or of an event for it.
struct VFXSpawnerUpdate
{
    /// Computes expressions that read the spawner's state, up to `end`.
    void EvaluateExpressions(uint32_t begin, uint32_t end) const;

    VisualEffect& effect;
    VFXSpawnerState& state;
    VFXStepParameters& step;
    VFXUpdateContext& context;
};

/// A part of a spawner. It adds to the number of particles, or does something else with each update, on the thread that
/// updates the effect.
class VFXSpawnerTask
{
public:
    /// Makes a task. `enabled` is the place of a boolean among the effect's values. With kVFXNoIndex, the task is
    /// always enabled.
    explicit VFXSpawnerTask(uint32_t enabled) : m_Enabled(enabled) {}
    VFXSpawnerTask(const VFXSpawnerTask&) = delete;
    virtual ~VFXSpawnerTask() = default;

    virtual void OnPlay(const VFXSpawnerUpdate& update) {}
    virtual void OnStop(const VFXSpawnerUpdate& update) {}
    virtual void Process(const VFXSpawnerUpdate& update) = 0;

protected:
    bool IsEnabled(VisualEffect& effect) const;

private:
    const uint32_t m_Enabled;
};

/// Makes a task. Returns null, with an error in the log, for an unknown type.
VFXSpawnerTask* CreateSpawnerTask(const VFXTaskDesc& desc, VisualEffect& effect, VFXSpawnerState& state);
/// Makes the task that calls a script.
VFXSpawnerTask* CreateSpawnerCallbackTask(const VFXTaskDesc& desc, VisualEffect& effect, uint32_t enabled);

/// Finds the expression's value among those of the effect. Returns kVFXNoIndex when there are not so many words.
uint32_t FindSpawnerValue(VisualEffect& effect, uint32_t expressionIndex, uint32_t wordCount);
