#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/SubMeshParams.h"
#include "Runtime/Graphics/Mesh/VertexAttributes.h"
#include "Runtime/Logging/LogEntry.h"

// Geometry that scripts read and write from jobs, apart from the mesh. What a script holds is the address of a
// SharedMeshData, with a reference.

#define MESH "QuarnEngine.Mesh"
#define MESH_DATA MESH "/MeshData"
#define MESH_DATA_ARRAY MESH "/MeshDataArray"

namespace
{

// --- What meshes are asked, too ---

ChannelInfo GetChannel(const SharedMeshData& self, int32_t channel)
{
    return FindChannel(self.vertices, channel);
}
bool HasVertexAttribute(const SharedMeshData& self, int32_t channel)
{
    return GetChannel(self, channel).IsPresent();
}
int32_t GetVertexAttributeDimension(const SharedMeshData& self, int32_t channel)
{
    return GetChannel(self, channel).dimension;
}
int32_t GetVertexAttributeFormat(const SharedMeshData& self, int32_t channel)
{
    return GetChannel(self, channel).format;
}
int32_t GetVertexAttributeStream(const SharedMeshData& self, int32_t channel)
{
    return HasVertexAttribute(self, channel) ? GetChannel(self, channel).stream : -1;
}
int32_t GetVertexAttributeOffset(const SharedMeshData& self, int32_t channel)
{
    return HasVertexAttribute(self, channel) ? GetChannel(self, channel).offset : -1;
}
StreamInfo GetStream(const SharedMeshData& self, int32_t stream)
{
    return uint32_t(stream) < VertexDataLayout::kMaxStreams ? self.vertices.GetStream(stream) : StreamInfo();
}
uint32_t GetVertexBufferStride(const SharedMeshData& self, int32_t stream)
{
    return GetStream(self, stream).stride;
}

/// Asks a mesh the same question.
template <auto kFunction>
struct OfMesh;
template <class Result, class... A, Result (*kFunction)(const SharedMeshData&, A...)>
struct OfMesh<kFunction>
{
    static Result Ask(Mesh& self, A... arguments) { return kFunction(self.GetSharedMeshData(), arguments...); }
};

void BindQuestions()
{
    BindInternalCall<&HasVertexAttribute>(MESH_DATA "::HasVertexAttribute");
    BindInternalCall<&OfMesh<&HasVertexAttribute>::Ask>(MESH "::HasVertexAttribute");
    BindInternalCall<&GetVertexAttributeDimension>(MESH_DATA "::GetVertexAttributeDimension");
    BindInternalCall<&OfMesh<&GetVertexAttributeDimension>::Ask>(MESH "::GetVertexAttributeDimension");
    BindInternalCall<&GetVertexAttributeFormat>(MESH_DATA "::GetVertexAttributeFormat");
    BindInternalCall<&OfMesh<&GetVertexAttributeFormat>::Ask>(MESH "::GetVertexAttributeFormat");
    BindInternalCall<&GetVertexAttributeStream>(MESH_DATA "::GetVertexAttributeStream");
    BindInternalCall<&OfMesh<&GetVertexAttributeStream>::Ask>(MESH "::GetVertexAttributeStream");
    BindInternalCall<&GetVertexAttributeOffset>(MESH_DATA "::GetVertexAttributeOffset");
    BindInternalCall<&OfMesh<&GetVertexAttributeOffset>::Ask>(MESH "::GetVertexAttributeOffset");
    BindInternalCall<&GetVertexBufferStride>(MESH_DATA "::GetVertexBufferStride");
    BindInternalCall<&OfMesh<&GetVertexBufferStride>::Ask>(MESH "::GetVertexBufferStride");
    BindInternalCall<&GetSubMeshParams>(MESH_DATA "::GetSubMesh_Injected");
    BindInternalCall(MESH "::GetSubMesh_Injected", [](Mesh& self, int32_t index, ScriptingExceptionPtr* exception)
                     { return GetSubMeshParams(self.GetSharedMeshData(), index, exception); });
}

// --- The rest of what scripts read ---

template <class T>
void CopyIndices(const MeshIndices& indices, uint32_t baseVertex, T* out)
{
    indices.Visit(
        [&](auto* first, size_t count)
        { std::transform(first, first + count, out, [&](uint32_t index) { return T(index + baseVertex); }); });
}

void CopyIndicesIntoPtr(const SharedMeshData& self, int32_t index, bool applyBaseVertex, int32_t indexSize, void* out)
{
    if (uint32_t(index) >= self.subMeshes.size())
        return;
    const SubMesh& subMesh = self.subMeshes[index];
    const MeshIndices indices = self.GetSubMeshIndices(subMesh);
    const uint32_t baseVertex = applyBaseVertex ? subMesh.baseVertex : 0;
    if (indexSize == 4)
        CopyIndices(indices, baseVertex, static_cast<uint32_t*>(out));
    else if (indexSize == 2)
        CopyIndices(indices, baseVertex, static_cast<uint16_t*>(out));
}

int32_t GetVertexBufferCount(const SharedMeshData& self)
{
    int32_t count = 0;
    for (uint32_t i = 0; i < VertexDataLayout::kMaxStreams; ++i)
        count += self.vertices.GetStream(i).channelMask != 0;
    return count;
}

void* GetVertexDataPtr(SharedMeshData& self, int32_t stream)
{
    uint8_t* data = self.vertices.GetData();
    return data ? data + GetStream(self, stream).offset : nullptr;
}

uint32_t GetIndexCount(const SharedMeshData& self, int32_t subMesh)
{
    return uint32_t(subMesh) < self.subMeshes.size()
               ? uint32_t(self.GetSubMeshIndices(self.subMeshes[subMesh]).GetCount())
               : 0;
}

void BindReading()
{
    BindInternalCall(MESH_DATA "::GetVertexCount",
                     [](const SharedMeshData& self) { return self.vertices.GetVertexCount(); });
    BindInternalCall<&GetVertexBufferCount>(MESH_DATA "::GetVertexBufferCount");
    BindInternalCall<&GetVertexDataPtr>(MESH_DATA "::GetVertexDataPtr");
    BindInternalCall(MESH_DATA "::GetVertexDataSize", [](const SharedMeshData& self, int32_t stream)
                     { return uint64_t(GetStream(self, stream).stride) * self.vertices.GetVertexCount(); });
    BindInternalCall<&SharedMeshData::ExtractChannelToArray>(MESH_DATA "::CopyAttributeIntoPtr");
    BindInternalCall<&CopyIndicesIntoPtr>(MESH_DATA "::CopyIndicesIntoPtr");
    BindInternalCall(MESH_DATA "::GetIndexFormat", [](const SharedMeshData& self) { return self.indexFormat; });
    BindInternalCall<&GetIndexCount>(MESH_DATA "::GetIndexCount");
    BindInternalCall(MESH_DATA "::GetIndexDataPtr", [](SharedMeshData& self) -> void* { return self.indices.data(); });
    BindInternalCall(MESH_DATA "::GetIndexDataSize",
                     [](const SharedMeshData& self) { return uint64_t(self.indices.size()); });
    BindInternalCall(MESH_DATA "::GetSubMeshCount",
                     [](const SharedMeshData& self) { return int32_t(self.subMeshes.size()); });
}

// --- What scripts write. Nobody else has the geometry then. ---

void SetVertexBufferParams(SharedMeshData& self, int32_t vertexCount, const VertexAttributeDescriptor* attributes,
                           int32_t count, ScriptingExceptionPtr* exception)
{
    VertexBufferParams params;
    if (BuildVertexLayoutFromAttributes(attributes, size_t(count), uint32_t(vertexCount), params, exception))
        self.vertices.Resize(uint32_t(vertexCount), params.channels, ~params.channels, params.order, params.formats);
}

void SetIndexBufferParams(SharedMeshData& self, int32_t count, MeshIndexFormat format, ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckIndexBufferSize(size_t(count), format)))
        return;
    self.indexFormat = format;
    self.indices.resize(size_t(count) * self.GetIndexSize());
}

