#pragma once

#include "Modules/AI/Crowd/CrowdManager.h"

// The steps with which the jobs of an update handle the path of one agent. Each thread brings its own query.

/// Whether the polygons ahead may still be walked on. If they may not, it looks for a way around them. If there is
/// none, it has the agent stand still and ask for another path, and returns false.
bool ValidateAndRepairCorridor(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query);

bool NeedsRepath(const CrowdAgent& agent, const NavMesh& navMesh);

/// Finds where the agent turns next, and how far it has to go. Cuts corners where nothing is in the way.
void UpdateCorners(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query);

/// The length of the way that is left. It is infinite as long as the end lies beyond the corners.
float GetRemainingDistance(const Vector3f& position, const CornerBuffer& corners, const PathCorridor& corridor);
