#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/Graphics/SharedTextureData.h"

#include <memory>

/// A request to the device to create a texture, from a texture class or a load.
struct TextureCreateRequest
{
    TextureID textureID;
    const char* name;
    const void* data; ///< may be null with kUploadWithoutData
    uint64_t dataSize;
    TextureDimension dimension;
    int width;
    int height;
    int mipCount;
    int mipOffset; ///< levels that are left out already
    GraphicsFormat format;
    TextureCrunchKind crunchKind;
    uint32_t flags; ///< TextureUploadFlags
    int mipmapLimit;
};

/// The same texture, with the levels that the device can take.
struct TextureUploadDesc
{
    const void* data;
    uint64_t dataSize;
    TextureDimension dimension;
    int width;
    int height;
    int mipCount;
    GraphicsFormat format;
    uint32_t flags;

    struct FreeUnpacked
    {
        void operator()(void* block) const { FreeWithLabel(block, kMemTexture); }
    };
    std::unique_ptr<void, FreeUnpacked> unpacked; ///< the unpacked data of a crunched texture, else null
};
