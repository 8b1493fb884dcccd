#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeRendering.h"

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Blits/CubemapBlits.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

// --- Textures ---

static int32_t GetWantedSize(const ReflectionProbe& probe)
{
    const RenderTexture* const target = probe.GetTargetTexture();
    return target ? target->GetDataWidth() : probe.m_Resolution;
}

RenderTextureDesc GetReflectionProbeTextureDesc(const ReflectionProbe& probe)
{
    const GraphicsFormat hdrFormat = GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatHDR);
    const RenderTexture* const target = probe.GetTargetTexture();
    RenderTextureDesc desc;
    desc.width = desc.height =
        std::clamp(GetWantedSize(probe), ReflectionProbe::kSmallestResolution, ReflectionProbe::kLargestResolution);
    desc.colorFormat = probe.m_HDR && IsIEEE754Format(hdrFormat)
                           ? hdrFormat
                           : GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatLDR);
    desc.depthStencilFormat = kFormatNone;
    desc.dimension = probe.m_Type == kReflectionProbeCube ? kTexDimCube : kTexDim2D;
    desc.flags &= ~kRTFlagAutoGenerateMips;
    if (!target || target->HasMipMap())
        desc.flags |= kRTFlagMipMap;
    return desc;
}

RenderTexture* CreateReflectionProbeTexture(const ReflectionProbe& probe)
{
    const int32_t size = GetWantedSize(probe);
    if (size < ReflectionProbe::kSmallestResolution)
        LogWarning("The minimum cubemap resolution is %d. The Reflection Probe '%s' will use this resolution instead "
                   "when baking the cubemap.",
                   ReflectionProbe::kSmallestResolution, probe.GetName());
    if (size > ReflectionProbe::kLargestResolution)
        LogWarning("The maximum cubemap resolution is %d. The Reflection Probe '%s' will use this resolution instead "
                   "when baking the cubemap.",
                   ReflectionProbe::kLargestResolution, probe.GetName());
    auto* const texture = CreateEngineObject<RenderTexture>(kHiddenAndNeverSaved);
    texture->SetName(probe.GetName());
    texture->SetRenderTextureDesc(GetReflectionProbeTextureDesc(probe));
    texture->SetAnisoLevel(0);
    if (texture->HasMipMap())
        texture->SetFilterMode(kTexFilterTrilinear);
    texture->Create();
    return texture;
}

// --- Taking the pictures ---

static int s_CaptureCount;

bool IsCapturingReflections()
{
    return s_CaptureCount > 0;
}

namespace
{
/// Shadows reach as far as the probe says.
class ProbeShadowDistance
{
public:
    explicit ProbeShadowDistance(const ReflectionProbe& probe) : m_Saved(GetQualitySettings().GetShadowDistance())
    {
        GetQualitySettings().SetShadowDistanceTemporary(probe.m_ShadowDistance);
    }
    ProbeShadowDistance(const ProbeShadowDistance&) = delete;
    ~ProbeShadowDistance() { GetQualitySettings().SetShadowDistanceTemporary(m_Saved); }

private:
    const float m_Saved;
};

void SetUpCamera(Camera& camera, const ReflectionProbe& probe, const Vector3f& position, const Quaternionf& rotation)
{
    ColorRGBAf background(ColorRGBA32(probe.m_BackGroundColor));
    background.a = 1;
    camera.GetTransform().SetPositionAndRotation(position, rotation);
    camera.m_OcclusionCulling = probe.m_UseOcclusionCulling;
    camera.SetOrthographic(probe.m_Type == kReflectionProbeFlat);
    camera.SetNear(probe.m_NearClip);
    camera.SetFar(probe.m_FarClip);
    camera.SetClearFlags(probe.m_ClearFlags);
    camera.SetBackgroundColor(background);
    camera.SetCullingMask(probe.m_CullingMask.m_Bits);
}

void RenderCubeProbeFaces(const ReflectionProbe& probe, Camera& camera, RenderTexture& cube, uint32_t faceMask)
{
    const ProbeShadowDistance shadowDistance(probe);
    cube.DiscardContents(faceMask == ReflectionProbes::kAllFaces, true);
    SetUpCamera(camera, probe, probe.GetTransform().GetPosition(), Quaternionf::kIdentity);
    camera.SetHDR(IsIEEE754Format(cube.GetColorFormat()));
    camera.SetAspect(1);
    ++s_CaptureCount;
    camera.RenderToCubemap(&cube, faceMask, kStereoEyeMono);
    --s_CaptureCount;
}

/// Takes a picture of what lies before the probe, as large as its transform is scaled.
void RenderFlatProbe(const ReflectionProbe& probe, Camera& camera, RenderTexture& picture)
{
    constexpr float kSmallestSize = 0.01F;
    const ProbeShadowDistance shadowDistance(probe);
    const Transform& transform = probe.GetTransform();
    const Matrix4x4f matrix = transform.GetLocalToWorldMatrix();
    const Vector3f scale = transform.GetWorldScaleLossy();
    const float width = std::max(scale.x, kSmallestSize), height = std::max(scale.y, kSmallestSize);
    Quaternionf rotation = Quaternionf::kIdentity;
    LookRotationToQuaternion(-matrix.GetAxis(2), -matrix.GetAxis(1), rotation);
    SetUpCamera(camera, probe, matrix.GetPosition() + matrix.GetAxis(2) * probe.m_NearClip, rotation);
    camera.SetNormalizedViewportRect(Rectf(0, 0, 1, 1));
    camera.SetOrthographicSize(height);
    camera.SetAspect(width / height);
    camera.SetTargetTexture(&picture);
    camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
    camera.SetTargetTexture(nullptr);
}
} // namespace

void ReflectionProbeRenderContext::RenderProbe(const ReflectionProbe& probe, Camera& camera, uint32_t faceMask)
{
    if (probe.m_Type == kReflectionProbeCube)
        RenderCubeProbeFaces(probe, camera, *faces, faceMask);
    else if (probe.m_Type == kReflectionProbeFlat)
        RenderFlatProbe(probe, camera, *faces);
}

// --- And then ---

void ReflectionProbeRenderContext::Convolve(int part)
{
    if (!faces->HasMipMap() || desc.dimension != kTexDimCube)
        return;
    constexpr ConvolutionStep kParts[] = {{.firstMip = 1, .lastMip = 1, .skipsSeedCopy = true},
                                          {.firstMip = 2, .skipsSeedCopy = true, .finishes = true}};
    ConvolveReflectionCubemap(faces, scratch, kParts[part]);
}

void ReflectionProbeRenderContext::CopyTo(RenderTexture& target) const
{
    if (desc.dimension == kTexDimCube)
    {
        BlendCubemap(faces, faces, 1, &target);
        return;
    }
    Graphics::BlitCopy(faces, &target);
    if (target.HasMipMap())
        target.GenerateMips();
}
