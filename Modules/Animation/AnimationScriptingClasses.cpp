/*
 * Looks up each script class that animation needs by assembly, namespace and name, and keeps the
 * result in the member of the same name. The names are plain strings, so the compiler does not
 * notice when a class is renamed or moved in scripts.
 */
#include "Modules/Animation/AnimationScriptingClasses.h"

void AnimationScriptingClasses::Find()
{
    constexpr const char* kAssembly = "QuarnEngine.AnimationModule.dll";
    // The classes are split over two namespaces, and the names do not tell which:
    // AnimatorControllerParameter is in the first, AnimatorControllerPlayable in the second. A
    // lookup has to use the right one.
    constexpr const char* kNamespace = "QuarnEngine";
    constexpr const char* kAnimations = "QuarnEngine.Animations";
    animationEvent = FindScriptingClass(kAssembly, kNamespace, "AnimationEvent");
    animationState = FindScriptingClass(kAssembly, kNamespace, "AnimationState");
    animator = FindScriptingClass(kAssembly, kNamespace, "Animator");
    animatorClipInfo = FindScriptingClass(kAssembly, kNamespace, "AnimatorClipInfo");
    animatorControllerParameter = FindScriptingClass(kAssembly, kNamespace, "AnimatorControllerParameter");
    animatorControllerPlayable = FindScriptingClass(kAssembly, kAnimations, "AnimatorControllerPlayable");
    animatorStateInfo = FindScriptingClass(kAssembly, kNamespace, "AnimatorStateInfo");
    stateMachineBehaviour = FindScriptingClass(kAssembly, kNamespace, "StateMachineBehaviour");
    sharedBetweenAnimatorsAttribute = FindScriptingClass(kAssembly, kNamespace, "SharedBetweenAnimatorsAttribute");
    // The two attributes here are in the second namespace, while SharedBetweenAnimatorsAttribute
    // just above is in the first.
    discreteEvaluationAttribute = FindScriptingClass(kAssembly, kAnimations, "DiscreteEvaluationAttribute");
    notKeyableAttribute = FindScriptingClass(kAssembly, kAnimations, "NotKeyableAttribute");
    // From here on come the playables and their output, all of the second namespace.
    animationClipPlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationClipPlayable");
    animationLayerMixerPlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationLayerMixerPlayable");
    animationMixerPlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationMixerPlayable");
    animationMotionXToDeltaPlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationMotionXToDeltaPlayable");
    animationOffsetPlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationOffsetPlayable");
    animationPlayableOutput = FindScriptingClass(kAssembly, kAnimations, "AnimationPlayableOutput");
    animationPosePlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationPosePlayable");
    animationRemoveScalePlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationRemoveScalePlayable");
    animationScriptPlayable = FindScriptingClass(kAssembly, kAnimations, "AnimationScriptPlayable");
}
