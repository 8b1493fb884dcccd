#pragma once

#include "Modules/Physics/PhysX.h"

/// How fast the ground moves in this step. A kinematic body has been told already where to go.
PxVec3 GetVelocityOfGround(const PxRigidActor& ground, const PxVec3& place, float step);

/// Makes PhysX's step for one vehicle, once the rays of its wheels are cast. Cars in trains, lifts and ships go as they
/// do on land.
void UpdateVehicle(PxVehicleWheels& vehicle, PxVehicleWheelQueryResult& results, float step, const PxVec3& gravity,
                   const PxVehicleDrivableSurfaceToTireFrictionPairs& frictionPairs);
