#pragma once

#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/World/HeightMeshQuery.h"
#include "Modules/AI/World/NavMeshManager.h"

/// The parts that come and go together. The query goes before its mesh.
struct NavMeshManager::World
{
    NavMesh navMesh;
    NavMeshQuery query;
    HeightMeshQuery heights;
};
