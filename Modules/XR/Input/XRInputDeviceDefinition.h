#pragma once

#include "Modules/XR/XRResult.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// The types of features. XRInputDevice.h has the composite ones. Part of the interface for plug-ins.
enum QuarnXRInputFeatureType : uint32_t
{
    kXRInputCustom, ///< bytes that the plug-in and the game's scripts understand
    kXRInputBinary,
    kXRInputDiscreteStates,
    kXRInputAxis1D,
    kXRInputAxis2D,
    kXRInputAxis3D,
    kXRInputRotation,
    kXRInputHand,
    kXRInputBone,
    kXRInputEyes,
    kXRInputInvalidType = 0xFFFFFFFF
};
/// The size of a type, or 0 for types that have no size of their own.
uint32_t GetFeatureTypeSize(uint32_t type);

/// The bits of a device's characteristics that the engine reads. Plug-ins may set others.
enum XRInputCharacteristics : uint32_t
{
    kXRHeadMounted = 0x001,
    kXRCamera = 0x002,
    kXRHeldInHand = 0x004,
    kXRHandTracking = 0x008,
    kXRTrackedDevice = 0x020,
    kXRController = 0x040,
    kXRTrackingReference = 0x080,
    kXRLeft = 0x100,
    kXRRight = 0x200
};

/// Makes the ID of a device from its subsystem's slot in XRInputManager, and the ID that the plug-in gave it.
constexpr uint64_t MakeDeviceId(uint32_t slot, uint32_t localId)
{
    return uint64_t(slot) << 32 | localId;
}
constexpr uint32_t SlotOf(uint64_t deviceId)
{
    return uint32_t(deviceId >> 32);
}
constexpr uint32_t LocalIdOf(uint64_t deviceId)
{
    return uint32_t(deviceId);
}

/// The purpose of a feature for games, such as "DevicePosition". They find features by it: names of one ID are the
/// same.
struct XRInputUsageHint
{
    using bitwise_movable = XRInputUsageHint;

    core::string name{kMemVR};
    uint32_t id = 0;
};
XRInputUsageHint MakeUsageHint(const char* name);

constexpr uint32_t kInvalidXRFeature = 0xFFFFFFFF;

/// A value of a device: a button, an axis, a pose.
struct XRInputFeature
{
    using bitwise_movable = XRInputFeature;

    core::string name{kMemVR};
    uint32_t featureType = kXRInputInvalidType;
    dynamic_array<XRInputUsageHint> usageHints{kMemVR};
    uint32_t customSize = 0xFFFFFFFF; ///< in bytes; only custom features have one
};

/// Tells what an input device is and which features it has. The plug-in that brings the device fills it in, once:
///
///     definition.SetName("Left controller");
///     definition.SetCharacteristics(kXRHeldInHand | kXRTrackedDevice | kXRController | kXRLeft);
///     definition.AddFeatureWithUsageHint("Trigger", kXRInputAxis1D, "Trigger");
///
/// Texts have less than 128 characters. What fails changes nothing, and warns.
class XRInputDeviceDefinition final
{
public:
    // Old VR devices call these by their place in the virtual table: the order stays, and there is no virtual
    // destructor before or between them.
    virtual XRResult SetName(const char* name);
    virtual XRResult SetCharacteristics(uint32_t flags);
    virtual XRResult SetManufacturer(const char* name);
    virtual XRResult SetSerialNumber(const char* number);
    virtual XRResult SetCanQueryForDeviceStateAtTime(bool canQuery);
    // These return the new feature's index, or kInvalidXRFeature.
    virtual uint32_t AddFeature(const char* name, uint32_t featureType);
    virtual uint32_t AddCustomFeature(const char* name, uint32_t size); ///< 128 bytes at most
    virtual uint32_t AddFeatureWithUsageHint(const char* name, uint32_t featureType, const char* usage);
    virtual XRResult AddUsageHint(uint32_t featureIndex, const char* usage);

    core::string deviceName{kMemVR};
    core::string manufacturer{kMemVR};
    core::string serialNumber{kMemVR};
    uint32_t characteristics = 0;
    bool canQueryForDeviceStateAtTime = false;
    uint64_t deviceId = 0; ///< the engine's
    dynamic_array<XRInputFeature> inputFeatures{kMemVR};
};
