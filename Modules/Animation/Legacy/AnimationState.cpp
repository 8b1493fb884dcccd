#include "Modules/Animation/Legacy/AnimationState.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/AnimationManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <tuple>

static constexpr float kInfinity = __builtin_inff();

AnimationState::AnimationState(const core::string& name, AnimationClip* clip, int32_t wrapMode, double globalTime)
    : m_Name(name), m_LastGlobalTime(globalTime), m_WrapMode(wrapMode)
{
    SetClip(clip);
    m_WrappedTime = Wrap(0);
    UpdateStopTime(true);
}

AnimationState::AnimationState(AnimationState& original, double globalTime)
    : AnimationState(original.m_Name + " - Queued Clone", original.GetClip(), original.m_WrapMode, globalTime)
{
    m_OriginalName = original.m_Name;
    m_Original = &original;
    m_Layer = original.m_Layer;
}

AnimationState::~AnimationState()
{
    if (!m_Wrapper.HasHandle())
        return;
    if (const ScriptingObjectPtr wrapper = m_Wrapper.Resolve())
        GetScriptingObjectData<AnimationState*>(wrapper) = nullptr;
    m_Wrapper.Release();
}

ScriptingObjectPtr AnimationState::GetScriptingWrapper()
{
    if (!m_Wrapper.HasHandle())
    {
        const ScriptingObjectPtr wrapper = scripting_object_new(GetAnimationScriptingClasses().animationState);
        GetScriptingObjectData<AnimationState*>(wrapper) = this;
        m_Wrapper.AcquireStrong(wrapper);
    }
    return m_Wrapper.Resolve();
}

void AnimationState::SetClip(AnimationClip* clip)
{
    m_Clip = clip;
    if (clip)
        clip->GetAnimationStates().PushBack(m_ClipNode);
    ReadClip();
}

AnimationClip* AnimationState::GetClip()
{
    if (AnimationClip* clip = m_LostClip.IsNull() ? nullptr : std::exchange(m_LostClip, {}))
    {
        SetClip(clip);
        UpdateStopTime(m_Speed >= 0);
        m_DirtyMask |= kCurvesDirty;
    }
    return m_Clip;
}

void AnimationState::ReadClip()
{
    m_HasEvents = m_Clip && m_Clip->HasEvents();
    if (m_Clip)
        std::tie(m_StartTimeOfClip, m_StopTimeOfClip) = m_Clip->GetRange();
}

void AnimationState::OnClipChanged(AnimationClip* clip, IntrusiveList<AnimationState>& states)
{
    for (AnimationState& state : states)
    {
        if (!clip)
            state.m_LostClip = state.m_Clip;
        state.m_Clip = clip;
        state.ReadClip();
        state.UpdateStopTime(state.m_Speed >= 0);
        state.m_DirtyMask |= kCurvesDirty;
        if (state.m_CursorState == kCursorValid)
            state.m_CursorState = kCursorDirty;
    }
    while (!clip && !states.IsEmpty())
        states.GetFirstNode().Unlink();
}

// --- Time ---

static constexpr float kLongest = 1e6F; // nobody comes back from an endless time

double AnimationState::GetLap(double time) const
{
    const float length = m_StopTimeOfClip - m_StartTimeOfClip;
    return length > 0 ? std::floor((time - m_StartTimeOfClip) / length) : 0;
}

static bool IsOdd(double lap)
{
    return std::fmod(lap, 2) != 0;
}

float AnimationState::Wrap(double time) const
{
    const float start = m_StartTimeOfClip, stop = m_StopTimeOfClip;
    if (time >= start && time < stop)
        return float(time);
    switch (m_WrapMode)
    {
    case kWrapOnce:
    case kWrapClampForever:
        return time >= stop ? stop : start;
    case kWrapLoop:
    case kWrapPingPong:
    {
        if (!(stop > start))
            return start;
        const double lap = GetLap(time);
        const float inLap = float(time - start - lap * (stop - start));
        return m_WrapMode == kWrapPingPong && IsOdd(lap) ? stop - inLap : start + inLap;
    }
    default:
        return float(time);
    }
}

