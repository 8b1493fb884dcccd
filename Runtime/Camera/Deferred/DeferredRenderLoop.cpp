#include "Runtime/Camera/Deferred/DeferredRenderLoop.h"

#include "Runtime/Camera/Batches/NodePasses.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/Deferred/GBufferPass.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderLoops/ForwardShadows.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Culling/PerObjectLists.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <iterator>

namespace
{
ProfilerMarker s_GBuffer("RenderDeferred.GBuffer", kProfilerRender);
ProfilerMarker s_Reflections("RenderDeferred.Reflections", kProfilerRender);
ProfilerMarker s_ReflectionsToEmissive("RenderDeferred.ReflectionsToEmissive", kProfilerRender);
ProfilerMarker s_Lighting("RenderDeferred.Lighting", kProfilerRender);
ProfilerMarker s_FinalPass("RenderDeferred.FinalPass", kProfilerRender);
ProfilerMarker s_CombineDepthNormals("RenderDeferred.CombineDepthNormals", kProfilerRender);
ProfilerMarker s_CopyDepth("RenderDeferred.CopyDepth", kProfilerRender);
ProfilerMarker s_ForwardDepth("RenderDeferred.ForwardObjectsIntoDepth", kProfilerRender);
ProfilerMarker s_ForwardDepthNormals("RenderDeferred.ForwardObjectsIntoDepthNormals", kProfilerRender);

// They live as long as the project's shaders are used.
PPtr<Material> s_ShadingMaterial, s_ReflectionsMaterial, s_DepthNormalsMaterial;

// Colour, reflection, direction, light; then baked shadows, where some light has them.
constexpr uint32_t kDirectionTarget = 2, kLightTarget = 3, kShadowMaskTarget = 4, kMostTargets = 5;

Material* GetMaterial(const BuiltinShaderSettings& settings, PPtr<Material>& material, int32_t minPassCount)
{
    if (settings.m_Mode == 0)
        return nullptr;
    EnsureBuiltinShaderMaterial(settings.m_Shader, material, minPassCount);
    return material;
}

/// One deferred render of a camera.
class DeferredRender
{
public:
    DeferredRender(RenderLoopContext& context, const CullResults& cull, Material& shading);

    DeferredRenderResult Run();

private:
    bool GetTempTargets();
    RenderTexture* GetTempTexture(uint32_t type, GraphicsFormat format, const char* name, uint32_t vrUsage = 0);
    void RenderGBuffer(GBufferPass& gBuffer);
    void RenderReflections();
    void RenderReflection(const Vector4f& boxMin, const Vector4f& boxMax, const Vector4f& position, float blendDistance,
                          TextureID texture, const Vector4f& decodeValues);
    void RenderLights(const ForwardShadows& shadows);
    void RenderLight(const ActiveLight& light);
    void RenderFinalPass();
    RenderTexture* CombineDepthNormals();

    /// Draws over a part of the image, where the stencil is like this. Shaders get the way to each corner.
    void DrawQuad(Material& material, int32_t pass, const ScreenParts& parts, uint32_t stencilMask, uint32_t stencil);
    void SetBlending(Material& material, BlendMode source, BlendMode destination);
    void SetTarget(RenderTexture& texture);
    void SetProperty(const char* name, const Vector4f& value)
    {
        m_Properties.sheet.SetVector(FastPropertyName(name), value);
    }

    RenderLoopContext& m_Context;
    const CullResults& m_Cull;
    Camera& m_Camera;
    CameraStackState& m_Stack;
    GfxDevice& m_Device;
    GlobalShaderProperties& m_Properties;
    Material& m_Shading;
    Material* const m_Reflecting;
    const DeferredLayers m_Layers;
    RenderTexture* const m_Target;
    const int32_t m_Slice; // of all targets
    RenderTexture* m_Targets[kMostTargets] = {};
    const uint32_t m_TargetCount;
};
} // namespace

