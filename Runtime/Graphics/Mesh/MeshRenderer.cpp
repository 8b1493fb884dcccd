#include "Runtime/Graphics/Mesh/MeshRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueuePrepareContext.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/BatchRendering.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Threads/SimpleLock.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

template <class TransferFunction>
void MeshRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_AdditionalVertexStreams.reference, "m_AdditionalVertexStreams", kMetaHidden);
    transfer.Transfer(m_EnlightenVertexStream.reference, "m_EnlightenVertexStream", kMetaHidden);
}
IMPLEMENT_OBJECT_TRANSFER(MeshRenderer)
REGISTER_NATIVE_CLASS(MeshRenderer, "Core", {.initialize = &MeshRenderer::InitializeClass})

// --- Following the transform ---

namespace
{
/// Jobs leave renderers whose place depends on another hierarchy to the main thread: that hierarchy may be in use.
struct MeshRendererUpdate : RendererUpdateRecord
{
    SimpleLock lock; // guards `deferred`
    dynamic_array<MeshRenderer*> deferred{kMemTempJobAlloc};
};

void UpdateTransform(MeshRenderer& renderer, const TransformAccess& transform, const RendererUpdateRecord& record)
{
    UpdateRendererTransform(renderer, transform.GetLocalToWorldMatrix(),
                            transform.hierarchy->GetCombinedTransformType(transform.index), record);
}

void UpdateTransformsJob(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    auto& update = *static_cast<MeshRendererUpdate*>(userData);
    const ObjectRegistryLock registry(ObjectRegistryLock::kRead); // where the roots of static batches are found
    for (uint32_t i = 0; i < count; ++i)
    {
        TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
        auto* renderer = gameObject.GetComponent<MeshRenderer>();
        if (!renderer)
            continue;
        if (renderer->GetRendererData().staticBatchSubMeshCount > 0)
        {
            const Transform& root = renderer->GetTransformForRendering();
            transform = root.GetTransformAccessUnsynced();
            if (transform.hierarchy != changes[i].hierarchy && !Renderer::IsIdentityTransform(root))
            {
                const SimpleLock::AutoLock lock(update.lock);
                update.deferred.push_back(renderer);
                continue;
            }
        }
        UpdateTransform(*renderer, transform, update);
    }
}

void FinalizeUpdate(RendererUpdateRecord* record)
{
    auto* update = static_cast<MeshRendererUpdate*>(record);
    for (MeshRenderer* renderer : update->deferred)
        UpdateTransform(*renderer, renderer->GetTransformForRendering().GetTransformAccess(), *update);
    DeleteWithLabel(update, kMemTempJobAlloc);
}
} // namespace

void MeshRenderer::InitializeClass()
{
    GetMessageHandler().Register<MeshRenderer, &MeshRenderer::OnDidModifyMesh>(kOnDidModifyMesh);
    GetMessageHandler().Register<MeshRenderer, &MeshRenderer::OnDidModifyMesh>(kOnDidModifyMeshBounds);
    GetMessageHandler().Register<MeshRenderer, &MeshRenderer::OnDidModifyMeshDelete>(kOnDidModifyMeshDelete);
    RegisterRendererType(kRendererMesh, {.update = &UpdateTransformsJob,
                                         .createUpdateRecord = [](Renderer*) -> RendererUpdateRecord*
                                         { return NewWithLabel<MeshRendererUpdate>(kMemTempJobAlloc); },
                                         .applyUpdate = &FinalizeUpdate,
                                         .findAssets = &FindAssets<MeshRenderer, &MeshRenderer::UpdateCachedMeshes>,
                                         .buildOnMainThread = &BuildNodes<false>,
                                         .buildOnJob = &BuildNodes<true>});
}

// --- Life ---

MeshRenderer::MeshRenderer(MemLabelId label, ObjectCreationMode mode) : Renderer(label, mode, kRendererMesh)
{
    constexpr uint32_t kDynamicTransform = 2;
    m_Data.flags.rayTracingMode = kDynamicTransform;
}

void MeshRenderer::MainThreadCleanup()
{
    for (MeshLink* link : {&m_Mesh, &m_AdditionalVertexStreams, &m_EnlightenVertexStream})
        link->node.Detach(); // the meshes live on, and another thread may destroy the renderer
    Super::MainThreadCleanup();
}

