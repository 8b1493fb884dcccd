#pragma once

#include "Modules/Animation/Legacy/StateCurves.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

#include <cmath>
#include <map>
#include <utility>

class Animation;
class AnimationClip;
class Transform;

/// The ways in which a clip goes on at its ends.
enum AnimationWrapMode : int32_t
{
    kWrapDefault = 0, ///< as kWrapOnce. For clips: as the component says
    kWrapOnce = 1,    ///< stops
    kWrapLoop = 2,
    kWrapPingPong = 4,
    kWrapClampForever = 8, ///< plays on in the last pose
};

enum AnimationBlendMode : int32_t
{
    kBlendStates = 0,
    kAddState = 1,
};

/// One clip that an Animation component plays: how far it is, how fast it runs, and how much it counts among others.
///
///     state.SetEnabled(true);
///     state.SetWeightTarget(false, 1, 0.3F);   // fades in
///     ...
///     if (state.UpdateTime(player, now)) ...   // each frame: fires the clip's events, true when it has stopped
///
/// The component owns it. Scripts hold it through an object of their own, which is empty when the state has gone. Main
/// thread only.
class AnimationState
{
public:
    AnimationState(const core::string& name, AnimationClip* clip, int32_t wrapMode, double globalTime);
    /// A copy that waits or plays beside its original, and goes when it stops.
    AnimationState(AnimationState& original, double globalTime);
    AnimationState(const AnimationState&) = delete;
    ~AnimationState();

    const core::string& GetName() const { return m_Name; }
    void SetName(const core::string& name) { m_Name = name; }
    /// Returns null once it has been destroyed. One that was only unloaded is loaded again.
    AnimationClip* GetClip();
    /// The clip, as above. If it was unloaded while nobody plays it, it stays unloaded.
    AnimationClip* GetClipToPlay() { return m_IsEnabled ? GetClip() : m_Clip; }
    float GetLength() const { return m_StopTimeOfClip; }
    const AnimationState* GetOriginal() const { return m_Original; } ///< of a copy
    const core::string& GetOriginalName() const { return m_OriginalName; }

    bool IsEnabled() const { return m_IsEnabled; }
    void SetEnabled(bool enabled);
    /// The next update takes no time, however long ago the last one was.
    void RestartClock();
    int32_t GetLayer() const { return m_Layer; } ///< higher ones go first
    void SetLayer(int32_t layer);
    int32_t GetWrapMode() const { return m_WrapMode; }
    void SetWrapMode(int32_t wrapMode);
    int32_t GetBlendMode() const { return m_BlendMode; }
    void SetBlendMode(int32_t blendMode) { m_BlendMode = blendMode; }

    // --- Time, in seconds ---

    double GetTime() const { return m_Time; }
    void SetTime(float time);
    /// The time until the state ends by itself, at either end of its clip: infinite for one that doesn't.
    float GetRemainingTime() const { return float(m_Speed >= 0 ? m_StopTime - m_Time : m_Time - m_StopTime); }
    float GetWrappedTime() const { return m_WrappedTime; } ///< in the clip
    float GetSpeed() const { return m_Speed; }
    void SetSpeed(float speed);
    void SetNormalizedSpeed(float speed) { SetSpeed(speed * GetLength()); }
    /// This speed holds until the next SetSpeed.
    void SetSyncedSpeed(float speed) { m_SyncedSpeed = speed; }

    /// Advances to the global time. Returns true when the state has stopped.
    bool UpdateTime(Animation& player, double globalTime);
    /// Stops at the beginning. The weight stays.
    void Stop();

    // --- Weight ---

    float GetWeight() const { return m_Weight; }
    /// A fade goes on from here. A weight that is infinite or NaN, as after a division by 0, counts as 0: it would
    /// spoil the weights of all other states.
    void SetWeight(float weight) { m_Weight = std::isfinite(weight) ? weight : 0; }
    void SetWeightTarget(bool stopWhenFaded, float target, float length);
    void SetWeightImmediate(float weight); ///< ends a fade that is under way
    /// A state that ends by itself fades out before.
    void SetFadeOutLength(float length) { m_FadeOutLength = length; }
    /// Whether the state has any effect on the object.
    bool Counts() const { return m_Clip && m_IsEnabled && m_Weight > 0.0001F; }

