/*
 * Turns copies, mipmap generation and tile mapping into commands that the GPU's thread runs later.
 * Each operation first notes itself and checks its arguments on the calling thread, then holds the
 * resources and records a lambda with copies of the arguments. What can still change before the
 * GPU's turn, such as which tiles of a sparse texture are mapped, is checked inside the lambda. A
 * failed check reports a fault and drops that one operation, while the encoder stays usable.
 */
#include "Host/Gpu/Commands/Encoders.h"
#include "Host/Gpu/Memory/ImageOperations.h"

#include <cstring>

namespace Host::Gpu
{
namespace
{
// The cast is unchecked: the texture must not be null and must have been made by this layer.
// Callers test for null first.
SoftwareTexture& Get(Texture* texture)
{
    return static_cast<SoftwareTexture&>(*texture);
}

/// A place in a texture, and the pixels there.
struct TexturePlace
{
    // A plain pointer, since places are copied into recorded commands. The encoder's Hold on the
    // texture is what keeps it valid until they run.
    SoftwareTexture* texture;
    uint32_t slice;
    uint32_t level;
    Region region;

    // Looks the memory up at the time of the call, so recorded commands call it when they run and
    // not while they are being encoded.
    Image GetImage() const { return texture->GetImage(level, slice, region.origin); }
    bool HasTiles() const { return texture->HasTiles(region, level, slice); }
};

class SoftwareBlitEncoder final : public SoftwareEncoder<BlitCommandEncoder>
{
public:
    using SoftwareEncoder::SoftwareEncoder;

    void Copy(Buffer* source, uint64_t sourceOffset, Buffer* destination, uint64_t destinationOffset,
              uint64_t size) override
    {
        // The checks run from left to right and stop at the first failure, so a bad call reports
        // one fault. Note comes first because an ended encoder must not record anything more.
        if (!Note("Copy", source, sourceOffset, destination, destinationOffset, size) ||
            !CheckRange("Copy", source, sourceOffset, size) ||
            !CheckRange("Copy", destination, destinationOffset, size))
            return;
        // The command below has only raw addresses, so the work must keep both buffers alive until
        // it has run.
        Hold(source);
        Hold(destination);
        const char* from = static_cast<SoftwareBuffer*>(source)->GetGpuData() + sourceOffset;
        char* to = static_cast<SoftwareBuffer*>(destination)->GetGpuData() + destinationOffset;
        // The source and destination may be overlapping ranges of one buffer, which memcpy would
        // not allow.
        Record([=](GpuState&) { memmove(to, from, size); });
    }

    void Copy(Buffer* source, uint64_t sourceOffset, uint64_t bytesPerRow, uint64_t bytesPerImage, const Extent& size,
              Texture* destination, uint32_t slice, uint32_t level, const Origin& origin, uint32_t options) override
    {
        const TexturePlace to = {static_cast<SoftwareTexture*>(destination), slice, level, {origin, size}};
        // CheckPlace must come before CheckRows, which uses the texture without testing it for
        // null.
        if (!Note("Copy", source, sourceOffset, bytesPerRow, bytesPerImage, size, destination, slice, level, origin) ||
            !CheckPlace(to) || !CheckRows(source, sourceOffset, bytesPerRow, bytesPerImage, to))
            return;
        Hold(source);
        Hold(destination);
        // Describes the buffer's bytes as if they were a picture, so that CopyBlocks can treat
        // both sides alike. The address is taken now, while that of the texture is looked up when
        // the command runs.
        const Image from = {static_cast<SoftwareBuffer*>(source)->GetGpuData() + sourceOffset, bytesPerRow,
                            bytesPerImage};
        Record(
            [=](GpuState&)
            {
                // The size is captured by value although the parameter is a reference, so the
                // caller's Extent may be gone by now. If the tiles are missing, the whole copy is
                // skipped.
                if (CheckTiles(to))
                    CopyBlocks(from, to.GetImage(), to.texture->GetBlocks(size), to.texture->GetBytesPerBlock());
            });
    }

