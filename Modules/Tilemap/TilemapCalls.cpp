#include "Modules/Tilemap/TilemapCalls.h"

#include "Modules/Physics2D/SettingCalls2D.h"
#include "Modules/Tilemap/Collider/TilemapCollider2D.h"
#include "Modules/Tilemap/Rendering/TilemapRenderer.h"
#include "Modules/Tilemap/Tilemap.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteAtlas.h"

#define TILEMAP "QuarnEngine.Tilemaps.Tilemap"

namespace
{
using T = Tilemap;
using Cell = int3_storage;
using Assets = dynamic_array<PPtr<Object>>;

/// The layout in which scripts get a change.
struct ManagedTileChange
{
    int3_storage position;
    alignas(8) ScriptingObjectPtr tile;
    ColorRGBAf color;
    Matrix4x4f transform;
};
static_assert(sizeof(ManagedTileChange) == 104);

TileChangeData ToNative(const ManagedTileChange& change)
{
    return {change.position, PPtr<Object>(GetInstanceIDFromScriptingWrapper(change.tile)), change.color,
            change.transform};
}

Assets ToNative(std::span<const ScriptingObjectPtr> wrappers)
{
    Assets assets(kMemTempAlloc);
    for (const ScriptingObjectPtr wrapper : wrappers)
        assets.emplace_back(GetInstanceIDFromScriptingWrapper(wrapper));
    return assets;
}

/// The tiles from one cell to another, both included, in the order of the cells: backwards if the first doesn't come
/// before the second.
struct TileRange
{
    TileRange(const Tilemap& tilemap, const Cell& start, const Cell& end)
    {
        const bool isForward = IsCellBefore(start, end);
        const Cell& first = isForward ? start : end;
        const Cell& last = isForward ? end : start;
        const TileStorage& storage = tilemap.GetTiles();
        for (auto tile = storage.tiles.GetLowerBound(first);
             tile != storage.tiles.end() && !IsCellBefore(last, tile->cell); ++tile)
        {
            cells.push_back(tile->cell);
            tiles.push_back(storage.GetAsset(&tile->value));
        }
        if (!isForward)
        {
            std::reverse(cells.begin(), cells.end());
            std::reverse(tiles.begin(), tiles.end());
        }
    }

