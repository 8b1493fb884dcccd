#pragma once

#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Math/Quaternionf.h"

/// Where an animation takes its figure in this frame. Goes with kOnAnimatorMoveBuiltin to the components that move game
/// objects; the first one that knows how takes it over.
struct RootMotionData
{
    static const NativeTypeRecord& GetClassType() { return GetValueType(kRootMotionDataType); }

    Vector3f deltaPosition;     ///< in the world
    Quaternionf targetRotation; ///< in the world
    float gravityWeight;        ///< 1: gravity alone moves it up and down; 0: the animation does
    bool applied;               ///< set by the one who takes it over
    bool teleport;              ///< nothing on the way is pushed
};
