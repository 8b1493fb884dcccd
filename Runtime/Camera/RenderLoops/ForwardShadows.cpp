#include "Runtime/Camera/RenderLoops/ForwardShadows.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderLoopContext.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Shadows/ScreenSpaceShadows.h"
#include "Runtime/Lighting/Shadows/ShadowKeywords.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <algorithm>
#include <utility>

static FastPropertyName s_ShadowMapTexture("_ShadowMapTexture");
static ProfilerMarker s_CollectShadows("RenderForwardOpaque.CollectShadows", kProfilerRender);

static bool HasShadows(const ActiveLights& lights)
{
    return std::ranges::any_of(lights.lights,
                               [](const ActiveLight& light) { return light.shadowIndex != ActiveLight::kNoShadow; });
}

ForwardShadows::ForwardShadows(const RenderLoopContext& context, const CullResults* cull)
    : m_Context(context)
    , m_Cull(cull)
    , m_IsEnabled(AreShadowsEnabled() && HasShadows(context.m_Scene->activeLights))
    , m_AllowsLocalLights(GetBuildSettings().hasLocalLightShadows)
    , m_AllowsSoft(AreSoftShadowsEnabled())
    , m_HasPlainMasks(GetQualitySettings().GetCurrent().HasPlainShadowMasks())
{
}

// --- Receivers ---

bool ForwardShadows::AddReceivers(const ForwardObjectLighting& lighting, const dynamic_array<ForwardLight>& lights,
                                  const RenderNode& node, bool hasShadowedPasses)
{
    if (!m_IsEnabled || !node.flags.receivesShadows ||
        !IsBoxInShadowRange(m_Context.m_ShadowCullData, node.worldBounds))
        return false;
    const MinMaxAABB bounds(node.worldBounds);
    if (lighting.mainLight && lighting.mainLight->castsShadows)
        AddReceivers(*lighting.mainLight, bounds);
    if (hasShadowedPasses)
        for (uint32_t i = 0; i < lighting.pixelLightCount; ++i)
        {
            const ActiveLight& light = *lights[lighting.firstLight + i].light;
            if (light.castsShadows)
                AddReceivers(light, bounds);
        }
    return true;
}

void ForwardShadows::AddReceivers(const ActiveLight& light, const MinMaxAABB& bounds)
{
    const bool isArea = light.type == kLightRectangle || light.type == kLightDisc;
    if (!m_IsEnabled || isArea || (light.type != kLightDirectional && !m_AllowsLocalLights))
        return;
    auto place = std::ranges::find(m_Shadows, &light, &LightShadow::light);
    if (place == m_Shadows.end())
    {
        if (light.type != kLightDirectional)
        {
            const float depth = -m_Context.m_WorldToCamera.MultiplyPoint3(light.position).z - light.range;
            if (depth > m_Context.m_ShadowCullData.shadowDistance)
                return;
        }
        m_Shadows.emplace_back().light = &light;
        place = m_Shadows.end() - 1;
        if (m_Shadows.size() == 1)
            FindMap(*place);
    }
    place->receivers.Encapsulate(bounds);
}

// --- Maps ---

/// Cascades are read once for each pixel of the screen.
static bool IsCollected(const ActiveLight& light)
{
    return light.type == kLightDirectional && GetGraphicsSettings().GetCurrentTierSettings().useCascadedShadowMaps;
}

/// Without one, jobs begin to look for the casters. For the first light, mostly a sun, they do so while the loop still
/// looks for receivers.
void ForwardShadows::FindMap(LightShadow& shadow)
{
    const int32_t lightID = shadow.light->lightData->ownerID;
    if (const CachedShadowMap* screen = m_Context.m_ScreenShadows->Find(lightID))
        shadow.map = *screen;
    else if (const CachedShadowMap* map = m_Context.m_ShadowMapCache->Find(lightID))
    {
        shadow.map = *map;
        shadow.needsCollecting = IsCollected(*shadow.light);
    }
    else
        shadow.prepared = ShadowMap::FindCasters(*shadow.light, *m_Cull, *m_Context.m_Scene);
}

void ForwardShadows::Prepare()
{
    constexpr float kMargin = 0.01F;
    const Vector3f margin(kMargin, kMargin, kMargin);
    for (LightShadow& each : m_Shadows)
    {
        if (&each != &m_Shadows.front()) // one after the other: lines and particles turn to each light
            FindMap(each);
        if (each.prepared && !each.prepared->Prepare({each.receivers.m_Min - margin, each.receivers.m_Max + margin}))
            each.prepared = {};
    }
}

/// Whether the light's map is used again for the other eye, which is drawn next. What is collected on the screen isn't.
static bool IsSharedByEyes(const Camera& camera)
{
    return camera.IsSinglePassStereoCullable() && camera.GetSinglePassStereoMode() == kSinglePassStereoNone;
}

