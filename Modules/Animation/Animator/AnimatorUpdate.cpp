#include "Modules/Animation/Animator/AnimatorUpdate.h"

#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Animator/PropertyWriting.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/HierarchyWrites.h"
#include "Modules/Animation/Playables/StateMachineBehaviours.h"
#include "Modules/Animation/SyncPhysics.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <vector>

/// One pass of a frame. Scripts may do anything to animators in it, and destroy them: what is left of the pass goes
/// without those that are not as they were.
class AnimatorUpdate
{
public:
    AnimatorUpdate(std::span<PlayableOutput* const> outputs, bool isFirstPass, bool timePasses = true);

    void RunFirstPass();
    void RunSecondPass();

private:
    struct Job
    {
        explicit Job(Animator& animator)
            : animator(&animator), instanceID(animator.GetInstanceID()), version(animator.m_Rig->context.version)
        {
        }
        /// After scripts have run.
        bool IsValid() const
        {
            return Object::FindLoaded(instanceID) && animator->IsInitialized() &&
                   animator->m_Rig->context.version == version;
        }

        Animator* animator;
        int32_t instanceID;
        uint32_t version;
        AnimationPassInput input;
        int32_t layerCount = 0;       ///< the most of any controller
        bool hasOtherSources = false; ///< than controllers
        bool mustWait = false;        ///< another animator has what it plays
        bool needsIK = false;
    };
    /// Sets a flag of the animator, and clears it in the end, unless the animator has been destroyed by then.
    class Flag
    {
    public:
        Flag(const Job& job, bool Animator::*flag) : m_Animator(job.animator), m_ID(job.instanceID), m_Flag(flag)
        {
            m_Animator->*m_Flag = true;
        }
        ~Flag()
        {
            if (Object::FindLoaded(m_ID))
                m_Animator->*m_Flag = false;
        }

    private:
        Animator* m_Animator;
        int32_t m_ID;
        bool Animator::*m_Flag;
    };

    static void AddSource(Animator& animator, const AnimationPlayableOutput& output, AnimationPlayable& source);
    template <class Function>
    void ForEachInParallel(Function function);
    void EvaluateEach(void (*evaluate)(Job&));
    template <class Function>
    void ForEachValid(Function function);

    static void PrepareMotion(Job& job);
    static void EvaluateMotion(Job& job);
    static void MeasureMotion(Animator& animator);
    static void FollowTransform(Animator& animator);
    static void FireEvents(const Job& job);
    static void MoveObject(const Job& job);

    static bool SendMessages(const Animator& animator, uint32_t messages, int32_t layer = kAllLayers);

    static void EvaluatePose(Job& job);
    void RunIKPass(int32_t layer);
    void WriteTransforms(bool Job::*condition);
    static void WriteProperties(const Job& job);

    std::vector<Job> m_Jobs;
    bool m_AnimatesPhysics = false;
};

static float GetDeltaTime(const PlayableGraph& graph)
{
    const bool isStep = GetDirectorManager().GetFixedStep().number != 0;
    return isStep ? GetTimeManager().GetFixedDeltaTime() : float(graph.GetLastGameDelta());
}

