/*
 * Binds the script calls of the whole module by calling each part's function once; a new part
 * needs its line here.
 */
#include "Modules/Animation/AnimationCalls.h"

void RegisterAnimationCalls()
{
    BindAnimationClipCalls();
    BindAnimationPlayableCalls();
    BindAnimatorCalls();
    BindAvatarCalls();
    BindConstraintCalls();
    BindControllerCalls();
    BindControllerPlayableCalls();
    BindHierarchyOptimizationCalls();
    BindHumanPoseHandlerCalls();
    BindHumanStreamCalls();
    BindHumanTraitCalls();
    BindLegacyAnimationCalls();
    BindStreamCalls();
}