/// Whether a component beside the renderer gives it its mesh.
static bool HasMeshSource(const GameObject* gameObject)
{
    static const NativeTypeRecord* const s_TextMeshType = TypeRegistry::FindTypeByName("TextMesh");
    return gameObject && (gameObject->GetComponent<MeshFilter>() ||
                          (s_TextMeshType && gameObject->QueryComponentByType(*s_TextMeshType)));
}

void MeshRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!HasMeshSource(GetGameObjectPtr()))
        m_Mesh.reference = {};
    UpdateCachedMeshes();
}

// --- The meshes ---

bool MeshRenderer::MeshLink::Resolve()
{
    Mesh* resolved = reference;
    if (resolved == mesh)
        return false;
    mesh = resolved;
    if (mesh)
        node.Attach(mesh->GetUsers());
    else
        node.Detach();
    return true;
}

void MeshRenderer::SetSharedMesh(PPtr<Mesh> mesh)
{
    m_Mesh.reference = mesh;
    UpdateCachedMeshes();
}

void MeshRenderer::SetAdditionalVertexStreams(PPtr<Mesh> mesh)
{
    m_AdditionalVertexStreams.reference = mesh;
    UpdateCachedMeshes();
}

void MeshRenderer::SetEnlightenVertexStream(PPtr<Mesh> mesh)
{
    m_EnlightenVertexStream.reference = mesh;
    UpdateCachedMeshes();
}

void MeshRenderer::UpdateCachedMeshes()
{
    const bool hadMesh = m_Mesh.mesh != nullptr;
    if (m_Mesh.Resolve() && hadMesh)
        ClearStaticBatchInfo(); // it was a part of the old mesh
    m_AdditionalVertexStreams.Resolve();
    m_EnlightenVertexStream.Resolve();
    UpdateLocalBounds();
}

/// The box around the part of the mesh that the renderer draws. Stored numbers may reach beyond its end.
static AABB ComputeMeshLocalBounds(const Mesh& mesh, uint32_t firstSubMesh, uint32_t subMeshCount)
{
    if (subMeshCount == 0)
        return mesh.GetLocalBounds();
    const dynamic_array<SubMesh>& subMeshes = mesh.GetSharedMeshData().subMeshes;
    const size_t end = std::min<size_t>(subMeshes.size(), size_t(firstSubMesh) + subMeshCount);
    if (firstSubMesh >= end)
        return AABB::kZero;
    Vector3f min = Vector3f::kInfinity, max = -Vector3f::kInfinity;
    for (size_t i = firstSubMesh; i < end; ++i)
    {
        min = Min(min, subMeshes[i].localAABB.GetMin());
        max = Max(max, subMeshes[i].localAABB.GetMax());
    }
    return end - firstSubMesh == 1 ? subMeshes[firstSubMesh].localAABB : AABB((min + max) * 0.5F, (max - min) * 0.5F);
}

bool MeshRenderer::GetAssetBounds(AABB& box) const
{
    const auto* const filter = GetGameObject().GetComponent<MeshFilter>();
    const Mesh* const mesh = filter ? filter->GetSharedMesh() : PPtr<Mesh>();
    if (mesh)
        box = ComputeMeshLocalBounds(*mesh, m_Data.staticBatchFirstSubMesh, m_Data.staticBatchSubMeshCount);
    return mesh != nullptr;
}

void MeshRenderer::UpdateLocalBounds()
{
    if (m_Data.flags.hasOwnLocalBounds)
        return;
    m_Data.localBounds = m_Mesh.mesh ? ComputeMeshLocalBounds(*m_Mesh.mesh, m_Data.staticBatchFirstSubMesh,
                                                              m_Data.staticBatchSubMeshCount)
                                     : AABB::kZero;
    MarkDirty();
}

void MeshRenderer::ResetLocalBounds()
{
    Super::ResetLocalBounds();
    UpdateLocalBounds();
}

void MeshRenderer::OnDidModifyMeshDelete()
{
    for (MeshLink* link : {&m_Mesh, &m_AdditionalVertexStreams, &m_EnlightenVertexStream})
        if (!Object::FindLoaded(link->reference.GetInstanceID())) // the others stay
            link->mesh = nullptr;
    UpdateLocalBounds();
    GetRendererUpdateManager().AssetWasLost(*this);
}

