#include "Runtime/Graphics/MeshIntermediateRenderers.h"

#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/BatchRendering.h"
#include "Runtime/Graphics/InstanceProbeRecord.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/FlatMatrix.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>

namespace
{
constexpr uint32_t kLargestRenderer =
    std::max({sizeof(MeshIntermediateRenderer), sizeof(InstancedMeshIntermediateRenderer),
              sizeof(IndirectMeshIntermediateRenderer), sizeof(InstancedProceduralMeshIntermediateRenderer)});

/// A frame may make thousands.
struct RendererPool : MemoryPool
{
    explicit RendererPool(MemLabelId label) : MemoryPool(label, kLargestRenderer, 64 * kLargestRenderer, 16) {}
};
LazyStaticObject<RendererPool> s_Pool(kMemRenderer, "Rendering", "MeshIntermediateRenderers");
} // namespace

void* MeshBoundIntermediateRenderer::operator new(size_t size)
{
    return s_Pool->Allocate(size);
}

void MeshBoundIntermediateRenderer::operator delete(void* memory)
{
    s_Pool->Deallocate(memory);
}

// --- What they have in common ---

/// The place from which the shaders' own places count.
static Matrix4x4f GetPlaceOfBounds(const AABB& bounds)
{
    const Vector3f& center = bounds.GetCenter();
    Matrix4x4f place = Matrix4x4f::identity;
    if (std::isfinite(center.x + center.y + center.z))
        place.SetTranslate(center);
    return place;
}

MeshBoundIntermediateRenderer::MeshBoundIntermediateRenderer(const RenderParams& params, const AABB& bounds, Mesh& mesh,
                                                             uint32_t subMesh)
    : MeshBoundIntermediateRenderer(params, mesh, subMesh, GetPlaceOfBounds(bounds),
                                    AABB(Vector3f::kZero, bounds.GetExtent()), bounds, nullptr)
{
}

MeshBoundIntermediateRenderer::MeshBoundIntermediateRenderer(const RenderParams& params, Mesh& mesh, uint32_t subMesh,
                                                             const Matrix4x4f& matrix, const AABB& localBounds,
                                                             const AABB& worldBounds, const Matrix4x4f* previousMatrix)
    : IntermediateRenderer(params, matrix, localBounds, worldBounds, previousMatrix), m_Mesh(&mesh), m_SubMesh(subMesh)
{
    mesh.AddListener(*this);
}

int32_t MeshBoundIntermediateRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    DrawMeshData mesh;
    if (!m_Mesh || !m_Mesh->GetDrawData(mesh) || mesh.geometry->subMeshes.empty())
        return kNoNode;
    auto* data = static_cast<DrawData*>(args.memory.Allocate(sizeof(DrawData)));
    if (!data)
        return kNoNode;
    *data = {mesh, std::min(m_SubMesh, uint32_t(mesh.geometry->subMeshes.size()) - 1)};
    HoldMesh(mesh, args.memory);

    const int32_t index = IntermediateRenderer::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    node.meshID = m_Mesh->GetMeshID();
    node.drawData = data;
    FillNode(node, *data);
    return index;
}

// --- A single mesh ---

MeshIntermediateRenderer::Bounds MeshIntermediateRenderer::CalculateBounds(const AABB& wanted, const Mesh& mesh,
                                                                           const Matrix4x4f& matrix)
{
    if (wanted == AABB::kZero)
        return {mesh.GetLocalBounds(), TransformAABB(mesh.GetLocalBounds(), matrix)};
    return {TransformAABB(wanted, GetWorldToObject(matrix)), wanted};
}

MeshIntermediateRenderer::MeshIntermediateRenderer(const RenderParams& params, Mesh& mesh, int32_t subMesh,
                                                   const Matrix4x4f& matrix, const Matrix4x4f* previousMatrix)
    : MeshIntermediateRenderer(params, mesh, uint32_t(subMesh) < mesh.GetSubMeshCount() ? uint32_t(subMesh) : 0, matrix,
                               CalculateBounds(params.worldBounds, mesh, matrix), previousMatrix)
{
}

