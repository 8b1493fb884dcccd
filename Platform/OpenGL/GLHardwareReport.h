#pragma once

#include "Runtime/GfxDevice/HardwareReport.h"

struct GraphicsCapsGLES;

/// Adds what the OpenGL device knows. Only while it draws.
void AppendGLReportFields(const GraphicsCapsGLES& caps, dynamic_array<HardwareReportField>& fields);
