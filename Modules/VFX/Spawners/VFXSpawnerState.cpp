/*
 * Keeps a spawner's place in its cycle of delay, loop and delay, and the attributes that its
 * particles get. In an update, BeginUpdate takes the time step and perhaps new settings, the
 * caller counts particles, and AdvanceTime then moves the clock and, at a phase's end, the phase.
 * When SetLoopState or AdvanceTime changes the phase, SkipEmptyPhases goes past those of zero
 * length. Init has to come before ApplyInput, which uses the buffer and the remappers set there.
 */
#include "Modules/VFX/Spawners/VFXSpawnerState.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/VisualEffect.h"

#include <algorithm>
#include <cstring>

VFXSpawnerState::VFXSpawnerState(uint32_t instance, MemLabelId label)
    : m_Instance(instance)
    , m_EventAttribute(NewWithLabel<VFXEventAttribute>(label, label))
    , m_Remappers(label)
    , m_RemapperOfInput(label)
{
}

VFXSpawnerState::~VFXSpawnerState()
{
    // Release gives up only this state's reference. Detach comes first, so that a script that
    // still holds the object finds it empty.
    m_EventAttribute->Detach();
    m_EventAttribute->Release();
}

void VFXSpawnerState::Init(VisualEffect& effect, VFXCPUBuffer& buffer, const dynamic_array<uint32_t>& playInputs,
                           const dynamic_array<uint32_t>& stopInputs)
{
    m_Buffer = &buffer;
    m_EventAttribute->Attach(buffer, m_Instance);

    m_Remappers.clear();
    m_RemapperOfInput.clear();
    const auto addInput = [&](const VFXCPUBuffer& source)
    {
        VFXRemapper remapper;
        VFXCPUBuffer::BuildRemapper(remapper, source, buffer);
        const auto same = std::find(m_Remappers.begin(), m_Remappers.end(), remapper);
        // Inputs with equal remappers share one. If the event and the first input match and the
        // second input differs, this list becomes 0, 0, 1. The index is taken before the push_back
        // below, which may move the array and make `same` invalid.
        m_RemapperOfInput.push_back(uint32_t(same - m_Remappers.begin()));
        if (same == m_Remappers.end())
            m_Remappers.push_back(std::move(remapper));
    };
    addInput(effect.GetAssetData()->GetDefaultEventAttribute());
    for (const dynamic_array<uint32_t>* inputs : {&playInputs, &stopInputs})
        for (const uint32_t input : *inputs)
            addInput(effect.GetInstance().batch->GetCPUBuffers()[input]);

    m_LoopState = kVFXSpawnerIdle;
    m_TakesSettings = true;
    m_IsNewLoop = true;
    // BeginUpdate keeps this count of 0, so a state that leaves idle without Start ends after one
    // cycle: loopIndex becomes 1, which is not below 0.
    settings = {.loopCount = 0, .loopDuration = 0};
    loopIndex = 0;
    totalTime = deltaTime = 0;
}

void VFXSpawnerState::ApplyInput(const uint32_t* attributes, uint32_t position)
{
    if (attributes)
        VFXCPUBuffer::ApplyRemapper(m_Remappers[m_RemapperOfInput[position]], attributes, *m_Buffer, 0, m_Instance);
}

// --- The loop ---

void VFXSpawnerState::Start(const VFXSpawnerLoopSettings& newSettings)
{
    loopIndex = 0;
    m_TakesSettings = false;
    m_IsNewLoop = true;
    // Has to be set before SetLoopState, which reads the lengths to skip empty phases.
    settings = newSettings;
    SetLoopState(kVFXSpawnerDelayingBeforeLoop);
}

void VFXSpawnerState::Stop(const uint32_t* attributes, uint32_t position)
{
    ApplyInput(attributes, position);
    SetLoopState(kVFXSpawnerIdle);
}

void VFXSpawnerState::SetLoopState(VFXSpawnerLoopState state)
{
    state = VFXSpawnerLoopState(state & 3); // scripts pass any number
    if (state == m_LoopState)
        return;
    totalTime = 0;
    m_LoopState = state;
    SkipEmptyPhases();
}

