#include "Runtime/Camera/Blits/CubemapBlits.h"

#include "Runtime/Camera/Blits/BlitMaterials.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <cmath>

namespace
{
const FastPropertyName s_MainTex("_MainTex"), s_Texel("_Texel"), s_Level("_Level"), s_Scale("_Scale"),
    s_Radius("_Radius"), s_TexA("_TexA"), s_TexB("_TexB"), s_Value("_value");

constexpr float kFaceDepthStep = 1.0F / 65536;

/// The directions at the corners of a face: lower left, upper left, upper right, lower right.
void DrawCubeFaceQuad(GfxDevice& device, uint32_t channels, uint32_t face, float depth)
{
    static constexpr Vector3f kDirections[kCubeFaceCount][4] = {
        {{1, 1, 1}, {1, -1, 1}, {1, -1, -1}, {1, 1, -1}}, {{-1, 1, -1}, {-1, -1, -1}, {-1, -1, 1}, {-1, 1, 1}},
        {{-1, 1, -1}, {-1, 1, 1}, {1, 1, 1}, {1, 1, -1}}, {{-1, -1, 1}, {-1, -1, -1}, {1, -1, -1}, {1, -1, 1}},
        {{-1, 1, 1}, {-1, -1, 1}, {1, -1, 1}, {1, 1, 1}}, {{1, 1, -1}, {1, -1, -1}, {-1, -1, -1}, {-1, 1, -1}}};
    const Vector3f corners[] = {{0, 0, depth}, {0, 1, depth}, {1, 1, depth}, {1, 0, depth}};
    device.ImmediateBegin(kPrimitiveQuads, channels);
    device.ImmediateVertices(corners, kDirections[face], nullptr, 4);
    device.ImmediateEnd();
}

/// Draws levels of cubes, face by face.
class CubeDrawing
{
public:
    explicit CubeDrawing(const RenderTexture& target) : m_Device(*GetGfxDevice()), m_SavedMatrices(m_Device)
    {
        LoadFullScreenOrthoMatrix(m_Device);
        m_Device.SetSRGBWrite(target.GetSRGB());
    }
    ~CubeDrawing() { RenderTexture::SetActive(nullptr); }

    void DrawFace(RenderTexture& target, int32_t mip, uint32_t face, Material& material,
                  const ShaderPropertySheet& properties)
    {
        RenderTexture::SetActive(&target, mip, int32_t(face), 0, kSetTargetDropColor | kSetTargetDropDepth);
        const uint32_t channels = material.SetPass(0);
        if (channels == Material::kCannotBeSet)
            return;
        m_Device.SetShaderPropertiesCopied(properties);
        DrawCubeFaceQuad(m_Device, channels, face, m_Depth);
        m_Depth -= kFaceDepthStep; // in front of what was drawn before
    }

private:
    GfxDevice& m_Device;
    const SavedDeviceMatrices m_SavedMatrices;
    float m_Depth = 1 - kFaceDepthStep;
};
} // namespace

bool BlendCubemap(const Texture* first, const Texture* second, float blend, RenderTexture* target)
{
    Material* material = GetBlitMaterial(kBlitMaterialCubeBlend);
    if (!material)
        return false;
    if (!target || !target->Create())
        return true;
    material->SetTexture(s_TexA, first);
    material->SetTexture(s_TexB, second);
    material->SetFloat(s_Value, std::clamp(blend, 0.0F, 1.0F));
    CubeDrawing drawing(*target);
    const bool drawsAllMips = target->HasMipMap() && !target->GetDescriptor().HasFlag(kRTFlagAutoGenerateMips);
    for (int32_t mip = 0; mip < (drawsAllMips ? target->GetMipmapCount() : 1); ++mip)
    {
        ShaderPropertySheet properties(kMemTempAlloc);
        properties.SetFloat(s_Level, float(mip));
        for (uint32_t face = 0; face < kCubeFaceCount; ++face)
            drawing.DrawFace(*target, mip, face, *material, properties);
    }
    for (const FastPropertyName name : {s_TexA, s_TexB}) // or they would stay in memory until the next time
        material->SetTexture(name, nullptr);
    return true;
}

// --- Blurred reflections ---

namespace
{
/// The level of the blurred chain that a level of the finished one shows: about 1 + log2 of how far the reflection
/// spreads, in pixels.
float GetBlurLevel(int32_t probeSize, int32_t mip)
{
    constexpr float kSmallestLevel = 7;
    if (probeSize >> (mip - 1) < 4)
        return kSmallestLevel;
    const float spread = 2.0F * float(probeSize) * std::pow(float(mip) / 6, 1.9F);
    if (spread < 1)
        return -1;
    const int exponent = std::min(std::ilogb(spread), 8);
    return float(exponent - 1) + std::ldexp(spread, -exponent) - 1;
}

class Convolution
{
public:
    Convolution(RenderTexture& probe, RenderTexture& scratch, const ConvolutionStep& step, Material& copy,
                Material& blur)
        : m_Probe(probe), m_Scratch(scratch), m_Step(step), m_Copy(copy), m_Blur(blur), m_Drawing(scratch)
    {
    }

