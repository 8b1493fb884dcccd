#pragma once

#include "Host/Joysticks.h"

#include <cstdint>
#include <vector>

// Describes a joystick in the language of HID devices: a descriptor tells what the bits of the reports mean. Linux
// keeps the real ones to itself, so these are made from what it says about the joystick.

namespace Host
{
/// Buttons come first, then axes of 16 bits.
std::vector<uint8_t> MakeReportDescriptor(const Joystick& joystick);
std::vector<uint8_t> MakeInputReport(const Joystick& joystick);
} // namespace Host
