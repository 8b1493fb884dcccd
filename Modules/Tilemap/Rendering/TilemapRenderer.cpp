#include "Modules/Tilemap/Rendering/TilemapRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteAtlas.h"

#include <algorithm>
#include <cmath>
#include <utility>

REGISTER_NATIVE_CLASS(TilemapRenderer, "Tilemap", {.initialize = &TilemapRenderer::InitializeClass})

static IntrusiveList<TilemapRenderer> s_Unmeasured; // since their tiles have changed

template <class TransferFunction>
void TilemapRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.chunkSize, "m_ChunkSize", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.chunkCullingBounds, "m_ChunkCullingBounds", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.maxChunkCount, "m_MaxChunkCount", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.maxFrameAge, "m_MaxFrameAge", kMetaNotAnimatable);
    TransferEnum(transfer, m_Settings.sortOrder, "m_SortOrder", kMetaNotAnimatable);
    TransferEnum(transfer, m_Settings.mode, "m_Mode", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.detectChunkCullingBounds, "m_DetectChunkCullingBounds", kMetaNotAnimatable);
    TransferEnum(transfer, m_Settings.maskInteraction, "m_MaskInteraction", kMetaNotAnimatable);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(TilemapRenderer)

// --- Life ---

TilemapRenderer::TilemapRenderer(MemLabelId label, ObjectCreationMode mode) : Renderer(label, mode, kRendererTilemap)
{
    m_Data.flags.shadowCastingMode = kShadowCastingOff;
    m_Data.flags.receivesShadows = 0;
    m_Data.flags.lightProbeUsage = 0;
    m_Data.flags.reflectionProbeUsage = 0;
}

TilemapRenderer::~TilemapRenderer()
{
    Assert(!m_UnmeasuredNode.IsInList(), "another thread would change the main thread's list");
}

void TilemapRenderer::MainThreadCleanup()
{
    m_Chunks.clear();
    Super::MainThreadCleanup();
    m_UnmeasuredNode.Unlink();
}

void TilemapRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode != kAwakeDefault)
        UpdateLocalBounds();
    else
        m_AreChunksDirty = true; // others may have taken the place of its sprites
    UpdateMaskProperty();
}

void TilemapRenderer::CheckConsistency()
{
    Super::CheckConsistency();
    SetMaterialCount(1);
    LimitSettings();
}

void TilemapRenderer::ResetFromComponents()
{
    Super::ResetFromComponents();
    SetMaterialCount(1);
    SetMaterial(GetDefaultSpriteMaterial().GetInstanceID(), 0);
    m_Settings = {};
    m_AreChunksDirty = m_AreBoundsDirty = true;
}

const Tilemap* TilemapRenderer::GetTilemap() const
{
    return GetGameObjectPtr() ? GetGameObject().GetComponent<Tilemap>() : nullptr;
}

// Called when the renderer enters and leaves the scene. Only while it is there, scripts tell it of new atlases.

void TilemapRenderer::RegisterProbeAnchor()
{
    Super::RegisterProbeAnchor();
    m_AreChunksDirty = true; // it may have missed an atlas
    if (m_AreBoundsDirty)
        ForgetTileMeasure();
    TilemapScripting::RegisterSpriteAtlasRegistered(*this);
}

void TilemapRenderer::UnregisterProbeAnchor()
{
    Super::UnregisterProbeAnchor();
    TilemapScripting::UnregisterSpriteAtlasRegistered(*this);
}

// --- Settings ---

void TilemapRenderer::LimitSettings()
{
    constexpr int32_t kLargestChunk = 1024;
    const Tilemap* tilemap = GetTilemap();
    const bool isHexagonal = tilemap && tilemap->GetCells().layout == kHexagonCells;
    for (int32_t* size : {&m_Settings.chunkSize.x, &m_Settings.chunkSize.y, &m_Settings.chunkSize.z})
    {
        *size = std::clamp(*size, 1, kLargestChunk);
        *size += isHexagonal ? *size & 1 : 0;
    }
    m_Settings.chunkCullingBounds = Max(m_Settings.chunkCullingBounds, Vector3f::kZero);
}

void TilemapRenderer::SetSettings(const TilemapRendererSettings& settings)
{
    const Vector3f oldBounds = m_Settings.chunkCullingBounds;
    m_Settings = settings;
    if (!IsFinite(settings.chunkCullingBounds))
        m_Settings.chunkCullingBounds = oldBounds;
    LimitSettings();
    if (m_AreBoundsDirty || m_Settings.chunkCullingBounds != oldBounds)
        ForgetTileMeasure();
    UpdateLocalBounds();
    UpdateMaskProperty();
    ReportChange();
}

