#include "Modules/UI/CanvasRenderer.h"

#include "Modules/UI/Batching/MeshPieces.h"
#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasGroup.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <utility>

template <class TransferFunction>
void CanvasRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_CullTransparentMesh, "m_CullTransparentMesh", kMetaNotAnimatable);
    if constexpr (TransferFunction::kIsRemapping)
        if (transfer.HasFlag(kTransferForUnusedAssets)) // the canvas may be the only one that uses them
        {
            for (const dynamic_array<int32_t>& materials : m_Materials)
                for (int32_t material : materials)
                    transfer.RemapReference(material);
            for (int32_t texture : {m_MainTextureAsset, m_AlphaTextureAsset})
                transfer.RemapReference(texture);
        }
}
IMPLEMENT_OBJECT_TRANSFER(CanvasRenderer)
REGISTER_NATIVE_CLASS(CanvasRenderer, "UI",
                      {.initialize = &CanvasRenderer::InitializeClass, .cleanup = &CanvasRenderer::CleanupClass}, "UI")

// --- The class ---

static TransformChangeSystemHandle s_TransformSystem = -1;
static TransformChangeSystemHandle s_SiblingSystem = -1;
static TransformHierarchySystemHandle s_ParentSystem = -1;

void CanvasRenderer::InitializeClass()
{
    MessageHandler& messages = GetMessageHandler();
    messages.Register<CanvasRenderer, &CanvasRenderer::OnCanvasGroupChanged>(kOnCanvasGroupChanged);
    messages.Register<CanvasRenderer, &CanvasRenderer::OnCanvasHierarchyChanged>(kOnCanvasHierarchyChanged);
    TransformChangeDispatch& changes = TransformChangeDispatch::Get();
    s_TransformSystem = changes.RegisterSystem("gCanvasRendererTransformGlobalTRSChangeSystem", kInterestGlobalTRS);
    s_SiblingSystem = changes.RegisterSystem("gCanvasRendererSiblingHierarchyChangeSystem", kInterestSiblingOrder);
    s_ParentSystem = TransformHierarchyChangeDispatch::Get().RegisterSystemForType(
        "gCanvasRendererParentHierarchyChangeSystem", GetClassType(), kHierarchyChangeParent,
        &OnParentHierarchyChanged);
}

void CanvasRenderer::CleanupClass()
{
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_ParentSystem);
    TransformChangeDispatch::Get().UnregisterSystem(s_SiblingSystem);
    TransformChangeDispatch::Get().UnregisterSystem(s_TransformSystem);
}

// --- Life ---

void CanvasRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    if (!m_IsWatchingTransform)
    {
        SetTransformInterests(true);
        MarkDirty(kDirtyTransform | kDirtyWhileInactive | kDirtyBatches);
    }
    if (!(mode & kAwakeFromFile) && !m_Push.IsAttached())
    {
        ChangeCanvas(FindCanvas());
        if (m_Canvas)
            m_Canvas->MarkRebuildUpwards();
    }
    if ((mode & kAwakeActivated) && m_Canvas && !ShowInstructions())
        m_Canvas->MarkRebuildUpwards();
}

void CanvasRenderer::CheckConsistency()
{
    Super::CheckConsistency();
    m_MustRetell = true;
    MarkInstructionsForRebuild();
}

void CanvasRenderer::Deactivate(DeactivateOperation operation)
{
    Super::Deactivate(operation);
    if (!m_IsWatchingTransform)
        return;
    const TransformAccess transform = GetTransform().GetTransformAccess();
    const uint64_t changes = transform.hierarchy->changedMask[transform.index];
    if (operation == kNormalDeactivate)
    {
        if ((changes >> s_SiblingSystem & 1) && UpdateOwningCanvas())
            MarkDirty(kDirtyPlace);
        if (changes >> s_TransformSystem & 1)
            MarkDirty(kDirtyPlace);
        CanvasBatchData::HideInstruction(m_Push);
        CanvasBatchData::HideInstruction(m_Pop);
    }
    SetTransformInterests(false);
}

