#pragma once

#include "Host/Gpu/Memory/PixelCodec.h"
#include "Host/Gpu/Memory/SoftwareBuffer.h"

#include <memory>
#include <set>
#include <tuple>
#include <vector>

namespace Host::Gpu
{
/// One level of one slice, in memory. Its rows hold blocks, each as many bytes as the codec says, once for each sample.
struct Image
{
    char* data;
    uint64_t bytesPerRow;
    uint64_t bytesPerImage; ///< bytes in each plane of a volume

    char* At(uint64_t bytesPerBlock, uint32_t x, uint32_t y, uint32_t z) const
    {
        return data + z * bytesPerImage + y * bytesPerRow + x * bytesPerBlock;
    }
};
/// Copies blocks, in which the size counts.
void CopyBlocks(const Image& from, const Image& to, const Extent& size, uint64_t bytesPerBlock);

/// Knows which tiles of a sparse texture have memory. What is written to others is lost.
struct SparseTiles
{
    Extent tileSize;
    uint32_t firstMipmapInTail;
    std::set<std::tuple<uint32_t, uint32_t, uint32_t, uint32_t>> mapped; ///< x, y, level, slice
};

/// The memory that a texture shares with its views.
struct TextureMemory : Object
{
    struct Level
    {
        uint64_t offset;
        uint64_t bytesPerRow;
        uint64_t bytesPerImage;
    };

    Memory memory;
    Memory cpuCopy;
    Ref<SoftwareBuffer> buffer; ///< whose memory it really is, for linear ones
    char* data = nullptr;       ///< the GPU's
    char* cpuData = nullptr;    ///< null: the CPU sees nothing of it
    std::vector<Level> levels;  ///< of each slice
    uint64_t sliceSize = 0;
    std::unique_ptr<SparseTiles> tiles;
};

/// A texture in the memory of the software GPU, or a view of one: both share a TextureMemory.
class SoftwareTexture final : public Texture
{
public:
    SoftwareTexture(const SoftwareDevice& device, const TextureDescriptor& descriptor, Memory memory, Heap* heap);
    static Ref<Texture> NewLinear(SoftwareBuffer& buffer, const TextureDescriptor& descriptor, uint64_t offset,
                                  uint64_t bytesPerRow);

    /// Whether the card can have such a texture. If not, a fault says why.
    static bool Check(const SoftwareDevice& device, const TextureDescriptor& descriptor);
    static uint64_t ComputeSize(const TextureDescriptor& descriptor);

    void MakeAliasable() override { m_Memory->memory.GiveBackToHeap(); }
    void SetPurgeableState(PurgeableState state) override {}
    uint32_t GetFirstMipmapInTail() const override;
    void ReplaceRegion(const Region& region, uint32_t level, uint32_t slice, const void* bytes, uint64_t bytesPerRow,
                       uint64_t bytesPerImage) override;
    void GetBytes(void* bytes, uint64_t bytesPerRow, const Region& region, uint32_t level) override;
    Ref<Texture> NewTextureView(PixelFormat format) override;
    Ref<Texture> NewTextureView(PixelFormat format, TextureType type, Range levels, Range slices) override;

    void SetFramebufferOnly(bool isFramebufferOnly) { m_IsFramebufferOnly = isFramebufferOnly; }

    const PixelCodec& GetCodec() const { return m_Codec; }
    uint32_t GetSliceCount() const;
    Extent GetLevelSize(uint32_t level) const;
    uint32_t GetBytesPerBlock() const { return m_Codec.bytes * GetSampleCount(); }
    /// How many blocks hold so many pixels.
    Extent GetBlocks(const Extent& size) const;
    bool Contains(const Region& region, uint32_t level, uint32_t slice) const;

    /// The image that the GPU works with. Level and slice must exist.
    Image GetImage(uint32_t level, uint32_t slice) const { return GetImage(m_Memory->data, level, slice); }
    /// The pixels from this place on, which is the first of a block.
    Image GetImage(uint32_t level, uint32_t slice, const Origin& origin) const;
    void ShowToCpu();

    /// Whether a sparse texture has those tiles, with memory or without.
    bool HasTileRegion(const Region& region, uint32_t level, uint32_t slice) const;
    /// Gives memory to tiles, or takes it away. Returns false when the heap has no more of them.
    bool MapTiles(bool isMapped, const Region& region, uint32_t level, uint32_t slice);
    /// Whether all that a copy would write has memory.
    bool HasTiles(const Region& region, uint32_t level, uint32_t slice) const;

private:
    SoftwareTexture(const SoftwareTexture& source, const TextureDescriptor& descriptor, Range levels, Range slices);
    SoftwareTexture(const TextureDescriptor& descriptor, Ref<TextureMemory> memory);
    Image GetImage(char* data, uint32_t level, uint32_t slice) const;
    Image GetCpuImage(const Region& region, uint32_t level, uint32_t slice) const;
    bool CheckAccess(const char* call, const Region& region, uint32_t level, uint32_t slice) const;

    const PixelCodec& m_Codec;
    const Ref<TextureMemory> m_Memory;
    uint32_t m_FirstLevel = 0; // the level of the memory with which a view begins
    uint32_t m_FirstSlice = 0;
};
} // namespace Host::Gpu
