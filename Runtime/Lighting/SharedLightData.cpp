#include "Runtime/Lighting/SharedLightData.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

static constexpr float kWidestSpot = 179; // degrees

void LightState::CheckConsistency()
{
    const auto isUsable = [this](const Texture& cookie)
    {
        if ((cookie.GetDimension() == kTexDimCube) != (m_Type == kLightPoint))
            return false;
        if (m_Type != kLightSpot || cookie.GetDataWidth() == cookie.GetDataHeight())
            return true;
        LogErrorObject(ownerID, "Spotlight cookies must be square (width and height must be equal)");
        return false;
    };
    const Texture* const cookie = PPtr<Texture>(m_Cookie);
    if (cookie && !isUsable(*cookie))
        m_Cookie = 0;

    m_Type = std::clamp<int32_t>(m_Type, kLightSpot, kLightDisc);
    if (m_Lightmapping != kLightMixed && m_Lightmapping != kLightBaked)
        m_Lightmapping = kLightRealtime;
    if (m_Type == kLightDisc)
        m_Lightmapping = kLightBaked;

    // Numbers that are none become the lowest.
    const auto limit = [](float& value, float lowest, float highest = std::numeric_limits<float>::infinity())
    { value = value > lowest ? std::min(value, highest) : lowest; };
    limit(m_Range, 0);
    limit(m_Intensity, 0);
    limit(m_AreaSize.x, 0);
    limit(m_AreaSize.y, 0);
    limit(m_SpotAngle, 1, kWidestSpot);
    limit(m_InnerSpotAngle, 0, m_SpotAngle);
    limit(m_CookieSize, 0);
    limit(m_Shadows.m_Strength, 0, 1);
    limit(m_Shadows.m_Bias, 0, 10);
    limit(m_Shadows.m_NormalBias, 0, 10);
    limit(m_Shadows.m_NearPlane, std::min(0.1F, 0.01F * m_Range), 10);
    limit(m_BounceIntensity, 0);
}

static ColorRGBAf GetFinalColor(const LightState& light)
{
    const float intensity = light.m_Intensity;
    const ColorRGBAf& color = light.m_Color;
    if (!HasManagerInContext(kGraphicsSettings) || !GetGraphicsSettings().m_LightsUseLinearIntensity)
        return GammaToLinearSpace(
            ColorRGBAf(color.r * intensity, color.g * intensity, color.b * intensity, color.a * intensity));
    const ColorRGBAf filter =
        light.m_UseColorTemperature ? CorrelatedColorTemperatureToRGB(light.m_ColorTemperature) : ColorRGBAf::kWhite;
    const ColorRGBAf linear = GammaToLinearSpace(color);
    return {linear.r * filter.r * intensity, linear.g * filter.g * intensity, linear.b * filter.b * intensity,
            linear.a * filter.a * intensity};
}

/// Infinite values would become NaN in shaders, and black wherever the light reaches.
static ColorRGBAf KeepFinite(const ColorRGBAf& color)
{
    constexpr float kBrightest = 1e15F;
    const auto limit = [=](float value)
    { return std::isnan(value) ? 0.0F : std::clamp(value, -kBrightest, kBrightest); };
    return {limit(color.r), limit(color.g), limit(color.b), limit(color.a)};
}

static Vector4f GetShaderColor(const ColorRGBAf& color)
{
    if (GetActiveColorSpace() == kLinearColorSpace)
        return {color.r, color.g, color.b, color.a};
    return {LinearToGammaSpace(color.r), LinearToGammaSpace(color.g), LinearToGammaSpace(color.b), color.a};
}

void LightState::Recompute()
{
    if (uint32_t(m_Type) > kLightDisc)
        LogErrorObject(ownerID, "Unsupported light type");
    finalColor = KeepFinite(GetFinalColor(*this));
    shaderColor = GetShaderColor(finalColor);
    const float halfAngle = std::min(m_SpotAngle, kWidestSpot) * std::numbers::pi_v<float> / 360;
    spotCotangent = std::cos(halfAngle) / std::sin(halfAngle);
    spotSecant = 1 / std::cos(halfAngle);
    if (m_Type == kLightDisc)
        areaRange = m_Range + m_AreaSize.x * 0.5F;
    else if (m_Type == kLightRectangle)
        areaRange = m_Range + std::hypot(m_AreaSize.x, m_AreaSize.y) * 0.5F;
}

static int32_t GetBakeType(const LightState& light)
{
    const bool isRealtimeAllowed =
        light.m_Type != kLightRectangle ||
        (HasManagerInContext(kGraphicsSettings) && GetGraphicsSettings().m_RealtimeDirectRectangularAreaLights);
    if (light.m_Type == kLightDisc || !isRealtimeAllowed)
        return kLightBaked;
    return light.m_BakingOutput.isBaked ? light.m_BakingOutput.lightmapBakeType : int32_t(kLightRealtime);
}

LightRuntimeRole GetLightRuntimeRole(const LightState& light)
{
    const int32_t type = GetBakeType(light);
    if (type == kLightBaked)
        return kLightRoleBaked;
    return type == kLightMixed && light.m_BakingOutput.mixedLightingMode == kMixedIndirect ? kLightRoleBakedIndirect
                                                                                           : kLightRoleRealtime;
}

bool HasShadowMask(const LightState& light)
{
    return GetBakeType(light) == kLightMixed && light.m_BakingOutput.mixedLightingMode == kMixedShadowMask;
}

void SharedLightData::ExecuteCommandBuffers(LightEvent event, uint32_t passes) const
{
    if (commandBuffers.GetCommandBufferCount() == 0)
        return;
    RenderNodeQueue nodes(kMemTempJobAlloc);
    commandBuffers.ExecuteCommandBuffers(event, passes, nodes, ownerID);
}