int32_t MeshRenderer::GetStaticBatchMeshID() const
{
    return m_Mesh.mesh && IsPartOfStaticBatch() ? m_Mesh.mesh->GetInstanceID() : 0;
}

// --- Nodes ---

/// Returns null when there is nothing to draw.
DrawMeshData* MeshRenderer::MakeNodeData(bool withExtraStreams, RenderNodeMemory& memory) const
{
    DrawMeshData found;
    const bool isFound = m_Mesh.mesh->GetDrawData(found, withExtraStreams ? m_AdditionalVertexStreams.mesh : nullptr,
                                                  withExtraStreams ? m_EnlightenVertexStream.mesh : nullptr);
    return isFound ? KeepMesh(found, memory) : nullptr;
}

void MeshRenderer::FinishNode(RenderNode& node, const MeshRenderer& renderer, DrawMeshData* data)
{
    node.meshID = renderer.m_Mesh.mesh->GetMeshID();
    node.drawData = data;
    node.draw = &DrawMeshNode;
    node.drawBatch = &DrawBatchedRenderNodes;
}

int32_t MeshRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    if (!m_Mesh.mesh)
        return kNoNode;
    m_Mesh.mesh->CreateMesh();
    DrawMeshData* const data = MakeNodeData(true, args.memory);
    if (!data)
        return kNoNode;
    const int32_t index = Super::AddAsRenderNode(queue, args);
    FinishNode(queue.GetNode(uint32_t(index)), *this, data);
    return index;
}

bool MeshRenderer::ShowsSameMeshAs(const MeshRenderer& other) const
{
    return m_Mesh.mesh == other.m_Mesh.mesh && m_AdditionalVertexStreams.mesh == other.m_AdditionalVertexStreams.mesh &&
           m_EnlightenVertexStream.mesh == other.m_EnlightenVertexStream.mesh &&
           IsPartOfStaticBatch() == other.IsPartOfStaticBatch();
}

template <bool kOnJob>
void MeshRenderer::BuildNodes(RenderNodeQueuePrepareContext& context)
{
    // Neighbours often look the same: then their nodes share data.
    const MeshRenderer* last = nullptr;
    const RenderNode* lastNode = nullptr;
    context.ForEachInRun<MeshRenderer>(
        [&](MeshRenderer& renderer, const SceneNode& sceneNode)
        {
            if (!renderer.m_Mesh.mesh)
                return;
            const bool hasLastMesh = last && renderer.ShowsSameMeshAs(*last);
            const bool hasLastMaterials = last && renderer.GetMaterialArray() == last->GetMaterialArray();
            if constexpr (kOnJob)
            {
                const auto isPending = [](const MeshLink& link) { return link.mesh && link.mesh->HasPendingChanges(); };
                if (!hasLastMesh && (isPending(renderer.m_Mesh) || isPending(renderer.m_AdditionalVertexStreams) ||
                                     isPending(renderer.m_EnlightenVertexStream)))
                    return context.Defer();
                if (!hasLastMaterials && !CheckAllMaterials(renderer))
                    return context.Defer();
            }
            else
                renderer.m_Mesh.mesh->CreateMesh();
            const bool isStatic = renderer.IsPartOfStaticBatch(); // the batch has all streams in it
            auto* const data = hasLastMesh ? static_cast<DrawMeshData*>(lastNode->drawData)
                                           : renderer.MakeNodeData(!isStatic, context.memory);
            if (!data)
                return;
            RenderNode& node = context.AddNode();
            renderer.FillRenderNode(node, context.GetLODFade(sceneNode), sceneNode.lodMask, context.memory,
                                    context.GetLightProbes(), kOnJob, hasLastMaterials ? lastNode : nullptr);
            FinishNode(node, renderer, data);
            if (!renderer.m_HasSpeedTreeWind)
                node.capabilities |= RenderNode::kCanBeBatched;
            if (!isStatic)
                node.capabilities |= RenderNode::kCanBeInstanced;
            last = &renderer;
            lastNode = &node;
        });
}
