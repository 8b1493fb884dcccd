/*
 * Divides space into Delaunay tetrahedra by inserting points one at a time, with exact
 * whole-number tests for sides and spheres. The steps of Build depend on their order: Round fills
 * the grid from which the others measure, MakeFirstCell gives the search a cell to start from, and
 * SortPoints keeps the searches short. Insert then changes the cells, their marks and the free
 * list together. Until DropFlatSurfaceCells packs and renumbers the cells, the array may hold dead
 * ones.
 */
#include "Runtime/Lighting/LightProbes/DelaunayCells.h"

#include <bit>
#include <cmath>

// Points are inserted one after the other: the cells whose spheres hold the new point make room, and the hole is filled
// with cells between its walls and the point. A cell beyond each triangle of the surface has the far side as its fourth
// corner, so that points outside are no special case.

static constexpr int kGridBits = 22; // what fits the arithmetic below
// Serves twice: as the first corner of a dead cell, and as the mark of a cell that no point has
// visited. Another corner of a dead cell may still be kBeyond, so test for kUnused before IsOuter.
static constexpr int32_t kUnused = -2;
static constexpr float kFarthest = 1e6F; // one point far beyond would make the grid too coarse for all others

bool DelaunayCells::Build(const dynamic_array<Vector3f>& points)
{
    Round(points);
    if (!MakeFirstCell())
        return false;
    SortPoints();
    for (const int32_t point : m_Order)
        Insert(point);
    DropFlatSurfaceCells();
    return !m_Cells.empty();
}

static bool IsInReach(const Vector3f& point)
{
    // Comparisons with NaN are false, so NaN is turned away here as well. Written as a negated
    // "greater than", the test would let it in.
    return std::abs(point.x) <= kFarthest && std::abs(point.y) <= kFarthest && std::abs(point.z) <= kFarthest;
}

void DelaunayCells::Round(const dynamic_array<Vector3f>& points)
{
    Vector3f low = Vector3f::kInfinity, high = -Vector3f::kInfinity;
    m_Order.clear();
    for (size_t i = 0; i < points.size(); ++i)
        if (IsInReach(points[i]))
        {
            low = Min(low, points[i]);
            high = Max(high, points[i]);
            m_Order.push_back(int32_t(i));
        }
    // Sized for all points, so that corners are the caller's own numbers. Points out of reach are
    // missing from m_Order and therefore get no cells.
    m_Grid.clear();
    m_Grid.resize(points.size());
    m_RoundedPoints.clear();
    m_RoundedPoints.resize(points.size(), Vector3f::kZero);
    m_Origin = m_Order.empty() ? Vector3f::kZero : low;

    double extent = 0;
    for (int axis = 0; axis < 3 && !m_Order.empty(); ++axis)
        extent = std::max(extent, double(high[axis]) - double(low[axis]));
    // frexp gives the power of two above the extent, so coordinates run from 0 to at most 2^22.
    // With an extent of 10 the exponent is 4 and the scale 2^18, which puts the farthest point at
    // 2,621,440 of 4,194,304. Such numbers also fit the 24 bits of a float. An extent of 0 gives
    // exponent 0, and all points fall on one place.
    int exponent;
    std::frexp(extent, &exponent);
    const double scale = std::ldexp(1.0, kGridBits - exponent); // a power of two keeps regular grids regular
    for (const int32_t i : m_Order)
    {
        int64_t cell[3];
        for (int axis = 0; axis < 3; ++axis)
        {
            cell[axis] = std::llrint((double(points[i][axis]) - double(low[axis])) * scale);
            m_RoundedPoints[i][axis] = float(double(cell[axis]) / scale); // exactly
        }
        m_Grid[i] = {cell[0], cell[1], cell[2]};
    }
}

