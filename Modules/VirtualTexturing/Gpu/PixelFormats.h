#pragma once

#include "Modules/VirtualTexturing/Kit/TileKit.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

// These convert between the engine's pixel formats and those of the tile kit.

/// Returns kTileFormatNone for formats that tiles can't have.
uint32_t GetTileFormat(GraphicsFormat format);
/// Returns kDataTypeNone for formats in which the game can't make tiles.
uint32_t GetTileDataType(GraphicsFormat format);
/// Returns kFormatNone if the engine has no such format.
GraphicsFormat GetGraphicsFormat(const TileKit::PixelFormat& format);
