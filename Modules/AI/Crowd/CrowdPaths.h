#pragma once

#include "Modules/AI/Crowd/CrowdManager.h"

// What the jobs of an update do with the path of one agent. Each thread brings its own query.

/// Whether the polygons ahead may still be walked on. If not, finds a way around them, or has the agent stand still and
/// ask for another path: false.
bool ValidateAndRepairCorridor(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query);

bool NeedsRepath(const CrowdAgent& agent, const NavMesh& navMesh);

/// Finds where the agent turns next, and how far it has to go. Cuts corners where nothing is in the way.
void UpdateCorners(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query);

/// Endless as long as the end lies beyond the corners.
float GetRemainingDistance(const Vector3f& position, const CornerBuffer& corners, const PathCorridor& corridor);
