#pragma once

#include "Runtime/Math/Quaternionf.h"

class Rigidbody;

/// Where a body was before the last step, so that it can be shown on its way.
struct InterpolationEntry
{
    Rigidbody* body;
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
    /// It jumped: it is not moved before the next step has begun.
    bool isRestarted = true;
};
