/*
 * Sorts out which of the given instances can be used, has CombineGeometry join them, and puts the
 * result into the destination mesh. The checks all come before the destination is touched, so an
 * error leaves it as it was. `accepted` and `meshes` grow together and keep the same order: the
 * first feeds the geometry, the second lets TakeCombinedGeometry gather what the geometry doesn't
 * carry, such as bone names and UV metrics. Bounds and device formats follow once the new data is
 * in place.
 */
#include "Runtime/Graphics/Mesh/Combining/CombineMeshes.h"

#include "Runtime/Graphics/Mesh/Combining/CombineGeometry.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

/// Complains of what can't be. Meshes without vertices are left out in silence.
static bool CanBeCombined(const Mesh& mesh, int32_t subMesh)
{
    // The cast turns a negative index into a huge one, so a single comparison rejects both: -1
    // becomes 4294967295.
    if (uint32_t(subMesh) >= mesh.GetSubMeshCount())
        LogWarning("Submesh index %d is invalid for mesh %s.", subMesh, mesh.GetName());
    else if (!mesh.CanAccess())
        LogWarning("Cannot combine mesh that does not allow access: %s", mesh.GetName());
    else if (mesh.GetVertexCount() > 0 && !IsMeshCombinable(mesh.GetSharedMeshData()))
        LogWarning("Cannot combine mesh: %s", mesh.GetName());
    else
        return mesh.GetVertexCount() > 0;
    return false;
}

/// Returns null when the indices reach so many vertices.
static ScriptingExceptionPtr CheckVertexCount(uint64_t vertexCount, MeshIndexFormat format)
{
    // With 65535 vertices the highest index is 65534, which still fits; 65536 vertices are
    // refused. The count comes in 64 bits so that a total beyond 32 bits is noticed.
    constexpr uint64_t kMost16 = UINT16_MAX, kMost32 = UINT32_MAX;
    if (format == kMeshIndices16 && vertexCount > kMost16)
        return CreateArgumentException(
            "The number of vertices in the combined mesh (%zu) exceeds the maximum supported vertex count (%zu) of the "
            "UInt16 index format. Consider using the UInt32 IndexFormat for the combined mesh to increase the max "
            "vertex count.",
            size_t(vertexCount), size_t(kMost16));
    if (vertexCount > kMost32)
        return CreateArgumentException("The number of vertices in the combined mesh (%zu) exceeds the maximum "
                                       "supported vertex count (%zu) of the UInt32 index format.",
                                       size_t(vertexCount), size_t(kMost32));
    return nullptr;
}

void CombineMeshes(Mesh& destination, std::span<const MeshCombineInstance> instances, bool mergesSubMeshes,
                   bool usesTransforms, bool hasLightmapData, ScriptingExceptionPtr* exception)
{
    if (!destination.CanAccess())
    {
        LogErrorObject(destination.GetInstanceID(), "Cannot combine into mesh that does not allow access: %s",
                       destination.GetName());
        return;
    }
    CombineOptions options;
    options.usesTransforms = usesTransforms;
    options.mergesSubMeshes = mergesSubMeshes;
    // The destination's format is the starting point, and one accepted mesh with 32-bit indices
    // raises it. The vertex count alone doesn't: too many for 16 bits end in an exception.
    options.indexFormat = destination.GetIndexFormat();
    dynamic_array<CombineInstance> accepted(kMemTempAlloc);
    dynamic_array<const Mesh*> meshes(kMemTempAlloc);
    uint64_t vertexCount = 0;
    for (size_t i = 0; i < instances.size(); ++i)
    {
        const MeshCombineInstance& instance = instances[i];
        const Mesh* const mesh = instance.mesh;
        if (!mesh)
        {
            LogWarning("Combine mesh instance %zu is null.", i);
            continue;
        }
        // Gives up on the whole call instead of skipping the instance, because the result would
        // replace one of its own sources.
        if (mesh == &destination)
        {
            LogErrorObject(destination.GetInstanceID(),
                           "Cannot combine into a mesh that is also in the CombineInstances input: %s",
                           destination.GetName());
            return;
        }
        if (!CanBeCombined(*mesh, instance.subMesh))
            continue;
        CombineInstance& entry = accepted.emplace_back();
        entry.mesh = &mesh->GetSharedMeshData();
        entry.subMesh = uint32_t(instance.subMesh);
        entry.transform = instance.transform;
        // Otherwise the entry keeps scale 1 and offset 0, and CombineGeometry neither places nor
        // adds lightmap coordinates for it.
        if (hasLightmapData)
        {
            entry.lightmapScaleOffset = instance.lightmapScaleOffset;
            entry.realtimeLightmapScaleOffset = instance.realtimeLightmapScaleOffset;
        }
        meshes.push_back(mesh);
        // Counts the whole mesh even though one sub-mesh is taken, so the sum is an upper bound
        // for what CombineGeometry will place.
        vertexCount += mesh->GetVertexCount();
        if (mesh->GetIndexFormat() == kMeshIndices32)
            options.indexFormat = kMeshIndices32;
    }

    if (const ScriptingExceptionPtr tooMany = CheckVertexCount(vertexCount, options.indexFormat))
    {
        *exception = tooMany;
        return;
    }
    destination.TakeCombinedGeometry(CombineGeometry(accepted, options, destination.GetMemoryLabel()), meshes);
    destination.RecalculateBounds();
    destination.ConvertToDeviceVertexFormats();
}

void Mesh::TakeCombinedGeometry(const CombinedGeometry& geometry, std::span<const Mesh* const> sources)
{
    VertexData& vertices = geometry.mesh->vertices;
    // The buffer targets belong to the destination, so they are carried over before
    // SetSharedMeshData replaces the data that holds them.
    vertices.SetVertexBufferTarget(m_SharedData->vertices.GetVertexBufferTarget());
    vertices.SetIndexBufferTarget(m_SharedData->vertices.GetIndexBufferTarget());
    SetSharedMeshData(*geometry.mesh);
    m_BoneNameHashes.clear();
    if (!geometry.boneWeights.empty())
    {
        SetBoneWeights4(geometry.boneWeights.data(), geometry.boneWeights.size());
        for (const Mesh* source : sources)
        {
            // Those without names have zeros.
            const size_t first = m_BoneNameHashes.size(), count = source->m_SharedData->bindPoses.size();
            // One hash for each bind pose, in the order in which Combination::FillBones joined
            // them. After sources with 20 named and 5 unnamed bones, there are 20 hashes and then
            // 5 zeros.
            m_BoneNameHashes.resize(first + count, 0);
            if (source->m_BoneNameHashes.size() == count)
                std::copy_n(source->m_BoneNameHashes.begin(), count, m_BoneNameHashes.begin() + first);
        }
        // There is a first source here, since bone weights can't come from an empty list.
        m_RootBoneNameHash = sources[0]->m_RootBoneNameHash;
    }
    for (int32_t uvSet = 0; uvSet < 2; ++uvSet)
    {
        float metric = 0;
        for (const Mesh* source : sources)
            metric = std::max(metric, source->GetUVDistributionMetric(uvSet));
        SetUVDistributionMetric(uvSet, metric);
    }
    SetChannelsDirty(vertices.GetChannelMask(), kIndicesChanged);
}
