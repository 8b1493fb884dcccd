#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

// Plug-ins that take the place of the old VR devices. The old devices' manager creates, starts and stops them. Main
// thread only.

/// Creates the subsystems whose ID contains the device's name, one of each kind. Returns which of the wanted kinds
/// there are now: see SubsystemDescriptor::GetLegacyVRKind.
uint32_t CreateLegacySubsystems(core::string_ref deviceName, uint32_t kindMask);
/// Starts the subsystems. Returns false when one fails; those behind it are not started then.
bool StartLegacySubsystems();
void StopLegacySubsystems();
void DestroyLegacySubsystems();
