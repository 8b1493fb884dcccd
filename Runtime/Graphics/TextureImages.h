#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/ConvertTextureData.h"

#include <algorithm>

/// All images of a texture, as they lie in memory: the layers or faces one after the other, each with its levels.
struct TextureImages
{
    GraphicsFormat format;
    int width;
    int height;
    int depth;
    int layerCount;
    int mipCount;
    const void* data; ///< null: the texture's contents stay open
    size_t layerSize;

    size_t GetNeededLayerSize() const
    {
        size_t size = 0;
        for (int mip = 0; mip < mipCount; ++mip)
            size += GetLevelDataSize(mip, format);
        return size;
    }

    /// Calls `function(layer, mip, width, height, depth, size, pixels)` for the first levels, each with its pixels in
    /// the wanted format.
    template <class Function>
    void ForEach(GraphicsFormat wanted, int levelCount, Function function) const
    {
        dynamic_array<uint8_t> converted(kMemTempAlloc);
        for (int layer = 0; layer < layerCount; ++layer)
        {
            const uint8_t* pixels = static_cast<const uint8_t*>(data) + layer * layerSize;
            for (int mip = 0; mip < std::min(mipCount, levelCount); ++mip)
            {
                const int levelWidth = std::max(width >> mip, 1);
                const int levelHeight = std::max(height >> mip, 1);
                const int levelDepth = std::max(depth >> mip, 1);
                const size_t size = GetLevelDataSize(mip, wanted);
                if (wanted != format)
                {
                    converted.resize(size);
                    ConvertTextureDataTightlyPacked(format, pixels, wanted, converted.data(), levelWidth, levelHeight,
                                                    levelDepth);
                }
                function(layer, mip, levelWidth, levelHeight, levelDepth, size,
                         wanted == format ? pixels : converted.data());
                pixels += GetLevelDataSize(mip, format);
            }
        }
    }

private:
    size_t GetLevelDataSize(int mip, GraphicsFormat pixelFormat) const
    {
        return ComputeTextureSize3D(std::max(width >> mip, 1), std::max(height >> mip, 1), std::max(depth >> mip, 1),
                                    pixelFormat);
    }
};
