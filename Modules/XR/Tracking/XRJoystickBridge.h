#pragma once

#include "Modules/XR/Input/XRInputDeviceListener.h"

#include <array>

/// Lets games that read the input manager's joysticks play with XR controllers: each is a joystick of its own name.
/// VirtualJoysticks.h has their numbers. Main thread only.
class XRJoystickBridge : public XRInputDeviceListener
{
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    /// The place to which a feature's value goes.
    struct XRJoystickMapping
    {
        uint32_t feature;
        uint32_t featureType;    ///< kXRInputBinary, kXRInputAxis1D or kXRInputAxis2D
        uint32_t index;          ///< of the button or the axis
        uint32_t second = kNone; ///< the axis for an Axis2D's y
        bool invertSecond = false;
        float scale = 0; ///< its share of the axis that both triggers have together
    };

    static XRJoystickBridge& Get();

    XRJoystickBridge();

    void Reset() override;
    void OnDeviceConnected(const XRInputDevice& device) override;
    void OnDeviceDisconnected(const XRInputDevice& device) override;
    void OnUpdate(uint32_t updateType) override;

private:
    static constexpr uint32_t kButtonCount = 20;
    static constexpr uint8_t kUnreported = 0xFF;

    struct XRJoystickDevice
    {
        const XRInputDevice* device;
        dynamic_array<XRJoystickMapping> mappings{kMemVR};
    };

    dynamic_array<XRJoystickDevice> m_Devices{kMemVR};
    std::array<uint8_t, kButtonCount> m_ButtonStates; // of all controllers together; kUnreported when none has it
};
