#pragma once

#include "Modules/Tilemap/Rendering/TilemapChunkLayout.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Sprites/SpriteRenderData.h"

#include <memory>

class ShaderPropertySheet;

/// The sprites that a map's tiles show, ready to be drawn, and the different textures that they lie in.
///
/// The main thread makes it. Jobs may read it then.
class TileSpriteTable
{
public:
    /// `properties` are the renderer's own. They hold for all tiles, and may be null.
    TileSpriteTable(const TileStorage& tiles, const ShaderPropertySheet* properties);
    ~TileSpriteTable();
    TileSpriteTable(const TileSpriteTable&) = delete;

    struct Entry
    {
        const SpriteRenderData* data = nullptr; ///< null if there is nothing to draw
        const ShaderPropertySheet* texture = nullptr;
        const ShaderPropertySheet* secondaryTextures = nullptr; ///< may be null
        AABB bounds = AABB::kZero;
    };
    const Entry& Find(const Tile& tile) const;

private:
    struct Texture
    {
        int32_t id;
        Entry sheets;
    };

    void Add(dynamic_array<Entry>& entries, PPtr<Sprite> reference, const ShaderPropertySheet* properties);

    dynamic_array<Entry> m_Sprites{kMemTempAlloc};
    dynamic_array<Entry> m_FrameSprites{kMemTempAlloc};
    dynamic_array<Texture> m_Textures{kMemTempAlloc};
};

/// Returns the matrix that leads from the tile to the map's local space.
Matrix4x4f GetTileToMapMatrix(const Tilemap& tilemap, const int3_storage& cell, const Tile& tile);
/// Returns the colour in which a tile is drawn: its own, multiplied by the map's.
ColorRGBAf GetDrawnTileColor(const Tilemap& tilemap, const Tile& tile);

/// Some neighbouring tiles as triangles: a mesh for each texture.
struct TilemapChunk
{
    struct Mesh
    {
        ~Mesh();
        Mesh() = default;
        Mesh(const Mesh&) = delete;

        SpriteRenderData data;
        const ShaderPropertySheet* texture = nullptr; // a reference
        const ShaderPropertySheet* secondaryTextures = nullptr;
    };

    /// Calls `function(cell, tile)` for all tiles in the chunk, in the order in which they are drawn.
    template <class Function>
    static void ForEachTile(const Tilemap& tilemap, const TilemapChunkLayout& layout, const int3_storage& chunk,
                            Function function);

    /// Builds the chunk's meshes. Any thread may call it, while nobody changes the map.
    void Build(const Tilemap& tilemap, const TilemapChunkLayout& layout, const int3_storage& chunk,
               const TileSpriteTable& sprites);
    bool HasDestroyedTextures() const;

    dynamic_array<std::unique_ptr<Mesh>> meshes{kMemTilemap};
    bool isDirty = true; ///< the meshes have to be rebuilt
    int32_t lastSeenFrame = -1;
};

template <class Function>
void TilemapChunk::ForEachTile(const Tilemap& tilemap, const TilemapChunkLayout& layout, const int3_storage& chunk,
                               Function function)
{
    const CellMap<Tile>& tiles = tilemap.GetTiles().tiles;
    dynamic_array<const CellMap<Tile>::Entry*> found(kMemTempAlloc);
    for (int32_t i = 0; i < layout.height; ++i)
    {
        const int32_t row = layout.IsFromTop() ? layout.height - 1 - i : i;
        const int32_t y = chunk.y * layout.height + row, x = chunk.x * layout.width + layout.GetShift(row);
        found.clear();
        for (auto tile = tiles.GetLowerBound({x, y, INT32_MIN});
             tile != tiles.end() && tile->cell.y == y && int64_t(tile->cell.x) - x < layout.width; ++tile)
            found.push_back(&*tile);
        if (layout.IsFromRight() && layout.isStacked)
            std::stable_sort(found.begin(), found.end(),
                             [](const auto* a, const auto* b) { return a->cell.x > b->cell.x; });
        else if (layout.IsFromRight())
            std::reverse(found.begin(), found.end());
        for (const CellMap<Tile>::Entry* tile : found)
            function(tile->cell, tile->value);
    }
}