MeshIntermediateRenderer::MeshIntermediateRenderer(const RenderParams& params, Mesh& mesh, uint32_t subMesh,
                                                   const Matrix4x4f& matrix, const Bounds& bounds,
                                                   const Matrix4x4f* previousMatrix)
    : MeshBoundIntermediateRenderer(params, mesh, subMesh, matrix, bounds.local, bounds.world, previousMatrix)
{
    m_Data.staticBatchFirstSubMesh = uint16_t(subMesh); // by which the render loops count
}

void MeshIntermediateRenderer::FillNode(RenderNode& node, DrawData&) const
{
    node.draw = &DrawMeshNode;
    node.drawBatch = &DrawBatchedRenderNodes;
    node.capabilities = RenderNode::kCanBeBatched | RenderNode::kCanBeInstanced;
}

namespace
{
FastPropertyName s_BaseCommand("quarn_BaseCommandID");
FastPropertyName s_DrawArguments("quarn_IndirectDrawArgs");

/// Called before draws whose instances are the shader's own affair.
void PrepareDraw(GfxDevice& device, const RenderNode& node)
{
    PrepareProceduralInstances(device);
    if (node.properties)
        device.SetShaderPropertiesShared(*node.properties);
}

} // namespace

// --- Instances with properties ---

namespace
{
/// One value of each instance, next to each other.
template <class T>
dynamic_array<T> GatherColumn(const InstanceColumns& instances, int32_t offset, uint32_t count)
{
    dynamic_array<T> values(kMemTempAlloc);
    values.resize_uninitialized(count);
    const auto* source = static_cast<const uint8_t*>(instances.data) + offset;
    for (uint32_t i = 0; i < count; ++i)
        memcpy(&values[i], source + size_t(i) * instances.stride, sizeof(T));
    return values;
}

AABB CalculateBounds(const AABB& mesh, const dynamic_array<Matrix4x4f>& places)
{
    Vector3f min = Vector3f::kInfinity, max = -Vector3f::kInfinity;
    for (const Matrix4x4f& place : places)
    {
        const AABB bounds = TransformAABB(mesh, place);
        for (int axis = 0; axis < 3; ++axis)
        {
            min[axis] = std::min(min[axis], bounds.GetMin()[axis]);
            max[axis] = std::max(max[axis], bounds.GetMax()[axis]);
        }
    }
    return AABB((min + max) * 0.5F, (max - min) * 0.5F);
}

/// Values that the sheet has already stay.
void AddLightProbes(ShaderPropertySheet& sheet, const dynamic_array<Matrix4x4f>& places)
{
    constexpr uint32_t kVectorCount = SphericalHarmonicsL2::kShaderVectorCount + 1; // and the occlusion
    LightProbeContext context;
    context.Init();
    int32_t cell = -1;
    dynamic_array<Vector4f> vectors[kVectorCount];
    for (const Matrix4x4f& place : places)
    {
        SphericalHarmonicsL2 probe;
        Vector4f light[SphericalHarmonicsL2::kShaderVectorCount], occlusion;
        context.CalculateInterpolatedLightAndOcclusionProbe(place.GetPosition(), cell, probe, occlusion);
        probe.GetShaderConstants(light);
        for (uint32_t i = 0; i < kVectorCount; ++i)
            vectors[i].push_back(i < std::size(light) ? light[i] : occlusion);
    }
    for (uint32_t i = 0; i < kVectorCount; ++i)
    {
        const uint32_t index = i + 1 < kVectorCount ? kShaderVecSHAr + i : uint32_t(kShaderVecProbesOcclusion);
        const FastPropertyName name(FastPropertyName::kVectorKind | index);
        uint32_t count;
        if (!sheet.Find(name, kShaderPropVector, count))
            sheet.SetArray(name, kShaderPropVector, vectors[i].data(), uint32_t(places.size()));
    }
}
} // namespace

