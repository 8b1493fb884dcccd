#include "Modules/Animation/Playables/AnimationClipPlayable.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Avatar/AvatarInstance.h"
#include "Modules/Animation/Avatar/SkeletonValues.h"
#include "Modules/Animation/ClipEvaluation/ClipEvaluation.h"
#include "Modules/Animation/ClipEvaluation/ClipTransform.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"
#include "Modules/Animation/Retargeting/HumanRetargeting.h"
#include "Modules/Animation/StateMachine/ControllerMemory.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Math/Rounding.h"

#include <cmath>
#include <limits>

/// A clip with all that playing it for one animator needs.
struct AnimationClipPlayable::Evaluation
{
    Evaluation(const AnimatorEvaluationContext& context, const ClipCurveMap& map, const ClipMuscleConstant& constant,
               const ClipPlayback& playback);
    ~Evaluation();

    float GetLength() const { return constant.m_StopTime - constant.m_StartTime; }
    void Sample(float time, dynamic_array<float>& values) { Sample(memory, time, values); }
    void SampleTarget(float time) { Sample(targetMemory, time, otherValues); }
    void CompleteGoals(const Human& human, HumanPose& pose);

    const ClipCurveMap& map;
    const ClipMuscleConstant& constant;
    const bool loops;
    const bool hasRootCurves;    ///< curves of its own for the motion or the body
    const bool hasRootTransform; ///< curves of the object's own transform
    const bool hasRootScale;

    HeapRuntimeAllocator allocator{kMemAnimation};
    const uint32_t curveCount;          ///< how many curves are evaluated
    ClipMemory* memory = nullptr;       ///< made when the clip is first sampled
    ClipMemory* targetMemory = nullptr; ///< samples the target's time, which doesn't follow the clip's
    dynamic_array<float> values{kMemAnimation};
    dynamic_array<float> otherValues{kMemAnimation}; ///< those of the previous time, or of the target's
    ClipTime time;                                   ///< of the values
    bool isSampled = false;                          ///< `values` are those of `time`, and needed later
    RootMotionResult root;

    /// The values that the clip has at its ends, for clips that are bent or added. All others are the defaults.
    struct Ends
    {
        ValueArray *start, *stop, *reference;
    };
    const Ends& GetEnds(const AnimatorEvaluationContext& context);
    Ends ends = {};

    SkeletonPose* humanPoses[2] = {}; ///< for clips without goals

private:
    void Sample(ClipMemory*& memory, float time, dynamic_array<float>& values)
    {
        const Clip& clip = *constant.m_Clip;
        if (!memory)
            memory = CreateClipMemoryForCount(clip, curveCount, allocator);
        values.resize(clip.GetCurveCount(), 0);
        EvaluateClip(clip, *memory, time, values.data());
    }
};

AnimationClipPlayable::Evaluation::Evaluation(const AnimatorEvaluationContext& context, const ClipCurveMap& map,
                                              const ClipMuscleConstant& constant, const ClipPlayback& playback)
    : map(map)
    , constant(constant)
    , loops(playback.overrideLoopTime ? playback.loopTime : constant.m_LoopTime)
    , hasRootCurves(ClipHasMotionCurves(constant) || ClipHasRootCurves(constant))
    , hasRootTransform(ClipDrivesTransform(context.rootValues, map.curves))
    , hasRootScale(context.rootValues.scale != -1 && map.curves.scales[context.rootValues.scale] >= 0)
    , curveCount(context.needsConstantCurves ? constant.m_Clip->GetCurveCount() : map.evaluatedCurveCount)
{
}

AnimationClipPlayable::Evaluation::~Evaluation()
{
    DestroyClipMemory(memory, allocator);
    DestroyClipMemory(targetMemory, allocator);
    for (ValueArray* end : {ends.start, ends.stop, ends.reference})
        DestroyValueArray(end, allocator);
    for (SkeletonPose* pose : humanPoses)
        DestroySkeletonPose(pose, allocator);
}