void SetSubMesh(SharedMeshData& self, int32_t index, const SubMeshParams& params, uint32_t options,
                ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckSubMeshIndex(self, index)) || (*exception = CheckSubMeshTopology(index, params)))
        return;
    if (!(options & kMeshEditSkipIndexChecks))
    {
        SubMesh range;
        range.firstIndexByte = uint32_t(params.indexStart) * self.GetIndexSize();
        range.indexCount = uint32_t(params.indexCount);
        if ((*exception = CheckSubMeshRange(self, params)) ||
            (*exception = CheckIndexValues(self.GetSubMeshIndices(range), self.vertices.GetVertexCount())))
            return;
    }
    WriteSubMeshParams(self, uint32_t(index), params);
    if (!(options & kMeshEditKeepBounds))
    {
        self.RecalculateSubMeshVertexRange(uint32_t(index));
        self.RecalculateSubMeshBounds(uint32_t(index));
    }
}

void SetVertexBufferParamsFromArray(SharedMeshData& self, int32_t vertexCount,
                                    std::span<const VertexAttributeDescriptor> attributes,
                                    ScriptingExceptionPtr* exception)
{
    SetVertexBufferParams(self, vertexCount, attributes.data(), int32_t(attributes.size()), exception);
}

void SetSubMeshCount(SharedMeshData& self, int32_t count)
{
    if (count > kMostEmptySubMeshes)
        LogError("A mesh cannot have %d sub-meshes.", count);
    else
        self.SetSubMeshCount(uint32_t(std::max(count, 0)));
}