    dynamic_array<Cell> cells{kMemTempAlloc};
    Assets tiles{kMemTempAlloc};
};

/// Finds the assets that tiles have, and that are still there.
template <class Asset>
dynamic_array<PPtr<Asset>> GetUsed(const dynamic_array<TilemapRefCountedData<PPtr<Asset>>>& entries)
{
    dynamic_array<PPtr<Asset>> used(kMemTempAlloc);
    for (const auto& entry : entries)
        if (entry.m_RefCount > 0 && static_cast<Asset*>(entry.m_Data))
            used.push_back(entry.m_Data);
    return used;
}

void BindSettings()
{
    BindProperty<&T::GetGrid>(TILEMAP, "layoutGrid");
    BindProperty<&T::GetLocalBounds>(TILEMAP, "localBounds");
    BindProperty<&T::GetLocalBounds>(TILEMAP, "localFrameBounds");
    BindProperty<[](T& self) { return self.GetSettings().animationFrameRate; }, &T::SetAnimationFrameRate>(
        TILEMAP, "animationFrameRate");
    BindProperty<[](T& self) { return self.GetSettings().color; }, &T::SetColor>(TILEMAP, "color");
    BindProperty<&T::GetOrigin, &T::SetOrigin>(TILEMAP, "origin");
    BindProperty<&T::GetSize, &T::SetSize>(TILEMAP, "size");
    BindProperty<[](T& self) { return self.GetSettings().tileAnchor; }, &T::SetTileAnchor>(TILEMAP, "tileAnchor");
    BindProperty<[](T& self) { return self.GetSettings().orientation; }, &T::SetOrientation>(TILEMAP, "orientation");
    BindProperty<&T::GetOrientationMatrix, &T::SetCustomOrientation>(TILEMAP, "orientationMatrix");
}

int32_t GetTileAssetsRangeNonAlloc(T& self, const Cell& start, const Cell& end, std::span<Cell> positions,
                                   Results<Object, "tiles"> tiles)
{
    TileRange range(self, start, end);
    range.tiles.resize(std::min(range.tiles.size(), positions.size()));
    const int32_t count = tiles.Fill(range.tiles);
    std::copy_n(range.cells.begin(), count, positions.begin());
    return count;
}

void BindReading()
{
    BindInternalCall(TILEMAP "::GetTileAsset_Injected",
                     [](T& self, const Cell& cell) { return self.GetTiles().GetAsset(self.GetTiles().Find(cell)); });
    BindInternalCall<&T::GetTileAssetsBlock>(TILEMAP "::GetTileAssetsBlock_Injected");
    BindInternalCall(TILEMAP "::GetTileAssetsBlockNonAlloc_Injected",
                     [](T& self, const Cell& position, const Cell& size, Results<Object, "tiles"> tiles)
                     { return tiles.Fill(self.GetTileAssetsBlock(position, size)); });
    BindInternalCall(TILEMAP "::GetTilesRangeCount_Injected", [](T& self, const Cell& start, const Cell& end)
                     { return int32_t(TileRange(self, start, end).cells.size()); });
    BindInternalCall<&GetTileAssetsRangeNonAlloc>(TILEMAP "::GetTileAssetsRangeNonAlloc_Injected");
    BindInternalCall(TILEMAP "::ContainsTileAsset",
                     [](T& self, Object* asset) { return asset && self.GetTiles().assets.Find(asset) != Tile::kNone; });
    BindInternalCall(TILEMAP "::GetUsedTilesCount",
                     [](T& self) { return int32_t(GetUsed(self.GetTiles().assets.entries).size()); });
    BindInternalCall(TILEMAP "::GetUsedSpritesCount",
                     [](T& self) { return int32_t(GetUsed(self.GetTiles().sprites.entries).size()); });
    BindInternalCall(TILEMAP "::Internal_GetUsedTilesNonAlloc", [](T& self, Results<Object, "usedTiles"> tiles)
                     { return tiles.Fill(GetUsed(self.GetTiles().assets.entries)); });
    BindInternalCall(TILEMAP "::Internal_GetUsedSpritesNonAlloc", [](T& self, Results<Sprite, "usedSprites"> sprites)
                     { return sprites.Fill(GetUsed(self.GetTiles().sprites.entries)); });
    BindInternalCall(TILEMAP "::GetSprite_Injected",
                     [](T& self, const Cell& cell) { return self.GetTileData(cell).sprite; });
    BindInternalCall(TILEMAP "::GetTransformMatrix_Injected",
                     [](T& self, const Cell& cell) { return self.GetTileData(cell).transform; });
    BindInternalCall(TILEMAP "::GetColor_Injected",
                     [](T& self, const Cell& cell) { return self.GetTileData(cell).color; });
    BindInternalCall(TILEMAP "::GetTileFlags_Injected",
                     [](T& self, const Cell& cell) { return int32_t(self.GetTileData(cell).flags); });
    BindInternalCall(TILEMAP "::GetColliderType_Injected",
                     [](T& self, const Cell& cell) { return int32_t(self.GetTileData(cell).colliderType); });
    BindInternalCall(TILEMAP "::GetObjectToInstantiate_Injected",
                     [](T& self, const Cell& cell) { return self.GetTileData(cell).gameObject; });
    BindInternalCall<&T::GetInstantiatedObject>(TILEMAP "::GetInstantiatedObject_Injected");
}

void SetTile(T& self, const ManagedTileChange& change, bool ignoresLocks)
{
    const TileChangeData native = ToNative(change);
    self.SetTiles({&native, 1}, ignoresLocks);
}

void SetTiles(T& self, std::span<const ManagedTileChange> changes, bool ignoresLocks)
{
    dynamic_array<TileChangeData> native(kMemTempAlloc);
    for (const ManagedTileChange& change : changes)
        native.push_back(ToNative(change));
    self.SetTiles(native, ignoresLocks);
}

void InsertCells(T& self, const Cell& cell, int32_t columns, int32_t rows, int32_t layers)
{
    self.InsertCells(cell, {columns, rows, layers});
}

void DeleteCells(T& self, const Cell& cell, int32_t columns, int32_t rows, int32_t layers)
{
    self.DeleteCells(cell, {columns, rows, layers});
}

void RefreshTilesNative(T& self, const Cell* cells, int32_t count)
{
    if (cells && count > 0)
        self.RefreshTiles({cells, size_t(count)});
}

void BindChanging()
{
    BindInternalCall<&T::SetTileAsset>(TILEMAP "::SetTileAsset_Injected");
    BindInternalCall(TILEMAP "::SetTileAssets",
                     [](T& self, std::span<const Cell> positions, std::span<const ScriptingObjectPtr> tiles)
                     { self.SetTileAssets(positions, ToNative(tiles)); });
    BindInternalCall(TILEMAP "::INTERNAL_CALL_SetTileAssetsBlock_Injected",
                     [](T& self, const Cell& position, const Cell& size, std::span<const ScriptingObjectPtr> tiles)
                     { self.SetTileAssetsBlock(position, size, ToNative(tiles)); });
    BindInternalCall<&SetTile>(TILEMAP "::SetTile_Injected");
    BindInternalCall<&SetTiles>(TILEMAP "::SetTiles");
    BindInternalCall<&T::SetTileColor>(TILEMAP "::SetColor_Injected");
    BindInternalCall<&T::SetTileMatrix>(TILEMAP "::SetTransformMatrix_Injected");
    BindInternalCall<&T::SetTileFlags>(TILEMAP "::SetTileFlags_Injected");
    BindInternalCall<&T::AddTileFlags>(TILEMAP "::AddTileFlags_Injected");
    BindInternalCall<&T::RemoveTileFlags>(TILEMAP "::RemoveTileFlags_Injected");
    BindInternalCall<&T::SetTileColliderType>(TILEMAP "::SetColliderType_Injected");

    BindInternalCall<&T::SwapTileAsset>(TILEMAP "::SwapTileAsset");
    BindInternalCall<&T::FloodFill>(TILEMAP "::FloodFillTileAsset_Injected");
    BindInternalCall<&T::BoxFill>(TILEMAP "::BoxFillTileAsset_Injected");
    BindInternalCall<&InsertCells>(TILEMAP "::InsertCells_Injected");
    BindInternalCall<&DeleteCells>(TILEMAP "::DeleteCells_Injected");
    BindInternalCall<&T::ClearAllTiles>(TILEMAP "::ClearAllTiles");
    BindInternalCall<&T::ResizeBounds>(TILEMAP "::ResizeBounds");
    BindInternalCall<&T::CompressBounds>(TILEMAP "::CompressBounds");

    BindInternalCall<&T::RefreshTile>(TILEMAP "::RefreshTile_Injected");
    BindInternalCall<&RefreshTilesNative>(TILEMAP "::RefreshTilesNative");
    BindInternalCall<&T::RefreshAllTiles>(TILEMAP "::RefreshAllTiles");
    BindInternalCall<&T::SendAndClearSyncTileBuffer>(TILEMAP "::SendAndClearSyncTileBuffer");
}

uint32_t GetAnimationFlags(const Tilemap& self, const Cell& cell)
{
    const TileAnimationData* animation = self.FindAnimation(cell);
    return animation ? animation->flags : 0;
}

int32_t GetAnimationFrameCount(T& self, const Cell& cell)
{
    const TileAnimationData* animation = self.FindAnimation(cell);
    return animation ? int32_t(animation->sprites.size()) : 0;
}

int32_t GetAnimationFrame(T& self, const Cell& cell)
{
    const TileAnimationData* animation = self.FindAnimation(cell);
    return animation ? animation->frame : -1;
}

void BindAnimations()
{
    BindInternalCall<&GetAnimationFrameCount>(TILEMAP "::GetAnimationFrameCount_Injected");
    BindInternalCall<&GetAnimationFrame>(TILEMAP "::GetAnimationFrame_Injected");
    BindInternalCall<&T::SetAnimationFrame>(TILEMAP "::SetAnimationFrame_Injected");
    BindInternalCall<&T::GetAnimationTime>(TILEMAP "::GetAnimationTime_Injected");
    BindInternalCall<&T::SetAnimationTime>(TILEMAP "::SetAnimationTime_Injected");
    BindInternalCall<&GetAnimationFlags>(TILEMAP "::GetTileAnimationFlags_Injected");
    BindInternalCall<&T::SetAnimationFlags>(TILEMAP "::SetTileAnimationFlags_Injected");
    BindInternalCall(TILEMAP "::AddTileAnimationFlags_Injected", [](T& self, const Cell& cell, uint32_t flags)
                     { self.SetAnimationFlags(cell, GetAnimationFlags(self, cell) | flags); });
    BindInternalCall(TILEMAP "::RemoveTileAnimationFlags_Injected", [](T& self, const Cell& cell, uint32_t flags)
                     { self.SetAnimationFlags(cell, GetAnimationFlags(self, cell) & ~flags); });
}

void BindCollider()
{
    constexpr const char* kClass = "QuarnEngine.Tilemaps.TilemapCollider2D";
    using C = TilemapCollider2D;
    BindProperty<&C::GetUseDelaunayMesh, &C::SetUseDelaunayMesh>(kClass, "useDelaunayMesh");
    BindProperty<&C::GetMaximumTileChangeCount, &C::SetMaximumTileChangeCount>(kClass, "maximumTileChangeCount");
    BindProperty<&C::GetExtrusionFactor, &C::SetExtrusionFactor>(kClass, "extrusionFactor");
    BindProperty<&C::HasTilemapChanges>(kClass, "hasTilemapChanges");
    BindInternalCall<&C::ProcessTilemapChanges>("QuarnEngine.Tilemaps.TilemapCollider2D::ProcessTilemapChanges");
}

template <auto kField>
void BindRendererSetting(const char* name)
{
    BindSetting2D<TilemapRenderer, kField>("QuarnEngine.Tilemaps.TilemapRenderer", name);
}

void BindRenderer()
{
    using S = TilemapRendererSettings;
    BindRendererSetting<&S::chunkSize>("chunkSize");
    BindRendererSetting<&S::chunkCullingBounds>("chunkCullingBounds");
    BindRendererSetting<&S::maxChunkCount>("maxChunkCount");
    BindRendererSetting<&S::maxFrameAge>("maxFrameAge");
    BindRendererSetting<&S::sortOrder>("sortOrder");
    BindRendererSetting<&S::mode>("mode");
    BindRendererSetting<&S::detectChunkCullingBounds>("detectChunkCullingBounds");
    BindRendererSetting<&S::maskInteraction>("maskInteraction");
    BindInternalCall<&TilemapRenderer::OnSpriteAtlasRegistered>(
        "QuarnEngine.Tilemaps.TilemapRenderer::OnSpriteAtlasRegistered");
}
} // namespace

void BindTilemapCalls()
{
    BindSettings();
    BindReading();
    BindChanging();
    BindAnimations();
    BindCollider();
    BindRenderer();
}
