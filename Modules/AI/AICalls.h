#pragma once

#include "Modules/AI/Data/NavMeshBuildSettings.h"

#include <cstddef>
#include <cstring>

// Each of these binds the calls of one part of the module.

void BindNavMeshAgentCalls();
void BindNavMeshBuilderCalls();
void BindNavMeshCalls();
void BindNavMeshDataCalls();
void BindNavMeshObstacleCalls(); ///< also binds the calls of off-mesh links
void BindNavMeshQueryCalls();

/// Copies the fields to a script. The bytes behind the last field stay as they are, since the script's struct may use
/// them.
inline void CopyToScript(NavMeshBuildSettings& result, const NavMeshBuildSettings& settings)
{
    memcpy(static_cast<void*>(&result), &settings, offsetof(NavMeshBuildSettings, debug) + 1);
}
