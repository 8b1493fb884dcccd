/*
 * Looks up platform numbers by renderer in a table, and names the shader stages that a platform
 * folds into its vertex program.
 */
#include "Runtime/Shaders/ShaderPlatform.h"

uint32_t GetShaderPlatform(GfxDeviceType renderer)
{
    constexpr uint32_t kNone = 26;
    // Indexed by renderer, so the order is that of GfxDeviceType: entries 2 and 18 both give 4.
    constexpr uint8_t kPlatforms[kGfxDeviceTypeCount] = {26, 26, 4,  26, 26, 26, 26, 26, 5,  26, 26, 9,  26, 11,
                                                         12, 26, 14, 15, 4,  26, 26, 18, 19, 20, 21, 22, 23, 24};
    return renderer < kGfxDeviceTypeCount ? kPlatforms[renderer] : kNone;
}

bool IsStageFoldedIntoVertexProgram(uint32_t platform, ShaderType stage)
{
    switch (platform)
    {
    case 5: // the OpenGL family
    case 9:
    case 15:
    case 18:
    case 19:
        return stage >= kShaderFragment;
    case 14: // Metal
        return stage == kShaderHull || stage == kShaderDomain;
    default:
        return false;
    }
}