AnimatorUpdate::AnimatorUpdate(std::span<PlayableOutput* const> outputs, bool isFirstPass, bool timePasses)
{
    static uint32_t s_LastStep = 0;
    const uint32_t step = ++s_LastStep;
    for (PlayableOutput* any : outputs)
    {
        const auto& output = static_cast<const AnimationPlayableOutput&>(*any);
        Animator* animator = output.GetTarget();
        if (!animator || !(animator->GetEnabled() || animator->m_IsUpdatedByHand))
            continue;
        if (!animator->IsInitialized())
            animator->Initialize(); // which may give the output its source
        AnimationPlayable* source = output.GetAnimationSource();
        if (!source || !animator->IsInitialized())
            continue;
        const bool isFirstEvaluation = animator->m_Rig->avatar.memory.isFirstEvaluation;
        const bool isNeeded = isFirstPass && (isFirstEvaluation || animator->m_CullingMode != kAnimatorCullsCompletely);
        if (!animator->m_IsVisible && !isNeeded)
            continue;
        if (std::exchange(animator->m_Step, step) != step)
        {
            animator->m_Sources.clear();
            Job& job = m_Jobs.emplace_back(*animator);
            m_AnimatesPhysics |= animator->m_UpdateMode == kAnimatorAnimatesPhysics;
            job.input.deltaTime = timePasses ? GetDeltaTime(output.GetGraph()) : 0;
            const bool needsSpeedOfFeet =
                animator->m_AvatarInput.stabilizeFeet && animator->m_Rig->avatar.constant.IsHuman();
            job.input.needsRootMotion = animator->m_ApplyRootMotion || animator->m_HasStateMoveBehaviours ||
                                        animator->SupportsOnAnimatorMove() || needsSpeedOfFeet;
        }
        AddSource(*animator, output, *source);
    }
}

void AnimatorUpdate::AddSource(Animator& animator, const AnimationPlayableOutput& output, AnimationPlayable& source)
{
    const AnimatorEvaluationContext& context = animator.m_Rig->context;
    if (source.NeedsRebinding() || !source.IsBoundTo(context))
        source.AllocateTree(context);
    const AnimatorSource entry = {.playable = &source,
                                  .weight = std::max(output.GetWeight(), 0.0F),
                                  .sortingOrder = output.sortingOrder,
                                  .buildsOnOthers = output.streamSource == AnimationPlayableOutput::kBuildsOnOthers};
    dynamic_array<AnimatorSource>& sources = animator.m_Sources;
    sources.insert(std::upper_bound(sources.begin(), sources.end(), entry,
                                    [](const AnimatorSource& a, const AnimatorSource& b)
                                    { return a.sortingOrder < b.sortingOrder; }),
                   entry);
}

template <class Function>
void AnimatorUpdate::ForEachInParallel(Function function)
{
    if (!m_Jobs.empty())
        ForEachJobBlock(m_Jobs.size(), 1,
                        [&](size_t first, size_t end)
                        {
                            for (size_t i = first; i < end; ++i)
                                function(m_Jobs[i]);
                        });
}

/// Playables have memory for one animator at a time: those that share one take turns.
void AnimatorUpdate::EvaluateEach(void (*evaluate)(Job&))
{
    ForEachInParallel(
        [evaluate](Job& job)
        {
            const Animator& animator = *job.animator;
            job.mustWait = !std::ranges::all_of(animator.m_Sources, [&](const AnimatorSource& source)
                                                { return source.playable->IsBoundTo(animator.m_Rig->context); });
            if (!job.mustWait)
                evaluate(job);
        });
    for (Job& job : m_Jobs)
    {
        if (!job.mustWait)
            continue;
        for (const AnimatorSource& source : job.animator->m_Sources)
            source.playable->AllocateTree(job.animator->m_Rig->context);
        evaluate(job);
    }
}

/// Calls the function for each animator that is still there. The function may run scripts, which may destroy others.
template <class Function>
void AnimatorUpdate::ForEachValid(Function function)
{
    for (Job& job : m_Jobs)
        if (job.IsValid())
            function(job);
}

// --- The first pass ---

void AnimatorUpdate::RunFirstPass()
{
    if (m_AnimatesPhysics)
        SyncPhysics();
    for (Job& job : m_Jobs)
        PrepareMotion(job);
    EvaluateEach(&EvaluateMotion);
    {
        const DestructionBan ban;
        ForEachValid(&FireEvents);
        ForEachValid([](const Job& job)
                     { SendMessages(*job.animator, kOnStateEnter | kOnStateExit | kOnStateUpdate); });
    }
    ForEachValid(
        [](const Job& job)
        {
            job.animator->ForEachController([](AnimatorControllerPlayable& playable) { playable.FinishFirstUpdate(); });
            MoveObject(job);
        });
    ForEachValid(
        [](const Job& job)
        {
            if (!job.animator->m_IsVisible)
                job.animator->m_Rig->avatar.memory.isFirstEvaluation &= job.input.deltaTime == 0;
        });
}