/// Puts hands and feet where the muscles bring them, for clips that don't say where they are.
void AnimationClipPlayable::Evaluation::CompleteGoals(const Human& human, HumanPose& pose)
{
    if (ClipHasGoalCurves(constant))
        return;
    for (SkeletonPose*& each : humanPoses)
        if (!each)
            each = CreateSkeletonPose(human.m_Skeleton->GetNodeCount(), allocator);
    HumanPoseSetGoalsFromMuscles(human, pose, *humanPoses[0], *humanPoses[1]);
}

const AnimationClipPlayable::Evaluation::Ends&
AnimationClipPlayable::Evaluation::GetEnds(const AnimatorEvaluationContext& context)
{
    if (ends.start)
        return ends;
    for (ValueArray** end : {&ends.start, &ends.stop, &ends.reference})
    {
        *end = CreateValueArray(*context.layout, allocator);
        ValueArrayCopy(*context.defaultValues, **end);
    }
    GetClipStartStopReference(constant, map.curves, *ends.start, *ends.stop, *ends.reference);
    return ends;
}

// --- The clip ---

AnimationClipPlayable::AnimationClipPlayable()
{
    m_Capabilities = kInputsAreFixed | kWeightsAreFixed;
}

AnimationClipPlayable::~AnimationClipPlayable() = default;

void AnimationClipPlayable::SetClip(AnimationClip* clip)
{
    if (m_Clip == clip)
        return;
    m_Clip = clip;
    m_LastEventWeight = 0;
    InvalidateBindings();
}

void AnimationClipPlayable::SetClipAndWatch(AnimationClip* clip)
{
    SetClip(clip);
    m_ClipListener.Disconnect();
    m_ClipReference = AssetReference(Object::PointerToID(clip));
    if (clip)
        m_ClipListener.Connect(clip->GetChangeListeners(), &OnClipChanged, this);
}

void AnimationClipPlayable::OnClipChanged(void* playable, AssetChange change)
{
    auto& self = *static_cast<AnimationClipPlayable*>(playable);
    self.DeallocateMemory();
    self.InvalidateBindings();
    if (change == kAssetCleanedUp)
        self.m_Clip = nullptr;
}

void AnimationClipPlayable::AllocateMemory(const AnimatorEvaluationContext& context)
{
    if (!HasMemory() && m_Clip)
    {
        const ClipCurveMap* map = context.FindClip(m_Clip);
        const ClipMuscleConstant* constant = m_Clip->GetValidMuscleClip();
        if (map && constant)
            m_Evaluation = std::make_unique<Evaluation>(context, *map, *constant, playback);
    }
    m_IsRootMotionProcessed = false;
    AnimationPlayable::AllocateMemory(context);
}

void AnimationClipPlayable::DeallocateMemory()
{
    m_Evaluation = nullptr;
    AnimationPlayable::DeallocateMemory();
}

void AnimationClipPlayable::CollectAnimationClips(dynamic_array<AnimationClip*>& clips)
{
    if (!m_Clip) // it may only have been unloaded
        SetClipAndWatch(PPtr<AnimationClip>(m_ClipReference.GetInstanceID()));
    if (m_Clip)
        clips.push_back(m_Clip);
    AnimationPlayable::CollectAnimationClips(clips);
}

ScriptingClassPtr AnimationClipPlayable::GetScriptingType() const
{
    return GetAnimationScriptingClasses().animationClipPlayable;
}
bool AnimationClipPlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetAnimationScriptingClasses().animationClipPlayable || AnimationPlayable::IsOfType(type);
}

// --- Time ---

void AnimationClipPlayable::SetTime(double time)
{
    m_WasSetToSameTime |= m_HasSetTime && time == GetTime();
    m_PreviousTime = GetTime();
    if (m_HasSetTime) // set twice: the next step starts where the first call went
        m_StepSpan.end = m_PreviousTime;
    m_HasSetTime = true;
    m_MotionEnd.reset();
    AnimationPlayable::SetTime(time);
}

