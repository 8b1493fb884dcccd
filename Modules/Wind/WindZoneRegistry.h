#pragma once

#include "Runtime/Modules/WindModuleInterface.h"

/// The wind zones that are on. Main thread only.
class WindZoneRegistry final : public WindModuleInterface
{
public:
    /// The registry is there even while the module doesn't run: then only the zones know it.
    static WindZoneRegistry& Get();

    void AddZone(ListNode<WindZoneInterface>& node) { m_Zones.PushBack(node); }

    Vector4f ComputeWindForce(const AABB& box) const override;
    Vector3f ComputeWindVector(const AABB& box, WindZoneMode mode) const override;
    const IntrusiveList<WindZoneInterface>& GetActiveZones() const override { return m_Zones; }

private:
    IntrusiveList<WindZoneInterface> m_Zones;
};
