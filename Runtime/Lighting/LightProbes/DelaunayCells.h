#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

#include <algorithm>

/// Divides the space between points into tetrahedra, so that no point lies in the sphere around one of them:
///
///     DelaunayCells cells;
///     if (cells.Build(positions))
///         for (const DelaunayCells::Cell& cell : cells.GetCells())
///
/// All decisions are exact, for points that are rounded to a fine grid: measure cells with those. Of points at the same
/// place, all but one have no cells. Neither have those whose coordinates are NaN, or lie beyond 1,000 km.
class DelaunayCells
{
public:
    static constexpr int32_t kBeyond = -1; ///< in place of a corner: the cell is open there

    struct Cell
    {
        bool IsOuter() const { return GetOpenSide() < 4; }
        int GetOpenSide() const { return int(std::find(corners, corners + 4, kBeyond) - corners); } ///< 4: none

        int32_t corners[4];
        int32_t neighbors[4]; ///< across the face opposite the corner
    };

    /// Returns false when there are too few points, or all lie in a plane.
    bool Build(const dynamic_array<Vector3f>& points);

    /// First come the inner cells, then an outer one for each triangle of the surface.
    const dynamic_array<Cell>& GetCells() const { return m_Cells; }
    /// Where the points are now, counted from the origin.
    const dynamic_array<Vector3f>& GetPoints() const { return m_RoundedPoints; }
    const Vector3f& GetOrigin() const { return m_Origin; }

private:
    struct GridPoint
    {
        int64_t x, y, z;
    };
    using Wide = __int128;
    class EdgeLinks;

    void Round(const dynamic_array<Vector3f>& points);
    bool MakeFirstCell();
    void SortPoints();
    void Insert(int32_t point);
    void DropFlatSurfaceCells();

    int32_t FindConflict(int32_t point);
    bool Conflicts(int32_t cell, int32_t point) const;
    bool IsInSphere(const int32_t (&corners)[4], int32_t point) const;
    Wide GetVolume(const int32_t (&corners)[4]) const;
    Wide GetVolumeWith(const Cell& cell, int side, int32_t point) const;
    bool IsFlat(const Cell& cell) const;

    dynamic_array<Cell> m_Cells;
    dynamic_array<Vector3f> m_RoundedPoints;
    Vector3f m_Origin = Vector3f::kZero;

    // Only used while cells are made
    dynamic_array<GridPoint> m_Grid;
    dynamic_array<int32_t> m_Order;  // of the points
    dynamic_array<int32_t> m_Marks;  // of cells: the point for which they were visited
    dynamic_array<int32_t> m_Free;   // cells
    dynamic_array<int32_t> m_Cavity; // cells that the present point replaces
    int32_t m_LastCell = 0;
};
