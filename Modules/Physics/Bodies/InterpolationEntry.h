#pragma once

#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

#include <cmath>

class Rigidbody;

/// A body that is shown between two steps.
struct InterpolationEntry
{
    Rigidbody* body;
    // Where the last step began
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
    /// Where the physics has last brought the transform: NaN along axes along which a script has moved it since. For a
    /// kinematic body, which follows its transform: where that was last found.
    Vector3f shownPosition = {NAN, NAN, NAN};
    bool isRestarted = true; ///< whether the body has jumped since: it isn't shown on its way then
};
