/*
 * Draws a sprite with the sprite's own triangles or, when it is sliced or tiled, with triangles
 * that a job makes for this renderer's size. Setters that concern size or tiling call
 * RefreshTiling, which marks the tiling dirty; BuildTiledGeometry later schedules the job, and
 * PrepareGeometry waits for it and uploads. m_Sprite is the stored reference, m_CachedSprite the
 * sprite that the renderer listens to, and ResolveSprite brings them together. The job writes to
 * m_TiledData, so m_TilingFence has to be dealt with before that is reused or deleted.
 */
#include "Runtime/Sprites/SpriteRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Sprites/SpriteAtlas.h"
#include "Runtime/Sprites/Tiling/SlicedSpriteMesh.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>
#include <utility>

template <class TransferFunction>
void SpriteRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Sprite, "m_Sprite");
    transfer.Transfer(m_Color, "m_Color");
    transfer.Align();
    transfer.Transfer(m_FlipX, "m_FlipX");
    transfer.Transfer(m_FlipY, "m_FlipY");
    // The two flags before it are smaller than the values that follow, so the stream is padded
    // here. Reading and writing share these calls, so their order is part of the stored format.
    transfer.Align();
    TransferEnum(transfer, m_DrawMode, "m_DrawMode");
    transfer.Transfer(m_Size, "m_Size", kMetaVector);
    transfer.Transfer(m_AdaptiveModeThreshold, "m_AdaptiveModeThreshold");
    TransferEnum(transfer, m_SpriteTileMode, "m_SpriteTileMode");
    transfer.Transfer(m_WasSpriteAssigned, "m_WasSpriteAssigned", kMetaNotAnimatable | kMetaHidden);
    transfer.Align();
    TransferEnum(transfer, m_MaskInteraction, "m_MaskInteraction");
    TransferEnum(transfer, m_SpriteSortPoint, "m_SpriteSortPoint", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(SpriteRenderer)
REGISTER_NATIVE_CLASS(SpriteRenderer, "Core", {.initialize = &SpriteRenderer::InitializeClass})

// --- Life ---

SpriteRenderer::SpriteRenderer(MemLabelId label, ObjectCreationMode mode) : Renderer(label, mode, kRendererSprite)
{
    m_Data.flags.shadowCastingMode = kShadowCastingOff;
    m_Data.flags.receivesShadows = 0;
}

// The fence isn't looked at here, so MainThreadCleanup has to have dealt with the job before.
SpriteRenderer::~SpriteRenderer()
{
    if (m_SecondaryTextures)
        m_SecondaryTextures->Release();
    DeleteWithLabel(m_TiledData, kMemSprites);
}

void SpriteRenderer::MainThreadCleanup()
{
    LeaveSprite();
    m_CachedSprite = nullptr;
    // Takes this renderer out of s_DirtyTilingCount, which would otherwise go on counting it.
    SetTilingDirty(false);
    ClearFenceWithoutSync(m_TilingFence); // the job keeps what it writes to
    m_DeformableBuffer = nullptr;
    DeleteWithLabel(std::exchange(m_TiledData, nullptr), kMemSprites);
    Super::MainThreadCleanup();
}

void SpriteRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    UpdateShaderProperties();
    const bool mayBeAnother = mode == kAwakeDefault || mode & (kAwakeActivated | kAwakeAnimated);
    // The comparison has to come before ResolveSprite, which makes both sides equal.
    if (mayBeAnother && static_cast<Sprite*>(m_Sprite) != m_CachedSprite)
        NotifyScripts();
    ResolveSprite();
    constexpr int32_t kLoadedOrCloned = kAwakeFromFile | kAwakeInstantiated;
    // Files and clones bring their own size. Others take the sprite's if there was no sprite
    // before; RefreshTiling sets m_WasSpriteAssigned below, so a size that is set later isn't
    // overwritten by the next awake.
    if (!(mode & kLoadedOrCloned) && !m_WasSpriteAssigned && m_CachedSprite)
    {
        m_Size = m_CachedSprite->GetSizeInUnits();
        ReportChange();
    }
    RefreshTiling();
}