DeferredRender::DeferredRender(RenderLoopContext& context, const CullResults& cull, Material& shading)
    : m_Context(context)
    , m_Cull(cull)
    , m_Camera(context.m_Camera)
    , m_Stack(*GetRenderManager().GetCurrentStackState())
    , m_Device(*GetGfxDevice())
    , m_Properties(GetGlobalShaderProperties())
    , m_Shading(shading)
    , m_Reflecting(GetMaterial(GetGraphicsSettings().m_DeferredReflections, s_ReflectionsMaterial, 2))
    , m_Layers(cull.activeLights)
    , m_Target(m_Camera.GetCurrentTargetTexture())
    , m_Slice(GetSliceOfEye(m_Camera, m_Target))
    , m_TargetCount(cull.activeLights.HasShadowMaskLight() && CanStoreShadowMasks() ? kMostTargets : kShadowMaskTarget)
{
}

// --- Targets ---

RenderTexture* DeferredRender::GetTempTexture(uint32_t type, GraphicsFormat format, const char* name, uint32_t vrUsage)
{
    RenderTextureDesc desc;
    desc.vrUsage = vrUsage;
    desc.width = desc.height = -1;
    desc.colorFormat = format;
    desc.depthStencilFormat = kFormatNone;
    desc.flags &= ~uint32_t(kRTFlagAutoGenerateMips);
    RenderTexture* const texture = m_Stack.GetBuiltinTemporaryRT(type, desc);
    if (!texture)
        return nullptr;
    texture->SetName(name);
    texture->SetFilterMode(kTexFilterPoint);
    texture->Create();
    return texture;
}

bool DeferredRender::GetTempTargets()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const GraphicsFormat color = caps.GetDefaultGraphicsFormat(kDefaultFormatLDR);
    const GraphicsFormat linear = GetLinearFormat(color);
    const GraphicsFormat fine =
        caps.IsFormatSupported(kFormatRGB10A2_UNorm, kUsageRender) ? kFormatRGB10A2_UNorm : linear;
    const GraphicsFormat formats[] = {color, color, fine, fine, linear};
    constexpr uint32_t kTypes[] = {kBuiltinRTGBuffer0, kBuiltinRTGBuffer1, kBuiltinRTGBuffer2, kBuiltinRTGBuffer3,
                                   kBuiltinRTGBuffer4};
    for (uint32_t i = 0; i < m_TargetCount; ++i)
    {
        const bool isCameraTarget = i == kLightTarget && m_Camera.m_UsingHDR;
        m_Targets[i] = isCameraTarget ? m_Target : GetTempTexture(kTypes[i], formats[i], "Deferred GBuffer");
    }
    return std::all_of(m_Targets, m_Targets + m_TargetCount,
                       [](const RenderTexture* texture) { return texture != nullptr; });
}

void DeferredRender::SetTarget(RenderTexture& texture)
{
    const RenderSurfaceHandle color = texture.GetColorSurface();
    RenderTexture::SetRenderTargets(1, &color, m_Target->GetDepthSurface(), &texture, 0, -1, m_Slice, 0);
}

// --- Quads ---

void DeferredRender::SetBlending(Material& material, BlendMode source, BlendMode destination)
{
    static const FastPropertyName s_Source("_SrcBlend"), s_Destination("_DstBlend");
    material.SetFloat(s_Source, source);
    material.SetFloat(s_Destination, destination);
}

void DeferredRender::DrawQuad(Material& material, int32_t pass, const ScreenParts& parts, uint32_t stencilMask,
                              uint32_t stencil)
{
    const uint32_t channels = material.SetPass(pass, m_Properties, 0);
    if (channels == Material::kCannotBeSet)
        return;
    GfxStencilState state;
    state.enabled = true;
    state.readMask = uint8_t(stencilMask);
    state.front.function = state.back.function = kFuncEqual;
    m_Device.SetStencilState(m_Device.CreateStencilState(state), int32_t(stencil));
    m_Device.SetDepthState(m_Device.CreateDepthState({.depthWrite = false, .depthFunc = kFuncAlways}));
    m_Device.SetRasterState(m_Device.CreateRasterState({.cullMode = kCullOff}));

    DrawScreenQuad(m_Device, m_Camera, parts, channels);
}

// --- Steps ---

