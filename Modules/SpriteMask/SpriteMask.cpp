/*
 * Draws a sprite into the stencil as a pair of nodes around a stretch of the sorting order: the
 * back node adds one where the sprite is, the front node takes it off again, and what sorts
 * between them finds the raised value. Setters store their value, refresh shader properties or
 * sorting keys where these depend on it, and report the change. ResolveSprite() keeps
 * m_CachedSprite and the listener in step with m_Sprite. BuildNodes() then makes the nodes from
 * the cached sprite and the keys in m_SortingEntries.
 */
#include "Modules/SpriteMask/SpriteMask.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueuePrepareContext.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/Renderers/UpdateRendererTransforms.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Sprites/PixelSnapSpacing.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/SpriteAtlas.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

// The names are the keys of the stored data, and binary data also depends on the order and on the
// Align() calls, so a change to any of them affects what can be read back.
template <class TransferFunction>
void SpriteMask::Transfer(TransferFunction& transfer)
{
    constexpr uint32_t kHiddenNotAnimatable = kMetaHidden | kMetaNotAnimatable;
    Super::Transfer(transfer);
    transfer.Transfer(m_Sprite, "m_Sprite");
    transfer.Transfer(m_MaskAlphaCutoff, "m_MaskAlphaCutoff");
    // Sorting below goes by the layer indices in m_Range, not by these ids.
    transfer.Transfer(m_StoredLayerIDs[kFront], "m_FrontSortingLayerID", kHiddenNotAnimatable);
    transfer.Transfer(m_StoredLayerIDs[kBack], "m_BackSortingLayerID", kHiddenNotAnimatable);
    transfer.Transfer(m_Range[kFront].layer, "m_FrontSortingLayer", kMetaHidden);
    transfer.Transfer(m_Range[kBack].layer, "m_BackSortingLayer", kMetaHidden);
    transfer.Transfer(m_Range[kFront].order, "m_FrontSortingOrder", kMetaHidden);
    transfer.Transfer(m_Range[kBack].order, "m_BackSortingOrder", kMetaHidden);
    transfer.Transfer(m_IsCustomRangeActive, "m_IsCustomRangeActive", kMetaNotAnimatable);
    transfer.Align();
    TransferEnum(transfer, m_SpriteSortPoint, "m_SpriteSortPoint", kMetaNotAnimatable);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(SpriteMask)
REGISTER_NATIVE_CLASS(SpriteMask, "SpriteMask", {.initialize = &SpriteMask::InitializeClass})

void SpriteMask::InitializeClass()
{
    // A mask takes one node for each end of its range, and BuildNodes() adds either both or none.
    RegisterRendererType(kRendererSpriteMask, {.update = &UpdateRendererTransforms<SpriteMask>,
                                               .findAssets = &FindAssets<SpriteMask, &SpriteMask::ResolveSprite>,
                                               .writeProperties = &WriteProperties,
                                               .buildOnMainThread = &BuildNodes,
                                               .nodesPerRenderer = kEndCount});
}

// --- Life ---

/// Writes nothing but the stencil.
static int32_t GetDefaultMaskMaterial()
{
    static int32_t s_MaterialID = 0;
    // An id is kept rather than a pointer, so a material that has been destroyed is noticed and
    // made anew. The first call finds nothing under 0 and creates it.
    if (!Object::FindLoaded(s_MaterialID))
    {
        Shader* shader = GetShaderNameRegistry().FindShader("Sprites/Mask");
        if (!shader)
            shader = Shader::GetErrorShader();
        // Without even an error shader the id stays 0, and the next call tries again.
        s_MaterialID = shader ? Material::CreateMaterial(*shader, kHiddenAndNeverSaved)->GetInstanceID() : 0;
    }
    return s_MaterialID;
}

SpriteMask::SpriteMask(MemLabelId label, ObjectCreationMode mode) : Renderer(label, mode, kRendererSpriteMask) {}

void SpriteMask::MainThreadCleanup()
{
    // The sprite must not go on notifying a mask that is being destroyed.
    LeaveSprite();
    m_CachedSprite = nullptr;
    Super::MainThreadCleanup();
}

void SpriteMask::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // May come before ResolveSprite(), because the properties are read through m_Sprite and not
    // through the cached pointer.
    UpdateProperties();
    ResolveSprite();
}

