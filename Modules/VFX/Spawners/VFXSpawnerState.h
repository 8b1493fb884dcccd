#pragma once

#include "Modules/VFX/Values/VFXEventAttribute.h"

class VisualEffect;

enum VFXSpawnerLoopState : uint32_t
{
    kVFXSpawnerIdle,
    kVFXSpawnerDelayingBeforeLoop,
    kVFXSpawnerLooping,
    kVFXSpawnerDelayingAfterLoop
};

struct VFXSpawnerLoopSettings
{
    int32_t loopCount = -1;  ///< negative: without end
    float loopDuration = -1; ///< the same; in seconds, as the others
    float delayBeforeLoop = 0;
    float delayAfterLoop = 0;
};

/// How far a spawner is: it waits, spawns for a while, waits again, and so some times. Its attributes go with the
/// particles that it spawns; the first is their number, "spawnCount".
///
///     state.Start(settings);
///     state.BeginUpdate(settings, deltaTime);
///     state.SetSpawnCount(state.GetSpawnCount() + rate * deltaTime);
///     state.AdvanceTime();
///
/// Scripts have them, too: the spawner's own, while they are called, and copies.
class VFXSpawnerState
{
public:
    /// Makes the state for the effect in this slot of its batch.
    VFXSpawnerState(uint32_t instance, MemLabelId label);
    VFXSpawnerState(const VFXSpawnerState&) = delete;
    ~VFXSpawnerState();

    /// Has the spawner write into the buffer, and take over attributes of events from the effect's other buffers.
    void Init(VisualEffect& effect, VFXCPUBuffer& buffer, const dynamic_array<uint32_t>& playInputs,
              const dynamic_array<uint32_t>& stopInputs);

    /// Takes over attributes. Position 0 is an event; the positions of the inputs follow, first those that play.
    void ApplyInput(const uint32_t* attributes, uint32_t position);
    void Start(const VFXSpawnerLoopSettings& settings);
    void Stop(const uint32_t* attributes, uint32_t position);
    void SetLoopState(VFXSpawnerLoopState state);
    void BeginUpdate(const VFXSpawnerLoopSettings& settings, float deltaTime);
    void AdvanceTime();
    void CopyFrom(const VFXSpawnerState& source, bool isNewLoop, float spawnCount);

    VFXSpawnerLoopState GetLoopState() const { return m_LoopState; }
    bool IsNewLoop() const { return m_IsNewLoop; } ///< during its first update
    VFXEventAttribute& GetEventAttribute() const { return *m_EventAttribute; }
    uint32_t GetInstance() const { return m_Instance; }

    float GetSpawnCount() const; ///< 0 without attributes
    void SetSpawnCount(float count);

    VFXSpawnerLoopSettings settings;
    int32_t loopIndex = 0;
    double totalTime = 0; ///< in the present phase
    float deltaTime = 0;

private:
    float GetPhaseDuration() const;
    void BeginNextPhase();
    void SkipEmptyPhases();

    VFXSpawnerLoopState m_LoopState = kVFXSpawnerIdle;
    bool m_TakesSettings = false; // with the next update
    bool m_IsNewLoop = false;
    const uint32_t m_Instance;
    VFXEventAttribute* m_EventAttribute; // scripts may keep it: then it is empty
    VFXCPUBuffer* m_Buffer = nullptr;    // of the spawner; null for others
    dynamic_array<VFXRemapper> m_Remappers;
    dynamic_array<uint32_t> m_RemapperOfInput; // by position
};
