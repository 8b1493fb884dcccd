#pragma once

#include "ScriptClasses/Animation.h"
#include "ScriptClasses/Playables.h"

/// Animators, and animations in playable graphs:
///
///     AnimationClipPlayable walk = AnimationClipPlayable::Create(graph, clip);
///     AnimationPlayableOutput::Create(graph, "legs", animator).SetSourcePlayable(walk);
namespace QuarnEngine
{

struct AnimatorTransitionInfo
{
    int32_t fullPath;
    int32_t userName;
    int32_t name;
    int32_t hasFixedDuration;
    float duration;
    float normalizedTime;
    int32_t anyState;
    int32_t transitionType;
};

struct AnimatorControllerParameter : System::Object
{
    // The player knows where these fields lie.
    System::String* name = nullptr;
    int32_t type = 0;
    float defaultFloat = 0;
    int32_t defaultInt = 0;
    bool defaultBool = false;
};

struct RuntimeAnimatorController : Object
{
    RuntimeAnimatorController() {}
};

struct Avatar final : Object
{
    Avatar() {}
};

/// Chooses what a layer may move: parts of a human, and transforms, or all of these if none are named.
struct AvatarMask final : Object
{
    AvatarMask() {}
    explicit AvatarMask(std::string_view name)
    {
        CallEngine<"QuarnEngine.AvatarMask::Internal_Create">(this);
        SetName(name);
    }

    /// Parts are numbered: root, body, head, then left and right leg, arm, fingers, then what hands and feet reach for.
    void SetHumanoidBodyPartActive(int32_t part, bool isActive)
    {
        CallEngine<"QuarnEngine.AvatarMask::SetHumanoidBodyPartActive">(this, part, isActive);
    }
    void AddTransformPath(Transform* transform, bool withChildren = true)
    {
        CallEngine<"QuarnEngine.AvatarMask::AddTransformPath">(this, transform, withChildren);
    }
};

/// Says which transform stands for a bone, such as "LeftUpperLeg".
struct HumanBone
{
    String* boneName = nullptr; ///< the name of the transform
    String* humanName = nullptr;
    Vector3 min;
    Vector3 max;
    Vector3 center;
    float axisLength = 0;
    int32_t useDefaultValues = 1; ///< the usual limits for how far the bone bends
};

struct SkeletonBone
{
    String* name = nullptr;
    String* parentName = nullptr;
    Vector3 position;
    Quaternion rotation;
    Vector3 scale = {1, 1, 1};
};

/// Describes how the transforms below a game object make a human. Without a skeleton, they have to stand in the T-pose
/// now.
struct HumanDescription
{
    Array<HumanBone>* human = nullptr;
    Array<SkeletonBone>* skeleton = nullptr;
    float armTwist = 0.5F;
    float foreArmTwist = 0.5F;
    float upperLegTwist = 0.5F;
    float legTwist = 0.5F;
    float armStretch = 0.05F;
    float legStretch = 0.05F;
    float feetSpacing = 0;
    float globalScale = 1;
    String* rootMotionBoneName = nullptr;
    bool hasTranslationDoF = false;
    bool hasExtraRoot = false;
    bool skeletonHasParents = false;
};

struct AvatarBuilder
{
    /// Makes an avatar from a description. If something is missing, the avatar is empty, and the log tells the error.
    static Avatar* BuildHumanAvatar(GameObject* figure, const HumanDescription& description)
    {
        return CallEngine<"QuarnEngine.AvatarBuilder::BuildHumanAvatarInternal_Injected", Avatar*>(figure, description);
    }
};

#define CALL "QuarnEngine.Animator::"
#define ANIMATOR_PROPERTY(type, name, property)                                                                        \
    type Get##name()                                                                                                   \
    {                                                                                                                  \
        return CallEngine<CALL "get_" property, type>(this);                                                           \
    }                                                                                                                  \
    void Set##name(type value)                                                                                         \
    {                                                                                                                  \
        CallEngine<CALL "set_" property>(this, value);                                                                 \
    }

/// Plays the state machines of a controller, or what playable graphs make for it.
struct Animator : Behaviour
{
    static constexpr float kNoTime = -std::numeric_limits<float>::infinity();

