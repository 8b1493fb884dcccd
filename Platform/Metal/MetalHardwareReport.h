#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

struct MetalCaps;

/// A number in the description of the player's machine that the engine's services send.
struct HardwareReportField
{
    core::string name;
    uint32_t value;
};

/// Adds what the Metal device knows. Only while it draws.
void AppendMetalReportFields(const MetalCaps& caps, dynamic_array<HardwareReportField>& fields);
