#include "Runtime/Player/TimeManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cmath>

static constexpr float kDefaultDelta = 0.02F;
static constexpr float kSmallestDelta = 1e-5F;
static constexpr float kSmallestFixedDelta = 0.0001F;
static constexpr float kLargestFixedDelta = 10;
static constexpr double kMostFixedStepsPerFrame = 100'000;

template <class TransferFunction>
void TimeManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_FixedTime.m_DeltaTime, "Fixed Timestep");
    transfer.Transfer(m_MaximumTimestep, "Maximum Allowed Timestep");
    transfer.Transfer(m_TimeScale, "m_TimeScale");
    transfer.Transfer(m_MaximumParticleTimestep, "Maximum Particle Timestep");
}
IMPLEMENT_OBJECT_TRANSFER(TimeManager)
REGISTER_NATIVE_CLASS(TimeManager, "Core")

void TimeHolder::SetPausedTime(double seconds)
{
    m_PausedDeltaTime = std::min(float(seconds - m_PausedTime), m_UnscaledDeltaTime);
    m_PausedTime = seconds;
}

template <class TransferFunction>
void TimeHolder::TransferRuntimeState(TransferFunction& transfer)
{
    transfer.Transfer(m_CurFrameTime, "m_CurFrameTime");
    transfer.Transfer(m_LastFrameTime, "m_LastFrameTime");
    transfer.Transfer(m_UnscaledTime, "m_UnscaledTime");
    transfer.Transfer(m_DeltaTime, "m_DeltaTime");
    transfer.Transfer(m_UnscaledDeltaTime, "m_UnscaledDeltaTime");
    transfer.Transfer(m_SmoothDeltaTime, "m_SmoothDeltaTime");
    transfer.Transfer(m_SmoothingWeight, "m_SmoothingWeight");
    transfer.Transfer(m_InvDeltaTime, "m_InvDeltaTime");
}

template <class TransferFunction>
void TimeManager::TransferRuntimeState(TransferFunction& transfer)
{
    uint32_t reserved = 0;
    bool reservedFlag = false;
    transfer.Transfer(m_SkipFirstUpdate, "m_SkipFirstUpdate");
    transfer.Transfer(m_UseDefaultDelta, "m_UseDefaultDelta");
    transfer.Transfer(m_FirstFixedStep, "m_FirstFixedStep");
    transfer.Transfer(m_FrameCount, "m_FrameCount");
    transfer.Transfer(m_RenderFrameCount, "m_RenderFrameCount");
    transfer.Transfer(reserved, "reserved");
    transfer.Transfer(m_CaptureDeltaTime, "m_CaptureDeltaTime");
    transfer.Transfer(m_ZeroTime, "m_ZeroTime");
    transfer.Transfer(m_RealtimeStartTime, "m_RealtimeStartTime");
    transfer.Transfer(m_LevelLoadOffset, "m_LevelLoadOffset");
    transfer.Transfer(reservedFlag, "reservedFlag");
    transfer.Transfer(m_InFixedTimeStep, "m_InFixedTimeStep");
    transfer.Transfer(m_TimeScale, "m_TimeScale");
    transfer.Transfer(m_MaximumTimestep, "m_MaximumTimestep");
    transfer.Transfer(m_MaximumParticleTimestep, "m_MaximumParticleTimestep");
    transfer.Transfer(m_LastFrameStamp, "m_LastFrameStamp");
    m_DynamicTime.TransferRuntimeState(transfer);
    m_FixedTime.TransferRuntimeState(transfer);
    m_ActiveTime.TransferRuntimeState(transfer);
}
template void TimeManager::TransferRuntimeState(StreamedBinaryWrite&);
template void TimeManager::TransferRuntimeState(StreamedBinaryRead&);

TimeManager::TimeManager(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    m_FixedTime.m_DeltaTime = kDefaultDelta;
    StartClocks(IsPlaying());
}

