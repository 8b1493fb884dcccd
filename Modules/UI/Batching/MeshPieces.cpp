/*
 * Divides a sub-mesh into pieces whose vertices can be reached by 16-bit indices. FindMeshPieces
 * checks the ranges and returns small sub-meshes whole; only larger ones go through CutMesh, which
 * looks for places where no later triangle uses an earlier vertex.
 */
#include "Modules/UI/Batching/MeshPieces.h"

#include "Runtime/Graphics/SharedMeshData.h"

#include <algorithm>

/// Cuts between two triangles wherever those before use lower vertices than all behind.
template <class Index>
static bool CutMesh(const SubMesh& part, const Index* indices, dynamic_array<MeshPiece>& pieces)
{
    const uint32_t count = part.indexCount / 3;
    const auto getVertex = [&](uint32_t triangle, uint32_t corner)
    { return uint32_t(indices[triangle * 3 + corner]) - part.firstVertex; };
    dynamic_array<uint32_t> lowest(kMemTempAlloc); // vertex of each triangle and all behind
    lowest.resize_uninitialized(count + 1);
    // Stands for the end of the vertices, so that the last triangle can close a piece too.
    lowest[count] = part.vertexCount;
    for (uint32_t i = count; i-- > 0;)
        lowest[i] = std::min({lowest[i + 1], getVertex(i, 0), getVertex(i, 1), getVertex(i, 2)});

    const size_t oldCount = pieces.size();
    uint32_t end = 0; // of the vertices of all triangles so far
    MeshPiece piece = {.firstVertex = lowest[0]};
    for (uint32_t i = 0; i < count; ++i)
    {
        end = std::max({end, getVertex(i, 0) + 1, getVertex(i, 1) + 1, getVertex(i, 2) + 1});
        // A triangle further on still uses a vertex from before, so there can be no cut here.
        if (end > lowest[i + 1])
            continue;
        // The piece would grow too large, so it ends at the cut before. With 20000 separate quads
        // of 4 vertices, the first piece takes 16383 quads, or 65532 vertices, and the second
        // starts at vertex 65532 and index 98298.
        if (end - piece.firstVertex > MeshPiece::kMostVertices && piece.indexCount > 0)
        {
            pieces.push_back(piece);
            const uint32_t firstIndex = piece.firstIndex + piece.indexCount;
            piece = {.firstVertex = lowest[firstIndex / 3], .firstIndex = firstIndex};
        }
        piece.vertexCount = end - piece.firstVertex;
        piece.indexCount = (i + 1) * 3 - piece.firstIndex;
        if (piece.vertexCount > MeshPiece::kMostVertices)
            break;
    }
    // False if the loop stopped at a stretch too large for one piece, or found no cut behind the
    // last triangle. The pieces added so far are then taken back.
    const bool isWhole = piece.indexCount > 0 && piece.firstIndex + piece.indexCount == count * 3 &&
                         piece.vertexCount <= MeshPiece::kMostVertices;
    if (isWhole)
        pieces.push_back(piece);
    else
        pieces.resize_uninitialized(oldCount);
    return isWhole;
}

bool FindMeshPieces(const SharedMeshData& mesh, uint32_t subMesh, dynamic_array<MeshPiece>& pieces)
{
    if (subMesh >= mesh.subMeshes.size() || !mesh.vertices.GetData())
        return false;
    const SubMesh& part = mesh.subMeshes[subMesh];
    const auto indices = mesh.GetSubMeshIndices(part);
    // The sum is made in 64 bits, so that large offsets can't wrap around and pass.
    if (part.vertexCount == 0 || part.indexCount == 0 || part.indexCount != indices.GetCount() ||
        uint64_t(part.baseVertex) + part.firstVertex + part.vertexCount > mesh.vertices.GetVertexCount())
        return false;
    if (part.vertexCount > MeshPiece::kMostVertices)
        return indices.Visit([&](const auto* source, size_t) { return CutMesh(part, source, pieces); });
    pieces.push_back({.vertexCount = part.vertexCount, .indexCount = part.indexCount});
    return true;
}