void AnimationClipPlayable::AdvanceTime(double delta)
{
    if (!std::exchange(m_HasSetTime, false))
        m_PreviousTime = GetTime();
    AnimationPlayable::AdvanceTime(delta);
    if (const PlayableGraph* graph = GetGraph())
    {
        double moved = HasFlag(kHasLooped) ? delta : GetTime() - m_PreviousTime;
        if (!m_StateMemory) // a script may hold the clip or set its time: a jump is no pace
            moved = std::clamp(moved, std::min(delta, 0.0), std::max(delta, 0.0));
        m_Pace = graph->GetLastDelta() > 0 ? moved / graph->GetLastDelta() : 0;
        m_PaceCount = graph->GetPrepareCount();
    }
}

/// The stretch of time that this evaluation covers. There may be several steps of the physics in a frame, or none: each
/// goes on from the one before.
AnimationClipPlayable::Span AnimationClipPlayable::GetSpan() const
{
    const DirectorFixedStep& step = GetDirectorManager().GetFixedStep();
    const PlayableGraph* graph = GetGraph();
    if (step.number == 0 || !graph || graph->GetUpdatePhase() <= kDirectorFixedUpdatePostPhysics)
        return {m_PreviousTime, GetTime()};
    if (m_StepNumber != step.number)
    {
        const bool goesOn = m_StepNumber != 0 && m_StepNumber + 1 == step.number;
        const bool moves = m_PaceCount == graph->GetPrepareCount();
        m_StepSpan = {goesOn ? m_StepSpan.end : m_PreviousTime, GetTime() + (moves ? m_Pace * step.seconds : 0)};
        m_StepNumber = step.number;
    }
    return m_StepSpan;
}

/// Rounds to a float that is never below: a time that is meant to have reached something has.
static double RoundUp(double value)
{
    const double longPast = GetLongPast(value), recent = value - longPast;
    const auto rounded = float(recent);
    return longPast +
           (double(rounded) < recent ? std::nextafter(rounded, std::numeric_limits<float>::infinity()) : rounded);
}

ClipMuscleInput AnimationClipPlayable::GetInput(const AnimationPassInput& input) const
{
    const double length = m_Evaluation->GetLength();
    const Span span = GetSpan();
    return {.time = length == 0 ? 0 : RoundUp(m_MotionEnd.value_or(span.end) / length),
            .previousTime = length == 0 ? 0 : RoundUp(span.start / length),
            .speed = playback.speed,
            .cycleOffset = playback.cycleOffset,
            .frameRate = playback.frameRate,
            .mirror = playback.mirror,
            .accumulateLoops = input.needsRootTransform,
            .relativeToStart = playback.removeStartOffset};
}

ClipTime AnimationClipPlayable::GetClipTime(double normalizedTime) const
{
    const ClipMuscleConstant& constant = m_Evaluation->constant;
    return ComputeClipTime(m_Evaluation->loops, normalizedTime, constant.m_StartTime, constant.m_StopTime,
                           constant.m_CycleOffset + playback.cycleOffset, playback.speed, playback.frameRate);
}

// --- Root motion ---

/// The values of everything that the clip doesn't drive.
const ValueArray& AnimationClipPlayable::GetFallback(const AnimatorEvaluationContext& context,
                                                     const AnimationPassInput& input) const
{
    const bool keepsValues = !playback.writeDefaultValues && !input.isAdditive && input.previousValues;
    return keepsValues ? *input.previousValues : input.GetDefaults(context);
}

bool AnimationClipPlayable::HasRootMotion(const AnimationPassInput& input) const
{
    return m_Evaluation && (m_Evaluation->hasRootCurves || (input.needsRootMotion && m_Evaluation->hasRootTransform));
}

void AnimationClipPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                              AnimationNodeOutput& output)
{
    ValueArrayMaskClear(output.mask);
    if (!m_Evaluation)
    {
        output.ResetMotion();
        if (!playback.writeDefaultValues)
        {
            ValueArrayMaskSetTQS(context.rootValues, output.mask, true);
            ValueArrayCopyTQS(context.rootValues, GetFallback(context, input), output.values);
            if (input.earlyFloats)
            {
                ValueArrayMaskCopyFloats(*input.earlyFloats, output.mask);
                ValueArrayCopyMaskedFloats(GetFallback(context, input), output.values, output.mask);
            }
        }
    }
    else
    {
        Evaluation& evaluation = *m_Evaluation;
        const ClipMuscleInput clipInput = GetInput(input);
        if (input.needsRootMotion)
            evaluation.Sample(GetClipTime(clipInput.previousTime).time, evaluation.otherValues);
        evaluation.time = GetClipTime(clipInput.time);
        // Most clips have nothing to give in this pass. They are sampled in the next one, where their values are used.
        evaluation.isSampled = input.needsRootMotion || input.needsRootTransform || input.earlyFloats ||
                               context.avatar->IsHuman() || evaluation.hasRootTransform || evaluation.hasRootScale;
        if (evaluation.isSampled)
            evaluation.Sample(evaluation.time.time, evaluation.values);
        WriteRootValues(context, input, output);
        WriteRootMotion(context, input, output);
        if (input.targetBodyPart != -1 && input.needsRootMotion)
            WriteTarget(context, input, output);
    }
    output.hasRootMotion = HasRootMotion(input);
    m_IsRootMotionProcessed = true;
}

/// Writes the values of the object's own transform, and the floats that are wanted early.
void AnimationClipPlayable::WriteRootValues(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                            AnimationNodeOutput& output)
{
    Evaluation& evaluation = *m_Evaluation;
    const ClipCurveIndexMap& curves = evaluation.map.curves;
    const ValueArray& fallback = GetFallback(context, input);
    CopyClipTransformToValueArray(context.rootValues, fallback, evaluation.values.data(), curves, output.values,
                                  output.mask, !playback.writeDefaultValues);
    if (input.earlyFloats)
        CopyClipFloatsToValueArray(fallback, evaluation.values.data(), curves, *input.earlyFloats, output.values,
                                   output.mask, !playback.writeDefaultValues);

    const bool isBent = evaluation.loops && evaluation.constant.m_LoopBlend;
    if (!input.isAdditive && !isBent)
        return;
    xform start, stop, reference;
    GetClipTransformStartStopReference(context.rootValues, evaluation.constant, curves, output.mask, start, stop,
                                       reference);
    if (input.isAdditive)
        ValueArraySubXform(context.rootValues, reference, output.values);
    if (isBent)
        ValueArrayAddWeightedXformDifference(context.rootValues, start, stop, output.values,
                                             evaluation.time.normalizedTime);
}

