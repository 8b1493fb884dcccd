#pragma once

#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Mono/ScriptingException.h"

/// A sub-mesh as scripts see it. Its numbers count indices, not bytes.
struct SubMeshParams
{
    AABB bounds;
    int32_t topology;
    int32_t indexStart;
    int32_t indexCount;
    int32_t baseVertex;
    int32_t firstVertex;
    int32_t vertexCount;

    bool operator==(const SubMeshParams&) const = default;
};
static_assert(sizeof(SubMeshParams) == 48);

/// Returns an empty one, with an exception, when there is no such sub-mesh.
SubMeshParams GetSubMeshParams(const SharedMeshData& data, int32_t subMesh, ScriptingExceptionPtr* exception);
/// Doesn't check the parameters: call the checks below first.
void WriteSubMeshParams(SharedMeshData& data, uint32_t subMesh, const SubMeshParams& params);

/// Cuts each range off where the indices end: scripts may have set any range.
void CutRangesToIndices(const SharedMeshData& data, dynamic_array<SubMesh>& subMeshes);

/// How many empty sub-meshes scripts may ask for. Each takes its memory at once.
inline constexpr int32_t kMostEmptySubMeshes = 1 << 20;

// These return null when all is good, and else the exception for the script.
ScriptingExceptionPtr CheckSubMeshIndex(const SharedMeshData& data, int32_t subMesh);
ScriptingExceptionPtr CheckSubMeshTopology(int32_t subMesh, const SubMeshParams& params);
/// Tests whether the indices are there.
ScriptingExceptionPtr CheckSubMeshRange(const SharedMeshData& data, const SubMeshParams& params);
/// Tests whether each index leads to a vertex.
ScriptingExceptionPtr CheckIndexValues(const MeshIndices& indices, uint32_t vertexCount);
ScriptingExceptionPtr CheckIndexBufferSize(size_t indexCount, MeshIndexFormat format);
