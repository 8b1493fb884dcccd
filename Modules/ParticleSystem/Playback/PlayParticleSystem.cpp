/*
 * Starts, simulates and ends a single system. StopEmitting sets needsRestart, and this flag
 * decides whether Play begins anew, with fresh time, loops and delay, or goes on where the system
 * was. A prewarmed Play and a restarting Simulate both let CalculateFastForward set the time at
 * which to begin and return the span to run, and then simulate that span at once. Ordinary
 * playback is left to the manager, to which the system is added, while Simulate takes it out and
 * leaves it paused.
 */
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

// Living particles stay. The time is noted so that HasEndedWhileCulled can tell when the last of
// them would be dead.
void ParticleSystem::StopEmitting()
{
    m_State.needsRestart = m_State.stopEmitting = true;
    m_State.stopTime = GetClock();
}

// Nobody has noted the end of a system that ran out while culled. This makes up for it, and
// through needsRestart the next Play starts it over.
void ParticleSystem::EndIfOverWhileCulled()
{
    if (!m_State.culled || m_State.playState != ParticleSystemPlayState::kPlaying || !HasEndedWhileCulled())
        return;
    StopEmitting();
    Clear();
}

// Seeds a generator of its own each time, so the same seed gives the same delay on every call.
// GetTotalTime relies on this to find how much of the delay has passed.
float ParticleSystem::EvaluateStartDelay() const
{
    XorshiftRandom random;
    random.SetSeed(m_MainSettings.randomSeed);
    return m_MainSettings.startDelay.Evaluate(0, random.GetFloat());
}

void ParticleSystem::SetTime(float time)
{
    m_State.time = 0;
    m_State.loopCount = 0;
    AdvanceLoopTime(m_MainSettings, m_State, time);
}

float ParticleSystem::GetTotalTime() const
{
    // With 2 loops of length 5, time 1.5 and a delay of 1 that has passed, this is 10 + 1.5 + 1 =
    // 12.5.
    return float(m_State.loopCount) * m_MainSettings.lengthInSec + m_State.time +
           (EvaluateStartDelay() - m_State.startDelayRemaining);
}

void ParticleSystem::SetPlayOnAwake(bool playOnAwake)
{
    m_MainSettings.playOnAwake = playOnAwake;
    ReportObjectChanged(this);
    const Transform& transform = GetTransform();
    // Goes down only through children that have a system: one without ends the walk for all that
    // lies below it.
    for (const Transform& child : transform.GetChildren())
        if (auto* const system = child.GetGameObject().GetComponent<ParticleSystem>())
            system->SetPlayOnAwake(playOnAwake);
}

bool ParticleSystem::IsSubEmitter() const
{
    // Holds only for the frame in which the system was last marked as driven, so the answer can
    // change from one frame to the next.
    return m_State.drivenFrame == ParticleSystemManager::Get().GetFrameNumber();
}

/// Estimates for how many particles it is worth reserving memory.
size_t ParticleSystem::EstimateMaxParticles() const
{
    const EmissionModule& emission = m_Data->modules.emission;
    const float lifetime = m_Data->modules.initial.startLifetime.GetValueRange().y;
    // The rate over distance counts as if the system moved one unit per second.
    const float rate = emission.rateOverTime.GetValueRange().y + emission.rateOverDistance.GetValueRange().y;
    const auto most = size_t(m_Data->modules.initial.maxNumParticles);

    // The bursts whose particles can be alive together.
    size_t burstTotal = 0;
    // Tries each burst as the first of a window as long as the lifetime, and keeps the fullest
    // window. With bursts of 10 at 0, 1 and 5 and a lifetime of 2, the windows hold 20, 10 and 10,
    // so the result is 20.
    for (int first = 0; first < emission.burstCount; ++first)
    {
        size_t total = 0;
        for (int i = 0; i < emission.burstCount; ++i)
        {
            const float delay = emission.bursts[i].time - emission.bursts[first].time;
            // Clamped before the cast, because converting a negative or too large float to size_t
            // is undefined.
            if (delay >= 0 && delay <= lifetime)
                total += size_t(std::clamp(emission.bursts[i].countCurve.GetScalar(), 0.0F, 1e9F));
        }
        burstTotal = std::max(burstTotal, total);
    }
    if (lifetime < INFINITY)
        return size_t(std::clamp(std::ceil(lifetime * rate), 0.0F, 1e9F)) + burstTotal;
    // Particles that never die pile up, so any rate at all will in time reach the maximum.
    return burstTotal + (rate > 0 ? most : 0);
}

