/*
 * Feeds the values of XR controllers into the input manager's joysticks. When a controller
 * connects, its features are matched once, by usage and type, against numbered usages and a table
 * for the two hands, and the resulting mappings are kept. Each frame update walks these mappings,
 * writes axes and buttons to the joystick that the device's name stands for, and gathers two
 * things across all controllers: one axis shared by both triggers, and the state of each button on
 * any joystick. Disconnecting sets what was mapped back to rest, so that nothing stays pressed.
 */
#include "Modules/XR/Tracking/XRJoystickBridge.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/KeyCodes.h"
#include "Runtime/Input/VirtualJoysticks.h"

#include <algorithm>
#include <cmath>

// The hand table leaves this axis free: the primary sticks take 0 and 1 on the left, 3 and 4 on
// the right.
static constexpr uint32_t kTriggersAxis = 2;
static constexpr uint32_t kNone = XRJoystickBridge::kNone;

/// A feature that both controllers of a pair have, and where its value goes for the left and the right one.
struct XRJoystickHandEntry
{
    // In the arrays below, element 0 is for the left hand and element 1 for the right.
    const char* usage;
    uint32_t featureType;
    uint32_t indices[2];
    uint32_t seconds[2] = {kNone, kNone};
    bool invertSecond = false;
    // The trigger's share in the common axis. With -1 and 1, a left trigger at 0.75 and a right
    // one at 0.25 give -0.75 + 0.25 = -0.5. Zero keeps a feature out of the sum.
    float scales[2] = {0, 0};
};
// Button and axis numbers are separate ranges, so 8 is both the left trigger's axis and the left
// stick's click. The highest button here is 19, which must stay below kButtonCount because
// OnUpdate indexes its states with it. Different usages may share a button, as Primary2DAxisClick
// and 2DAxisClick do.
static constexpr XRJoystickHandEntry kHandEntries[] = {
    {"Primary2DAxis", kXRInputAxis2D, {0, 3}, {1, 4}, true},
    {"DPad", kXRInputAxis2D, {5, 5}, {6, 6}},
    {"Trigger", kXRInputAxis1D, {8, 9}, {kNone, kNone}, false, {-1, 1}},
    {"Grip", kXRInputAxis1D, {10, 11}},
    {"IndexTouch", kXRInputAxis1D, {12, 13}},
    {"ThumbTouch", kXRInputAxis1D, {14, 15}},
    {"Secondary2DAxis", kXRInputAxis2D, {16, 18}, {17, 19}, true},
    {"IndexFinger", kXRInputAxis1D, {20, 21}},
    {"MiddleFinger", kXRInputAxis1D, {22, 23}},
    {"RingFinger", kXRInputAxis1D, {24, 25}},
    {"PinkyFinger", kXRInputAxis1D, {26, 27}},
    {"PrimaryButton", kXRInputBinary, {2, 0}},
    {"PrimaryTouch", kXRInputBinary, {12, 10}},
    {"SecondaryButton", kXRInputBinary, {3, 1}},
    {"SecondaryTouch", kXRInputBinary, {13, 11}},
    {"GripButton", kXRInputBinary, {4, 5}},
    {"TriggerButton", kXRInputBinary, {14, 15}},
    {"MenuButton", kXRInputBinary, {6, 7}},
    {"Primary2DAxisClick", kXRInputBinary, {8, 9}},
    {"Primary2DAxisTouch", kXRInputBinary, {16, 17}},
    {"Thumbrest", kXRInputBinary, {18, 19}},
    {"2DAxisClick", kXRInputBinary, {8, 9}},
    {"2DAxisTouch", kXRInputBinary, {16, 17}},
};

// The button states have no initial value of their own, so Reset has to fill them before the first
// update compares against them.
XRJoystickBridge::XRJoystickBridge()
{
    Reset();
    ReplayConnectedDevices();
}

void XRJoystickBridge::Reset()
{
    // With everything unreported, the next frame update differs for each button that a controller
    // has, and so tells the input manager all of them again.
    m_ButtonStates.fill(kUnreported);
}

// Builds the mappings from the device's usages. Nothing is checked for being found: the code
// relies on GetFeatureType giving no matching type for kInvalidXRFeature. The type must match as
// well, so a "Trigger" that isn't a 1D axis is left out.
static dynamic_array<XRJoystickBridge::XRJoystickMapping> MapFeatures(const XRInputDevice& device)
{
    dynamic_array<XRJoystickBridge::XRJoystickMapping> mappings(kMemVR);
    const auto find = [&](const char* usage) { return device.FindFeatureIndexByUsage(MakeUsageHint(usage)); };
    for (int32_t button = 0; button < kJoystickButtonCount; ++button)
    {
        const uint32_t feature = find(core::Format("ButtonId%d", button).c_str());
        if (device.GetFeatureType(feature) == kXRInputBinary)
            mappings.push_back({feature, kXRInputBinary, uint32_t(button)});
    }
    for (uint32_t axis = 0; axis < kJoystickAxisCount; ++axis)
    {
        // These usages count from 1 and the axes from 0, so "AxisId1" is axis 0. A 2D feature also
        // takes the following axis for its y, except at the last axis, where y is dropped.
        const uint32_t feature = find(core::Format("AxisId%u", axis + 1).c_str());
        const uint32_t type = device.GetFeatureType(feature);
        if (type == kXRInputAxis1D || type == kXRInputAxis2D)
            mappings.push_back(
                {feature, type, axis, type == kXRInputAxis2D && axis + 1 < kJoystickAxisCount ? axis + 1 : kNone});
    }

    const uint32_t characteristics = device.definition.characteristics;
    if (characteristics & (kXRLeft | kXRRight))
        for (const XRJoystickHandEntry& entry : kHandEntries)
        {
            // A device that claims both hands is treated as the left one.
            const uint32_t hand = characteristics & kXRLeft ? 0 : 1;
            const uint32_t feature = find(entry.usage);
            if (device.GetFeatureType(feature) == entry.featureType)
                mappings.push_back({feature, entry.featureType, entry.indices[hand], entry.seconds[hand],
                                    entry.invertSecond, entry.scales[hand]});
        }
    return mappings;
}

