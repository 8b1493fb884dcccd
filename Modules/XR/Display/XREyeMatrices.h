#pragma once

#include "Modules/XR/Display/XRDisplayFrameDesc.h"
#include "Runtime/Math/Matrix4x4f.h"

class Camera;
class XRDisplaySubsystem;

/// Makes the matrix of a projection. It is the identity for an invalid one.
Matrix4x4f ConvertXRProjection(const XRProjectionDesc& projection, float zNear, float zFar);

// The matrices with which a camera sees through an eye of the display or, for culling, through both. The plug-in's
// poses count from where the camera's transform is.

/// The view of an eye. Without a camera, it counts from the world's origin.
Matrix4x4f GetXRViewMatrix(const XRDisplaySubsystem& display, const Vector3f& position, const Quaternionf& rotation,
                           const Camera* camera);
/// The projection of an eye, with the display's zoom.
Matrix4x4f GetXRProjectionMatrix(const XRDisplaySubsystem& display, const XRProjectionDesc& projection,
                                 const Camera& camera);
