/*
 * Keeps the built-in matrices of two eyes and derives the view-projection from them. Setting a
 * projection also stores the device's form of it; setting a view multiplies that form by the view,
 * so the projection has to come first.
 */
#include "Runtime/Camera/StereoGlobalsState.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/LogEntry.h"

const Matrix4x4f* StereoGlobalsState::Find(uint32_t eye, uint32_t kind) const
{
    // Any number but the right eye's gives index 0, so the lookup stays within the two entries.
    const EyeMatrices& matrices = m_Eyes[eye == kStereoEyeRight];
    switch (kind)
    {
    case kStereoProjection:
        return &matrices.projection;
    case kStereoView:
        return &matrices.view;
    case kStereoViewProjection:
        return &matrices.viewProjection;
    case kStereoWorldToCamera:
        return &matrices.worldToCamera;
    case kStereoCameraToWorld:
        return &matrices.cameraToWorld;
    case kStereoCameraProjection:
        return &matrices.cameraProjection;
    case kStereoCameraInvProjection:
        return &matrices.cameraInvProjection;
    default:
        return nullptr;
    }
}

void StereoGlobalsState::SetStereoMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix)
{
    Matrix4x4f* target = const_cast<Matrix4x4f*>(Find(eye, kind));
    // The view-projection can be read but not set, being derived.
    if (!target || kind == kStereoViewProjection || eye > kStereoEyeMono)
    {
        LogError("Trying to set an unsupported stereo matrix.");
        LogError("Invalid param to SetStereoMatrix()");
        return;
    }
    *target = matrix;

    EyeMatrices& matrices = m_Eyes[eye == kStereoEyeRight];
    if (kind == kStereoProjection)
    {
        matrices.deviceProjection = matrix;
        // Converts in place, hence the separate copy: readers still get the projection as it was
        // set. SetDevice must have been called before.
        m_Device->ConvertToDeviceProjection(matrices.deviceProjection);
    }
    // The camera sets the projection first.
    if (kind == kStereoView)
        matrices.viewProjection = matrices.deviceProjection * matrices.view;
}

void StereoGlobalsState::GetStereoMatrix(uint32_t eye, uint32_t kind, Matrix4x4f& matrix) const
{
    if (const Matrix4x4f* found = Find(eye, kind))
        matrix = *found;
    else
        LogError("Trying to get an unsupported stereo matrix.");
}