void AnimationClipPlayable::WriteRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                            AnimationNodeOutput& output)
{
    Evaluation& evaluation = *m_Evaluation;
    const ClipMuscleConstant& constant = evaluation.constant;
    const bool isHuman = context.avatar->IsHuman();
    if (!input.needsRootMotion && !isHuman && !input.needsRootTransform)
        return;
    ClipMuscleInput clipInput = GetInput(input);
    const float* previousValues = evaluation.otherValues.data();
    if (!input.needsRootMotion)
    {
        clipInput.previousTime = clipInput.time;
        previousValues = evaluation.values.data();
    }
    const RootMotionReference reference = ComputeRootMotionReference(context.rootValues, constant, previousValues,
                                                                     evaluation.values.data(), evaluation.map.curves);
    EvaluateClipRootMotion(constant, clipInput,
                           {.previousValues = previousValues,
                            .currentValues = evaluation.values.data(),
                            .reference = evaluation.hasRootTransform ? &reference : nullptr,
                            .isHuman = isHuman,
                            .loops = evaluation.loops},
                           output.motion, evaluation.root);

    if (input.needsRootMotion)
    {
        if (isHuman && !ClipHasGoalCurves(constant)) // muscles move the feet, however fast
            for (FootMotion& foot : output.motion.feet)
                foot.speed = foot.angularSpeed = std::numeric_limits<float>::max();
        const int32_t gravityWeight = context.clips->gravityWeight;
        if (gravityWeight != -1 && input.earlyFloats && output.mask.m_FloatValues[gravityWeight])
            output.motion.gravityWeight = output.values.m_FloatValues[gravityWeight];
        else
            output.motion.gravityWeight =
                isHuman || context.avatar->HasRootMotionBone() ? constant.m_LoopBlendPositionY : 1;
        if (input.isAdditive)
            MotionOutputResetMotion(output.motion);
    }
    if (input.needsRootTransform)
    {
        const ValueTQS& tqs = context.rootValues;
        Float4 scale = kUnitScale;
        if (input.needsRootMotion)
            scale = GetLocalXform(context.transform).s * (isHuman ? context.avatar->m_Human->m_Scale : 1);
        if (evaluation.root.positionActive && tqs.position != -1)
        {
            output.values.m_PositionValues[tqs.position] = evaluation.root.motionX.t * scale;
            output.mask.m_PositionValues[tqs.position] = true;
        }
        if (evaluation.root.rotationActive && tqs.quaternion != -1)
        {
            output.values.m_QuaternionValues[tqs.quaternion] = evaluation.root.motionX.q;
            output.mask.m_QuaternionValues[tqs.quaternion] = true;
        }
    }
}

/// Writes the future place of the target's part of the body, as seen from the object's present place.
void AnimationClipPlayable::WriteTarget(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                        AnimationNodeOutput& output)
{
    Evaluation& evaluation = *m_Evaluation;
    const bool isHuman = context.avatar->IsHuman();
    ClipMuscleInput clipInput = GetInput(input);
    clipInput.time = clipInput.previousTime = input.targetTime;
    evaluation.SampleTarget(GetClipTime(input.targetTime).time);
    const float* values = evaluation.otherValues.data();
    const RootMotionReference reference =
        ComputeRootMotionReference(context.rootValues, evaluation.constant, values, values, evaluation.map.curves);
    MotionOutput motion;
    RootMotionResult root;
    EvaluateClipRootMotion(evaluation.constant, clipInput,
                           {.previousValues = values,
                            .currentValues = values,
                            .reference = evaluation.hasRootTransform ? &reference : nullptr,
                            .isHuman = isHuman,
                            .loops = evaluation.loops},
                           motion, root);
    xform target = CycleTransform(root.motionX, root.startX, root.stopX,
                                  int32_t(GetClipTime(input.targetTime).cycle - evaluation.time.cycle));
    if (isHuman && input.targetBodyPart >= kTargetBody && input.targetBodyPart < kTargetBodyPartCount)
    {
        HumanPose pose;
        HumanPoseFromClip(evaluation.constant, clipInput, values, root, pose, evaluation.loops);
        if (input.targetBodyPart >= kFirstTargetGoal)
            evaluation.CompleteGoals(*context.avatar->m_Human, pose);
        target = target * (input.targetBodyPart == kTargetBody
                               ? pose.m_RootX
                               : pose.m_GoalArray[input.targetBodyPart - kFirstTargetGoal].m_X);
    }
    output.motion.motionX = RelativeTo(evaluation.root.motionX, target);
}

// --- Everything else ---

