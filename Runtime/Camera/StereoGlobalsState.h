#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/RectInt.h"

class GfxDevice;

enum StereoEye : uint32_t
{
    kStereoEyeLeft,
    kStereoEyeRight,
    kStereoEyeMono
};

/// The built-in matrices that each eye has of its own. The numbers are those of the shader parameters.
enum StereoMatrixKind : uint32_t
{
    kStereoProjection = 0,
    kStereoView = 1,
    kStereoViewProjection = 3,
    kStereoWorldToCamera = 4,
    kStereoCameraToWorld = 5,
    kStereoCameraProjection = 16,
    kStereoCameraInvProjection = 17
};

/// A device's half of stereo rendering: the matrices and rectangles of the eyes.
// Provisional: keeps what it is told. There are no stereo constant buffers, and draws don't know of the eyes.
class StereoGlobalsState
{
public:
    void SetDevice(GfxDevice* device) { m_Device = device; }

    /// The mono eye shares the left one's matrices.
    void SetStereoMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix);
    void GetStereoMatrix(uint32_t eye, uint32_t kind, Matrix4x4f& matrix) const;

    void SetEyeViewport(uint32_t eye, const RectInt& viewport) { m_EyeViewports[eye & 1] = viewport; }
    void SetEyeScissorRects(const RectInt (&rects)[2])
    {
        m_EyeScissorRects[0] = rects[0];
        m_EyeScissorRects[1] = rects[1];
    }

private:
    struct EyeMatrices
    {
        Matrix4x4f projection = Matrix4x4f::identity; // as it was set
        Matrix4x4f deviceProjection = Matrix4x4f::identity;
        Matrix4x4f view = Matrix4x4f::identity;
        Matrix4x4f viewProjection = Matrix4x4f::identity;
        Matrix4x4f worldToCamera = Matrix4x4f::identity;
        Matrix4x4f cameraToWorld = Matrix4x4f::identity;
        Matrix4x4f cameraProjection = Matrix4x4f::identity;
        Matrix4x4f cameraInvProjection = Matrix4x4f::identity;
    };

    const Matrix4x4f* Find(uint32_t eye, uint32_t kind) const;

    GfxDevice* m_Device = nullptr;
    EyeMatrices m_Eyes[2];
    RectInt m_EyeViewports[2];
    RectInt m_EyeScissorRects[2];
};