void TimeManager::StartClocks(bool playing)
{
    m_DynamicTime = {};
    if (playing)
    {
        m_DynamicTime.m_DeltaTime = m_DynamicTime.m_UnscaledDeltaTime = kDefaultDelta;
        m_DynamicTime.m_InvDeltaTime = 1 / kDefaultDelta;
    }
    const float fixedDelta = m_FixedTime.m_DeltaTime;
    m_FixedTime = {.m_DeltaTime = fixedDelta,
                   .m_UnscaledDeltaTime = fixedDelta,
                   .m_SmoothDeltaTime = fixedDelta,
                   .m_InvDeltaTime = 1 / fixedDelta};
    m_ActiveTime = m_DynamicTime;

    m_SkipFirstUpdate = m_UseDefaultDelta = m_FirstFixedStep = true;
    m_FrameCount = 0;
    m_RenderFrameCount = 0;
    m_CaptureDeltaTime = 0;
    m_LevelLoadOffset = m_PausedTime = 0;
    m_ZeroTime = m_RealtimeStartTime = GetTimeSinceStartup();
    GlobalCallbacks::Get().timeReset.Invoke();
}

void TimeManager::ResetTime(bool playing)
{
    StartClocks(playing);
}

void TimeManager::DidLoadLevel()
{
    m_LevelLoadOffset = -m_DynamicTime.m_CurFrameTime;
    m_SkipFirstUpdate = m_UseDefaultDelta = true;
    m_LastGap = GetTimeSinceStartup();
}

void TimeManager::ResetDeltaAfterPause()
{
    m_UseDefaultDelta = true;
    m_LastGap = GetTimeSinceStartup();
    m_PausedTime = std::max(m_PausedTime, m_LastGap - m_RealtimeStartTime - m_DynamicTime.GetUnpausedTime());
}

// --- Settings ---

void TimeManager::Reset()
{
    m_FixedTime.m_DeltaTime = kDefaultDelta;
    m_TimeScale = 1;
    m_MaximumTimestep = 1.0F / 3;
    m_MaximumParticleTimestep = 0.03F;
}

void TimeManager::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    m_FixedTime.m_SmoothDeltaTime = m_FixedTime.m_DeltaTime;
    m_FixedTime.m_InvDeltaTime = 1 / m_FixedTime.m_DeltaTime;
}

static float ZeroIfNaN(float value)
{
    return std::isnan(value) ? 0 : value;
}

void TimeManager::CheckConsistency()
{
    m_FixedTime.m_DeltaTime = std::clamp(ZeroIfNaN(m_FixedTime.m_DeltaTime), kSmallestFixedDelta, kLargestFixedDelta);
    SetMaximumDeltaTime(ZeroIfNaN(m_MaximumTimestep));
    SetMaximumParticleDeltaTime(ZeroIfNaN(m_MaximumParticleTimestep));
    if (!std::isfinite(m_TimeScale) || m_TimeScale < 0)
        m_TimeScale = 1; // a game that stands still from its start is of no use
}

void TimeManager::SetFixedDeltaTime(float delta)
{
    delta = std::clamp(ZeroIfNaN(delta), kSmallestFixedDelta, kLargestFixedDelta);
    m_FixedTime.m_DeltaTime = m_FixedTime.m_SmoothDeltaTime = delta;
    m_FixedTime.m_InvDeltaTime = 1 / delta;
    m_MaximumTimestep = std::max(m_MaximumTimestep, delta);
}

void TimeManager::SetMaximumDeltaTime(float delta)
{
    m_MaximumTimestep = std::max(m_FixedTime.m_DeltaTime, delta);
}

void TimeManager::SetMaximumParticleDeltaTime(float delta)
{
    m_MaximumParticleTimestep = std::max(m_FixedTime.m_DeltaTime, delta);
}

void TimeManager::SetTimeScale(float scale)
{
    if (std::isnan(scale))
    {
        LogError("Time.timeScale cannot be NaN");
        return;
    }
    if (scale < 0)
    {
        LogError("Time.timeScale is out of range. The value cannot be less than %.1f", 0.0);
        return;
    }
    m_TimeScale = scale;
    ReportObjectChanged(this);
}

// --- Frames ---

double TimeManager::GetRealtimeSinceStartup() const
{
    return GetTimeSinceStartup() - m_RealtimeStartTime;
}

/// The step is a float, whatever it is added to: late in a long game, frames must move things as at its start.
double TimeManager::ChooseGameTime(double now) const
{
    const double last = m_DynamicTime.m_CurFrameTime;
    if (m_CaptureDeltaTime > 0)
        return last + m_CaptureDeltaTime * m_TimeScale;
    if (m_UseDefaultDelta)
        return last + kDefaultDelta * m_TimeScale;

    const double raw = now - m_ZeroTime;
    const double delta = raw - last;
    if (delta > m_MaximumTimestep)
        return last + m_MaximumTimestep * m_TimeScale;
    if (delta < kSmallestDelta)
        return last + kSmallestDelta * m_TimeScale;
    if (std::abs(m_TimeScale - 1) <= 1e-6F)
        return raw;
    return last + float(delta) * m_TimeScale;
}

