#pragma once

#include "Modules/VirtualTexturing/Gpu/GraphineGfxDevice.h"

class RenderTexture;

/// A texture that shaders write for the tile kit: a translation table, or one in which the game draws tiles. Null when
/// the device can't make it. Whoever asked for it destroys it. Main thread only.
RenderTexture* CreateTileRenderTexture(const TileKit::TextureDesc& desc, const char* name);

/// Describes the texture for GraphineGfxDevice::AddPreparedTexture.
PreparedTexture DescribePreparedTexture(const RenderTexture& texture);
