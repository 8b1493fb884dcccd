/*
 * Fills a cube of linear float texels with the light around a scene, either at once or over
 * several frames. ComputeEnvironmentCubemap reads the sky and waits for it, or paints the faces
 * with the ambient colours. EnvironmentReadback draws the sky into a temporary cube in Start, is
 * polled, and writes the texels in Finish. Both ways pass a sky through ConvertFace, so its texels
 * come out in the same form.
 */
#include "Modules/GlobalIllumination/Inputs/EnvironmentLighting.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/SkyboxCapture.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>

// Faces lie one after another: at a resolution of 8 a face takes 8 * 8 * 4 = 256 floats, so face 2
// begins at float 512.
static float* GetFace(float* texels, uint32_t resolution, int face)
{
    return texels + size_t(face) * resolution * resolution * 4;
}

static void FillFace(float* texels, uint32_t resolution, int face, const ColorRGBAf& gammaColor)
{
    const ColorRGBAf color = GammaToLinearSpace(gammaColor);
    float* texel = GetFace(texels, resolution, face);
    for (uint32_t i = 0; i < resolution * resolution; ++i)
        texel = std::copy_n(color.GetPtr(), 4, texel);
}

/// The scene's intensity counts as screens show it.
static void ConvertFace(const ImageReference& image, bool isGamma, float* texel)
{
    const float intensity = GetRenderSettings().GetAmbientIntensity();
    for (int y = 0; y < image.GetHeight(); ++y)
    {
        const auto* row = reinterpret_cast<const float*>(image.GetRowPtr(y));
        // The product is formed in gamma space: a linear 1 at intensity 2 ends up well above 2.
        // Alpha is set to 1 and takes no part in this.
        for (int i = 0; i < image.GetWidth() * 4; ++i)
            *texel++ = i % 4 == 3 ? 1 : GammaToLinearSpace((isGamma ? row[i] : LinearToGammaSpace(row[i])) * intensity);
    }
}

bool ComputeEnvironmentCubemap(uint32_t resolution, float* texels)
{
    const RenderSettings& settings = GetRenderSettings();
    if (settings.UsesSkyboxAmbient())
        return ReadSkybox(*settings.GetSkyboxMaterial(), int(resolution),
                          [&](const Image& image, CubeFace face, bool isGamma)
                          { ConvertFace(image, isGamma, GetFace(texels, resolution, face)); });
    // Modes other than trilight give all six faces the sky colour. With trilight the top gets the
    // sky colour, the bottom the ground colour and the four sides the equator colour.
    const bool isOneColor = settings.GetAmbientMode() != kAmbientTrilight;
    for (int face = 0; face < kCubeFaceCount; ++face)
        FillFace(texels, resolution, face,
                 isOneColor || face == kCubeFacePositiveY ? settings.GetAmbientSkyColor()
                 : face == kCubeFaceNegativeY             ? settings.GetAmbientGroundColor()
                                                          : settings.GetAmbientEquatorColor());
    return true;
}

// --- Without waiting ---

static RenderTexture* GetTempCube(uint32_t resolution)
{
    const bool canDrawFloats = GetGraphicsCaps().IsFormatSupported(kFormatRGBA16_SFloat, kUsageRender);
    RenderTextureDesc desc;
    desc.width = desc.height = int32_t(resolution);
    desc.dimension = kTexDimCube;
    desc.depthStencilFormat = kFormatD16_UNorm;
    // The 8-bit formats cut off what is brighter than 1, so they are the second choice. In linear
    // colour space the sRGB one spends its few steps where the eye sees them best.
    desc.colorFormat = canDrawFloats                                ? kFormatRGBA16_SFloat
                       : GetActiveColorSpace() == kLinearColorSpace ? kFormatRGBA8_SRGB
                                                                    : kFormatRGBA8_UNorm;
    return RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
}

static bool DrawSky(Material& sky, RenderTexture& cube)
{
    SkyboxCaptureContext capture(*GetGfxDevice(), sky);
    if (!capture.IsReady() || !cube.Create())
        return false;
    for (int face = 0; face < kCubeFaceCount; ++face)
    {
        RenderTexture::SetActive(&cube, 0, face);
        capture.DrawFace(CubeFace(face));
    }
    return true;
}

bool EnvironmentReadback::Start(const Hash128& environment, uint32_t resolution)
{
    Material* const sky = GetRenderSettings().GetSkyboxMaterial();
    RenderTexture* const cube = sky ? GetTempCube(resolution) : nullptr;
    if (!cube)
        return false;
    m_Format = cube->GetColorFormat();
    // Kept for ConvertFace in Finish, when the cube is long gone. An sRGB cube counts as gamma
    // even if the project works in linear colour space.
    m_IsGamma = cube->GetSRGB() || GetActiveColorSpace() == kGammaColorSpace;
    const TextureRegion faces = TextureRegion::OfLevel(*cube, 0);
    m_Data.Init(ValidateTextureReadback(cube, faces, m_Format), kMemGI);
    const bool isStarted =
        DrawSky(*sky, *cube) && m_Data.RequestTexture(*cube, faces, m_Format) != kAsyncReadbackFailed;
    // Reached on success and on failure, so the cube goes back whenever there was one.
    RenderBufferManager::Get()->ReleaseTempBuffer(cube);
    if (!isStarted)
        return false;
    // Written last, because a resolution other than 0 is what makes the readback count as busy. A
    // failure above thus leaves it idle.
    m_Environment = environment;
    m_Resolution = resolution;
    return true;
}

EnvironmentReadback::Status EnvironmentReadback::Poll()
{
    if (IsIdle())
        return kIdle;
    switch (m_Data.Update())
    {
    case kAsyncReadbackDone:
        return kReady;
    case kAsyncReadbackPending:
        return kPending;
    default:
        // A failure is reported once: after this the next Poll returns kIdle.
        Reset();
        return kFailed;
    }
}

void EnvironmentReadback::Finish(float* texels)
{
    const int size = int(m_Resolution);
    Image image(size, size, kFormatRGBA32_SFloat, kMemTempAlloc);
    for (int face = 0; face < kCubeFaceCount; ++face)
    {
        // A layer of 512 bytes with 8 rows gives 64 bytes a row. While the readback is idle
        // m_Resolution is 0, so Finish may be called only after Poll has returned kReady.
        const int rowBytes = int(m_Data.GetLayerSize() / m_Resolution);
        // Turns the cube's format into four floats a texel, the layout that ConvertFace reads.
        image.BlitImageAt(0, 0, ImageReference(size, size, rowBytes, m_Format, m_Data.GetLayerData(uint32_t(face))));
        ConvertFace(image, m_IsGamma, GetFace(texels, m_Resolution, face));
    }
    Reset();
}

void EnvironmentReadback::Reset()
{
    m_Data.Release();
    m_Environment.Reset();
    m_Resolution = 0;
}
