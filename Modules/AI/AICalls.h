#pragma once

#include "Modules/AI/Data/NavMeshBuildSettings.h"

#include <cstddef>
#include <cstring>

// What scripts can call of the module, beside the classes that serve them.

void BindNavMeshAgentCalls();
void BindNavMeshBuilderCalls();
void BindNavMeshCalls();
void BindNavMeshDataCalls();
void BindNavMeshObstacleCalls(); ///< and those of off-mesh links
void BindNavMeshQueryCalls();

/// Leaves the bytes behind the last field alone: a script's struct may use them.
inline void CopyToScript(NavMeshBuildSettings& result, const NavMeshBuildSettings& settings)
{
    memcpy(static_cast<void*>(&result), &settings, offsetof(NavMeshBuildSettings, debug) + 1);
}