void DeferredRender::RenderGBuffer(GBufferPass& gBuffer)
{
    const DeviceSample sample(m_Device, s_GBuffer);
    // The texture for lit colours begins with the background; the others with nothing.
    m_Camera.Clear();
    DrawOcclusionMesh(m_Camera); // has one colour: into several targets it would write something undefined
    if (m_TargetCount > kShadowMaskTarget)
    {
        SetTarget(*m_Targets[kShadowMaskTarget]);
        m_Device.Clear(kGfxClearColor, ColorRGBAf::kWhite, 1, 0);
    }
    RenderSurfaceHandle surfaces[kMostTargets];
    std::transform(m_Targets, m_Targets + m_TargetCount, surfaces,
                   [](const RenderTexture* texture) { return texture->GetColorSurface(); });
    const uint32_t ownCount = m_Camera.m_UsingHDR ? kLightTarget : kLightTarget + 1;
    const auto setTargets = [&](uint32_t count)
    { RenderTexture::SetRenderTargets(count, surfaces, m_Target->GetDepthSurface(), m_Targets[0], 0, -1, m_Slice, 0); };
    setTargets(ownCount);
    m_Device.Clear(kGfxClearColor | kGfxClearStencil, ColorRGBAf::kClear, 1, 0);
    if (ownCount < m_TargetCount)
        setTargets(m_TargetCount);

    m_Device.SetViewMatrix(m_Context.m_WorldToCamera);
    m_Camera.ExecuteCommandBuffers(kBeforeGBuffer);
    SetLightmapDecodeValues(*m_Context.m_Scene->lightmaps, m_Properties.sheet);
    gBuffer.Render(m_TargetCount > kShadowMaskTarget);
    m_Camera.ExecuteCommandBuffers(kAfterGBuffer);
    for (uint32_t i = 0; i < m_TargetCount; ++i)
        m_Properties.sheet.SetTexture(FastPropertyName(core::Format("_CameraGBufferTexture%u", i).c_str()),
                                      m_Targets[i]);
    for (const char* name : {"_CameraNormalsTexture", "_LastCameraNormalsTexture"})
        m_Properties.sheet.SetTexture(FastPropertyName(name), m_Targets[kDirectionTarget]);
}

void DeferredRender::RenderReflection(const Vector4f& boxMin, const Vector4f& boxMax, const Vector4f& position,
                                      float blendDistance, TextureID texture, const Vector4f& decodeValues)
{
    constexpr float kLeastBlendDistance = 0.001F;
    BuiltinShaderParams& constants = m_Device.GetBuiltinParams();
    constants.SetVector(kShaderVecSpecCube0BoxMin, boxMin);
    constants.SetVector(kShaderVecSpecCube0BoxMax, boxMax);
    constants.SetVector(kShaderVecSpecCube0ProbePosition, position);
    constants.SetVector(kShaderVecSpecCube0HDR, decodeValues);
    constants.SetVector(kShaderVecSpecCube1ProbePosition,
                        Vector4f(0, 0, 0, std::max(blendDistance, kLeastBlendDistance)));
    constants.texEnvs[kShaderTexEnvSpecCube0] = {.textureID = texture, .dimension = kTexDimCube};
    constants.changed = true;
    DrawQuad(*m_Reflecting, 0, kWholeScreen, kStencilSurface, kStencilSurface);
}