void BindWriting()
{
    BindInternalCall<&SetVertexBufferParams>(MESH_DATA "::SetVertexBufferParamsFromPtr");
    BindInternalCall<&SetVertexBufferParamsFromArray>(MESH_DATA "::SetVertexBufferParamsFromArray");
    BindInternalCall<&SetIndexBufferParams>(MESH_DATA "::SetIndexBufferParamsImpl");
    BindInternalCall<&SetSubMeshCount>(MESH_DATA "::SetSubMeshCount");
    BindInternalCall<&SetSubMesh>(MESH_DATA "::SetSubMeshImpl_Injected");
}

// --- From meshes and back ---

using MeshWrappers = Required<std::span<const ScriptingObjectPtr>, "meshes">;

/// Nothing happens to any mesh when one is missing.
bool GetMeshes(std::span<const ScriptingObjectPtr> wrappers, int32_t count, dynamic_array<Mesh*>& meshes,
               ScriptingExceptionPtr* exception)
{
    if (!GetAllObjects(wrappers, meshes, exception))
        return false;
    meshes.resize(std::min(meshes.size(), size_t(std::max(count, 0))));
    return true;
}

void AcquireAll(MeshWrappers wrappers, SharedMeshData** handles, int32_t count, ScriptingExceptionPtr* exception)
{
    dynamic_array<Mesh*> meshes(kMemTempAlloc);
    if (GetMeshes(wrappers, count, meshes, exception))
        std::transform(meshes.begin(), meshes.end(), handles, std::mem_fn(&Mesh::AcquireSharedMeshData));
}

/// Meshes whose new geometry is good get it, whatever the others have.
void ApplyAll(MeshWrappers wrappers, SharedMeshData** handles, int32_t count, uint32_t options,
              ScriptingExceptionPtr* exception)
{
    dynamic_array<Mesh*> meshes(kMemTempAlloc);
    if (!GetMeshes(wrappers, count, meshes, exception))
        return;
    for (size_t i = 0; i < meshes.size(); ++i)
    {
        ScriptingExceptionPtr failure = nullptr;
        meshes[i]->ApplyMeshData(*handles[i], options, &failure);
        if (failure)
            *exception = failure;
    }
}

void CreateNewMeshDatas(SharedMeshData** handles, int32_t count)
{
    std::generate_n(handles, count, [] { return NewWithLabel<SharedMeshData>(kMemVertexData, kMemVertexData); });
}

void BindMeshDataArray()
{
    BindInternalCall(MESH_DATA_ARRAY "::AcquireReadOnlyMeshData",
                     [](Required<Mesh, "mesh"> mesh, SharedMeshData** handle)
                     { return *handle = mesh->AcquireSharedMeshData(); });
    BindInternalCall<&AcquireAll>(MESH_DATA_ARRAY "::AcquireReadOnlyMeshDatas");
    BindInternalCall(MESH_DATA_ARRAY "::ReleaseMeshDatas", [](SharedMeshData** handles, int32_t count)
                     { std::for_each_n(handles, count, [](SharedMeshData* data) { data->Release(); }); });
    BindInternalCall<&CreateNewMeshDatas>(MESH_DATA_ARRAY "::CreateNewMeshDatas");
    BindInternalCall<&ApplyAll>(MESH_DATA_ARRAY "::ApplyToMeshesImpl");
    BindInternalCall(MESH_DATA_ARRAY "::ApplyToMeshImpl",
                     [](Required<Mesh, "mesh"> mesh, SharedMeshData* data, uint32_t options,
                        ScriptingExceptionPtr* exception) { mesh->ApplyMeshData(*data, options, exception); });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindQuestions();
        BindReading();
        BindWriting();
        BindMeshDataArray();
    });

} // namespace
