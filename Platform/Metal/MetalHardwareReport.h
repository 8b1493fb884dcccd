#pragma once

#include "Runtime/GfxDevice/HardwareReport.h"

struct MetalCaps;

/// Adds what the Metal device knows, if the game draws with it.
void AppendMetalReportFields(const MetalCaps& caps, dynamic_array<HardwareReportField>& fields);
