#pragma once

#include "Runtime/GfxDevice/HardwareReport.h"

struct GraphicsCapsGLES;

/// Adds what the OpenGL device knows, if the game draws with it.
void AppendGLReportFields(const GraphicsCapsGLES& caps, dynamic_array<HardwareReportField>& fields);