    /// Between these two calls, a state that has stopped counts once more, a little, where it stopped.
    void BeginStopFrameSample();
    void EndStopFrameSample();

    // --- Restriction to parts of the tree. Without any, all is animated. ---

    void AddMixingTransform(Transform& transform, bool recursive);
    void RemoveMixingTransform(Transform& transform);
    bool ShouldMixTransform(const Transform& transform) const;

    // --- For the component ---

    enum Dirty : uint32_t
    {
        kCurvesDirty = 1, ///< other curves, or other transforms
        kOrderDirty = 2,  ///< another layer
    };
    uint32_t TakeDirtyMask() { return std::exchange(m_DirtyMask, 0); }

    /// Copies are removed when they stop.
    bool IsPendingRemoval() const { return m_IsPendingRemoval; }
    void RemoveWithNextUpdate() { m_IsPendingRemoval = true; }

    StateCurves& GetCurves() { return m_Curves; } ///< filled by the mixer

    ScriptingObjectPtr GetScriptingWrapper();

    /// Called when a clip has changed, or is destroyed (null), for all states that play it.
    static void OnClipChanged(AnimationClip* clip, IntrusiveList<AnimationState>& states);

private:
    /// Events from where the clip was up to `target`. The clip is at `clipTime` when the state is at `time`.
    struct EventRange
    {
        bool isForward; ///< in the clip
        float target;
        float clipTime;
        double time;
    };
    enum CursorState : uint8_t
    {
        kCursorValid,
        kCursorDirty,   ///< the clip has other events
        kCursorUnknown, ///< the time was set
        kCursorParked,  ///< an event stopped the state, which stands on it
    };

    void SetClip(AnimationClip* clip);
    void ReadClip();
    float Wrap(double time) const;
    double GetLap(double time) const; ///< a whole number: 0 from the clip's start to its end
    void UpdateStopTime(bool isForward);

    void Advance(Animation& player, float delta);
    // These answer false when a script has set another time.
    bool FireLoopEvents(Animation& player, double oldTime, float wrappedTime);
    bool FirePingPongEvents(Animation& player, double oldTime, float wrappedTime);
    bool FireEvents(Animation& player, const EventRange& range);
    bool FireEventsFrom(Animation& player, float from, bool isInclusive, const EventRange& range);
    int32_t FindEvent(bool isForward, float from, bool isInclusive) const;

    bool UpdateFading(float deltaTime);
    void StartFade(float target, float length);
    bool StopAfterFade();

    ScriptingGCHandle m_Wrapper;
    core::string m_Name;
    core::string m_OriginalName;
    const AnimationState* m_Original = nullptr;
    AnimationClip* m_Clip = nullptr;
    PPtr<AnimationClip> m_LostClip; // until somebody asks for it
    ListNode<AnimationState> m_ClipNode{this};
    float m_StartTimeOfClip = 0;
    float m_StopTimeOfClip = 0;
    bool m_HasEvents = false;

    float m_Weight = 0;
    float m_WrappedTime = 0;
    double m_Time = 0; // goes on over the ends of the clip
    double m_LastGlobalTime;
    int32_t m_Layer = 0;
    float m_Speed = 1;
    float m_SyncedSpeed = 1; // at which it runs
    int32_t m_WrapMode;
    int32_t m_BlendMode = kBlendStates;

    float m_StopTime = 0; // infinite unless it ends by itself
    float m_FadeOutLength = 0;
    float m_TargetWeight = 0;
    float m_FadeSpeed = 0;
    bool m_IsFading = false;
    bool m_IsFadingOut = false; // by itself
    bool m_StopsWhenFaded = false;
    bool m_IsEnabled = false;
    bool m_IsPendingRemoval = false;

    int32_t m_EventCursor = -1; // the next event; before the first or behind the last, there is none
    CursorState m_CursorState = kCursorUnknown;

    StateCurves m_Curves;
    uint32_t m_DirtyMask = kCurvesDirty | kOrderDirty;
    float m_StoppedWrappedTime = 0;
    float m_SavedWeight = 0;
    std::map<int32_t, bool> m_MixingTransforms; // by instance ID: whether with all below
};
