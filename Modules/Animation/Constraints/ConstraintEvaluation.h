#pragma once

#include "Modules/Animation/Constraints/ConstraintJob.h"

#include <span>

/// Finds where the constraint wants its transform to be, in local space. Returns a ConstraintResultMask: what else is
/// in the result means nothing. Reads transforms, and may run in jobs.
uint32_t EvaluateConstraint(const ConstraintComponentData& constraint, std::span<const ConstraintSourceData> sources,
                            xform& result);

/// Converts Euler angles in degrees, as constraints store them.
Float4 GetConstraintRotation(const Vector3f& angles);