    Animator() {}

    ANIMATOR_PROPERTY(RuntimeAnimatorController*, Controller, "runtimeAnimatorController")
    ANIMATOR_PROPERTY(Avatar*, Avatar, "avatar")
    ANIMATOR_PROPERTY(bool, ApplyRootMotion, "applyRootMotion")
    ANIMATOR_PROPERTY(int32_t, CullingMode, "cullingMode")
    ANIMATOR_PROPERTY(int32_t, UpdateMode, "updateMode")
    ANIMATOR_PROPERTY(float, Speed, "speed")
    ANIMATOR_PROPERTY(Vector3, RootPosition, "rootPosition_Injected")
    bool IsInitialized() { return CallEngine<CALL "get_isInitialized", bool>(this); }
    bool IsHuman() { return CallEngine<CALL "get_isHuman", bool>(this); }
    Vector3 GetDeltaPosition() { return CallEngine<CALL "get_deltaPosition_Injected", Vector3>(this); }
    Vector3 GetVelocity() { return CallEngine<CALL "get_velocity_Injected", Vector3>(this); }

    // Parameters, by the names and types of the controller: GetParameters tells them. Nothing happens, and nothing is
    // logged, when one is set that doesn't exist or has another type. To be read, it is 0.
    static int32_t StringToHash(std::string_view name) { return CallEngine<CALL "StringToHash", int32_t>(name); }
    float GetFloat(std::string_view name) { return CallEngine<CALL "GetFloatString", float>(this, name); }
    void SetFloat(std::string_view name, float value) { CallEngine<CALL "SetFloatString">(this, name, value); }
    void SetFloat(std::string_view name, float value, float dampTime, float deltaTime)
    {
        CallEngine<CALL "SetFloatStringDamp">(this, name, value, dampTime, deltaTime);
    }
    int32_t GetInteger(std::string_view name) { return CallEngine<CALL "GetIntegerString", int32_t>(this, name); }
    void SetInteger(std::string_view name, int32_t value) { CallEngine<CALL "SetIntegerString">(this, name, value); }
    bool GetBool(std::string_view name) { return CallEngine<CALL "GetBoolString", bool>(this, name); }
    void SetBool(std::string_view name, bool value) { CallEngine<CALL "SetBoolString">(this, name, value); }
    void SetTrigger(std::string_view name) { CallEngine<CALL "SetTriggerString">(this, name); }
    void ResetTrigger(std::string_view name) { CallEngine<CALL "ResetTriggerString">(this, name); }
    Array<AnimatorControllerParameter*>* GetParameters()
    {
        return CallEngine<CALL "get_parameters", Array<AnimatorControllerParameter*>*>(this);
    }

    // These are for layers and states.
    int32_t GetLayerCount() { return CallEngine<CALL "get_layerCount", int32_t>(this); }
    std::string GetLayerName(int32_t layer) { return CallEngine<CALL "GetLayerName", std::string>(this, layer); }
    float GetLayerWeight(int32_t layer) { return CallEngine<CALL "GetLayerWeight", float>(this, layer); }
    void SetLayerWeight(int32_t layer, float weight) { CallEngine<CALL "SetLayerWeight">(this, layer, weight); }
    AnimatorStateInfo GetCurrentState(int32_t layer = 0)
    {
        AnimatorStateInfo info = {};
        CallEngine<CALL "GetAnimatorStateInfo", bool>(this, layer, 0, &info);
        return info;
    }
    bool IsInTransition(int32_t layer = 0) { return CallEngine<CALL "IsInTransition", bool>(this, layer); }
    Array<AnimatorClipInfo>* GetCurrentClips(int32_t layer = 0)
    {
        return CallEngine<CALL "GetCurrentAnimatorClipInfo", Array<AnimatorClipInfo>*>(this, layer);
    }
    /// Without a time, a state that plays already goes on, so that this may be called in each frame.
    void Play(std::string_view state, int32_t layer = -1, float time = kNoTime)
    {
        CallEngine<CALL "Play">(this, StringToHash(state), layer, time);
    }
    void CrossFade(std::string_view state, float duration, int32_t layer = -1, float offset = kNoTime)
    {
        CallEngine<CALL "CrossFade">(this, StringToHash(state), duration, layer, offset, 0.0F);
    }
    template <class T>
    T* GetBehaviour()
    {
        return static_cast<T*>(CallEngine<CALL "GetBehaviour", System::Object*>(this, Type::Of<T>()));
    }

