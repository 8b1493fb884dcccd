#pragma once

#include "Modules/AI/Steering/AgentSteering.h"

/// Finds whom agents may meet soon, one agent after the other. Those who stand beside each other mostly have the same
/// ones around them, so the search keeps them for the next agent: a new update needs a new search.
class NeighbourSearch
{
public:
    void CollectNeighbours(CrowdAgent& agent, const CrowdUpdateContext& context);

private:
    static constexpr int32_t kMaxCandidates = 64;

    /// Four candidates side by side.
    struct FourCandidates
    {
        Float4 x, y, z, radius, speed;
        Int4 priority;
        Int4 handle; // only the lower half, which is unique
    };

    void FindCandidates(const ProximityGrid& grid, const ProximityGrid::Cells& cells);

    ProximityGrid::Cells m_Cells = {0, 0, -1, -1}; // the cells of the candidates: none at first
    int32_t m_Count = 0;
    int32_t m_Items[kMaxCandidates] = {};
    FourCandidates m_Candidates[kMaxCandidates / 4] = {};
};
