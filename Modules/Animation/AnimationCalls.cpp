#include "Modules/Animation/AnimationCalls.h"

void RegisterAnimationCalls()
{
    BindAnimationClipCalls();
    BindAvatarCalls();
    BindConstraintCalls();
    BindControllerCalls();
    BindHumanTraitCalls();
    BindLegacyAnimationCalls();
}