    void Update(float deltaTime) { CallEngine<CALL "Update">(this, deltaTime); }
    void Rebind(bool writeDefaultValues = true) { CallEngine<CALL "Rebind">(this, writeDefaultValues); }
    /// Moves the object as it would move without the script. Call it in OnAnimatorMove.
    void ApplyBuiltinRootMotion() { CallEngine<CALL "ApplyBuiltinRootMotion">(this); }

    // Call these in OnAnimatorIK. Goals are the left and the right foot, then the hands.
    void SetGoalPosition(int32_t goal, const Vector3& position)
    {
        CallEngine<CALL "SetGoalPosition_Injected">(this, goal, position);
    }
    void SetGoalWeight(int32_t goal, float weight) { CallEngine<CALL "SetGoalWeightPosition">(this, goal, weight); }

    void StartRecording(int32_t frameCount) { CallEngine<CALL "StartRecording">(this, frameCount); }
    void StopRecording() { CallEngine<CALL "StopRecording">(this); }
    void StartPlayback() { CallEngine<CALL "StartPlayback">(this); }
    void StopPlayback() { CallEngine<CALL "StopPlayback">(this); }
    ANIMATOR_PROPERTY(float, PlaybackTime, "playbackTime")
};
#undef ANIMATOR_PROPERTY
#undef CALL

/// Takes the transforms of an animated figure away, which cost time, and brings them back. The game object has the
/// animator.
struct AnimatorUtility
{
    /// Removes the transforms, except for those with these paths below the game object. Null keeps none.
    static void OptimizeTransformHierarchy(GameObject* gameObject, Array<String*>* exposedTransforms)
    {
        CallEngine<"QuarnEngine.AnimatorUtility::OptimizeTransformHierarchy">(gameObject, exposedTransforms);
    }
    static void DeoptimizeTransformHierarchy(GameObject* gameObject)
    {
        CallEngine<"QuarnEngine.AnimatorUtility::DeoptimizeTransformHierarchy">(gameObject);
    }
};

struct AnimatorControllerPlayable : PlayableHandle
{
};

/// Derived classes stand on states of controllers. They have any of these methods, with the playable at the end or
/// without it: OnStateEnter, OnStateExit, OnStateUpdate, OnStateMove, OnStateIK, OnStateMachineEnter and
/// OnStateMachineExit.
///
///     void OnStateEnter(Animator* animator, AnimatorStateInfo state, int32_t layer);
///     void OnStateMachineEnter(Animator* animator, int32_t path, AnimatorControllerPlayable playable);
struct StateMachineBehaviour : ScriptableObject
{
    StateMachineBehaviour() {}
};

/// All animators share one object of a behaviour with this attribute.
struct SharedBetweenAnimatorsAttribute : System::Attribute
{
    using ForClasses = void;
};

struct AnimationClipPlayable : PlayableHandle
{
    static AnimationClipPlayable Create(PlayableGraph graph, AnimationClip* clip)
    {
        AnimationClipPlayable playable;
        CallEngine<"QuarnEngine.Animations.AnimationClipPlayable::CreateHandleInternal_Injected", bool>(graph, clip,
                                                                                                        &playable);
        return playable;
    }
};

struct AnimationMixerPlayable : PlayableHandle
{
    static AnimationMixerPlayable Create(PlayableGraph graph, int32_t inputCount = 0)
    {
        AnimationMixerPlayable playable;
        CallEngine<"QuarnEngine.Animations.AnimationMixerPlayable::CreateHandleInternal_Injected", bool>(graph,
                                                                                                         &playable);
        playable.SetInputCount(inputCount);
        return playable;
    }
};

/// Lays its inputs over each other, in their order and by their weights.
#define CALL "QuarnEngine.Animations.AnimationLayerMixerPlayable::"
struct AnimationLayerMixerPlayable : PlayableHandle
{
    static AnimationLayerMixerPlayable Create(PlayableGraph graph, int32_t inputCount = 0)
    {
        AnimationLayerMixerPlayable playable;
        CallEngine<CALL "CreateHandleInternal_Injected", bool>(graph, &playable);
        playable.SetInputCount(inputCount);
        return playable;
    }
    void SetLayerAdditive(uint32_t layer, bool isAdditive) const
    {
        CallEngine<CALL "SetLayerAdditiveInternal">(*this, layer, isAdditive);
    }
    void SetLayerMask(uint32_t layer, AvatarMask* mask) const
    {
        CallEngine<CALL "SetLayerMaskFromAvatarMaskInternal">(*this, layer, mask);
    }
};
#undef CALL

// Cut scenes say where their people are. The clips' way is moved and turned by offsets, and leads the object at the
// top:
//
//     graph.Connect(clip, 0, offset, 0);
//     graph.Connect(offset, 0, motion, 0);
//     output.SetSourcePlayable(motion);

struct AnimationOffsetPlayable : PlayableHandle
{
    static AnimationOffsetPlayable Create(PlayableGraph graph, const Vector3& position, const Quaternion& rotation)
    {
        AnimationOffsetPlayable playable;
        CallEngine<"QuarnEngine.Animations.AnimationOffsetPlayable::CreateHandleInternal_Injected", bool>(
            graph, position, rotation, &playable);
        playable.SetInputCount(1);
        return playable;
    }
};

#define CALL "QuarnEngine.Animations.AnimationMotionXToDeltaPlayable::"
struct AnimationMotionXToDeltaPlayable : PlayableHandle
{
    /// If it isn't absolute, the object goes on from where it stands.
    static AnimationMotionXToDeltaPlayable Create(PlayableGraph graph, bool isAbsolute = true)
    {
        AnimationMotionXToDeltaPlayable playable;
        CallEngine<CALL "CreateHandleInternal_Injected", bool>(graph, &playable);
        CallEngine<CALL "SetAbsoluteMotionInternal">(playable, isAbsolute);
        playable.SetInputCount(1);
        return playable;
    }
};
#undef CALL

struct AnimationPlayableOutput : PlayableOutputHandle
{
    static AnimationPlayableOutput Create(PlayableGraph graph, std::string_view name, Animator* target)
    {
        AnimationPlayableOutput output;
        CallEngine<"QuarnEngine.Animations.AnimationPlayableGraphExtensions::InternalCreateAnimationOutput", bool>(
            graph, name, &output);
        output.SetTarget(target);
        return output;
    }
    void SetTarget(Animator* target) const
    {
        CallEngine<"QuarnEngine.Animations.AnimationPlayableOutput::InternalSetTarget">(*this, target);
    }
    /// With 1, the output's playables begin with what other outputs of the target have made.
    void SetStreamSource(int32_t source) const
    {
        CallEngine<"QuarnEngine.Experimental.Animations.AnimationPlayableOutputExtensions::"
                   "InternalSetAnimationStreamSource_Injected">(*this, source);
    }
};

} // namespace QuarnEngine