void AnimationState::UpdateStopTime(bool isForward)
{
    if (m_WrapMode == kWrapDefault || m_WrapMode == kWrapOnce)
        m_StopTime = isForward ? m_StopTimeOfClip : m_StartTimeOfClip;
    else
        m_StopTime = isForward ? kInfinity : -kInfinity;
}

void AnimationState::SetTime(float time)
{
    m_Time = std::isnan(time) ? 0 : std::clamp(time, -kLongest, kLongest);
    m_WrappedTime = Wrap(m_Time);
    m_CursorState = kCursorUnknown;
}

void AnimationState::SetWrapMode(int32_t wrapMode)
{
    m_WrapMode = wrapMode;
    m_WrappedTime = Wrap(m_Time);
    UpdateStopTime(m_Speed >= 0);
}

void AnimationState::SetEnabled(bool enabled)
{
    if (enabled && !m_IsEnabled)
        RestartClock();
    m_IsEnabled = enabled;
}

void AnimationState::RestartClock()
{
    m_LastGlobalTime = GetTimeManager().GetCurTime();
}

void AnimationState::SetLayer(int32_t layer)
{
    m_Layer = layer;
    m_SyncedSpeed = m_Speed; // unless that layer is synced, too
    m_DirtyMask |= kOrderDirty;
}

/// Returns -1, 0 or 1. NaN counts as negative.
static int32_t GetDirection(float speed)
{
    return speed > 0 ? 1 : speed == 0 ? 0 : -1;
}

void AnimationState::SetSpeed(float speed)
{
    const int32_t direction = GetDirection(speed);
    if (m_CursorState != kCursorParked)
    {
        if (GetDirection(m_Speed) != direction)
            m_CursorState = kCursorUnknown;
    }
    else if (direction != 0)
    {
        const bool isOnWayBack = m_WrapMode == kWrapPingPong && IsOdd(GetLap(m_Time));
        m_EventCursor += isOnWayBack ? -direction : direction;
        m_CursorState = kCursorValid;
    }
    m_Speed = m_SyncedSpeed = speed;
    UpdateStopTime(speed >= 0);
}

void AnimationState::Stop()
{
    m_IsPendingRemoval |= m_IsEnabled && m_Original;
    m_IsEnabled = m_IsFading = m_IsFadingOut = m_StopsWhenFaded = false;
    SetTime(0);
}

bool AnimationState::UpdateTime(Animation& player, double globalTime)
{
    GetClip(); // has the events
    const float deltaTime = float(globalTime - std::exchange(m_LastGlobalTime, globalTime));
    if (const float delta = m_SyncedSpeed * deltaTime; delta != 0 && !std::isnan(delta))
        Advance(player, std::clamp(delta, -kLongest, kLongest));
    return UpdateFading(deltaTime);
}

void AnimationState::Advance(Animation& player, float delta)
{
    const double oldTime = m_Time;
    const float oldWrappedTime = m_WrappedTime;
    const float stepped = oldWrappedTime + delta;
    const bool isForward = m_SyncedSpeed >= 0;
    m_Time += delta;

    float wrappedTime = Wrap(m_Time);
    bool isOnCourse = true;
    switch (m_WrapMode)
    {
    case kWrapDefault:
        wrappedTime = stepped;
        isOnCourse = FireEvents(player, {isForward, stepped, stepped, m_Time});
        break;
    case kWrapOnce:
    case kWrapClampForever:
        isOnCourse = FireEvents(player, {isForward, float(m_Time), float(m_Time), m_Time});
        break;
    case kWrapLoop:
        isOnCourse = FireLoopEvents(player, oldTime, wrappedTime);
        break;
    case kWrapPingPong:
        isOnCourse = FirePingPongEvents(player, oldTime, wrappedTime);
        break;
    default:
        AnimationManager::Get().WritePoses(); // scripts may read the log
        LogError("Unknown wrapMode");
        wrappedTime = stepped;
    }
    if (isOnCourse && m_WrappedTime == oldWrappedTime)
        m_WrappedTime = wrappedTime;
}

// A frame that spans several laps fires the events of the first and the last of them.

