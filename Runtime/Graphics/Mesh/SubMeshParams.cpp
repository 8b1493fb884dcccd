#include "Runtime/Graphics/Mesh/SubMeshParams.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

SubMeshParams GetSubMeshParams(const SharedMeshData& data, int32_t index, ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckSubMeshIndex(data, index)))
        return {};
    const SubMesh& subMesh = data.subMeshes[index];
    return {
        subMesh.localAABB,           int32_t(subMesh.topology),   int32_t(subMesh.firstIndexByte / data.GetIndexSize()),
        int32_t(subMesh.indexCount), int32_t(subMesh.baseVertex), int32_t(subMesh.firstVertex),
        int32_t(subMesh.vertexCount)};
}

void WriteSubMeshParams(SharedMeshData& data, uint32_t index, const SubMeshParams& params)
{
    SubMesh& subMesh = data.subMeshes[index];
    subMesh = {GfxPrimitiveType(params.topology), params.indexStart * data.GetIndexSize(),
               uint32_t(params.indexCount),       uint32_t(params.baseVertex),
               uint32_t(params.firstVertex),      uint32_t(params.vertexCount)};
    subMesh.localAABB = params.bounds;
}

void CutRangesToIndices(const SharedMeshData& data, dynamic_array<SubMesh>& subMeshes)
{
    for (SubMesh& subMesh : subMeshes)
    {
        subMesh.indexCount = uint32_t(data.GetSubMeshIndices(subMesh).GetCount());
        subMesh.firstIndexByte = std::min(subMesh.firstIndexByte, uint32_t(data.indices.size()));
    }
}

ScriptingExceptionPtr CheckSubMeshIndex(const SharedMeshData& data, int32_t subMesh)
{
    const size_t count = data.subMeshes.size();
    return subMesh >= 0 && size_t(subMesh) < count
               ? nullptr
               : CreateArgumentException("Invalid submesh index - got %i, should be [0,%zu)", subMesh, count);
}

ScriptingExceptionPtr CheckSubMeshTopology(int32_t subMesh, const SubMeshParams& params)
{
    if (params.topology == kPrimitiveTriangleStrip)
        return CreateArgumentException("Triangle strip topology is not supported in SetSubMesh");
    if (uint32_t(params.topology) > kPrimitivePoints)
        return CreateArgumentException("%d-th submesh descriptor has invalid topology (%d).", subMesh, params.topology);
    return nullptr;
}

ScriptingExceptionPtr CheckSubMeshRange(const SharedMeshData& data, const SubMeshParams& params)
{
    const size_t count = data.GetIndexCount();
    const bool isSound =
        params.indexStart >= 0 && params.indexCount >= 0 && size_t(params.indexStart) + params.indexCount <= count;
    return isSound ? nullptr
                   : CreateArgumentException(
                         "Invalid submesh index start/count values (got start=%i count=%i, mesh has %zu indices)",
                         params.indexStart, params.indexCount, count);
}

ScriptingExceptionPtr CheckIndexValues(const MeshIndices& indices, uint32_t vertexCount)
{
    return indices.Visit(
        [&](auto* first, size_t count) -> ScriptingExceptionPtr
        {
            for (size_t i = 0; i < count; ++i)
                if (first[i] >= vertexCount)
                    return CreateArgumentException(
                        "Index buffer element #%zu (value %u) is out of bounds; mesh only has %u vertices.", i,
                        uint32_t(first[i]), vertexCount);
            return nullptr;
        });
}

ScriptingExceptionPtr CheckIndexBufferSize(size_t indexCount, MeshIndexFormat format)
{
    const uint64_t limit = GetGraphicsCaps().m_MaxGraphicsBufferSize;
    const size_t stride = format == kMeshIndices16 ? 2 : 4;
    if (indexCount <= limit / stride)
        return nullptr;
    return CreateArgumentException("Mesh index buffer is too large: max. %s, was %s (%zi indices x %zi stride)",
                                   core::FormatBytes(int64_t(limit)).c_str(),
                                   core::FormatBytes(int64_t(indexCount * stride)).c_str(), indexCount, stride);
}
