/*
 * Freezes the renderer's present shape into another mesh that has neither bones nor blend shapes.
 * The skinning is prepared in the target's space and done at once on this thread, into a copy of
 * the source's vertices. Then the channels, indices and submeshes go to the target, and its bounds
 * are set last.
 */
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Transform/Transform.h"

void SkinnedMeshRenderer::BakeMesh(Mesh& target, bool useScale)
{
    constexpr uint32_t kBoneChannels = 1 << kChannelBlendWeight | 1 << kChannelBlendIndices;
    // The target's data is replaced below, so it can't be the mesh that is read.
    if (!m_CachedMesh || m_CachedMesh == &target)
        return;
    const Transform& transform = GetTransform();
    const Matrix4x4f worldToSpace =
        useScale ? transform.GetWorldToLocalMatrix() : transform.GetWorldToLocalMatrixNoScale();
    UploadSimulatedVertices(); // which waits until they are all there
    SkinMeshInfo* info = PrepareSkin(worldToSpace);
    if (!info)
        return;
    // Cloth counts only if its vertices fill exactly the source's first stream. Otherwise the
    // bones decide.
    const bool isCloth = m_ClothSlot != kNoCloth &&
                         m_SkinnedVertices.size() == size_t(uint32_t(info->vertexCount)) * uint32_t(info->stride);
    if (isCloth)
    {
        const Transform& root = GetActualRootBone();
        // These vertices have been deformed already. With both counts at 0, DeformSkinnedMesh just
        // copies them and moves them by the first matrix, from the root's space without scale into
        // the target's.
        info->sourceVertices = m_SkinnedVertices.data();
        info->boneCount = 0;
        info->blendShapeWeightCount = 0;
        info->skinMatrices[0] = worldToSpace * root.GetLocalToWorldMatrixNoScale();
    }
    const SharedMeshData& source = *info->sharedMeshData;
    // Only the first stream is written anew. The other streams keep what this copy brought along.
    VertexData moved(source.vertices);
    info->outputVertices = moved.GetData() + moved.GetStream(0).offset;
    DeformSkinnedMesh(*info);

    SharedMeshData& result = target.UnshareMeshData();
    const uint32_t channels = moved.GetChannelMask() & ~kBoneChannels;
    result.vertices.Resize(moved.GetVertexCount(), channels, ~channels, moved.GetChannelOrder(),
                           moved.GetAttributeFormats());
    VertexData::CopyChannels(moved.GetVertexCount(), channels, moved, result.vertices);
    result.variableBoneWeights.Clear();
    result.ClearBoneWeightCaches();
    result.blendShapes.Clear();
    result.indexFormat = source.indexFormat;
    result.indices = source.indices;
    result.subMeshes = source.subMeshes;
    // `source` belongs to the info's reference, so this has to wait until the indices and
    // submeshes are copied.
    ReleaseSkinMeshInfo(info);
    target.DropSkinCaches();
    target.SetChannelsDirty(channels, Mesh::kIndicesChanged);

    // The bones' boxes say nothing about cloth. Empty bounds, also those of a mesh without bones,
    // lead to a count over the new vertices.
    const MinMaxAABB bounds = isCloth ? MinMaxAABB() : CalculateBoneBounds(worldToSpace);
    if (bounds.IsEmpty())
        target.RecalculateBounds();
    else
        target.SetBounds(bounds.ToAABB());
}
