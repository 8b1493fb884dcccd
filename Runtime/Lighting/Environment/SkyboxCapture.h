#pragma once

#include "Runtime/Camera/Rendering/DeviceFrameScope.h"
#include "Runtime/Camera/Rendering/SavedCameraRenderState.h"
#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Graphics/Image.h"

#include <functional>

class Cubemap;
class Material;
struct SphericalHarmonicsL2;

/// Draws a sky without a camera, as it is seen from the middle:
///
///     SkyboxCaptureContext capture(*GetGfxDevice(), material);
///     RenderTexture::SetActive(texture);
///     if (capture.IsReady())
///         capture.DrawFace(kCubeFacePositiveX);
///
/// The sky's shader knows where the sun is, but gets no colour for it: else its light would count twice. Afterwards the
/// device is as it was. Main thread only.
class SkyboxCaptureContext
{
public:
    SkyboxCaptureContext(GfxDevice& device, Material& material);
    SkyboxCaptureContext(const SkyboxCaptureContext&) = delete;
    ~SkyboxCaptureContext() { m_Device.SetUserBackfaceMode(m_WasMirrored); }

    /// Returns false, with a warning in the log, when the device was lost.
    bool IsReady() const { return m_Frame.IsDeviceReady(); }
    /// Clears the target, and draws what lies on that side.
    void DrawFace(CubeFace face);

private:
    GfxDevice& m_Device;
    Material& m_Material;
    const DeviceFrameScope m_Frame;
    const SavedCameraRenderState m_SavedState;
    const bool m_WasMirrored;
};

/// Where those who reflect the sky want it.
struct SkyboxCubeTarget
{
    Cubemap& cubemap; ///< readable
    bool isGamma = false;
};
/// Draws the sky into the cube, without its smaller levels. Returns false, and changes nothing, when it can't be drawn.
bool ProcessSkybox(Material* material, SkyboxCubeTarget& target);

/// Draws the sky, and hands over its sides one by one, as floating-point images. Returns false when it can't be drawn.
using TakeSkyboxFace = std::function<void(const Image& image, CubeFace face, bool isGamma)>;
bool ReadSkybox(Material& material, int size, const TakeSkyboxFace& take);

/// Works out the light that a sky gives. Returns false, and an empty probe, when it can't be drawn. Main thread only.
bool ComputeSkyboxAmbientProbe(Material* material, SphericalHarmonicsL2& probe);

/// Adds the light from one side, which is a square image of 8-bit or floating-point colours. All six sides make up the
/// whole.
void AddCubeFace(const ImageReference& image, CubeFace face, bool isGamma, SphericalHarmonicsL2& probe);
