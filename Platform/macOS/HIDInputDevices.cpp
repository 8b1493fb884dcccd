#include "Platform/macOS/HIDInputDevices.h"

#include "Host/JoystickReports.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Input/InputSystemInterface.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

namespace
{
constexpr int kGenericDesktopPage = 1, kJoystickUsage = 4, kGamepadUsage = 5;

class HIDInputDevice final : public InputDeviceCallbacks
{
public:
    explicit HIDInputDevice(const Host::Joystick& joystick);
    ~HIDInputDevice() override;

    int32_t GetJoystickID() const { return m_JoystickID; }
    void Update(const Host::Joystick& joystick);
    int64_t IOCTL(uint32_t code, void* buffer, int32_t size) override;

private:
    static constexpr size_t kHeaderSize = sizeof(NativeInputEvent) + sizeof(uint32_t); // with the format

    NativeInputEvent& GetEvent() { return *reinterpret_cast<NativeInputEvent*>(m_Event.data()); }
    int64_t Send(const std::vector<uint8_t>& report);
    void SendIfNew(std::vector<uint8_t> report);

    const int32_t m_JoystickID;
    const std::vector<uint8_t> m_Descriptor;
    std::vector<uint8_t> m_LastReport;
    std::vector<Host::Joystick::Button> m_Buttons; // as they were in the last report
    std::vector<uint8_t> m_Event;                  // with the report
};
std::vector<std::unique_ptr<HIDInputDevice>> s_Devices;

HIDInputDevice::HIDInputDevice(const Host::Joystick& joystick)
    : m_JoystickID(joystick.id)
    , m_Descriptor(Host::MakeReportDescriptor(joystick))
    , m_LastReport(Host::MakeInputReport(joystick).size())
    , m_Buttons(joystick.buttons)
    , m_Event(kHeaderSize + m_LastReport.size())
{
    const core::string capabilities = core::Format(
        "{ \"vendorId\" : %i, \"productId\" : %i, \"usage\" : %i, \"usagePage\" : %i, \"inputReportSize\" : %i, "
        "\"outputReportSize\" : %i, \"featureReportSize\" : %i}",
        joystick.vendorId, joystick.productId, joystick.isGamepad ? kGamepadUsage : kJoystickUsage, kGenericDesktopPage,
        int(m_LastReport.size()), 0, 0);
    const uint16_t id =
        GetInputSystemInterface()->RegisterDevice({.interface = "HID",
                                                   .product = joystick.name.c_str(),
                                                   .serial = joystick.serialNumber.c_str(),
                                                   .version = core::IntToString(joystick.productVersion),
                                                   .capabilities = capabilities},
                                                  this);
    GetEvent() = {kInputEventState, uint16_t(m_Event.size()), id};
    const uint32_t format = MakeInputCode("HID ");
    memcpy(m_Event.data() + sizeof(NativeInputEvent), &format, sizeof(format));
}

HIDInputDevice::~HIDInputDevice()
{
    if (InputSystemInterface* const inputSystem = GetInputSystemInterface())
        inputSystem->ReportDeviceRemoved(GetEvent().deviceID, -1);
}

int64_t HIDInputDevice::Send(const std::vector<uint8_t>& report)
{
    std::ranges::copy(report, m_Event.begin() + kHeaderSize);
    GetEvent().time = GetTimeSinceStartup();
    GetInputSystemInterface()->QueueEvent(GetEvent());
    return 1;
}

void HIDInputDevice::Update(const Host::Joystick& joystick)
{
    std::vector<size_t> hidden; // pressed meanwhile, which the present state doesn't show
    for (size_t i = 0; i < m_Buttons.size(); ++i)
    {
        const Host::Joystick::Button now = joystick.buttons[i], last = std::exchange(m_Buttons[i], now);
        if (now.presses != last.presses && (last.isDown || !now.isDown))
            hidden.push_back(i);
    }
    if (!hidden.empty())
        for (const bool isDown : {false, true})
        {
            Host::Joystick between = joystick;
            for (const size_t button : hidden)
                between.buttons[button].isDown = isDown;
            SendIfNew(Host::MakeInputReport(between));
        }
    SendIfNew(Host::MakeInputReport(joystick));
}

void HIDInputDevice::SendIfNew(std::vector<uint8_t> report)
{
    if (report == m_LastReport)
        return;
    m_LastReport = std::move(report);
    Send(m_LastReport);
}

int64_t HIDInputDevice::IOCTL(uint32_t code, void* buffer, int32_t size)
{
    const auto descriptorSize = int32_t(m_Descriptor.size());
    switch (code)
    {
    case MakeInputCode("SYNC"):
        return Send({}); // the last one
    case MakeInputCode("RSET"):
        std::ranges::fill(m_LastReport, 0); // buttons that are still held are reported again
        return Send(m_LastReport);
    case MakeInputCode("HIDS"):
        return descriptorSize;
    case MakeInputCode("HIDD"):
        if (size < descriptorSize)
            return -1;
        std::ranges::copy(m_Descriptor, static_cast<uint8_t*>(buffer));
        return descriptorSize;
    default: // "HIDO", too: they take no reports
        return -1;
    }
}
} // namespace

void UpdateHIDInputDevices()
{
    Host::UpdateJoysticks();
    const std::vector<Host::Joystick>& joysticks = Host::GetJoysticks();
    std::erase_if(
        s_Devices, [&](const auto& device)
        { return std::ranges::find(joysticks, device->GetJoystickID(), &Host::Joystick::id) == joysticks.end(); });
    for (const Host::Joystick& joystick : joysticks)
    {
        auto device = std::ranges::find(s_Devices, joystick.id, [](const auto& each) { return each->GetJoystickID(); });
        if (device == s_Devices.end())
            device = s_Devices.insert(device, std::make_unique<HIDInputDevice>(joystick));
        (*device)->Update(joystick);
    }
}

void ForgetHIDInputDevices()
{
    s_Devices.clear();
}
