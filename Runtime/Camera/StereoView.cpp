#include "Runtime/Camera/StereoView.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/Modules/VRDeviceInterface.h"

StereoView StereoView::Ask()
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    if (!device)
        return {};
    return {.isActive = device->IsDeviceActive(),
            .drawsStereo = device->RendersStereo(),
            .hasBothEyesInOneTexture = device->GetStereoRenderingPath() != kStereoMultiPass,
            .hasTexturesOfItsOwnKind = device->HasEyeTexturesOfItsOwnKind(),
            .drawsSkyAtInfinity = device->DrawsSkyAtInfinity(),
            .wantsDepthExposed = device->WantsDepthExposed(),
            .textureDimension = device->GetEyeTextureDimension(),
            .eyeTextures = {device->GetEyeTexture(kStereoEyeLeft), device->GetEyeTexture(kStereoEyeRight)},
            .textureScale = device->GetEyeTextureScale(),
            .textureViewport = device->GetTextureViewport(false)};
}

bool StereoView::IsEyeTexture(const RenderTexture* texture) const
{
    return texture && (texture == eyeTextures[0] || texture == eyeTextures[1]);
}

void DrawOcclusionMesh(const Camera& camera)
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    if (device && camera.GetStereoEnabled())
        device->DrawOcclusionMesh(camera.m_NormalizedViewPortRect);
}

StereoView GetStereoView()
{
    const RenderManager* const manager = GetRenderManagerPtr();
    const CameraStackState* const state = manager ? manager->GetCurrentStackState() : nullptr;
    return state ? state->stereoView : StereoView::Ask();
}