void TimeManager::Update(double now)
{
    ++m_FrameCount;
    ++m_RenderFrameCount;

    const double realTime = now - m_RealtimeStartTime;
    const float unscaledDelta = float(realTime - m_DynamicTime.m_UnscaledTime);
    if (unscaledDelta >= kSmallestDelta)
        m_DynamicTime.m_UnscaledTime = realTime;
    m_DynamicTime.m_UnscaledDeltaTime = std::max(unscaledDelta, kSmallestDelta);
    m_DynamicTime.SetPausedTime(m_PausedTime);

    if (m_SkipFirstUpdate && !(m_CaptureDeltaTime > 0))
    {
        m_SkipFirstUpdate = false;
        return;
    }

    double time = ChooseGameTime(now);
    if (!(time + kSmallestFixedDelta > time)) // infinite, or so late that fixed steps would never catch up
        time = m_DynamicTime.m_CurFrameTime;
    // With a huge time scale, steps that would keep the game in this frame for ever are left out.
    m_FixedTime.m_CurFrameTime =
        std::max(m_FixedTime.m_CurFrameTime, time - kMostFixedStepsPerFrame * m_FixedTime.m_DeltaTime);
    m_DynamicTime.m_LastFrameTime = m_DynamicTime.m_CurFrameTime;
    m_DynamicTime.m_CurFrameTime = time;
    const float delta = float(time - m_DynamicTime.m_LastFrameTime);
    m_DynamicTime.m_DeltaTime = delta;
    m_DynamicTime.m_InvDeltaTime = delta > kSmallestDelta ? 1 / delta : 1;

    m_DynamicTime.m_SmoothingWeight = 0.8F * m_DynamicTime.m_SmoothingWeight + 0.2F;
    const float share = 0.2F / m_DynamicTime.m_SmoothingWeight;
    m_DynamicTime.m_SmoothDeltaTime = (1 - share) * m_DynamicTime.m_SmoothDeltaTime + share * delta;

    m_ActiveTime = m_DynamicTime;
    m_ZeroTime = now - time; // what was cut off a long frame is lost
    if (m_UseDefaultDelta)
    {
        m_UseDefaultDelta = false;
        m_DynamicTime.m_SmoothingWeight = 0;
    }
}

bool TimeManager::HasFixedStepThisFrame() const
{
    // Games that stop the time often make steps as short as they get: hundreds would be due at once while all stands.
    // They may do so within a step, as when a collision ends the game. What is due then comes when time goes on.
    const double next = m_FixedTime.m_CurFrameTime + m_FixedTime.m_DeltaTime;
    return (m_TimeScale != 0 && next <= m_DynamicTime.m_CurFrameTime) || m_FirstFixedStep;
}

bool TimeManager::StepFixedTime()
{
    if (!HasFixedStepThisFrame())
    {
        m_ActiveTime = m_DynamicTime;
        m_InFixedTimeStep = false;
        return false;
    }
    m_FixedTime.m_LastFrameTime = m_FixedTime.m_CurFrameTime;
    if (!m_FirstFixedStep)
        m_FixedTime.m_CurFrameTime += m_FixedTime.m_DeltaTime;

    // The step lies in the frame's real time where it lies in its game time, even if scripts have changed the time
    // scale since. Steps that they made shorter may belong to the frame before: the clock never goes back for them. A
    // pause lies before the frame.
    const TimeHolder& frame = m_DynamicTime;
    if (frame.m_DeltaTime > 0)
    {
        const double partLeft = (frame.m_CurFrameTime - m_FixedTime.m_CurFrameTime) / frame.m_DeltaTime;
        const double unscaledTime =
            std::max(m_FixedTime.m_UnscaledTime, frame.m_UnscaledTime - partLeft * frame.GetUnpausedDeltaTime());
        m_FixedTime.m_UnscaledDeltaTime = float(unscaledTime - m_FixedTime.m_UnscaledTime);
        m_FixedTime.m_UnscaledTime = unscaledTime;
        m_FixedTime.SetPausedTime(frame.m_PausedTime);
    }
    m_ActiveTime = m_FixedTime;
    m_InFixedTimeStep = true;
    m_FirstFixedStep = false;
    return true;
}
