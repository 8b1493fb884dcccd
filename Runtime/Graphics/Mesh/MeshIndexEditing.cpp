// Indices and sub-meshes.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/SubMeshParams.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cstring>

namespace
{
ProfilerMarker s_SetIndexBufferParams("Mesh.SetIndexBufferParams", kProfilerOther);
ProfilerMarker s_SetIndexBufferData("Mesh.SetIndexBufferData", kProfilerOther);

/// Narrow indices keep their low bits.
void CopyIndices(const void* source, bool is16Bit, size_t count, uint8_t* out, MeshIndexFormat format)
{
    const MeshIndices indices(static_cast<const uint8_t*>(source), count, is16Bit ? kMeshIndices16 : kMeshIndices32);
    indices.Visit(
        [&](auto* first, size_t)
        {
            if (format == kMeshIndices16)
                std::copy_n(first, count, reinterpret_cast<uint16_t*>(out));
            else
                std::copy_n(first, count, reinterpret_cast<uint32_t*>(out));
        });
}
} // namespace

// --- Indices ---

bool Mesh::SetIndices(const uint32_t* indices, size_t count, uint32_t subMesh, GfxPrimitiveType topology,
                      bool calculateBounds, uint32_t baseVertex)
{
    return SetIndicesWithOptions(indices, count, subMesh, topology, calculateBounds ? 0U : kSetIndicesKeepBounds,
                                 baseVertex);
}

bool Mesh::SetIndices(const uint16_t* indices, size_t count, uint32_t subMesh, GfxPrimitiveType topology,
                      bool calculateBounds, uint32_t baseVertex)
{
    return SetIndicesWithOptions(indices, count, subMesh, topology,
                                 kSetIndices16Bit | (calculateBounds ? 0U : kSetIndicesKeepBounds), baseVertex);
}

bool Mesh::SetIndicesWithOptions(const void* indices, size_t count, uint32_t subMesh, GfxPrimitiveType topology,
                                 uint32_t options, uint32_t baseVertex, size_t reserveCount)
{
    const auto fail = [](const char* message)
    {
        LogError("%s", message);
        return false;
    };
    if (!indices && count != 0 && !(options & kSetIndicesSizeOnly))
        return fail("failed setting triangles. triangles is NULL");
    if (subMesh >= GetSubMeshCount())
        return fail("Failed setting triangles. Submesh index is out of bounds.");
    if (uint32_t(topology) > kPrimitivePoints)
        return fail("Failed setting triangles. There is no such topology.");
    if (topology == kPrimitiveTriangles && count % 3 != 0)
        return fail("Failed setting triangles. The number of supplied triangle indices must be a multiple of 3.");
    if (!(options & (kSetIndicesSizeOnly | kSetIndicesUnchecked)))
    {
        const MeshIndices given(static_cast<const uint8_t*>(indices), count,
                                options & kSetIndices16Bit ? kMeshIndices16 : kMeshIndices32);
        const bool fit = given.Visit(
            [&](auto* first, size_t) {
                return std::all_of(first, first + count,
                                   [&](uint32_t index) { return index + baseVertex < GetVertexCount(); });
            });
        if (!fit)
        {
            LogError("Failed setting triangles. Some indices are referencing out of bounds vertices. IndexCount: %d, "
                     "VertexCount: %d",
                     int(count), int(GetVertexCount()));
            return false;
        }
        constexpr uint32_t kMax16Bit = 0xFFFF;
        const bool mayBeTooLarge = m_SharedData->indexFormat == kMeshIndices16 && GetVertexCount() > kMax16Bit + 1;
        if (mayBeTooLarge &&
            given.Visit([&](auto* first, size_t)
                        { return std::any_of(first, first + count, [](uint32_t i) { return i > kMax16Bit; }); }))
            return fail("Failed setting triangles. Vertices above 65535 need 32-bit indices: set indexFormat first.");
    }
    SetIndexData(subMesh, count, indices, topology, options, reserveCount);
    SubMesh& changed = m_SharedData->subMeshes[subMesh];
    changed.baseVertex = baseVertex;
    if (options & kSetIndicesWholeMesh)
    {
        changed.firstVertex = 0;
        changed.vertexCount = GetVertexCount();
        changed.localAABB = m_LocalAABB;
    }
    else
    {
        m_SharedData->RecalculateSubMeshVertexRange(subMesh);
        if (!(options & kSetIndicesKeepBounds))
            RecalculateSubMeshBounds(subMesh);
    }
    SetChannelsDirty(0, kIndicesChanged);
    return true;
}

