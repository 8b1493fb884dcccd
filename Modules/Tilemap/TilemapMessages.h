#pragma once

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Math/int3_storage.h"

// These are the messages that a tilemap sends to the components beside it.

enum TilemapChange : uint32_t
{
    kTilemapBoundsChanged = 1,
    kTilemapLooksChanged = 2,
    kTilemapGeometryChanged = 4
};

/// Sent with a mask of TilemapChange.
inline MessageIdentifier kOnTilemapChanged("OnTilemapChanged", 0, "int");

enum TileChange : uint32_t
{
    kTileDataChanged = 0x10000, ///< the cell has another asset, or none any more
    kTileFrameChanged = 0x40000,
    kTileMatrixChanged = 0x80000,
    kTileColorChanged = 0x100000,
    kTileFlagsChanged = 0x200000,
    kTileColliderTypeChanged = 0x800000,
    kTileCollidingFrameChanged = 0x8F0004,
    kTileShapeChanges = 0x8B0004 ///< any of these may concern what collides
};

struct TileChangeRecord
{
    int3_storage cell;
    uint32_t changes; ///< a mask of TileChange
};

// With a TileChangeRecord: just before a cell changes, and just after.
inline MessageIdentifier kOnTilemapTilePreChange("kOnTilemapTilePreChange");
inline MessageIdentifier kOnTilemapTileChanged("kOnTilemapTileChanged");

/// Registers a method that takes a `const TileChangeRecord&`.
template <class T, auto kMethod>
void RegisterTileMessage(const MessageIdentifier& message)
{
    GetMessageHandler().RegisterMessageCallback(
        T::GetClassType(), message,
        [](Object* receiver, int32_t, MessageArgument& argument)
        { (static_cast<T*>(receiver)->*kMethod)(*argument.Get<const TileChangeRecord*>()); });
}