void ForwardShadows::RenderMap(LightShadow& shadow, const LightShaderContext& context)
{
    const SharedLightData& light = *shadow.light->lightData;
    SetShadowKeywords(light, kShadowsFromLight, m_AllowsSoft, context.properties.keywords);
    RenderTexture* const texture = shadow.prepared->Render(context.properties);
    if (!texture)
        return;
    shadow.map = shadow.prepared->GetSamplingData(texture);
    shadow.needsCollecting = IsCollected(*shadow.light);
    if (!shadow.needsCollecting || IsSharedByEyes(m_Context.m_Camera))
        m_Context.m_ShadowMapCache->Insert(light.ownerID, shadow.map);
}

void ForwardShadows::Collect(LightShadow& shadow, const LightShaderContext& context)
{
    const DeviceSample sample(*GetGfxDevice(), s_CollectShadows);
    const SharedLightData& light = *shadow.light->lightData;
    Camera& camera = m_Context.m_Camera;
    camera.SetupRender(context.properties, 0);
    SetSamplingConstants(light, shadow.map, context);
    SetupForwardLight(light, 1, context);
    RenderTexture* const texture = shadow.map.shadowTexture;
    shadow.map.shadowTexture = CollectShadows(camera, light, shadow.map, context);
    if (!m_Context.m_ShadowMapCache->Find(light.ownerID))
        RenderBufferManager::Get()->ReleaseTempBuffer(texture);
    if (shadow.map.shadowTexture)
        m_Context.m_ScreenShadows->Insert(light.ownerID, shadow.map);
}

bool ForwardShadows::HasMapsToRender() const
{
    return std::ranges::any_of(m_Shadows,
                               [](const LightShadow& each) { return each.prepared || each.needsCollecting; });
}

void ForwardShadows::Render(uint32_t setupFlags)
{
    if (!HasMapsToRender())
        return;
    const StereoStateScope eyes(*GetGfxDevice());
    const LightShaderContext context = {GetGfxDevice()->GetBuiltinParams(), GetGlobalShaderProperties(),
                                        m_Context.m_WorldToCamera};
    for (LightShadow& each : m_Shadows)
    {
        if (each.prepared)
        {
            RenderMap(each, context);
            each.prepared->AddRef();
            GetGfxDevice()->ReleaseSharedObject(each.prepared.Get()); // jobs still fill in what it draws
        }
        each.prepared = {};
        if (std::exchange(each.needsCollecting, false))
            Collect(each, context);
    }
    DisableShadowKeywords(context.properties.keywords);
    m_Context.m_Camera.SetupRender(context.properties, setupFlags | kRenderFlagSetRenderTarget);
}

// --- For shaders ---

void ForwardShadows::SetSamplingConstants(const LightState& light, const CachedShadowMap& map,
                                          const LightShaderContext& context) const
{
    BuiltinShaderParams& constants = context.constants;
    constants.SetMatrix(kShaderMatWorldToShadow0, map.worldToShadow[0]);
    context.properties.sheet.SetTexture(s_ShadowMapTexture, map.shadowTexture);
    if (light.m_Type == kLightPoint)
    {
        constants.SetVector(kShaderVecLightPositionRange, Vector4f(light.GetPosition(), 1 / light.GetRange()));
        constants.SetVector(kShaderVecLightProjectionParams, GetPointLightProjectionParams(light));
    }
    const ShadowCullData& view = m_Context.m_ShadowCullData;
    const Vector4f fade = CalculateShadowFadeParameters(view.farPlane, light.m_Shadows.m_Strength, view.shadowDistance,
                                                        GetShadowCullingRadius(view));
    constants.SetVector(kShaderVecLightShadowData, fade);
    constants.SetVector(kShaderVecLightmapFade, fade);
    const Sphere& sphere = view.shadowCullingSphere;
    constants.SetVector(kShaderVecShadowFadeCenterAndType,
                        view.usesShadowCullingSphere ? Vector4f(sphere.center, 1) : Vector4f(0, 0, 0, 0));
    const float x = 0.5F / float(map.shadowTexture->GetDataWidth());
    const float y = 0.5F / float(map.shadowTexture->GetDataHeight());
    const bool isSoft = m_AllowsSoft && light.m_Shadows.m_Type == kShadowSoft;
    constants.SetVector(kShaderVecShadowOffsets0, Vector4f(-x, -y, 0, isSoft ? 1 : 0));         // for LampShadow.glsl
    constants.SetVector(kShaderVecShadowOffsets1, Vector4f(x, -y, 0, m_HasPlainMasks ? 0 : 1)); // for LampLight.glsl
    constants.SetVector(kShaderVecShadowOffsets2, Vector4f(-x, y, 0, 0));
    constants.SetVector(kShaderVecShadowOffsets3, Vector4f(x, y, 0, 0));
}

void ForwardShadows::Apply(const ActiveLight* light, const LightShaderContext& context) const
{
    const auto place = std::ranges::find(m_Shadows, light, &LightShadow::light);
    if (!light || place == m_Shadows.end() || !place->map.shadowTexture)
        return DisableShadowKeywords(context.properties.keywords);
    SetSamplingConstants(*light->lightData, place->map, context);
    SetShadowKeywords(*light->lightData, light->type == kLightDirectional ? kShadowsFromScreen : kShadowsFromLight,
                      m_AllowsSoft, context.properties.keywords);
}
