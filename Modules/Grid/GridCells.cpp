/*
 * Converts between cells of a grid and local positions, for rectangular, hexagonal and isometric
 * layouts, and works out the boxes around blocks of cells. The layouts are computed in an
 * unswizzled space: GetPlace goes from cell to place, and the swizzle comes last on the way out
 * and first on the way back. LocalToCellInterpolated undoes GetPlace and keeps fractions;
 * LocalToCell then picks the whole cell. Cell size plus gap makes the step from one cell to the
 * next.
 */
#include "Modules/Grid/GridCells.h"

#include <algorithm>
#include <cmath>
#include <limits>

Vector3f SwizzleGridVector(GridCellSwizzle swizzle, const Vector3f& v)
{
    switch (swizzle)
    {
    case kSwizzleXZY:
        return Vector3f(v.x, v.z, v.y);
    case kSwizzleYXZ:
        return Vector3f(v.y, v.x, v.z);
    case kSwizzleYZX:
        return Vector3f(v.y, v.z, v.x);
    case kSwizzleZXY:
        return Vector3f(v.z, v.x, v.y);
    case kSwizzleZYX:
        return Vector3f(v.z, v.y, v.x);
    default:
        return v;
    }
}

// YZX turns (1, 2, 3) into (2, 3, 1), and ZXY turns that back into (1, 2, 3).
Vector3f InverseSwizzleGridVector(GridCellSwizzle swizzle, const Vector3f& v)
{
    // Only these two are not their own inverse.
    return SwizzleGridVector(swizzle == kSwizzleYZX ? kSwizzleZXY : swizzle == kSwizzleZXY ? kSwizzleYZX : swizzle, v);
}

namespace
{
/// Turns a number into a whole one, even if it is too large for any cell.
int32_t ToWhole(float value)
{
    // This is 2^31, which a float holds exactly, unlike INT32_MAX. A cast from outside the range
    // is undefined, and NaN fails both comparisons, so these give INT32_MIN.
    constexpr float kEnd = 2147483648;
    return value >= -kEnd && value < kEnd ? int32_t(value) : INT32_MIN;
}

int3_storage ToWhole(const Vector3f& v)
{
    return {ToWhole(v.x), ToWhole(v.y), ToWhole(v.z)};
}

/// Returns 1 in the rows that are shifted.
float GetParity(float row)
{
    // The lowest bit is also set in negative odd numbers, so row -1 is shifted like row 1.
    return float(ToWhole(row) & 1);
}

float DivideStep(float value, float step)
{
    constexpr float kShortestStep = 0.00001F;
    // An axis with no step has no cells to tell apart: 0 instead of infinity or NaN.
    return std::abs(step) < kShortestStep ? 0 : value / step;
}

Vector3f DivideStep(const Vector3f& value, const Vector3f& step)
{
    return Vector3f(DivideStep(value.x, step.x), DivideStep(value.y, step.y), DivideStep(value.z, step.z));
}

Vector3f Floor(const Vector3f& v)
{
    return Vector3f(std::floor(v.x), std::floor(v.y), std::floor(v.z));
}

float GetReach(const Vector3f& v)
{
    return std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)});
}

/// The distance from one row to the next, as a part of a cell's height. Hexagons reach into each other's rows.
constexpr float kHexagonRowHeight = 0.75F;