void XRJoystickBridge::OnDeviceConnected(const XRInputDevice& device)
{
    if (!(device.definition.characteristics & kXRController))
        return;
    dynamic_array<XRJoystickMapping> mappings = MapFeatures(device);
    // A controller without a usable feature gets no joystick at all, and OnDeviceDisconnected
    // later doesn't find it.
    if (mappings.empty())
        return;
    GetVirtualJoystickIndex(device.definition.deviceName.c_str());
    SetVirtualJoystickConnected(device.definition.deviceName, true);
    m_Devices.push_back({&device, std::move(mappings)});
}

/// The input manager's, which counts from 1.
static int32_t GetJoystickNumber(const XRInputDevice& device)
{
    return GetVirtualJoystickIndex(device.definition.deviceName.c_str()) + 1;
}

static void SetAxis(int32_t joystick, uint32_t axis, float position)
{
    // Ignoring kNone here lets callers pass a mapping's second axis without testing it.
    if (InputManager* const input = GetInputManagerPtr(); input && axis != kNone)
        input->SetJoystickPosition(joystick, int32_t(axis), position);
}

static void SetButton(int32_t joystick, uint32_t button, bool isDown)
{
    const int32_t key = GetJoystickButtonKeyCode(joystick, int32_t(button)); // 0: there are too many joysticks
    if (InputManager* const input = GetInputManagerPtr(); input && key != 0)
        input->SetKeyState(key, isDown);
}

void XRJoystickBridge::OnDeviceDisconnected(const XRInputDevice& device)
{
    const auto found = std::ranges::find(m_Devices, &device, &XRJoystickDevice::device);
    if (found == m_Devices.end())
        return;
    const int32_t joystick = GetJoystickNumber(device);
    // If another device shares the name and thus the joystick, it writes its own values again at
    // the next frame update.
    for (const XRJoystickMapping& mapping : found->mappings) // nobody holds it any more
    {
        if (mapping.featureType == kXRInputBinary)
            SetButton(joystick, mapping.index, false);
        else
            SetAxis(joystick, mapping.index, 0);
        SetAxis(joystick, mapping.second, 0);
    }
    SetAxis(joystick, kTriggersAxis, 0);
    SetVirtualJoystickConnected(device.definition.deviceName, false);
    // Comes last, because the loop above reads the mappings of this entry.
    m_Devices.erase(found);
}

void XRJoystickBridge::OnUpdate(uint32_t updateType)
{
    // Joysticks change once per frame; the additional update for poses has nothing for them.
    if (updateType != kXRInputUpdateFrame)
        return;
    std::array<uint8_t, kButtonCount> buttonStates;
    // Starts from unreported each frame, so a button whose last controller has gone differs from
    // the stored state and is released below.
    buttonStates.fill(kUnreported);
    float triggers = 0;
    bool hasTriggers = false;
    for (const XRJoystickDevice& each : m_Devices)
    {
        const XRInputDevice& device = *each.device;
        const int32_t joystick = GetJoystickNumber(device);
        SetVirtualJoystickConnected(device.definition.deviceName, true); // another of its name may have gone
        for (const XRJoystickMapping& mapping : each.mappings)
        {
            Vector2f position;
            bool isDown;
            // The first call that succeeds decides how the value is used. For a right
            // Primary2DAxis at (0.5, 1), axis 3 becomes 0.5 and axis 4 becomes -1, since its y is
            // inverted.
            if (device.TryGetAxis2D(mapping.feature, &position))
            {
                SetAxis(joystick, mapping.index, position.x);
                SetAxis(joystick, mapping.second, mapping.invertSecond ? -position.y : position.y);
            }
            else if (device.TryGetAxis1D(mapping.feature, &position.x))
            {
                hasTriggers |= mapping.scale != 0;
                triggers += mapping.scale * position.x;
                SetAxis(joystick, mapping.index, position.x);
            }
            else if (device.TryGetBinary(mapping.feature, &isDown))
            {
                SetButton(joystick, mapping.index, isDown);
                uint8_t& state = buttonStates[mapping.index];
                // Down on one controller is enough. The first report replaces the 0xFF marker by
                // 0, as otherwise the bitwise or would keep it; after that the state is 0 or 1.
                state = (state == kUnreported ? 0 : state) | isDown;
            }
        }
    }
    // Written after all devices are read, since the sum needs both hands, and to each joystick, so
    // that a game may read it from either. Without a trigger in the sum the axis is left alone, as
    // an "AxisId3" may use it. The clamp matters with several controllers: two left triggers at
    // 0.8 add up to -1.6, which becomes -1.
    if (hasTriggers)
        for (const XRJoystickDevice& each : m_Devices)
            SetAxis(GetJoystickNumber(*each.device), kTriggersAxis, std::clamp(triggers, -1.0F, 1.0F));

    // Only changes are told. Both 0 and unreported count as up.
    for (uint32_t button = 0; button < kButtonCount; ++button)
        if (buttonStates[button] != m_ButtonStates[button])
            if (InputManager* const input = GetInputManagerPtr())
                input->SetAnyJoystickButton(int32_t(button), buttonStates[button] == 1);
    m_ButtonStates = buttonStates;
}