InstancedMeshIntermediateRenderer* InstancedMeshIntermediateRenderer::Create(const RenderParams& params, Mesh& mesh,
                                                                             uint32_t subMesh,
                                                                             const InstanceColumns& instances,
                                                                             uint32_t count)
{
    if (count == 0)
        return nullptr;
    if (count > kMostInstances)
        LogWarning("Clamp count to %llu", static_cast<unsigned long long>(kMostInstances));
    count = std::min(count, kMostInstances);

    const dynamic_array<Matrix4x4f> places = GatherColumn<Matrix4x4f>(instances, instances.objectToWorld, count);
    auto* sheet = NewWithLabel<ShaderPropertySheet>(kMemRenderer, kMemRenderer);
    if (params.properties)
        sheet->CopyPropertiesFrom(*params.properties);
    static const FastPropertyName s_ObjectToWorld("quarn_ObjectToWorldArray");
    static const FastPropertyName s_PreviousObjectToWorld("quarn_PrevObjectToWorldArray");
    static const FastPropertyName s_RenderingLayer("quarn_RenderingLayer");
    sheet->SetArray(s_ObjectToWorld, kShaderPropMatrix, places.data(), count);
    if (instances.previousObjectToWorld >= 0)
        sheet->SetArray(s_PreviousObjectToWorld, kShaderPropMatrix,
                        GatherColumn<Matrix4x4f>(instances, instances.previousObjectToWorld, count).data(), count);
    if (instances.renderingLayer >= 0)
        sheet->SetArray(s_RenderingLayer, kShaderPropFloat,
                        GatherColumn<float>(instances, instances.renderingLayer, count).data(), count);
    RenderParams rest = params;
    rest.properties = nullptr;
    if (instances.samplesLightProbes && params.lightProbeUsage == kLightProbesBlend)
    {
        AddLightProbes(*sheet, places);
        rest.lightProbeUsage = kLightProbesCustom;
    }

    const bool hasBounds = params.worldBounds != AABB::kZero;
    const AABB bounds = hasBounds ? params.worldBounds : CalculateBounds(mesh.GetLocalBounds(), places);
    auto* renderer = new InstancedMeshIntermediateRenderer(rest, bounds, mesh, subMesh);
    sheet->ComputeHashes();
    renderer->SetSharedProperties(sheet);
    sheet->Release();
    return renderer;
}