/// Neighbours in space follow each other, so that the next cell is never far. But first come a few from everywhere,
/// then twice as many, and so on: else the cells would grow out of one corner, long and thin.
void DelaunayCells::SortPoints()
{
    struct Place
    {
        uint32_t round;
        uint64_t key;
        int32_t point;
    };
    dynamic_array<Place> places(kMemTempAlloc);
    places.reserve(m_Order.size());
    for (const int32_t i : m_Order)
    {
        uint64_t key = 0;
        // Interleaves the bits of the three axes, highest first, so that points with similar keys
        // are close in space. 21 bits per axis make 63, which fits the key; the lowest bit is left
        // out.
        for (int bit = kGridBits - 1; bit > 0; --bit)
            key = key << 3 | (m_Grid[i].x >> bit & 1) << 2 | (m_Grid[i].y >> bit & 1) << 1 | (m_Grid[i].z >> bit & 1);
        // Multiplying scatters the numbers, so about half of the points have no leading zero, a
        // quarter have one, and so on; the rarest go first. Point 1 becomes 0x9E3779B1 and gets
        // round 0, the last. Point 0 would have 32 zeros, but the added 1 makes it 31.
        places.push_back({uint32_t(std::countl_zero(uint32_t(i) * 2654435761U | 1)), key, i});
    }
    std::sort(places.begin(), places.end(),
              [](const Place& a, const Place& b) { return a.round != b.round ? a.round > b.round : a.key < b.key; });
    for (size_t i = 0; i < places.size(); ++i)
        m_Order[i] = places[i].point;
}

// --- Decisions ---

/// Six times the volume, with a sign.
DelaunayCells::Wide DelaunayCells::GetVolume(const int32_t (&corners)[4]) const
{
    // Differences of up to 2^22 keep the inner products within 2^45, which fits 64 bits. The third
    // factor can bring a term to 2^67, hence Wide.
    const GridPoint &a = m_Grid[corners[0]], &b = m_Grid[corners[1]], &c = m_Grid[corners[2]], &d = m_Grid[corners[3]];
    const int64_t ax = a.x - d.x, ay = a.y - d.y, az = a.z - d.z;
    const int64_t bx = b.x - d.x, by = b.y - d.y, bz = b.z - d.z;
    const int64_t cx = c.x - d.x, cy = c.y - d.y, cz = c.z - d.z;
    return Wide(ax) * (by * cz - bz * cy) - Wide(ay) * (bx * cz - bz * cx) + Wide(az) * (bx * cy - by * cx);
}

// Inner cells have a volume above 0. With the point in place of a corner, the result is above 0 on
// that corner's side of the opposite face, 0 in its plane and below 0 beyond it.
DelaunayCells::Wide DelaunayCells::GetVolumeWith(const Cell& cell, int side, int32_t point) const
{
    int32_t corners[4];
    std::copy_n(cell.corners, 4, corners);
    corners[side] = point;
    return GetVolume(corners);
}

/// Three of the rows, each a place relative to the point.
template <class Number>
static Number GetMinor(const int64_t (&rows)[4][4], int a, int b, int c)
{
    // The areas stay within 2^45, which a double holds exactly too, so the rough version starts to
    // round only after them.
    const auto area = [&](int i, int k) { return rows[i][0] * rows[k][1] - rows[i][1] * rows[k][0]; };
    return Number(rows[a][2]) * Number(area(b, c)) - Number(rows[b][2]) * Number(area(a, c)) +
           Number(rows[c][2]) * Number(area(a, b));
}

// The sign of a determinant decides, and it means "inside" only if the cell's volume is above 0.
// Doubles settle the clear cases, and the slower whole numbers the close ones.
bool DelaunayCells::IsInSphere(const int32_t (&corners)[4], int32_t point) const
{
    int64_t rows[4][4];
    for (int i = 0; i < 4; ++i)
    {
        const GridPoint &corner = m_Grid[corners[i]], &center = m_Grid[point];
        const int64_t x = corner.x - center.x, y = corner.y - center.y, z = corner.z - center.z;
        rows[i][0] = x;
        rows[i][1] = y;
        rows[i][2] = z;
        rows[i][3] = x * x + y * y + z * z;
    }
    // The sum stays below 2^117, and a double keeps 53 bits of it, so a single rounding is off by
    // about 2^64 at most. The same bound shows that the exact sum fits Wide. Both depend on
    // kGridBits.
    constexpr double kUncertain = 0x1p70; // more than rounding can do
    const double rough =
        -double(rows[0][3]) * GetMinor<double>(rows, 1, 2, 3) + double(rows[1][3]) * GetMinor<double>(rows, 0, 2, 3) -
        double(rows[2][3]) * GetMinor<double>(rows, 0, 1, 3) + double(rows[3][3]) * GetMinor<double>(rows, 0, 1, 2);
    if (std::abs(rough) > kUncertain)
        return rough > 0;

    // Each part is the weight of one squared distance. The fifth belongs to the point itself and
    // is minus the sum of the others, which is minus the volume of the cell.
    Wide parts[5] = {-GetMinor<Wide>(rows, 1, 2, 3), GetMinor<Wide>(rows, 0, 2, 3), -GetMinor<Wide>(rows, 0, 1, 3),
                     GetMinor<Wide>(rows, 0, 1, 2), 0};
    Wide sum = 0;
    for (int i = 0; i < 4; ++i)
    {
        sum += parts[i] * rows[i][3];
        parts[4] -= parts[i];
    }
    if (sum != 0)
        return sum > 0;
    // All five lie on one sphere. The one with the highest number counts as lying a little outside, so that all cells
    // agree.
    const int32_t numbers[5] = {corners[0], corners[1], corners[2], corners[3], point};
    // Pushing a place outwards a little changes the sum by its part alone. A part of 0 has no say,
    // so the next lower number decides. As the fifth part is not 0 unless the cell is flat, the
    // loop finds an answer for other cells.
    int order[5] = {0, 1, 2, 3, 4};
    std::sort(order, order + 5, [&](int a, int b) { return numbers[a] > numbers[b]; });
    for (const int i : order)
        if (parts[i] != 0)
            return parts[i] > 0;
    return false;
}

