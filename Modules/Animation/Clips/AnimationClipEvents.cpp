#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/AnimationState.h"

#include <algorithm>
#include <cmath>

static bool IsEarlier(const AnimationEvent& a, const AnimationEvent& b)
{
    return a.time < b.time;
}

void AnimationClip::AddEvent(const AnimationEvent& event)
{
    const float oldStopTime = GetRange().second;
    m_Events.insert(std::lower_bound(m_Events.begin(), m_Events.end(), event, &IsEarlier), event);
    NotifyEventsChanged(oldStopTime);
}

void AnimationClip::SetEvents(const dynamic_array<AnimationEvent>& events)
{
    const float oldStopTime = GetRange().second;
    m_Events = events;
    std::stable_sort(m_Events.begin(), m_Events.end(), &IsEarlier);
    NotifyEventsChanged(oldStopTime);
}

void AnimationClip::NotifyEventsChanged(float oldStopTime)
{
    m_CachedRange = kNoRange;
    if (std::abs(GetRange().second - oldStopTime) > 0.00001F || m_Legacy)
        TellPlayers();
    else
        GetUsers().SendMessage(kOnDidChangeMotionEvents, MessageArgument(this));
}

void AnimationClip::FireAnimationEvents(const ClipEventStepInfo& info, Component& player) const
{
    const double time = info.time, previous = info.previousTime;
    if (time == previous || (time > previous && std::signbit(info.speed)))
        return;

    const float start = m_MuscleClip ? m_MuscleClip->m_StartTime : 0;
    const float duration = GetDuration();
    const bool loops = (info.overridesLooping ? info.isLooping : IsLooping()) && duration > 0;
    const bool isForward = time > previous;
    double passes = 1;
    if (loops && isForward && time >= start + duration)
        passes = std::floor((time - start) / duration) + 1;
    else if (loops && !isForward && time <= start)
        passes = std::floor((start + duration - time) / duration) + 1;

    const dynamic_array<AnimationEvent> events(m_Events, kMemTempAlloc); // handlers may change the clip, or destroy it
    const AnimationEventSender sender = {nullptr, &info.stateInfo, &info.clipInfo};
    for (double pass = 0; pass < passes; ++pass)
    {
        const double shift = pass * duration;
        if (isForward)
        {
            const bool isLastOfSeveral = passes > 1 && pass == passes - 1;
            for (const AnimationEvent& event : events)
            {
                const double eventTime = event.time + shift;
                if (eventTime > time)
                    break;
                if (eventTime > previous && !(isLastOfSeveral && event.time == start && !info.keepsEventsAtStart))
                    FireAnimationEvent(event, player, sender);
            }
        }
        else
        {
            for (size_t i = events.size(); i-- > 0;)
            {
                const double eventTime = events[i].time - shift;
                if (eventTime < time)
                    break;
                if (eventTime < previous)
                    FireAnimationEvent(events[i], player, sender);
            }
        }
    }
}
