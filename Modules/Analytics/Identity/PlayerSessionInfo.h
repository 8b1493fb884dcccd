#pragma once

#include "Modules/Analytics/Identity/CloudUserId.h"

#include <cstdint>

/// What the session is doing. Scripts know the numbers.
enum AnalyticsSessionState : uint32_t
{
    kSessionStopped = 0,
    kSessionStarted = 1,
    kSessionPaused = 2,
    kSessionResumed = 3,
};

enum SessionChangeReason : uint32_t
{
    kSessionPlayerPaused = 0,
    kSessionPlayerUnpaused = 1,
    kSessionPlayerQuits = 2,
    kSessionFirstSceneLoaded = 5,
};

/// Whether somebody plays, and for how long: what the statistics, the crash reports and scripts understand by a
/// session. One begins with the first scene, or when the player comes back after more than half an hour:
///
///     GlobalCallbacks::Get().playerSessionStateChanged.Register(&OnSessionStateChanged, this);
///     ...
///     if (const PlayerSessionInfo* session = GetPlayerSessionInfo())
///         report.sessionID = session->GetSessionId();
///
/// The preferences keep the player's ID and the number of sessions, also when a script deletes all others. Main thread
/// only.
class PlayerSessionInfo
{
public:
    PlayerSessionInfo() = default;
    PlayerSessionInfo(const PlayerSessionInfo&) = delete;
    ~PlayerSessionInfo() { Detach(); }

    // Makes this follow the player from now on.
    void Attach();
    void Detach();

    AnalyticsSessionState GetState() const { return m_State; }
    uint64_t GetSessionId() const { return m_SessionId; } ///< 0 before the first session
    uint64_t GetPreviousSessionId() const { return m_PreviousSessionId; }
    uint64_t GetSessionCount() const { return m_SessionCount; } ///< sessions of this installation
    uint64_t GetSessionElapsedTime() const;                     ///< in milliseconds, without pauses
    bool IsFirstRun() const { return m_IsFirstRun; }            ///< the first one of this installation

    void SetSessionState(AnalyticsSessionState state, SessionChangeReason reason);
    void OnPlayerQuit(); ///< tells everybody, but not scripts that know already

private:
    bool IsPlaying() const { return m_State == kSessionStarted || m_State == kSessionResumed; }
    void Rest(AnalyticsSessionState state);
    bool Play(AnalyticsSessionState state); // returns true for a new session
    void Notify(bool isNewSession, SessionChangeReason reason, bool tellScripts) const;

    bool m_IsAttached = false;
    bool m_IsFirstRun = false;
    AnalyticsSessionState m_State = kSessionStopped;
    uint64_t m_SessionId = 0;
    uint64_t m_PreviousSessionId = 0;
    uint64_t m_SessionCount = 0;
    uint64_t m_ElapsedTime = 0; // up to the last pause
    uint64_t m_ResumeTime = 0;
    uint64_t m_PauseTime = 0;
};

// The one of the process, from the start of the statistics module to its end.
void CreatePlayerSessionInfo();
void DestroyPlayerSessionInfo();
PlayerSessionInfo* GetPlayerSessionInfo(); ///< null outside of that time

/// Returns a random number below 2^63. Sessions and purchases get one.
uint64_t NewSessionId();