void SpriteMask::CheckConsistency()
{
    Super::CheckConsistency();
    // Loaded values skip the setters, so their limits are applied here again.
    m_MaskAlphaCutoff = std::clamp(m_MaskAlphaCutoff, 0.0F, 1.0F);
    KeepRangeInOrder();
}

void SpriteMask::Reset()
{
    Super::Reset();
    m_Sprite = {};
    // Cleared along with the listener: if the old pointer stayed, setting the same sprite again
    // would make ResolveSprite() return early, and the mask would no longer listen.
    m_CachedSprite = nullptr;
    LeaveSprite();
    m_MaskAlphaCutoff = 0.2F;
}

void SpriteMask::ResetFromComponents()
{
    Super::ResetFromComponents();
    SetMaterialCount(1);
    // The render pipeline's own mask material goes first, the built-in one is for when there is
    // none.
    const Material* const ofPipeline = GetRenderPipelineDefaultMaterial(kPipelineMaterial2DMask);
    SetMaterial(ofPipeline ? ofPipeline->GetInstanceID() : GetDefaultMaskMaterial(), 0);
    m_IsCustomRangeActive = false;
    m_Range[kBack] = m_Range[kFront] = {};
    m_SpriteSortPoint = kSpriteSortsByCenter;
    // Comes last, as the keys are worked out from the values set above.
    RangeChanged();
}

// --- The sprite ---

void SpriteMask::SetSprite(PPtr<Sprite> sprite)
{
    if (m_Sprite == sprite)
        return;
    m_Sprite = sprite;
    OnSpriteChanged();
}

void SpriteMask::OnSpriteDestroyed()
{
    // Only the cached pointer goes. m_Sprite keeps its reference, so ResolveSprite() can find the
    // sprite if it is loaded again.
    m_CachedSprite = nullptr;
    GetRendererUpdateManager().AssetWasLost(*this);
}

void SpriteMask::OnSpriteChanged()
{
    ResolveSprite();
    UpdateProperties();
    ReportChange();
}

void SpriteMask::ResolveSprite()
{
    Sprite* resolved = m_Sprite;
    // Both may be null, and then there is nothing to do either.
    if (resolved == m_CachedSprite)
        return;
    m_CachedSprite = resolved;
    // The old sprite is left before the new one is joined, so the mask listens to one sprite at a
    // time.
    LeaveSprite();
    UpdateLocalBounds();
    if (resolved)
        resolved->AddListener(*this);
}

AABB SpriteMask::GetSpriteBounds() const
{
    const Sprite* sprite = m_Sprite;
    return sprite ? sprite->GetBounds() : AABB::kZero;
}

void SpriteMask::UpdateLocalBounds()
{
    // Bounds that were set by hand outlast a change of sprite.
    if (!m_Data.flags.hasOwnLocalBounds)
        m_Data.localBounds = GetSpriteBounds();
    MarkDirty();
}

void SpriteMask::ResetLocalBounds()
{
    Super::ResetLocalBounds();
    UpdateLocalBounds();
}

void SpriteMask::SetAlphaCutoff(float cutoff)
{
    constexpr float kSame = 1e-6F;
    // A difference of up to a millionth counts as none, which spares the report. Beyond that the
    // value is limited: 1.5 is stored as 1.
    if (std::abs(m_MaskAlphaCutoff - cutoff) <= kSame)
        return;
    m_MaskAlphaCutoff = std::clamp(cutoff, 0.0F, 1.0F);
    UpdateProperties();
    ReportChange();
}

void SpriteMask::SetSpriteSortPoint(SpriteSortPoint point)
{
    m_SpriteSortPoint = point;
    ReportChange();
}

void SpriteMask::WriteProperties(const Renderer& renderer, ShaderPropertySheet& properties)
{
    static const FastPropertyName s_Cutoff("_Cutoff");
    static const FastPropertyName s_MainTex("_MainTex");
    static const FastPropertyName s_BaseMap("_BaseMap");
    const auto& mask = static_cast<const SpriteMask&>(renderer);
    const Sprite* sprite = mask.m_Sprite;
    // Without a sprite the properties stay as they were.
    if (!sprite)
        return;
    const Texture2D* texture = sprite->GetRenderData().texture;
    properties.SetFloat(s_Cutoff, mask.m_MaskAlphaCutoff);
    // The texture goes under both names, so a shader may read either. A sprite without a texture
    // gives an empty id.
    for (const FastPropertyName name : {s_BaseMap, s_MainTex})
        properties.SetTextureBinding(name, texture ? texture->GetTextureID() : TextureID(), kTexDim2D);
}

