/*
 * Collects a head-mounted display's answers into one StereoView and works out where and into which
 * slices a camera draws for an eye. GetStereoView hands out a copy of the view that the current
 * camera stack keeps, and asks the display afresh when there is no render manager or no stack. The
 * remaining functions go to the camera or the display themselves, or only do sums with rectangles.
 */
#include "Runtime/Camera/StereoView.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Modules/VRDeviceInterface.h"

#include <algorithm>

StereoView StereoView::Ask()
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    // An empty StereoView keeps the defaults of its fields, so callers need no check for a display
    // of their own.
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
            .textureScale = device->GetEyeTextureScale()};
}

bool StereoView::IsEyeTexture(const RenderTexture* texture) const
{
    // Without a display both entries are null, so a null texture has to be turned away first or it
    // would match them.
    return texture && (texture == eyeTextures[0] || texture == eyeTextures[1]);
}

void JudgeStereoViews(Camera& camera)
{
    // Only views set by a script are judged. The verdict may change in either direction each time,
    // as the eyes move.
    if (camera.m_StereoViewMatrixMode != kStereoViewsFromDisplay)
        camera.m_StereoViewMatrixMode =
            camera.AreStereoViewMatricesWithinSingleCullTolerance() ? kStereoViewsForOneCull : kStereoViewsFromScript;
}

void RestoreCamerasAfterXR()
{
    for (Camera* camera : FindAllObjects<Camera>())
    {
        camera->RestoreFieldOfViewAfterXR();
        // An aspect that was set explicitly stays as it is.
        if (camera->m_ImplicitAspect)
            camera->ResetAspect();
    }
}

int32_t GetSliceOfEye(const Camera& camera, const RenderTexture* target)
{
    // The comparison relies on the order of the enum: instancing and all modes after it draw both
    // eyes at once.
    if (camera.GetSinglePassStereoMode() >= kSinglePassStereoInstancing)
        return kAllDepthSlices;
    const bool hasSlices = target && target->GetVRUsage() != 0 && target->GetDimension() == kTexDim2DArray;
    return hasSlices && camera.GetStereoActiveEye() == kStereoEyeRight ? 1 : 0;
}

void DrawOcclusionMesh(const Camera& camera)
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    if (device && camera.GetStereoEnabled())
        device->DrawOcclusionMesh(camera.m_NormalizedViewPortRect);
}

Rectf ClipToEye(const Rectf& part)
{
    // A part from -0.25 to 0.25 becomes 0 to 0.25. One that starts at 1.5 keeps its left edge and
    // gets width 0, never a negative one.
    const float left = std::max(part.x, 0.0F), bottom = std::max(part.y, 0.0F);
    return Rectf(left, bottom, std::max(std::min(part.GetRight(), 1.0F) - left, 0.0F),
                 std::max(std::min(part.GetBottom(), 1.0F) - bottom, 0.0F));
}

Rectf GetPlaceOfPart(const Rectf& part, const Rectf& picture)
{
    // The right half of an eye, x 0.5 and width 0.5, shown in a picture with x 0.5 and width 0.5,
    // lies at x 0.75 with width 0.25.
    return Rectf(picture.x + part.x * picture.width, picture.y + part.y * picture.height, part.width * picture.width,
                 part.height * picture.height);
}

StereoView GetStereoView()
{
    const RenderManager* const manager = GetRenderManagerPtr();
    const CameraStackState* const state = manager ? manager->GetCurrentStackState() : nullptr;
    return state ? state->stereoView : StereoView::Ask();
}
