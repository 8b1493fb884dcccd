#pragma once

#include "Runtime/Graphics/SharedMeshData.h"

#include <span>

/// A part of a combined mesh.
struct CombineInstance
{
    const SharedMeshData* mesh = nullptr;
    // Channels of these two go before the mesh's own. They have as many vertices.
    const SharedMeshData* additionalVertexStreams = nullptr;
    const SharedMeshData* enlightenVertexStream = nullptr;
    uint32_t subMesh = 0;
    Matrix4x4f transform = Matrix4x4f::identity;
    // Scale and offset, for texture coordinates 1 and 2
    Vector4f lightmapScaleOffset{1, 1, 0, 0};
    Vector4f realtimeLightmapScaleOffset{1, 1, 0, 0};
};

struct CombineOptions
{
    bool takesWholeMeshes = false; ///< takes all sub-meshes of each mesh, not just the instance's
    bool usesTransforms = true;
    bool mergesSubMeshes = false;
    MeshIndexFormat indexFormat = kMeshIndices16;
};

struct CombinedGeometry
{
    SharedObjectRef<SharedMeshData> mesh;
    dynamic_array<BoneWeights4> boneWeights{kMemTempJobAlloc}; ///< for Mesh::SetBoneWeights4. None without bones.
};

/// Whether the vertices are here, and have formats that can be placed.
bool IsMeshCombinable(const SharedMeshData& mesh);

/// Places the instances, all of which are combinable, into one mesh. It has every channel that any of them has. Any
/// thread, while nobody changes the meshes; of skinned ones somebody has asked for their BoneWeights4 before.
CombinedGeometry CombineGeometry(std::span<const CombineInstance> instances, const CombineOptions& options,
                                 MemLabelId label);
