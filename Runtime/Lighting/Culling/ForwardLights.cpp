#include "Runtime/Lighting/Culling/ForwardLights.h"

#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace
{
constexpr uint32_t kMostVertexLights = 4; // in a base pass
constexpr uint32_t kMostVertexPassLights = 8;
constexpr float kFalloff = 25; // at its range, a light has this part of its strength

enum LightRenderMode
{
    kRenderModeAutomatic,
    kRenderModeImportant,
    kRenderModeNotImportant
};

FastPropertyName s_LightTexture("_LightTexture0");

float Square(float value)
{
    return value * value;
}

Vector3f GetDirection(const SharedLightData& light)
{
    return light.localToWorld.GetAxis(2);
}

Vector4f GetShaderPosition(const SharedLightData& light)
{
    return light.m_Type == kLightDirectional ? Vector4f(-GetDirection(light), 0) : Vector4f(light.GetPosition(), 1);
}

void AddToProbe(const SharedLightData& light, float weight, const AABB& bounds, SphericalHarmonicsL2& probe)
{
    Vector3f direction = -GetDirection(light);
    float attenuation = weight;
    if (light.m_Type != kLightDirectional)
    {
        const Vector3f toLight = light.GetPosition() - bounds.m_Center;
        const float size = SqrMagnitude(bounds.m_Extent);
        const float range = Square(light.GetRange());
        const float distance = std::max(SqrMagnitude(toLight), size);
        direction = NormalizeSafe(toLight);
        attenuation /= 1 + kFalloff * distance / range;
        if (size > range)
            attenuation *= range / size;
    }
    probe.AddDirectionalLight(direction, light.finalColor * attenuation);
}

bool CanBeMainLight(const ActiveLight& light)
{
    return light.type == kLightDirectional && !light.hasCookie && light.renderMode != kRenderModeNotImportant;
}

/// Divides the lights of one object, except for its main light.
class LightChooser
{
public:
    LightChooser(const ForwardLightSettings& settings, const RenderNode& node, const ActiveLights& activeLights,
                 ForwardObjectLighting& lighting, dynamic_array<ForwardLight>& lights, SphericalHarmonicsL2& probe)
        : m_Settings(settings)
        , m_Node(node)
        , m_Active(activeLights.lights)
        , m_Lighting(lighting)
        , m_Lights(lights)
        , m_Probe(probe)
    {
    }

    void Choose(std::span<const PerObjectLight> candidates)
    {
        for (uint32_t i = 0; i < candidates.size(); ++i)
            Add(m_Active[candidates[i].light], i);
        if (m_LastPixelLight > 0 && m_LastPixelLight + 1 < candidates.size())
            FadeLastPixelLight(candidates);
        if (m_Lighting.vertexLightCount == kMostVertexLights && m_VertexLights.back() + 1 < candidates.size())
            FadeLastVertexLight(candidates);
    }

private:
    void Add(const ActiveLight& light, uint32_t candidate)
    {
        const bool isImportant = light.renderMode == kRenderModeImportant;
        const bool hasRoom = m_Lighting.pixelLightCount < m_Settings.maximumPixelLights;
        if (m_Settings.hasLightPasses && (isImportant || (hasRoom && light.renderMode != kRenderModeNotImportant)))
        {
            m_Lights.insert(m_Lights.begin() + m_Lighting.firstLight + m_Lighting.pixelLightCount, {&light, 1});
            if (++m_Lighting.pixelLightCount == m_Settings.maximumPixelLights && !isImportant)
                m_LastPixelLight = candidate;
        }
        else if (m_Settings.isLightmapped)
        {
            return;
        }
        else if (light.type == kLightDirectional || m_Lighting.vertexLightCount == kMostVertexLights)
        {
            AddToProbe(light, 1);
        }
        else
        {
            m_Lights.push_back({&light, 1});
            m_VertexLights[m_Lighting.vertexLightCount++] = candidate;
        }
    }
    void AddToProbe(const ActiveLight& light, float weight)
    {
        ::AddToProbe(*light.lightData, weight, m_Node.worldBounds, m_Probe);
    }

    /// Goes from 0, when the next light is just as important, to 1.
    static float GetFade(std::span<const PerObjectLight> candidates, uint32_t last)
    {
        constexpr float kSmooth = 1000;
        const float span = candidates[last - 1].score - candidates[last + 1].score;
        if (!(span < kSmooth))
            return 1;
        return std::clamp((candidates[last].score - candidates[last + 1].score) / (span + 0.001F), 0.0F, 1.0F);
    }

    /// A light must not jump when another one takes its place: by and by it goes over to the vertices.
    void FadeLastPixelLight(std::span<const PerObjectLight> candidates)
    {
        m_Lighting.lastPixelLightFade = GetFade(candidates, m_LastPixelLight);
        const ActiveLight& light = m_Active[candidates[m_LastPixelLight].light];
        if (m_Lighting.lastPixelLightFade == 1 || m_Settings.isLightmapped)
            return;
        if (light.type == kLightDirectional)
            return AddToProbe(light, 1 - m_Lighting.lastPixelLightFade);
        m_Lights.insert(m_Lights.begin() + m_Lighting.firstLight + m_Lighting.pixelLightCount, {&light, 1});
        if (m_Lighting.vertexLightCount == kMostVertexLights)
        {
            AddToProbe(*m_Lights.back().light, 1);
            m_Lights.pop_back();
            --m_Lighting.vertexLightCount;
        }
        ++m_Lighting.vertexLightCount;
        std::shift_right(m_VertexLights.begin(), m_VertexLights.end(), 1);
        m_VertexLights[0] = m_LastPixelLight;
    }

    /// In the same way, the last vertex light goes over to the light from everywhere.
    void FadeLastVertexLight(std::span<const PerObjectLight> candidates)
    {
        m_Lighting.lastVertexLightFade = GetFade(candidates, m_VertexLights.back());
        AddToProbe(*m_Lights.back().light, 1 - m_Lighting.lastVertexLightFade);
    }

    const ForwardLightSettings& m_Settings;
    const RenderNode& m_Node;
    const dynamic_array<ActiveLight>& m_Active;
    ForwardObjectLighting& m_Lighting;
    dynamic_array<ForwardLight>& m_Lights;
    SphericalHarmonicsL2& m_Probe;
    // Among the candidates
    uint32_t m_LastPixelLight = 0; // 0: there was room for all
    std::array<uint32_t, kMostVertexLights> m_VertexLights = {};
};
} // namespace

