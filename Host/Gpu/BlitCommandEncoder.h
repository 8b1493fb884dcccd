#pragma once

#include "Host/Gpu/CommandEncoder.h"

namespace Host::Gpu
{
enum BlitOption : uint32_t
{
    kBlitOptionNone = 0,
    kBlitOptionRowLinearPVRTC = 4
};

/// Copies. Formats stay as they are: both textures of a copy have the same one.
class BlitCommandEncoder : public CommandEncoder
{
public:
    virtual void Copy(Buffer* source, uint64_t sourceOffset, Buffer* destination, uint64_t destinationOffset,
                      uint64_t size) = 0;
    virtual void Copy(Buffer* source, uint64_t sourceOffset, uint64_t bytesPerRow, uint64_t bytesPerImage,
                      const Extent& size, Texture* destination, uint32_t slice, uint32_t level, const Origin& origin,
                      uint32_t options = kBlitOptionNone) = 0;
    virtual void Copy(Texture* source, uint32_t slice, uint32_t level, const Origin& origin, const Extent& size,
                      Buffer* destination, uint64_t destinationOffset, uint64_t bytesPerRow,
                      uint64_t bytesPerImage) = 0;
    virtual void Copy(Texture* source, uint32_t sourceSlice, uint32_t sourceLevel, const Origin& sourceOrigin,
                      const Extent& size, Texture* destination, uint32_t destinationSlice, uint32_t destinationLevel,
                      const Origin& destinationOrigin) = 0;

    /// Shows the CPU what the GPU has written into a managed resource.
    virtual void Synchronize(Resource* resource) = 0;
    /// Each level from the one before it.
    virtual void GenerateMipmaps(Texture* texture) = 0;
    virtual void OptimizeContentsForGpuAccess(Texture* texture) = 0;

    virtual void WaitForFence(Fence* fence) = 0;
    virtual void UpdateFence(Fence* fence) = 0;
};

enum class SparseTextureMappingMode : uint8_t
{
    Map,
    Unmap
};

/// Gives memory to tiles of sparse textures, and takes it away.
class ResourceStateCommandEncoder : public CommandEncoder
{
public:
    /// The region counts in tiles. A level of the tail stands for all of it.
    virtual void UpdateTextureMapping(Texture* texture, SparseTextureMappingMode mode, const Region& region,
                                      uint32_t level, uint32_t slice) = 0;
    /// Maps or unmaps several regions at once, each with its own level and slice.
    virtual void UpdateTextureMappings(Texture* texture, SparseTextureMappingMode mode, std::span<const Region> regions,
                                       const uint32_t* levels, const uint32_t* slices) = 0;
};
} // namespace Host::Gpu