    bool Run()
    {
        const bool hasSmallest = BlurLevels();
        return hasSmallest && m_Step.finishes ? Finish() : GatherLevels();
    }

private:
    int32_t GetWidth() const { return m_Probe.GetDataWidth(); }
    bool IsWanted(int32_t mip) const { return uint32_t(mip) >= m_Step.firstMip && uint32_t(mip) <= m_Step.lastMip; }
    bool HasLastFace() const { return m_Step.faceMask >> (kCubeFaceCount - 1) & 1; }

    void DrawLevel(RenderTexture& target, int32_t mip, Material& material, const ShaderPropertySheet& properties)
    {
        for (uint32_t face = 0; face < kCubeFaceCount; ++face)
            if (m_Step.faceMask >> face & 1)
                m_Drawing.DrawFace(target, mip, face, material, properties);
    }
    void CopyLevel(RenderTexture& target, int32_t mip, const RenderTexture& source, float level)
    {
        ShaderPropertySheet properties(kMemTempAlloc);
        properties.SetTexture(s_MainTex, &source);
        properties.SetFloat(s_Level, level);
        DrawLevel(target, mip, m_Copy, properties);
    }

    /// Odd levels go into the scratch texture, even ones into the probe's, since no texture can be read while it is
    /// drawn into. Returns whether the smallest level was among them.
    bool BlurLevels()
    {
        bool hasSmallest = false;
        for (int32_t mip = 1; GetWidth() >> mip >= 1; ++mip)
        {
            const int32_t size = GetWidth() >> mip;
            if (uint32_t(mip) + 1 == m_Step.firstMip && mip % 2 == 1 && !m_Step.skipsSeedCopy && &m_Scratch != &m_Probe)
                CopyLevel(m_Scratch, mip, m_Probe, float(mip));
            if (uint32_t(mip) <= m_Step.lastMip)
                hasSmallest = size == 1;
            if (!IsWanted(mip))
                continue;
            const bool isOdd = mip % 2 == 1;
            ShaderPropertySheet properties(kMemTempAlloc);
            properties.SetTexture(s_MainTex, isOdd ? &m_Probe : &m_Scratch);
            properties.SetFloat(s_Texel, 1.0F / float(size));
            properties.SetFloat(s_Scale, 1);
            properties.SetFloat(s_Radius, 3);
            properties.SetFloat(s_Level, float(mip - 1));
            DrawLevel(isOdd ? m_Scratch : m_Probe, mip, m_Blur, properties);
        }
        return hasSmallest;
    }

    /// All levels are in the probe's texture then.
    bool GatherLevels()
    {
        bool isComplete = false;
        for (int32_t mip = 1; &m_Scratch != &m_Probe && GetWidth() >> mip >= 1; mip += 2)
            if (IsWanted(mip))
            {
                CopyLevel(m_Probe, mip, m_Scratch, float(mip));
                isComplete = GetWidth() >> mip == 1 && HasLastFace();
            }
        return isComplete;
    }

    bool Finish()
    {
        for (int32_t mip = 0; GetWidth() >> mip >= 1; ++mip)
            if (uint32_t(mip) < m_Step.firstMip || mip % 2 == 0)
                CopyLevel(m_Scratch, mip, m_Probe, float(mip));
        m_Scratch.SetFilterMode(kTexFilterTrilinear);
        for (int32_t mip = 1; GetWidth() >> mip >= 1; ++mip)
            CopyLevel(m_Probe, mip, m_Scratch, GetBlurLevel(GetWidth(), mip));
        return HasLastFace();
    }

    RenderTexture& m_Probe;
    RenderTexture& m_Scratch;
    const ConvolutionStep& m_Step;
    Material& m_Copy;
    Material& m_Blur;
    CubeDrawing m_Drawing;
};
} // namespace

ConvolutionResult ConvolveReflectionCubemap(RenderTexture* probe, RenderTexture* scratch, const ConvolutionStep& step)
{
    if (!probe || !scratch)
        return kConvolutionFailed;
    Material* copy = GetBlitMaterial(kBlitMaterialCubeCopy);
    Material* blur = GetBlitMaterial(kBlitMaterialCubeBlur);
    if (!copy || !blur)
        return kConvolutionFailed;

    probe->SetFilterMode(kTexFilterPoint);
    scratch->SetFilterMode(kTexFilterPoint);
    GfxDevice& device = *GetGfxDevice();
    const bool beginsFrame = !device.IsInsideFrame();
    if (beginsFrame)
        device.BeginFrame();
    const bool isDone = Convolution(*probe, *scratch, step, *copy, *blur).Run();
    if (isDone)
        probe->SetFilterMode(kTexFilterTrilinear);
    if (beginsFrame)
        device.EndFrame();
    return isDone ? kConvolutionDone : kConvolutionUnfinished;
}
