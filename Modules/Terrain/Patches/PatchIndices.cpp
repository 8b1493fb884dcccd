/*
 * Makes the triangle lists for patches of 17 by 17 vertices. GetPatchIndices keeps one list for
 * each set of stitched edges and has Build put it together from strips, corners and ordinary cells
 * at the first request. BuildPatchIndicesWithHoles instead writes a list for one particular patch,
 * cell by cell and without stitching. Both number the vertices alike and use AppendCell, so their
 * lists fit the same vertex layout.
 */
#include "Modules/Terrain/Patches/PatchIndices.h"

#include "Modules/Terrain/Heightmap/Heightmap.h"

#include <algorithm>
#include <iterator>

// Vertices are numbered row after row, 17 in each.

namespace
{
using Index = uint16_t;

/// The triangles along each edge, between its corners. Only every second vertex of the edge itself is used.
constexpr Index kStrips[4][54] = {
    {35,  34,  52,  34,  68,  52,  68,  69,  52,  69,  68,  86,  68,  102, 86,  102, 103, 86,
     103, 102, 120, 102, 136, 120, 136, 137, 120, 137, 136, 154, 136, 170, 154, 170, 171, 154,
     171, 170, 188, 170, 204, 188, 204, 205, 188, 205, 204, 222, 204, 238, 222, 238, 239, 222},
    {49,  66,  50,  50,  66,  84,  84,  66,  83,  83,  100, 84,  84,  100, 118, 118, 100, 117,
     117, 134, 118, 118, 134, 152, 152, 134, 151, 151, 168, 152, 152, 168, 186, 186, 168, 185,
     185, 202, 186, 186, 202, 220, 220, 202, 219, 219, 236, 220, 220, 236, 254, 254, 236, 253},
    {274, 258, 257, 258, 274, 276, 276, 259, 258, 276, 260, 259, 260, 276, 278, 278, 261, 260,
     278, 262, 261, 262, 278, 280, 280, 263, 262, 280, 264, 263, 264, 280, 282, 282, 265, 264,
     282, 266, 265, 266, 282, 284, 284, 267, 266, 284, 268, 267, 268, 284, 286, 286, 269, 268},
    {2, 19, 20, 20, 4,  2, 4,  20, 21, 4,  21, 22, 22, 6,  4,  6,  22, 23, 6,  23, 24, 24, 8,  6,  8,  24, 25,
     8, 25, 26, 26, 10, 8, 10, 26, 27, 10, 27, 28, 28, 12, 10, 12, 28, 29, 12, 29, 30, 30, 14, 12, 14, 30, 31},
};

/// The square of 2 by 2 cells where two edges meet. Its triangles depend on whether one or both edges are stitched.
struct Corner
{
    // These say which two edges meet here, and so which of the three lists applies. With neither
    // edge stitched, the ordinary cells cover the corner.
    uint32_t columnEdge, rowEdge; // of PatchEdge
    std::span<const Index> both, columnOnly, rowOnly;
};
// Here 238, 272 and 274 lie on the outline, while 255 and 273 between them are left out. The four
// triangles fan around 256, the first inner vertex.
constexpr Index kColumn0Row16Both[] = {238, 256, 239, 256, 274, 257, 272, 256, 238, 274, 256, 272};
// Only column 0 is stitched, so 255 is left out, but 273 on the full row 16 is used.
constexpr Index kColumn0Row16Column[] = {256, 239, 238, 272, 256, 238, 256, 272, 273};
constexpr Index kColumn0Row16Row[] = {272, 256, 255, 256, 274, 257, 274, 256, 272};
constexpr Index kColumn16Row16Both[] = {270, 254, 253, 286, 270, 269, 270, 288, 254, 270, 286, 288};
constexpr Index kColumn16Row16Column[] = {253, 270, 254, 270, 288, 254, 288, 270, 287};
constexpr Index kColumn16Row16Row[] = {270, 288, 271, 286, 270, 269, 270, 286, 288};
constexpr Index kColumn0Row0Both[] = {18, 34, 35, 2, 18, 19, 18, 0, 34, 18, 2, 0};
constexpr Index kColumn0Row0Column[] = {35, 18, 34, 18, 0, 34, 0, 18, 1};
constexpr Index kColumn0Row0Row[] = {18, 0, 17, 2, 18, 19, 18, 2, 0};
constexpr Index kColumn16Row0Both[] = {50, 32, 49, 32, 14, 31, 16, 32, 50, 14, 32, 16};
constexpr Index kColumn16Row0Column[] = {32, 49, 50, 16, 32, 50, 32, 16, 15};
constexpr Index kColumn16Row0Row[] = {16, 32, 33, 32, 14, 31, 14, 32, 16};
constexpr Corner kCorners[] = {
    {kPatchEdgeColumn0, kPatchEdgeRow16, kColumn0Row16Both, kColumn0Row16Column, kColumn0Row16Row},
    {kPatchEdgeColumn16, kPatchEdgeRow16, kColumn16Row16Both, kColumn16Row16Column, kColumn16Row16Row},
    {kPatchEdgeColumn0, kPatchEdgeRow0, kColumn0Row0Both, kColumn0Row0Column, kColumn0Row0Row},
    {kPatchEdgeColumn16, kPatchEdgeRow0, kColumn16Row0Both, kColumn16Row0Column, kColumn16Row0Row},
};

/// The indices for one of the 16 sets of stitched edges, filled when they are first needed.
struct IndexListOfEdges
{
    // Does not check the capacity. The lists that Build makes fit, as stitching only lowers the
    // number of triangles.
    void Append(std::span<const Index> triangles)
    {
        std::copy(triangles.begin(), triangles.end(), indices + count);
        count += uint32_t(triangles.size());
    }

