#pragma once

#include "Modules/Physics/PhysX.h"

/// How far, and where, the first shape must move to leave the other. Returns false when they are apart.
bool ComputePenetration(const PxGeometry& geometry0, const PxTransform& pose0, const PxGeometry& geometry1,
                        const PxTransform& pose1, PxVec3& direction, float& distance);
