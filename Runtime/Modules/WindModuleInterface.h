#pragma once

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Modules/ModuleInterfaces.h"

/// Known to data and scripts by number. All numbers but 0 blow as a sphere does.
enum WindZoneMode : int32_t
{
    kDirectionalWind, ///< along the forward axis, everywhere
    kSphericalWind    ///< away from the zone, up to its radius
};

struct WindZoneSettings
{
    WindZoneMode mode = kDirectionalWind;
    float radius = 20;
    float main = 1;
    float turbulence = 1;
    float pulseMagnitude = 0.5F;
    float pulseFrequency = 0.01F;

    /// Returns the factor by which the strength differs from the usual one. The phase tells places apart.
    float GetPulse(double time, float phase = 0) const;
};

/// A wind zone, as others see it.
class WindZoneInterface
{
public:
    virtual bool IsActive() const = 0;
    virtual uint32_t GetLayerMask() const = 0; ///< the bit of its layer
    virtual Matrix4x4f GetLocalToWorldMatrix() const = 0;
    const WindZoneSettings& GetSettings() const { return m_Settings; }

protected:
    ~WindZoneInterface() = default;

    WindZoneSettings m_Settings;
};

/// The wind of the scene, for trees and particles. Main thread only.
class WindModuleInterface
{
public:
    /// The force of all zones on a box at present: the wind, and the turbulence in w.
    virtual Vector4f ComputeWindForce(const AABB& box) const = 0;
    /// The steady wind of the zones of one mode that reach the box.
    virtual Vector3f ComputeWindVector(const AABB& box, WindZoneMode mode) const = 0;
    /// The zones, beginning with the one that came first.
    virtual const IntrusiveList<WindZoneInterface>& GetActiveZones() const = 0;

protected:
    ~WindModuleInterface() = default;
};
