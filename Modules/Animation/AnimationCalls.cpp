#include "Modules/Animation/AnimationCalls.h"

void RegisterAnimationCalls()
{
    BindAnimationClipCalls();
    BindControllerCalls();
    BindLegacyAnimationCalls();
}
