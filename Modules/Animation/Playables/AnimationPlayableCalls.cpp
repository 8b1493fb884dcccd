#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Avatar/AvatarMask.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Playables/AnimationClipPlayable.h"
#include "Modules/Animation/Playables/MotionPlayables.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Director/PlayableArguments.h"

#define ANIMATIONS "QuarnEngine.Animations."
#define CLIP ANIMATIONS "AnimationClipPlayable::"
#define LAYERS ANIMATIONS "AnimationLayerMixerPlayable::"
#define OFFSET ANIMATIONS "AnimationOffsetPlayable::"
#define POSE ANIMATIONS "AnimationPosePlayable::"
#define GRAPH ANIMATIONS "AnimationPlayableGraphExtensions::"
#define OUTPUT "QuarnEngine.Experimental.Animations.AnimationPlayableOutputExtensions::"

template <class T>
static bool Create(PlayableGraph& graph, PlayableHandle* handle)
{
    *handle = graph.CreatePlayable<T>().GetHandle();
    return true;
}

static bool CreateClipPlayable(PlayableGraph& graph, AnimationClip* clip, PlayableHandle* handle,
                               ScriptingExceptionPtr* exception)
{
    if (clip && clip->IsLegacy())
    {
        *exception = CreateArgumentException("Legacy clips cannot be used in Playables.");
        return false;
    }
    auto& playable = graph.CreatePlayable<AnimationClipPlayable>();
    playable.SetClipAndWatch(clip);
    *handle = playable.GetHandle();
    return true;
}

// Settings that are fields.

template <auto kField>
static auto GetPlayback(AnimationClipPlayable& playable)
{
    return playable.playback.*kField;
}
template <auto kField, class T>
static void SetPlayback(AnimationClipPlayable& playable, T value)
{
    playable.playback.*kField = value;
}
template <class T, auto kField>
static auto GetField(T& object)
{
    return object.*kField;
}
template <class T, auto kField, class Value>
static void SetField(T& object, Value value)
{
    object.*kField = value;
}

static void BindPlayables()
{
    BindInternalCall<&CreateClipPlayable>(CLIP "CreateHandleInternal_Injected");
    BindInternalCall<&AnimationClipPlayable::GetClip>(CLIP "GetAnimationClipInternal");
#define CLIP_SETTING(name, field, type)                                                                                \
    BindInternalCall<&GetPlayback<&ClipPlayback::field>>(CLIP "Get" name "Internal");                                  \
    BindInternalCall<&SetPlayback<&ClipPlayback::field, type>>(CLIP "Set" name "Internal");
    CLIP_SETTING("ApplyFootIK", footIK, bool)
    CLIP_SETTING("ApplyPlayableIK", playableIK, bool)
    CLIP_SETTING("RemoveStartOffset", removeStartOffset, bool)
    CLIP_SETTING("OverrideLoopTime", overrideLoopTime, bool)
    CLIP_SETTING("LoopTime", loopTime, bool)
    CLIP_SETTING("SampleRate", frameRate, float)
#undef CLIP_SETTING

    BindInternalCall<&Create<AnimationMixerPlayable>>(ANIMATIONS
                                                      "AnimationMixerPlayable::CreateHandleInternal_Injected");
    BindInternalCall<&Create<AnimationLayerMixerPlayable>>(LAYERS "CreateHandleInternal_Injected");
    BindInternalCall<&AnimationLayerMixerPlayable::IsLayerAdditive>(LAYERS "IsLayerAdditiveInternal");
    BindInternalCall<&AnimationLayerMixerPlayable::SetLayerAdditive>(LAYERS "SetLayerAdditiveInternal");
    BindInternalCall(LAYERS "SetLayerMaskFromAvatarMaskInternal",
                     [](AnimationLayerMixerPlayable& self, uint32_t layer, Required<AvatarMask, "mask"> mask)
                     { self.SetLayerMask(layer, *mask); });
    BindInternalCall<&AnimationLayerMixerPlayable::SetSingleLayerOptimization>(LAYERS
                                                                               "SetSingleLayerOptimizationInternal");

    using XToDelta = AnimationMotionXToDeltaPlayable;
    BindInternalCall<&Create<XToDelta>>(ANIMATIONS "AnimationMotionXToDeltaPlayable::CreateHandleInternal_Injected");
    BindInternalCall<&GetField<XToDelta, &XToDelta::isAbsolute>>(
        ANIMATIONS "AnimationMotionXToDeltaPlayable::IsAbsoluteMotionInternal");
    BindInternalCall<&SetField<XToDelta, &XToDelta::isAbsolute, bool>>(
        ANIMATIONS "AnimationMotionXToDeltaPlayable::SetAbsoluteMotionInternal");
    BindInternalCall<&Create<AnimationRemoveScalePlayable>>(
        ANIMATIONS "AnimationRemoveScalePlayable::CreateHandleInternal_Injected");

    BindInternalCall(
        OFFSET "CreateHandleInternal_Injected",
        [](PlayableGraph& graph, const Vector3f& position, const Quaternionf& rotation, PlayableHandle* handle)
        {
            auto& playable = graph.CreatePlayable<AnimationOffsetPlayable>();
            playable.position = position;
            playable.rotation = rotation;
            *handle = playable.GetHandle();
            return true;
        });
    BindInternalCall(OFFSET "GetPositionInternal_Injected",
                     [](AnimationOffsetPlayable& self) { return self.position; });
    BindInternalCall(OFFSET "SetPositionInternal_Injected",
                     [](AnimationOffsetPlayable& self, const Vector3f& position) { self.position = position; });
    BindInternalCall(OFFSET "GetRotationInternal_Injected",
                     [](AnimationOffsetPlayable& self) { return NormalizeSafe(self.rotation); });
    BindInternalCall(OFFSET "SetRotationInternal_Injected",
                     [](AnimationOffsetPlayable& self, const Quaternionf& rotation) { self.rotation = rotation; });

    using Pose = AnimationPosePlayable;
    BindInternalCall<&Create<Pose>>(POSE "CreateHandleInternal_Injected");
    BindInternalCall<&GetField<Pose, &Pose::mustReadPreviousPose>>(POSE "GetMustReadPreviousPoseInternal");
    BindInternalCall<&SetField<Pose, &Pose::mustReadPreviousPose, bool>>(POSE "SetMustReadPreviousPoseInternal");
    BindInternalCall<&GetField<Pose, &Pose::readDefaultPose>>(POSE "GetReadDefaultPoseInternal");
    BindInternalCall<&SetField<Pose, &Pose::readDefaultPose, bool>>(POSE "SetReadDefaultPoseInternal");
    BindInternalCall<&GetField<Pose, &Pose::applyFootIK>>(POSE "GetApplyFootIKInternal");
    BindInternalCall<&SetField<Pose, &Pose::applyFootIK, bool>>(POSE "SetApplyFootIKInternal");

    BindInternalCall(ANIMATIONS "AnimationPlayableExtensions::SetAnimatedPropertiesInternal",
                     [](Playable& playable, AnimationClip* clip) { playable.SetAnimatedProperties(clip); });
}

