#include "Modules/Animation/AnimationCalls.h"

void RegisterAnimationCalls()
{
    BindAnimationClipCalls();
    BindAvatarCalls();
    BindControllerCalls();
    BindHumanTraitCalls();
    BindLegacyAnimationCalls();
}
