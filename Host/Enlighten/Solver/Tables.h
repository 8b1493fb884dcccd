#pragma once

#include "Host/Enlighten/PrecomputedData.h"

#include <span>

// The tables in the data blocks of precomputed data. All numbers are little-endian, and each table starts with a
// TableHeader.

namespace Enlighten
{
struct TableHeader
{
    uint32_t signature;
    uint32_t counts[3]; ///< of what follows, in that order
};

/// SurfacePoint[counts[0]]
constexpr uint32_t kInputPoints = 0x31544E50; // "PNT1"
struct SurfacePoint
{
    static constexpr uint32_t kNoTexel = ~0U;

    float position[3];
    float normal[3];
    uint32_t texel; ///< of the system's lightmap, whose light the point sends back; kNoTexel for none
};

/// float[counts[0]][6 * counts[1] * counts[1]]: how far each point sees, for each texel of a cube around it.
/// Directional lights shine from where that is infinite. The cube's faces lie as those of the environment.
constexpr uint32_t kVisibility = 0x31534956; // "VIS1"

/// TransferInput[counts[1]], uint32_t[counts[0] + 1], LightTransfer[counts[2]]: the numbers say where the transfers of
/// each target begin, and in the end how many there are. The weights of a target's transfers add up to 1 at most.
constexpr uint32_t kLightTransfers = 0x31465254; // "TRF1"
struct TransferInput
{
    GeoGuid system;
    uint32_t pointCount;
    uint32_t reserved;
};
struct LightTransfer
{
    uint32_t source; ///< the kEnvironmentCellCount cells of the environment, then the points of the inputs
    float weight;    ///< the part of all light that comes from there, if everything is equally bright
};

/// int8_t[counts[0]][4]: the direction that the light of each transfer comes from, where 127 stands for 1. The fourth
/// number is spare.
constexpr uint32_t kTransferDirections = 0x31524944; // "DIR1"

/// MaterialPoint[counts[0]]; the surfaces' names are counts[1].
constexpr uint32_t kMaterialPoints = 0x3154414D; // "MAT1"
struct MaterialPoint
{
    uint16_t x, y; ///< on the textures with albedo and emission
    uint32_t surface;
};

/// Takes a table apart:
///
///     TableReader reader(block, kInputPoints);
///     const std::span<const SurfacePoint> points = reader.Take<SurfacePoint>(reader.GetCount(0));
///     if (!reader.IsComplete()) ...
class TableReader
{
public:
    TableReader(const void* bytes, size_t length, uint32_t signature)
        : m_Next(static_cast<const std::byte*>(bytes)), m_Left(bytes ? length : 0)
    {
        const std::span<const TableHeader> header = Take<TableHeader>(1);
        if (!header.empty() && header[0].signature == signature)
            m_Header = &header[0];
    }
    TableReader(const DataBlock& block, uint32_t signature)
        : TableReader(block.data, size_t(block.length > 0 ? block.length : 0), signature)
    {
    }

    /// Returns 0 for a table of another kind.
    uint32_t GetCount(int index) const { return m_Header ? m_Header->counts[index] : 0; }

    /// Takes the next section. It is empty when the table ends before.
    template <class T>
    std::span<const T> Take(uint64_t count)
    {
        m_IsCutOff |= count > m_Left / sizeof(T);
        if (m_IsCutOff)
            return {};
        const std::span<const T> taken(reinterpret_cast<const T*>(m_Next), count);
        m_Next += taken.size_bytes();
        m_Left -= taken.size_bytes();
        return taken;
    }
    bool IsComplete() const { return m_Header && !m_IsCutOff; }

private:
    const std::byte* m_Next;
    size_t m_Left;
    const TableHeader* m_Header = nullptr;
    bool m_IsCutOff = false;
};
} // namespace Enlighten