/// Shows the instructions again after they were hidden. Returns false when the renderer has no place in the canvas any
/// more.
bool CanvasRenderer::ShowInstructions()
{
    if (!m_Push.isHidden || FindCanvas() != m_Canvas || m_Push.batchData != &m_Canvas->GetBatchData() ||
        !m_Canvas->HasPlaceInParents())
        return false;
    m_Push.isHidden = m_Pop.isHidden = false;
    m_Push.batchData->Mark(CanvasBatchData::kRenumber);
    MarkDirty(~uint32_t(kDirtyWhileInactive));
    return true;
}

void CanvasRenderer::WillDestroyComponent()
{
    ChangeCanvas(nullptr);
}

void CanvasRenderer::MainThreadCleanup()
{
    CanvasBatchData::RemoveInstruction(m_Push);
    CanvasBatchData::RemoveInstruction(m_Pop);
    ChangeCanvas(nullptr);
    ForgetCachedMesh();
    Super::MainThreadCleanup();
}

// --- Its canvas ---

Canvas* CanvasRenderer::FindCanvas() const
{
    auto* const canvas = static_cast<Canvas*>(GetComponentInParent(GetGameObject(), Canvas::GetClassType()));
    return canvas && !canvas->IsBeingDestroyed() ? canvas : nullptr;
}

void CanvasRenderer::MarkDirty(uint32_t changes)
{
    m_DirtyFlags |= uint16_t(changes);
    if (m_Canvas)
        m_Canvas->AddDirtyRenderer(*this);
}

void CanvasRenderer::MarkInstructionsForRebuild()
{
    if (m_Push.IsAttached())
        m_Push.batchData->Mark(CanvasBatchData::kRebuild);
}

void CanvasRenderer::ChangeCanvas(Canvas* canvas)
{
    if (canvas == m_Canvas)
        return;
    if (m_Canvas)
        m_Canvas->RemoveDirtyRenderer(*this);
    m_VertexContribution = 0;
    m_IndexContribution = 0;
    m_Canvas = canvas;
}

/// Looks for the canvas that draws this renderer. Returns true when there is neither a canvas nor an instruction.
bool CanvasRenderer::UpdateOwningCanvas()
{
    ChangeCanvas(FindCanvas());
    m_MustRetell = true;
    MarkInstructionsForRebuild();
    if (m_Canvas)
        m_Canvas->MarkRebuildUpwards();
    return !m_Canvas && !m_Push.IsAttached();
}

void CanvasRenderer::OnCanvasHierarchyChanged()
{
    if (m_Canvas)
        m_Canvas->MarkRebuildUpwards();
    ChangeCanvas(nullptr); // the next rebuild finds it again
}

void CanvasRenderer::SetTransformInterests(bool isInterested)
{
    const TransformAccess transform = GetTransform().GetTransformAccess();
    TransformChangeDispatch::Get().SetSystemInterested(transform, s_TransformSystem, isInterested);
    // Hidden instructions keep their place in the order.
    TransformChangeDispatch::Get().SetSystemInterested(transform, s_SiblingSystem, isInterested || m_Push.isHidden);
    m_IsWatchingTransform = isInterested;
}

template <class Function>
static void ForEachRenderer(const TransformAccess* transforms, size_t count, Function function)
{
    for (size_t i = 0; i < count; ++i)
    {
        const Transform& transform = *transforms[i].hierarchy->transformPointers[transforms[i].index];
        if (auto* renderer = transform.GetGameObject().GetComponent<CanvasRenderer>())
            function(*renderer);
    }
}

void CanvasRenderer::OnParentHierarchyChanged(const TransformAccess* transforms, uint32_t count)
{
    ForEachRenderer(transforms, count,
                    [](CanvasRenderer& renderer)
                    {
                        if (renderer.UpdateOwningCanvas())
                            renderer.MarkDirty(kDirtyPlace);
                    });
}

