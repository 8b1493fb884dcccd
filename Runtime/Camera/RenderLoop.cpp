#include "Runtime/Camera/RenderLoop.h"

#include "Runtime/Camera/Blits/ImageEffects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/Deferred/DeferredRenderLoop.h"
#include "Runtime/Camera/EachEye.h"
#include "Runtime/Camera/Halos/HaloManager.h"
#include "Runtime/Camera/MotionVectors.h"
#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/GrabPass.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

#include <algorithm>
#include <utility>

static ProfilerMarker s_OpaqueGeometry("Render.OpaqueGeometry", kProfilerRender);
static ProfilerMarker s_MotionVectors("Render.MotionVectors", kProfilerRender);
static ProfilerMarker s_TransparentGeometry("Render.TransparentGeometry", kProfilerRender);

// --- Image effects ---

/// Returns the component's place in its game object, or -1 when it has none.
static int32_t GetComponentIndex(const Object* object)
{
    const auto* component = dynamic_object_cast<Component>(const_cast<Object*>(object));
    const GameObject* gameObject = component ? component->GetGameObjectPtr() : nullptr;
    return gameObject ? gameObject->GetComponentIndex(component) : -1;
}

void ImageFilters::Add(const ImageFilter& filter)
{
    Remove(filter);
    m_CommandBufferFilterCount += filter.usesCommandBuffer;
    dynamic_array<ImageFilter>& filters =
        filter.queue == ImageFilter::kAfterOpaqueGeometry ? m_AfterOpaque : m_AfterEverything;
    const auto getPlace = [](const ImageFilter& each)
    { return std::pair(each.queue, GetComponentIndex(each.component)); };
    const auto behind =
        std::find_if(filters.begin(), filters.end(),
                     [&, place = getPlace(filter)](const auto& other) { return place < getPlace(other); });
    filters.insert(behind, filter);
}

void ImageFilters::Remove(const ImageFilter& filter)
{
    for (dynamic_array<ImageFilter>* filters : {&m_AfterOpaque, &m_AfterEverything})
        erase_if(*filters,
                 [&](const ImageFilter& other)
                 {
                     const bool isSame = other.component == filter.component && other.callback == filter.callback;
                     m_CommandBufferFilterCount -= isSame && other.usesCommandBuffer;
                     return isSame;
                 });
}

void RenderLoop::RunImageEffects(bool areAfterOpaque)
{
    GlobalShaderProperties& shaderContext = GetGlobalShaderProperties();
    const bool isForCubemap = shaderContext.keywords.IsEnabled(kBuiltinKeywordStereoCubemapRenderOn);
    shaderContext.keywords.Disable(kBuiltinKeywordStereoCubemapRenderOn);
    Camera& camera = context->m_Camera;
    camera.ExecuteCommandBuffers(areAfterOpaque ? kBeforeImageEffectsOpaque : kBeforeImageEffects);
    camera.SetCurrentTargetTexture(areAfterOpaque ? RenderOpaqueImageEffects(imageFilters)
                                                  : RenderFinalImageEffects(imageFilters));
    camera.SetupRender(shaderContext, kRenderFlagSetRenderTarget);
    camera.ExecuteCommandBuffers(areAfterOpaque ? kAfterImageEffectsOpaque : kAfterImageEffects);
    shaderContext.keywords.Set(kBuiltinKeywordStereoCubemapRenderOn, isForCubemap);
}

// --- A camera's render ---

void RenderLoop::CreateContext(Camera& camera, SharedRendererScene& scene)
{
    ReleaseContext();
    context = NewWithLabel<RenderLoopContext>(kMemRenderer, kMemRenderer, camera, scene);
}

void RenderLoop::ReleaseContext()
{
    ReleaseGrabTextures();
    if (!context)
        return;
    context->m_ScreenShadows->ClearAndRelease();
    std::exchange(context, nullptr)->Release();
}

static void RenderHalosForCamera(const CullResults& cull, Camera& camera)
{
    HaloManager& halos = GetHaloManager();
    if (!halos.HasHalos() || cull.replacementShader)
        return;
    GfxDevice& device = *GetGfxDevice();
    if (device.GetSinglePassStereo() == kSinglePassStereoNone)
    {
        halos.RenderHalos(camera.GetWorldToCameraMatrix());
        return;
    }
    DrawEachEye(device, [&](StereoEye eye) { halos.RenderHalos(camera.GetStereoViewMatrix(eye)); });
}

