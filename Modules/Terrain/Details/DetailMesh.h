#pragma once

#include "Modules/Terrain/Details/DetailDatabase.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"

class Heightmap;
class SharedMeshData;
struct XorshiftRandom;

/// A patch of details, with everything that decides where they are. Nobody may change it while a job reads it.
struct DetailPatchSource
{
    /// Takes a patch of the terrain, which must exist.
    DetailPatchSource(const TerrainData& terrain, int32_t patchX, int32_t patchY, float densityScale);

    const DetailPatch* patch;
    const dynamic_array<DetailPrototype>* prototypes;
    const Heightmap* heightmap;
    Vector3f terrainSize;
    int32_t patchCount;   ///< along each side of the terrain
    int32_t patchSamples; ///< cells along each side of the patch
    int32_t patchX;
    int32_t patchY;
    float densityScale; ///< for prototypes that want it
    DetailScatterMode scatterMode;
    bool usesLegacyDistribution; ///< of the quality level: as random as it gets, else spread evenly
};

/// Prototypes without instancing become one mesh for each render mode.
struct DetailMeshJobData
{
    DetailPatchSource source;
    DetailRenderMode renderMode;
    SharedMeshData* mesh; ///< the job takes over a reference
};

/// The places of a patch's instances, group by group. Each group has one prototype.
struct DetailInstances
{
    struct Group
    {
        uint32_t prototype;
        uint32_t firstMatrix;
        uint32_t count;
        AABB bounds; ///< without the offset
    };

    dynamic_array<Matrix4x4f> matrices{kMemTerrain};
    dynamic_array<Group> groups{kMemTerrain};
};

struct DetailInstanceJobData
{
    static constexpr int32_t kAllInstanced = -1;

    DetailPatchSource source;
    Vector3f offset;         ///< for all instances
    int32_t prototypeFilter; ///< or a single prototype, whether it is instanced or not
    DetailInstances* output; ///< gets more
};

/// Where grass and small things stand. Each cell of a patch draws numbers of its own: the same patch always looks the
/// same, whichever way it is drawn.
///
///     ScheduleJob(fence, &DetailMesh::MeshGenerationJob,
///                 NewWithLabel<DetailMeshJobData>(kMemTempJobAlloc, source, kDetailGrass, mesh));
///
/// Jobs free their data. On any thread.
namespace DetailMesh
{
void MeshGenerationJob(void* data);
void InstanceGenerationJob(void* data);

/// The number of instances in a cell of that size in metres. The density is in instances for each metre along an axis.
int32_t CountInstancesInCell(XorshiftRandom& random, int32_t column, int32_t row, float density, float cellWidth,
                             float cellLength);
/// Whether there is a hole around a place; both go from 0 to 1 over the terrain.
bool RectContainsHole(const Heightmap& heightmap, const Vector2f& center, const Vector2f& halfExtent);
} // namespace DetailMesh