void ParticleSystem::Play(bool allowPrewarm)
{
    constexpr size_t kMostReserved = 50000;
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    ParticleSystemManager& manager = ParticleSystemManager::Get();
    size_t capacity = std::min(EstimateMaxParticles(), kMostReserved);
    // With a ring buffer the maximum doesn't limit what is reserved, only kMostReserved does.
    if (m_MainSettings.ringBufferMode == ParticleSystemRingBufferMode::kDisabled)
        capacity = std::min(capacity, size_t(m_Data->modules.initial.maxNumParticles));
    m_Data->particles.Reserve(capacity);

    if (IsSubEmitter())
    {
        // A driven system skips all of the below: no new seeds, delay or prewarming, as its
        // particles come from another one.
        if (m_State.playState == ParticleSystemPlayState::kPlaying)
            return;
        m_State.playState = ParticleSystemPlayState::kPlaying;
        m_State.needsRestart = m_State.transformRefresh = true;
        manager.Add(*this);
        return;
    }

    // Has to come before needsRestart is read, since it may set it.
    EndIfOverWhileCulled();
    bool isPrewarmed = false;
    if (m_State.needsRestart)
    {
        m_State.playState = ParticleSystemPlayState::kPlaying;
        // If particles of the last run are still alive, this does nothing and the seeds stay too.
        // Only the time, the loops and the delay start over then.
        ForgetChanges();
        if (m_Data->particles.GetCount() == 0)
            ResetSeeds();
        m_State.time = m_State.pendingTime = 0;
        m_State.loopCount = 0;
        isPrewarmed = m_MainSettings.prewarm && m_MainSettings.looping && allowPrewarm;
        // Prewarming does away with the delay, even if the system doesn't loop or the caller
        // doesn't allow it to prewarm.
        m_State.startDelayRemaining = m_MainSettings.prewarm ? 0 : EvaluateStartDelay();
    }
    m_State.playState = ParticleSystemPlayState::kPlaying;
    m_State.stopEmitting = false;
    m_State.justStarted = true;
    UpdateEmitterTransforms();
    SetTransformInterests(true);
    if (m_State.needsRestart && m_State.proceduralSupported && !m_State.modifiedAtRuntime)
        UpdateBounds();
    if (m_State.culled)
    {
        if (ParticleSystemRenderer* const renderer = FindRenderer())
            renderer->SetRenderable(true);
        // The time out of sight is counted from now on, as the system may have been culled long
        // before this call.
        m_State.cullTime = GetClock();
        manager.Remove(*this);
    }
    else
        manager.Add(*this);

    // The target is time 0, seen as the end of earlier loops. Without a span the system simply
    // plays on without a past.
    const std::optional<float> span = isPrewarmed ? CalculateFastForward(0) : std::nullopt;
    if (!span)
        return;
    if (m_State.proceduralSupported && !m_State.modifiedAtRuntime)
        SimulateImmediate(ParticleSystemUpdateContext::kFixedTimeStep | ParticleSystemUpdateContext::kProcedural,
                          *span);
    else
    {
        ParticleSystem* const self = this;
        manager.UpdateAll({&self, 1}, &*span);
    }
}

// For particles that are emitted into a system from outside. One that doesn't play is set to
// playing with stopEmitting on, so it moves these particles but makes none by itself.
void ParticleSystem::EnsurePlayingForEmission()
{
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    EndIfOverWhileCulled();
    if (m_State.playState != ParticleSystemPlayState::kPlaying)
    {
        m_State.playState = ParticleSystemPlayState::kPlaying;
        m_State.stopEmitting = m_State.justStarted = true;
        m_State.culled = false; // until an update finds it out of sight
        if (!IsSubEmitter() && m_State.needsRestart)
            ResetSeeds();
        UpdateEmitterTransforms();
        SetTransformInterests(true);
        m_State.proceduralSupported = ComputeProceduralSupported();
    }
    if (m_State.stopEmitting && !m_State.culled)
        m_State.stopTime = GetClock(); // the last ones are born now
    ParticleSystemManager::Get().Add(*this);
}

