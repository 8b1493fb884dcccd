#pragma once

#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector2f.h"

#include <cstdint>

class Camera;
class RenderTexture;

/// A head-mounted display's demands on the pictures that are drawn for it. The display is asked when a stack of cameras
/// begins, and at each eye. All that is drawn meanwhile reads the answers here:
///
///     if (GetStereoView().hasBothEyesInOneTexture)
///
/// Without a display they are as below. Main thread only.
struct StereoView
{
    static StereoView Ask();

    bool isActive = false;    ///< the display is in use
    bool drawsStereo = false; ///< cameras draw for it
    bool hasBothEyesInOneTexture = false;
    bool hasTexturesOfItsOwnKind = false;
    bool drawsSkyAtInfinity = true;
    bool wantsDepthExposed = false;
    int32_t textureDimension = -1;      ///< TextureDimension
    RenderTexture* eyeTextures[2] = {}; ///< of the present render pass
    Vector2f textureScale{1, 1};        ///< the part of the eyes' textures that is drawn into

    bool IsEyeTexture(const RenderTexture* texture) const;
};

/// Finds out whether the eyes that a script has placed are near enough to the display's to be drawn at once.
void JudgeStereoViews(Camera& camera);

/// Called when a display is off: cameras see again what they saw before, and follow their viewports.
void RestoreCamerasAfterXR();

/// The slices that the camera draws into at the moment: all slices of the target when both eyes are drawn at once. Eyes
/// that are drawn one after the other also have a slice each, if other cameras draw both eyes at once.
int32_t GetSliceOfEye(const Camera& camera, const RenderTexture* target);

/// Lets nothing be drawn where the lenses hide it. Call it before anything else is drawn into a target that has been
/// cleared. Only for cameras that draw for the display.
void DrawOcclusionMesh(const Camera& camera);

// --- For displays: parts of what an eye sees, which go from 0 to 1 ---

/// Cuts off what would be drawn over the other eye's picture.
Rectf ClipToEye(const Rectf& part);
/// Where the part lies in a texture that shows the eye's picture there.
Rectf GetPlaceOfPart(const Rectf& part, const Rectf& picture);

/// The view of the stack that is being drawn. Between stacks, the display is asked each time.
StereoView GetStereoView();
