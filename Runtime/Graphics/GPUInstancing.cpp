#include "Runtime/Graphics/GPUInstancing.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

bool IsGPUInstancingEnabled()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isOldOpenGL = IsCoreLevel(caps.m_OpenGL.level) && caps.m_OpenGL.level < kGfxLevelCore41;
    return caps.HasShaderCapabilities(kShaderCapsInstancing) && !isOldOpenGL;
}