/// The baked shadows that probes know of, for each light.
static void SetOcclusion(const ForwardLightSettings& settings, const RenderNode& node,
                         const LightProbeContext& lightProbes, const ShaderPropertySheet* ownProperties,
                         ForwardObjectLighting& lighting, dynamic_array<ForwardLight>& lights)
{
    constexpr FastPropertyName kOcclusion(FastPropertyName::kVectorKind | kShaderVecProbesOcclusion);
    uint32_t count = 0;
    const auto* const own =
        settings.probeMode == kLightProbesOwn && ownProperties
            ? static_cast<const Vector4f*>(ownProperties->Find(kOcclusion, kShaderPropVector, count))
            : nullptr;
    if (!own && (settings.probeMode < kLightProbesBaked || !lightProbes.HasOcclusion()))
        return;
    const auto getOcclusion = [&](const ActiveLight& light)
    {
        const LightBakingOutput& baking = light.bakingOutput;
        float occlusion = 1;
        if (!own)
            occlusion = lightProbes.GetOcclusionForLight(node.lightProbe, baking.probeOcclusionLightIndex);
        else if (baking.occlusionMaskChannel >= 0 && baking.occlusionMaskChannel < 4)
            occlusion = (*own)[baking.occlusionMaskChannel];
        // A light that draws no shadows has its baked ones everywhere.
        const bool isDrawn =
            node.proxyVolume != RenderNode::kNoProbe || light.lightData->m_Shadows.m_Type != kShadowNone;
        return std::clamp(occlusion + (isDrawn ? settings.missingOcclusion : 0), 0.0F, 1.0F);
    };
    if (lighting.mainLight)
        lighting.mainLightOcclusion = getOcclusion(*lighting.mainLight);
    for (size_t i = lighting.firstLight; i < lights.size(); ++i)
        lights[i].occlusion = getOcclusion(*lights[i].light);
}

