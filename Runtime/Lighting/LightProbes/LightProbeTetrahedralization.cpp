/*
 * Builds the cells between light probes from their positions, with all that the search for a place
 * needs. DelaunayCells supplies corners and neighbors, which are turned into stored cells. Outer
 * cells then get their matrices, which depend on the hull rays, and those in turn on how the outer
 * triangles are wound. Lastly the cell around the mean position becomes the first, which changes
 * cell numbers. Math is done in doubles, relative to an origin, and narrowed when stored.
 */
#include "Runtime/Lighting/LightProbes/LightProbeTetrahedralization.h"

#include "Runtime/Lighting/LightProbes/DelaunayCells.h"
#include "Runtime/Lighting/LightProbes/LightProbeInterpolation.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Double3.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace
{
// Matrices of flat cells are large: a float's precision would turn some of them inside out.

void SetRow(Matrix3x4f& matrix, int row, const Double3& linear, double constant)
{
    // The matrix is kept by columns, so one row is spread over all four.
    matrix.columns[0][row] = float(linear.x);
    matrix.columns[1][row] = float(linear.y);
    matrix.columns[2][row] = float(linear.z);
    matrix.columns[3][row] = float(constant);
}

// Does all its work in the constructor. It holds references to the data and to the points of the
// DelaunayCells, so both must outlive it.
class Tetrahedralization
{
public:
    Tetrahedralization(LightProbeData& data, const DelaunayCells& cells)
        : m_Cells(data.m_Tetrahedralization.m_Tetrahedra)
        , m_HullRays(data.m_Tetrahedralization.m_HullRays)
        , m_Points(cells.GetPoints())
        , m_Origin(cells.GetOrigin())
    {
        m_Cells.clear();
        m_Cells.reserve(cells.GetCells().size());
        // One cell is added for each source cell, in the same order, so the source's neighbor
        // numbers stay right. An outer cell looks up its inner neighbor in m_Cells, so that one
        // must come earlier.
        for (const DelaunayCells::Cell& cell : cells.GetCells())
            m_Cells.push_back(cell.IsOuter() ? MakeOuterCell(cell) : MakeInnerCell(cell));
        CalculateHullRays();
        for (Tetrahedron& cell : m_Cells)
            if (cell.IsOuter())
                CalculateOuterMatrix(cell);
    }

private:
    Tetrahedron MakeInnerCell(const DelaunayCells::Cell& source) const
    {
        Tetrahedron cell;
        std::copy_n(source.corners, 4, cell.indices);
        std::copy_n(source.neighbors, 4, cell.neighbors);
        const Double3 last = GetPoint(cell.indices[3]);
        const Double3 edges[] = {GetPoint(cell.indices[0]) - last, GetPoint(cell.indices[1]) - last,
                                 GetPoint(cell.indices[2]) - last};
        // This is six times the cell's signed volume. The rows below have the same sign, so either
        // winding gives the same weights. With edges along the axes, each of length 1, the matrix
        // is the identity, and an offset of (0.2, 0.3, 0.1) gives the weights 0.2, 0.3, 0.1 and
        // 0.4.
        const double volume = Dot(edges[0], Cross(edges[1], edges[2]));
        for (int i = 0; i < 3; ++i)
            SetRow(cell.matrix, i, Cross(edges[(i + 1) % 3], edges[(i + 2) % 3]) * (1 / volume), 0);
        return cell;
    }

    /// The corners go around so that the triangle faces outwards.
    Tetrahedron MakeOuterCell(const DelaunayCells::Cell& source) const
    {
        Tetrahedron cell;
        // A negative index makes IsOuter true from now on. CalculateOuterMatrix decides later
        // which of the two markers stays.
        cell.indices[3] = Tetrahedron::kOuterCubic;
        int count = 0;
        for (int i = 0; i < 4; ++i)
        {
            // The inner cell always goes to the fourth place, where a weight of -1 leads the
            // search. Corners 7, beyond, 4, 9 become 7, 4, 9, each with its own neighbor.
            if (source.corners[i] == DelaunayCells::kBeyond)
            {
                cell.neighbors[3] = source.neighbors[i];
                continue;
            }
            cell.indices[count] = source.corners[i];
            cell.neighbors[count++] = source.neighbors[i];
        }
        const int32_t* const inner = m_Cells[cell.neighbors[3]].indices;
        // The inner cell's one probe that isn't in the triangle shows which side is inside. If the
        // normal points to it, swapping two corners turns it around, and their neighbors must go
        // along.
        const int32_t behind = *std::find_if(
            inner, inner + 4, [&](int32_t probe) { return !contains(std::span(cell.indices, 3), probe); });
        if (Dot(GetNormal(cell), GetPoint(behind) - GetPoint(cell.indices[0])) > 0)
        {
            std::swap(cell.indices[0], cell.indices[1]);
            std::swap(cell.neighbors[0], cell.neighbors[1]);
        }
        return cell;
    }

    Double3 GetPoint(int32_t probe) const { return m_Points[probe]; }
    // Its length is twice the triangle's area. CalculateOuterCellWeights takes the same product in
    // the same order, so the two must change together.
    Double3 GetNormal(const Tetrahedron& cell) const
    {
        const Double3 first = GetPoint(cell.indices[0]);
        return Cross(GetPoint(cell.indices[2]) - first, GetPoint(cell.indices[1]) - first);
    }

    /// The mean of the faces around a probe, by the angles that they have there.
    void CalculateHullRays()
    {
        m_HullRays.clear();
        // Probes that no outer cell touches keep the zero.
        m_HullRays.resize(m_Points.size(), Vector3f::kZero);
        for (const Tetrahedron& cell : m_Cells)
        {
            if (!cell.IsOuter())
                continue;
            const Double3 normal = GetNormal(cell);
            const double length = Magnitude(normal);
            for (int i = 0; i < 3; ++i)
            {
                const Double3 corner = GetPoint(cell.indices[i]);
                const Double3 a = GetPoint(cell.indices[(i + 1) % 3]) - corner;
                const Double3 b = GetPoint(cell.indices[(i + 2) % 3]) - corner;
                const double angle = std::atan2(length, Dot(a, b)); // the normal is as long as a x b
                // This adds the unit normal times the angle. Weighing by angle makes the result
                // independent of how a flat face is cut: two triangles of 45 degrees at a corner
                // count as much as one of 90.
                m_HullRays[cell.indices[i]] += (normal * (angle / length)).ToFloats();
            }
        }
        for (Vector3f& ray : m_HullRays)
            if (ray != Vector3f::kZero)
                ray = Normalize(ray);
    }

    /// The triangle is carried outwards along its corners' rays. It reaches a place after the distance t at which the
    /// place lies in its plane: ((P1 + tN1) - (P0 + tN0)) x ((P2 + tN2) - (P0 + tN0)) . (place - (P0 + tN0)) = 0. The
    /// matrix has the coefficients of t squared, of t and the constant, for all places.
    void CalculateOuterMatrix(Tetrahedron& cell) const
    {
        constexpr double kTiny = 0.00001F;
        const Double3 p0 = GetPoint(cell.indices[0]), n0 = m_HullRays[cell.indices[0]];
        const Double3 a = GetPoint(cell.indices[1]) - p0, aStep = Double3(m_HullRays[cell.indices[1]]) - n0;
        const Double3 b = GetPoint(cell.indices[2]) - p0, bStep = Double3(m_HullRays[cell.indices[2]]) - n0;
        // These are the parts of (a + t aStep) x (b + t bStep): the constant one, that of t, and
        // that of t squared.
        const Double3 normal = Cross(a, b), normalStep = Cross(a, bStep) + Cross(aStep, b),
                      normalStep2 = Cross(aStep, bStep);
        // This is the coefficient of t cubed. Dividing all by it makes it 1, as SolveCubic
        // expects, so the matrix needs no room for it. When all three rays are parallel, the steps
        // are zero and so is this. Then only a linear equation is left, which SolveQuadratic
        // handles too.
        const double cubed = -Dot(normalStep2, n0);
        const double scale = std::abs(cubed) > kTiny ? 1 / cubed : 1;
        cell.indices[3] = std::abs(cubed) > kTiny ? Tetrahedron::kOuterCubic : Tetrahedron::kOuterQuadratic;
        // Unlike inner matrices, this one is applied to the place itself, so the origin must be
        // added back.
        const Double3 corner = p0 + m_Origin;
        SetRow(cell.matrix, 0, normalStep2 * scale, -(Dot(normalStep2, corner) + Dot(normalStep, n0)) * scale);
        SetRow(cell.matrix, 1, normalStep * scale, -(Dot(normalStep, corner) + Dot(normal, n0)) * scale);
        SetRow(cell.matrix, 2, normal * scale, -Dot(normal, corner) * scale);
    }

    dynamic_array<Tetrahedron>& m_Cells;
    dynamic_array<Vector3f>& m_HullRays;
    const dynamic_array<Vector3f>& m_Points; // relative to the origin
    const Double3 m_Origin;
};

/// Searches that know nothing begin at the first cell.
void MoveCentroidTetrahedronFirst(LightProbeData& data)
{
    Vector3f sum = Vector3f::kZero;
    for (const Vector3f& position : data.m_Positions)
        sum += position;
    // With -1 the search begins at cell 0. Only the cell is wanted, not the weights.
    int32_t middle = -1;
    float weights[4];
    GetLightProbeInterpolationWeights(data, sum / float(data.m_Positions.size()), middle, weights);
    if (middle == 0)
        return;
    dynamic_array<Tetrahedron>& cells = data.m_Tetrahedralization.m_Tetrahedra;
    std::swap(cells[0], cells[middle]);
    // After the swap, neighbors must follow the new numbers. If middle is 5, then (0, 5, 2, -1)
    // becomes (5, 0, 2, -1).
    for (Tetrahedron& cell : cells)
        for (int32_t& neighbor : cell.neighbors)
            neighbor = neighbor == 0 ? middle : neighbor == middle ? 0 : neighbor;
}
} // namespace

void TetrahedralizeProbes(LightProbeData& data)
{
    // Clearing first means that both early returns below leave no cells, so HasCells is false. The
    // bounding box isn't touched here: BuildBoundingBox is left to the caller.
    data.m_Tetrahedralization = {};
    if (data.m_Positions.size() < 4)
        return;
    DelaunayCells cells;
    if (!cells.Build(data.m_Positions))
    {
        LogWarning("Oops, something went wrong with the light probe tetrahedralization");
        return;
    }
    Tetrahedralization(data, cells);
    MoveCentroidTetrahedronFirst(data);
}