void Mesh::SetIndexData(uint32_t subMesh, size_t count, const void* indices, GfxPrimitiveType topology,
                        uint32_t options, size_t reserveCount)
{
    SharedMeshData& data = UnshareMeshData();
    CutRangesToIndices(data, data.subMeshes); // so that they can be moved
    SubMesh& changed = data.subMeshes[subMesh];
    const uint32_t indexSize = data.GetIndexSize();
    const size_t oldSize = size_t(changed.indexCount) * indexSize;
    const size_t newSize = count * indexSize;
    data.indices.reserve(reserveCount * indexSize);
    uint8_t* const place = data.indices.begin() + changed.firstIndexByte;
    if (newSize <= oldSize)
        data.indices.erase(place, place + (oldSize - newSize));
    else
        data.indices.insert(place + oldSize, newSize - oldSize, 0);

    changed.indexCount = uint32_t(count);
    changed.topology = topology;
    if (!(options & kSetIndicesSizeOnly))
        CopyIndices(indices, options & kSetIndices16Bit, count, data.indices.data() + changed.firstIndexByte,
                    data.indexFormat);

    // Later sub-meshes follow without gaps. Where ranges overlapped, others now have other indices, or fewer.
    for (uint32_t i = 0; i < data.subMeshes.size(); ++i)
    {
        SubMesh& other = data.subMeshes[i];
        const uint32_t end = other.firstIndexByte + other.indexCount * indexSize;
        bool keepsIndices = i == subMesh || end <= changed.firstIndexByte;
        if (i > subMesh)
        {
            const SubMesh& previous = data.subMeshes[i - 1];
            const auto moved = uint32_t(other.firstIndexByte + newSize - oldSize);
            other.firstIndexByte = previous.firstIndexByte + previous.indexCount * indexSize;
            keepsIndices = other.firstIndexByte == moved;
        }
        if (!keepsIndices)
            data.RecalculateSubMeshVertexRange(i);
    }
    CutRangesToIndices(data, data.subMeshes);
}

void Mesh::SetIndexFormat(MeshIndexFormat format)
{
    if (format == GetIndexFormat())
        return;
    SharedMeshData& data = UnshareMeshData();
    data.subMeshes.clear();
    data.subMeshes.emplace_back();
    data.indices.clear_dealloc();
    data.indexFormat = format;
    m_State |= kIndicesDirty;
    m_CollisionMeshData.MarkDirty();
}

void Mesh::ResizeIndexBuffer(size_t indexCount)
{
    const size_t size = indexCount * m_SharedData->GetIndexSize(), oldSize = m_SharedData->indices.size();
    if (size == oldSize)
        return;
    SharedMeshData& data = UnshareMeshData();
    data.indices.resize(size);
    if (size > oldSize)
        data.IncludeIndices(oldSize, size - oldSize);
    m_State |= kIndicesDirty; // perhaps only the device will ever write them
    m_CollisionMeshData.MarkDirty();
}

void Mesh::SetIndexBufferParams(size_t indexCount, MeshIndexFormat format, ScriptingExceptionPtr* exception)
{
    const ProfilerMarker::AutoSample sample(s_SetIndexBufferParams);
    if ((*exception = CheckIndexBufferSize(indexCount, format)))
        return;
    SetIndexFormat(format);
    ResizeIndexBuffer(indexCount);
}

void Mesh::SetIndexBufferData(const void* source, size_t count, size_t firstElement, size_t elementSize,
                              uint32_t options, ScriptingExceptionPtr* exception)
{
    const ProfilerMarker::AutoSample sample(s_SetIndexBufferData);
    if (count == 0)
        return;
    size_t size, offset, end;
    const size_t available = m_SharedData->indices.size();
    if (__builtin_mul_overflow(count, elementSize, &size) ||
        __builtin_mul_overflow(firstElement, elementSize, &offset) || __builtin_add_overflow(size, offset, &end) ||
        end > available)
    {
        *exception = CreateArgumentException(
            "Accessing %zu bytes at offset %zu for mesh index buffer of size %zu bytes is not possible.",
            count * elementSize, firstElement * elementSize, available);
        return;
    }
    const MeshIndices given(static_cast<const uint8_t*>(source), count,
                            elementSize == 2 ? kMeshIndices16 : kMeshIndices32);
    if (!(options & kMeshEditSkipIndexChecks) && (elementSize == 2 || elementSize == 4) &&
        (*exception = CheckIndexValues(given, GetVertexCount())))
        return;
    SharedMeshData& data = UnshareMeshData();
    memcpy(data.indices.data() + offset, source, size);
    data.IncludeIndices(offset, size);
    SetChannelsDirty(0, kIndicesChanged, options);
}

// --- Reading ---

void Mesh::GetTriangles(dynamic_array<uint32_t>& triangles, uint32_t subMesh, bool applyBaseVertex) const
{
    triangles.clear();
    const SubMeshTrianglesResult result = ExtractSubMeshTriangles(triangles, subMesh, *m_SharedData, applyBaseVertex);
    if (result == kSubMeshOutOfRange)
        LogErrorObject(GetInstanceID(), "Failed getting triangles. Submesh index is out of bounds.");
    else if (result == kSubMeshHasNoTriangles)
        LogErrorObject(GetInstanceID(), "Failed getting triangles. Submesh topology is lines or points.");
}

