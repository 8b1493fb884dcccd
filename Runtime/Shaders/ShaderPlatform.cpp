#include "Runtime/Shaders/ShaderPlatform.h"

uint32_t GetShaderPlatform(GfxDeviceType renderer)
{
    constexpr uint32_t kNone = 26;
    constexpr uint8_t kPlatforms[kGfxDeviceTypeCount] = {26, 26, 4,  26, 26, 26, 26, 26, 5,  26, 26, 9,  26, 11,
                                                         12, 26, 14, 15, 4,  26, 26, 18, 19, 20, 21, 22, 23, 24};
    return renderer < kGfxDeviceTypeCount ? kPlatforms[renderer] : kNone;
}