    void Copy(Texture* source, uint32_t slice, uint32_t level, const Origin& origin, const Extent& size,
              Buffer* destination, uint64_t destinationOffset, uint64_t bytesPerRow, uint64_t bytesPerImage) override
    {
        // The mirror image of the copy from a buffer: here the place is the source, and the rows
        // are checked against the destination, so that nothing is written past its end.
        const TexturePlace from = {static_cast<SoftwareTexture*>(source), slice, level, {origin, size}};
        if (!Note("Copy", source, slice, level, origin, size, destination, destinationOffset, bytesPerRow,
                  bytesPerImage) ||
            !CheckPlace(from) || !CheckRows(destination, destinationOffset, bytesPerRow, bytesPerImage, from))
            return;
        Hold(source);
        Hold(destination);
        const Image to = {static_cast<SoftwareBuffer*>(destination)->GetGpuData() + destinationOffset, bytesPerRow,
                          bytesPerImage};
        Record([=](GpuState&)
               { CopyBlocks(from.GetImage(), to, from.texture->GetBlocks(size), from.texture->GetBytesPerBlock()); });
    }

    void Copy(Texture* source, uint32_t sourceSlice, uint32_t sourceLevel, const Origin& sourceOrigin,
              const Extent& size, Texture* destination, uint32_t destinationSlice, uint32_t destinationLevel,
              const Origin& destinationOrigin) override
    {
        const TexturePlace from = {
            static_cast<SoftwareTexture*>(source), sourceSlice, sourceLevel, {sourceOrigin, size}};
        const TexturePlace to = {
            static_cast<SoftwareTexture*>(destination), destinationSlice, destinationLevel, {destinationOrigin, size}};
        if (!Note("Copy", source, sourceSlice, sourceLevel, sourceOrigin, size, destination, destinationSlice,
                  destinationLevel, destinationOrigin) ||
            !CheckPlace(from) || !CheckPlace(to))
            return;
        // The blocks are copied byte for byte, with the block size of the source used for both
        // sides. Another format or sample count would make the destination's layout differ from
        // what is written. Both pointers can be used here, as CheckPlace has ruled out null.
        if (source->GetPixelFormat() != destination->GetPixelFormat() ||
            source->GetSampleCount() != destination->GetSampleCount())
            return Fault("Copy: the textures \"%s\" and \"%s\" have other formats or sample counts",
                         source->label.c_str(), destination->label.c_str());
        Hold(source);
        Hold(destination);
        Record(
            [=](GpuState&)
            {
                if (CheckTiles(to))
                    CopyBlocks(from.GetImage(), to.GetImage(), from.texture->GetBlocks(size),
                               from.texture->GetBytesPerBlock());
            });
    }

    void Synchronize(Resource* resource) override
    {
        if (!Note("Synchronize", resource))
            return;
        // A null resource ends here too, and appears as "null" in the message.
        if (!resource || resource->GetStorageMode() != StorageMode::Managed)
            return Fault("Synchronize: \"%s\" is not managed", Describe(resource).c_str());
        Hold(resource);
        // What is not a buffer is taken for a texture without a further test. Another kind of
        // resource would need its own branch before the last one.
        if (auto* buffer = dynamic_cast<SoftwareBuffer*>(resource))
            Record([=](GpuState&) { buffer->ShowToCpu(); });
        else
            Record([texture = static_cast<SoftwareTexture*>(resource)](GpuState&) { texture->ShowToCpu(); });
    }

    void GenerateMipmaps(Texture* texture) override
    {
        if (!Note("GenerateMipmaps", texture))
            return;
        // Null must be tested first, as Get follows the pointer.
        if (!texture || Get(texture).GetCodec().IsCompressed() || texture->GetSampleCount() > 1)
            return Fault("GenerateMipmaps: \"%s\" can't have any", Describe(texture).c_str());
        Hold(texture);
        // The qualifier is needed: inside the class, the plain name would find this method and not
        // the free function that does the work.
        Record([=](GpuState&) { Gpu::GenerateMipmaps(Get(texture)); });
    }

    // This and the two fence operations record no work. They appear in the traces, and report a
    // fault if the encoder has ended.
    void OptimizeContentsForGpuAccess(Texture* texture) override { Note("OptimizeContentsForGpuAccess", texture); }
    void WaitForFence(Fence* fence) override { Note("WaitForFence", fence); }
    void UpdateFence(Fence* fence) override { Note("UpdateFence", fence); }

private:
    static bool CheckPlace(const TexturePlace& place)
    {
        const Region& region = place.region;
        // The order matters: the texture is asked about its region only once it is known to exist.
        // Describe copes with null, so the message below can be built in either case.
        const bool isRight = place.texture && !place.texture->IsFramebufferOnly() &&
                             place.texture->Contains(region, place.level, place.slice);
        if (!isRight)
            Fault("Copy: %u x %u x %u pixels at (%u, %u, %u) of level %u, slice %u: the texture \"%s\" has none there, "
                  "or is only for drawing",
                  region.size.width, region.size.height, region.size.depth, region.origin.x, region.origin.y,
                  region.origin.z, place.level, place.slice, Describe(place.texture).c_str());
        return isRight;
    }