/// The nearest hexagon. Its three axes, of which two would do, add up to 0, and the one with the largest error gives
/// way.
int3_storage FindHexagon(const Vector3f& interpolatedCell)
{
    const float row = interpolatedCell.y;
    // Takes the rows' shift out, so that the axes are straight. LocalToCellInterpolated subtracted
    // the same parity, so it cancels out. Cell (2, 3) has column 2 - (3 - 1) / 2 = 1, and the
    // return line adds that 1 again.
    const float column = interpolatedCell.x - (row - GetParity(row)) * 0.5F;
    float q = std::nearbyint(column), r = std::nearbyint(row), s = std::nearbyint(-column - row);
    const float errorQ = std::abs(q - column), errorR = std::abs(r - row), errorS = std::abs(s + column + row);
    // Rounding each axis alone can break the sum of 0, so the worst one is computed from the
    // others. If that is s, nothing needs doing, as s isn't returned.
    if (errorQ > errorS && errorQ > errorR)
        q = -s - r;
    else if (errorS <= errorR)
        r = -q - s;
    return ToWhole(Vector3f(q + (r - GetParity(r)) * 0.5F, r, std::floor(interpolatedCell.z + 0.5F)));
}
} // namespace

Vector3f GridCells::GetPlace(const Vector3f& c) const
{
    const Vector3f step = cellSize + cellGap;
    switch (layout)
    {
    case kHexagonCells:
        // With size 1 and no gap, cell (0, 1) is at (0.5, 0.75). The overlap shortens the height
        // only, not the gap.
        return Vector3f((c.x + GetParity(c.y) * 0.5F) * step.x, c.y * (kHexagonRowHeight * cellSize.y + cellGap.y),
                        c.z * step.z);
    case kIsometricCells:
        // One cell along x goes half a step right and up, one along y half a step left and up.
        return Vector3f((c.x - c.y) * 0.5F * step.x, (c.x + c.y) * 0.5F * step.y, c.z * step.z);
    case kIsometricZAsYCells:
        return Vector3f((c.x - c.y) * 0.5F * step.x, (c.x + c.y + cellSize.z * c.z) * 0.5F * step.y, c.z * step.z);
    default:
        return Scale(step, c);
    }
}

Vector3f GridCells::CellToLocal(const Vector3f& interpolatedCell) const
{
    return SwizzleGridVector(swizzle, GetPlace(interpolatedCell));
}

Vector3f GridCells::GetPlaceInCell(const Vector3f& fraction) const
{
    // The fraction is of the cell without its gap, while CellToLocal multiplies by the step. With
    // size 1 and gap 1, a half becomes 0.25 cells, which is 0.5 again in local units.
    return CellToLocal(DivideStep(Scale(fraction, cellSize), cellSize + cellGap));
}

Vector3f GridCells::LocalToCellInterpolated(const Vector3f& local) const
{
    const Vector3f step = cellSize + cellGap, place = InverseSwizzleGridVector(swizzle, local);
    switch (layout)
    {
    case kHexagonCells:
    {
        // The row comes first, because its parity decides how far the column is shifted.
        const float row = DivideStep(place.y, kHexagonRowHeight * cellSize.y + cellGap.y);
        return Vector3f(DivideStep(place.x - GetParity(row) * 0.5F * step.x, step.x), row, DivideStep(place.z, step.z));
    }
    case kIsometricCells:
    case kIsometricZAsYCells:
    {
        const Vector3f t = DivideStep(place, Vector3f(0.5F * step.x, 0.5F * step.y, step.z));
        const float height = t.y - (layout == kIsometricZAsYCells ? cellSize.z * t.z : 0);
        // t.x is x - y and height is x + y, so half their sum and half their difference give the
        // cell. Place (0.5, 0.5) with step 1 gives (1, 0).
        return Vector3f((height + t.x) * 0.5F, (height - t.x) * 0.5F, t.z);
    }
    default:
        return DivideStep(place, step);
    }
}

int3_storage GridCells::LocalToCell(const Vector3f& local, const Vector3f& origin) const
{
    const Vector3f cell = LocalToCellInterpolated(local);
    if (layout == kHexagonCells)
        return FindHexagon(cell);
    // Just below a whole number counts as that number: rounding puts corners there, and farther below when far out.
    constexpr float kClose = 0.00001F, kFarthest = 0.01F, kRounding = 4 * std::numeric_limits<float>::epsilon();
    // The origin counts as well, since a position near a distant origin carries that distance's
    // rounding. A reach of 1000 gives a tolerance of about 0.0005.
    const float reach = GetReach(cell) + GetReach(LocalToCellInterpolated(origin));
    const float tolerance = std::min(kClose + kRounding * reach, kFarthest);
    // Rounding down must come before the cast, which cuts towards 0 and would put -0.5 into cell 0
    // instead of -1.
    return ToWhole(Floor(cell + Vector3f(tolerance, tolerance, tolerance)));
}