void DeferredRender::RenderReflections()
{
    RenderTexture* const reflections = GetTempTexture(
        kBuiltinRTReflections, GetCameraTargetGraphicsFormat(m_Camera.m_UsingHDR, true, true), "Deferred Reflections");
    if (!reflections)
        return;
    {
        const DeviceSample sample(m_Device, s_Reflections);
        SetTarget(*reflections);
        m_Device.Clear(kGfxClearColor, ColorRGBAf::kClear, 1, 0);
        m_Camera.ExecuteCommandBuffers(kBeforeReflections);
        SetBlending(*m_Reflecting, kBlendOne, kBlendZero);
        const SharedRendererScene& scene = *m_Context.m_Scene;
        const ReflectionProbeSample& around = scene.defaultReflection.samples[0];
        RenderReflection(Vector4f(-Vector3f::kInfinity, 1), Vector4f(Vector3f::kInfinity, 1), Vector4f(0, 0, 0, 0), 1,
                         around.texture, around.decodeValues);

        // Important ones go over the others, and small ones over large ones.
        dynamic_array<const VisibleReflectionProbe*> probes(kMemTempAlloc);
        for (const VisibleReflectionProbe& probe : scene.reflectionProbes)
            if (probe.isVisible && probe.texture != kNoTextureID)
                probes.push_back(&probe);
        const auto getOrder = [](const VisibleReflectionProbe* probe)
        { return std::pair(probe->importance, -SqrMagnitude(probe->bounds.GetExtent())); };
        std::ranges::stable_sort(probes, {}, getOrder);
        SetBlending(*m_Reflecting, kBlendSrcAlpha, kBlendOneMinusSrcAlpha);
        for (const VisibleReflectionProbe* probe : probes)
            RenderReflection(Vector4f(probe->bounds.GetMin(), 1), Vector4f(probe->bounds.GetMax(), 1),
                             Vector4f(probe->localToWorld.GetPosition(), probe->hasBoxProjection), probe->blendDistance,
                             probe->texture, probe->decodeValues);
        m_Camera.ExecuteCommandBuffers(kAfterReflections);
    }
    const DeviceSample sample(m_Device, s_ReflectionsToEmissive);
    m_Properties.sheet.SetTexture(FastPropertyName("_CameraReflectionsTexture"), reflections);
    SetBlending(*m_Reflecting, m_Camera.m_UsingHDR ? kBlendOne : kBlendDstColor,
                m_Camera.m_UsingHDR ? kBlendOne : kBlendZero);
    SetTarget(*m_Targets[kLightTarget]);
    DrawQuad(*m_Reflecting, 1, kWholeScreen, kStencilSurface, kStencilSurface);
}

/// Places in the world become those in the cookie, of which shaders divide by w. It is below zero in front of
/// spotlights.
static Matrix4x4f GetCookieMatrix(const SharedLightData& light)
{
    Matrix4x4f toCookie = Matrix4x4f::identity;
    if (light.m_Type == kLightDirectional)
    {
        toCookie.SetScale({1 / light.m_CookieSize, 1 / light.m_CookieSize, 0});
        toCookie.SetPosition({0.5F, 0.5F, 0});
    }
    else if (light.m_Type == kLightSpot)
    {
        Matrix4x4f projection;
        projection.SetPerspectiveCotan(light.spotCotangent, 0, light.m_Range);
        toCookie.SetScale({-0.5F, -0.5F, 1});
        toCookie.SetPosition({0.5F, 0.5F, 0});
        toCookie = toCookie * projection;
    }
    return toCookie * light.worldToLocal;
}

void DeferredRender::RenderLight(const ActiveLight& light)
{
    const SharedLightData& data = *light.lightData;
    const Vector3f direction = data.localToWorld.GetAxis(2);
    const float range = data.GetRange();
    SetProperty("_LightPos", Vector4f(data.GetPosition(), 1 / (range * range)));
    SetProperty("_LightDir", Vector4f(direction, 0));
    SetProperty("_LightColor", m_Device.GetBuiltinParams().vectors[kShaderVecLightColor0]);
    m_Device.GetBuiltinParams().SetMatrix(kShaderMatWorldToLight, GetCookieMatrix(data));

    // The material's own would go before everybody's.
    for (const char* name : {"_LightTexture0", "_ShadowMapTexture"})
        m_Shading.SetTexture(FastPropertyName(name), m_Properties.sheet.GetTexture(FastPropertyName(name)));
    m_Shading.SetTexture(FastPropertyName("_LightTextureB0"), GetBuiltinAttenuationTexture());

    const bool isSubtractive = light.runtimeRole == kLightRoleBakedIndirect;
    const uint32_t stencil = isSubtractive ? kStencilSurface | kStencilWithoutBaked : uint32_t(kStencilSurface);
    const ScreenParts parts = {light.screenRects[0], light.screenRects[light.hasSecondRect]};
    DrawQuad(m_Shading, 0, parts, stencil | m_Layers.GetExcludedBits(light.cullingMask), stencil);
}

