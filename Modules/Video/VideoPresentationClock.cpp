#include "Modules/Video/VideoPresentationClock.h"

#include "Modules/Audio/AudioManager.h"
#include "Runtime/Player/TimeManager.h"

namespace
{
class DSPClock final : public VideoSourceClock
{
    double GetTime() const override
    {
        const AudioManager* manager = GetAudioManagerPtr();
        return manager ? manager->GetDSPTime() : 0;
    }
    double GetRate() const override
    {
        const AudioManager* manager = GetAudioManagerPtr();
        return manager && (manager->GetListenerPause() || manager->GetApplicationPause()) ? 0 : 1;
    }
};

class GameClock final : public VideoSourceClock
{
    double GetTime() const override
    {
        const TimeManager* manager = GetTimeManagerPtr();
        return manager ? manager->GetCurTime() : 0;
    }
    double GetRate() const override
    {
        const TimeManager* manager = GetTimeManagerPtr();
        return manager ? manager->GetTimeScale() : 1;
    }
    bool IsStepping() const override
    {
        const TimeManager* manager = GetTimeManagerPtr();
        return manager && manager->GetCaptureDeltaTime() != 0;
    }
};

class UnscaledGameClock final : public VideoSourceClock
{
    double GetTime() const override
    {
        const TimeManager* manager = GetTimeManagerPtr();
        return manager ? manager->GetActiveTime().GetUnpausedTime() : 0;
    }
};
} // namespace

const VideoSourceClock& GetVideoSourceClock(VideoTimeUpdateMode mode)
{
    static constexpr DSPClock kDSPClock;
    static constexpr GameClock kGameClock;
    static constexpr UnscaledGameClock kUnscaledGameClock;
    if (mode == kVideoDSPTime)
        return kDSPClock;
    return mode == kVideoGameTime ? static_cast<const VideoSourceClock&>(kGameClock) : kUnscaledGameClock;
}

VideoPresentationClock::VideoPresentationClock() : m_Source(&GetVideoSourceClock(kVideoUnscaledGameTime)) {}

void VideoPresentationClock::Settle()
{
    m_Time = GetTime();
    m_SourceTime = m_Source->GetTime();
    m_FollowedTime = GetReferenceTime();
    m_ReferenceTime = m_Reference ? m_Reference->time : 0;
}

void VideoPresentationClock::Start()
{
    Settle();
    m_State = kPlaying;
}

void VideoPresentationClock::Pause()
{
    Settle();
    m_State = kPaused;
}

void VideoPresentationClock::Stop()
{
    m_State = kStopped;
    m_IsResyncing = false;
    SetTime(0);
}

double VideoPresentationClock::GetTime() const
{
    return IsPlaying() ? m_Time + m_Rate * (m_Source->GetTime() - m_SourceTime) : m_Time;
}

double VideoPresentationClock::GetReferenceTime() const
{
    return IsPlaying() && m_Reference ? m_FollowedTime + m_Rate * (m_Reference->time - m_ReferenceTime)
                                      : m_FollowedTime;
}

void VideoPresentationClock::SetTime(double time)
{
    Settle();
    m_Time = time;
    if (!m_IsResyncing)
        m_FollowedTime = time;
    m_IsSeeking = false;
}

void VideoPresentationClock::Shift(double seconds)
{
    m_Time += seconds;
    m_FollowedTime += seconds;
}

void VideoPresentationClock::SetRate(double rate)
{
    Settle();
    m_Rate = rate;
}

void VideoPresentationClock::SetSourceClock(const VideoSourceClock& source)
{
    Settle();
    m_Source = &source;
    m_SourceTime = source.GetTime();
}

void VideoPresentationClock::SetExternalReference(const VideoExternalReference* reference)
{
    if (reference == m_Reference)
        return;
    Settle();
    m_Reference = reference;
    m_ReferenceTime = reference ? reference->time : 0;
    m_FollowedTime = m_Time;
}