void AnimationClipPlayable::ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                             AnimationNodeOutput& output)
{
    if (!m_IsRootMotionProcessed)
        ProcessRootMotion(context, input, output);
    m_IsRootMotionProcessed = false;
    output.hasRootMotion = HasRootMotion(input);
    if (m_Evaluation)
    {
        const float* values = m_Evaluation->values.data();
        dynamic_array<float> briefValues(kMemTempAlloc); // nobody needs them later: they never leave the cache
        if (!m_Evaluation->isSampled)
        {
            m_Evaluation->Sample(m_Evaluation->time.time, briefValues);
            values = briefValues.data();
        }
        CopyClipToValueArray(GetFallback(context, input), values, m_Evaluation->map.curves, m_Evaluation->map.objects,
                             output.values, output.mask, !playback.writeDefaultValues);
        CorrectValues(context, input, output);
    }
    else
    {
        ValueArrayMaskFill(output.mask, !playback.writeDefaultValues);
        ValueArrayMaskClearTQS(context.rootValues, output.mask);
        if (!playback.writeDefaultValues)
            ValueArrayCopyMasked(GetFallback(context, input), output.values, output.mask);
    }
    if (!context.avatar->IsHuman())
        return;
    if (!m_Evaluation)
        output.ResetHuman();
    output.footIK |= playback.footIK;
    output.playableIK |= playback.playableIK;
    if (m_Evaluation)
        WriteHumanPose(context, input, output);
}

void AnimationClipPlayable::CorrectValues(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                          AnimationNodeOutput& output)
{
    Evaluation& evaluation = *m_Evaluation;
    const bool movesBone = (input.needsRootMotion || input.needsRootTransform) && !input.isAdditive &&
                           context.avatar->HasRootMotionBone(); // the object moves in its place
    const auto reparent = [&](const xform& root, ValueArray& values)
    { ReparentRootMotionBone(*context.avatar, context.skeletonValues, root, values); };
    if (movesBone)
        reparent(evaluation.root.currentX, output.values);

    const bool isBent = evaluation.loops && evaluation.constant.m_LoopBlend;
    if (!input.isAdditive && !isBent)
        return;
    const bool isNew = !evaluation.ends.start;
    const auto& ends = evaluation.GetEnds(context);
    if (isNew && movesBone) // once is enough: the clip's ends never change
    {
        reparent(evaluation.root.startX, *ends.start);
        reparent(evaluation.root.stopX, *ends.stop);
    }
    if (input.isAdditive)
        ValueArraySub(*ends.reference, output.mask, output.values);
    if (isBent)
        ValueArrayAddWeightedDifference(*ends.start, *ends.stop, output.mask, output.values,
                                        evaluation.time.normalizedTime);
}

void AnimationClipPlayable::WriteHumanPose(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                           AnimationNodeOutput& output)
{
    Evaluation& evaluation = *m_Evaluation;
    const ClipMuscleConstant& constant = evaluation.constant;
    HumanPose& pose = *output.humanPose;
    output.hasMuscles = ClipHasHumanCurves(constant);
    HumanPoseFromClip(constant, GetInput(input), evaluation.values.data(), evaluation.root, pose, evaluation.loops);
    if (!input.isAdditive && (input.needsGoals || playback.footIK || playback.playableIK))
        evaluation.CompleteGoals(*context.avatar->m_Human, pose);
    if (input.isAdditive)
    {
        HumanPose reference;
        if (constant.m_ValueArrayReferencePose.empty())
            HumanPoseFromClipStartValues(constant, reference);
        else
            HumanPoseFromClipValues(constant, constant.m_ValueArrayReferencePose.data(), reference);
        if (constant.m_Mirror != playback.mirror)
            HumanPoseMirror(reference);
        pose.m_RootX = evaluation.root.motionX * pose.m_RootX;
        HumanPoseSub(pose, pose, reference);
        for (HumanGoal& goal : pose.m_GoalArray)
            goal.m_X = {};
    }
    HumanPoseCopy(*output.bodyPose, pose);
}

// --- Events ---

void AnimationClipPlayable::SetState(const AnimatorStateInfo& info, const StateMachineMemory* memory)
{
    m_StateInfo = info;
    m_StateMemory = memory;
}

void AnimationClipPlayable::MoveEventRange(float time)
{
    m_EventRangeStart = std::exchange(m_HasEventRange, true) ? m_EventRangeEnd : time;
    m_EventRangeEnd = time;
}

static constexpr float kMoment = 1e-6F;