void AnimatorUpdate::PrepareMotion(Job& job)
{
    Animator& animator = *job.animator;
    AnimatorRig& rig = *animator.m_Rig;
    animator.PrepareJobs();
    if (animator.IsPlayingBack())
    {
        if (animator.m_RecorderMode == kRecorderRecord) // backwards, maybe from between two frames
            animator.SeekRecorder(std::max(animator.m_Recorder.GetCurrentTime(), animator.m_PlaybackTime) +
                                  job.input.deltaTime * animator.m_Speed);
        job.input.deltaTime = std::exchange(animator.m_PlaybackDelta, 0);
        if (AnimatorControllerPlayable* playable = animator.GetOwnControllerPlayable())
            playable->Advance(job.input.deltaTime);
        for (const AnimatorSource& source : animator.m_Sources)
            if (source.playable->NeedsRebinding()) // another state plays other clips
                source.playable->AllocateTree(rig.context);
    }
    AvatarInput& input = rig.avatar.input;
    input = animator.m_AvatarInput;
    input.deltaTime = job.input.deltaTime;
    job.input.targetBodyPart = input.targetBodyPart;
    job.input.targetTime = input.targetTime;
    if (!animator.m_IsFiringEvents)
        animator.m_Events.clear();

    rig.RefreshAccess();
    ValueArrayMaskSetTQS(rig.context.rootValues, rig.avatar.output->mask, true); // where it stands is a part of it
    for (const AnimatorSource& source : animator.m_Sources)
        if (source.playable->WantsPose())
            source.playable->CapturePose(rig.context, *rig.avatar.output);
}

void AnimatorUpdate::EvaluateMotion(Job& job)
{
    Animator& animator = *job.animator;
    AnimatorRig& rig = *animator.m_Rig;
    if (!animator.IsPlayingBack())
        rig.ReadRoot();
    rig.ProcessRootMotion(animator.m_Sources, job.input);
    rig.avatar.ApplyFeetPivot();
    if (!animator.IsPlayingBack()) // a recording has the matched motion in it
        animator.m_TargetMatch.Apply(animator.GetOwnControllerPlayable(), rig.avatar);
    MeasureMotion(animator);
    if (!animator.m_IsFiringEvents)
        for (const AnimatorSource& source : animator.m_Sources)
            source.playable->CollectAnimationEvents(animator.m_Events, source.weight > 0 ? 1 : 0);
}

/// Measures how far the animation moves the object in this frame, and lets the avatar follow it.
void AnimatorUpdate::MeasureMotion(Animator& animator)
{
    AvatarInstance& avatar = animator.m_Rig->avatar;
    const MotionOutput& output = avatar.output->motion;
    const float scale = avatar.constant.IsHuman() ? avatar.constant.m_Human->m_Scale : 1;
    const xform before = avatar.memory.avatarX;
    AnimatorMotion& motion = animator.m_Motion;
    motion.deltaPosition = ToVector(QuatRotate(before.q, output.deltaPosition * before.s * scale));
    motion.velocity = ToVector(QuatRotate(before.q, output.GetVelocity() * before.s * scale));
    const auto mirror = [&](Float4 turn) { return TransformMath::MirrorRotation(turn, before.s); };
    motion.deltaRotation = ToQuaternion(QuatNormalizeSafe(mirror(output.deltaRotation)));
    motion.angularVelocity = ToVector(QuatRotate(before.q, mirror(output.GetAngularVelocity())));

    avatar.ApplyMotion();
    const xform& after = avatar.memory.avatarX;
    const auto place = [&](const xform& x) { return after * xform{x.t * scale, x.q}; };
    motion.pivotPosition = ToVector(place({avatar.memory.pivot}).t);
    const xform target = place(output.motionX);
    motion.targetPosition = ToVector(target.t);
    motion.targetRotation = ToQuaternion(QuatNormalizeSafe(target.q));
}