float ForwardObjectLighting::GetVertexLightShare(const dynamic_array<ForwardLight>& lights, uint32_t vertexLight) const
{
    const ForwardLight* const light = &lights[firstLight + pixelLightCount + vertexLight];
    if (vertexLight == 0 && pixelLightCount > 0 && light->light == light[-1].light)
        return light->occlusion * (1 - lastPixelLightFade); // the rest has a pass
    return light->occlusion * (vertexLight + 1 == vertexLightCount ? lastVertexLightFade : 1);
}

bool ForwardObjectLighting::HasSameBaseLights(const ForwardObjectLighting& other,
                                              const dynamic_array<ForwardLight>& lights) const
{
    constexpr float kUnseen = 1e-6F;
    const auto isClose = [](float a, float b) { return std::abs(a - b) <= kUnseen; };
    if (mainLight != other.mainLight || vertexLightCount != other.vertexLightCount ||
        (probeMode == kLightProbesLightmapped) != (other.probeMode == kLightProbesLightmapped) ||
        !isClose(mainLightOcclusion, other.mainLightOcclusion))
        return false;
    for (uint32_t i = 0; i < vertexLightCount; ++i)
        if (lights[firstLight + pixelLightCount + i].light !=
                lights[other.firstLight + other.pixelLightCount + i].light ||
            !isClose(GetVertexLightShare(lights, i), other.GetVertexLightShare(lights, i)))
            return false;
    return true;
}

ForwardObjectLighting BuildForwardLighting(const ForwardLightSettings& settings, const RenderNode& node,
                                           std::span<const PerObjectLight> candidates, const ActiveLights& activeLights,
                                           const LightProbeContext& lightProbes,
                                           const ShaderPropertySheet* ownProperties,
                                           dynamic_array<ForwardLight>& lights)
{
    ForwardObjectLighting lighting;
    lighting.probeMode = settings.probeMode;
    lighting.firstLight = uint32_t(lights.size());

    SphericalHarmonicsL2 probe;
    if (settings.probeMode <= kLightProbesAmbient)
        probe = lightProbes.GetAmbientProbe();
    if (settings.isVertexLit)
    {
        lighting.vertexLightCount = std::min(uint32_t(candidates.size()), kMostVertexPassLights);
        for (uint32_t i = 0; i < lighting.vertexLightCount; ++i)
            lights.push_back({&activeLights.lights[candidates[i].light], 1});
    }
    else
    {
        if (activeLights.hasMainLight)
            if (const ActiveLight& first = activeLights.lights[0];
                !first.hasCookie && (first.cullingMask >> node.layer & 1) != 0)
                lighting.mainLight = &first;
        if (!settings.hasMainLightOnly)
        {
            // Lights out of view would take the place of others, and so change them as the camera turns.
            dynamic_array<PerObjectLight> others(kMemTempAlloc);
            others.reserve(candidates.size());
            for (const PerObjectLight& each : candidates)
            {
                const ActiveLight& light = activeLights.lights[each.light];
                if (!lighting.mainLight && light.isVisible && CanBeMainLight(light))
                    lighting.mainLight = &light;
                else if (light.isVisible && &light != lighting.mainLight)
                    others.push_back(each);
            }
            LightChooser(settings, node, activeLights, lighting, lights, probe).Choose(others);
        }
    }

    if (settings.probeMode >= kLightProbesBaked && settings.probeMode <= kLightProbesAll && !settings.isLitByVolume)
        probe.Add(lightProbes.GetInterpolatedProbe(node.lightProbe, settings.probeMode));
    probe.GetShaderConstants(lighting.probe);
    if (settings.probeMode == kLightProbesOwn)
        GetSHConstantsFromPropertySheet(ownProperties, lighting.probe);
    SetOcclusion(settings, node, lightProbes, ownProperties, lighting, lights);
    return lighting;
}

// --- For shaders ---