// --- Outputs ---

template <class Function>
static void ForEachAnimationOutput(const PlayableGraph& graph, Function function)
{
    graph.ForEachOutput(
        [&](PlayableOutput& output)
        {
            if (output.GetKind() == kPlayableAnimation)
                function(output);
        });
}

static int32_t CountOutputs(PlayableGraph& graph)
{
    int32_t count = 0;
    ForEachAnimationOutput(graph, [&](PlayableOutput&) { ++count; });
    return count;
}

static bool FindOutput(PlayableGraph& graph, int32_t index, PlayableOutputHandle* handle)
{
    bool isFound = false;
    ForEachAnimationOutput(graph,
                           [&](PlayableOutput& output)
                           {
                               if (index-- != 0)
                                   return;
                               *handle = output.GetHandle();
                               isFound = true;
                           });
    return isFound;
}

/// The graph follows the animator's time from then on.
static void SyncUpdateAndTimeMode(PlayableGraph& graph, Required<Animator, "animator"> animator)
{
    const int32_t mode = animator->GetUpdateMode();
    graph.SetTimeUpdateMode(mode == kAnimatorIgnoresTimeScale ? kUnscaledGameTime : kGameTime);
    graph.SetUpdatePhase(mode == kAnimatorAnimatesPhysics ? kDirectorFixedUpdate : kDirectorAnimationBegin);
}

static void BindOutputs()
{
    using Output = AnimationPlayableOutput;
    BindInternalCall(GRAPH "InternalCreateAnimationOutput",
                     [](PlayableGraph& graph, ScriptingStringPtr name, PlayableOutputHandle* handle)
                     {
                         *handle = graph.CreateOutput<Output>().GetHandle();
                         return true;
                     });
    BindInternalCall<&SyncUpdateAndTimeMode>(GRAPH "InternalSyncUpdateAndTimeMode");
    BindInternalCall(GRAPH "InternalDestroyOutput",
                     [](PlayableGraph& graph, PlayableOutput& output) { output.GetGraph().DestroyOutput(output); });
    BindInternalCall<&CountOutputs>(GRAPH "InternalAnimationOutputCount");
    BindInternalCall<&FindOutput>(GRAPH "InternalGetAnimationOutput");

    BindInternalCall<&Output::GetTarget>(ANIMATIONS "AnimationPlayableOutput::InternalGetTarget");
    BindInternalCall<&Output::SetTarget>(ANIMATIONS "AnimationPlayableOutput::InternalSetTarget");
    BindInternalCall<&GetField<Output, &Output::streamSource>>(OUTPUT "InternalGetAnimationStreamSource_Injected");
    BindInternalCall<&SetField<Output, &Output::streamSource, int32_t>>(OUTPUT
                                                                        "InternalSetAnimationStreamSource_Injected");
    BindInternalCall<&GetField<Output, &Output::sortingOrder>>(OUTPUT "InternalGetSortingOrder_Injected");
    BindInternalCall<&SetField<Output, &Output::sortingOrder, int32_t>>(OUTPUT "InternalSetSortingOrder_Injected");
}

void BindAnimationPlayableCalls()
{
    BindPlayables();
    BindOutputs();
}
