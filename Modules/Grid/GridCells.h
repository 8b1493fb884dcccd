#pragma once

#include "Runtime/Math/AABB.h"
#include "Runtime/Math/int3_storage.h"

#include <span>

/// The shape of a cell, and the way in which cells lie beside each other. Known to data and scripts by number.
enum GridCellLayout : int32_t
{
    kRectangleCells = 0,
    kHexagonCells = 1,       ///< with a corner at the top; each second row is shifted by half a cell
    kIsometricCells = 2,     ///< diamonds: x runs to the upper right, y to the upper left
    kIsometricZAsYCells = 3, ///< the same, and z raises a cell along y
    kGridCellLayoutCount = 4 ///< other numbers count as rectangles
};

/// Which axes of the grid run along x, y and z of the local space. Known to data and scripts by number; any other
/// number leaves the axes as they are.
enum GridCellSwizzle : int32_t
{
    kSwizzleXYZ = 0,
    kSwizzleXZY = 1,
    kSwizzleYXZ = 2,
    kSwizzleYZX = 3,
    kSwizzleZXY = 4,
    kSwizzleZYX = 5,
    kGridCellSwizzleCount = 6
};

Vector3f SwizzleGridVector(GridCellSwizzle swizzle, const Vector3f& v);
Vector3f InverseSwizzleGridVector(GridCellSwizzle swizzle, const Vector3f& v);

constexpr Vector3f ToVector3f(const int3_storage& cell)
{
    return Vector3f(float(cell.x), float(cell.y), float(cell.z));
}

/// An endless arrangement of cells, and where they lie in the local space.
///
///     const Vector3f corner = grid.GetCells().CellToLocal({2, 3, 0});
///
/// "Interpolated" cells have fractions: the place between one cell and the next. Plain values; any thread may ask.
struct GridCells
{
    Vector3f CellToLocal(const Vector3f& interpolatedCell) const;
    Vector3f CellToLocal(const int3_storage& cell) const { return CellToLocal(ToVector3f(cell)); }
    /// A place within the cell at the origin, which ends where the gap begins.
    Vector3f GetPlaceInCell(const Vector3f& fraction) const;
    /// Finds the place in cells. It is 0 along axes on which cells have no size.
    Vector3f LocalToCellInterpolated(const Vector3f& local) const;
    /// Finds the cell in which the place lies. `origin` is that of the space from which the place was brought here.
    int3_storage LocalToCell(const Vector3f& local, const Vector3f& origin = Vector3f::kZero) const;

    /// A box as large as a cell without the gap, around the point where CellToLocal puts it.
    AABB GetBoundsLocal(const int3_storage& cell) const;
    /// The box around a block of cells.
    AABB GetBoundsLocal(const Vector3f& origin, const Vector3f& size) const;

    /// The corners of a cell, clockwise, relative to the point where CellToLocal puts it. They are counted in cells:
    /// size, gap and swizzle don't matter.
    std::span<const Vector3f> GetCellShape() const;
    Vector3f GetCellCenter() const; ///< relative to the same point, in cells

    Vector3f cellSize = Vector3f::kOne;
    Vector3f cellGap = Vector3f::kZero;
    GridCellLayout layout = kRectangleCells;
    GridCellSwizzle swizzle = kSwizzleXYZ;

private:
    Vector3f GetPlace(const Vector3f& interpolatedCell) const; ///< before the axes are swizzled
    Vector3f GetBlockSize(const Vector3f& size) const;
    Vector3f GetBlockMin(const Vector3f& origin, const Vector3f& size) const;
};
