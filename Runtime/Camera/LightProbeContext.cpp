#include "Runtime/Camera/LightProbeContext.h"

#include "Runtime/Lighting/Environment/RenderSettings.h"

void LightProbeContext::Init()
{
    m_AmbientProbe = GetRenderSettings().GetFinalAmbientProbe();
}