/// Returns the time in a looping clip, not rounded to its frames.
ClipTime AnimationClipPlayable::GetLoopTime(float normalizedTime) const
{
    const ClipMuscleConstant& constant = m_Evaluation->constant;
    return ComputeClipTime(true, normalizedTime, constant.m_StartTime, constant.m_StopTime,
                           constant.m_CycleOffset + playback.cycleOffset, playback.speed, -1);
}

AnimationClipPlayable::EventRange AnimationClipPlayable::GetEventRange(const Span& span, float speed) const
{
    const ClipMuscleConstant& constant = m_Evaluation->constant;
    const float length = m_Evaluation->GetLength(), divisor = length == 0 ? 1 : length;
    const float timesAtStart = m_HasEventRange ? m_EventRangeStart : float(span.start) / divisor;
    const float timesAtEnd = m_HasEventRange ? m_EventRangeEnd : float(span.end) / divisor;
    if (!m_Evaluation->loops)
    {
        const auto getSeconds = [&](float times)
        {
            const float time = times * length + constant.m_StartTime;
            return playback.speed < 0 ? constant.m_StopTime - time : time;
        };
        return {getSeconds(timesAtStart), getSeconds(timesAtEnd)};
    }

    const ClipTime start = GetLoopTime(timesAtStart), end = GetLoopTime(timesAtEnd);
    EventRange range = {start.time, end.time};
    const double cycles = end.cycle - start.cycle;
    if (cycles > 0 && speed > 0)
        (end.cycle == 0 ? range.from : range.to) += (end.cycle == 0 ? -cycles : cycles) * length;
    else if (cycles < 0 && speed < 0)
        range.to += cycles * length;
    return range;
}

bool AnimationClipPlayable::EndWithTransition(EventRange& range, float speed) const
{
    const float length = m_Evaluation->GetLength(), stopTime = m_Evaluation->constant.m_StopTime;
    const ClipTime start = GetLoopTime(m_StateMemory->transitionStartTime);
    float end = start.time + (start.time == 0 && start.cycle != 0 ? length : 0) +
                m_StateMemory->transitionDuration * (m_StateMemory->hasFixedDuration ? std::fabs(speed) : length);
    if (std::fabs(end - stopTime) < kMoment)
        end = stopTime;
    if (!(range.to >= end))
        return false;
    range = {std::min(range.from, double(end)), end};
    return std::fmod(end, length) == 0;
}

void AnimationClipPlayable::CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight)
{
    AnimationPlayable::CollectAnimationEvents(events, weight);
    if (!m_Evaluation || !m_Clip->HasEvents() || GetPlayState() != kPlayStatePlaying)
        return;
    const bool isEntering = weight > 0 && m_LastEventWeight == 0;
    const bool isLeaving = weight == 0 && m_LastEventWeight > 0;
    m_LastEventWeight = weight;
    if (!(weight > 0) && !isLeaving)
        return;

    const Span span = GetSpan();
    const bool runsBack = !m_StateMemory && HasFlag(kHasMovedOn) && !HasFlag(kHasLooped) && span.end < span.start;
    const float speed = (m_StateMemory ? m_StateInfo.speedMultiplier : 1) * playback.speed * (runsBack ? -1 : 1);
    EventRange range = GetEventRange(span, speed);
    if (isEntering || m_WasSetToSameTime) // includes events exactly at the start
        range.from += std::signbit(speed) ? kMoment : -kMoment;
    m_WasSetToSameTime = false;
    const bool endsWithLoop = isLeaving && m_Evaluation->loops && m_StateMemory && EndWithTransition(range, speed);
    events.push_back({.clip = m_Clip,
                      .time = range.to,
                      .previousTime = range.from,
                      .stateInfo = m_StateInfo,
                      .clipInfo = {m_Clip->GetInstanceID(), weight},
                      .speed = speed,
                      .keepsEventsAtStart = !endsWithLoop,
                      .overridesLooping = playback.overrideLoopTime,
                      .isLooping = playback.loopTime});
}
