#pragma once

#include "Modules/Physics/PhysX.h"
#include "Runtime/Core/DynamicArray.h"

#include <span>

/// Which vehicles somebody else sets in motion, forwards or backwards: trailers, wrecks, aeroplanes. They have neither
/// torque nor brake, and must roll, where PhysX would nail them to the ground.
///
/// Speeds are those over the ground. All is by the index of the vehicle.
dynamic_array<uint8_t> FindPulledVehicles(std::span<PxVehicleWheels* const> vehicles, std::span<const float> speeds,
                                          float step, const PxVec3& gravity);
