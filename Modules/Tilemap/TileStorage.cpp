/*
 * Reads and changes the values that tiles hold as indices into shared tables. Readers look up a
 * tile's index and fall back to a neutral value, so callers needn't tell an empty cell from a tile
 * that lacks the value. Setters keep the tables' counts right: a tile's index may change only
 * together with an Add or a Release, or the table would free a value still in use or keep one for
 * ever. Compress moves values, so it has to renumber the tiles in the same go.
 */
#include "Modules/Tilemap/TileStorage.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Sprites/Sprite.h"

// --- Reading ---

template <class Values, class Index, class T>
static const T& GetValue(const Values& values, const Tile* tile, Index Tile::*index, const T& otherwise)
{
    const T* value = tile ? values.Get(tile->*index) : nullptr;
    return value ? *value : otherwise;
}

PPtr<Object> TileStorage::GetAsset(const Tile* tile) const
{
    return GetValue(assets, tile, &Tile::asset, PPtr<Object>());
}

PPtr<Sprite> TileStorage::GetSprite(const Tile* tile) const
{
    // The flag alone isn't enough: if the table has no value for the frame's index, the tile's own
    // sprite is shown.
    if (tile && tile->flags & Tile::kShowsFrame)
        if (const PPtr<Sprite>* frame = frameSprites.Get(tile->frameSprite))
            return *frame;
    return GetValue(sprites, tile, &Tile::sprite, PPtr<Sprite>());
}

PPtr<Sprite> TileStorage::GetCollidingSprite(const Tile* tile) const
{
    // Without kFrameCollides the shape comes from the tile's own sprite, even while an animation
    // shows another.
    return tile && tile->flags & Tile::kFrameCollides ? GetSprite(tile)
                                                      : GetValue(sprites, tile, &Tile::sprite, PPtr<Sprite>());
}

const ColorRGBAf& TileStorage::GetColor(const Tile* tile) const
{
    // Static, because the caller gets a reference, which must outlive this call.
    static constexpr ColorRGBAf kWhite(1, 1, 1, 1);
    return GetValue(colors, tile, &Tile::color, kWhite);
}

const Matrix4x4f& TileStorage::GetMatrix(const Tile* tile) const
{
    return GetValue(matrices, tile, &Tile::matrix, Matrix4x4f::identity);
}

PPtr<GameObject> TileStorage::GetObjectToInstantiate(const Tile* tile) const
{
    return GetValue(objectsToInstantiate, tile, &Tile::objectToInstantiate, PPtr<GameObject>());
}

// --- Changing ---

template <class T, class Index>
static void Set(SharedTileValues<T, Index>& values, Index& index, const T& value)
{
    // Adds before it releases. If there is no room, the tile still has its old value, and if the
    // new value equals the old one, its count never drops to zero in between.
    const Index newIndex = values.Add(value);
    if (newIndex == values.kNone)
        return LogError("A Tilemap cannot hold more than %u different values of a kind.", uint32_t(values.kNone));
    values.Release(index);
    index = newIndex;
}

template <class T, class Index>
static void SetReference(SharedTileValues<PPtr<T>, Index>& values, Index& index, PPtr<T> reference)
{
    // The cast looks up the object, so a reference whose object can't be found counts as null and
    // takes the value away.
    if (static_cast<T*>(reference))
        Set(values, index, reference);
    else
        values.Release(index);
}

void TileStorage::SetAsset(Tile& tile, PPtr<Object> asset)
{
    SetReference(assets, tile.asset, asset);
}
void TileStorage::SetSprite(Tile& tile, PPtr<Sprite> sprite)
{
    SetReference(sprites, tile.sprite, sprite);
}
void TileStorage::SetFrameSprite(Tile& tile, PPtr<Sprite> sprite)
{
    SetReference(frameSprites, tile.frameSprite, sprite);
}
void TileStorage::SetColor(Tile& tile, const ColorRGBAf& color)
{
    Set(colors, tile.color, color);
}
void TileStorage::SetMatrix(Tile& tile, const Matrix4x4f& matrix)
{
    Set(matrices, tile.matrix, matrix);
}
void TileStorage::SetObjectToInstantiate(Tile& tile, PPtr<GameObject> object)
{
    SetReference(objectsToInstantiate, tile.objectToInstantiate, object);
}

void TileStorage::ReleaseData(Tile& tile)
{
    sprites.Release(tile.sprite);
    matrices.Release(tile.matrix);
    colors.Release(tile.color);
    objectsToInstantiate.Release(tile.objectToInstantiate);
    frameSprites.Release(tile.frameSprite);
    // Clears the collider type and the animation's bits, too, as they share this field.
    tile.flags = 0;
}

void TileStorage::Erase(const int3_storage& cell)
{
    Tile* tile = tiles.Find(cell);
    if (!tile)
        return;
    // Both releases need the tile, so they come before the cell goes. The asset is released apart,
    // as ReleaseData leaves it.
    ReleaseData(*tile);
    assets.Release(tile->asset);
    tiles.Erase(cell);
}

void TileStorage::Clear()
{
    *this = {};
}

template <class Index>
static void Renumber(const dynamic_array<Index>& newIndices, Index& index)
{
    // An index past the table becomes none. With three entries, 2 turns into newIndices[2], while
    // 65535, which is none for 16 bits, stays none.
    index = index < newIndices.size() ? newIndices[index] : Index(-1);
}

// The frame sprites aren't compressed, so the tiles' indices of them stay as they are.
void TileStorage::Compress()
{
    const auto newAssets = assets.Compress(), newSprites = sprites.Compress();
    const auto newMatrices = matrices.Compress(), newColors = colors.Compress();
    const auto newObjects = objectsToInstantiate.Compress();
    for (auto& [cell, tile] : tiles)
    {
        Renumber(newAssets, tile.asset);
        Renumber(newSprites, tile.sprite);
        Renumber(newMatrices, tile.matrix);
        Renumber(newColors, tile.color);
        Renumber(newObjects, tile.objectToInstantiate);
    }
}
