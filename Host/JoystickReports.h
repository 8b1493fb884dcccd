#pragma once

#include "Host/Joysticks.h"

#include <cstdint>
#include <vector>

// A joystick as HID devices speak: it sends reports, and a descriptor tells what their bits mean. The machine keeps the
// real ones to itself; these say the same.

namespace Host
{
/// Buttons first, then axes of 16 bits.
std::vector<uint8_t> MakeReportDescriptor(const Joystick& joystick);
std::vector<uint8_t> MakeInputReport(const Joystick& joystick);
} // namespace Host
