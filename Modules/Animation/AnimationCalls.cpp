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
    BindHumanPoseHandlerCalls();
    BindHumanStreamCalls();
    BindHumanTraitCalls();
    BindLegacyAnimationCalls();
    BindStreamCalls();
}