bool CalculateLightMatrix(const SharedLightData& light, Matrix4x4f& out)
{
    Matrix4x4f toTexture = Matrix4x4f::identity;
    const float perRange = 1 / light.m_Range;
    switch (light.m_Type)
    {
    case kLightPoint:
        toTexture.SetScale({perRange, perRange, perRange});
        break;
    case kLightSpot:
    {
        Matrix4x4f projection = Matrix4x4f::identity;
        projection.Get(3, 2) = 2 / light.spotCotangent;
        projection.Get(3, 3) = 0;
        toTexture.SetScale({perRange, perRange, perRange});
        toTexture = projection * toTexture;
        break;
    }
    case kLightDirectional:
        if (!light.hasCookie)
            return false;
        toTexture.SetScale({1 / light.m_CookieSize, 1 / light.m_CookieSize, 0});
        toTexture.SetPosition({0.5F, 0.5F, 0});
        break;
    default:
        return false;
    }
    out = toTexture * light.worldToLocal;
    return true;
}

static void SetKindKeyword(const SharedLightData* light, GlobalKeywordState& keywords)
{
    for (const BuiltinKeyword keyword :
         {kBuiltinKeywordSpot, kBuiltinKeywordDirectional, kBuiltinKeywordDirectionalCookie, kBuiltinKeywordPoint,
          kBuiltinKeywordPointCookie})
        keywords.Disable(keyword);
    if (!light)
        return;
    if (light->m_Type == kLightSpot)
        keywords.Enable(kBuiltinKeywordSpot);
    else if (light->m_Type == kLightDirectional)
        keywords.Enable(light->hasCookie ? kBuiltinKeywordDirectionalCookie : kBuiltinKeywordDirectional);
    else if (light->m_Type == kLightPoint)
        keywords.Enable(light->hasCookie ? kBuiltinKeywordPointCookie : kBuiltinKeywordPoint);
}

static void SetLightTexture(const SharedLightData& light, TextureID spotCookie, ShaderPropertySheet& sheet)
{
    if (light.hasCookie)
        return sheet.SetTextureBinding(s_LightTexture, light.cookieBinding.textureID, light.cookieBinding.dimension);
    if (light.m_Type == kLightSpot && spotCookie != kNoTextureID)
        return sheet.SetTextureBinding(s_LightTexture, spotCookie, kTexDim2D);
    const bool hasFalloff = light.m_Type == kLightPoint || light.m_Type == kLightSpot;
    if (const Texture2D* const falloff = hasFalloff ? GetBuiltinAttenuationTexture() : nullptr)
        sheet.SetTextureBinding(s_LightTexture, falloff->GetTextureID(), kTexDim2D);
}

void SetupForwardLight(const SharedLightData& light, float intensity, const LightShaderContext& context)
{
    context.constants.SetVector(kShaderVecWorldSpaceLightPos0, GetShaderPosition(light));
    context.constants.SetVector(kShaderVecLightColor0, light.shaderColor * intensity);
    Matrix4x4f matrix;
    if (CalculateLightMatrix(light, matrix))
        context.constants.SetMatrix(kShaderMatWorldToLight, matrix);
    SetKindKeyword(&light, context.properties.keywords);
    SetLightTexture(light, context.spotCookie, context.properties.sheet);
}

void SetupNoLight(const LightShaderContext& context)
{
    context.constants.SetVector(kShaderVecWorldSpaceLightPos0, Vector4f(0, 0, 0, 0));
    context.constants.SetVector(kShaderVecLightColor0, Vector4f(0, 0, 0, 0));
    SetKindKeyword(nullptr, context.properties.keywords);
}

/// The cosine at the edge of its beam, how soon it is bright within, how fast it falls off, and its range, squared.
static Vector4f GetShape(const SharedLightData& light)
{
    constexpr float kHalfDegree = kDegreesToRadians / 2;
    const float range = Square(light.GetRange());
    const float falloff = light.m_Type == kLightDirectional ? 0 : kFalloff / range;
    if (light.m_Type != kLightSpot)
        return {-1, 1, falloff, range};
    const float outer = std::cos(light.m_SpotAngle * kHalfDegree);
    const float inner = std::cos(light.m_SpotAngle * kHalfDegree / 2);
    return {outer, inner == outer ? 1 : 1 / (inner - outer), falloff, range};
}

