#pragma once

#include "Host/Gpu/Object.h"

namespace Host::Gpu
{
class Heap;

enum class StorageMode : uint8_t
{
    Shared,    ///< one memory for CPU and GPU
    Managed,   ///< a copy for each; they are told about changes
    Private,   ///< the GPU's alone
    Memoryless ///< exists only inside a render pass
};

enum class CpuCacheMode : uint8_t
{
    Default,
    WriteCombined
};

enum class HazardTrackingMode : uint8_t
{
    Default,
    Untracked,
    Tracked
};

/// Cache mode in bits 0 to 3, storage mode in 4 to 7, hazard tracking in 8 and 9.
using ResourceOptions = uint32_t;

constexpr ResourceOptions MakeResourceOptions(StorageMode storage, CpuCacheMode cache = CpuCacheMode::Default,
                                              HazardTrackingMode tracking = HazardTrackingMode::Default)
{
    return uint32_t(cache) | uint32_t(storage) << 4 | uint32_t(tracking) << 8;
}
constexpr ResourceOptions kStorageModeShared = MakeResourceOptions(StorageMode::Shared);
constexpr ResourceOptions kStorageModeManaged = MakeResourceOptions(StorageMode::Managed);
constexpr ResourceOptions kStorageModePrivate = MakeResourceOptions(StorageMode::Private);
constexpr ResourceOptions kStorageModeMemoryless = MakeResourceOptions(StorageMode::Memoryless);

constexpr StorageMode GetStorageMode(ResourceOptions options)
{
    return StorageMode(options >> 4 & 15);
}
constexpr HazardTrackingMode GetHazardTrackingMode(ResourceOptions options)
{
    return HazardTrackingMode(options >> 8 & 3);
}

enum class PurgeableState : uint8_t
{
    KeepCurrent = 1,
    NonVolatile,
    Volatile,
    Empty ///< the contents may go at once
};

struct Origin
{
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;

    bool operator==(const Origin&) const = default;
};

/// A size or a position, in pixels, threads or tiles.
struct Extent
{
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t depth = 1;

    bool operator==(const Extent&) const = default;
};

struct Region
{
    Origin origin;
    Extent size;

    bool operator==(const Region&) const = default;
};

/// Memory that the GPU works with: a buffer or a texture.
class Resource : public Object
{
public:
    ResourceOptions GetOptions() const { return m_Options; }
    StorageMode GetStorageMode() const { return Gpu::GetStorageMode(m_Options); }
    /// The heap that it lies in, or null.
    Heap* GetHeap() const { return m_Heap; }

    /// From now on, others may get this resource's place in the heap, though it is still in use.
    virtual void MakeAliasable() = 0;
    virtual void SetPurgeableState(PurgeableState state) = 0;

protected:
    Resource(ResourceOptions options, Heap* heap);
    ~Resource() override;

private:
    ResourceOptions m_Options;
    Ref<Heap> m_Heap;
};
} // namespace Host::Gpu
