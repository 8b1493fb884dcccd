#pragma once

#include "Modules/AI/Data/NavMeshBuildSettings.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"

/// A tile in the form that the navigation mesh takes: see NavMeshTileFormat.h. Without bytes it is an empty slot.
struct NavMeshTileData
{
    using bitwise_movable = NavMeshTileData;
    static const char* GetTypeString() { return "NavMeshTileData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<uint8_t> m_MeshData;
    Hash128 m_Hash; ///< of what the tile was built from
};

/// A terrain whose heights agents follow exactly.
struct HeightmapData
{
    static const char* GetTypeString() { return "HeightmapData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    Matrix4x4f surfaceToTerrain = Matrix4x4f::identity;
    PPtr<Object> terrainData;
    bool isRotated = false;
};

/// A box around some triangles. The nodes of a tree stand depth first.
struct HeightMeshBVNode
{
    static const char* GetTypeString() { return "HeightMeshBVNode"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(min, "min");
        transfer.Transfer(max, "max");
        transfer.Transfer(i, "i");
        transfer.Transfer(n, "n");
    }

    Vector3f min = Vector3f::kZero;
    Vector3f max = Vector3f::kZero;
    int32_t i = 0; ///< the first triangle; below 0, how many nodes to skip to leave the subtree
    int32_t n = 0; ///< how many triangles there are
};

/// The ground as it was built, with fewer triangles. Agents stand on it exactly.
struct HeightMeshData
{
    using bitwise_movable = HeightMeshData;
    static const char* GetTypeString() { return "HeightMeshData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    /// Whether every triangle and node leads to something that is there.
    bool IsConsistent() const;

    dynamic_array<Vector3f> m_Vertices;
    dynamic_array<int32_t> m_Indices; ///< three for each triangle
    dynamic_array<HeightMeshBVNode> m_Nodes;
    AABB m_Bounds = AABB::kZero;
};

/// A way between two tiles that the build has found: a jump down, or across.
struct AutoOffMeshLinkData
{
    static const char* GetTypeString() { return "AutoOffMeshLinkData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Start, "m_Start");
        transfer.Transfer(m_End, "m_End");
        transfer.Transfer(m_Radius, "m_Radius");
        transfer.Transfer(m_LinkType, "m_LinkType");
        transfer.Transfer(m_Area, "m_Area");
        transfer.Transfer(m_LinkDirection, "m_LinkDirection");
    }

    Vector3f m_Start = Vector3f::kZero;
    Vector3f m_End = Vector3f::kZero;
    float m_Radius = 0;
    uint16_t m_LinkType = 0;
    uint8_t m_Area = 0;
    uint8_t m_LinkDirection = 0;
};

/// A navigation mesh for one type of agent, as an asset: tiles, exact heights, links, and where it stands. It does
/// nothing by itself: the NavMeshManager is asked to add it to the world, and takes it out before it is destroyed.
/// Changes count when it is added the next time. Main thread only, but for reading it from a file.
class NavMeshData final : public NamedObject
{
    DECLARE_NATIVE_CLASS(NavMeshData, NamedObject, 238)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void MainThreadCleanup() override;
    void CheckConsistency() override; ///< drops height meshes with invalid indices

    /// Removes the tiles with these indices, which must be valid and different, and all empty tiles. The others close
    /// up, and the new tiles follow them. `newTiles` is left empty, `newIndices` tells where its tiles are.
    void UpdateTiles(const dynamic_array<int32_t>& removedTiles, dynamic_array<NavMeshTileData>& newTiles,
                     dynamic_array<int32_t>& newIndices);

    bool HasHeightMeshData() const { return !m_HeightMeshes.empty() || !m_Heightmaps.empty(); }

    NavMeshBuildSettings m_NavMeshBuildSettings; ///< the tiles were built with them
    dynamic_array<NavMeshTileData> m_NavMeshTiles{kMemAI};
    dynamic_array<HeightmapData> m_Heightmaps;
    dynamic_array<HeightMeshData> m_HeightMeshes{kMemAI};
    dynamic_array<AutoOffMeshLinkData> m_OffMeshLinks{kMemAI};
    AABB m_SourceBounds = AABB::kZero; ///< the box that was built
    Quaternionf m_Rotation = Quaternionf::kIdentity;
    Vector3f m_Position = Vector3f::kZero;
    int32_t m_AgentTypeID = 0; ///< of the links
};