// --- At once ---

void ParticleSystem::SimulateImmediate(uint32_t contextFlags, float time)
{
    if (!(contextFlags & ParticleSystemUpdateContext::kProcedural))
        ParticleSystemManager::Get().SyncAll(); // it may emit into others
    UpdateEmitterTransforms();
    // A system that isn't playing gets a time of 0, which is why Simulate sets the state to
    // playing before it calls this.
    const auto context = ParticleSystemUpdateContext::Create(
        *this, contextFlags, m_State.playState == ParticleSystemPlayState::kPlaying ? time : 0);
    context->Prepare();
    UpdateParticleSystem(*context);
    ApplyColliderForces();
    FinishUpdate();
}

void ParticleSystem::Simulate(uint32_t flags, float time)
{
    bool isSimulated = false;
    if (flags & kSimulateRestart)
    {
        ResetSeeds();
        // Clear sets the state to stopped only after this, and Play begins anew only with the
        // needsRestart that is set here.
        StopEmitting();
        Clear();
        // No prewarming in Play, as the fast forward below does it together with the target time.
        Play(false);
        float target = 0;
        // Without this flag the target is reached in one fast forward. With it, the fast forward
        // only goes to time 0, and the requested time is simulated at the end of the method, as
        // isSimulated stays false.
        if (!(flags & kSimulateFromScript))
        {
            target = time;
            // The delay uses up its share first. With a delay of 2, a time of 5 leads to target 3
            // and no delay left; a time of 1 leads to target 0 and a delay of 1.
            if (m_State.time == 0 && m_State.startDelayRemaining > 0)
            {
                target = std::max(time - m_State.startDelayRemaining, 0.0F);
                m_State.startDelayRemaining = std::max(m_State.startDelayRemaining - time, 0.0F);
            }
            isSimulated = true;
        }
        if (const std::optional<float> span = CalculateFastForward(target))
        {
            const bool isProcedural = m_State.proceduralSupported && !m_State.modifiedAtRuntime;
            SimulateImmediate((flags & ParticleSystemUpdateContext::kFixedTimeStep) |
                                  (isProcedural ? uint32_t(ParticleSystemUpdateContext::kProcedural) : 0),
                              *span);
        }
        else
        {
            // There is nothing to show at that time, so the system ends up stopped and empty, and
            // not paused as below.
            StopEmitting();
            Clear();
            UpdateSubEmitterBounds();
            return;
        }
    }
    else if (m_State.playState == ParticleSystemPlayState::kStopped)
        m_State.proceduralSupported = ComputeProceduralSupported();
    m_State.playState = ParticleSystemPlayState::kPlaying;
    if (!isSimulated)
        SimulateImmediate(
            flags & (ParticleSystemUpdateContext::kFixedTimeStep | ParticleSystemUpdateContext::kNoLargeSteps), time);
    m_State.playState = ParticleSystemPlayState::kPaused;
    // StopEmitting may have set it on the way here. Left on, the next Play would throw away the
    // time just simulated.
    m_State.needsRestart = false;
    ParticleSystemManager::Get().Remove(*this);
    UpdateSubEmitterBounds();
}

void ParticleSystem::UpdateSubEmitterBounds()
{
    for (const SubEmitterData& entry : m_Data->modules.sub.CollectSubEmitters())
        if (ParticleSystem* const system = entry.emitter; system != this)
            system->UpdateBounds();
}

// --- From the start to a later time ---

