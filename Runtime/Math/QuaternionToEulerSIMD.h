#pragma once

#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Quaternionf.h"

/// The Euler angles of a quaternion of length 1, in radians: quick, and good to a millionth. For transforms, animation
/// and whatever converts often. `order` is a RotationOrder; an unknown one gives zero.
///
/// When the middle angle is a quarter turn, the last one is 0 and the first one tells the rest.
Float4 QuaternionToEulerSIMD(const Quaternionf& q, uint32_t order);