void DeferredRender::RenderLights(const ForwardShadows& shadows)
{
    const DeviceSample sample(m_Device, s_Lighting);
    SetTarget(*m_Targets[kLightTarget]);
    m_Camera.ExecuteCommandBuffers(kBeforeLighting);
    SetBlending(m_Shading, m_Camera.m_UsingHDR ? kBlendOne : kBlendDstColor,
                m_Camera.m_UsingHDR ? kBlendOne : kBlendZero);
    const LightShaderContext lights = {m_Device.GetBuiltinParams(), m_Properties, m_Context.m_WorldToCamera,
                                       m_Context.m_SpotCookie};
    const bool hasPlainShadowMasks = GetQualitySettings().GetCurrent().HasPlainShadowMasks();
    for (const ActiveLight& light : m_Cull.activeLights.lights)
    {
        if (!light.isVisible || light.runtimeRole == kLightRoleBaked)
            continue;
        SetupForwardLight(*light.lightData, 1, lights);
        SetupLightOcclusionMask(&*light.lightData, hasPlainShadowMasks, lights);
        shadows.Apply(&light, lights);
        RenderLight(light);
    }
    shadows.Apply(nullptr, lights);
    SetupLightOcclusionMask(nullptr, hasPlainShadowMasks, lights);
    m_Camera.ExecuteCommandBuffers(kAfterLighting);
}

/// The light has a texture of its own, which is too coarse for colours: it comes as a power of two.
void DeferredRender::RenderFinalPass()
{
    const DeviceSample sample(m_Device, s_FinalPass);
    SetTarget(*m_Target);
    m_Properties.sheet.SetFloat(FastPropertyName("_StencilNonBackground"), float(kStencilSurface));
    m_Properties.sheet.SetTexture(FastPropertyName("_LightBuffer"), m_Targets[kLightTarget]);
    m_Camera.ExecuteCommandBuffers(kBeforeFinalPass);
    DrawQuad(m_Shading, 1, kWholeScreen, kStencilSurface, kStencilSurface);
    m_Camera.ExecuteCommandBuffers(kAfterFinalPass);
}

RenderTexture* DeferredRender::CombineDepthNormals()
{
    const DeviceSample sample(m_Device, s_CombineDepthNormals);
    if (!s_DepthNormalsMaterial)
        if (Shader* const shader = FindBuiltinShaderOrLog("Hidden/Internal-CombineDepthNormals"))
            s_DepthNormalsMaterial = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    if (!s_DepthNormalsMaterial)
        return nullptr;
    // Blits draw for both eyes only into what is said to be for them.
    RenderTexture* const texture =
        GetTempTexture(kBuiltinRTDepthNormals, kFormatRGBA8_UNorm, "Camera DepthNormals", m_Target->GetVRUsage());
    if (!texture)
        return nullptr;
    Graphics::Blit(nullptr, texture, *s_DepthNormalsMaterial, {.pass = 0, .destinationSlice = Graphics::kAllSlices});
    for (const char* name : {"_CameraDepthNormalsTexture", "_LastCameraDepthNormalsTexture"})
        m_Properties.sheet.SetTexture(FastPropertyName(name), texture);
    return texture;
}

/// Lets shaders read the depth of what has been drawn so far. The camera's own depth texture has only what throws
/// shadows, and not as the G-buffer's passes place it.
static void CopyDepthOfDeferredCamera(const Camera& camera)
{
    const RenderTexture* const target = camera.GetCurrentTargetTexture();
    const GraphicsFormat format = target ? target->GetDescriptor().depthStencilFormat : kFormatNone;
    if (format == kFormatNone || !GetGraphicsCaps().m_HasDepthTextures)
        return;
    const DeviceSample sample(*GetGfxDevice(), s_CopyDepth);
    RenderTextureDesc desc;
    desc.width = desc.height = -1;
    desc.colorFormat = kFormatNone;
    desc.depthStencilFormat = format;
    desc.flags &= ~uint32_t(kRTFlagAutoGenerateMips);
    RenderTexture* const copy =
        GetRenderManager().GetCurrentStackState()->GetBuiltinTemporaryRT(kBuiltinRTDepthCopy, desc);
    if (!copy)
        return;
    copy->SetName("Deferred Depth");
    copy->SetFilterMode(kTexFilterPoint);
    copy->Create();
    GetGfxDevice()->ResolveDepthSurface(target->GetDepthSurface(), copy->GetDepthSurface());
    for (const char* name : {"_CameraDepthTexture", "_LastCameraDepthTexture"})
        GetGlobalShaderProperties().sheet.SetTexture(FastPropertyName(name), copy);
}

