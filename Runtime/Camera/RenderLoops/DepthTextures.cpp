#include "Runtime/Camera/Batches/NodePasses.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Shadows/ShadowKeywords.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

// Textures that a camera draws before everything else, for shaders that ask how far something is away, or how it is
// turned.

static ProfilerMarker s_UpdateDepthTexture("UpdateDepthTexture", kProfilerRender);
static ProfilerMarker s_UpdateDepthNormalsTexture("UpdateDepthNormalsTexture", kProfilerRender);
static ProfilerMarker s_UpdateODSWorldTexture("UpdateODSWorldTexture", kProfilerRender);

namespace
{
/// One of these textures.
struct CameraTexture
{
    const char* name;
    ProfilerMarker& marker;
    GraphicsFormat colorFormat;
    ColorRGBAf background;
    CameraEvent before, after;
    // Shaders know the texture by both names.
    const char* property;
    const char* lastProperty;
};

/// Lends a texture as large as the camera's picture, with nothing in it. Returns null when the device can't have it.
RenderTexture* GetTempTexture(const Camera& camera, const CameraTexture& kind, bool isScaled)
{
    RenderTextureDesc desc = camera.GetPictureDesc();
    desc.colorFormat = kind.colorFormat;
    if (isScaled)
        desc.flags |= kRTFlagDynamicallyScalable;
    RenderTexture* const texture = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    if (!texture)
        return nullptr;
    texture->SetName(kind.name);
    texture->SetFilterMode(kTexFilterPoint);
    SetActiveForAllEyes(*texture);
    GetGfxDevice()->Clear(kGfxClearAll, kind.background, 1, 0);
    return texture;
}
} // namespace

/// Draws everything again. `draw` gets the scene's nodes drawn.
template <class Draw>
static void UpdateTexture(Camera& camera, RenderTexture*& texture, const CameraTexture& kind,
                          GlobalShaderProperties& shaderContext, uint32_t flags, const Draw& draw)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, kind.marker);
    RenderBufferManager::Get()->ReleaseTempBuffer(std::exchange(texture, nullptr));
    const RenderTexture* const target = camera.GetCurrentTargetTexture();
    texture = GetTempTexture(camera, kind, target ? target->GetUseDynamicScale() : camera.GetAllowDynamicResolution());
    if (!texture)
        return;
    camera.SetupRender(shaderContext, 0);
    camera.EnableSinglePassStereo(shaderContext, flags);
    DrawOcclusionMesh(camera);
    camera.ExecuteCommandBuffers(kind.before);
    draw();
    Camera::DisableSinglePassStereo(shaderContext, flags);
    device.SetOddNegativeScale(false);
    for (const char* property : {kind.property, kind.lastProperty})
        shaderContext.sheet.SetTexture(FastPropertyName(property), texture);
    camera.ExecuteCommandBuffers(kind.after);
}

/// Whether shadows of cascades are worked out for the whole picture before it is drawn. That takes its depth texture.
static bool NeedsScreenSpaceShadows(const CullResults& cull)
{
    const GraphicsSettings& settings = GetGraphicsSettings();
    return settings.GetCurrentTierSettings().useCascadedShadowMaps && settings.m_ScreenSpaceShadows.m_Mode != 0 &&
           cull.activeLights.hasShadowedDirectionalLight && AreShadowsEnabled();
}

void Camera::UpdateDepthTextures(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags)
{
    shaderContext.keywords.Disable(kBuiltinKeywordSoftParticlesOn);
    const bool hasSoftParticles = !m_Orthographic && GetQualitySettings().GetCurrent().softParticles;
    uint32_t mode = m_DepthTextureMode;
    if (CalculateRenderingPath() == kRenderPathDeferred)
        mode = (mode | kDepthTextureDepth) & ~uint32_t(kDepthTextureDepthNormals); // the G-buffer has the normals
    else if (NeedsScreenSpaceShadows(cull))
        mode |= kDepthTextureDepth;
    if (!(mode & (kDepthTextureDepth | kDepthTextureDepthNormals)) || !GetGraphicsCaps().m_HasDepthTextures ||
        !IsValidToRender())
        return;

    SharedRendererScene& scene = cull.GetOrCreateSharedRendererScene();
    if (mode & kDepthTextureDepth)
    {
        shaderContext.keywords.Set(kBuiltinKeywordSoftParticlesOn, hasSoftParticles);
        const CameraTexture kind = {"Camera DepthTexture", s_UpdateDepthTexture,     kFormatNone,
                                    ColorRGBAf::kWhite,    kBeforeDepthTexture,      kAfterDepthTexture,
                                    "_CameraDepthTexture", "_LastCameraDepthTexture"};
        UpdateTexture(*this, m_DepthTexture, kind, shaderContext, flags,
                      [&]
                      {
                          // Shadow casters without any bias.
                          GetGfxDevice()->GetBuiltinParams().SetVector(kShaderVecLightShadowBias, Vector4f(0, 0, 0, 0));
                          DisableShadowKeywords(shaderContext.keywords);
                          shaderContext.keywords.Enable(kBuiltinKeywordShadowsDepth);
                          DrawNodePasses(scene, {cull.replacementShader, cull.replacementTag}, kPassesForDepth,
                                         GetWorldToCameraMatrix(), shaderContext);
                          DisableShadowKeywords(shaderContext.keywords);
                      });
    }
    const BuiltinShaderSettings& depthNormals = GetGraphicsSettings().m_DepthNormals;
    const Shader* const shader = depthNormals.m_Shader;
    if ((mode & kDepthTextureDepthNormals) && depthNormals.m_Mode != 0 && shader)
    {
        const CameraTexture kind = {"Camera DepthNormalsTexture", s_UpdateDepthNormalsTexture,
                                    kFormatRGBA8_UNorm,           ColorRGBAf(0.5F, 0.5F, 1, 1),
                                    kBeforeDepthNormalsTexture,   kAfterDepthNormalsTexture,
                                    "_CameraDepthNormalsTexture", "_LastCameraDepthNormalsTexture"};
        UpdateTexture(*this, m_DepthNormalsTexture, kind, shaderContext, flags,
                      [&]
                      {
                          DrawNodePasses(scene, {shader, GetShaderTagID("RenderType")}, kPassesForReplacement,
                                         GetWorldToCameraMatrix(), shaderContext);
                      });
    }
    if (m_CurrentTargetTexture)
        RenderTexture::SetActive(m_CurrentTargetTexture);
}

static Shader* FindODSWorldShader()
{
    if (Shader* const shader = GetShaderNameRegistry().FindShader("Hidden/Internal-ODSWorldTexture"))
        return shader;
    LogError("Unable to find ODSWorldTexture shader");
    return GetShaderNameRegistry().FindShader("Diffuse");
}

void Camera::UpdateODSWorldTexture(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags)
{
    const CameraTexture kind = {"Camera ODSWorldTexture", s_UpdateODSWorldTexture,    kFormatRGBA32_SFloat,
                                ColorRGBAf::kBlack,       kBeforeDepthNormalsTexture, kAfterDepthNormalsTexture,
                                "_CameraODSWorldTexture", "_CameraODSWorldTexture"};
    UpdateTexture(*this, m_ODSWorldTexture, kind, shaderContext, flags,
                  [&]
                  {
                      if (const Shader* const shader = FindODSWorldShader())
                          DrawNodePasses(cull.GetOrCreateSharedRendererScene(), {shader, GetShaderTagID("RenderType")},
                                         kPassesForReplacement, GetWorldToCameraMatrix(), shaderContext);
                  });
}