void TilemapRenderer::UpdateMaskProperty()
{
    static const FastPropertyName s_MaskInteractionEnabled("_MaskInteractionEnabled");
    ShaderPropertySheet& properties = GetWritableCustomProperties();
    properties.SetFloat(s_MaskInteractionEnabled, m_Settings.maskInteraction != kSpriteIgnoresMasks);
    properties.ComputeHashes();
}

void TilemapRenderer::UpdateLocalBounds()
{
    const Tilemap* tilemap = GetTilemap();
    if (!tilemap || m_Data.flags.hasOwnLocalBounds)
        return;
    AABB bounds = tilemap->GetLocalBounds();
    const Vector3f& extent = bounds.GetExtent();
    bounds.m_Extent =
        Vector3f(std::abs(extent.x), std::abs(extent.y), std::abs(extent.z)) + m_Settings.chunkCullingBounds;
    m_Data.localBounds = bounds;
    MarkDirty();
}

void TilemapRenderer::ResetLocalBounds()
{
    Super::ResetLocalBounds();
    UpdateLocalBounds();
}

/// Finds out how far tiles may reach out of their cells. Each sprite is looked at with each matrix that the map has.
void TilemapRenderer::DetectChunkCullingBounds(const Tilemap& tilemap)
{
    MinMaxAABB sprites;
    const auto add = [&](const Sprite* sprite)
    {
        if (sprite)
            sprites.Encapsulate(MinMaxAABB(sprite->GetBounds()));
    };
    for (const auto& entry : tilemap.GetTiles().sprites.entries)
        add(entry.m_Data);
    const dynamic_array<PPtr<Sprite>>* last = nullptr; // neighbours mostly have the same
    for (const auto& [cell, animation] : tilemap.GetAnimations())
        if (!last || !(animation.sprites == *last))
        {
            last = &animation.sprites;
            std::for_each(last->begin(), last->end(), add);
        }
    if (sprites.IsEmpty())
        return;
    Vector3f bounds = Vector3f::kZero;
    const AABB cell = tilemap.GetCells().GetBoundsLocal(Vector3f::kZero, Vector3f::kOne);
    for (const auto& entry : tilemap.GetTiles().matrices.entries)
        if (entry.m_RefCount > 0)
        {
            AABB seen = TransformAABB(sprites.ToAABB(), tilemap.GetOrientationMatrix() * entry.m_Data);
            seen.m_Center += tilemap.GetLocalTileAnchor();
            bounds = Max(bounds, Max(cell.GetMin() - seen.GetMin(), seen.GetMax() - cell.GetMax()));
        }
    if (!IsFinite(bounds) || bounds == m_Settings.chunkCullingBounds)
        return;
    m_Settings.chunkCullingBounds = bounds;
    UpdateLocalBounds();
    ReportChange();
}

/// Called before anybody is asked what he sees: a large tile may be in view while its map isn't.
void TilemapRenderer::MeasureTiles(RendererScene&, uint32_t)
{
    while (TilemapRenderer* const renderer = s_Unmeasured.GetFirst())
    {
        renderer->m_UnmeasuredNode.Unlink();
        if (const Tilemap* const tilemap = renderer->IsInScene() ? renderer->GetTilemap() : nullptr)
            renderer->MeasureTilesIfDirty(*tilemap);
    }
}

void TilemapRenderer::MeasureTilesIfDirty(const Tilemap& tilemap)
{
    if (m_Settings.detectChunkCullingBounds == 0 && std::exchange(m_AreBoundsDirty, false))
        DetectChunkCullingBounds(tilemap);
}

void TilemapRenderer::ForgetTileMeasure()
{
    m_AreBoundsDirty = true;
    s_Unmeasured.PushBack(m_UnmeasuredNode);
}

// --- Changes of the map ---

void TilemapRenderer::TilemapChanged(int32_t changes)
{
    m_AreChunksDirty = true;
    if (!(changes & (kTilemapBoundsChanged | kTilemapGeometryChanged)))
        return;
    ForgetTileMeasure();
    LimitSettings();
    UpdateLocalBounds();
}

void TilemapRenderer::TileChanged(const TileChangeRecord& record)
{
    constexpr uint32_t kSizeChanges = kTileDataChanged | kTileDataChanged << 1 | kTileMatrixChanged;
    if (record.changes & kSizeChanges)
        ForgetTileMeasure();
    if (!m_AreChunksDirty)
        m_Chunks[m_Layout.GetChunk(record.cell)].isDirty = true;
}

void TilemapRenderer::OnSpriteAtlasRegistered(SpriteAtlas* atlas)
{
    const Tilemap* tilemap = GetTilemap();
    if (!atlas || !tilemap)
        return;
    const TileStorage& tiles = tilemap->GetTiles();
    for (const auto* sprites : {&tiles.sprites, &tiles.frameSprites})
        for (const auto& entry : sprites->entries)
            if (const Sprite* sprite = entry.m_Data; sprite && atlas->CanBindTo(*sprite))
                m_AreChunksDirty = true;
}