bool DelaunayCells::Conflicts(int32_t index, int32_t point) const
{
    const Cell& cell = m_Cells[index];
    const int open = cell.GetOpenSide();
    if (open == 4)
        return IsInSphere(cell.corners, point);
    // An outer cell stands for the whole space beyond its triangle. A point in the plane of the
    // triangle conflicts if it lies within the circle around it, and there the sphere of the inner
    // neighbour gives the same answer.
    const Wide volume = GetVolumeWith(cell, open, point);
    return volume != 0 ? volume > 0 : Conflicts(cell.neighbors[open], point);
}

// Walks from the cell made last towards the point, each time through a face that has the point on
// its far side.
int32_t DelaunayCells::FindConflict(int32_t point)
{
    int32_t current = m_LastCell;
    for (uint32_t step = 0;; ++step)
    {
        if (const int open = m_Cells[current].GetOpenSide(); open < 4)
        {
            // The walk may start in an outer cell that is on the wrong side of the surface. It
            // then goes back in through the triangle.
            if (Conflicts(current, point))
                return current;
            current = m_Cells[current].neighbors[open];
        }
        int32_t next = -1;
        // The top two bits choose the side: steps 0 to 3 begin with sides 0, 2, 0 and 3.
        const uint32_t first = step * 2654435761U >> 30; // always the same side first might lead in circles
        for (uint32_t i = 0; i < 4 && next < 0; ++i)
            if (const int side = (first + i) & 3; GetVolumeWith(m_Cells[current], side, point) < 0)
                next = m_Cells[current].neighbors[side];
        // No face has the point beyond it, so the cell contains it, and so does its sphere.
        if (next < 0)
            return current;
        current = next;
    }
}

// --- Making cells ---

/// Makes neighbours of cells that share an edge besides a common corner.
class DelaunayCells::EdgeLinks
{
public:
    // Each cell adds three edges, and two cells share one, so at most a quarter of the table fills
    // up and a search always meets an empty place. Four cells give 25, rounded up to 32 places,
    // for 6 edges. The power of two is needed for the mask.
    EdgeLinks(dynamic_array<Cell>& cells, size_t cellCount)
        : m_Cells(cells), m_Open(std::bit_ceil(cellCount * 6 + 1), Edge{}, kMemTempAlloc)
    {
    }

    void Add(int32_t cell, int commonSide)
    {
        // The face opposite the common corner is the wall itself, which the caller links.
        for (int side = 0; side < 4; ++side)
        {
            if (side == commonSide)
                continue;
            int32_t corners[2];
            int count = 0;
            for (int i = 0; i < 4; ++i)
                if (i != side && i != commonSide)
                    corners[count++] = m_Cells[cell].corners[i];
            // Sorting gives both cells the same key. kBeyond can only be the lower one, and the
            // cast keeps its sign out of the upper half: corners 0 and kBeyond make 0xFFFFFFFF.
            const auto [low, high] = std::minmax(corners[0], corners[1]);
            Link(uint64_t(high) << 32 | uint32_t(low), cell, side);
        }
    }

private:
    struct Edge
    {
        uint64_t key = 0;  ///< two different corners: never 0
        int32_t cell = -1; ///< -1: both of its cells are linked
        int32_t side = 0;
    };

