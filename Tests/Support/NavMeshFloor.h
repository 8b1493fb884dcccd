#pragma once

#include "GameData/Navigation.h"
#include "Modules/AI/NavMesh/NavMeshQuery.h"

#include <cstring>
#include <gtest/gtest.h>

/// A navigation mesh to walk on, with somebody who asks it:
///
///     NavMeshFloor floor(8);                     // tiles of 8 x 8 m
///     floor.Add(GameData::FloorTile(0, 0, 8));
///     NavMeshPolyRef ref = floor.FindPoly({1.5F, 0, 1.5F});
struct NavMeshFloor
{
    explicit NavMeshFloor(int32_t tileSize, const Vector3f& position = Vector3f::kZero,
                          const Quaternionf& rotation = Quaternionf::kIdentity)
    {
        settings.cellSize = 0.25F;
        settings.tileSize = tileSize * 4;
        surface = navMesh.AddSurface(1, settings, position, rotation);
        query.Init(&navMesh, 4096);
    }

    NavMeshPolyRef Add(const GameData::GroundTile& tile) { return Add(tile.Bytes()); }
    NavMeshPolyRef Add(const std::string& bytes)
    {
        auto* data = static_cast<uint8_t*>(AllocateWithLabel(bytes.size(), 16, kMemAI));
        memcpy(data, bytes.data(), bytes.size());
        NavMeshPolyRef tile = 0;
        EXPECT_EQ(navMesh.AddTile(data, bytes.size(), kTileFreeData, surface, &tile), kNavMeshSuccess);
        return tile;
    }

    /// The polygon at the place, or 0. Half a metre up and down count, too.
    NavMeshPolyRef FindPoly(const Vector3f& position, const QueryFilter& filter = {}) const
    {
        Vector3f nearest;
        return query.FindNearestPoly(position, Vector3f(0.01F, 0.5F, 0.01F), filter, true, nearest);
    }

    std::vector<NavMeshPolyRef> FindPath(const Vector3f& start, const Vector3f& end, const QueryFilter& filter = {},
                                         NavMeshStatus* status = nullptr)
    {
        int32_t size = 0;
        std::vector<NavMeshPolyRef> path(1000);
        query.BeginFindPath(FindPoly(start), FindPoly(end), start, end, &filter);
        query.UpdateFindPath(1 << 20);
        query.EndFindPath(size);
        const NavMeshStatus result = query.GetPathResult(path.data(), size, path.size());
        path.resize(size);
        if (status)
            *status = result;
        return path;
    }

    /// The places at which the path from one place to the other turns, with both ends.
    std::vector<Vector3f> FindCorners(const Vector3f& start, const Vector3f& end, const QueryFilter& filter = {})
    {
        const std::vector<NavMeshPolyRef> path = FindPath(start, end, filter);
        std::vector<Vector3f> corners(100);
        uint8_t flags[100];
        NavMeshPolyRef polys[100];
        int32_t count = 0;
        query.FindCorners(start, end, path.data(), path.size(), corners.data(), flags, polys, count, 100);
        corners.resize(count);
        return corners;
    }

    NavMesh navMesh;
    NavMeshQuery query;
    NavMeshBuildSettings settings;
    int32_t surface;
};
