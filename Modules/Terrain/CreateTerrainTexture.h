/*
 * Sets up and allocates a square colour target from a size, a format and flags, and hands it to
 * the caller.
 */
#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Graphics/RenderTexture.h"

/// Makes a square render texture without depth, hidden from games.
inline RenderTexture* CreateTerrainTexture(const char* name, int32_t size, GraphicsFormat format,
                                           uint32_t flags = kRTFlagsDefault)
{
    auto* texture = CreateEngineObject<RenderTexture>(kHiddenAndLasting);
    RenderTextureDesc desc;
    desc.width = desc.height = size;
    desc.colorFormat = format;
    desc.depthStencilFormat = kFormatNone;
    desc.flags = flags;
    // The descriptor has to be in place before Create, which allocates by it.
    texture->SetRenderTextureDesc(desc);
    texture->SetName(name);
    texture->Create();
    return texture;
}