void SetupForwardBaseLights(const ForwardObjectLighting& lighting, const dynamic_array<ForwardLight>& lights,
                            const LightShaderContext& context)
{
    Vector4f x(0, 0, 0, 0), y(0, 0, 0, 0), z(0, 0, 0, 0), falloff(1, 1, 1, 1);
    Vector4f colors[kMostVertexLights] = {{0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}};
    const uint32_t count = std::min(lighting.vertexLightCount, kMostVertexLights);
    const uint32_t firstVertexLight = lighting.firstLight + lighting.pixelLightCount;
    for (uint32_t i = 0; i < count; ++i)
    {
        const ForwardLight& each = lights[firstVertexLight + i];
        const SharedLightData& light = *each.light->lightData;
        const Vector3f position = light.GetPosition();
        x[int(i)] = position.x;
        y[int(i)] = position.y;
        z[int(i)] = position.z;
        falloff[int(i)] = kFalloff / Square(light.GetRange());
        context.constants.SetVector(BuiltinShaderVector(kShaderVecSpotDirection0 + i),
                                    Vector4f(-GetDirection(light), 0)); // in the world, as the places are
        context.constants.SetVector(BuiltinShaderVector(kShaderVecLightAtten0 + i), GetShape(light));
        colors[i] = light.shaderColor * lighting.GetVertexLightShare(lights, i);
    }
    context.constants.SetVector(kShaderVec4LightPosX0, x);
    context.constants.SetVector(kShaderVec4LightPosY0, y);
    context.constants.SetVector(kShaderVec4LightPosZ0, z);
    context.constants.SetVector(kShaderVec4LightAtten0, falloff);
    for (uint32_t i = 0; i < kMostVertexLights; ++i)
        context.constants.SetVector(BuiltinShaderVector(kShaderVecVertexLightColor0 + i), colors[i]);
    context.properties.keywords.Set(kBuiltinKeywordVertexLightOn, count > 0);

    if (lighting.mainLight)
        SetupForwardLight(*lighting.mainLight->lightData, lighting.mainLightOcclusion, context);
    else
        SetupNoLight(context);
}

void SetupVertexLights(const ForwardObjectLighting& lighting, const dynamic_array<ForwardLight>& lights,
                       const LightShaderContext& context)
{
    const auto set = [&](BuiltinShaderVector first, uint32_t i, const Vector4f& value)
    { context.constants.SetVector(BuiltinShaderVector(first + i), value); };
    bool hasSpots = false, hasPoints = false;
    const uint32_t count = lighting.vertexLightCount;
    for (uint32_t i = 0; i < kMostVertexPassLights; ++i)
    {
        if (i >= count)
        {
            set(kShaderVecVertexLightColor0, i, Vector4f(0, 0, 0, 0));
            set(kShaderVecLightPosition0, i, Vector4f(0, 0, 1, 0));
            continue;
        }
        const ForwardLight& each = lights[lighting.firstLight + lighting.pixelLightCount + i];
        const SharedLightData& light = *each.light->lightData;
        const bool isDirectional = light.m_Type == kLightDirectional;
        set(kShaderVecVertexLightColor0, i, light.shaderColor * (each.light->fade * each.occlusion));
        set(kShaderVecLightPosition0, i,
            isDirectional ? Vector4f(-context.view.MultiplyVector3(GetDirection(light)), 0)
                          : Vector4f(context.view.MultiplyPoint3(light.GetPosition()), 1));
        set(kShaderVecSpotDirection0, i,
            light.m_Type == kLightSpot ? Vector4f(-context.view.MultiplyVector3(GetDirection(light)), 0)
                                       : Vector4f(0, 0, 1, 0));
        set(kShaderVecLightAtten0, i, GetShape(light));
        hasSpots |= light.m_Type == kLightSpot;
        hasPoints |= !isDirectional;
    }
    context.constants.SetVector(kShaderVecVertexLightParams, Vector4f(float(count), 0, 1, 0));
    SetKindKeyword(nullptr, context.properties.keywords);
    if (hasSpots || hasPoints)
        context.properties.keywords.Enable(hasSpots ? kBuiltinKeywordSpot : kBuiltinKeywordPoint);
}
