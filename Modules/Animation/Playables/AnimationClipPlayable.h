#pragma once

#include "Modules/Animation/ClipEvaluation/ClipHumanPose.h"
#include "Modules/Animation/ClipEvaluation/ClipTime.h"
#include "Modules/Animation/Clips/AssetChangeListener.h"
#include "Modules/Animation/Playables/AnimationPlayable.h"
#include "Runtime/BaseClasses/AssetReference.h"

#include <optional>

struct StateMachineMemory;

/// How a clip is played. Changes count from the next frame on, or from the next binding on where that is said.
struct ClipPlayback
{
    bool footIK = true;
    bool playableIK = false;
    bool removeStartOffset = false;
    bool overrideLoopTime = false; ///< from the next binding on; with `loopTime`
    bool loopTime = false;
    float frameRate = -1; ///< above 0, only whole frames are shown

    // For state machines.
    float speed = 1; ///< below 0 backwards
    bool mirror = false;
    float cycleOffset = 0;
    bool writeDefaultValues = true; ///< false: values that the clip doesn't drive stay as they are
};

/// Plays a clip in step with its own time.
class AnimationClipPlayable final : public AnimationPlayable
{
public:
    AnimationClipPlayable();
    ~AnimationClipPlayable() override;

    /// Chooses the clip without watching it: the caller has to know when it changes. Any thread may call this.
    void SetClip(AnimationClip* clip);
    /// Keeps the clip in memory, and hears when it changes.
    void SetClipAndWatch(AnimationClip* clip);
    AnimationClip* GetClip() const { return m_Clip; }

    ClipPlayback playback;

    /// Sets the state that the clip plays for. The memory outlives that.
    void SetState(const AnimatorStateInfo& info, const StateMachineMemory* memory);
    const AnimatorStateInfo& GetStateInfo() const { return m_StateInfo; }
    /// Sets the time before the step, from which on events are due.
    void SetPreviousTime(double time) { m_PreviousTime = time; }
    /// Has the clip move the object only up to that time, until its time is set again.
    void EndMotionAt(double time) { m_MotionEnd = time; }
    /// Moves the range of time whose events fire, to a time that somebody else gives. It is counted in times through
    /// the clip, and each range goes from one call to the next.
    void MoveEventRange(float time);
    void ClearEventRange() { m_HasEventRange = false; }

    void SetTime(double time) override;
    void AdvanceTime(double delta) override;
    Object* GetOutputObject() override { return m_Clip; }
    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;

    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
    void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                          AnimationNodeOutput& output) override;
    void CollectAnimationClips(dynamic_array<AnimationClip*>& clips) override;
    void CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight) override;
    void AllocateMemory(const AnimatorEvaluationContext& context) override;
    void DeallocateMemory() override;
    void SetLastEventWeight(float weight) override { m_LastEventWeight = weight; }

private:
    struct Evaluation;

    static void OnClipChanged(void* playable, AssetChange change);

    /// The part of its time that is evaluated now.
    struct Span
    {
        double start, end;
    };
    Span GetSpan() const;
    ClipMuscleInput GetInput(const AnimationPassInput& input) const;
    ClipTime GetClipTime(double normalizedTime) const;
    ClipTime GetLoopTime(float normalizedTime) const;
    void WriteRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                         AnimationNodeOutput& output);
    void WriteRootValues(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                         AnimationNodeOutput& output);
    void WriteTarget(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                     AnimationNodeOutput& output);
    void CorrectValues(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                       AnimationNodeOutput& output);
    void WriteHumanPose(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                        AnimationNodeOutput& output);
    /// What is played between two collections of events, in seconds of the clip. For a looping clip, it goes on over
    /// the end, in the direction in which it plays.
    struct EventRange
    {
        double from, to;
    };
    EventRange GetEventRange(const Span& span, float speed) const;
    /// Cuts off what lies behind the end of the transition by which the state is left. Returns whether that is where a
    /// loop ends.
    bool EndWithTransition(EventRange& range, float speed) const;
    const ValueArray& GetFallback(const AnimatorEvaluationContext& context, const AnimationPassInput& input) const;
    bool HasRootMotion(const AnimationPassInput& input) const;

    AnimationClip* m_Clip = nullptr;
    AssetChangeListener m_ClipListener;
    AssetReference m_ClipReference;
    std::unique_ptr<Evaluation> m_Evaluation; // only for clips that the animator knows
    double m_PreviousTime = 0;
    std::optional<double> m_MotionEnd;
    double m_Pace = 0;        // how fast its time went when it last moved on
    uint32_t m_PaceCount = 0; // the graph's prepare count at that time
    mutable uint32_t m_StepNumber = 0;
    mutable Span m_StepSpan = {};
    bool m_IsRootMotionProcessed = false; // whether this frame's root motion was processed

    // For events.
    bool m_HasSetTime = false;       // a time was set since the last advance
    bool m_WasSetToSameTime = false; // events exactly at that time fire
    bool m_HasEventRange = false;
    float m_EventRangeStart = 0;
    float m_EventRangeEnd = 0;
    float m_LastEventWeight = 0;
    AnimatorStateInfo m_StateInfo = {};
    const StateMachineMemory* m_StateMemory = nullptr;
};
