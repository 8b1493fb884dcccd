/*
 * Turns textures and the glow set for surfaces into a color for each point of a system. The caller
 * supplies the memory: it asks for a size, gets a workspace or buffer created in place, and then
 * fills it. A glow set with SetMaterialEmissiveColour stays in the workspace until
 * UpdateEmissiveBuffer copies it to the points of that surface. Each call reads the material table
 * anew and checks it against the counts in the workspace or buffer, so objects that belong to
 * different data are refused if their counts differ.
 */
#include "Host/Enlighten/MaterialInput.h"

#include "Host/Enlighten/Solver/MaterialTables.h"
#include "Host/Enlighten/Solver/Tables.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

namespace Enlighten
{
// A header with its surfaces right behind it in the same block. The alignment pads the header to
// 16 bytes, so the surfaces start at byte 16, and the memory given for it must be aligned to 16 as
// well.
struct alignas(16) DynamicMaterialWorkspace
{
    struct Surface
    {
        float glow[3];
        // Tells a surface set to black from one that was never set, whose points keep the color
        // they have.
        uint32_t isSet;
    };

    uint32_t surfaceCount;

    std::span<Surface> GetSurfaces() { return {reinterpret_cast<Surface*>(this + 1), surfaceCount}; }
    std::span<const Surface> GetSurfaces() const { return {reinterpret_cast<const Surface*>(this + 1), surfaceCount}; }
};

namespace
{
struct MaterialTable
{
    // Null data leave isSound false and both spans empty.
    explicit MaterialTable(const ClusterAlbedoWorkspaceMaterialData* data)
    {
        if (!data)
            return;
        TableReader reader(data->blocks[0], kMaterialPoints);
        points = reader.Take<MaterialPoint>(reader.GetCount(0));
        const uint32_t surfaceCount = reader.GetCount(1);
        const DataBlock& names = data->blocks[1];
        // Checking every point's surface here lets UpdateEmissiveBuffer use it as an index without
        // a test.
        isSound = reader.IsComplete() && uint64_t(names.length) == surfaceCount * sizeof(GeoGuid) &&
                  std::ranges::all_of(points, [=](const MaterialPoint& point) { return point.surface < surfaceCount; });
        // The names are taken only from a sound table, so a search in an unsound one finds
        // nothing.
        if (isSound)
            surfaces = {static_cast<const GeoGuid*>(names.data), surfaceCount};
    }

