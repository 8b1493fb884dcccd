/*
 * Draws a sky onto the six sides of a cube and reads the pictures back, either into a cubemap or
 * into images for a callback. Both ways borrow a temporary target, set up the device through
 * SkyboxCaptureContext, then activate, draw and read side by side. The ambient probe is built on
 * the second way: AddCubeFace turns pixels back into directions with the same axes that DrawFace
 * used for its view, and sums their light. A flag for gamma colours travels with the pixels, so
 * that whoever receives them knows whether to convert them.
 */
#include "Runtime/Lighting/Environment/SkyboxCapture.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/SkyboxRendering.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>
#include <cstring>
#include <numbers>

// --- Drawing ---

SkyboxCaptureContext::SkyboxCaptureContext(GfxDevice& device, Material& material)
    : m_Device(device)
    , m_Material(material)
    , m_Frame(device)
    , m_SavedState(device)
    , m_WasMirrored(device.GetUserBackfaceMode())
{
    // Without a frame the device is left unchanged here; callers have to ask IsReady before they
    // draw.
    if (!IsReady())
    {
        LogWarning("Failed to begin a new frame, ProcessSkybox will not render the skybox.");
        return;
    }
    device.SetSRGBWrite(true);
    device.SetUserBackfaceMode(true); // a cube's faces show the world mirrored, as cameras don't
    Matrix4x4f projection;
    // A square view of 90 degrees covers exactly one side of a cube. Both sky meshes lie about 1
    // to 1.73 from the origin, well between the planes.
    projection.SetPerspective(90, 1, 0.1F, 10);
    device.SetProjectionMatrix(projection);
    device.SetWorldMatrix(Matrix4x4f::identity);

    const Light* const sun = GetRenderSettings().FindSun(RuntimeScene::kDefaultCullingMask);
    // A light shines along its z axis, so the way to the sun is the reverse. A sky without a sun
    // gets a fixed direction. The 0 for w below marks a direction, not a place.
    const Vector3f toSun = sun ? sun->GetTransform().TransformDirection(-Vector3f::kZAxis) : -Vector3f::kZAxis;
    BuiltinShaderParams& constants = device.GetBuiltinParams();
    constants.SetVector(kShaderVecWorldSpaceLightPos0, Vector4f(toSun, 0));
    constants.SetVector(kShaderVecLightColor0, Vector4f(0, 0, 0, 0));
}

void SkyboxCaptureContext::DrawFace(CubeFace face)
{
    // Translates from the order of cube faces to that of the passes, which is front, back, right,
    // left, up, down. The first face, positive X, is pass 2: the right side.
    constexpr uint32_t kPasses[kCubeFaceCount] = {2, 3, 4, 5, 0, 1}; // of skies with a picture for each side
    const CubeFaceAxes& axes = kCubeFaceAxes[face];
    Matrix4x4f view;
    // The view looks along its negative z axis, hence the axis that points backwards.
    view.SetBasisTransposed(axes.columns, axes.rows, axes.back);
    m_Device.SetViewMatrix(view);
    m_Device.Clear(kGfxClearAll, ColorRGBAf(0, 0, 0, 0), 1, 0);
    if (IsSixSidedSkybox(m_Material))
        DrawSkyboxFace(m_Device, m_Material, kPasses[face]);
    else
        DrawSkyboxMesh(m_Device, m_Material);
}

namespace
{
/// A square to draw a sky into. Holds whatever it held before.
class BorrowedTarget
{
public:
    BorrowedTarget(int size, GraphicsFormat format)
        : m_Texture(RenderBufferManager::Get()->GetTempBuffer(size, size, kFormatD16_UNorm, format))
    {
    }
    BorrowedTarget(const BorrowedTarget&) = delete;
    ~BorrowedTarget() { RenderBufferManager::Get()->ReleaseTempBuffer(m_Texture); }

    /// Returns false when the device can't make it.
    bool Create() { return m_Texture && m_Texture->Create(); }
    void Activate() { RenderTexture::SetActive(m_Texture); }
    // True for sRGB textures, and for whatever is drawn while the project works in gamma space.
    bool IsGamma() const { return m_Texture->GetSRGB() || GetActiveColorSpace() == kGammaColorSpace; }

private:
    RenderTexture* const m_Texture;
};

bool CanDrawFloats()
{
    return GetGraphicsCaps().IsFormatSupported(kFormatRGBA16_SFloat, kUsageRender);
}

// Floats come first because they keep light brighter than 1. With 8 bits in linear space, sRGB
// storage leaves more steps for dark colours.
GraphicsFormat ChooseColorFormat()
{
    if (CanDrawFloats())
        return kFormatRGBA16_SFloat;
    return GetActiveColorSpace() == kLinearColorSpace ? kFormatRGBA8_SRGB : kFormatRGBA8_UNorm;
}
} // namespace

