#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

class AABB;

/// Switches for people who look into a build.
struct NavMeshBuildDebugSettings
{
    static const char* GetTypeString() { return "NavMeshBuildDebugSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Flags, "m_Flags");
        transfer.Align();
    }

    uint8_t m_Flags = 0;
};

/// How a navigation mesh is built for one type of agent. The project settings keep one for each type, a NavMeshData the
/// one that it was built with. Builds correct it first:
///
///     NavMeshBuildSettings validated;
///     ValidateNavMeshBuildSettings(validated, nullptr, settings, bounds);
///
/// Scripts have the same struct, byte for byte. Flags are numbers there: anything but 0 is on.
struct NavMeshBuildSettings
{
    static const char* GetTypeString() { return "NavMeshBuildSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t agentTypeID = 0;
    float agentRadius = 0.5F;
    float agentHeight = 2;
    float agentSlope = 45;           ///< degrees
    float agentClimb = 0.4F;         ///< the highest step
    float ledgeDropHeight = 0;       ///< the highest jump down, for links that the build makes
    float maxJumpAcrossDistance = 0; ///< the widest gap, for the same
    float minRegionArea = 2;
    int32_t manualCellSize = 0; ///< else three voxels make an agent's radius
    float cellSize = 1 / 6.0F;  ///< of a voxel; it is half as high
    int32_t manualTileSize = 0; ///< else 256
    int32_t tileSize = 256;     ///< in voxels
    int32_t buildHeightMesh = 0;
    uint32_t maxJobWorkers = 0;             ///< 0: no limit
    int32_t preserveTilesOutsideBounds = 0; ///< such a build makes neither height meshes nor links
    NavMeshBuildDebugSettings debug;
};
static_assert(sizeof(NavMeshBuildSettings) == 64);

/// Makes settings with which a mesh can be built, and tells what was wrong or looks wrong. `messages` may be null. Any
/// thread.
void ValidateNavMeshBuildSettings(NavMeshBuildSettings& validated, dynamic_array<core::string>* messages,
                                  const NavMeshBuildSettings& settings, const AABB& bounds);

/// The messages of ValidateNavMeshBuildSettings.
dynamic_array<core::string> InternalValidationReport(const NavMeshBuildSettings& settings, const AABB& bounds);

template <class TransferFunction>
void NavMeshBuildSettings::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(agentTypeID, "agentTypeID");
    transfer.Transfer(agentRadius, "agentRadius");
    transfer.Transfer(agentHeight, "agentHeight");
    transfer.Transfer(agentSlope, "agentSlope");
    transfer.Transfer(agentClimb, "agentClimb");
    transfer.Transfer(ledgeDropHeight, "ledgeDropHeight");
    transfer.Transfer(maxJumpAcrossDistance, "maxJumpAcrossDistance");
    transfer.Transfer(minRegionArea, "minRegionArea");
    transfer.Transfer(manualCellSize, "manualCellSize");
    transfer.Transfer(cellSize, "cellSize");
    transfer.Transfer(manualTileSize, "manualTileSize");
    transfer.Transfer(tileSize, "tileSize");
    transfer.Transfer(buildHeightMesh, "buildHeightMesh");
    transfer.Transfer(maxJobWorkers, "maxJobWorkers");
    transfer.Transfer(preserveTilesOutsideBounds, "preserveTilesOutsideBounds");
    transfer.Transfer(debug, "debug");
    if (transfer.IsVersionSmallerOrEqual(2))
        transfer.Transfer(buildHeightMesh, "accuratePlacement");
}