bool AnimationState::FireLoopEvents(Animation& player, double oldTime, float wrappedTime)
{
    const float start = m_StartTimeOfClip, stop = m_StopTimeOfClip;
    const double time = m_Time;
    const EventRange lastLap = {m_SyncedSpeed >= 0, wrappedTime, wrappedTime, time};
    if (GetLap(time) == GetLap(oldTime))
        return FireEvents(player, lastLap);
    const auto [from, to] = lastLap.isForward ? std::pair(start, stop) : std::pair(stop, start);
    return FireEvents(player, {lastLap.isForward, to, to, time - (wrappedTime - from)}) &&
           FireEventsFrom(player, from, true, lastLap);
}

bool AnimationState::FirePingPongEvents(Animation& player, double oldTime, float wrappedTime)
{
    const double time = m_Time;
    const double lap = GetLap(time);
    const EventRange lastLap = {IsOdd(lap) != (m_SyncedSpeed >= 0), wrappedTime, wrappedTime, time};
    if (lap == GetLap(oldTime))
        return FireEvents(player, lastLap);
    const float turn = lastLap.isForward ? m_StartTimeOfClip : m_StopTimeOfClip;
    const double turnTime = time - std::abs(wrappedTime - turn) * (m_SyncedSpeed >= 0 ? 1 : -1);
    return FireEvents(player, {!lastLap.isForward, turn, turn, turnTime}) &&
           FireEventsFrom(player, turn, false, lastLap);
}

// --- Events. They are in the order of their times. ---

/// Finds the next event. When there is none, returns the index behind the last event, or -1 when time goes backwards.
int32_t AnimationState::FindEvent(bool isForward, float from, bool isInclusive) const
{
    const dynamic_array<AnimationEvent>& events = m_Clip->GetEvents();
    const AnimationEvent* event =
        std::partition_point(events.begin(), events.end(),
                             [&](const AnimationEvent& other)
                             { return other.time < from || (other.time == from && isForward != isInclusive); });
    return int32_t(event - events.begin()) - (isForward ? 0 : 1);
}

bool AnimationState::FireEventsFrom(Animation& player, float from, bool isInclusive, const EventRange& range)
{
    if (!m_HasEvents)
        return true;
    m_EventCursor = FindEvent(range.isForward, from, isInclusive);
    m_CursorState = kCursorValid;
    return FireEvents(player, range);
}

bool AnimationState::FireEvents(Animation& player, const EventRange& range)
{
    if (!m_HasEvents)
        return true;
    if (m_CursorState == kCursorUnknown || m_CursorState == kCursorDirty)
    {
        m_EventCursor = FindEvent(range.isForward, m_WrappedTime, true);
        m_CursorState = kCursorValid;
    }

    const auto isDue = [&](const dynamic_array<AnimationEvent>& events)
    {
        if (m_EventCursor < 0 || m_EventCursor >= int32_t(events.size()))
            return false;
        const float time = events[m_EventCursor].time;
        return range.isForward ? time <= range.target : time >= range.target;
    };
    if (!isDue(m_Clip->GetEvents()))
        return true;

    AnimationManager::Get().WritePoses(); // scripts see what was before
    const int32_t step = range.isForward ? 1 : -1;
    const int32_t direction = GetDirection(m_SyncedSpeed);
    const float wrappedTime = m_WrappedTime;
    const dynamic_array<AnimationEvent> events(m_Clip->GetEvents(), kMemTempAlloc); // scripts may change the clip
    for (; isDue(events); m_EventCursor += step)
    {
        const float eventTime = events[m_EventCursor].time;
        FireAnimationEvent(events[m_EventCursor], player, {.state = this});
        if (m_CursorState != kCursorUnknown)
            continue;
        if (m_WrappedTime == wrappedTime && GetDirection(m_SyncedSpeed) != direction) // turned or stopped: right here
        {
            const bool runsWithTime = range.isForward == (direction >= 0);
            m_Time = range.time + (eventTime - range.clipTime) * (runsWithTime ? 1 : -1);
            m_WrappedTime = eventTime;
            m_CursorState = m_SyncedSpeed == 0 ? kCursorParked : kCursorValid;
            m_EventCursor -= m_SyncedSpeed == 0 ? 0 : step;
        }
        return false;
    }
    return true;
}

// --- Weight ---

