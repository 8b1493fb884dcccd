/*
 * When the player settings choose the input-system package, this code mirrors connected XR devices
 * into it. Connecting builds an XRInputSystemDevice, which registers itself with a JSON
 * description and notes which features make up its pose. Updates then copy values from the
 * device's state into one reusable event buffer, behind a fixed header, and queue it: the whole
 * state on a frame update, only the pose otherwise. Requests from the package come back through
 * IOCTL, which answers two itself and hands the rest to the XRInputManager. Disconnecting destroys
 * the object, and its destructor reports the removal.
 */
#include "Modules/XR/Tracking/XRInputSystemBridge.h"

#include "Runtime/Input/InputSystemInterface.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <algorithm>
#include <cstring>

/// Describes the device for the package's scripts, which create its controls from the description.
static core::string DescribeCapabilities(const XRInputDeviceDefinition& definition)
{
    JSONWrite json;
    json.Transfer(definition.deviceName, "deviceName");
    json.Transfer(definition.manufacturer, "manufacturer");
    json.Transfer(definition.serialNumber, "serialNumber");
    const int32_t characteristics = int32_t(definition.characteristics); // scripts read these two as signed
    json.Transfer(characteristics, "characteristics");
    json.Transfer(definition.deviceId, "deviceId");
    json.BeginField("inputFeatures");
    json.BeginArray();
    for (const XRInputFeature& feature : definition.inputFeatures)
    {
        json.BeginField("data");
        json.Transfer(feature.name, "name");
        json.BeginField("usageHints");
        json.BeginArray();
        for (const XRInputUsageHint& hint : feature.usageHints)
        {
            json.BeginField("data");
            json.Transfer(hint.name, "content");
            json.Transfer(hint.id, "id");
            json.EndField();
        }
        json.EndField();
        const int32_t featureType = int32_t(feature.featureType);
        json.Transfer(featureType, "featureType");
        json.Transfer(feature.customSize, "customSize");
        json.EndField();
    }
    json.EndField();
    json.Transfer(definition.canQueryForDeviceStateAtTime, "CanQueryForDeviceStateAtTime");
    core::string text;
    json.OutputToString(text, false);
    return text;
}

/// An XR input device, as the package knows it.
class XRInputSystemDevice : public InputDeviceCallbacks
{
public:
    XRInputSystemDevice(const XRInputDevice& inDevice, InputSystemInterface& inputSystem);
    ~XRInputSystemDevice();

    int64_t IOCTL(uint32_t code, void* buffer, int32_t size) override;
    void SendState(uint32_t updateType);

    // Held by reference, so the device must outlive this object. The bridge also compares its
    // address to find the entry on disconnect.
    const XRInputDevice& device;

private:
    // The values begin after the event header and the four bytes of the format code; offsets
    // within the device state count from there.
    static constexpr uint32_t kHeaderSize = sizeof(NativeInputEvent) + sizeof(uint32_t); // with the format

    uint8_t* GetPayload() { return m_Event.data() + kHeaderSize; }
    void QueueEvent();

    dynamic_array<uint8_t> m_Event{kMemVR};         // the last one, with all of the device's values
    dynamic_array<uint32_t> m_PoseFeatures{kMemVR}; // are told once more before the frame is drawn
};

XRInputSystemDevice::XRInputSystemDevice(const XRInputDevice& inDevice, InputSystemInterface& inputSystem)
    : device(inDevice)
{
    const XRInputDeviceDefinition& definition = device.definition;
    // The buffer is sized once, from the state as it is now, so the layout of the state must stay
    // the same while the device is connected.
    const uint32_t size = kHeaderSize + device.state.GetSize();
    // The id that comes back goes into the event header below. Queued events and the removal in
    // the destructor name the device by it.
    const uint16_t id = inputSystem.RegisterDevice({.interface = "XRInputV1",
                                                    .product = definition.deviceName,
                                                    .manufacturer = definition.manufacturer,
                                                    .serial = definition.serialNumber,
                                                    .capabilities = DescribeCapabilities(definition)},
                                                   this);
    m_Event.resize(size);
    *reinterpret_cast<NativeInputEvent*>(m_Event.data()) = {kInputEventState, uint16_t(size), id};
    const uint32_t format = MakeInputCode("XRS0");
    memcpy(m_Event.data() + sizeof(NativeInputEvent), &format, sizeof(format));

    // Chosen by type and not by usage, so velocities and accelerations belong to the pose too
    // wherever they are 3D axes.
    for (uint32_t i = 0; i < definition.inputFeatures.size(); ++i)
        if (const uint32_t type = device.GetFeatureType(i); type == kXRInputRotation || type == kXRInputAxis3D)
            m_PoseFeatures.push_back(i);
    for (const char* usage : {"IsTracked", "TrackingState"})
        if (const uint32_t i = device.FindFeatureIndexByUsage(MakeUsageHint(usage)); i != kInvalidXRFeature)
            m_PoseFeatures.push_back(i);
}