bool ProcessSkybox(Material* material, SkyboxCubeTarget& target)
{
    GfxDevice* const device = GetUncheckedGfxDevice();
    const int size = target.cubemap.GetDataWidth();
    if (!material || !device)
        return false;
    BorrowedTarget picture(size, ChooseColorFormat()); // given back when the device has another target again
    SkyboxCaptureContext capture(*device, *material);
    // Leaves before the cubemap or the flag in the target is touched.
    if (!capture.IsReady() || !picture.Create())
        return false;
    for (int face = 0; face < kCubeFaceCount; ++face)
    {
        // DrawFace clears and fills whatever target is active, so this comes first.
        picture.Activate();
        capture.DrawFace(CubeFace(face));
        target.cubemap.ReadPixels(face, 0, 0, size, size, 0, 0, !GetGraphicsCaps().m_UVStartsAtBottom, false);
    }
    target.isGamma = picture.IsGamma();
    return true;
}

bool ReadSkybox(Material& material, int size, const TakeSkyboxFace& take)
{
    GfxDevice* const device = GetUncheckedGfxDevice();
    if (!device)
        return false;
    // Declared before the capture, and so released after it, as in ProcessSkybox.
    BorrowedTarget picture(size, ChooseColorFormat());
    SkyboxCaptureContext capture(*device, material);
    if (!capture.IsReady() || !picture.Create())
        return false;
    // One image serves all six sides: a callback that wants to keep a side has to copy it.
    Image image(size, size, kFormatRGBA32_SFloat, kMemTempAlloc);
    image.ClearImage(ColorRGBAf(0, 0, 0, 0)); // devices that draw nothing read nothing back either
    for (int face = 0; face < kCubeFaceCount; ++face)
    {
        picture.Activate();
        capture.DrawFace(CubeFace(face));
        device->ReadbackImage(0, 0, size, size, image);
        if (!GetGraphicsCaps().m_UVStartsAtBottom)
            image.FlipImageY();
        take(image, CubeFace(face), picture.IsGamma());
    }
    return true;
}

bool ComputeSkyboxAmbientProbe(Material* material, SphericalHarmonicsL2& probe)
{
    constexpr int kSize = 64;
    probe.SetZero();
    // The material is checked before it is dereferenced. ReadSkybox can fail only before its first
    // side, so a failure leaves the probe at zero rather than half summed.
    return material && GetUncheckedGfxDevice() && CanDrawFloats() &&
           ReadSkybox(*material, kSize,
                      [&](const Image& image, CubeFace face, bool isGamma)
                      { AddCubeFace(image, face, isGamma, probe); });
}

// --- Light ---

static ColorRGBAf ReadColor(const uint8_t* pixel, GraphicsFormat format)
{
    ColorRGBAf color;
    if (format == kFormatRGBA32_SFloat)
        std::memcpy(color.GetPtr(), pixel, sizeof(color));
    else
        color = ColorRGBAf(pixel[0] / 255.0F, pixel[1] / 255.0F, pixel[2] / 255.0F, 1);
    return color;
}

void AddCubeFace(const ImageReference& image, CubeFace face, bool isGamma, SphericalHarmonicsL2& probe)
{
    // Images of other formats add nothing, and the probe stays as it was.
    const GraphicsFormat format = image.GetFormat();
    if (!image.IsValidImage() || (format != kFormatRGBA32_SFloat && format != kFormatRGBA8_UNorm))
        return;
    const CubeFaceAxes& axes = kCubeFaceAxes[face];
    const int size = image.GetWidth();
    const int pixelSize = format == kFormatRGBA32_SFloat ? 16 : 4;
    SphericalHarmonicsL2 light;
    float sum = 0;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
        {
            // From -1 to 1, in the middle of the pixel.
            const float u = (float(2 * x) + 1) / float(size) - 1;
            // With 64 pixels, the first one lies at 1 / 64 - 1 = -0.984 and the last at 127 / 64 -
            // 1 = 0.984.
            const float v = (float(2 * y) + 1) / float(size) - 1;
            const float squaredDistance = 1 + u * u + v * v;
            // Pixels near a corner are farther away and seen at a slant: their weight falls from 4
            // in the middle to about 0.77. The factor 4 cancels out in the division by the sum.
            const float weight = 4 / (squaredDistance * std::sqrt(squaredDistance)); // how large it looks
            ColorRGBAf color = ReadColor(image.GetRowPtr(y) + ptrdiff_t(x) * pixelSize, format);
            // Light adds up correctly in linear space only, so this has to happen before the
            // weighting.
            if (isGamma)
                color = GammaToLinearSpace(color);
            light.AddRadiance(Normalize(axes.columns * u + axes.rows * v - axes.back), color * weight);
            sum += weight;
        }
    // A sixth of the full sphere, about 2.094. Dividing by the sum of weights makes a side count
    // for just that at any resolution: a single pixel has weight 4 and is scaled by 2.094 / 4,
    // which gives 2.094 again.
    constexpr float kFaceSize = 4 * std::numbers::pi_v<float> / float(kCubeFaceCount);
    probe.AddWeighted(light, kFaceSize / sum);
}
