#include "Modules/Analytics/Identity/PlayerSessionInfo.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/AnalyticsScriptingClasses.h"
#include "Runtime/Core/CityHash.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/PlayerPrefs.h"

#include <memory>

namespace
{
constexpr char kSessionIdKey[] = "quarn.player_sessionid";
constexpr char kSessionCountKey[] = "quarn.player_session_count";
constexpr uint64_t kLongestPause = 30 * 60 * 1000;

std::unique_ptr<PlayerSessionInfo> s_PlayerSessionInfo;

/// Milliseconds since the engine started.
uint64_t GetTime()
{
    return uint64_t(AnalyticsClock::GetSeconds() * 1000);
}

// The preferences hold texts and small numbers.
uint64_t GetNumber(const char* key, uint64_t defaultValue)
{
    const core::string text = PlayerPrefs::GetString(key, "");
    return text.empty() ? defaultValue : core::StringToUInt64(text);
}
void SetNumber(const char* key, uint64_t value)
{
    PlayerPrefs::SetString(key, core::UInt64ToString(value));
}

/// Keeps the player's identity and the number of games when a script wants to start over.
void KeepThroughDeletion(bool isDeleted)
{
    static core::string s_UserId;
    static uint64_t s_SessionId, s_SessionCount;
    if (!isDeleted)
    {
        s_UserId = PlayerPrefs::GetString(kCloudUserIdKey, "");
        s_SessionId = GetNumber(kSessionIdKey, 0);
        s_SessionCount = GetNumber(kSessionCountKey, 0);
        return;
    }
    if (!s_UserId.empty())
        PlayerPrefs::SetString(kCloudUserIdKey, s_UserId);
    if (s_SessionId != 0)
        SetNumber(kSessionIdKey, s_SessionId);
    if (s_SessionCount != 0)
        SetNumber(kSessionCountKey, s_SessionCount);
}

void OnPauseChanged(void* session, bool isPaused)
{
    static_cast<PlayerSessionInfo*>(session)->SetSessionState(isPaused ? kSessionPaused : kSessionResumed,
                                                              isPaused ? kSessionPlayerPaused : kSessionPlayerUnpaused);
}

void OnQuit(void* session)
{
    static_cast<PlayerSessionInfo*>(session)->OnPlayerQuit();
}

void OnSceneAwake(void* session, int32_t, AwakeFromLoadQueue&, LoadSceneMode mode, uint8_t)
{
    if (mode == kLoadSceneFirst || mode == kLoadSceneRestart)
        static_cast<PlayerSessionInfo*>(session)->SetSessionState(kSessionStarted, kSessionFirstSceneLoaded);
}
} // namespace

void CreatePlayerSessionInfo()
{
    if (s_PlayerSessionInfo)
        return;
    s_PlayerSessionInfo = std::make_unique<PlayerSessionInfo>();
    s_PlayerSessionInfo->Attach();
}

void DestroyPlayerSessionInfo()
{
    s_PlayerSessionInfo.reset();
}

PlayerSessionInfo* GetPlayerSessionInfo()
{
    return s_PlayerSessionInfo.get();
}

uint64_t NewSessionId()
{
    uint8_t bytes[16];
    CreateUUIDBytes(bytes);
    return CityHash64(bytes, sizeof(bytes)) & INT64_MAX;
}

void PlayerSessionInfo::Attach()
{
    if (std::exchange(m_IsAttached, true))
        return;
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.pauseChanged.Register(&OnPauseChanged, this);
    callbacks.playerCleanup.Register(&OnQuit, this);
    callbacks.sceneAwake.Register(&OnSceneAwake, this);
    callbacks.playerPrefsDeleted.Register(&KeepThroughDeletion, this);
}

void PlayerSessionInfo::Detach()
{
    if (!std::exchange(m_IsAttached, false))
        return;
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.pauseChanged.Unregister(&OnPauseChanged, this);
    callbacks.playerCleanup.Unregister(&OnQuit, this);
    callbacks.sceneAwake.Unregister(&OnSceneAwake, this);
    callbacks.playerPrefsDeleted.Unregister(&KeepThroughDeletion, this);
}

uint64_t PlayerSessionInfo::GetSessionElapsedTime() const
{
    return IsPlaying() ? m_ElapsedTime + GetTime() - m_ResumeTime : m_ElapsedTime;
}

void PlayerSessionInfo::SetSessionState(AnalyticsSessionState state, SessionChangeReason reason)
{
    if (state == m_State || (m_State == kSessionStopped && state != kSessionStarted))
        return;
    bool isNewSession = false;
    if (state == kSessionStopped || state == kSessionPaused)
        Rest(state);
    else
        isNewSession = Play(state);
    Notify(isNewSession, reason, true);
}

void PlayerSessionInfo::OnPlayerQuit()
{
    const bool wasStopped = m_State == kSessionStopped;
    if (!wasStopped)
        Rest(kSessionStopped);
    Notify(false, kSessionPlayerQuits, !wasStopped);
}

void PlayerSessionInfo::Rest(AnalyticsSessionState state)
{
    m_ElapsedTime = GetSessionElapsedTime(); // a pause that ends with the game has been left out already
    m_PauseTime = GetTime();
    m_State = state;
}

bool PlayerSessionInfo::Play(AnalyticsSessionState state)
{
    const bool wasPlaying = IsPlaying(); // not every pause is told
    m_ElapsedTime = GetSessionElapsedTime();
    m_State = state;
    m_ResumeTime = GetTime();
    if (state != kSessionStarted && m_SessionId != 0 && (wasPlaying || m_ResumeTime - m_PauseTime <= kLongestPause))
        return false;

    m_ElapsedTime = 0;
    m_SessionId = NewSessionId();
    m_IsFirstRun = !PlayerPrefs::HasKey(kSessionIdKey);
    m_PreviousSessionId = GetNumber(kSessionIdKey, 0);
    m_SessionCount = GetNumber(kSessionCountKey, m_SessionCount) + 1;
    SetNumber(kSessionCountKey, m_SessionCount);
    SetNumber(kSessionIdKey, m_SessionId);
    PlayerPrefs::Sync();
    return true;
}

void PlayerSessionInfo::Notify(bool isNewSession, SessionChangeReason reason, bool tellScripts) const
{
    GlobalCallbacks::Get().playerSessionStateChanged.Invoke(m_State, m_SessionId, m_ElapsedTime, m_SessionCount,
                                                            reason);
    if (tellScripts)
        CallAnalyticsScript(&AnalyticsScriptingClasses::AnalyticsSessionInfo_CallSessionStateChanged,
                            [&](ScriptingInvocation& call)
                            {
                                call.AddEnum(m_State);
                                call.AddUInt64(m_SessionId);
                                call.AddUInt64(m_ElapsedTime);
                                call.AddBoolean(isNewSession);
                            });
}