DeferredRenderResult DeferredRender::Run()
{
    DeferredRenderResult result;
    if (!m_Target || !GetTempTargets())
    {
        m_Camera.Clear();
        result.rest = m_Context.m_OpaqueObjects;
        return result;
    }
    auto* const gBuffer = NewWithLabel<GBufferPass>(kMemTempJobAlloc, m_Context);
    gBuffer->Prepare(m_Cull, m_Layers, m_Reflecting, result.rest);
    ForwardShadows shadows(m_Context, &m_Cull);
    if (!gBuffer->GetShadowReceivers().IsEmpty())
        for (const ActiveLight& light : m_Cull.activeLights.lights)
            if (light.isVisible && light.castsShadows)
                shadows.AddReceivers(light, gBuffer->GetShadowReceivers());
    shadows.Prepare();
    shadows.Render(0);
    m_Camera.SetupRender(m_Properties, kRenderFlagSetRenderTarget);

    const bool setsStencilState = std::exchange(m_Properties.setsStencilState, false);
    GetRenderSettings().SetupAmbient();
    RenderGBuffer(*gBuffer);
    CopyDepthOfDeferredCamera(m_Camera);
    m_Device.ReleaseSharedObject(gBuffer);
    m_Properties.sheet.SetFloat(FastPropertyName("_LightAsQuad"), 1); // normals are the way to the corners
    if (m_Reflecting)
        RenderReflections();
    RenderLights(shadows);
    if (!m_Camera.m_UsingHDR)
        RenderFinalPass();
    else
        for (const CameraEvent event : {kBeforeFinalPass, kAfterFinalPass})
            m_Camera.ExecuteCommandBuffers(event);
    m_Properties.setsStencilState = setsStencilState;
    m_Device.SetStencilState(m_Device.CreateStencilState({}), 0);
    if (m_Camera.m_DepthTextureMode & kDepthTextureDepthNormals)
        result.depthNormals = CombineDepthNormals();
    SetTarget(*m_Target);
    if (m_Camera.m_ClearStencilAfterLightingPass)
        m_Device.Clear(kGfxClearStencil, ColorRGBAf::kClear, 1, 0);
    m_Device.SetViewMatrix(m_Context.m_WorldToCamera);
    return result;
}

DeferredRenderResult RenderDeferred(RenderLoopContext& context, const CullResults& cull)
{
    // Without the shader a deferred camera shows nothing of what is opaque.
    Material* const shading = GetMaterial(GetGraphicsSettings().m_Deferred, s_ShadingMaterial, 2);
    return shading ? DeferredRender(context, cull, *shading).Run() : DeferredRenderResult();
}

void RenderForwardObjectsIntoDepth(RenderLoopContext& context, const dynamic_array<RenderObjectData>& objects,
                                   RenderTexture* depthNormals, bool changesDepth)
{
    if (objects.empty())
        return;
    GfxDevice& device = *GetGfxDevice();
    Camera& camera = context.m_Camera;
    if (changesDepth)
    {
        const DeviceSample sample(device, s_ForwardDepth);
        CopyDepthOfDeferredCamera(camera);
    }
    const BuiltinShaderSettings& settings = GetGraphicsSettings().m_DepthNormals;
    const Shader* const shader = settings.m_Shader;
    if (!depthNormals || settings.m_Mode == 0 || !shader)
        return;
    const DeviceSample sample(device, s_ForwardDepthNormals);
    const RenderSurfaceHandle color = depthNormals->GetColorSurface();
    RenderTexture* const target = camera.GetCurrentTargetTexture();
    RenderTexture::SetRenderTargets(1, &color, target->GetDepthSurface(), depthNormals, 0, -1,
                                    GetSliceOfEye(camera, target), 0);
    GlobalShaderProperties& properties = GetGlobalShaderProperties();
    DrawObjectsAgain(*context.m_Scene, objects, {shader, GetShaderTagID("RenderType")}, context.m_WorldToCamera,
                     properties);
    camera.SetupRender(properties, kRenderFlagSetRenderTarget);
}