void SpriteMask::UpdateProperties()
{
    // The cast looks up whether the sprite is loaded.
    if (static_cast<Sprite*>(m_Sprite))
        WriteRendererProperties(*this, &WriteProperties);
}

// --- The range ---

void SpriteMask::SetCustomRangeActive(bool isActive)
{
    if (m_IsCustomRangeActive == isActive)
        return;
    m_IsCustomRangeActive = isActive;
    RangeChanged();
}

int32_t SpriteMask::GetSortingLayerID(End end) const
{
    return int32_t(GetTagManager().GetSortingLayerUniqueIDFromIndex(m_Range[end].layer));
}

void SpriteMask::SetSortingLayerID(End end, int32_t uniqueID)
{
    const TagManager& tags = GetTagManager();
    // An unknown id is logged and leaves the range as it was.
    if (!tags.IsSortingLayerUniqueIDValid(uint32_t(uniqueID)))
        return LogError(
            "Invalid layer id. Please use the unique id of the layer (which is not the same as its index in "
            "the list). UniqueID : %d Node : %d",
            uniqueID, int(end));
    m_Range[end].layer = int16_t(tags.GetSortingLayerIndexFromUniqueID(uint32_t(uniqueID)));
    RangeChanged();
}

void SpriteMask::SetSortingOrder(End end, int16_t order)
{
    if (m_Range[end].order == order)
        return;
    m_Range[end].order = order;
    RangeChanged();
}

// Keeps the back end from lying above the front end, by moving the back. With front at layer 2,
// order 5 and back at layer 3, order 9, the back layer becomes 2, and since the layers are now
// equal its order becomes 5. With back at layer 1 its order of 9 would stay, as the layer decides
// first.
void SpriteMask::KeepRangeInOrder()
{
    const RangeEnd& front = m_Range[kFront];
    RangeEnd& back = m_Range[kBack];
    back.layer = std::min(front.layer, back.layer);
    if (back.layer == front.layer)
        back.order = std::min(front.order, back.order);
}

void SpriteMask::RangeChanged()
{
    UpdateSortingKey(false);
    ReportChange();
}

void SpriteMask::UpdateSortingKey(bool refreshSortingGroup)
{
    Super::UpdateSortingKey(refreshSortingGroup);
    // Has to come before the keys are made, or they could describe a range that is upside down.
    KeepRangeInOrder();
    constexpr uint32_t kWholeRange[kEndCount] = {0, 0xFFFFFFFF}; // before and behind everything
    for (const End end : {kBack, kFront})
        m_SortingEntries[end].key =
            m_IsCustomRangeActive ? MakeSortingKey(m_Range[end].layer, m_Range[end].order) : kWholeRange[end];
    // One end in a group is enough to have the group updated. A mask outside groups is spared this
    // unless the caller asks for it.
    const auto isInGroup = [&](End end) { return GetSortingGroupID(end) != RendererData::kNoSortingGroup; };
    if (refreshSortingGroup || isInGroup(kBack) || isInGroup(kFront))
        SortingGroup::UpdateRenderer(*this);
}

void SpriteMask::SetGroupWord(uint32_t entry, uint32_t word)
{
    // An unchanged word causes no report.
    if (m_SortingEntries[entry].group == word)
        return;
    m_SortingEntries[entry].group = word;
    ReportChange();
}

void SpriteMask::SetSortingGroupID(uint32_t id, uint32_t entry)
{
    // The word holds the order in its low 12 bits and the id above them: id 3 with order 5 gives 3
    // * 4096 + 5 = 12293.
    SetGroupWord(entry, GetSortingGroupOrder(entry) | id << 12);
}

void SpriteMask::SetSortingGroupOrder(uint32_t order, uint32_t entry)
{
    // An order beyond 12 bits is cut so that it can't spill into the id: 4097 becomes 1.
    SetGroupWord(entry, GetSortingGroupID(entry) << 12 | (order & 0xFFF));
}

uint64_t SpriteMask::GetSortingKeys(uint32_t entry) const
{
    // The key fills the low 32 bits and the group word the high ones. SetSortingKeys() splits them
    // the same way, and reports no change by itself.
    return m_SortingEntries[entry].key | uint64_t(m_SortingEntries[entry].group) << 32;
}

void SpriteMask::SetSortingKeys(uint64_t keys, uint32_t entry)
{
    m_SortingEntries[entry] = {uint32_t(keys), uint32_t(keys >> 32)};
}

