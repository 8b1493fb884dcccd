#pragma once

#include "Runtime/GfxDevice/GfxDeviceType.h"

/// The number by which stored shaders say for which graphics interface they were compiled. Some interfaces share one.
uint32_t GetShaderPlatform(GfxDeviceType renderer);