    std::span<const MaterialPoint> points;
    std::span<const GeoGuid> surfaces;
    bool isSound = false;
};

template <class Buffer>
Buffer* CreateBuffer(const InputWorkspace* workspace, void* memory)
{
    const int32_t count = GetNumberOfPointsInInputWorkspace(workspace);
    // The size is negative when the workspace has no points, so the count is positive from here
    // on.
    if (!memory || CalcAlbedoBufferSize(workspace) < 0)
        return nullptr;
    auto* buffer = new (memory) Buffer;
    // Has to come before GetColors, which takes its length from the count.
    buffer->count = uint32_t(count);
    std::ranges::fill(buffer->GetColors(), Color{});
    return buffer;
}

/// Gives each point the color that it has on the texture.
template <class ReadTexel>
bool PickColors(const ClusterAlbedoWorkspaceMaterialData* data, const TextureParameters& texture, uint32_t texelSize,
                PointColors* colors, ReadTexel&& readTexel)
{
    const MaterialTable table(data);
    // The row check keeps the texels of a row from running into the next one. Rows may be longer
    // than their texels need.
    if (!table.isSound || !colors || colors->count != table.points.size() || !texture.texels ||
        texture.rowBytes < texture.width * texelSize)
        return false;
    // All points are checked before the first color is written, so a texture that is too small
    // leaves the buffer untouched.
    if (std::ranges::any_of(table.points, [&](const MaterialPoint& point)
                            { return point.x >= texture.width || point.y >= texture.height; }))
        return false;
    for (size_t i = 0; i < table.points.size(); ++i)
    {
        const MaterialPoint& point = table.points[i];
        colors->GetColors()[i] = readTexel(static_cast<const std::byte*>(texture.texels) +
                                           size_t(point.y) * texture.rowBytes + size_t(point.x) * texelSize);
    }
    return true;
}

// The curve is straight near black and a power above it: 10 / 255 = 0.0392 is divided by 12.92 and
// gives 0.0030, while 11 / 255 = 0.0431 takes the power.
float DecodeSRGB(uint8_t value)
{
    const float part = float(value) / 255;
    return part <= 0.04045F ? part / 12.92F : std::pow((part + 0.055F) / 1.055F, 2.4F);
}

// Exponent 0 stands for the small numbers without a leading bit; the others get it back as 1024.
// 0x3C00 has exponent 15 and mantissa 0, so it gives 1024 * 2^-10 = 1. Exponent 31 is treated like
// the rest, which makes infinity, 0x7C00, a finite 65536.
float DecodeHalf(uint16_t half)
{
    const int exponent = half >> 10 & 31;
    const int mantissa = half & 1023;
    const float size =
        exponent == 0 ? std::ldexp(float(mantissa), -24) : std::ldexp(float(mantissa + 1024), exponent - 25);
    return half & 0x8000 ? -size : size;
}
} // namespace

int32_t CalcDynamicMaterialWorkspaceSize(const ClusterAlbedoWorkspaceMaterialData* data)
{
    const MaterialTable table(data);
    if (!table.isSound)
        return -1;
    // Three surfaces take 16 + 3 * 16 = 64 bytes.
    return int32_t(sizeof(DynamicMaterialWorkspace) +
                   table.surfaces.size() * sizeof(DynamicMaterialWorkspace::Surface));
}

DynamicMaterialWorkspace* CreateDynamicMaterialWorkspace(const ClusterAlbedoWorkspaceMaterialData* data, void* memory)
{
    const MaterialTable table(data);
    if (!table.isSound || !memory)
        return nullptr;
    auto* materials = new (memory) DynamicMaterialWorkspace;
    // The placement new leaves the count unset, and GetSurfaces needs it for the fill.
    materials->surfaceCount = uint32_t(table.surfaces.size());
    std::ranges::fill(materials->GetSurfaces(), DynamicMaterialWorkspace::Surface{});
    return materials;
}

int32_t CalcAlbedoBufferSize(const InputWorkspace* workspace)
{
    const int32_t count = GetNumberOfPointsInInputWorkspace(workspace);
    // Ten points take 16 + 10 * 16 = 176 bytes. A workspace without points has no valid size.
    return count > 0 ? int32_t(sizeof(PointColors) + count * sizeof(Color)) : -1;
}

int32_t CalcEmissiveBufferSize(const InputWorkspace* workspace)
{
    return CalcAlbedoBufferSize(workspace);
}

AlbedoBuffer* CreateAlbedoBuffer(const InputWorkspace* workspace, void* memory)
{
    return CreateBuffer<AlbedoBuffer>(workspace, memory);
}

EmissiveBuffer* CreateEmissiveBuffer(const InputWorkspace* workspace, void* memory)
{
    return CreateBuffer<EmissiveBuffer>(workspace, memory);
}

bool InitialiseAlbedoBufferFromTexture(const ClusterAlbedoWorkspaceMaterialData* data, const TextureParameters& texture,
                                       AlbedoBuffer* albedo)
{
    return PickColors(data, texture, 4, albedo,
                      [](const std::byte* texel)
                      {
                          const auto* bytes = reinterpret_cast<const uint8_t*>(texel);
                          return Color{DecodeSRGB(bytes[0]), DecodeSRGB(bytes[1]), DecodeSRGB(bytes[2]), 0};
                      });
}

bool InitialiseEmissiveBufferFromTexture(const DynamicMaterialWorkspace* materials,
                                         const ClusterAlbedoWorkspaceMaterialData* data,
                                         const TextureParameters& texture, EmissiveBuffer* emissive)
{
    const auto readTexel = [](const std::byte* texel)
    {
        // Copied out, as a texel need not be aligned for 16-bit reads.
        uint16_t halves[4];
        std::memcpy(halves, texel, sizeof(halves));
        // Limit also turns negative channels into 0.
        return Limit(Color{DecodeHalf(halves[0]), DecodeHalf(halves[1]), DecodeHalf(halves[2]), 0});
    };
    // The texture has to come first: the update then overwrites the points of surfaces whose glow
    // was set, and leaves the others with their texel.
    return PickColors(data, texture, 8, emissive, readTexel) && UpdateEmissiveBuffer(materials, data, emissive);
}

// Changes the workspace alone; the points follow at the next UpdateEmissiveBuffer. The fourth
// component is ignored.
bool SetMaterialEmissiveColour(DynamicMaterialWorkspace* materials, const ClusterAlbedoWorkspaceMaterialData* data,
                               const GeoGuid& surface, const float (&linearColour)[4])
{
    const MaterialTable table(data);
    if (!materials || materials->surfaceCount != table.surfaces.size())
        return false;
    bool isFound = false;
    // Goes on after a match, so that a GUID listed more than once is set everywhere.
    for (size_t i = 0; i < table.surfaces.size(); ++i)
        if (table.surfaces[i] == surface)
        {
            materials->GetSurfaces()[i] = {{linearColour[0], linearColour[1], linearColour[2]}, true};
            isFound = true;
        }
    return isFound;
}

bool UpdateEmissiveBuffer(const DynamicMaterialWorkspace* materials, const ClusterAlbedoWorkspaceMaterialData* data,
                          EmissiveBuffer* emissive)
{
    const MaterialTable table(data);
    if (!table.isSound || !materials || materials->surfaceCount != table.surfaces.size() || !emissive ||
        emissive->count != table.points.size())
        return false;
    for (size_t i = 0; i < table.points.size(); ++i)
    {
        const DynamicMaterialWorkspace::Surface& surface = materials->GetSurfaces()[table.points[i].surface];
        // There is no way back from here to the texture's color: once overwritten, a point gets it
        // again from InitialiseEmissiveBufferFromTexture, if its surface isn't set.
        if (surface.isSet)
            emissive->GetColors()[i] = Limit(Color{surface.glow[0], surface.glow[1], surface.glow[2], 0});
    }
    return true;
}
} // namespace Enlighten
