#pragma once

#include "Host/Enlighten/Geo.h"

// The data about a scene's light that were computed before the game was built. The game loads them from files in parts:
// an object's first kFixedSize bytes lie in the file as they do in memory, and its data blocks follow.
//
// The blocks hold the tables below, which start with their own signature. Data of another make can be loaded, but
// not solved: what is made of it is null.

namespace Enlighten
{
using Geo::GeoGuid;

struct DataBlock
{
    static constexpr size_t kAlignment = 16;

    void* data = nullptr; ///< from the kit's allocator
    int32_t length = 0;
    uint16_t type = 0;
    uint16_t platform = 0; ///< the instruction set for which it was made
};

/// The points of a system's surfaces from which light goes on.
struct InputWorkspace
{
    static constexpr uint32_t kVersion = 17;
    static constexpr size_t kFixedSize = 16;
    static constexpr size_t kBlockCount = 4;

    GeoGuid guid;                  ///< the system's
    DataBlock blocks[kBlockCount]; ///< 0: InputPoints
};
static_assert(sizeof(InputWorkspace) == 80);

/// Tells which light reaches the texels of a system's lightmap.
struct RadSystemCore
{
    static constexpr uint32_t kVersion = 37;
    static constexpr size_t kFixedSize = 48;
    static constexpr size_t kBlockCount = 4;

    GeoGuid guid; ///< the system's
    int32_t outputWidth = 0;
    int32_t outputHeight = 0;
    uint32_t reserved[6] = {};
    DataBlock blocks[kBlockCount]; ///< 0: LightTransfers to the texels, row by row; 2: their directions
};
static_assert(sizeof(RadSystemCore) == 112);

/// Tells which light reaches a set of probes.
struct alignas(16) RadProbeSetCore
{
    static constexpr uint32_t kVersion = 40;
    static constexpr size_t kFixedSize = 192;
    static constexpr size_t kBlockCount = 5;

    GeoGuid guid; ///< the probe set's
    int32_t probeCount = 0;
    uint32_t reserved[43] = {};
    DataBlock blocks[kBlockCount]; ///< 0: LightTransfers to the probes; 1: their directions
};
static_assert(sizeof(RadProbeSetCore) == 272);

/// Tells where the input points of a system lie on its albedo and emission textures, and which surfaces they belong to.
struct ClusterAlbedoWorkspaceMaterialData
{
    static constexpr uint32_t kVersion = 12;
    static constexpr size_t kFixedSize = 16;
    static constexpr size_t kBlockCount = 2;

    GeoGuid guid;                  ///< the system's
    DataBlock blocks[kBlockCount]; ///< 0: MaterialPoints; 1: the GeoGuid of each surface
};
static_assert(sizeof(ClusterAlbedoWorkspaceMaterialData) == 48);

/// How far the input points of a system see. The bytes follow.
struct alignas(16) PrecomputedVisibilityData
{
    uint32_t length = 0;

    const std::byte* GetBytes() const { return reinterpret_cast<const std::byte*>(this + 1); }
    std::byte* GetBytes() { return reinterpret_cast<std::byte*>(this + 1); }
};

/// The size of a system's lightmap, halved `level` times. Returns false without a core, or if its light
/// is for another size.
bool GetTextureSize(const RadSystemCore* core, int level, uint32_t& width, uint32_t& height);
/// Returns 0 for data of another make.
int32_t GetNumberOfPointsInInputWorkspace(const InputWorkspace* workspace);
} // namespace Enlighten