void VFXSpawnerState::BeginUpdate(const VFXSpawnerLoopSettings& newSettings, float newDeltaTime)
{
    if (std::exchange(m_TakesSettings, false))
    {
        // The count stays as Start has set it, while the lengths may change from loop to loop.
        const int32_t loopCount = settings.loopCount;
        settings = newSettings;
        settings.loopCount = loopCount;
    }
    deltaTime = newDeltaTime;
}

void VFXSpawnerState::AdvanceTime()
{
    // Cleared before the phase can change, since BeginNextPhase sets it again for the next loop.
    m_IsNewLoop = false;
    totalTime += deltaTime;
    if (m_LoopState == kVFXSpawnerIdle)
        return;
    constexpr float kRounding = 0.0001F; // five frames of 0.02 seconds are a hair less than 0.1
    const float duration = GetPhaseDuration();
    // A negative duration has no end, and neither has NaN, as the comparison is negated. A phase
    // of 0.1 seconds ends from 0.0999 on.
    if (!(duration >= 0) || totalTime < duration - kRounding)
        return;
    totalTime = 0; // what it has taken longer is lost
    BeginNextPhase();
    SkipEmptyPhases();
}

float VFXSpawnerState::GetPhaseDuration() const
{
    switch (m_LoopState)
    {
    case kVFXSpawnerDelayingBeforeLoop:
        return settings.delayBeforeLoop;
    case kVFXSpawnerLooping:
        return settings.loopDuration;
    default:
        return settings.delayAfterLoop;
    }
}

void VFXSpawnerState::BeginNextPhase()
{
    if (m_LoopState != kVFXSpawnerDelayingAfterLoop)
    {
        m_LoopState = VFXSpawnerLoopState(m_LoopState + 1);
        return;
    }
    // With a loopCount of 2, the index becomes 1 and another loop begins, then 2 and the spawner
    // is idle. A negative count never gets there.
    ++loopIndex;
    if (settings.loopCount >= 0 && loopIndex >= settings.loopCount)
    {
        m_LoopState = kVFXSpawnerIdle;
        return;
    }
    m_LoopState = kVFXSpawnerDelayingBeforeLoop;
    m_TakesSettings = m_IsNewLoop = true;
}

void VFXSpawnerState::SkipEmptyPhases()
{
    // With all lengths 0, AdvanceTime has cleared m_IsNewLoop, so this runs through to the next
    // loop. There the flag is set again and stops it.
    while (m_LoopState != kVFXSpawnerIdle && GetPhaseDuration() == 0)
    {
        // Loops without any length take an update each, or there would be no end.
        if (m_IsNewLoop && settings.delayAfterLoop == 0 && settings.loopDuration == 0)
            return;
        BeginNextPhase();
    }
}

// --- Attributes ---

void VFXSpawnerState::CopyFrom(const VFXSpawnerState& source, bool isNewLoop, float spawnCount)
{
    m_LoopState = source.m_LoopState;
    m_TakesSettings = source.m_TakesSettings;
    // The caller gives the flag and the count, because the source may have gone on since its last
    // update. The instance, buffer and remappers stay this state's own.
    m_IsNewLoop = isNewLoop;
    settings = source.settings;
    loopIndex = source.loopIndex;
    totalTime = source.totalTime;
    deltaTime = source.deltaTime;
    m_EventAttribute->InitFromEventAttribute(*source.m_EventAttribute);
    SetSpawnCount(spawnCount);
}

float VFXSpawnerState::GetSpawnCount() const
{
    float count = 0;
    if (const uint32_t* words = m_EventAttribute->GetWords())
        std::memcpy(&count, words, sizeof(count));
    return count;
}

void VFXSpawnerState::SetSpawnCount(float count)
{
    if (uint32_t* words = m_EventAttribute->GetWords())
        std::memcpy(words, &count, sizeof(count));
}
