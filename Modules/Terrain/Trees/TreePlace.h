#pragma once

#include "Modules/Terrain/TerrainData.h"

/// The place and size of a tree in the world.
struct TreePlace
{
    TreePlace(const TerrainData& data, const Vector3f& terrainPosition, const TreeInstance& tree)
        : prototype(data.GetTreeDatabase().m_PreparedPrototypes[size_t(tree.index)])
        , position(Scale(tree.position, data.GetHeightmap().GetSize()) + terrainPosition)
        , scale(tree.widthScale, tree.heightScale, tree.widthScale)
        , bounds(position + Scale(scale, prototype.bounds.GetCenter()), Scale(scale, prototype.bounds.GetExtent()))
    {
    }

    const PreparedTreePrototype& prototype;
    Vector3f position;
    Vector3f scale; ///< the instance's own
    AABB bounds;
};
