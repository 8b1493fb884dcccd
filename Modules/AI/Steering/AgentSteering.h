#pragma once

#include "Modules/AI/Steering/ObstacleAvoidanceQuery.h"
#include "Modules/AI/Steering/ProximityGrid.h"

/// The data that all agents see in one update. Nobody changes them while jobs run, but for their own agents.
struct CrowdUpdateContext
{
    const dynamic_array<CrowdAgent>& agents;
    const dynamic_array<CrowdObstacle>& obstacles;
    const ObstacleAvoidanceParams* avoidanceParams; // for each type
    const ProximityGrid& grid;
    const NavMesh& navMesh;
    float predictionTime;
    float deltaTime;
};

// The steps of an update, for one agent each. The first one is NeighbourSearch.

/// Finds the walls around the agent, unless it still knows them, or is about to arrive.
void UpdateBoundary(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query,
                    const CrowdUpdateContext& context);
/// Sets `m_Displacement`: away from neighbours that are too near. Looks at them before anybody moves.
void CollectSeparation(CrowdAgent& agent, const CrowdUpdateContext& context);
/// Finds the direction and the speed that the agent would like to have. It slows down before the end of its way.
void Steer(CrowdAgent& agent, const CrowdUpdateContext& context);
/// Changes that velocity so that the agent passes its neighbours and walls. Looks at neighbours as they were before
/// anybody moved.
void AvoidObstacles(CrowdAgent& agent, ObstacleAvoidanceQuery& query, const CrowdUpdateContext& context);
void Integrate(CrowdAgent& agent, const CrowdUpdateContext& context);
/// Sets `m_Displacement`: out of whatever it overlaps.
void CollectCollisions(CrowdAgent& agent, const CrowdUpdateContext& context);
