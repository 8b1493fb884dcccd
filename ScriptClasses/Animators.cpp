#include "ScriptClasses/Animators.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.AnimationModule.dll";

#define ANIMATION_CLASS(name, Parent) Class<name, Parent>("QuarnEngine." #name, kAssembly).ConstructedAtBirth()
static const auto s_Animator = ANIMATION_CLASS(Animator, Behaviour);
static const auto s_Avatar = ANIMATION_CLASS(Avatar, Object);
static const auto s_AvatarMask = ANIMATION_CLASS(AvatarMask, Object);
static const auto s_RuntimeController = ANIMATION_CLASS(RuntimeAnimatorController, Object);
static const auto s_StateMachineBehaviour = ANIMATION_CLASS(StateMachineBehaviour, ScriptableObject);
static const auto s_SharedBetweenAnimators =
    Class<SharedBetweenAnimatorsAttribute, System::Attribute>("QuarnEngine.SharedBetweenAnimatorsAttribute", kAssembly);
static const auto s_TransitionInfo = Class<AnimatorTransitionInfo>("QuarnEngine.AnimatorTransitionInfo", kAssembly);
static const auto s_Parameter =
    Class<AnimatorControllerParameter>("QuarnEngine.AnimatorControllerParameter", kAssembly);
static const auto s_HumanBone = Class<HumanBone>("QuarnEngine.HumanBone", kAssembly);
static const auto s_SkeletonBone = Class<SkeletonBone>("QuarnEngine.SkeletonBone", kAssembly);

#define PLAYABLE_CLASS(name) Class<name>("QuarnEngine.Animations." #name, kAssembly)
static const auto s_ControllerPlayable = PLAYABLE_CLASS(AnimatorControllerPlayable);
static const auto s_ClipPlayable = PLAYABLE_CLASS(AnimationClipPlayable);
static const auto s_MixerPlayable = PLAYABLE_CLASS(AnimationMixerPlayable);
static const auto s_LayerMixerPlayable = PLAYABLE_CLASS(AnimationLayerMixerPlayable);
static const auto s_OffsetPlayable = PLAYABLE_CLASS(AnimationOffsetPlayable);
static const auto s_MotionPlayable = PLAYABLE_CLASS(AnimationMotionXToDeltaPlayable);
static const auto s_Output = PLAYABLE_CLASS(AnimationPlayableOutput);

} // namespace QuarnEngine
