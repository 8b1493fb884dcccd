#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <initializer_list>

/// A number in the description of the player's machine that the engine's services send.
struct HardwareReportField
{
    core::string name;
    uint32_t value;
};

/// The first feature is the lowest bit. Their places are fixed, since the services read them.
inline uint32_t PackReportBits(std::initializer_list<bool> features)
{
    uint32_t bits = 0;
    for (uint32_t i = 0; const bool feature : features)
        bits |= uint32_t(feature) << i++;
    return bits;
}
