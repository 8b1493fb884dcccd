/*
 * Adds up the wind that the listed zones make at a box. Both sums get a zone's direction from
 * GetWind. The force also counts pulse, distance and turbulence, while the vector takes the zones
 * of one mode at their full main strength.
 */
#include "Modules/Wind/WindZoneRegistry.h"

#include "Modules/Wind/WindZone.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <numbers>

static LazyStaticObject<WindZoneRegistry> s_Registry(kMemManager, "Managers", "WindZoneRegistry");

WindZoneRegistry& WindZoneRegistry::Get()
{
    return *s_Registry;
}

float WindZoneSettings::GetPulse(double time, float phase) const
{
    // Three cosines of different speed make gusts that don't repeat soon. Their sum times 0.333
    // stays within -1 and 1: at angle 0 it is 0.999, so a magnitude of 0.5 gives a factor of about
    // 1.5.
    const double angle = time * std::numbers::pi * pulseFrequency + phase;
    const float pulse = float(std::cos(angle) + std::cos(angle * 0.375) + std::cos(angle * 0.05)) * 0.333F;
    return 1 + pulse * pulseMagnitude;
}

namespace
{
struct WindAtPlace
{
    Vector3f direction = Vector3f::kZero;
    float strength = 0; ///< from 0 to 1; 0: the zone doesn't reach it
};

WindAtPlace GetWind(const WindZoneInterface& zone, const AABB& box)
{
    const WindZoneSettings& settings = zone.GetSettings();
    // The cast needs each zone in the list to be a WindZone.
    const Transform& transform = static_cast<const WindZone&>(zone).GetTransform();
    if (settings.mode == kDirectionalWind)
        return {transform.TransformDirection(Vector3f::kZAxis), 1};
    const Vector3f position = transform.GetPosition();
    // Without the limit, squaring would make a radius of -10 work like 10.
    const float radius = std::max(settings.radius, 0.0F);
    const float strength = 1 - box.SqrDistance(position) / (radius * radius);
    // Written this way round, the test also catches NaN, which 0 / 0 gives for a zone of radius 0
    // inside the box.
    if (!(strength > 0))
        return {};
    // Aims at three quarters of the box's height: for a box from y = 0 to 4 that is 3.
    const Vector3f crown = box.GetCenter() + Vector3f(0, box.GetExtent().y * 0.5F, 0);
    return {NormalizeSafe(crown - position), strength};
}
} // namespace

Vector4f WindZoneRegistry::ComputeWindForce(const AABB& box) const
{
    const double time = GetTimeManager().GetTimeSinceLevelLoad();
    // The phase depends on the place, so trees don't sway in step: 10 m along x shift it by 1
    // radian.
    const float phase = 0.1F * box.GetCenter().x + 0.1F * box.GetCenter().z;
    Vector4f sum = Vector4f::kZero;
    for (const WindZoneInterface& zone : m_Zones)
    {
        const WindZoneSettings& settings = zone.GetSettings();
        const WindAtPlace wind = GetWind(zone, box);
        const float strength = settings.GetPulse(time, phase) * wind.strength;
        const Vector3f force = wind.direction * (settings.main * strength);
        const float turbulence = settings.turbulence * strength;
        if (IsFinite(force) && std::isfinite(turbulence)) // else this zone would spoil the whole sum
            sum = sum + Vector4f(force.x, force.y, force.z, turbulence);
    }
    return sum;
}

Vector3f WindZoneRegistry::ComputeWindVector(const AABB& box, WindZoneMode mode) const
{
    Vector3f sum = Vector3f::kZero;
    // A zone out of reach has a zero direction and adds nothing. Were its main strength infinite,
    // the product would be NaN, which IsFinite keeps out.
    for (const WindZoneInterface& zone : m_Zones)
        if (zone.GetSettings().mode == mode)
            if (const Vector3f force = GetWind(zone, box).direction * zone.GetSettings().main; IsFinite(force))
                sum = sum + force;
    return sum;
}