/// `isJittered` adds the jitter by which effects smooth edges over several frames.
static void LoadCameraMatricesToDevice(Camera& camera, bool isJittered)
{
    GfxDevice& device = *GetGfxDevice();
    if (device.GetSinglePassStereo() == kSinglePassStereoNone)
    {
        device.SetProjectionMatrix(isJittered ? camera.GetProjectionMatrix() : camera.GetNonJitteredProjectionMatrix());
        device.SetViewMatrix(camera.GetWorldToCameraMatrix());
        return;
    }
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        device.SetStereoMatrix(eye, kStereoProjection,
                               isJittered ? camera.GetStereoProjectionMatrix(eye)
                                          : camera.GetStereoNonJitteredProjectionMatrix(eye));
        device.SetStereoMatrix(eye, kStereoView, camera.GetStereoViewMatrix(eye));
    }
}

/// Returns what a deferred camera knows of depth and normals, if it wants to.
static RenderTexture* RenderOpaqueGeometry(RenderLoopContext& context, const CullResults& cull, uint32_t renderingPath)
{
    const DeviceSample sample(*GetGfxDevice(), s_OpaqueGeometry);
    if (renderingPath != kRenderPathDeferred)
    {
        RunForwardRenderLoop(context, context.m_OpaqueObjects,
                             {.isOpaque = true,
                              .cull = &cull,
                              .clearsTarget = true,
                              .isVertexLit = renderingPath == kRenderPathVertexLit});
        return nullptr;
    }
    DeferredRenderResult deferred = RenderDeferred(context, cull);
    if (deferred.rest.empty())
        return deferred.depthNormals;
    context.m_NotDeferredObjects = deferred.rest;
    // The whole image gets its fog later.
    RenderSettings& settings = GetRenderSettings();
    const bool hasFog = settings.GetUseFog();
    settings.SetUseFog(false);
    RunForwardRenderLoop(
        context, context.m_NotDeferredObjects,
        {.isOpaque = true, .cull = &cull, .batchesDynamically = false, .setupFlags = kRenderFlagAfterDeferred});
    RenderForwardObjectsIntoDepth(context, context.m_NotDeferredObjects, deferred.depthNormals, true);
    settings.SetUseFog(hasFog);
    return deferred.depthNormals;
}

void RenderLoop::Run(uint32_t renderingPath, const CullResults& cull)
{
    GfxDevice& device = *GetGfxDevice();
    Camera& camera = context->m_Camera;
    GetGlobalShaderProperties().remapsMaterialKeywords = cull.replacementShader != nullptr;
    if (cull.shadowCullData)
        context->m_ShadowCullData = *cull.shadowCullData;
    context->m_ShadowMapCache = &camera.GetTemporaryTargets();
    context->m_MotionVectorFrame = GetRendererUpdateManager().GetFrameCount();
    const bool isWireframe = device.GetWireframe();
    context->SetupCameraData();
    context->CollectObjects({cull.replacementShader, cull.replacementTag});

    RenderTexture* const depthNormals = RenderOpaqueGeometry(*context, cull, renderingPath);
    camera.RenderSkybox();
    {
        const DeviceSample sample(device, s_MotionVectors);
        RenderMotionVectors(*context);
    }
    RenderHalosForCamera(cull, camera);
    camera.SetTemporaryTextureStereoUsage();
    RunImageEffects(true);
    RenderBufferManager::Get()->SetStereoUsage(0);
    LoadCameraMatricesToDevice(camera, camera.m_UseJitteredProjectionMatrixForTransparentRendering);
    {
        const DeviceSample sample(device, s_TransparentGeometry);
        RunForwardRenderLoop(*context, context->m_TransparentObjects,
                             {.isOpaque = false, .isVertexLit = renderingPath == kRenderPathVertexLit});
        if (depthNormals)
            RenderForwardObjectsIntoDepth(*context, context->m_TransparentObjects, depthNormals, false);
    }
    LoadCameraMatricesToDevice(camera, true);
    device.SetWireframe(isWireframe);
}