    uint32_t count = 0;
    // Room for a patch with all its edges full: 256 cells of 6 indices, 1536 in all. With four
    // stitched edges it is 216 for strips, 48 for corners and 1176 for cells, 1440 together.
    Index indices[PatchTree::kCells * PatchTree::kCells * 6];
};
// A count of 0 marks a list as not built yet.
IndexListOfEdges s_Lists[kAllPatchEdges + 1];

// Adds the two triangles of a cell, split along the diagonal from its first vertex to the opposite
// one. Cell (0, 0) gives 0, 17, 18 and 0, 18, 1.
template <class List>
void AppendCell(int32_t column, int32_t row, List append)
{
    constexpr Index kRow = PatchTree::kSamples;
    const auto corner = Index(row * PatchTree::kSamples + column);
    const Index cell[] = {corner, Index(corner + kRow),     Index(corner + kRow + 1),
                          corner, Index(corner + kRow + 1), Index(corner + 1)};
    append(std::span<const Index>(cell));
}

// Covers the patch once: strips and corners take the outer ring along stitched edges, and ordinary
// cells take the rest.
void Build(uint32_t edges, IndexListOfEdges& list)
{
    // A set bit means a full edge, so a missing one means stitching.
    const auto isStitched = [edges](uint32_t edge) { return (edges & edge) == 0; };
    // The strips stand in the order of the PatchEdge bits: strip 2 belongs to bit 4, which is row
    // 16.
    for (uint32_t i = 0; i < std::size(kStrips); ++i)
        if (isStitched(1 << i))
            list.Append(kStrips[i]);
    for (const Corner& corner : kCorners)
    {
        const bool isColumnStitched = isStitched(corner.columnEdge), isRowStitched = isStitched(corner.rowEdge);
        if (isColumnStitched || isRowStitched)
            list.Append(!isRowStitched ? corner.columnOnly : !isColumnStitched ? corner.rowOnly : corner.both);
    }
    // The booleans count as 0 or 1 and take one row or column off the range. If only column 0 is
    // stitched, columns run from 1 to 15 and all 16 rows remain, 240 cells.
    for (int32_t row = isStitched(kPatchEdgeRow0); row < PatchTree::kCells - isStitched(kPatchEdgeRow16); ++row)
        for (int32_t column = isStitched(kPatchEdgeColumn0);
             column < PatchTree::kCells - isStitched(kPatchEdgeColumn16); ++column)
            AppendCell(column, row, [&list](std::span<const Index> cell) { list.Append(cell); });
}
} // namespace

std::span<const uint16_t> GetPatchIndices(uint32_t edges)
{
    // Masking keeps the index within the 16 lists whatever other bits are passed.
    edges &= kAllPatchEdges;
    IndexListOfEdges& list = s_Lists[edges];
    if (list.count == 0)
        Build(edges, list);
    return {list.indices, list.count};
}

void BuildPatchIndicesWithHoles(int32_t x, int32_t y, const Heightmap& heightmap, dynamic_array<uint16_t>& indices)
{
    // Returning before the clear leaves the caller's old indices in place, so a caller who reuses
    // the list must empty it first.
    const int32_t solidCells = heightmap.CountSolidCellsInPatch(x, y);
    if (solidCells == 0)
        return;
    indices.clear();
    indices.reserve(size_t(solidCells) * 6);
    for (int32_t row = 0; row < PatchTree::kCells; ++row)
        for (int32_t column = 0; column < PatchTree::kCells; ++column)
            if (!heightmap.IsHole(x * PatchTree::kCells + column, y * PatchTree::kCells + row))
                AppendCell(column, row,
                           [&indices](std::span<const Index> cell)
                           { indices.insert(indices.end(), cell.data(), cell.data() + cell.size()); });
}
