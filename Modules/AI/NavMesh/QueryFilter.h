#pragma once

#include <cstdint>

/// Tells which ground may be walked on, and what a metre of it costs.
struct QueryFilter
{
    QueryFilter()
    {
        for (float& cost : m_AreaCost)
            cost = 1;
    }

    /// Brings a cost into the possible range: with costs below 0, a search would never end.
    static float LimitCost(float cost) { return cost > 0 ? cost < __FLT_MAX__ ? cost : __FLT_MAX__ : 0; }
    float GetAreaCost(uint32_t area) const { return LimitCost(m_AreaCost[area]); }
    bool Passes(uint32_t polyFlags) const { return polyFlags & m_AreaMask; }
    bool operator==(const QueryFilter& other) const = default;

    float m_AreaCost[32];
    uint32_t m_AreaMask = ~0u;
    int32_t m_AgentTypeId = -1; ///< searches that begin with a position look only for ground of these agents; -1: any
};
