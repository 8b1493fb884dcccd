#include "Modules/Tilemap/Rendering/TilemapRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteAtlas.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(TilemapRenderer, "Tilemap", {.initialize = &TilemapRenderer::InitializeClass})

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

void TilemapRenderer::MainThreadCleanup()
{
    m_Chunks.clear();
    Super::MainThreadCleanup();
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
    m_AreBoundsDirty |= m_Settings.chunkCullingBounds != oldBounds;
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

/// Finds out how far sprites may reach out of their cells.
void TilemapRenderer::DetectChunkCullingBounds(const Tilemap& tilemap)
{
    Vector3f extent = Vector3f::kZero;
    for (const auto& entry : tilemap.GetTiles().sprites.entries)
        if (const Sprite* sprite = entry.m_Data)
        {
            const Vector2f pivot = sprite->GetPivot();
            const Vector3f reach(1 + 2 * std::abs(pivot.x - 0.5F), 1 + 2 * std::abs(pivot.y - 0.5F), 0);
            extent = Max(extent, Scale(sprite->GetBounds().GetExtent(), reach));
        }
    const Vector3f bounds = Max(extent - Vector3f(0.5F, 0.5F, 0), Vector3f::kZero);
    if (!IsFinite(bounds) || bounds == m_Settings.chunkCullingBounds)
        return;
    m_Settings.chunkCullingBounds = bounds;
    UpdateLocalBounds();
    ReportChange();
}

// --- Changes of the map ---

void TilemapRenderer::TilemapChanged(int32_t changes)
{
    m_AreChunksDirty = true;
    if (!(changes & (kTilemapBoundsChanged | kTilemapGeometryChanged)))
        return;
    m_AreBoundsDirty = true;
    LimitSettings();
    UpdateLocalBounds();
}

void TilemapRenderer::TileChanged(const TileChangeRecord& record)
{
    constexpr uint32_t kSizeChanges = kTileDataChanged | kTileDataChanged << 1;
    if (record.changes & kSizeChanges)
        m_AreBoundsDirty = true;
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
