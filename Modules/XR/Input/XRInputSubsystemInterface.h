#pragma once

#include "Modules/XR/XRResult.h"
#include "Runtime/Core/DynamicArray.h"

class XRInputDevice;

/// The base of everybody who brings input devices: a plug-in's subsystem, or the old VR device. XRInputManager drives
/// it. Main thread only.
class XRInputSubsystemInterface
{
public:
    virtual void Update(uint32_t updateType) = 0; ///< an XRInputUpdateType
    virtual bool IsActive() = 0;                  ///< only then is it updated
    virtual void SetSuspended(bool isSuspended) = 0;
    /// Hands a request to a device: see XRInputEvents.h. Devices may know other codes.
    virtual XRResult HandleEvent(uint32_t code, uint32_t localDeviceId, void* buffer, uint32_t size) = 0;
    virtual XRInputDevice* GetDevice(uint64_t deviceId) = 0;
    virtual dynamic_array<uint64_t> GetDeviceIds() = 0; ///< in the order of their connection
    virtual XRInputDevice* FindDevice(uint32_t localDeviceId) = 0;
    virtual const char* GetId() = 0; ///< may be null
    /// Fills in the device's state at another time.
    virtual XRResult QueryDeviceStateAtTime(uint64_t deviceId, int64_t time) = 0;

protected:
    ~XRInputSubsystemInterface() = default;
};
