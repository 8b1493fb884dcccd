#include "Modules/Animation/AnimationCalls.h"

void RegisterAnimationCalls()
{
    BindAnimationClipCalls();
    BindLegacyAnimationCalls();
}
