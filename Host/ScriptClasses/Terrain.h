#pragma once

#include "Host/ScriptClasses/Physics.h"

namespace QuarnEngine
{

/// The ground of a terrain, and what stands on it: an asset.
struct TerrainData : Object
{
    TerrainData() {}
};

/// Makes a terrain solid, and its trees.
struct TerrainCollider : Collider
{
    TerrainCollider() {}

    TerrainData* GetTerrainData()
    {
        return CallEngine<"QuarnEngine.TerrainCollider::get_terrainData", TerrainData*>(this);
    }
    void SetTerrainData(TerrainData* data) { CallEngine<"QuarnEngine.TerrainCollider::set_terrainData">(this, data); }

    /// With `includesHoles`, as if the ground were whole.
    bool Raycast(const Ray& ray, RaycastHit* hit, float maxDistance = kEndless, bool includesHoles = false)
    {
        bool hasHit = false;
        CallEngine<"QuarnEngine.TerrainCollider::Raycast_Injected">(this, ray, includesHoles, &hasHit, maxDistance,
                                                                    hit);
        return hasHit;
    }
};

} // namespace QuarnEngine
