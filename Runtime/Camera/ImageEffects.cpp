#include "Runtime/Camera/ImageEffects.h"

#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"

static RenderTexture* GetPresentTarget()
{
    CameraStackState* state = GetRenderManager().GetCurrentStackState();
    return state ? state->GetTargetTexture() : nullptr;
}

RenderTexture* RenderOpaqueImageEffects(const ImageFilters&)
{
    return GetPresentTarget();
}

RenderTexture* RenderFinalImageEffects(const ImageFilters&)
{
    return GetPresentTarget();
}
