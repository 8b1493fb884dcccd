#pragma once

#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/GfxDevice/GpuProgram.h"

/// The number by which stored shaders say for which graphics interface they were compiled. Some interfaces share one.
uint32_t GetShaderPlatform(GfxDeviceType renderer);

/// Whether programs for a platform have a stage's code in the vertex program, and none in a program of its own.
bool IsStageFoldedIntoVertexProgram(uint32_t platform, ShaderType stage);
