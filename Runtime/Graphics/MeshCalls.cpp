#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Combining/CombineMeshes.h"
#include "Runtime/Graphics/Mesh/OptimizeMesh.h"
#include "Runtime/Graphics/Mesh/SubMeshParams.h"
#include "Runtime/Graphics/Mesh/VertexAttributes.h"
#include "Runtime/Graphics/ScriptingGraphicsBuffer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#define MESH "QuarnEngine.Mesh"

template <>
ScriptingClassPtr GetScriptingClassOf<VertexAttributeDescriptor>()
{
    return GetCoreScriptingClasses().VertexAttributeDescriptor;
}
template <>
ScriptingClassPtr GetScriptingClassOf<BoneWeights4>()
{
    return GetCoreScriptingClasses().BoneWeight;
}

namespace
{
/// Copies as much as fits.
template <class To, class From>
void CopyTo(std::span<To> to, const From* from, size_t count)
{
    std::transform(from, from + std::min(count, to.size()), to.begin(), [](const From& value) { return To(value); });
}

// --- Indices ---

SubMesh GetSubMesh(const Mesh& self, int32_t index)
{
    const auto& subMeshes = self.GetSharedMeshData().subMeshes;
    return uint32_t(index) < subMeshes.size() ? subMeshes[index] : SubMesh();
}

void GetTriangles(Mesh& self, dynamic_array<uint32_t>& triangles, int32_t subMesh, bool applyBaseVertex)
{
    if (subMesh == -1)
        self.GetAllTriangles(triangles);
    else
        self.GetTriangles(triangles, uint32_t(subMesh), applyBaseVertex);
}

/// Scripts have signed indices.
dynamic_array<int32_t> ToScriptIndices(const dynamic_array<uint32_t>& indices)
{
    dynamic_array<int32_t> result;
    result.resize_uninitialized(indices.size());
    std::copy(indices.begin(), indices.end(), result.begin());
    return result;
}

template <class T>
void GetTrianglesNonAlloc(Mesh& self, std::span<T> out, int32_t subMesh, bool applyBaseVertex)
{
    dynamic_array<uint32_t> triangles(kMemTempAlloc);
    GetTriangles(self, triangles, subMesh, applyBaseVertex);
    CopyTo(out, triangles.data(), triangles.size());
}

template <class T>
void GetIndicesNonAlloc(Mesh& self, std::span<T> out, int32_t subMesh, bool applyBaseVertex)
{
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    self.GetIndices(indices, uint32_t(subMesh), applyBaseVertex);
    CopyTo(out, indices.data(), indices.size());
}

void SetIndices(Mesh& self, int32_t subMesh, int32_t topology, int32_t format, const void* data, int32_t start,
                int32_t count, bool calculateBounds, int32_t baseVertex, ScriptingExceptionPtr* exception)
{
    if (subMesh == -1)
    {
        self.SetSubMeshCount(1, true);
        subMesh = 0;
    }
    const auto set = [&]<class Index>(const Index* indices)
    {
        self.SetIndices(indices ? indices + start : nullptr, size_t(std::max(count, 0)), uint32_t(subMesh),
                        GfxPrimitiveType(topology), calculateBounds, uint32_t(baseVertex));
    };
    if (format == kMeshIndices16)
        set(static_cast<const uint16_t*>(data));
    else if (format == kMeshIndices32)
        set(static_cast<const uint32_t*>(data));
    else
        *exception = CreateArgumentException("Unknown mesh index data format (%i).", format);
}

/// The script class has compared the numbers with the array's length.
const void* GetElements(ScriptingArrayPtr array)
{
    return array ? GetScriptingArrayElements<uint8_t>(array) : nullptr;
}

void SetIndexBufferData(Mesh& self, const void* data, int32_t dataStart, int32_t bufferStart, int32_t count,
                        int32_t elementSize, uint32_t options, ScriptingExceptionPtr* exception)
{
    if (count != 0 && data)
        self.SetIndexBufferData(static_cast<const uint8_t*>(data) + int64_t(dataStart) * elementSize, size_t(count),
                                size_t(bufferStart), size_t(elementSize), options, exception);
}

void InternalSetIndexBufferDataFromArray(Mesh& self, ScriptingArrayPtr data, int32_t dataStart, int32_t bufferStart,
                                         int32_t count, int32_t elementSize, uint32_t options,
                                         ScriptingExceptionPtr* exception)
{
    SetIndexBufferData(self, GetElements(data), dataStart, bufferStart, count, elementSize, options, exception);
}

dynamic_array<int32_t> GetTriangleIndices(Mesh& self, int32_t subMesh, bool applyBaseVertex)
{
    dynamic_array<uint32_t> triangles(kMemTempAlloc);
    GetTriangles(self, triangles, subMesh, applyBaseVertex);
    return ToScriptIndices(triangles);
}

dynamic_array<int32_t> GetIndices(Mesh& self, int32_t subMesh, bool applyBaseVertex)
{
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    self.GetIndices(indices, uint32_t(subMesh), applyBaseVertex);
    return ToScriptIndices(indices);
}

void SetIndicesFromArray(Mesh& self, int32_t subMesh, int32_t topology, int32_t format, ScriptingArrayPtr data,
                         int32_t start, int32_t count, bool calculateBounds, int32_t baseVertex,
                         ScriptingExceptionPtr* exception)
{
    const int32_t available = data ? int32_t(GetScriptingArrayLength(data)) - start : 0;
    SetIndices(self, subMesh, topology, format, GetElements(data), start, data ? std::min(count, available) : count,
               calculateBounds, baseVertex, exception);
}

void BindIndexCalls()
{
    BindProperty<&Mesh::GetIndexFormat, &Mesh::SetIndexFormat>(MESH, "indexFormat");
    BindInternalCall<&Mesh::GetTotalIndexCount>(MESH "::GetTotalIndexCount");
    BindInternalCall(MESH "::SetIndexBufferParams",
                     [](Mesh& self, int32_t count, MeshIndexFormat format, ScriptingExceptionPtr* exception)
                     { self.SetIndexBufferParams(size_t(count), format, exception); });
    BindInternalCall<&SetIndexBufferData>(MESH "::InternalSetIndexBufferData");
    BindInternalCall<&InternalSetIndexBufferDataFromArray>(MESH "::InternalSetIndexBufferDataFromArray");
    BindInternalCall(MESH "::GetIndexStartImpl", [](Mesh& self, int32_t subMesh)
                     { return GetSubMesh(self, subMesh).firstIndexByte / self.GetSharedMeshData().GetIndexSize(); });
    BindInternalCall(MESH "::GetIndexCountImpl",
                     [](Mesh& self, int32_t subMesh) { return GetSubMesh(self, subMesh).indexCount; });
    BindInternalCall(MESH "::GetTrianglesCountImpl", [](Mesh& self, int32_t subMesh)
                     { return uint32_t(subMesh) < self.GetSubMeshCount() ? self.GetTrianglesCount(subMesh) : 0; });
    BindInternalCall(MESH "::GetBaseVertexImpl",
                     [](Mesh& self, int32_t subMesh) { return GetSubMesh(self, subMesh).baseVertex; });
    BindInternalCall(MESH "::GetTopologyImpl",
                     [](Mesh& self, int32_t subMesh) { return GetSubMesh(self, subMesh).topology; });
    BindInternalCall<&GetTriangleIndices>(MESH "::GetTrianglesImpl");
    BindInternalCall<&GetIndices>(MESH "::GetIndicesImpl");
    BindInternalCall<&GetTrianglesNonAlloc<int32_t>>(MESH "::GetTrianglesNonAllocImpl");
    BindInternalCall<&GetTrianglesNonAlloc<uint16_t>>(MESH "::GetTrianglesNonAllocImpl16");
    BindInternalCall<&GetIndicesNonAlloc<int32_t>>(MESH "::GetIndicesNonAllocImpl");
    BindInternalCall<&GetIndicesNonAlloc<uint16_t>>(MESH "::GetIndicesNonAllocImpl16");
    BindInternalCall<&SetIndicesFromArray>(MESH "::SetIndicesImpl");
    BindInternalCall<&SetIndices>(MESH "::SetIndicesNativeArrayImpl");
}

// --- Vertices ---

/// The elements from `start` on. Null when there are none.
template <class T>
const T* GetElementsFrom(const void* data, int32_t start)
{
    return data ? static_cast<const T*>(data) + start : nullptr;
}

void SetChannel(Mesh& self, int32_t channel, int32_t format, int32_t dimension, const void* data, int32_t length,
                int32_t start, int32_t count, uint32_t options)
{
    start = std::clamp(start, 0, std::max(length, 0));
    const size_t available = data ? size_t(std::clamp(count, 0, std::max(length, 0) - start)) : 0;
    if (channel == kChannelPosition)
        self.SetVertices(GetElementsFrom<Vector3f>(data, start), available, options);
    else if (channel == kChannelNormal)
        self.SetNormals(GetElementsFrom<Vector3f>(data, start), available, options);
    else if (channel == kChannelTangent)
        self.SetTangents(GetElementsFrom<Vector4f>(data, start), available, options);
    else if (channel == kChannelColor && format == kVertexFloat)
        self.SetColors(GetElementsFrom<ColorRGBAf>(data, start), available, options);
    else if (channel == kChannelColor)
        self.SetColors32(GetElementsFrom<ColorRGBA32>(data, start), available, options);
    else if (channel >= int32_t(kChannelTexCoord0) && channel <= int32_t(kChannelTexCoord7))
        self.SetUv(channel - kChannelTexCoord0, GetElementsFrom<float>(data, start * dimension), dimension, available,
                   options);
    else
        LogError("Mesh component setting not implemented");
}

/// Calls the function with a value of the kind that scripts get for the channel. False when there is none.
template <class Function>
bool WithChannelType(int32_t channel, int32_t format, int32_t dimension, Function function)
{
    if (uint32_t(channel) >= kShaderChannelCount)
        return false;
    if (channel == kChannelColor && format == kVertexFloat)
        function(ColorRGBAf(), kVertexFloat, 4);
    else if (channel == kChannelColor)
        function(ColorRGBA32(), kVertexUNorm8, 4);
    else if (dimension == 2)
        function(Vector2f(), kVertexFloat, 2);
    else if (dimension == 3)
        function(Vector3f(), kVertexFloat, 3);
    else if (dimension == 4)
        function(Vector4f(), kVertexFloat, 4);
    else
        return false;
    return true;
}

ScriptingArrayPtr GetAllocArrayFromChannel(Mesh& self, int32_t channel, int32_t format, int32_t dimension)
{
    ScriptingArrayPtr array = nullptr;
    WithChannelType(channel, format, dimension,
                    [&]<class T>(T, VertexAttributeFormat storedFormat, uint32_t storedDimension)
                    {
                        array = scripting_array_new(GetScriptingClassOf<T>(), self.GetVertexCount());
                        self.ExtractChannelToArray(channel, storedFormat, storedDimension,
                                                   GetScriptingArrayElements<T>(array));
                    });
    return array;
}

void GetArrayFromChannel(Mesh& self, int32_t channel, int32_t format, int32_t dimension, ScriptingArrayPtr array)
{
    if (!array)
        return;
    WithChannelType(channel, format, dimension,
                    [&]<class T>(T, VertexAttributeFormat storedFormat, uint32_t storedDimension)
                    {
                        const std::span<T> out(GetScriptingArrayElements<T>(array), GetScriptingArrayLength(array));
                        if (out.size() >= self.GetVertexCount())
                            return self.ExtractChannelToArray(channel, storedFormat, storedDimension, out.data());
                        dynamic_array<T> values(kMemTempAlloc);
                        values.resize_uninitialized(self.GetVertexCount());
                        self.ExtractChannelToArray(channel, storedFormat, storedDimension, values.data());
                        CopyTo(out, values.data(), values.size());
                    });
}

void SetVertexBufferData(Mesh& self, int32_t stream, const void* data, int32_t dataStart, int32_t bufferStart,
                         int32_t count, int32_t elementSize, uint32_t options)
{
    if (count != 0 && data)
        self.SetVertexData(static_cast<const uint8_t*>(data) + int64_t(dataStart) * elementSize, size_t(elementSize),
                           size_t(count), size_t(bufferStart), uint32_t(stream), options);
}

dynamic_array<VertexAttributeDescriptor> GetVertexAttributes(const Mesh& self)
{
    const VertexData& vertices = self.GetSharedMeshData().vertices;
    dynamic_array<VertexAttributeDescriptor> attributes;
    for (uint32_t i = 0; i < GetVertexAttributeCount(vertices); ++i)
        attributes.push_back(GetVertexAttribute(vertices, i));
    return attributes;
}

void SetVertexBufferParamsFromArray(Mesh& self, int32_t vertexCount,
                                    std::span<const VertexAttributeDescriptor> attributes,
                                    ScriptingExceptionPtr* exception)
{
    self.SetVertexBufferParams(uint32_t(vertexCount), attributes.data(), attributes.size(), exception);
}

void InternalSetVertexBufferDataFromArray(Mesh& self, int32_t stream, ScriptingArrayPtr data, int32_t dataStart,
                                          int32_t bufferStart, int32_t count, int32_t elementSize, uint32_t options)
{
    SetVertexBufferData(self, stream, GetElements(data), dataStart, bufferStart, count, elementSize, options);
}

VertexAttributeDescriptor GetVertexAttributeOfMesh(Mesh& self, int32_t index, ScriptingExceptionPtr* exception)
{
    const VertexData& vertices = self.GetSharedMeshData().vertices;
    if (uint32_t(index) < GetVertexAttributeCount(vertices))
        return GetVertexAttribute(vertices, index);
    *exception = CreateArgumentException("Bad mesh attribute index (%i).", index);
    return VertexAttributeDescriptor();
}

void PrintErrorCantAccessChannel(Mesh& self, int32_t channel)
{
    if (uint32_t(channel) < kShaderChannelCount)
        self.PrintErrorCantAccessChannel(channel);
}

void SetArrayForChannel(Mesh& self, int32_t channel, int32_t format, int32_t dimension, ScriptingArrayPtr array,
                        int32_t length, int32_t start, int32_t count, uint32_t options)
{
    const auto available = int32_t(array ? GetScriptingArrayLength(array) : 0);
    SetChannel(self, channel, format, dimension, GetElements(array), std::min(length, available), start, count,
               options);
}

void BindVertexCalls()
{
    BindProperty<&Mesh::GetVertexCount>(MESH, "vertexCount");
    BindInternalCall(MESH "::SetVertexBufferParamsFromPtr",
                     [](Mesh& self, int32_t vertexCount, const VertexAttributeDescriptor* attributes, int32_t count,
                        ScriptingExceptionPtr* exception)
                     { self.SetVertexBufferParams(uint32_t(vertexCount), attributes, size_t(count), exception); });
    BindInternalCall<&SetVertexBufferParamsFromArray>(MESH "::SetVertexBufferParamsFromArray");
    BindInternalCall<&SetVertexBufferData>(MESH "::InternalSetVertexBufferData");
    BindInternalCall<&InternalSetVertexBufferDataFromArray>(MESH "::InternalSetVertexBufferDataFromArray");

    BindInternalCall(MESH "::GetVertexAttributeCountImpl",
                     [](Mesh& self) { return GetVertexAttributeCount(self.GetSharedMeshData().vertices); });
    BindInternalCall<&GetVertexAttributeOfMesh>(MESH "::GetVertexAttribute_Injected");
    BindInternalCall(MESH "::GetVertexAttributesAlloc", [](Mesh& self) { return GetVertexAttributes(self); });
    BindInternalCall(MESH "::GetVertexAttributesArray",
                     [](Mesh& self, Results<VertexAttributeDescriptor, "attributes"> attributes)
                     { return attributes.Fill(GetVertexAttributes(self)); });
    BindInternalCall(MESH "::GetVertexAttributesList",
                     [](Mesh& self, ListResults<VertexAttributeDescriptor, "attributes"> attributes)
                     { return attributes.Fill(GetVertexAttributes(self)); });
    BindInternalCall<&PrintErrorCantAccessChannel>(MESH "::PrintErrorCantAccessChannel");
    BindInternalCall<&SetChannel>(MESH "::SetNativeArrayForChannelImpl");
    BindInternalCall<&SetArrayForChannel>(MESH "::SetArrayForChannelImpl");
    BindInternalCall<&GetAllocArrayFromChannel>(MESH "::GetAllocArrayFromChannelImpl");
    BindInternalCall<&GetArrayFromChannel>(MESH "::GetArrayFromChannelImpl");
}

// --- Buffers of the graphics device ---

void* GetNativeVertexBufferPtr(Mesh& self, int32_t index, ScriptingExceptionPtr* exception)
{
    MeshDrawBufferList buffers;
    self.GetMeshBuffers(buffers);
    if (uint32_t(index) < buffers.streamCount)
        return GetGfxDevice()->GetNativeBufferPointer(buffers.streams[index]);
    *exception =
        CreateArgumentException("Invalid buffer index - got %i, should be [0,%i)", index, int(buffers.streamCount));
    return nullptr;
}

void* GetNativeIndexBufferPtr(Mesh& self)
{
    MeshDrawBufferList buffers;
    self.GetMeshBuffers(buffers);
    return buffers.indexBuffer ? GetGfxDevice()->GetNativeBufferPointer(buffers.indexBuffer) : nullptr;
}

void BindBufferCalls()
{
    BindProperty<[](Mesh& self)
                 {
                     MeshDrawBufferList buffers;
                     self.GetMeshBuffers(buffers);
                     return buffers.streamCount;
                 }>(MESH, "vertexBufferCount");
    BindProperty<[](Mesh& self) { return self.GetSharedMeshData().vertices.GetVertexBufferTarget(); },
                 &Mesh::SetVertexBufferTarget>(MESH, "vertexBufferTarget");
    BindProperty<[](Mesh& self) { return self.GetSharedMeshData().vertices.GetIndexBufferTarget(); },
                 &Mesh::SetIndexBufferTarget>(MESH, "indexBufferTarget");
    BindInternalCall<&GetNativeVertexBufferPtr>(MESH "::GetNativeVertexBufferPtr");
    BindInternalCall<&GetNativeIndexBufferPtr>(MESH "::GetNativeIndexBufferPtr");
    BindInternalCall(
        MESH "::GetVertexBufferImpl", [](Mesh& self, int32_t stream, ScriptingExceptionPtr* exception)
        { return CreateScriptingGraphicsBuffer(self.GetGraphicsBuffer(stream < 0 ? INT32_MAX : stream, exception)); });
    BindInternalCall(MESH "::GetIndexBufferImpl", [](Mesh& self, ScriptingExceptionPtr* exception)
                     { return CreateScriptingGraphicsBuffer(self.GetGraphicsBuffer(-1, exception)); });
}

// --- The whole mesh ---

void Create(ScriptingObjectPtr wrapper)
{
    Mesh* mesh = NewWithLabel<Mesh>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    mesh->AllocateAndAssignInstanceID();
    mesh->Reset();
    AttachManagedWrapper(wrapper, mesh);
    mesh->AwakeFromLoad(kAwakeInstantiated);
}

void CombineAllStaticBatches(std::span<const ScriptingObjectPtr> wrappers, GameObject* root,
                             ScriptingExceptionPtr* exception)
{
    dynamic_array<GameObject*> gameObjects(kMemTempAlloc);
    if (GetAllObjects(wrappers, gameObjects, exception))
        CombineStaticBatches(gameObjects, root);
}

void BindMeshCalls()
{
    BindInternalCall<&Create>(MESH "::Internal_Create");
    BindInternalCall(MESH "::FromInstanceID",
                     [](int32_t instanceID) { return dynamic_object_cast<Mesh>(Object::IDToPointer(instanceID)); });
    BindProperty<&Mesh::CanAccess>(MESH, "isReadable");
    BindProperty<&Mesh::CanAccess>(MESH, "canAccess");
    BindInternalCall<&Mesh::Clear>(MESH "::ClearImpl");
    BindInternalCall<&Mesh::RecalculateBounds>(MESH "::RecalculateBoundsImpl");
    BindInternalCall<&Mesh::RecalculateNormals>(MESH "::RecalculateNormalsImpl");
    BindInternalCall<&Mesh::RecalculateTangents>(MESH "::RecalculateTangentsImpl");
    BindInternalCall<&Mesh::MarkDynamic>(MESH "::MarkDynamicImpl");
    BindInternalCall<&Mesh::MarkModified>(MESH "::MarkModified");
    BindInternalCall<&Mesh::UploadMeshData>(MESH "::UploadMeshDataImpl");
    BindInternalCall<&Mesh::RecalculateUVDistributionMetric>(MESH "::RecalculateUVDistributionMetricImpl");
    BindInternalCall<&Mesh::RecalculateUVDistributionMetrics>(MESH "::RecalculateUVDistributionMetricsImpl");
    BindInternalCall<&Mesh::GetUVDistributionMetric>(MESH "::GetUVDistributionMetric");

    BindInternalCall<&CombineMeshes>(MESH "::CombineMeshesImpl");
    BindInternalCall<&OptimizeMesh>(MESH "::OptimizeImpl");
    BindInternalCall<&OptimizeIndexBuffers>(MESH "::OptimizeIndexBuffersImpl");
    BindInternalCall<&OptimizeReorderVertexBuffer>(MESH "::OptimizeReorderVertexBufferImpl");
    BindInternalCall<&CombineAllStaticBatches>("QuarnEngine.StaticBatchingHelper::CombineMeshes");
}

void SetAllSubMeshesAtOnceFromArray(Mesh& self, std::span<const SubMeshParams> params, int32_t start, int32_t count,
                                    uint32_t options, ScriptingExceptionPtr* exception)
{
    const size_t first = std::min(size_t(std::max(start, 0)), params.size());
    self.SetSubMeshes(params.data(), first, std::min(size_t(std::max(count, 0)), params.size() - first), options,
                      exception);
}

void SetAllSubMeshesAtOnceFromNativeArray(Mesh& self, const SubMeshParams* params, int32_t start, int32_t count,
                                          uint32_t options, ScriptingExceptionPtr* exception)
{
    self.SetSubMeshes(params, size_t(std::max(start, 0)), size_t(std::max(count, 0)), options, exception);
}

void BindSubMeshCalls()
{
    BindProperty<&Mesh::GetSubMeshCount, [](Mesh& self, int32_t count)
                 {
                     if (count < 0)
                         LogError("subMeshCount can't be set to negative value");
                     else if (kMostEmptySubMeshes < count)
                         LogError("A mesh cannot have %d sub-meshes.", count);
                     else
                         self.SetSubMeshCount(uint32_t(count), true);
                 }>(MESH, "subMeshCount");
    BindInternalCall(MESH "::SetSubMesh_Injected",
                     [](Mesh& self, int32_t index, const SubMeshParams& params, uint32_t options,
                        ScriptingExceptionPtr* exception) { self.SetSubMesh(index, params, options, exception); });
    BindInternalCall<&SetAllSubMeshesAtOnceFromArray>(MESH "::SetAllSubMeshesAtOnceFromArray");
    BindInternalCall<&SetAllSubMeshesAtOnceFromNativeArray>(MESH "::SetAllSubMeshesAtOnceFromNativeArray");
    BindProperty<&Mesh::GetLocalBounds, &Mesh::SetBounds>(MESH, "bounds");
}

// --- Blend shapes ---

/// A blend shape frame as scripts see it: their struct has these ten bytes.
struct BlendShapeRange
{
    uint32_t firstVertex;
    uint32_t vertexCount;
    uint8_t hasNormals;
    uint8_t hasTangents;
} __attribute__((packed, aligned(1)));
static_assert(sizeof(BlendShapeRange) == 10);

const char* GetBlendShapeName(Mesh& self, int32_t shape, ScriptingExceptionPtr* exception)
{
    if (uint32_t(shape) < self.GetBlendShapeCount())
        return self.GetSharedMeshData().blendShapes.GetChannelName(shape);
    *exception = CreateArgumentException("Blend shape index out of range.");
    return nullptr;
}

int32_t GetBlendShapeIndex(Mesh& self, const core::string* name, ScriptingExceptionPtr* exception)
{
    if (self.GetBlendShapeCount() == 0)
        return -1;
    if (name)
        return self.GetSharedMeshData().blendShapes.FindChannelByName(*name);
    *exception = CreateArgumentNullException("blendShapeName");
    return -1;
}

int32_t GetBlendShapeFrameCount(Mesh& self, int32_t shape, ScriptingExceptionPtr* exception)
{
    if (uint32_t(shape) < self.GetBlendShapeCount())
        return self.GetSharedMeshData().blendShapes.channels[shape].frameCount;
    *exception = CreateArgumentException("Blend shape index out of range.");
    return 0;
}

float GetBlendShapeFrameWeight(Mesh& self, int32_t shape, int32_t frame, ScriptingExceptionPtr* exception)
{
    const BlendShapeData& data = self.GetSharedMeshData().blendShapes;
    const MeshBlendShape* found = self.FindBlendShapeFrame(shape, frame, exception);
    return found ? data.fullWeights[found - data.shapes.begin()] : 0;
}

BlendShapeRange GetBlendShapeOffset(Mesh& self, int32_t frame)
{
    const auto& shapes = self.GetSharedMeshData().blendShapes.shapes;
    if (uint32_t(frame) >= shapes.size())
        return BlendShapeRange();
    const MeshBlendShape& shape = shapes[frame];
    return BlendShapeRange{shape.firstVertex, shape.vertexCount, shape.hasNormals, shape.hasTangents};
}

void BindBlendShapeCalls()
{
    BindProperty<&Mesh::GetBlendShapeCount>(MESH, "blendShapeCount");
    BindInternalCall<&Mesh::ClearBlendShapes>(MESH "::ClearBlendShapes");
    BindInternalCall<&GetBlendShapeName>(MESH "::GetBlendShapeName");
    BindInternalCall<&GetBlendShapeIndex>(MESH "::GetBlendShapeIndex");
    BindInternalCall<&GetBlendShapeFrameCount>(MESH "::GetBlendShapeFrameCount");
    BindInternalCall<&GetBlendShapeFrameWeight>(MESH "::GetBlendShapeFrameWeight");
    BindInternalCall<&Mesh::GetBlendShapeFrameVertices>(MESH "::GetBlendShapeFrameVertices");
    BindInternalCall<&Mesh::AddBlendShapeFrame>(MESH "::AddBlendShapeFrame");
    BindInternalCall<&GetBlendShapeOffset>(MESH "::GetBlendShapeOffsetInternal_Injected");
    BindInternalCall(MESH "::GetBlendShapeBufferImpl", [](Mesh& self, int32_t layout, ScriptingExceptionPtr* exception)
                     { return CreateScriptingGraphicsBuffer(self.GetBlendShapeBuffer(layout, exception)); });
}

// --- Bones ---

dynamic_array<BoneWeights4> GetBoneWeights(Mesh& self)
{
    const auto* weights = self.GetSharedMeshData().GetBoneWeights<BoneWeights4>();
    return weights ? dynamic_array<BoneWeights4>(weights, weights + self.GetVertexCount())
                   : dynamic_array<BoneWeights4>();
}

void GetBoneWeightsNonAlloc(Mesh& self, std::span<BoneWeights4> weights)
{
    if (const auto* own = self.GetSharedMeshData().GetBoneWeights<BoneWeights4>())
        CopyTo(weights, own, self.GetVertexCount());
}

void GetBindposesNonAlloc(Mesh& self, std::span<Matrix4x4f> bindPoses)
{
    const auto& own = self.GetSharedMeshData().bindPoses;
    CopyTo(bindPoses, own.data(), own.size());
}

void BindBoneCalls()
{
    BindInternalCall(MESH "::HasBoneWeights", [](Mesh& self) { return self.GetSharedMeshData().HasBoneWeights(); });
    BindInternalCall<&GetBoneWeights>(MESH "::GetBoneWeightsImpl");
    BindInternalCall<&GetBoneWeightsNonAlloc>(MESH "::GetBoneWeightsNonAllocImpl");
    BindInternalCall(MESH "::SetBoneWeightsImpl", [](Mesh& self, std::span<const BoneWeights4> weights)
                     { self.SetBoneWeights4(weights.data(), weights.size()); });
    BindInternalCall(MESH "::InternalSetBoneWeights", [](Mesh& self, const uint8_t* bonesPerVertex, int32_t vertexCount,
                                                         const BoneWeight1* weights, int32_t weightCount)
                     { self.SetBoneWeights(bonesPerVertex, size_t(vertexCount), weights, size_t(weightCount)); });
    BindInternalCall(MESH "::GetAllBoneWeightsArraySize",
                     [](Mesh& self) { return int32_t(self.GetAllBoneWeightsArray().size()); });
    BindInternalCall(MESH "::GetAllBoneWeightsArray", [](Mesh& self) { return self.GetAllBoneWeightsArray().data(); });
    BindInternalCall(MESH "::GetBonesPerVertexArray", [](Mesh& self) { return self.GetBonesPerVertexArray().data(); });
    BindInternalCall<&Mesh::GetBoneWeightBufferLayout>(MESH "::GetBoneWeightBufferLayoutInternal");
    BindInternalCall(MESH "::GetBoneWeightBufferImpl",
                     [](Mesh& self, int32_t bonesPerVertex, ScriptingExceptionPtr* exception)
                     { return CreateScriptingGraphicsBuffer(self.GetBoneWeightBuffer(bonesPerVertex, exception)); });

    BindProperty<[](Mesh& self) { return int32_t(self.GetSharedMeshData().bindPoses.size()); }>(MESH, "bindposeCount");
    BindProperty<[](Mesh& self) { return dynamic_array<Matrix4x4f>(self.GetSharedMeshData().bindPoses); },
                 [](Mesh& self, std::span<const Matrix4x4f> bindPoses)
                 { self.SetBindposes(bindPoses.data(), bindPoses.size()); }>(MESH, "bindposes");
    BindInternalCall(MESH "::GetBindposesArray", [](Mesh& self) { return self.GetSharedMeshData().bindPoses.data(); });
    BindInternalCall<&GetBindposesNonAlloc>(MESH "::GetBindposesNonAllocImpl");
}

const CoreInternalCalls s_Calls(
    []
    {
        BindMeshCalls();
        BindSubMeshCalls();
        BindIndexCalls();
        BindVertexCalls();
        BindBufferCalls();
        BindBlendShapeCalls();
        BindBoneCalls();
    });
} // namespace
