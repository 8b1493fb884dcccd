#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/int3_storage.h"

class GameObject;
class Sprite;

/// What a tile keeps from being changed. Data and scripts know these by number. Other bits are kept for them.
enum TileFlags : uint32_t
{
    kTileLockColor = 1,     ///< the colour is the tile asset's own
    kTileLockTransform = 2, ///< the matrix is the tile asset's own
    kTileKeepObject = 8,    ///< the game object made for the cell stays when the tile goes
    kAllTileFlags = 0x0FFFFFFF
};

/// The part of a tile that collides. Data and scripts know these by number.
enum TileColliderType : uint32_t
{
    kTileNeverCollides = 0,
    kTileSpriteCollides = 1,
    kTileCellCollides = 2
};

/// The look of one cell: indices of values that the tiles of a map share.
struct Tile
{
    static const char* GetTypeString() { return "Tile"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    // These stand in `flags` besides those of TileFlags, while an animation runs.
    static constexpr uint32_t kFrameCollides = 1u << 28; ///< the sprite it shows is also the one that collides
    static constexpr uint32_t kShowsFrame = 1u << 29;
    static constexpr uint32_t kColliderTypeShift = 30;
    static constexpr uint32_t kColliderTypeMask = ~0u << kColliderTypeShift;

    TileColliderType GetColliderType() const { return TileColliderType(flags >> kColliderTypeShift); }

    static constexpr uint32_t kNone = ~0u;
    static constexpr uint16_t kNone16 = UINT16_MAX;
    uint32_t asset = kNone;
    uint32_t sprite = kNone;
    uint16_t matrix = kNone16;
    uint16_t color = kNone16;
    uint16_t objectToInstantiate = kNone16;
    uint32_t flags = 0;
    uint32_t frameSprite = kNone; ///< the sprite that an animation shows now
};

template <class TransferFunction>
void Tile::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(asset, "m_TileIndex");
    transfer.Transfer(sprite, "m_TileSpriteIndex");
    transfer.Transfer(matrix, "m_TileMatrixIndex");
    transfer.Transfer(color, "m_TileColorIndex");
    transfer.Transfer(objectToInstantiate, "m_TileObjectToInstantiateIndex");
    uint16_t padding = 0;
    transfer.Transfer(padding, "dummyAlignment");
    transfer.Transfer(flags, "m_AllTileFlags");
    if constexpr (TransferFunction::kIsReading)
    {
        if (transfer.IsVersionSmallerOrEqual(1))
        {
            int32_t oldFlags = 0, colliderType = 0;
            transfer.Transfer(oldFlags, "m_TileFlags");
            transfer.Transfer(colliderType, "m_ColliderType");
            flags = (uint32_t(oldFlags) & kAllTileFlags) | uint32_t(colliderType) << kColliderTypeShift;
        }
        flags &= ~(kFrameCollides | kShowsFrame);
    }
}

/// How a tile's animation runs. Data and scripts know these by number.
enum TileAnimationFlags : uint32_t
{
    kTileAnimationOnce = 1, ///< stops at the last sprite
    kTileAnimationPaused = 2,
    kTileAnimationCollides = 4 ///< the collider follows the sprite that is shown
};

/// The sprites that a cell shows one after another.
struct TileAnimationData
{
    using bitwise_movable = TileAnimationData;
    static const char* GetTypeString() { return "TileAnimationData"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(sprites, "m_AnimatedSprites");
        transfer.Transfer(speed, "m_AnimationSpeed");
        transfer.Transfer(timeOffset, "m_AnimationTimeOffset");
        transfer.Transfer(flags, "m_Flags");
        transfer.Align();
    }

    dynamic_array<PPtr<Sprite>> sprites;
    float speed = 0;
    float timeOffset = 0;
    uint32_t flags = 0;

    // These hold while the game runs, and aren't stored.
    double lastUpdateTime = 0;
    double time = 0;
    int32_t frame = -1;
};

/// A tile asset's answer about a cell. Scripts fill it in, byte for byte.
struct TileDataNative
{
    PPtr<Sprite> sprite;
    ColorRGBAf color = ColorRGBAf(1, 1, 1, 1);
    Matrix4x4f transform = Matrix4x4f::identity;
    PPtr<GameObject> gameObject; ///< instantiated in the cell
    uint32_t flags = 0;
    TileColliderType colliderType = kTileNeverCollides;
};
static_assert(sizeof(TileDataNative) == 96);

/// What a cell is to show.
struct TileChangeData
{
    int3_storage position;
    PPtr<Object> tile;
    ColorRGBAf color;
    Matrix4x4f transform;
};
