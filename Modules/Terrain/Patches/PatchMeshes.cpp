/*
 * Turns the patches of the finest level into meshes of their own, independent of what is drawn at
 * the moment. CreatePatchMeshes makes named Mesh objects with normals and texture coordinates,
 * while CollectPatchMeshData makes bare position data for patches that pass a box test. Both take
 * their triangles from GetSolidIndices, and skip a patch that consists of holes entirely.
 */
#include "Modules/Terrain/Patches/TerrainRenderer.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Math/Vector2f.h"

/// The triangles of a patch of the finest level, without its holes.
static std::span<const uint16_t> GetSolidIndices(const Heightmap& heightmap, const PatchPlace& patch,
                                                 dynamic_array<uint16_t>& memory)
{
    // Without holes the shared list with four full edges will do, and nothing is built. Otherwise
    // the result points into memory and holds until the next call with it.
    if (heightmap.GetHolesLODValue(patch) == Heightmap::kNoHoles)
        return GetPatchIndices(kAllPatchEdges);
    // For a patch without solid cells the builder leaves the list alone. Without this clear, the
    // triangles of the previous patch would be returned for it.
    memory.clear();
    BuildPatchIndicesWithHoles(patch.x, patch.y, heightmap, memory);
    return memory;
}

void TerrainRenderer::CreatePatchMeshes(dynamic_array<Mesh*>& meshes)
{
    // Empties the list of pointers only. Meshes from an earlier call are not destroyed.
    meshes.clear();
    const TerrainData* data = GetTerrainData();
    if (!data)
        return;
    const Heightmap& heightmap = data->GetHeightmap();
    dynamic_array<uint16_t> memory(kMemTempAlloc);
    for (const QuadTreeNode& patch : m_Patches)
    {
        // Stopping instead of skipping relies on m_Patches holding the finest level first, with
        // coarser ones behind.
        if (patch.place.level > 0)
            break;
        const std::span<const uint16_t> indices = GetSolidIndices(heightmap, patch.place, memory);
        if (indices.empty())
            continue;
        Vector3f positions[PatchTree::kVertexCount], normals[PatchTree::kVertexCount];
        Vector2f uvs[PatchTree::kVertexCount];
        // The three arrays are separate, so each stride is just the size of its element.
        heightmap.FillPatchVertices(
            {{positions, sizeof(Vector3f)}, {normals, sizeof(Vector3f)}, {uvs, sizeof(Vector2f)}}, patch.place, this);
        auto* mesh = CreateEngineObject<Mesh>(kHiddenAndNeverSaved);
        mesh->SetVertices(positions, PatchTree::kVertexCount);
        mesh->SetNormals(normals, PatchTree::kVertexCount);
        mesh->SetUv(0, uvs->GetPtr(), 2, PatchTree::kVertexCount);
        mesh->SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
        mesh->SetName(core::Format("%s[%i][%i]", data->GetName(), patch.place.x, patch.place.y).c_str());
        meshes.push_back(mesh);
    }
}

void TerrainRenderer::CollectPatchMeshData(dynamic_array<SharedMeshData*>& meshes, const AABB& worldBox)
{
    meshes.clear();
    const TerrainData* data = GetTerrainData();
    if (!data)
        return;
    const Heightmap& heightmap = data->GetHeightmap();
    const Vector3f& scale = heightmap.GetScale();
    dynamic_array<uint16_t> memory(kMemTempAlloc);
    for (const QuadTreeNode& patch : m_Patches)
    {
        if (patch.place.level > 0)
            break;
        if (!IntersectAABBAABB(patch.bounds, worldBox))
            continue;
        const std::span<const uint16_t> indices = GetSolidIndices(heightmap, patch.place, memory);
        if (indices.empty())
            continue;
        auto* mesh = NewWithLabel<SharedMeshData>(kMemVertexData, kMemVertexData);
        // Positions are the only channel asked for.
        mesh->vertices.Resize(PatchTree::kVertexCount, 1 << kChannelPosition, 0, mesh->vertices.GetChannelOrder(),
                              kDefaultVertexChannelFormats);
        StrideIterator<Vector3f> position = mesh->vertices.GetChannelData<Vector3f>(kChannelPosition);
        // Rows outside and columns inside give the numbering that the indices expect, 17 vertices
        // to a row.
        for (int32_t row = 0; row < PatchTree::kSamples; ++row)
            for (int32_t column = 0; column < PatchTree::kSamples; ++column, ++position)
            {
                // Neighbours share their border samples: column 16 of patch 0 and column 0 of
                // patch 1 are both sample 16.
                const int32_t x = patch.place.x * PatchTree::kCells + column;
                const int32_t z = patch.place.y * PatchTree::kCells + row;
                *position = {float(x) * scale.x, heightmap.GetHeight(x, z), float(z) * scale.z};
            }
        // The buffer holds raw bytes, two for each index. A patch without holes has 1536 indices
        // and so 3072 bytes, while the submesh below counts indices.
        const auto* bytes = reinterpret_cast<const uint8_t*>(indices.data());
        mesh->indices.assign(bytes, bytes + indices.size_bytes());
        mesh->subMeshes.push_back({.indexCount = uint32_t(indices.size()),
                                   .vertexCount = PatchTree::kVertexCount,
                                   .localAABB = patch.bounds});
        meshes.push_back(mesh);
    }
}
