#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"

enum class FramePacingMode;
enum class FramePhase;

/// The values of one clock, in seconds.
struct TimeHolder
{
    double m_CurFrameTime = 0;
    double m_LastFrameTime = 0;
    double m_UnscaledTime = 0;
    float m_DeltaTime = 0;
    float m_UnscaledDeltaTime = 0;
    float m_SmoothDeltaTime = 0;
    float m_SmoothingWeight = 0; ///< 0 restarts the smoothing
    float m_InvDeltaTime = 0;
    double m_PausedTime = 0; ///< the part of m_UnscaledTime in which the player was paused
    float m_PausedDeltaTime = 0;

    /// Unscaled time without pauses, by which the engine plays films, timelines and effects. Scripts read the whole.
    double GetUnpausedTime() const { return m_UnscaledTime - m_PausedTime; }
    float GetUnpausedDeltaTime() const { return m_UnscaledDeltaTime - m_PausedDeltaTime; }

    void SetPausedTime(double seconds); ///< call it after setting the unscaled values
    template <class TransferFunction>
    void TransferRuntimeState(TransferFunction& transfer);
};

/// The clock of the game. A frame advances game time by what has passed, times the time scale; then fixed steps run
/// until their own clock has caught up:
///
///     GetTimeManager().Update(GetTimeSinceStartup());
///     while (GetTimeManager().StepFixedTime())
///         RunFixedUpdate();
///
/// Main thread only.
class TimeManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(TimeManager, GlobalGameManager, 5)
    DECLARE_OBJECT_TRANSFER()

public:
    TimeManager(MemLabelId label, ObjectCreationMode mode);

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    /// Begins a frame.
    virtual void Update(double now);
    /// Begins a fixed step, when one is due.
    bool StepFixedTime();
    bool HasFixedStepThisFrame() const;

    /// The clock that scripts read: the frame's values, and the fixed clock's while a fixed step runs.
    const TimeHolder& GetActiveTime() const { return m_ActiveTime; }
    const TimeHolder& GetDynamicTime() const { return m_DynamicTime; }
    const TimeHolder& GetFixedTime() const { return m_FixedTime; }
    double GetCurTime() const { return m_ActiveTime.m_CurFrameTime; }
    double GetTimeSinceLevelLoad() const { return m_ActiveTime.m_CurFrameTime + m_LevelLoadOffset; }
    float GetDeltaTime() const { return m_ActiveTime.m_DeltaTime; }
    double GetRealtimeSinceStartup() const;
    /// When a scene was there, or a pause began or ended, on the system's clock: what lies before doesn't count.
    double GetLastGap() const { return m_LastGap; }
    int64_t GetFrameCount() const { return m_FrameCount; }
    int32_t GetRenderFrameCount() const { return m_RenderFrameCount; }
    bool IsInFixedTimeStep() const { return m_InFixedTimeStep; }

    float GetFixedDeltaTime() const { return m_FixedTime.m_DeltaTime; }
    void SetFixedDeltaTime(float delta); ///< 0.0001 to 10
    float GetMaximumDeltaTime() const { return m_MaximumTimestep; }
    void SetMaximumDeltaTime(float delta);
    float GetMaximumParticleDeltaTime() const { return m_MaximumParticleTimestep; }
    void SetMaximumParticleDeltaTime(float delta);
    float GetTimeScale() const { return m_TimeScale; }
    void SetTimeScale(float scale);
    /// Above 0, every frame lasts exactly this long, for captures.
    float GetCaptureDeltaTime() const { return m_CaptureDeltaTime; }
    void SetCaptureDeltaTime(float delta) { m_CaptureDeltaTime = delta; }

    void ResetTime(bool playing); ///< called before the first scene
    void DidLoadLevel();          ///< called after a scene was loaded: the time that this took doesn't count
    void ResetDeltaAfterPause();  ///< called before and after a pause, which counts as unscaled time alone

    /// Call this at each of these moments. It may take a while: see FramePacing.h.
    void NotifyFramePhase(FramePhase phase);

    /// Transfers everything but the settings, packed without gaps, for clusters whose nodes share one clock.
    template <class TransferFunction>
    void TransferRuntimeState(TransferFunction& transfer);

private:
    void StartClocks(bool playing);
    double ChooseGameTime(double now) const;
    void StampFrame();
    double GetVSyncInterval() const;
    void WaitForTargetFPS(FramePacingMode mode, double timeLeft = 0);

    TimeHolder m_FixedTime; // its delta is the fixed timestep
    TimeHolder m_DynamicTime;
    TimeHolder m_ActiveTime;
    bool m_SkipFirstUpdate; // the next frame is counted, but takes no time
    bool m_UseDefaultDelta; // the frame after that lasts kDefaultDelta
    bool m_FirstFixedStep;  // the next fixed step runs where the clock stands
    int64_t m_FrameCount;
    int32_t m_RenderFrameCount;
    float m_CaptureDeltaTime;
    double m_ZeroTime;          // game time 0 on the system's clock, with lost time taken out
    double m_RealtimeStartTime; // real time 0
    double m_LevelLoadOffset;
    double m_PausedTime; // by the next frame
    double m_LastGap = 0;
    bool m_InFixedTimeStep = false;
    float m_TimeScale = 1;
    float m_MaximumTimestep = 1.0F / 3;
    float m_MaximumParticleTimestep = 0.03F;
    double m_LastFrameStamp = 0;
    double m_FrameStamps[100] = {}; // of the last frames, in turn
    bool m_IsCollectorDone = false; // the garbage collector has had this frame's time
};

inline TimeManager* GetTimeManagerPtr()
{
    return static_cast<TimeManager*>(GetManagerFromContext(kTimeManager));
}
inline TimeManager& GetTimeManager()
{
    return *GetTimeManagerPtr();
}
