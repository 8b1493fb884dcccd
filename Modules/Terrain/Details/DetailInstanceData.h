#pragma once

#include "Modules/Terrain/Details/DetailMesh.h"
#include "Runtime/GfxDevice/SharedObject.h"

/// The instances of a patch, with a group for each prototype that is drawn as instances. Any thread may read them.
struct DetailInstanceData final : SharedObject
{
    DetailInstanceData() : SharedObject(kMemTerrain) {}

    DetailInstances instances;
};