/// A script, or whatever carries the object, may have moved it during the step: the motion goes on from there.
void AnimatorUpdate::FollowTransform(Animator& animator)
{
    AnimatorRig& rig = *animator.m_Rig;
    rig.RefreshAccess();
    if (rig.avatar.TakeBackMotion(rig.GetRoot()))
        MeasureMotion(animator);
}

void AnimatorUpdate::FireEvents(const Job& job)
{
    Animator& animator = *job.animator;
    if (animator.m_IsFiringEvents)
        return;
    const Flag flag(job, &Animator::m_IsFiringEvents);
    // Scripts may update the animator meanwhile.
    const dynamic_array<ClipEventStepInfo> events = std::exchange(animator.m_Events, {});
    if (!animator.m_FireEvents || !animator.m_HasAnimationEvents)
        return;
    for (const ClipEventStepInfo& info : events)
        if (const AnimationClip* clip = info.clip; clip && job.IsValid())
            clip->FireAnimationEvents(info, animator);
}

/// Moves the object by the animation's motion, unless a script does it.
void AnimatorUpdate::MoveObject(const Job& job)
{
    Animator& animator = *job.animator;
    const Flag flag(job, &Animator::m_IsMoving);
    bool isHandled = false;
    if (!animator.IsPlayingBack())
    {
        if (job.input.needsRootMotion)
            FollowTransform(animator);
        if (animator.SupportsOnAnimatorMove())
        {
            isHandled = true;
            animator.GetGameObject().SendMessage(kOnAnimatorMove, {});
            if (!job.IsValid())
                return;
        }
        {
            const DestructionBan ban;
            isHandled |= SendMessages(animator, kOnStateMove);
        }
        if (job.IsValid() && !isHandled && animator.m_ApplyRootMotion)
            animator.ApplyBuiltinRootMotion();
        if (!job.IsValid())
            return;
    }
    AnimatorRig& rig = *animator.m_Rig;
    rig.RefreshAccess();
    const TransformWriteOptions options = animator.GetWriteOptions();
    const bool movesItself = animator.m_ApplyRootMotion || isHandled;
    bool hasChanged = false;
    if (animator.IsPlayingBack() && animator.m_ApplyRootMotion)
        hasChanged = rig.WriteRoot(options);
    hasChanged |= rig.GetBindings().WriteRoot(rig.avatar.output->values, rig.context.transform, movesItself, options);
    if (hasChanged)
        rig.animated.PrepareHierarchyForChanges();
}

void Animator::ApplyBuiltinRootMotion()
{
    if (!m_IsMoving || !IsInitialized() || IsPlayingBack())
        return;
    const AvatarInstance& avatar = m_Rig->avatar;
    const int32_t id = GetInstanceID();
    RootMotionData data = {.deltaPosition = m_Motion.deltaPosition,
                           .targetRotation = ToQuaternion(QuatNormalizeSafe(avatar.memory.avatarX.q)),
                           .gravityWeight = avatar.constant.IsHuman() ? avatar.output->motion.gravityWeight : 0,
                           .applied = false,
                           .teleport = m_UpdateMode != kAnimatorAnimatesPhysics};
    GetGameObject().SendMessage(kOnAnimatorMoveBuiltin, MessageArgument(&data));
    if (data.applied || !Object::FindLoaded(id) || !IsInitialized())
        return;
    m_Rig->RefreshAccess();
    if (m_Rig->WriteRoot(GetWriteOptions()))
        m_Rig->animated.PrepareHierarchyForChanges();
}

/// Sends messages to the scripts on states. Returns whether any of them has heard one.
bool AnimatorUpdate::SendMessages(const Animator& animator, uint32_t messages, int32_t layer)
{
    bool hasBeenHeard = false;
    if (animator.m_HasStateMachineBehaviours)
        animator.ForEachController([&](AnimatorControllerPlayable& playable)
                                   { hasBeenHeard |= SendStateMessages(playable, messages, layer); });
    return hasBeenHeard;
}

// --- The second pass ---

