#pragma once

#include "Modules/Physics/PhysX.h"

#include <span>

/// A step of PhysX's for all vehicles of a scene, once the rays of their wheels are cast. Cars in trains, lifts and
/// ships go as they do on land, and trailers and aeroplanes roll.
void UpdateVehicles(std::span<PxVehicleWheels* const> vehicles, std::span<PxVehicleWheelQueryResult> results,
                    float step, const PxVec3& gravity,
                    const PxVehicleDrivableSurfaceToTireFrictionPairs& frictionPairs);