/// The longest life of particles that come from others, counted from the birth of the first one.
float ParticleSystem::GetMaxSubEmitterLifetime(float parentLifetime, int depth) const
{
    constexpr int kMostDepth = 16; // some lead back to themselves
    float longest = 0;
    for (const SubEmitterData& entry : m_Data->modules.sub.subEmitters)
    {
        const ParticleSystem* const system = entry.emitter;
        if (!system || system == this || depth == kMostDepth)
            continue;
        // Adds up the lifetimes along a chain, as a particle may be born just when its parent
        // dies. With a parent of 2, a child of 3 and a grandchild of 1 the sums are 5 and 6, and
        // the longest is 6.
        const float lifetime = system->m_Data->modules.initial.startLifetime.GetValueRange().y + parentLifetime;
        longest = std::max({longest, lifetime, system->GetMaxSubEmitterLifetime(lifetime, depth + 1)});
    }
    return longest;
}

float ParticleSystem::GetMaxLifetime() const
{
    const float lifetime = m_Data->modules.initial.startLifetime.GetValueRange().y;
    // An endless lifetime is replaced by the duration, which keeps the span of a fast forward
    // finite.
    return lifetime < INFINITY ? lifetime : m_MainSettings.lengthInSec;
}

float ParticleSystem::GetTimeToFill() const
{
    const float lifetime = GetMaxLifetime();
    return m_Data->modules.sub.enabled ? std::max(lifetime, GetMaxSubEmitterLifetime(lifetime)) : lifetime;
}

// Simulates only as much as can still be seen at the target. Take a duration of 5, a lifetime of 7
// and a step of 0.5. Prewarmed to target 0, the start is -7, which two loops shift to 3, and 7
// seconds later the time is 10, the end of a loop. Without prewarming, target 20 starts at 13 and
// runs 7 seconds.
std::optional<float> ParticleSystem::CalculateFastForward(float targetTime)
{
    const float duration = m_MainSettings.lengthInSec, step = GetTimeManager().GetFixedDeltaTime();
    // The last particle is dead before the target.
    if (!m_MainSettings.looping && targetTime > GetMaxLifetime() + duration)
        return {};
    const float lifetime = GetTimeToFill();
    const float rest = std::fmod(targetTime, step);
    float start = targetTime - lifetime - rest, span = lifetime + rest;
    // Nothing happened before time 0 here: target 3 with a lifetime of 7 starts at 0 and runs for
    // 3.
    if (!m_MainSettings.prewarm)
    {
        span = std::min(targetTime, span);
        start = std::max(0.0F, start);
    }
    // Prewarmed systems have gone through earlier loops.
    const float loopStart = start < 0 ? start + std::ceil(-start / duration) * duration : start;
    m_State.time = std::fmod(loopStart, duration);
    const float end = std::abs(start) + loopStart;
    // Large floats lie further apart than a step: 1e9 + 0.02 is still 1e9. The time would then
    // never move on.
    if (!(loopStart + step > loopStart && end + step > end))
    {
        LogErrorObject(GetInstanceID(), "Precision issue while prewarming particle system - 'Duration' or 'Start "
                                        "Lifetime' is likely a too large value.");
        return {};
    }
    // The span so far is in the system's own time: at speed 2, 7 seconds of it take 3.5. The lower
    // limit keeps a speed of 0 from dividing by zero.
    return span / std::max(0.001F, m_MainSettings.simulationSpeed);
}

// --- The end ---

void ParticleSystem::PerformStopAction()
{
    if (m_MainSettings.stopAction == ParticleSystemStopAction::kNone)
        return;
    // Comes after the test for kNone, so that sub-emitters without a stop action cause no warning.
    if (IsSubEmitter())
    {
        LogWarningObject(GetInstanceID(),
                         "Sub-emitters may not use stop actions. The Stop action will not be executed.");
        return;
    }
    switch (m_MainSettings.stopAction)
    {
    case ParticleSystemStopAction::kNone:
        break;
    case ParticleSystemStopAction::kDisable:
        GetGameObject().Deactivate();
        break;
    case ParticleSystemStopAction::kDestroy:
        DestroyObjectDelayed(&GetGameObject(), -100);
        break;
    case ParticleSystemStopAction::kCallback:
        SendMessage(kOnParticleSystemStopped, {});
        break;
    }
}
