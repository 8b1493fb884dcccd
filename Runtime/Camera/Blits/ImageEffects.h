#pragma once

class Camera;
class ImageFilters;
class RenderTexture;

// These change a camera's image after it is drawn, and bring it from one texture to another. See CameraStackState for
// where cameras draw.

/// Called before the first camera of a stack, if it doesn't clear. What its target shows goes into the texture that it
/// draws into instead.
void CopyTargetIntoIntermediate(Camera& camera);

// Each of these returns the camera's target from then on; null is the back buffer.

RenderTexture* RenderOpaqueImageEffects(const ImageFilters& filters);
/// These effects end in the camera's real target.
RenderTexture* RenderFinalImageEffects(const ImageFilters& filters);
