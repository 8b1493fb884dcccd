#pragma once

#include "Modules/VirtualTexturing/Gpu/GraphineGfxDevice.h"

class RenderTexture;

/// Creates a texture that shaders write for the tile kit: a translation table, or one in which the game draws tiles.
/// Returns null if the device can't make it. The caller has to destroy it. Main thread only.
RenderTexture* CreateTileRenderTexture(const TileKit::TextureDesc& desc, const char* name);

/// Describes the texture for GraphineGfxDevice::AddPreparedTexture.
PreparedTexture DescribePreparedTexture(const RenderTexture& texture);