void SpriteRenderer::CheckConsistency()
{
    Super::CheckConsistency();
    // Whatever number of materials was stored, the renderer keeps one slot.
    SetMaterialCount(1);
}

void SpriteRenderer::Reset()
{
    Super::Reset();
    m_Size = Vector2f::kOne;
    m_DrawMode = kSpriteDrawSimple;
    m_AdaptiveModeThreshold = 0.5F;
    m_SpriteTileMode = kSpriteTileContinuous;
}

void SpriteRenderer::ResetFromComponents()
{
    Super::ResetFromComponents();
    SetMaterialCount(1);
    SetMaterial(GetDefaultSpriteMaterial().GetInstanceID(), 0);
    // The setter also adjusts the transform's scale and refreshes the tiling, which an assignment
    // would leave out.
    SetDrawMode(kSpriteDrawSimple);
    if (const Sprite* sprite = m_Sprite)
        m_Size = sprite->GetSizeInUnits();
    m_Color = ColorRGBAf(1, 1, 1, 1);
    m_FlipX = m_FlipY = false;
    m_MaskInteraction = kSpriteIgnoresMasks;
}

// --- The sprite ---

void SpriteRenderer::SetSprite(PPtr<Sprite> sprite)
{
    if (m_Sprite == sprite)
        return;
    // Only the first sprite after none brings its size; from one sprite to the next m_Size stays.
    // This must be asked before m_Sprite changes. A reference whose sprite can't be found counts
    // as none.
    const bool hadSprite = static_cast<Sprite*>(m_Sprite) != nullptr;
    if (const Sprite* first = !hadSprite ? static_cast<Sprite*>(sprite) : nullptr)
        m_Size = first->GetSizeInUnits();
    m_Sprite = sprite;
    OnSpriteChanged();
}

// Also notices when the sprite behind an unchanged reference has been unloaded or is there again.
// The registration as a listener moves along with the cached pointer, so the two have to change
// together.
void SpriteRenderer::ResolveSprite()
{
    Sprite* resolved = m_Sprite;
    if (resolved == m_CachedSprite)
        return;
    m_CachedSprite = resolved;
    LeaveSprite();
    UpdateLocalBounds();
    if (resolved)
        resolved->AddListener(*this);
}

void SpriteRenderer::OnSpriteChanged()
{
    UpdateShaderProperties();
    ReportChange();
    RefreshTiling();
    NotifyScripts();
}

// Only the pointer is forgotten. m_Sprite keeps its reference, so ResolveSprite can find the
// sprite if it is loaded again.
void SpriteRenderer::OnSpriteDestroyed()
{
    m_CachedSprite = nullptr;
    GetRendererUpdateManager().AssetWasLost(*this);
    NotifyScripts();
}

