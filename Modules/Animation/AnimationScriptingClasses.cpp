#include "Modules/Animation/AnimationScriptingClasses.h"

void AnimationScriptingClasses::Find()
{
    constexpr const char* kAssembly = "QuarnEngine.AnimationModule.dll";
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
    discreteEvaluationAttribute = FindScriptingClass(kAssembly, kAnimations, "DiscreteEvaluationAttribute");
    notKeyableAttribute = FindScriptingClass(kAssembly, kAnimations, "NotKeyableAttribute");
}