    bool CheckRows(Buffer* buffer, uint64_t offset, uint64_t bytesPerRow, uint64_t bytesPerImage,
                   const TexturePlace& place) const
    {
        // Sizes are counted in blocks from here on, because compressed formats store several
        // pixels in one.
        const Extent blocks = place.texture->GetBlocks(place.region.size);
        const uint64_t row = uint64_t(blocks.width) * place.texture->GetBytesPerBlock();
        // With a single row of blocks the distance between rows is never used for stepping down,
        // so any value passes.
        if (bytesPerRow < row && blocks.height > 1)
        {
            Fault("Copy: rows of %lu bytes do not fit into %lu", row, bytesPerRow);
            return false;
        }
        // The last row needs only its own bytes, not the whole distance to a next one. For 16 x 16
        // x 1 blocks of 8 bytes and rows of 256, the row is 128 and the range is 15 * 256 + 128 =
        // 3968 bytes, not 4096.
        return CheckRange("Copy", buffer, offset,
                          (blocks.depth - 1) * bytesPerImage + (blocks.height - 1) * bytesPerRow + row);
    }

    /// Must be called on the GPU's thread, when its turn has come: until then, other tiles may be mapped.
    static bool CheckTiles(const TexturePlace& place)
    {
        if (!place.HasTiles())
            Fault("Copy: the texture \"%s\" has no tile there", place.texture->label.c_str());
        return place.HasTiles();
    }
};

// Changes which tiles have memory, in step with the other work: the mapping happens when the GPU
// reaches the command, so work that runs earlier still sees the old tiles.
class SoftwareResourceStateEncoder final : public SoftwareEncoder<ResourceStateCommandEncoder>
{
public:
    using SoftwareEncoder::SoftwareEncoder;

    void UpdateTextureMapping(Texture* texture, SparseTextureMappingMode mode, const Region& region, uint32_t level,
                              uint32_t slice) override
    {
        if (Note("UpdateTextureMapping", texture, mode, region.origin, region.size, level, slice))
            Map(texture, mode, region, level, slice);
    }

    void UpdateTextureMappings(Texture* texture, SparseTextureMappingMode mode, std::span<const Region> regions,
                               const uint32_t* levels, const uint32_t* slices) override
    {
        if (!Note("UpdateTextureMappings", texture, mode, regions.size()))
            return;
        // Both arrays must have an entry for each region. The regions are handled one by one, so a
        // wrong one is reported and the rest still take effect.
        for (size_t i = 0; i < regions.size(); ++i)
            Map(texture, mode, regions[i], levels[i], slices[i]);
    }

private:
    void Map(Texture* texture, SparseTextureMappingMode mode, const Region& region, uint32_t level, uint32_t slice)
    {
        // Checks only that such tiles exist in the texture. Whether memory is left for them can't
        // be known before the command runs.
        if (!texture || !Get(texture).HasTileRegion(region, level, slice))
            return Fault("UpdateTextureMapping: the texture \"%s\" has no such tiles", Describe(texture).c_str());
        Hold(texture);
        Record(
            [=](GpuState&)
            {
                // The caller has long moved on by now, so a full heap can only be reported as a
                // fault, not returned.
                if (!Get(texture).MapTiles(mode == SparseTextureMappingMode::Map, region, level, slice))
                    Fault("UpdateTextureMapping: the heap of the texture \"%s\" is full", texture->label.c_str());
            });
    }
};
} // namespace

Ref<BlitCommandEncoder> MakeBlitEncoder(SoftwareCommandBuffer& commandBuffer)
{
    return new SoftwareBlitEncoder(commandBuffer);
}

Ref<ResourceStateCommandEncoder> MakeResourceStateEncoder(SoftwareCommandBuffer& commandBuffer)
{
    return new SoftwareResourceStateEncoder(commandBuffer);
}
} // namespace Host::Gpu