void AnimatorUpdate::RunSecondPass()
{
    for (Job& job : m_Jobs)
    {
        job.animator->PrepareJobs();
        job.animator->m_Rig->RefreshAccess();
        job.hasOtherSources = job.animator->m_ControllerPlayables.size() < job.animator->m_Outputs.size();
        job.input.needsGoals = job.hasOtherSources || job.animator->m_TargetMatch.IsRunning();
        job.animator->ForEachController(
            [&](const AnimatorControllerPlayable& playable)
            {
                job.layerCount = std::max(job.layerCount, playable.GetLayerCount());
                job.input.needsGoals |= playable.UsesIK();
            });
    }
    EvaluateEach(&EvaluatePose);
    WriteTransforms(nullptr);

    int32_t passCount = 0;
    for (const Job& job : m_Jobs)
        if (const AvatarInstance* human = job.animator->GetHumanInstance())
            passCount = std::max({passCount, job.layerCount, int32_t(human->output->playableIK)});
    for (int32_t layer = 0; layer < passCount; ++layer)
        RunIKPass(layer);

    const DestructionBan ban;
    ForEachValid(&WriteProperties);
    // Otherwise, what scripts move in the next step would seem to be moved by the animation. Frames begin with this
    // anyway.
    if (m_AnimatesPhysics && GetTimeManager().HasFixedStepThisFrame())
        SyncPhysics();
}

void AnimatorUpdate::EvaluatePose(Job& job)
{
    Animator& animator = *job.animator;
    AnimatorRig& rig = *animator.m_Rig;
    AvatarInstance& avatar = rig.avatar;
    rig.ReadRoot();
    AnimationPassInput input = job.input;
    input.deltaTime = avatar.input.deltaTime;
    rig.ProcessAnimation(animator.m_Sources, input);
    if (!avatar.constant.IsHuman())
        return;
    const bool hasSingleLayer = job.layerCount == 1 && !job.hasOtherSources;
    avatar.EvaluateHumanPose(avatar.input.layersAffectMassCenter || hasSingleLayer);
    avatar.EvaluateIK(true);
    avatar.ApplyHumanPose();
}

/// Scripts set goals, for which the pose is then solved.
void AnimatorUpdate::RunIKPass(int32_t layer)
{
    bool isNeeded = false;
    ForEachValid(
        [&](Job& job)
        {
            Animator& animator = *job.animator;
            job.needsIK = false;
            if (!animator.GetHumanInstance())
                return;
            bool needsIK = layer == 0 && animator.m_Rig->avatar.output->playableIK;
            animator.ForEachController([&](const AnimatorControllerPlayable& playable)
                                       { needsIK |= playable.HasIKPass(layer); });
            if (!needsIK)
                return;
            animator.m_Rig->RefreshAccess();
            animator.m_Rig->avatar.CarryTo(animator.m_Rig->GetRoot()); // the carrier is animated, too
            const Flag flag(job, &Animator::m_IsInIKPass);
            animator.GetGameObject().SendMessage(kOnAnimatorIK, MessageArgument(layer));
            if (!job.IsValid())
                return;
            const DestructionBan ban;
            SendMessages(animator, kOnStateIK, layer);
            job.needsIK = isNeeded = true;
        });
    if (!isNeeded)
        return;
    for (Job& job : m_Jobs)
    {
        job.needsIK = job.needsIK && job.IsValid();
        if (job.needsIK)
            job.animator->m_Rig->RefreshAccess();
    }
    ForEachInParallel(
        [](Job& job)
        {
            if (!job.needsIK)
                return;
            job.animator->m_Rig->avatar.EvaluateIK(false);
            job.animator->m_Rig->avatar.ApplyHumanPose();
        });
    WriteTransforms(&Job::needsIK);
}

