#include "Modules/AI/NavMesh/NavMeshTileFormat.h"

#include "Runtime/Serialize/SwapBytes.h"

#include <cstring>

namespace
{
template <class T>
const T* TakeSection(const uint8_t*& data, int32_t count)
{
    const T* section = reinterpret_cast<const T*>(data);
    data += size_t(count) * sizeof(T);
    return section;
}

template <class... T>
void Swap(T&... values)
{
    ((values = SwapBytes(values)), ...);
}

bool IsPolyConsistent(const NavMeshPoly& poly, const NavMeshTileHeader& header)
{
    if (poly.m_VertCount > kNavMeshVertsPerPoly || poly.m_Area >= 32)
        return false;
    for (int i = 0; i < poly.m_VertCount; ++i)
    {
        const uint16_t neighbor = poly.m_Neis[i];
        const bool leadsSomewhere =
            neighbor & kNavMeshBorder ? (neighbor & ~(kNavMeshBorder | 6)) == 0 : neighbor <= header.polyCount;
        if (poly.m_Verts[i] >= header.vertCount || !leadsSomewhere)
            return false;
    }
    return true;
}

bool IsDetailConsistent(const NavMeshPolyDetail& detail, int polyVertCount, const NavMeshTileLayout& tile)
{
    const uint64_t vertCount = tile.m_Header->detailVertCount, triCount = tile.m_Header->detailTriCount;
    if (uint64_t(detail.m_VertBase) + detail.m_VertCount > vertCount ||
        uint64_t(detail.m_TriBase) + detail.m_TriCount > triCount)
        return false;
    for (int i = 0; i < detail.m_TriCount; ++i)
        for (const uint16_t vertex : tile.m_DetailTris[detail.m_TriBase + i].m_Verts)
            if (vertex >= polyVertCount + detail.m_VertCount)
                return false;
    return true;
}
} // namespace

bool GetTileDataLayout(const uint8_t* data, NavMeshTileLayout& layout)
{
    const NavMeshTileHeader& header = *reinterpret_cast<const NavMeshTileHeader*>(data);
    if (header.magic != kNavMeshMagic || header.version != kNavMeshVersion)
        return false;
    data += sizeof(header);
    layout.m_Header = &header;
    layout.m_Verts = TakeSection<Vector3f>(data, header.vertCount);
    layout.m_Polys = TakeSection<NavMeshPoly>(data, header.polyCount);
    layout.m_DetailMeshes = TakeSection<NavMeshPolyDetail>(data, header.detailMeshCount);
    layout.m_DetailVerts = TakeSection<Vector3f>(data, header.detailVertCount);
    layout.m_DetailTris = TakeSection<NavMeshDetailTriangle>(data, header.detailTriCount);
    layout.m_BVTree = header.bvNodeCount != 0 ? TakeSection<NavMeshBVNode>(data, header.bvNodeCount) : nullptr;
    return true;
}

uint64_t GetTileDataSize(const NavMeshTileHeader& header)
{
    uint64_t size = sizeof(header);
    const auto add = [&](int32_t count, size_t elementSize)
    {
        size += uint64_t(uint32_t(count)) * elementSize; // nothing has the size of a negative count
    };
    add(header.vertCount, sizeof(Vector3f));
    add(header.polyCount, sizeof(NavMeshPoly));
    add(header.detailMeshCount, sizeof(NavMeshPolyDetail));
    add(header.detailVertCount, sizeof(Vector3f));
    add(header.detailTriCount, sizeof(NavMeshDetailTriangle));
    add(header.bvNodeCount, sizeof(NavMeshBVNode));
    return size;
}

bool IsTileDataConsistent(const NavMeshTileLayout& tile)
{
    const NavMeshTileHeader& header = *tile.m_Header;
    if (header.polyCount > 0x10000 || header.detailMeshCount != header.polyCount)
        return false;
    for (int32_t i = 0; i < header.polyCount; ++i)
        if (!IsPolyConsistent(tile.m_Polys[i], header) ||
            !IsDetailConsistent(tile.m_DetailMeshes[i], tile.m_Polys[i].m_VertCount, tile))
            return false;
    for (int32_t i = 0; i < header.bvNodeCount - 1; ++i)
    {
        const int64_t index = tile.m_BVTree[i].m_Index;
        if (index >= header.polyCount || -index > header.bvNodeCount - i)
            return false;
    }
    return true;
}

bool NavMeshHeaderSwapEndian(uint8_t* data)
{
    uint32_t words[sizeof(NavMeshTileHeader) / 4];
    memcpy(words, data, sizeof(words));
    const bool isNative = words[0] == kNavMeshMagic && words[1] == kNavMeshVersion;
    const bool isOpposite = words[0] == SwapBytes(kNavMeshMagic) && words[1] == SwapBytes(uint32_t(kNavMeshVersion));
    if (!isNative && !isOpposite)
        return false;
    for (uint32_t& word : words)
        Swap(word);
    memcpy(data, words, sizeof(words));
    return true;
}

bool NavMeshDataSwapEndian(uint8_t* data, size_t size)
{
    NavMeshTileLayout tile;
    if (!GetTileDataLayout(data, tile) || GetTileDataSize(*tile.m_Header) != size)
        return false;

    const NavMeshTileHeader& header = *tile.m_Header;
    const auto forEach = [](auto* section, int32_t count, const auto& swap)
    {
        auto* elements = const_cast<std::remove_const_t<std::remove_pointer_t<decltype(section)>>*>(section);
        for (int32_t i = 0; i < count; ++i)
            swap(elements[i]);
    };
    const auto swapVertex = [](Vector3f& vertex) { Swap(vertex.x, vertex.y, vertex.z); };
    forEach(tile.m_Verts, header.vertCount, swapVertex);
    forEach(tile.m_Polys, header.polyCount,
            [](NavMeshPoly& poly)
            {
                for (int i = 0; i < kNavMeshVertsPerPoly; ++i)
                    Swap(poly.m_Verts[i], poly.m_Neis[i]);
                Swap(poly.m_Flags);
            });
    forEach(tile.m_DetailMeshes, header.detailMeshCount,
            [](NavMeshPolyDetail& detail)
            { Swap(detail.m_VertBase, detail.m_TriBase, detail.m_VertCount, detail.m_TriCount); });
    forEach(tile.m_DetailVerts, header.detailVertCount, swapVertex);
    forEach(tile.m_DetailTris, header.detailTriCount,
            [](NavMeshDetailTriangle& triangle)
            { Swap(triangle.m_Verts[0], triangle.m_Verts[1], triangle.m_Verts[2], triangle.m_EdgeFlags); });
    forEach(tile.m_BVTree, header.bvNodeCount,
            [](NavMeshBVNode& node)
            {
                for (int i = 0; i < 3; ++i)
                    Swap(node.m_BMin[i], node.m_BMax[i]);
                Swap(node.m_Index);
            });
    return true;
}
