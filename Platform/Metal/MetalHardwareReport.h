#pragma once

#include "Runtime/GfxDevice/HardwareReport.h"

struct MetalCaps;

/// Adds what the Metal device knows. Only while it draws.
void AppendMetalReportFields(const MetalCaps& caps, dynamic_array<HardwareReportField>& fields);