// Reads the id back from the event header, which must therefore stay intact as long as the object
// lives. The input system is fetched anew because it may be gone by now.
XRInputSystemDevice::~XRInputSystemDevice()
{
    if (InputSystemInterface* const inputSystem = GetInputSystemInterface())
        inputSystem->ReportDeviceRemoved(reinterpret_cast<NativeInputEvent*>(m_Event.data())->deviceID, -1);
}

// Sends the buffer as it stands and renews only the time, so the same values can be queued more
// than once.
void XRInputSystemDevice::QueueEvent()
{
    auto& event = *reinterpret_cast<NativeInputEvent*>(m_Event.data());
    event.time = GetTimeSinceStartup();
    if (InputSystemInterface* const inputSystem = GetInputSystemInterface())
        inputSystem->QueueEvent(event);
}

void XRInputSystemDevice::SendState(uint32_t updateType)
{
    const XRInputDeviceState& state = device.state;
    if (updateType == kXRInputUpdateFrame)
    {
        // The buffer holds what was sent last, pose updates included. A state that hasn't changed
        // since then queues nothing.
        if (memcmp(GetPayload(), state.GetData(), state.GetSize()) == 0)
            return;
        memcpy(GetPayload(), state.GetData(), state.GetSize());
    }
    else
    {
        // Each feature goes to the offset that it has in the state, and all other values stay as
        // the last frame update left them. A button pressed in between is thus sent with the next
        // frame update, where the comparison finds it.
        for (const uint32_t feature : m_PoseFeatures)
            memcpy(GetPayload() + state.GetFeatureOffset(feature), state.GetFeatureData(feature),
                   GetFeatureTypeSize(device.GetFeatureType(feature)));
    }
    QueueEvent();
}

int64_t XRInputSystemDevice::IOCTL(uint32_t code, void* buffer, int32_t size)
{
    switch (code)
    {
    case MakeInputCode("QRIB"): // whether it runs in the background
        // The answer is a single byte, so a buffer of another size is refused before anything is
        // written.
        if (size != 1)
            return -1;
        *static_cast<uint8_t*>(buffer) = 1;
        return 1;
    case MakeInputCode("SYNC"):
        // Repeats the last values with a new time; the device's state isn't read here.
        QueueEvent();
        return 1;
    default:
        // The manager's result is turned into the package's convention: 1 for success, -1 for
        // everything else.
        return XRInputManager::Get().HandleEvent(code, device.definition.deviceId, buffer, uint32_t(size)) == kXRSuccess
                   ? 1
                   : -1;
    }
}

// --- XRInputSystemBridge ---

XRInputSystemBridge::XRInputSystemBridge()
{
    ReplayConnectedDevices();
}

// Defined here and not in the header, because destroying the unique_ptrs needs the full
// XRInputSystemDevice.
XRInputSystemBridge::~XRInputSystemBridge() = default;

void XRInputSystemBridge::OnDeviceConnected(const XRInputDevice& device)
{
    InputSystemInterface* const inputSystem = GetInputSystemInterface();
    const PlayerSettings* const settings = GetPlayerSettingsPtr();
    // Each object is allocated on its own because the input system was given its address for
    // callbacks, which must not move when the array grows.
    if (inputSystem && settings && settings->UsesInputSystemPackage())
        m_Devices.push_back(std::make_unique<XRInputSystemDevice>(device, *inputSystem));
}

void XRInputSystemBridge::OnDeviceDisconnected(const XRInputDevice& device)
{
    // Devices that were never added, because the game doesn't use the package, are simply not
    // found.
    const auto found = std::ranges::find_if(m_Devices, [&](const auto& each) { return &each->device == &device; });
    if (found != m_Devices.end())
        m_Devices.erase(found);
}

void XRInputSystemBridge::OnUpdate(uint32_t updateType)
{
    for (const std::unique_ptr<XRInputSystemDevice>& device : m_Devices)
        device->SendState(updateType);
}
