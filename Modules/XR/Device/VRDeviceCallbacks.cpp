/*
 * Replaces single operations of the VR device through a table of function pointers. The first
 * SetCallback fills the table with defaults, saves the device and installs a proxy in its place,
 * which looks up each call in the table. A default hands the call on to the saved device, or to
 * NoVRDevice without one. Once a reset leaves only defaults, the saved device goes back in. Proxy
 * and defaults are both generated from VR_DEVICE_OPERATIONS, so they share its indices.
 */
#include "Modules/XR/Device/VRDeviceCallbacks.h"

#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <algorithm>

// Constant initialization makes the table usable from other static constructors, whatever their
// order.
static constinit VRDeviceCallbacks s_Callbacks;

VRDeviceCallbacks& VRDeviceCallbacks::Get()
{
    return s_Callbacks;
}

/// Asks the table.
class VRDeviceCallbackProxy final : public VRDeviceInterface
{
public:
// The table holds pointers of one general type, so each must be cast back to the type of its own
// operation before the call.
#define FORWARD(index, Result, Name, parameters, arguments)                                                            \
    Result Name parameters override                                                                                    \
    {                                                                                                                  \
        const VRDeviceCallback& callback = s_Callbacks.m_Callbacks[index];                                             \
        return reinterpret_cast<VRDeviceOperation::Name::Callback*>(callback.function)(                                \
            callback.userData VR_DEVICE_FOLLOWED_BY arguments);                                                        \
    }
    VR_DEVICE_OPERATIONS(FORWARD)
#undef FORWARD
};

// --- What isn't taken over ---

namespace
{
struct NoVRDevice final : VRDeviceInterface
{
};

VRDeviceInterface& GetSavedDeviceOrNone()
{
    static NoVRDevice s_None;
    // Asked at each call, so that a device set while the proxy is installed counts at once.
    VRDeviceInterface* const device = s_Callbacks.GetSavedDevice();
    return device ? *device : s_None;
}

namespace Defaults
{
#define HAND_ON(index, Result, Name, parameters, arguments)                                                            \
    Result Name(void* VR_DEVICE_FOLLOWED_BY parameters)                                                                \
    {                                                                                                                  \
        return GetSavedDeviceOrNone().Name arguments;                                                                  \
    }
VR_DEVICE_OPERATIONS(HAND_ON)
#undef HAND_ON

#define GET_NUMBER(index, Result, Name, parameters, arguments) index,
constexpr uint32_t kNumbers[] = {VR_DEVICE_OPERATIONS(GET_NUMBER)};
#undef GET_NUMBER
// The defaults are stored in the order of the list but found by index, so the indices must be 0,
// 1, 2 and so on. With less_equal, is_sorted refuses equal neighbours too: 0, 1, 1, 3 fails.
static_assert(std::size(kNumbers) == VRDeviceCallbacks::kOperationCount && kNumbers[0] == 0 &&
              kNumbers[VRDeviceCallbacks::kOperationCount - 1] == VRDeviceCallbacks::kOperationCount - 1 &&
              std::ranges::is_sorted(kNumbers, std::ranges::less_equal()));

#define GET_CALLBACK(index, Result, Name, parameters, arguments) {reinterpret_cast<void (*)()>(&Name), nullptr},
// Can't be constexpr, as reinterpret_cast isn't allowed in constant expressions.
const VRDeviceCallback kCallbacks[] = {VR_DEVICE_OPERATIONS(GET_CALLBACK)};
#undef GET_CALLBACK
} // namespace Defaults
} // namespace

// --- The table ---

static void WaitForRenderThread()
{
    if (GfxDevice* const device = GetUncheckedGfxDevice())
        device->WaitOnCPUFence(device->InsertCPUFence());
}

void VRDeviceCallbacks::SetCallback(uint32_t index, const VRDeviceCallback& callback)
{
    if (m_IsInstalled && m_Callbacks[index] == callback)
        return;
    WaitForRenderThread();
    if (!m_IsInstalled)
    {
        static VRDeviceCallbackProxy s_Proxy;
        std::ranges::copy(Defaults::kCallbacks, m_Callbacks);
        m_SavedDevice = GetVRDeviceInterface();
        m_IsInstalled = true;
        // Comes after the table and the saved device are set, since calls can arrive through the
        // proxy from here on.
        SetVRDeviceInterface(&s_Proxy);
    }
    m_Callbacks[index] = callback;
}

void VRDeviceCallbacks::ResetCallback(uint32_t index)
{
    if (!m_IsInstalled || m_Callbacks[index] == Defaults::kCallbacks[index])
        return;
    WaitForRenderThread();
    m_Callbacks[index] = Defaults::kCallbacks[index];
    // While another operation is taken over, the proxy has to stay.
    if (!std::ranges::equal(m_Callbacks, Defaults::kCallbacks))
        return;
    // Puts back what SetUnderlyingVRDevice stored last, which may be another device than at the
    // start, or null.
    SetVRDeviceInterface(m_SavedDevice);
    m_SavedDevice = nullptr;
    m_IsInstalled = false;
}

VRDeviceInterface* GetUnderlyingVRDevice()
{
    const VRDeviceCallbacks& callbacks = VRDeviceCallbacks::Get();
    return callbacks.IsInstalled() ? callbacks.GetSavedDevice() : GetVRDeviceInterface();
}

void SetUnderlyingVRDevice(VRDeviceInterface* device)
{
    WaitForRenderThread();
    // Only the target of the defaults changes here, so callbacks stay in force when the device is
    // replaced.
    if (s_Callbacks.IsInstalled())
        s_Callbacks.m_SavedDevice = device;
    else
        SetVRDeviceInterface(device);
}
