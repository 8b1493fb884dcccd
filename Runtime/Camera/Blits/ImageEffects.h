#pragma once

class Camera;
class ImageFilters;
class RenderTexture;

// What changes a camera's image after it is drawn, and brings it from one texture to another. See CameraStackState for
// where cameras draw.

/// Before the first camera of a stack that doesn't clear: what its target shows goes into the texture that it draws
/// into instead.
void CopyTargetIntoIntermediate(Camera& camera);

// Each gives the camera's target from then on; null is the back buffer.

RenderTexture* RenderOpaqueImageEffects(const ImageFilters& filters);
/// They end in the camera's real target.
RenderTexture* RenderFinalImageEffects(const ImageFilters& filters);
