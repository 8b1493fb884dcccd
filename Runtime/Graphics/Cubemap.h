#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"

// Provisional: there are no cube textures yet.
class Cubemap
{
public:
    /// For data that comes from a file by itself. Plain data only.
    static bool UploadCubeData(TextureID texture, const void* data, uint64_t size, uint64_t faceSize, int width,
                               int mipCount, GraphicsFormat format, uint32_t flags, GfxDevice& device)
    {
        device.UploadTextureCube(texture, data, size, faceSize, width, format, mipCount, flags);
        return true;
    }
};