// --- Boxes ---

Vector3f GridCells::GetBlockSize(const Vector3f& size) const
{
    const Vector3f step = cellSize + cellGap;
    const float middle = (size.x + size.y) * 0.5F;
    switch (layout)
    {
    case kHexagonCells:
        // From two rows on, a shifted row adds half a cell to the width. Three rows are 2 * 0.75 +
        // 1 = 2.5 cells high.
        return size.y > 1 ? Scale(step, Vector3f(size.x + 0.5F, (size.y - 1) * kHexagonRowHeight + 1, size.z))
                          : Scale(step, size);
    case kIsometricCells:
        return Scale(step, Vector3f(middle, middle, size.z));
    case kIsometricZAsYCells:
        return Scale(step, Vector3f(middle, middle + cellSize.z * (size.z - 1), size.z));
    default:
        return Scale(step, size);
    }
}

Vector3f GridCells::GetBlockMin(const Vector3f& origin, const Vector3f& size) const
{
    const Vector3f step = cellSize + cellGap, place = GetPlace(origin);
    switch (layout)
    {
    case kHexagonCells:
        // A hexagon's place is its middle, hence the half. If the first row is a shifted one, the
        // next row begins another half cell to the left.
        return place - Scale(step, Vector3f(size.y > 1 && GetParity(origin.y) != 0 ? 1 : 0.5F, 0.5F, 0));
    case kIsometricCells:
    case kIsometricZAsYCells:
        // The leftmost corner belongs to the last cell along y, as each of these goes half a step
        // left.
        return place - Vector3f(step.x * size.y * 0.5F, 0, 0);
    default:
        return place;
    }
}

AABB GridCells::GetBoundsLocal(const int3_storage& cell) const
{
    return AABB(CellToLocal(cell), SwizzleGridVector(swizzle, cellSize * 0.5F));
}

AABB GridCells::GetBoundsLocal(const Vector3f& origin, const Vector3f& size) const
{
    // A swizzle only swaps axes, so sizes stay positive. The box is given by its centre, which is
    // the smallest corner plus the extent.
    const Vector3f extent = SwizzleGridVector(swizzle, GetBlockSize(size) * 0.5F);
    return AABB(SwizzleGridVector(swizzle, GetBlockMin(origin, size)) + extent, extent);
}

std::span<const Vector3f> GridCells::GetCellShape() const
{
    static constexpr Vector3f kRectangle[] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
    static constexpr Vector3f kDiamond[] = {{0, 0, 0}, {-0.5F, 0.5F, 0}, {0, 1, 0}, {0.5F, 0.5F, 0}};
    static constexpr Vector3f kHexagon[] = {{0, 0.5F, 0},  {0.5F, 0.25F, 0},   {0.5F, -0.25F, 0},
                                            {0, -0.5F, 0}, {-0.5F, -0.25F, 0}, {-0.5F, 0.25F, 0}};
    switch (layout)
    {
    case kHexagonCells:
        return kHexagon;
    case kIsometricCells:
    case kIsometricZAsYCells:
        return kDiamond;
    default:
        return kRectangle;
    }
}

Vector3f GridCells::GetCellCenter() const
{
    // In cells, not local units: in the isometric layout, (0.5, 0.5) is placed at x = 0 and half a
    // step up, the middle of the diamond.
    return layout == kHexagonCells ? Vector3f::kZero : Vector3f(0.5F, 0.5F, 0.5F);
}
