#pragma once

#include "Modules/VirtualTexturing/Kit/TileKit.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

// The engine's pixel formats and those of the tile kit.

/// kTileFormatNone for formats that tiles can't have.
uint32_t GetTileFormat(GraphicsFormat format);
/// kDataTypeNone for formats that the game can't make tiles in.
uint32_t GetTileDataType(GraphicsFormat format);
/// kFormatNone when the engine has no such format.
GraphicsFormat GetGraphicsFormat(const TileKit::PixelFormat& format);
