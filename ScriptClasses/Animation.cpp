/*
 * Ties the C++ types of the header to the full names and the module under which scripts know them,
 * by way of constants that are set up when the program loads.
 */
#include "ScriptClasses/Animation.h"

namespace QuarnEngine
{

namespace
{
constexpr const char* kAssembly = "QuarnEngine.AnimationModule.dll";

// Makes the full name from the C++ one: Motion becomes "QuarnEngine.Motion". The parent must be
// the base that the struct has in the header.
#define ANIMATION_CLASS(name, Parent) Class<name, Parent>("QuarnEngine." #name, kAssembly).ConstructedAtBirth()
const auto s_Motion = ANIMATION_CLASS(Motion, Object);
const auto s_Animation = ANIMATION_CLASS(Animation, Behaviour);
const auto s_AnimationClip = ANIMATION_CLASS(AnimationClip, Motion);

// No parent is named for these: they are plain System::Objects or bare structures.
const auto s_AnimationState = Class<AnimationState>("QuarnEngine.AnimationState", kAssembly);
const auto s_AnimationEvent = Class<AnimationEvent>("QuarnEngine.AnimationEvent", kAssembly);
const auto s_AnimatorStateInfo = Class<AnimatorStateInfo>("QuarnEngine.AnimatorStateInfo", kAssembly);
const auto s_AnimatorClipInfo = Class<AnimatorClipInfo>("QuarnEngine.AnimatorClipInfo", kAssembly);
const auto s_NotKeyable =
    Class<NotKeyableAttribute, System::Attribute>("QuarnEngine.Animations.NotKeyableAttribute", kAssembly);
const auto s_DiscreteEvaluation = Class<DiscreteEvaluationAttribute, System::Attribute>(
    "QuarnEngine.Animations.DiscreteEvaluationAttribute", kAssembly);
} // namespace

} // namespace QuarnEngine
