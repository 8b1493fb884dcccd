#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// Loads head-mounted displays by their names, for scripts. Main thread only.
///
/// The VR module has one. XR displays of plug-ins have another, which scripts get in its place.
class XRDeviceLoaderInterface
{
public:
    /// Loads the first of these devices that is available.
    virtual void LoadDeviceByName(const dynamic_array<core::string>& names) = 0;
    virtual dynamic_array<core::string> GetSupportedDevices() = 0;
    virtual void SetEnabled(bool isEnabled) = 0;

protected:
    ~XRDeviceLoaderInterface() = default;
};

inline XRDeviceLoaderInterface* s_VRDeviceLoader = nullptr;
inline XRDeviceLoaderInterface* s_XRDisplayLoader = nullptr;

// Null when the loader goes.
inline void SetVRDeviceLoader(XRDeviceLoaderInterface* loader)
{
    s_VRDeviceLoader = loader;
}
inline void SetXRDisplayLoader(XRDeviceLoaderInterface* loader)
{
    s_XRDisplayLoader = loader;
}

inline XRDeviceLoaderInterface* GetXRDeviceLoaderInterface()
{
    return s_XRDisplayLoader ? s_XRDisplayLoader : s_VRDeviceLoader;
}
