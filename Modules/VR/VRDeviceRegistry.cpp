/*
 * Keeps the records of displays in one array, which plug-ins fill through a table of functions
 * published under a GUID. Registration lets in only names that the build settings list, so a
 * lookup by name finds nothing else. The engine's own "None" goes through the same table, and so
 * through the same filter.
 */
#include "Modules/VR/VRDeviceRegistry.h"

#include "Modules/VR/Tracking/MockHMD.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Player/Settings/BuildSettings.h"

#include <algorithm>
#include <cstring>

using VRDeviceRegistry = dynamic_array<VRDeviceRecord>;
static LazyStaticObject<VRDeviceRegistry> s_Registry(kMemVR, "VR", "VRDeviceRegistry");

static core::string_ref GetName(const VRDeviceRecord& record)
{
    // A name may fill the whole array without a terminating zero, so the array's size bounds the
    // search for its end.
    return {record.name, strnlen(record.name, sizeof record.name)};
}

const VRDeviceRecord* FindVRDeviceRecord(core::string_ref name)
{
    const auto found = std::ranges::find(*s_Registry, name, &GetName);
    return found != s_Registry->end() ? &*found : nullptr;
}

static void RegisterVRDevice(VRDeviceRecord record)
{
    const core::string_ref name = GetName(record);
    const BuildSettings* const settings = GetBuildSettingsPtr();
    // Without build settings every record is turned away, so they have to be there before devices
    // register.
    if (!settings || !contains(settings->enabledVRDevices, name))
        return;
    // Registering A, B and then A again leaves B, A. The name points into the parameter, not into
    // the array, so it outlives the erased record.
    erase_if(*s_Registry, [&](const VRDeviceRecord& other) { return GetName(other) == name; });
    s_Registry->push_back(record);
}

static void MarkEyeTexturesDirty()
{
    if (VRDeviceInterface* const device = GetVRDeviceInterface())
        device->MarkEyeTexturesDirty();
}

static bool HasCapabilities(uint32_t mask)
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    return device && device->HasCapabilities(mask);
}

static VRDeviceRegistrationInterface s_Interface = {&RegisterVRDevice, &MarkEyeTexturesDirty, &HasCapabilities};
static const PluginInterfaceRegistration s_Registration(kVRDeviceRegistrationGUID, &s_Interface);

void RegisterBuiltinVRDevices()
{
    RegisterMockHMD();
    GetVRDeviceRegistration().RegisterVRDevice({.name = "None", .displayName = "None"});
}

const VRDeviceRegistrationInterface& GetVRDeviceRegistration()
{
    return *static_cast<VRDeviceRegistrationInterface*>(
        GetPluginInterfaceTable().getInterface(&kVRDeviceRegistrationGUID));
}
