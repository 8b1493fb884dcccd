#pragma once

#include "Host/Gpu/PixelFormat.h"
#include "Host/Gpu/Resource.h"

namespace Host::Gpu
{
enum class TextureType : uint8_t
{
    Type1D,
    Type1DArray,
    Type2D,
    Type2DArray,
    Type2DMultisample,
    Type2DMultisampleArray,
    Type3D,
    Cube,
    CubeArray
};

enum TextureUsage : uint32_t
{
    kTextureUsageShaderRead = 1,
    kTextureUsageShaderWrite = 2,
    kTextureUsageRenderTarget = 4,
    kTextureUsagePixelFormatView = 16 ///< may have views of other formats
};

struct TextureDescriptor
{
    TextureType type = TextureType::Type2D;
    PixelFormat pixelFormat = PixelFormat::RGBA8Unorm;
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t depth = 1;
    uint32_t mipmapLevelCount = 1;
    uint32_t sampleCount = 1;
    uint32_t arrayLength = 1; ///< of cubes, for arrays of cubes
    uint32_t usage = kTextureUsageShaderRead;
    ResourceOptions resourceOptions = kStorageModeManaged;
};

/// Some of a texture's mip levels or slices.
struct Range
{
    uint32_t first = 0;
    uint32_t count = 1;
};

/// A picture, or many: mip levels, and slices for the elements of arrays and the faces of cubes.
///
/// Rows go from the top down. The CPU reads and writes all but private and memoryless ones; of a managed one it sees
/// what a BlitCommandEncoder has synchronized.
class Texture : public Resource
{
public:
    const TextureDescriptor& GetDescriptor() const { return m_Descriptor; }
    TextureType GetType() const { return m_Descriptor.type; }
    PixelFormat GetPixelFormat() const { return m_Descriptor.pixelFormat; }
    uint32_t GetWidth() const { return m_Descriptor.width; }
    uint32_t GetHeight() const { return m_Descriptor.height; }
    uint32_t GetDepth() const { return m_Descriptor.depth; }
    uint32_t GetMipmapLevelCount() const { return m_Descriptor.mipmapLevelCount; }
    uint32_t GetSampleCount() const { return m_Descriptor.sampleCount; }
    uint32_t GetArrayLength() const { return m_Descriptor.arrayLength; }
    uint32_t GetUsage() const { return m_Descriptor.usage; }
    /// Whether nothing but a render pass may use the texture, to write it. A Layer's textures are like that, unless it
    /// is asked for others.
    bool IsFramebufferOnly() const { return m_IsFramebufferOnly; }

    /// The first of the levels that share one piece of a sparse heap. Other textures give their number of levels, as
    /// they have no such tail.
    virtual uint32_t GetFirstMipmapInTail() const = 0;

    /// Writes pixels. Rows and images of compressed formats count in blocks. `bytesPerImage` matters only to volumes.
    virtual void ReplaceRegion(const Region& region, uint32_t level, uint32_t slice, const void* bytes,
                               uint64_t bytesPerRow, uint64_t bytesPerImage) = 0;
    /// Reads pixels of the first slice.
    virtual void GetBytes(void* bytes, uint64_t bytesPerRow, const Region& region, uint32_t level) = 0;

    /// Makes a texture that shares this one's memory, with another format. Returns null when the format does not fit.
    virtual Ref<Texture> NewTextureView(PixelFormat format) = 0;
    virtual Ref<Texture> NewTextureView(PixelFormat format, TextureType type, Range levels, Range slices) = 0;

protected:
    Texture(const TextureDescriptor& descriptor, Heap* heap)
        : Resource(descriptor.resourceOptions, heap), m_Descriptor(descriptor)
    {
    }

    TextureDescriptor m_Descriptor;
    bool m_IsFramebufferOnly = false;
};
} // namespace Host::Gpu