// --- Nodes ---

namespace
{
/// The draw of one of the two nodes.
struct MaskDraw : DrawMeshData
{
    StencilOp stencilOperation;
};

ProfilerMarker s_Render("SpriteMask.Render", kProfilerRender);

void DrawMaskNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_Render);
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const auto& draw = *static_cast<const MaskDraw*>(node.drawData);
    // Without vertex streams or indices there is nothing to draw, and the device's state stays
    // untouched.
    if (draw.streamCount == 0 || !draw.indexBuffer)
        return;
    ApplyRenderNodeProperties(device, node, item.subMesh);
    GfxStencilState state;
    state.enabled = true;
    // Set for both faces, so a mirrored sprite, which turns its back to the camera, still counts.
    state.front.passOp = state.back.passOp = draw.stencilOperation;
    device.SetStencilState(device.CreateStencilState(state), 0);
    const DrawBuffersRange range = PrepareSubMeshDraw(device, draw, 0);
    DrawVertexBuffers(device, draw, channels).Draw(&range, 1);
}
} // namespace

// Turns a filled node into the draw for one end. Call it after PrepareSprite() has returned true,
// since m_CachedSprite is used unchecked. Returns false when no memory is left, and the node then
// has no mask draw.
bool SpriteMask::FinishNode(RenderNode& node, End end, RenderNodeMemory& memory) const
{
    void* const block = memory.Allocate(sizeof(MaskDraw));
    if (!block)
        return false;
    // Built in place in the block from `memory`, so it isn't deleted here.
    auto* const draw = new (block) MaskDraw{m_CachedSprite->GetRenderData().GetDrawData()};
    HoldMesh(*draw, memory);
    // Counting lets masks overlap: where two cover a pixel the value is 2, and when one range ends
    // 1 remains for the other. Saturation keeps it from wrapping round at either limit.
    draw->stencilOperation = end == kBack ? kStencilOpIncrementSaturate : kStencilOpDecrementSaturate;
    if (m_SpriteSortPoint == kSpriteSortsByPivot)
    {
        node.localBounds = m_CachedSprite->GetBounds(false, false, true);
        // Uses the matrix before its position is snapped to pixels below.
        node.worldBounds = TransformAABB(node.localBounds, node.worldMatrix);
    }
    node.worldMatrix.SetPosition(SnapToPixelSpacing(node.worldMatrix.GetPosition()));
    node.sortingKey = m_SortingEntries[end].key;
    node.sortingGroup = m_SortingEntries[end].group;
    node.order = UINT16_MAX; // after all that have the same sorting order, whichever is newer
    node.drawData = draw;
    node.draw = &DrawMaskNode;
    node.ClearLightingData();
    return true;
}

/// Returns false when there is nothing to draw.
bool SpriteMask::PrepareSprite()
{
    const uint32_t count = GetDestroyedTextureCount();
    // The properties hold a texture's id, which may be out of date once a texture is destroyed.
    // The count tells that some texture was, not which, so the mask writes its properties again
    // once per change.
    if (std::exchange(m_DestroyedTextureCount, count) != count)
        UpdateProperties(); // if it was only unloaded, it is loaded again
    return m_CachedSprite && m_CachedSprite->RefreshRenderData(Sprite::kUploadBuffers);
}

int32_t SpriteMask::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    if (!PrepareSprite())
        return kNoNode;
    const int32_t index = Super::AddAsRenderNode(queue, args);
    // This way yields a single node, which becomes the front one.
    FinishNode(queue.GetNode(uint32_t(index)), kFront, args.memory);
    return index;
}

void SpriteMask::BuildNodes(RenderNodeQueuePrepareContext& context)
{
    context.ForEachInRun<SpriteMask>(
        [&](SpriteMask& mask, const SceneNode& sceneNode)
        {
            // Leaves before any node is added, so a mask without a usable sprite takes up none.
            if (!mask.PrepareSprite())
                return;
            for (const End end : {kBack, kFront})
            {
                // Both nodes are filled from the same mask and differ in what FinishNode() sets
                // for the end: the stencil operation, the key and the group.
                RenderNode& node = context.AddNode();
                mask.FillRenderNode(node, context.GetLODFade(sceneNode), sceneNode.lodMask, context.memory,
                                    context.GetLightProbes(), false);
                mask.FinishNode(node, end, context.memory);
            }
        });
}