void Mesh::GetAllTriangles(dynamic_array<uint32_t>& triangles) const
{
    triangles.clear();
    dynamic_array<uint32_t> part(kMemTempAlloc);
    for (uint32_t i = 0; i < GetSubMeshCount(); ++i)
    {
        GetTriangles(part, i, true);
        triangles.insert(triangles.end(), part.begin(), part.end());
    }
}

void Mesh::GetIndices(dynamic_array<uint32_t>& indices, uint32_t subMesh, bool applyBaseVertex) const
{
    indices.clear();
    if (subMesh >= GetSubMeshCount())
        return LogError("Failed getting mesh indices. Submesh index (%i) is out of bounds, should be below %i.",
                        int(subMesh), int(GetSubMeshCount()));
    const SubMesh& part = m_SharedData->subMeshes[subMesh];
    const uint32_t base = applyBaseVertex ? part.baseVertex : 0;
    m_SharedData->GetSubMeshIndices(part).Visit(
        [&](auto* first, size_t count)
        {
            indices.resize_uninitialized(count);
            std::transform(first, first + count, indices.begin(), [&](uint32_t index) { return index + base; });
        });
}

uint32_t Mesh::GetTrianglesCount(uint32_t subMesh) const
{
    const SubMesh& part = m_SharedData->subMeshes[subMesh];
    const MeshIndices indices = m_SharedData->GetSubMeshIndices(part);
    switch (part.topology)
    {
    case kPrimitiveTriangles:
        return uint32_t(indices.GetCount() / 3);
    case kPrimitiveQuads:
        return uint32_t(indices.GetCount() / 4 * 2);
    case kPrimitiveTriangleStrip:
        return CountStripTriangles(indices);
    default:
        return 0;
    }
}

// --- Sub-meshes ---

void Mesh::SetSubMesh(int32_t subMesh, const SubMeshParams& params, uint32_t options, ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckSubMeshIndex(*m_SharedData, subMesh)) ||
        (*exception = CheckSubMeshTopology(subMesh, params)) ||
        (!(options & kMeshEditSkipIndexChecks) && (*exception = CheckSubMeshRange(*m_SharedData, params))))
        return;

    SharedMeshData& data = UnshareMeshData();
    const uint64_t begin = uint64_t(uint32_t(params.indexStart)) * data.GetIndexSize();
    const uint64_t end = begin + uint64_t(uint32_t(params.indexCount)) * data.GetIndexSize();
    for (uint32_t i = 0; i < data.subMeshes.size(); ++i)
    {
        const SubMesh& other = data.subMeshes[i];
        if (i != uint32_t(subMesh) && other.firstIndexByte < end &&
            other.firstIndexByte + uint64_t(other.indexCount) * data.GetIndexSize() > begin)
            LogWarningObject(GetInstanceID(),
                             "SetSubMesh #%d shares part of its index buffer with SubMesh #%d. Sharing part of an "
                             "index buffer can result in undefined behavior and will be deprecated soon. To "
                             "future-proof your Project, fix the indexStart/indexCount",
                             subMesh, i);
    }
    WriteSubMeshParams(data, subMesh, params);
    if (NeedsTriangleList(data.subMeshes[subMesh]))
        m_State |= kIndicesDirty;
    if (!(options & kMeshEditKeepBounds))
    {
        data.RecalculateSubMeshVertexRange(subMesh);
        RecalculateSubMeshBounds(subMesh, options);
    }
    else // scripts that are in a hurry don't say which vertices it has
        data.IncludeIndices(begin, end - begin);
    m_CollisionMeshData.MarkDirty();
    ReportChange();
}

void Mesh::SetSubMeshes(const SubMeshParams* params, size_t start, size_t count, uint32_t options,
                        ScriptingExceptionPtr* exception)
{
    for (size_t i = start; i < start + count; ++i)
    {
        if (uint32_t(params[i].topology) > kPrimitivePoints)
            *exception = CreateArgumentException("%d-th submesh descriptor has invalid topology (%d).", int(i),
                                                 params[i].topology);
        else if (params[i].topology == kPrimitiveTriangleStrip)
            *exception = CreateArgumentException(
                "%d-th submesh descriptor has triangles strip topology, which is no longer supported.", int(i));
        else if (!(options & kMeshEditSkipIndexChecks))
            *exception = CheckSubMeshRange(*m_SharedData, params[i]);
        if (*exception)
            return;
    }
    SharedMeshData& data = UnshareMeshData();
    data.subMeshes.resize(count);
    for (uint32_t i = 0; i < count; ++i)
    {
        WriteSubMeshParams(data, i, params[start + i]);
        data.RecalculateSubMeshVertexRange(i);
        if (NeedsTriangleList(data.subMeshes[i]))
            m_State |= kIndicesDirty;
    }
    m_CollisionMeshData.MarkDirty();
    if (!(options & kMeshEditKeepBounds))
        RecalculateBounds(options);
    ReportChange();
}