void AnimatorUpdate::WriteTransforms(bool Job::*condition)
{
    struct Write
    {
        Animator* animator;
        TransformHierarchy* hierarchy;
        TransformWriteOptions options;
        bool hasChanged = false;
    };
    std::vector<Write> writes;
    for (const Job& job : m_Jobs)
        if (!condition || job.*condition)
            writes.push_back(
                {job.animator, job.animator->m_Rig->context.transform.hierarchy, job.animator->GetWriteOptions()});
    WriteHierarchies(writes, 1,
                     [](Write& write) { write.hasChanged = write.animator->m_Rig->WriteTransforms(write.options); });
    for (const Write& write : writes)
        if (write.hasChanged)
            write.animator->m_Rig->animated.PrepareHierarchyForChanges();
}

void AnimatorUpdate::WriteProperties(const Job& job)
{
    Animator& animator = *job.animator;
    if (!animator.GetGameObject().IsActive())
        return;
    {
        const Animator::PropertyWriting writing(animator);
        animator.m_Rig->GetBindings().WriteProperties(animator.m_Rig->avatar.output->values);
    }
    if (!animator.IsInitialized())
        return;

    AvatarMemory& memory = animator.m_Rig->avatar.memory;
    const float deltaTime = animator.m_Rig->avatar.input.deltaTime;
    const AnimatorControllerPlayable* playable = animator.GetOwnControllerPlayable();
    if (playable && animator.m_RecorderMode == kRecorderRecord && animator.m_Speed >= 0)
    {
        animator.m_Recorder.RecordFrame(memory, playable->GetControllerMemory(), deltaTime * animator.m_Speed);
        animator.m_PlaybackTime = 0;
    }
    memory.isFirstEvaluation &= deltaTime == 0;
}

// --- Entry points ---

void UpdateAnimatorsFirstPass(std::span<PlayableOutput* const> outputs)
{
    const PlayableGraphWalk walk; // scripts may change the graphs
    AnimatorUpdate(outputs, true).RunFirstPass();
}

void UpdateAnimatorsSecondPass(std::span<PlayableOutput* const> outputs)
{
    const PlayableGraphWalk walk;
    AnimatorUpdate(outputs, false).RunSecondPass();
}

void Animator::Update(float deltaTime)
{
    const GameObject* gameObject = GetGameObjectPtr();
    if (!gameObject || !gameObject->IsActive())
        return;
    if (!IsInitialized())
        Initialize();
    PlayableGraph* graph = m_Graph.Get();
    if (!graph || !GetOwnControllerPlayable())
        return;
    const int32_t id = GetInstanceID();
    m_IsUpdatedByHand = true;
    GetDirectorManager().EvaluateNow(*graph, deltaTime);
    if (Object::FindLoaded(id))
        m_IsUpdatedByHand = false;
}

void Animator::EvaluateController(float deltaTime)
{
    if (AnimatorControllerPlayable* playable = GetOwnControllerPlayable())
        playable->Advance(deltaTime);
}

/// Shows the present pose at once when the object comes into sight.
void Animator::OnVisibilityChanged(bool isVisible)
{
    const bool hasBecomeVisible = std::exchange(m_IsVisible, isVisible) != isVisible && isVisible;
    if (!IsAddedToManager())
        return;
    ApplyPlayableCulling();
    if (!hasBecomeVisible || GetTimeManager().GetDeltaTime() == 0)
        return;
    if (!IsInitialized())
        Initialize();
    if (!IsInitialized())
        return;
    AvatarMemory& memory = m_Rig->avatar.memory;
    const bool isFirst = std::exchange(memory.isFirstEvaluation, true);
    bool standsStill = false; // no time passes while controllers catch up with what they were told
    if (isFirst || m_CullingMode == kAnimatorCullsCompletely)
        ForEachController(
            [&](AnimatorControllerPlayable& playable)
            {
                playable.Advance(0);
                standsStill = true;
            });
    dynamic_array<PlayableOutput*> outputs(kMemTempAlloc);
    for (AnimationPlayableOutput* output : m_Outputs)
        outputs.push_back(output);
    const std::span<PlayableOutput* const> span(outputs.data(), outputs.size());
    if (isFirst || standsStill)
    {
        const PlayableGraphWalk walk;
        AnimatorUpdate(span, true, !standsStill).RunFirstPass();
    }
    UpdateAnimatorsSecondPass(span);
}
