/*
 * Turns a joystick's buttons and axes into bytes of the HID format: one function describes the
 * layout, the other fills it with the current state. The two must agree on order, limits and
 * padding, or a reader of the report takes bits for the wrong control. Neither keeps anything
 * between calls.
 */
#include "Host/JoystickReports.h"

#include <algorithm>
#include <cmath>

// Limits the axes too, as each count must fit the single data byte of its item.
static constexpr size_t kMaxButtons = 255;

std::vector<uint8_t> Host::MakeReportDescriptor(const Joystick& joystick)
{
    // Each item is a code, whose lowest bits tell how many bytes of data follow.
    enum Item : uint8_t
    {
        kUsagePage = 0x05,
        kUsage = 0x09,
        kLogicalMinimum = 0x15,
        kLogicalMinimum16 = 0x16,
        kUsageMinimum = 0x19,
        kLogicalMaximum = 0x25,
        kLogicalMaximum16 = 0x26,
        kUsageMaximum = 0x29,
        kReportSize = 0x75,
        kInput = 0x81,
        kReportCount = 0x95,
        kCollection = 0xA1,
        kEndCollection = 0xC0
    };
    constexpr uint8_t kGenericDesktop = 1, kButtons = 9, kJoystick = 4, kGamepad = 5, kApplication = 1;
    constexpr uint8_t kX = 0x30, kSlider = 0x36;
    constexpr uint8_t kPadding = 1, kVariable = 2;

    std::vector<uint8_t> descriptor = {kUsagePage,  kGenericDesktop, kUsage, joystick.isGamepad ? kGamepad : kJoystick,
                                       kCollection, kApplication};
    const auto add = [&](std::initializer_list<uint8_t> items)
    { descriptor.insert(descriptor.end(), items.begin(), items.end()); };
    if (const auto count = uint8_t(std::min(joystick.buttons.size(), kMaxButtons)))
    {
        add({kUsagePage, kButtons, kUsageMinimum, 1, kUsageMaximum, count, kLogicalMinimum, 0, kLogicalMaximum, 1,
             kReportSize, 1, kReportCount, count, kInput, kVariable});
        // Fills up the last byte so that the axes start on a whole one: 10 buttons leave 2 bits
        // over and need 6 of padding. The report size of 1 still applies.
        if (count % 8 != 0)
            add({kReportCount, uint8_t(8 - count % 8), kInput, kPadding});
    }
    if (const auto count = uint8_t(std::min(joystick.axes.size(), kMaxButtons)))
    {
        add({kUsagePage, kGenericDesktop});
        // Axis 6 reaches 0x36, and axis 7 stays there instead of going on to 0x37.
        for (uint8_t axis = 0; axis < count; ++axis)
            add({kUsage, std::min(uint8_t(kX + axis), kSlider)});
        add({kLogicalMinimum16, 0x01, 0x80, kLogicalMaximum16, 0xFF, 0x7F, kReportSize, 16, kReportCount, count, kInput,
             kVariable});
    }
    descriptor.push_back(kEndCollection);
    return descriptor;
}

std::vector<uint8_t> Host::MakeInputReport(const Joystick& joystick)
{
    const size_t buttonCount = std::min(joystick.buttons.size(), kMaxButtons);
    std::vector<uint8_t> report((buttonCount + 7) / 8);
    for (size_t i = 0; i < buttonCount; ++i)
        report[i / 8] |= uint8_t(joystick.buttons[i].isDown << i % 8);
    for (size_t i = 0; i < std::min(joystick.axes.size(), kMaxButtons); ++i)
    {
        // Scales to the range in the descriptor, -32767 to 32767: 0.5 becomes 16384, sent low byte
        // first as 0x00 0x40.
        const auto position = int16_t(std::lround(joystick.axes[i] * 32767));
        report.push_back(uint8_t(position & 0xFF));
        report.push_back(uint8_t(position >> 8 & 0xFF));
    }
    return report;
}