void InstancedMeshIntermediateRenderer::FillNode(RenderNode& node, DrawData&) const
{
    node.capabilities = RenderNode::kCanBeInstanced | RenderNode::kIsAlwaysInstanced;
    node.draw = [](const RenderNodeQueue&, const RenderItem&, uint32_t) {}; // nothing without instancing
    node.drawBatch = [](const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
    {
        if (!batch.instancing)
            return;
        const InstancingLayout& layout = *batch.instancing;
        const InstancingLayout::VectorsPerInstance places = layout.GetVectorsPerInstance();
        for (uint32_t i = 0; i < batch.count; ++i)
        {
            const RenderNode& drawn = queue.GetNode(batch.items[i].node);
            const auto& draw = *static_cast<const DrawData*>(drawn.drawData);
            const Vector4f* const vectors = batch.instanceVectors + size_t(i) * places.count;
            const bool isLitAsOne = drawn.flags.lightProbeUsage != kLightProbesCustom; // else the sheet has the light
            const Vector4f* const light = isLitAsOne && layout.HasLightProbes() ? vectors + places.lightProbe : nullptr;
            const bool hasOcclusion = isLitAsOne && layout.HasBuiltin(kInstancedProbesOcclusion);
            const InstanceProbeRecord instances(
                *drawn.GetProperties(batch.items[i].subMesh), light, light ? light + 3 : nullptr,
                hasOcclusion ? vectors + places.probesOcclusion : nullptr, -1, drawn.renderingLayerMask);
            DrawMeshInstancedFromPropertyArrays(*GetGfxDevice(), layout, instances, draw.mesh, draw.subMesh, channels);
        }
    };
}

// --- Draws with arguments from a buffer ---

IndirectMeshIntermediateRenderer* IndirectMeshIntermediateRenderer::Create(const RenderParams& params, Mesh& mesh,
                                                                           uint32_t subMesh, GfxBufferID arguments,
                                                                           uint32_t argumentsOffset,
                                                                           uint32_t firstCommand, uint32_t commandCount)
{
    if (arguments == kNoGfxBufferID)
        return nullptr;
    auto* renderer = new IndirectMeshIntermediateRenderer(params, params.worldBounds, mesh, subMesh);
    renderer->m_Arguments = arguments;
    renderer->m_ArgumentsOffset = argumentsOffset;
    renderer->m_FirstCommand = firstCommand;
    renderer->m_CommandCount = commandCount;
    return renderer;
}

void IndirectMeshIntermediateRenderer::FillNode(RenderNode& node, DrawData& data) const
{
    data.arguments = m_Arguments;
    data.argumentsOffset = m_ArgumentsOffset;
    data.firstCommand = m_FirstCommand;
    data.commandCount = m_CommandCount;
    node.capabilities = RenderNode::kCanBeInstancedProcedurally | RenderNode::kIsAlwaysInstanced;
    node.draw = [](const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
    {
        if (!GetGraphicsCaps().m_HasIndirectArgumentsBuffer)
        {
            LogError("Indirect argument buffers are not supported.");
            return;
        }
        constexpr uint32_t kCommandSize = 5 * sizeof(uint32_t);
        GfxDevice& device = *GetGfxDevice();
        const RenderNode& drawn = queue.GetNode(item.node);
        const auto& draw = *static_cast<const DrawData*>(drawn.drawData);
        PrepareDraw(device, drawn);
        const DrawVertexBuffers buffers(device, draw.mesh, channels);
        const GfxPrimitiveType topology = PrepareSubMeshDraw(device, draw.mesh, draw.subMesh).topology;
        ShaderPropertySheet sheet(kMemTempAlloc);
        sheet.SetBuffer(s_DrawArguments, draw.arguments);
        for (uint32_t i = 0; i < draw.commandCount; ++i)
        {
            sheet.SetInt(s_BaseCommand, int32_t(draw.firstCommand + i));
            device.SetShaderPropertiesCopied(sheet);
            buffers.DrawIndirect(topology, draw.arguments, draw.argumentsOffset + i * kCommandSize);
        }
    };
}

// --- Draws of so many instances ---

InstancedProceduralMeshIntermediateRenderer*
InstancedProceduralMeshIntermediateRenderer::Create(const RenderParams& params, Mesh& mesh, uint32_t subMesh,
                                                    uint32_t instanceCount)
{
    auto* renderer = new InstancedProceduralMeshIntermediateRenderer(params, params.worldBounds, mesh, subMesh);
    renderer->m_InstanceCount = instanceCount;
    return renderer;
}

void InstancedProceduralMeshIntermediateRenderer::FillNode(RenderNode& node, DrawData& data) const
{
    data.instanceCount = m_InstanceCount;
    node.capabilities = RenderNode::kCanBeInstancedProcedurally | RenderNode::kIsAlwaysInstanced;
    node.draw = [](const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
    {
        GfxDevice& device = *GetGfxDevice();
        const RenderNode& drawn = queue.GetNode(item.node);
        const auto& draw = *static_cast<const DrawData*>(drawn.drawData);
        PrepareDraw(device, drawn);
        DrawBuffersRange range = PrepareSubMeshDraw(device, draw.mesh, draw.subMesh);
        range.instanceCount = draw.instanceCount;
        DrawVertexBuffers(device, draw.mesh, channels).Draw(&range, 1);
    };
}