/// A fade to the same target that is under way already may be faster: then it goes on.
void AnimationState::StartFade(float target, float length)
{
    constexpr float kAtOnce = 100000;
    const float speed = length > 0.001F ? (target - m_Weight) / length : (target - m_Weight) * kAtOnce;
    const bool isFaster =
        m_IsFading && std::abs(m_TargetWeight - target) <= 0.0001F && std::abs(m_FadeSpeed) > std::abs(speed);
    if (!isFaster)
        m_FadeSpeed = speed;
    if (std::abs(m_FadeSpeed) <= 0.0001F)
        m_FadeSpeed = kAtOnce;
    m_TargetWeight = target;
    m_IsFading = true;
}

void AnimationState::SetWeightTarget(bool stopWhenFaded, float target, float length)
{
    StartFade(std::isfinite(target) ? target : 0, length);
    m_IsFadingOut = false;
    m_StopsWhenFaded = stopWhenFaded;
}

void AnimationState::SetWeightImmediate(float weight)
{
    SetWeight(weight);
    m_IsFading = m_IsFadingOut = m_StopsWhenFaded = false;
}

bool AnimationState::StopAfterFade()
{
    m_StoppedWrappedTime = m_WrappedTime;
    Stop();
    return true;
}

bool AnimationState::UpdateFading(float deltaTime)
{
    const auto hasArrived = [this] { return m_FadeSpeed > 0 ? m_Weight > m_TargetWeight : m_Weight < m_TargetWeight; };

    if (!m_IsFadingOut && (m_WrapMode == kWrapDefault || m_WrapMode == kWrapOnce))
    {
        const float late =
            float(m_Speed >= 0 ? m_Time - (m_StopTime - m_FadeOutLength) : (m_StopTime + m_FadeOutLength) - m_Time);
        if (late > 0)
        {
            // Fades go by the game's time, and slow clips take longer: both have to end together.
            const float pace = std::min(std::max(0.01F, std::abs(m_SyncedSpeed)), 1.0F); // 0.01 if it is NaN
            StartFade(0, m_FadeOutLength / pace);
            m_StopsWhenFaded = m_IsFadingOut = true;
            m_Weight += late / pace * m_FadeSpeed;
            if (m_FadeOutLength == 0 || hasArrived())
            {
                SetWeightImmediate(0);
                return StopAfterFade();
            }
            return false; // another step would end the state before it shows the clip's last pose
        }
    }

    if (!m_IsFading)
        return false;
    m_Weight += deltaTime * m_FadeSpeed;
    if (!hasArrived())
        return false;
    m_Weight = m_TargetWeight;
    m_IsFading = m_IsFadingOut = false;
    return m_StopsWhenFaded && StopAfterFade();
}

void AnimationState::BeginStopFrameSample()
{
    m_SavedWeight = std::exchange(m_Weight, 0.00010010001F);
    std::swap(m_WrappedTime, m_StoppedWrappedTime);
    m_IsEnabled = true;
}

void AnimationState::EndStopFrameSample()
{
    std::swap(m_WrappedTime, m_StoppedWrappedTime);
    m_Weight = m_SavedWeight;
    m_IsEnabled = false;
}

// --- Mixing ---

void AnimationState::AddMixingTransform(Transform& transform, bool recursive)
{
    m_MixingTransforms.try_emplace(transform.GetInstanceID(), recursive);
    m_DirtyMask |= kCurvesDirty;
}

void AnimationState::RemoveMixingTransform(Transform& transform)
{
    if (m_MixingTransforms.erase(transform.GetInstanceID()) == 0)
        LogError("RemoveMixingTransform couldn't find transform '%s' in a list of mixing transforms. You can only "
                 "remove transforms that have been added through AddMixingTransform",
                 transform.GetName());
    m_DirtyMask |= kCurvesDirty;
}

bool AnimationState::ShouldMixTransform(const Transform& transform) const
{
    return m_MixingTransforms.empty() ||
           std::any_of(m_MixingTransforms.begin(), m_MixingTransforms.end(),
                       [&](const std::pair<const int32_t, bool>& entry)
                       {
                           if (entry.first == transform.GetInstanceID())
                               return true;
                           const Object* ancestor = entry.second ? Object::IDToPointer(entry.first) : nullptr;
                           return ancestor && transform.IsChildOf(static_cast<const Transform&>(*ancestor));
                       });
}
