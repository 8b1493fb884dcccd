#include "Runtime/Camera/MotionVectors.h"

#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Shaders/Shader.h"

bool SupportsMotionVectors()
{
    const GraphicsSettings* settings = GetGraphicsSettingsPtr();
    if (!settings || settings->m_MotionVectors.m_Mode == 0)
        return false;
    const Shader* shader = settings->m_MotionVectors.m_Shader;
    return shader && shader->IsSupported() && GetGraphicsCaps().IsFormatSupported(kFormatRG16_SFloat, kUsageRender);
}