void CanvasRenderer::ProcessSiblingOrderChanges()
{
    dynamic_array<TransformAccess> changed(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransforms(s_SiblingSystem, changed);
    ForEachRenderer(changed.data(), changed.size(),
                    [](CanvasRenderer& renderer) { renderer.MarkInstructionsForRebuild(); });
}

void CanvasRenderer::ProcessTransformChanges()
{
    dynamic_array<TransformAccess> changed(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransforms(s_TransformSystem, changed);
    dynamic_array<PPtr<CanvasRenderer>> snapped(kMemTempAlloc);
    ForEachRenderer(changed.data(), changed.size(),
                    [&](CanvasRenderer& renderer)
                    {
                        renderer.MarkDirty(kDirtyPlace);
                        const Canvas* canvas = renderer.m_Canvas;
                        if (canvas && canvas->GetRenderMode() != Canvas::kWorldSpace && canvas->GetPixelPerfect())
                            snapped.push_back(&renderer);
                    });
    for (const PPtr<CanvasRenderer>& pointer : snapped) // scripts may destroy others
        if (CanvasRenderer* renderer = pointer)
            renderer->SendMessage(kOnRectTransformDimensionsChange, {});
}

bool CanvasRenderer::HasMoved()
{
    ProcessSiblingOrderChanges();
    ProcessTransformChanges();
    return m_DirtyFlags & (kDirtyCanvasBox | kDirtyTransform | kDirtyLocalBox | kDirtyWhileInactive);
}

// --- What is drawn ---

void CanvasRenderer::ForgetCachedMesh()
{
    DeleteObjectInternal(Object::FindLoaded(std::exchange(m_CachedMesh, 0)));
}

static bool CanDrawAll(const SharedMeshData& mesh)
{
    dynamic_array<MeshPiece> pieces(kMemTempAlloc);
    for (uint32_t i = 0; i < mesh.subMeshes.size(); ++i)
        if (mesh.subMeshes[i].vertexCount > MeshPiece::kMostVertices && !FindMeshPieces(mesh, i, pieces))
            return false;
    return true;
}

void CanvasRenderer::SetMesh(Mesh* mesh)
{
    if (mesh && !mesh->CanAccess())
    {
        LogErrorObject(mesh->GetInstanceID(),
                       "Mesh '%s' is not readable and can not be used. The CanvasRenderer requires read access to the "
                       "mesh.",
                       mesh->GetName());
        mesh = nullptr;
    }
    if (mesh && mesh->GetSubMeshCount() > CanvasRenderInstruction::kMaxDraws)
        LogWarningObject(mesh->GetInstanceID(),
                         "Mesh '%s' has more than the %d submeshes. Extra submeshes will be ignored.", mesh->GetName(),
                         int32_t(CanvasRenderInstruction::kMaxDraws));
    if (mesh && !CanDrawAll(mesh->GetSharedMeshData()))
        LogWarningObject(mesh->GetInstanceID(),
                         "Mesh '%s' has triangles that connect more than %d vertices. Canvases don't draw them: divide "
                         "the mesh.",
                         mesh->GetName(), int32_t(MeshPiece::kMostVertices));
    m_MeshData = SharedObjectRef<const SharedMeshData>(mesh ? &mesh->GetSharedMeshData() : nullptr);
    m_LocalBounds = mesh ? MinMaxAABB(mesh->GetLocalBounds()) : MinMaxAABB();
    ForgetCachedMesh(); // last, since `mesh` may be the cached one
    MarkDirty(kDirtyCanvasBox | kDirtyLocalBox | kDirtyGeometry | kDirtyBatches);
}

Mesh* CanvasRenderer::GetMesh()
{
    if (!m_MeshData)
        return nullptr;
    if (Mesh* mesh = PPtr<Mesh>(m_CachedMesh))
        return mesh;
    auto* mesh = CreateEngineObject<Mesh>(kHiddenAndNeverSaved);
    mesh->SetSharedMeshData(const_cast<SharedMeshData&>(*m_MeshData)); // it copies them before it writes
    mesh->RecalculateBounds();
    m_CachedMesh = mesh->GetInstanceID();
    return mesh;
}

void CanvasRenderer::SetColor(const ColorRGBAf& color)
{
    m_Color = color;
    MarkDirty(kDirtyColor | kDirtyBatches);
}

void CanvasRenderer::TakeTexture(const Texture* texture)
{
    m_MainTexture = texture ? texture->GetTextureID() : kNoTextureID;
    m_MainTextureAsset = Object::PointerToID(texture);
    m_TextureSampleAdd = texture && &texture->GetType() == &Texture2D::GetClassType() &&
                         texture->GetGraphicsFormat() == kFormatAlpha8_UNorm;
}

void CanvasRenderer::TakeAlphaTexture(const Texture* texture)
{
    m_AlphaTexture = texture ? texture->GetTextureID() : kNoTextureID;
    m_AlphaTextureAsset = Object::PointerToID(texture);
}

void CanvasRenderer::SetTexture(Texture* texture)
{
    const TextureID before = m_MainTexture;
    const bool addedBefore = m_TextureSampleAdd;
    TakeTexture(texture);
    if (m_MainTexture != before || m_TextureSampleAdd != addedBefore)
        MarkDirty(kDirtyMaterials | kDirtyBatches);
}

void CanvasRenderer::SetAlphaTexture(Texture* texture)
{
    const TextureID before = m_AlphaTexture;
    TakeAlphaTexture(texture);
    if (m_AlphaTexture != before)
        MarkDirty(kDirtyMaterials | kDirtyBatches);
}

void CanvasRenderer::Clear()
{
    m_Materials[kMaterials].clear();
    SetTexture(nullptr);
    SetAlphaTexture(nullptr);
    MarkDirty(kDirtyCanvasBox | kDirtyLocalBox | kDirtyMaterials | kDirtyGeometry | kDirtyWhileInactive |
              kDirtyBatches);
}

void CanvasRenderer::SetMaterialCount(int32_t count, List list)
{
    const auto size = size_t(count > 0 ? count : 0);
    if (size == m_Materials[list].size())
        return;
    m_Materials[list].resize(size, 0);
    MarkDirty(kDirtyMaterials | kDirtyBatches);
}

PPtr<Material> CanvasRenderer::GetMaterial(int32_t index, List list) const
{
    return PPtr<Material>(size_t(index) < m_Materials[list].size() ? m_Materials[list][index] : 0);
}

void CanvasRenderer::SetMaterial(PPtr<Material> material, int32_t index, List list)
{
    if (size_t(index) >= m_Materials[list].size())
        return LogErrorObject(GetInstanceID(), "Failed setting material. Index is out of bounds.");
    if (std::exchange(m_Materials[list][index], material.GetInstanceID()) != material.GetInstanceID())
        MarkDirty(kDirtyMaterials | kDirtyBatches);
}

void CanvasRenderer::SetHasPopInstruction(bool hasPopInstruction)
{
    if (std::exchange(m_HasPopInstruction, hasPopInstruction) == hasPopInstruction)
        return;
    m_MustRetell = true;
    if (m_Canvas)
        m_Canvas->MarkRebuild();
}

// --- What hides it ---

void CanvasRenderer::SetCull(bool isCulled)
{
    if (std::exchange(m_Cull, isCulled) != isCulled)
        MarkDirty(kDirtyCulling | kDirtyBatches);
}

void CanvasRenderer::SetCullTransparentMesh(bool culls)
{
    if (std::exchange(m_CullTransparentMesh, culls) != culls)
        MarkDirty(kDirtyCulling | kDirtyBatches);
}

void CanvasRenderer::EnableRectClipping(const Rectf& rect)
{
    if (m_HasRectClipping && m_ClipRect == rect)
        return;
    m_HasRectClipping = true;
    m_ClipRect = rect;
    MarkDirty(kDirtyClipping | kDirtyBatches);
}

void CanvasRenderer::DisableRectClipping()
{
    if (std::exchange(m_HasRectClipping, false))
        MarkDirty(kDirtyClipping | kDirtyBatches);
}

void CanvasRenderer::SetClippingSoftness(const Vector2f& softness)
{
    if (m_ClippingSoftness == softness)
        return;
    m_ClippingSoftness = softness;
    MarkDirty(kDirtyClipping | kDirtyBatches);
}

float CanvasRenderer::GetInheritedAlpha() const
{
    bool isCut = false;
    return CanvasGroup::GetAlphaAbove(GetTransform(), nullptr, isCut);
}
