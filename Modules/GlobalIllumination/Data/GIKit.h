#pragma once

#include "Host/Enlighten/Geo.h"
#include "Runtime/Core/Hash128.h"

#include <bit>

/// Gives the kit its memory, and its messages a place in the engine's log, as long as it lives. All of the kit's memory
/// must be freed before. One at a time.
class GIKit
{
public:
    GIKit();
    ~GIKit();
    GIKit(const GIKit&) = delete;
    GIKit& operator=(const GIKit&) = delete;

private:
    Geo::AnsiAllocator m_Allocator;
};

/// The engine knows things by their hash, the kit by their GUID.
inline Geo::GeoGuid ToGeoGuid(const Hash128& hash)
{
    return std::bit_cast<Geo::GeoGuid>(hash);
}
inline Hash128 ToHash128(const Geo::GeoGuid& guid)
{
    return std::bit_cast<Hash128>(guid);
}