/// Called last of all: scripts may do anything, also to this renderer.
void SpriteRenderer::NotifyScripts()
{
    if (!IsScriptingRuntimeRunning() || !GetEnabled() || !GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    if (const ScriptingMethodPtr method = GetCoreScriptingClasses().SpriteRenderer_InvokeSpriteChanged)
    {
        ScriptingInvocation invocation(GetOrCreateScriptingWrapper(this), method);
        invocation.contextInstanceID = GetInstanceID();
        invocation.Invoke();
    }
}

// --- What it looks like ---

void SpriteRenderer::SetColor(const ColorRGBAf& color)
{
    m_Color = color;
    ReportChange();
}

void SpriteRenderer::SetFlip(bool& flip, bool value)
{
    if (flip == value)
        return;
    flip = value;
    // UpdateLocalBounds returns such bounds as they are, so their centre is mirrored here: 0.3
    // becomes -0.3, while the extent stays. The address of `flip` tells which axis it is.
    if (m_DeformableBuffer && m_Data.flags.hasOwnLocalBounds) // the bounds came with the vertices
        m_Data.localBounds.m_Center[&flip == &m_FlipX ? 0 : 1] *= -1;
    UpdateLocalBounds();
    ReportChange();
}

void SpriteRenderer::SetMaskInteraction(SpriteMaskInteraction interaction)
{
    if (m_MaskInteraction == interaction)
        return;
    m_MaskInteraction = interaction;
    // Properties of its own can take the new value in place. A shared set may serve other
    // renderers as well, so UpdateShaderProperties gets another one instead.
    if (HasOwnProperties())
        WriteRendererProperties(*this, &WriteMaskProperty);
    else
        UpdateShaderProperties();
    ReportChange();
}

void SpriteRenderer::SetSpriteSortPoint(SpriteSortPoint point)
{
    m_SpriteSortPoint = point;
    ReportChange();
}

void SpriteRenderer::WriteMaskProperty(const Renderer& renderer, ShaderPropertySheet& properties)
{
    static const FastPropertyName s_MaskInteractionEnabled("_MaskInteractionEnabled");
    // Inside and outside both give 1; which of them it is shows only in the stencil state.
    const bool isEnabled = static_cast<const SpriteRenderer&>(renderer).m_MaskInteraction != kSpriteIgnoresMasks;
    properties.SetFloat(s_MaskInteractionEnabled, isEnabled);
}

void SpriteRenderer::WriteShaderProperties(const Renderer& renderer, ShaderPropertySheet& properties)
{
    static const FastPropertyName s_BaseMap("_BaseMap");
    const Sprite* sprite = static_cast<const SpriteRenderer&>(renderer).m_Sprite;
    if (!sprite)
        return;
    WriteMaskProperty(renderer, properties);
    const Texture2D* texture = sprite->GetRenderData().texture;
    SetSpriteTexture(properties, texture);
    properties.SetTextureBinding(s_BaseMap, texture ? texture->GetTextureID() : TextureID(), kTexDim2D);
}

/// Whether somebody has set others besides those that come from the sprite.
bool SpriteRenderer::HasOwnProperties() const
{
    // m_SpriteProperties remembers the set that UpdateShaderProperties installed last. While the
    // renderer still has that very set, nobody has replaced it.
    return GetCustomProperties() != m_SpriteProperties.Get() || HasPropertyBlockPerMaterial();
}

void SpriteRenderer::UpdateShaderProperties()
{
    Sprite* const sprite = m_Sprite;
    if (!sprite)
        return;
    // Properties that somebody else has set are kept, and the sprite's values are written among
    // them. Otherwise a temporary sheet is filled and the sprite returns one to share.
    if (HasOwnProperties())
        WriteRendererProperties(*this, &WriteShaderProperties);
    else
    {
        ShaderPropertySheet properties(kMemTempAlloc);
        constexpr uint32_t kPropertyCount = 4; // no value is larger than a texture's
        properties.Reserve(kPropertyCount);
        properties.ReserveValues(kPropertyCount, kShaderPropTexture);
        WriteShaderProperties(*this, properties);
        // The hashes cover the values, so they are computed after the last one is written and
        // before the sheet is shared.
        properties.ComputeHashes();
        SetSharedProperties(&sprite->ShareProperties(properties));
        // Without this, the next call would take the shared set for the renderer's own and write
        // into what others use.
        m_SpriteProperties = SharedObjectRef<const ShaderPropertySheet>(GetCustomProperties());
    }
    const SpriteRenderData& data = sprite->GetRenderData();
    // A sprite without secondary textures must still get through if there is a sheet, as that may
    // hold those of the sprite before.
    if (data.secondaryTextures.empty() && !m_SecondaryTextures)
        return;
    SetSecondarySpriteTextures(ShaderPropertySheet::GetWritable(m_SecondaryTextures, kMemShader), data);
}

// Only sets a flag on renderers whose properties refer to a destroyed texture. IsGeometryReady is
// false from then on, until PrepareGeometry writes the properties anew.
void SpriteRenderer::ForgetTextures()
{
    for (SpriteRenderer* renderer : FindAllObjects<SpriteRenderer>())
    {
        // The flag is only ever added to, so one lost texture in any of the sheets is enough. A
        // missing sheet changes nothing.
        const auto look = [&](const ShaderPropertySheet* properties)
        { renderer->m_HasLostTextures |= properties && HasDestroyedTexture(*properties); };
        look(renderer->GetCustomProperties());
        look(renderer->m_SecondaryTextures);
        for (int32_t i = 0; i < renderer->GetMaterialCount(); ++i)
            look(renderer->GetPropertyBlockForMaterial(uint32_t(i)));
    }
}

// --- Bounds ---

AABB SpriteRenderer::ComputeLocalBounds(SpriteDrawMode mode) const
{
    if (m_Data.flags.hasOwnLocalBounds)
        return m_Data.localBounds;
    const Sprite* sprite = m_Sprite;
    if (!sprite)
        return AABB::kZero;
    if (mode == kSpriteDrawSimple)
        return sprite->GetBounds(m_FlipX, m_FlipY);
    constexpr float kHalfDepth = 0.1F;
    // A flip gives the size a negative sign, which moves the centre to the other side of the
    // pivot. With size (4, 2) and pivot (0, 0.5) the centre is (2, 0), or (-2, 0) when flipped in
    // x; the extent is (2, 1) both times.
    const Vector2f size = Scale(m_Size, Vector2f(m_FlipX ? -1 : 1, m_FlipY ? -1 : 1));
    const Vector2f center = Scale(size, Vector2f(0.5F, 0.5F) - sprite->GetPivot());
    return AABB(Vector3f(center.x, center.y, 0), Vector3f(std::abs(size.x) / 2, std::abs(size.y) / 2, kHalfDepth));
}

void SpriteRenderer::UpdateLocalBounds()
{
    m_Data.localBounds = ComputeLocalBounds(m_DrawMode);
    MarkDirty();
}

void SpriteRenderer::ResetLocalBounds()
{
    Super::ResetLocalBounds();
    UpdateLocalBounds();
}

// --- Its size ---

void SpriteRenderer::SetSize(const Vector2f& size)
{
    m_Size = size;
    RefreshTiling();
    ReportChange();
}

void SpriteRenderer::SetTileMode(SpriteTileMode mode)
{
    if (m_SpriteTileMode == mode)
        return;
    m_SpriteTileMode = mode;
    RefreshTiling();
    ReportChange();
}

void SpriteRenderer::SetAdaptiveModeThreshold(float threshold)
{
    // A difference up to this is taken for the same value, which saves making the triangles again.
    constexpr float kSame = 1e-6F;
    if (std::abs(m_AdaptiveModeThreshold - threshold) <= kSame)
        return;
    m_AdaptiveModeThreshold = threshold;
    RefreshTiling();
    ReportChange();
}

/// The scale for which the sprite covers the same length as before. Without a length, before or after, the scale stays
/// as it is.
static float KeepLength(float scale, float oldExtent, float newExtent)
{
    const bool hasLength = oldExtent > 0 && newExtent > 0 && std::isfinite(oldExtent) && std::isfinite(newExtent);
    // With scale 2, an old extent of 3 and a new one of 1.5 the scale becomes 3 * 2 / 1.5 = 4: 3 *
    // 2 and 1.5 * 4 are both 6.
    return hasLength ? oldExtent * scale / newExtent : scale;
}

void SpriteRenderer::SetDrawMode(SpriteDrawMode mode)
{
    if (m_DrawMode == mode)
        return;
    m_DrawMode = mode;
    if (mode != kSpriteDrawSimple && !ShouldSupportTiling())
        LogWarningObject(GetInstanceID(), "Sprite Tiling might not appear correctly because the Sprite used is not "
                                          "generated with Full Rect. To fix this, change the Mesh Type in the Sprite's "
                                          "import setting to Full Rect");
    ReportChange();
    if (static_cast<Sprite*>(m_Sprite) && GetGameObjectPtr())
    {
        // The stored bounds are still those of the previous mode. RefreshTiling replaces them and
        // so has to come last; otherwise both extents would be the same and the scale would not be
        // adjusted.
        const Vector3f before = m_Data.localBounds.GetExtent(), after = ComputeLocalBounds(mode).GetExtent();
        Transform& transform = GetTransform();
        const Vector3f scale = transform.GetLocalScale();
        transform.SetLocalScale(
            Vector3f(KeepLength(scale.x, before.x, after.x), KeepLength(scale.y, before.y, after.y), scale.z));
    }
    RefreshTiling();
}

void SpriteRenderer::SetTilingDirty(bool isDirty)
{
    // The count is the number of renderers whose flag is set: a change adds or takes 1, the same
    // value again adds 0. For that to hold, the flag must be changed nowhere else.
    s_DirtyTilingCount += int32_t(isDirty) - int32_t(m_IsTilingDirty);
    m_IsTilingDirty = isDirty;
}

void SpriteRenderer::RefreshTiling()
{
    ResolveSprite(); // it may have been unloaded since
    // Remembers for the next AwakeFromLoad whether there was a sprite, and so whether m_Size may
    // be replaced.
    m_WasSpriteAssigned = m_CachedSprite != nullptr;
    if (m_CachedSprite && static_cast<Texture2D*>(m_CachedSprite->GetRenderData().texture) &&
        !m_CachedSprite->GetRenderData().IsTextureless())
    {
        // In simple mode nothing is to be made, but bounds and listeners still need the news.
        // Tiled triangles from before may stay, as GetTiledRenderData ignores them in this mode.
        SetTilingDirty(m_DrawMode != kSpriteDrawSimple);
        UpdateLocalBounds();
        SendTilingPropertyChange();
        return;
    }
    SetTilingDirty(false); // the sprite's own triangles are drawn
    if (m_TiledData)
    {
        ClearFenceWithoutSync(m_TilingFence); // the job keeps what it writes to
        DeleteWithLabel(std::exchange(m_TiledData, nullptr), kMemSprites);
    }
}

void SpriteRenderer::GetTilingProperty(SpriteTilingProperty& property) const
{
    property.drawMode = m_DrawMode;
    // Without a sprite only the draw mode is filled in; the other members keep their initial
    // values.
    if (!m_CachedSprite)
        return;
    // The border is in pixels and the sizes are in units: 20 pixels at 100 per unit make 0.2.
    property.border = m_CachedSprite->GetBorder() / m_CachedSprite->GetPixelsToUnits();
    property.pivot = m_CachedSprite->GetPivot();
    property.oldSize = m_CachedSprite->GetSizeInUnits();
    property.newSize = m_Size;
    property.adaptiveTiling = m_SpriteTileMode == kSpriteTileAdaptive;
    property.adaptiveTilingThreshold = m_AdaptiveModeThreshold;
}

void SpriteRenderer::SendTilingPropertyChange()
{
    SpriteTilingProperty property;
    GetTilingProperty(property);
    // The message carries the address of a local variable, so receivers have to copy what they
    // want to keep.
    SendMessage(kOnSpriteTilingPropertyChange, MessageArgument(&property));
}

// --- Its triangles ---

/// Has a job make the triangles if those that there are no longer fit.
void SpriteRenderer::BuildTiledGeometry()
{
    if (m_DrawMode == kSpriteDrawSimple || !m_IsTilingDirty)
        return;
    if (!m_CachedSprite)
        ResolveSprite();
    if (!m_CachedSprite)
        return;
    // An earlier job may still be writing to m_TiledData. It has to be done before the data is
    // reset and handed to the next one.
    SyncFence(m_TilingFence);
    if (!m_TiledData)
        m_TiledData = NewWithLabel<SpriteRenderData>(kMemSprites);
    // Besides dropping the old buffers this marks the data dirty, so that UpdateGPUBuffers uploads
    // what the job makes.
    m_TiledData->ReleaseGPUBuffers();
    ScheduleSlicedSpriteMesh(
        m_TilingFence, *m_CachedSprite, m_Size,
        {m_DrawMode == kSpriteDrawTiled, m_SpriteTileMode == kSpriteTileAdaptive, m_AdaptiveModeThreshold},
        *m_TiledData);
    // PrepareGeometry does nothing but upload tiled data, so IsUpToDate would stay false if this
    // flag remained set.
    m_TiledData->SetUVsRefreshed(); // the job does it
    SetTilingDirty(false);
}

// A mesh that the job left without triangles counts as none, and GetDrawnRenderData then falls
// back to the sprite's own.
SpriteRenderData* SpriteRenderer::GetTiledRenderData() const
{
    return m_DrawMode != kSpriteDrawSimple && m_TiledData && m_TiledData->HasCompleteMesh() ? m_TiledData : nullptr;
}

// Needs m_CachedSprite when there are no tiled triangles, so callers have to make sure that there
// is a sprite.
const SpriteRenderData& SpriteRenderer::GetDrawnRenderData() const
{
    const SpriteRenderData* tiled = GetTiledRenderData();
    return tiled ? *tiled : m_CachedSprite->GetRenderData();
}

/// Job threads ask whether the device has all that is to be drawn.
bool SpriteRenderer::IsGeometryReady() const
{
    return (m_DrawMode == kSpriteDrawSimple || !m_IsTilingDirty) && !m_HasLostTextures &&
           GetDrawnRenderData().IsUpToDate();
}

/// Waits for the job, if there is one, and brings the device up to date.
const SpriteRenderData& SpriteRenderer::PrepareGeometry()
{
    // The flag is reset before the properties are written, so a loss is handled once.
    if (std::exchange(m_HasLostTextures, false))
        UpdateShaderProperties();
    BuildTiledGeometry();
    // Waiting after scheduling covers the job just started as well as one from an earlier call.
    // Only then may the mesh be looked at and uploaded.
    SyncFence(m_TilingFence);
    if (SpriteRenderData* tiled = GetTiledRenderData())
        tiled->UpdateGPUBuffers();
    else
        m_CachedSprite->RefreshRenderData(Sprite::kUploadBuffers);
    return GetDrawnRenderData();
}

// Waits for the job, so the triangles are finished, but uploads nothing. The caller has to release
// the mesh; null means that there is no sprite.
SharedMeshData* SpriteRenderer::AcquireCurrentMeshData()
{
    BuildTiledGeometry();
    SyncFence(m_TilingFence);
    return m_CachedSprite ? GetDrawnRenderData().AcquireSharedMeshData() : nullptr;
}

/// How many bytes the vertices' first stream has, or 0 when it holds more than what moves with the vertices.
static size_t GetDeformableSize(const Sprite* sprite)
{
    constexpr uint32_t kMovable = 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent;
    if (!sprite)
        return 0;
    const VertexData& vertices = sprite->GetRenderData().GetMeshData().vertices;
    const StreamInfo& stream = vertices.GetStream(0);
    // Moved vertices replace the stream as a whole, so a channel that doesn't move would be lost.
    // With 4 vertices and a stride of 12 the size is 48.
    return stream.channelMask & ~kMovable ? 0 : size_t(vertices.GetVertexCount()) * stream.stride;
}

// Only the address is kept, so the memory must stay valid until another buffer is set or
// DeactivateDeformableBuffer is called. It has to be laid out like the first stream of the
// sprite's vertices. If the sprite can't be deformed, the call changes nothing.
void SpriteRenderer::SetDeformableBuffer(const void* vertices)
{
    const size_t size = GetDeformableSize(m_CachedSprite);
    if (size == 0)
        return;
    m_DeformableBuffer = vertices;
    m_DeformableSize = size;
}

void SpriteRenderer::SetDeformableBufferChecked(const void* vertices, size_t size)
{
    // The size must match exactly, so a buffer for another number of vertices is ignored.
    if (size == GetDeformableSize(m_CachedSprite))
        SetDeformableBuffer(vertices);
}

void SpriteRenderer::DeactivateDeformableBuffer()
{
    // This has to come before UpdateLocalBounds, which would otherwise keep the bounds of the
    // deformed vertices.
    m_Data.flags.hasOwnLocalBounds = 0;
    m_DeformableBuffer = nullptr;
    UpdateLocalBounds();
}