    void Link(uint64_t key, int32_t cell, int side)
    {
        const size_t mask = m_Open.size() - 1;
        size_t place = (key * 0x9E3779B97F4A7C15ULL >> 32) & mask;
        while (m_Open[place].key != 0 && m_Open[place].key != key)
            place = (place + 1) & mask;
        Edge& edge = m_Open[place];
        if (edge.cell < 0)
        {
            edge = {key, cell, side};
            return;
        }
        m_Cells[cell].neighbors[side] = edge.cell;
        m_Cells[edge.cell].neighbors[edge.side] = cell;
        // The key stays. An emptied place would end the search too early for keys that were stored
        // behind it.
        edge.cell = -1;
    }

    dynamic_array<Cell>& m_Cells;
    dynamic_array<Edge> m_Open;
};

void DelaunayCells::Insert(int32_t point)
{
    // Of points at one place, the one with the lowest number stays. A higher number conflicts with
    // nothing and is skipped, while a lower one conflicts with the cells around the other and
    // replaces it.
    const int32_t start = FindConflict(point);
    if (!Conflicts(start, point))
        return; // there is one at this place already
    struct Wall
    {
        int32_t cell;
        int32_t side;
    };
    dynamic_array<Wall> walls(kMemTempAlloc);
    m_Cavity.clear();
    m_Cavity.push_back(start);
    // A mark counts only for the point that set it, so nothing has to be cleared between points.
    m_Marks[start] = point;
    for (size_t i = 0; i < m_Cavity.size(); ++i)
        for (int side = 0; side < 4; ++side)
        {
            const int32_t neighbor = m_Cells[m_Cavity[i]].neighbors[side];
            if (m_Marks[neighbor] == point)
                continue;
            // A neighbour that stays is not marked, because it can border the cavity with several
            // faces, and each needs a wall.
            if (!Conflicts(neighbor, point))
            {
                walls.push_back({m_Cavity[i], side});
                continue;
            }
            m_Marks[neighbor] = point;
            m_Cavity.push_back(neighbor);
        }

    EdgeLinks links(m_Cells, walls.size());
    for (const auto [old, side] : walls)
    {
        // Replacing one corner keeps the order of the others, so the volume stays above 0. The
        // neighbour behind the wall is right already; the other three are stale until the links
        // set them.
        Cell cell = m_Cells[old];
        cell.corners[side] = point;
        int32_t made = int32_t(m_Cells.size());
        if (m_Free.empty())
        {
            m_Cells.push_back(cell);
            m_Marks.push_back(kUnused);
        }
        else
        {
            made = m_Free.back();
            m_Free.pop_back();
            m_Cells[made] = cell;
            m_Marks[made] = kUnused;
        }
        int32_t(&outside)[4] = m_Cells[cell.neighbors[side]].neighbors;
        *std::find(outside, outside + 4, old) = made;
        links.Add(made, side);
        m_LastCell = made;
    }
    // The old cells are given up only now, because the walls were still copied from them. Freed
    // earlier, they could have been overwritten by new cells.
    for (const int32_t cell : m_Cavity)
    {
        m_Cells[cell].corners[0] = kUnused;
        m_Free.push_back(cell);
    }
}

bool DelaunayCells::MakeFirstCell()
{
    int32_t corners[4] = {};
    int count = 0;
    for (const int32_t i : m_Order)
    {
        const GridPoint &origin = m_Grid[corners[0]], &point = m_Grid[i];
        const auto from = [&](const GridPoint& p) { return GridPoint{p.x - origin.x, p.y - origin.y, p.z - origin.z}; };
        bool isUseful = true;
        if (count == 1)
        {
            const GridPoint a = from(point);
            isUseful = (a.x | a.y | a.z) != 0;
        }
        else if (count == 2)
        {
            const GridPoint a = from(m_Grid[corners[1]]), b = from(point);
            isUseful = a.y * b.z != a.z * b.y || a.z * b.x != a.x * b.z || a.x * b.y != a.y * b.x;
        }
        // A useless point leaves the count as it is, so the next one overwrites it. Wanted are a
        // second point elsewhere, a third off their line and a fourth off their plane.
        corners[count] = i;
        if (count == 3)
            isUseful = GetVolume(corners) != 0;
        count += isUseful;
        if (count == 4)
            break;
    }
    if (count < 4)
        return false;
    if (GetVolume(corners) < 0)
        std::swap(corners[0], corners[1]);

    m_Cells.clear();
    m_Cells.push_back({{corners[0], corners[1], corners[2], corners[3]}, {1, 2, 3, 4}});
    for (int side = 0; side < 4; ++side)
    {
        // The copied neighbours already fit: outer cell k + 1 lies behind side k, and any two
        // outer cells touch. For side 0, the neighbours {1, 2, 3, 4} become {0, 2, 3, 4}, and
        // after the swap {0, 3, 2, 4}.
        Cell outer = m_Cells[0];
        outer.corners[side] = kBeyond;
        outer.neighbors[side] = 0;
        const int a = (side + 1) & 3, b = (side + 2) & 3; // with a point beyond the face, the volume is above 0
        std::swap(outer.corners[a], outer.corners[b]);
        std::swap(outer.neighbors[a], outer.neighbors[b]);
        m_Cells.push_back(outer);
    }
    m_Marks.assign(m_Cells.size(), kUnused);
    m_Free.clear();
    m_LastCell = 0;
    return true;
}

