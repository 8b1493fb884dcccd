#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Rectf.h"

#include <cstdint>

class GfxDevice;

// Drawing in pixels, for what lies flat on the screen. x goes to the right, y up, from the lower left corner.
//
//     SavedDeviceMatrices saved(device);
//     SetupDisplayPixelViewport(device, display);
//     ... draws ...

/// Without a new view the present one goes on.
void LoadPixelOrthoMatrix(const Rectf& rect, GfxDevice& device, bool setViewIdentity);
/// The whole image of a display, which is returned.
Rectf SetupDisplayPixelViewport(GfxDevice& device, int32_t display);

/// Of the matrices that are set, for culling in shaders.
void UpdateDeviceFrustumPlanes(GfxDevice& device);

/// Puts the device's world, view and projection back in the end.
class SavedDeviceMatrices
{
public:
    explicit SavedDeviceMatrices(GfxDevice& device);
    SavedDeviceMatrices(const SavedDeviceMatrices&) = delete;
    ~SavedDeviceMatrices();

private:
    GfxDevice& m_Device;
    const Matrix4x4f m_World;
    const Matrix4x4f m_View;
    const Matrix4x4f m_Projection;
};
