/*
 * Turns the scene's lights and the custom ones into the solver's form, and brings the manager's
 * set of lights in line with them. A light's guid is made from a hash of its data, so a light that
 * changes becomes another light: the old one is removed and a new one added. UpdateLights merges
 * both sources, compares their keys with m_Registered, and passes on the differences.
 */
#include "Modules/GlobalIllumination/Inputs/SolverLights.h"

#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Lighting/Culling/ActiveLight.h"
#include "Runtime/Lighting/LightFalloff.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <cmath>
#include <numbers>

using namespace Enlighten;

static ProfilerMarker s_UpdateLights("EnlightenRuntimeManager.UpdateLights", kProfilerLighting);

static void Copy(const Vector3f& from, float (&to)[3])
{
    std::copy_n(from.GetPtr(), 3, to);
}

// --- What they look like ---

bool ConvertLightDataGI(const LightDataGI& data, SolverLight& light)
{
    // Indexed by LightDataGI's type, so the order must be that of its constants. The test below
    // keeps larger types from reading past the end.
    static constexpr LightKind kKinds[] = {kDirectionalLight, kPointLight, kSpotLight, kRectangleLight};
    const LinearColor& color = data.indirectColor;
    if (color.intensity == 0 || data.type > LightDataGI::kRectangle)
        return false;
    light = {.light = {.guid = ToGeoGuid(GetHashKey(data)),
                       .kind = kKinds[data.type],
                       .range = data.range,
                       .coneAngle = data.coneAngle,
                       .innerConeAngle = data.innerConeAngle},
             .falloff = data.falloff};
    Copy(Vector3f(color.red, color.green, color.blue) * color.intensity, light.light.color);
    Copy(data.position, light.light.position);
    Copy(RotateVectorByQuat(data.orientation, Vector3f::kZAxis), light.light.direction);
    if (data.type == LightDataGI::kRectangle)
    {
        const AreaLightSize size = GetAreaLightSize(data);
        light.light.size[0] = size.width;
        light.light.size[1] = size.height;
        // The light shines along its own z axis, so x and y span the rectangle.
        Copy(RotateVectorByQuat(data.orientation, Vector3f::kXAxis), light.light.axes[0]);
        Copy(RotateVectorByQuat(data.orientation, Vector3f::kYAxis), light.light.axes[1]);
    }
    return true;
}

// Gamma colours are multiplied by both intensities before they become linear; the curve is not a
// straight line, so the order matters. White with intensity 2 and bounce 3 gives
// GammaToLinearSpace(6) in each channel.
static Vector3f GetBouncingColor(const LightState& light)
{
    const bool isLinear = GetGraphicsSettings().m_LightsUseLinearIntensity;
    const ColorRGBAf& color = isLinear ? light.finalColor : light.m_Color;
    const float factor = isLinear ? light.m_BounceIntensity : light.m_Intensity * light.m_BounceIntensity;
    Vector3f result(color.r * factor, color.g * factor, color.b * factor);
    if (!isLinear)
        for (int channel = 0; channel < 3; ++channel)
            result[channel] = GammaToLinearSpace(result[channel]);
    return result;
}

bool ConvertCustomLight(const LightState& data, SolverLight& light)
{
    // The order is that of m_Type, which differs from the order of LightDataGI's types above.
    static constexpr LightKind kKinds[] = {kSpotLight, kDirectionalLight, kPointLight, kRectangleLight};
    if (data.m_BounceIntensity == 0 || data.m_Type < kLightSpot || data.m_Type > kLightRectangle)
        return false;
    // The baking modes join the key, so a light whose mode changes is registered anew.
    Hash128 key = ComputeLightHash(data);
    key.Append(data.m_BakingOutput.lightmapBakeType);
    key.Append(data.m_BakingOutput.mixedLightingMode);
    light = {.light = {.guid = ToGeoGuid(key), .kind = kKinds[data.m_Type], .range = data.GetRange()},
             .falloff = kFalloffLegacy};
    Copy(GetBouncingColor(data), light.light.color);
    Copy(data.GetPosition(), light.light.position);
    Copy(data.localToWorld.GetAxis(2), light.light.direction);
    if (data.m_Type == kLightSpot)
    {
        constexpr float kInnerPart = 0.71875F; // of the cone's width
        light.light.coneAngle = data.m_SpotAngle * std::numbers::pi_v<float> / 180;
        // The part is taken of the tangent, not of the angle: a cone of 90 degrees has a
        // half-angle whose tangent is 1, so the inner one is 2 * atan(0.71875), about 71.4
        // degrees.
        light.light.innerConeAngle = 2 * std::atan(kInnerPart * std::tan(light.light.coneAngle / 2));
    }
    return true;
}

// --- Which ones there are ---

void SolverLights::SetCustomLights(const dynamic_array<ActiveLight>& lights)
{
    // The manager hears of the new set at the next UpdateLights.
    m_CustomLights.Clear();
    for (const ActiveLight& active : lights)
        if (SolverLight light; ConvertCustomLight(*active.lightData, light))
            m_CustomLights.Add(light);
}

static void AddLight(SolverLight light, HLRTManager& manager)
{
    // The light refers to the table's values, so the table is released after the manager has taken
    // the light.
    const auto* const table =
        NewWithLabel<LightFalloffTable>(kMemGI, kMemGI, LightFalloffType(light.falloff), light.light.range);
    light.light.falloff = table->GetValues();
    manager.AddLight(light.light);
    table->Release();
}

void SolverLights::UpdateLights(HLRTManager& manager)
{
    const ProfilerMarker::AutoSample sample(s_UpdateLights);
    m_SceneLights.UpdateChangedLights();
    const SortedHashSet<LightDataGI>& sceneLights = m_SceneLights.GetLights();
    Hash128 current = sceneLights.GetCombinedHash();
    current.Append(m_CustomLights.GetCombinedHash());
    // The new hash is stored in the same step. If neither source has changed, the lights need not
    // be converted.
    if (std::exchange(m_Current, current) == current)
        return;
    // A copy, so that the scene's lights don't end up among the custom ones.
    SortedHashSet<SolverLight> lights = m_CustomLights;
    for (const LightDataGI& data : sceneLights.GetEntries())
        if (SolverLight light; ConvertLightDataGI(data, light))
            lights.Add(light);
    dynamic_array<Hash128> added(kMemTempAlloc), removed(kMemTempAlloc);
    // If A and B are registered, and B and C are wanted, A is removed, C is added and B stays
    // untouched. A light that has moved is in both lists, under its old key and its new one.
    Difference(m_Registered, lights, added, removed);
    for (const Hash128& key : removed)
    {
        manager.RemoveLight(ToGeoGuid(key));
        m_Registered.Erase(key);
    }
    for (const Hash128& key : added)
    {
        AddLight(*lights.Find(key), manager);
        m_Registered.Add(key);
    }
}
