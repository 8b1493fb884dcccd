#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/Animation.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>

AnimationState* Animation::GetState(const core::string& name)
{
    for (const auto& state : GetStates())
        if (state->GetName() == name)
            return state.get();
    return nullptr;
}

AnimationState* Animation::GetStateOrLog(const core::string& name)
{
    AnimationState* state = GetState(name);
    if (!state)
        LogErrorObject(GetInstanceID(),
                       "The animation state %s could not be played because it couldn't be found!\nPlease attach an "
                       "animation clip with the name '%s' or call this function only for existing animations.",
                       name.c_str(), name.c_str());
    return state;
}

void Animation::CrossFade(AnimationState& state, int32_t playMode, bool clearsQueue, float fadeLength)
{
    const bool fades = fadeLength > 0.001F;
    for (const auto& other : m_States)
    {
        if (other->GetLayer() != state.GetLayer() && !(playMode & kStopAll))
            continue;
        if (other.get() == &state)
        {
            state.SetEnabled(true);
            if (fades)
                state.SetWeightTarget(false, 1, fadeLength);
            else
                state.SetWeightImmediate(1);
            state.SetFadeOutLength(fadeLength);
        }
        else if (fades)
        {
            if (other->IsEnabled()) // else it would stop as soon as a script switches it on
                other->SetWeightTarget(true, 0, fadeLength);
        }
        else
        {
            other->Stop();
            other->SetWeight(0);
        }
    }
    if (clearsQueue)
        ClearQueue([&](const AnimationState& waiting)
                   { return playMode & kStopAll || waiting.GetLayer() == state.GetLayer(); });
}

template <class Match>
void Animation::ClearQueue(Match matches)
{
    const auto drop = [&](const QueuedAnimation& entry)
    {
        if (!matches(*entry.state))
            return false;
        entry.state->Stop();
        entry.state->RemoveWithNextUpdate();
        return true;
    };
    erase_if(m_Queue, drop);
}

void Animation::CrossFade(const core::string& name, float fadeLength, int32_t playMode)
{
    if (AnimationState* state = GetStateOrLog(name))
        CrossFade(*state, playMode, true, fadeLength);
}

void Animation::Play(const core::string& name, int32_t playMode)
{
    if (playMode == kQueueBehindOthers)
        PlayQueued(name, kQueueUntilOthersEnd, kStopSameLayer, 0);
    else
        CrossFade(name, 0, playMode);
}

bool Animation::PlayDefaultAnimation(int32_t playMode)
{
    const AnimationClip* clip = m_Animation;
    if (!clip)
        return false;
    BuildStates();
    const auto place =
        std::find_if(m_States.begin(), m_States.end(), [&](const auto& state) { return state->GetClip() == clip; });
    if (place == m_States.end())
    {
        SubmitLogFormat(kLog, GetInstanceID(), __FILE__, __LINE__,
                        "Default clip could not be found in attached animations list.");
        return false;
    }
    if (playMode == kQueueBehindOthers)
        Queue(**place, kQueueUntilOthersEnd, kStopSameLayer, 0);
    else
        CrossFade(**place, playMode, true, 0);
    return true;
}

void Animation::Blend(const core::string& name, float targetWeight, float fadeLength)
{
    AnimationState* state = GetStateOrLog(name);
    if (!state)
        return;
    state->SetEnabled(true);
    state->SetWeightTarget(false, targetWeight, fadeLength);
    state->SetFadeOutLength(fadeLength);
}

// --- The queue ---

AnimationState* Animation::PlayQueued(const core::string& name, int32_t queueMode, int32_t playMode, float fadeLength)
{
    AnimationState* state = GetStateOrLog(name);
    return state ? &Queue(*state, queueMode, playMode, fadeLength) : nullptr;
}

AnimationState& Animation::Queue(AnimationState& original, int32_t queueMode, int32_t playMode, float fadeLength)
{
    AnimationState& copy =
        *m_States.emplace_back(std::make_unique<AnimationState>(original, GetTimeManager().GetCurTime()));
    if (queueMode == kQueueUntilOthersEnd)
        m_Queue.push_back({playMode, fadeLength, &copy});
    else
        CrossFade(copy, playMode, true, fadeLength);
    return copy;
}

/// How long it takes until the animations have ended for which this one waits.
float Animation::GetRemainingTime(const QueuedAnimation& entry) const
{
    float remaining = 0;
    for (const auto& state : m_States)
    {
        if (state->IsEnabled() && (entry.playMode == kStopAll || state->GetLayer() == entry.state->GetLayer()))
            remaining = std::max(remaining, state->GetRemainingTime());
    }
    return remaining;
}

void Animation::ProcessQueue()
{
    for (size_t i = 0; i < m_Queue.size();)
    {
        const QueuedAnimation entry = m_Queue[i];
        if (entry.fadeLength < GetRemainingTime(entry))
        {
            ++i;
            continue;
        }
        m_Queue.erase(m_Queue.begin() + i);
        CrossFade(*entry.state, entry.playMode, false, entry.fadeLength);
    }
}

// --- All, or those of a name ---

void Animation::Stop()
{
    ClearQueue([](const AnimationState&) { return true; });
    for (const auto& state : m_States)
        state->Stop();
}

void Animation::Stop(const core::string& name)
{
    ClearQueue([&](const AnimationState& waiting) { return waiting.GetOriginalName() == name; });
    for (const auto& state : m_States)
        if (state->GetName() == name || (state->GetOriginal() && state->GetOriginalName() == name))
            state->Stop();
}

void Animation::Rewind()
{
    for (const auto& state : GetStates())
        state->SetTime(0);
}

void Animation::Rewind(const core::string& name)
{
    if (AnimationState* state = GetState(name))
        state->SetTime(0);
}

bool Animation::IsPlaying() const
{
    return std::any_of(m_States.begin(), m_States.end(), [](const auto& state) { return state->IsEnabled(); });
}

bool Animation::IsPlaying(const core::string& name)
{
    const AnimationState* state = GetState(name);
    return (state && state->IsEnabled()) ||
           std::any_of(m_States.begin(), m_States.end(),
                       [&](const auto& copy)
                       { return copy->GetOriginal() && copy->GetOriginalName() == name && copy->IsEnabled(); });
}
