#pragma once

#include "Modules/VR/VRDeviceRecord.h"
#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

/// The displays that plug-ins have registered, in that order. Main thread only.
///
///     if (const VRDeviceRecord* record = FindVRDeviceRecord("MockHMD"))
///
/// A record stays where it is until the next one comes.
const VRDeviceRecord* FindVRDeviceRecord(core::string_ref name);

/// Lets plug-ins register their devices.
struct VRDeviceRegistrationInterface
{
    /// Takes the place of another one of its name. Those that the game was not built for are ignored.
    void (*RegisterVRDevice)(VRDeviceRecord record);
    void (*RequestEyeTextureRecreation)(); ///< when the next frame starts
    /// Whether all these kinds of subsystems run for the present display.
    bool (*AreSubsystemKindsStarted)(uint32_t mask);
};
constexpr InterfaceGUID kVRDeviceRegistrationGUID = {0x3C1FEEFF22F14E65, 0x80CCBA4F19682DF3};
const VRDeviceRegistrationInterface& GetVRDeviceRegistration(); ///< as plug-ins find it

/// Registers the devices that come with the engine: "MockHMD", and "None", which stands for no display.
void RegisterBuiltinVRDevices();