// --- The surface ---

bool DelaunayCells::IsFlat(const Cell& cell) const
{
    // Relative to the cube of the longest edge, so size does not matter. With an edge of 1,000
    // steps the limit is 10,000, while a regular tetrahedron has about 707 million.
    constexpr double kFlat = 1e-5;
    double longest = 0;
    for (int i = 0; i < 4; ++i)
        for (int k = 0; k < i; ++k)
        {
            const GridPoint &a = m_Grid[cell.corners[i]], &b = m_Grid[cell.corners[k]];
            longest = std::max(longest, std::hypot(double(a.x - b.x), double(a.y - b.y), double(a.z - b.z)));
        }
    return std::abs(double(GetVolume(cell.corners))) < kFlat * longest * longest * longest;
}

/// A side of a turned grid is not quite a plane. What lies between it and the surface is all but empty, and would trap
/// those who walk from cell to cell.
void DelaunayCells::DropFlatSurfaceCells()
{
    const int32_t cellCount = int32_t(m_Cells.size());
    dynamic_array<bool> isGone(cellCount, false, kMemTempAlloc);
    dynamic_array<int32_t> surface(kMemTempAlloc);
    for (int32_t i = 0; i < cellCount; ++i)
        if (m_Cells[i].corners[0] == kUnused)
        {
            isGone[i] = true;
        }
        else if (m_Cells[i].IsOuter())
        {
            isGone[i] = true;
            surface.push_back(i);
        }
    // Works inwards from the surface. A flat cell that is not reached this way stays, since
    // dropping it would leave a hole inside.
    while (!surface.empty())
    {
        const int32_t cell = surface.back();
        surface.pop_back();
        for (const int32_t neighbor : m_Cells[cell].neighbors)
            if (!isGone[neighbor] && IsFlat(m_Cells[neighbor]))
            {
                isGone[neighbor] = true;
                surface.push_back(neighbor);
            }
    }

    dynamic_array<int32_t> numbers(cellCount, -1, kMemTempAlloc);
    dynamic_array<Cell> left;
    size_t openSides = 0;
    for (int32_t i = 0; i < cellCount; ++i)
        if (!isGone[i])
        {
            numbers[i] = int32_t(left.size());
            left.push_back(m_Cells[i]);
            openSides += std::count_if(m_Cells[i].neighbors, m_Cells[i].neighbors + 4,
                                       [&](int32_t neighbor) { return isGone[neighbor]; });
        }
    const int32_t innerCount = int32_t(left.size());
    left.reserve(left.size() + openSides);
    EdgeLinks links(left, openSides);
    // The array grows in this loop, so the count of inner cells is taken beforehand. A neighbour
    // that is gone has the number -1, and an outer cell takes its place.
    for (int32_t i = 0; i < innerCount; ++i)
        for (int side = 0; side < 4; ++side)
        {
            int32_t& neighbor = left[i].neighbors[side];
            neighbor = numbers[neighbor];
            if (neighbor >= 0)
                continue;
            neighbor = int32_t(left.size());
            // The corners stay in the places they have in the inner cell. They are not swapped as
            // in MakeFirstCell, so no more points can be inserted into the result.
            Cell outer = left[i];
            outer.corners[side] = kBeyond;
            outer.neighbors[side] = i;
            left.push_back(outer);
            links.Add(int32_t(left.size()) - 1, side);
        }
    m_Cells = std::move(left);
}
