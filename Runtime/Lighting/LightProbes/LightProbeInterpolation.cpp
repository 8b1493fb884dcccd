/*
 * Finds the cell around a place by walking from neighbor to neighbor, always across the face
 * opposite the corner with the smallest weight. Inner cells get their weights from a matrix, outer
 * ones by solving for the distance at which their moving triangle reaches the place. When the walk
 * leaves the cells or goes in circles, all cells are compared instead. Nothing is kept between
 * calls but the cell number, which the caller holds.
 */
#include "Runtime/Lighting/LightProbes/LightProbeInterpolation.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogStringOnce.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

Vector3f CalculateTriangleBarycentric(const Vector3f& a, const Vector3f& b, const Vector3f& c, const Vector3f& point)
{
    // Areas are measured with one axis left out, the one along which the normal is longest, since
    // the triangle looks largest from there. For corners (0,0,0), (1,0,0), (0,1,0) and the point
    // (0.25,0.25,5), z is dropped and the weights are 0.5, 0.25 and 0.25.
    const Vector3f normal = Cross(b - a, c - a);
    const Vector3f size(std::abs(normal.x), std::abs(normal.y), std::abs(normal.z));
    const int dropped = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    const int u = (dropped + 1) % 3, v = (dropped + 2) % 3;
    const auto area = [&](const Vector3f& p, const Vector3f& q, const Vector3f& r)
    { return (q[u] - p[u]) * (r[v] - p[v]) - (r[u] - p[u]) * (q[v] - p[v]); };
    // This component of the normal is twice the triangle's signed area in the two axes left, so
    // the winding cancels out. The corners must not lie on one line, or it is zero.
    const float whole = 1 / normal[dropped];
    const float first = area(point, b, c) * whole, second = area(point, c, a) * whole;
    return {first, second, 1 - first - second};
}

// These find how far a triangle of the surface must be moved outwards to reach a place: the smallest root that isn't
// negative, or else the largest.

/// Solves t³ + at² + bt + c. Without a root in front, warns of the place that was asked for, unless that is null.
static float SolveCubic(double a, double b, double c, const Vector3f* place)
{
    // With t = x - a/3 the squared term vanishes, which leaves x³ + 3qx - 2r = 0. The sign of q³ +
    // r² then tells whether there is one real root or three.
    const double third = a / 3;
    const double q = b / 3 - third * third;
    const double r = third * (b / 2) - c / 2 - third * third * third;
    const double discriminant = q * q * q + r * r;
    if (discriminant > 0)
    {
        // The only real root is returned even when it is negative. For t³ - 8, q is 0 and r is 4,
        // so s is 2 and so is the root.
        const double s = std::cbrt(std::sqrt(discriminant) + r);
        return float(s - q / s - third);
    }
    // Three real roots lie a third of a turn apart on a circle. For t³ - 6t² + 11t - 6 they come
    // out as 3, 1 and 2, and 1 is chosen below. The clamp keeps rounding from pushing acos out of
    // its domain. A radius of 0 means that all three are the same.
    constexpr double kTurn = 2 * std::numbers::pi;
    const double radius = std::sqrt(-q * q * q);
    const double angle = std::acos(std::clamp(r / radius, -1.0, 1.0));
    const double m = std::cbrt(radius), scale = m - q / m;
    double roots[3];
    for (int i = 0; i < 3; ++i)
        roots[i] = radius > 0 ? scale * std::cos((angle + i * kTurn) / 3) - third : -third;

    double best = *std::max_element(roots, roots + 3);
    // Roots a little below zero are put down to rounding and give no warning.
    constexpr double kBehind = -0.0001F;
    if (best < kBehind && place)
        LogStringOnce(core::Format("Light Probe tetrahedron is malformed. This could cause rendering artifacts when "
                                   "interpolating Light Probes at (%.2f, %.2f, %.2f).",
                                   place->x, place->y, place->z),
                      kWarning | kNoStackTrace);
    for (const double root : roots)
        if (root >= 0 && root < best)
            best = root;
    return float(best);
}

/// Solves at² + bt + c.
static float SolveQuadratic(float a, float b, float c)
{
    // A leading coefficient this small would blow up the division, so the rest is solved as a
    // line: 2t - 6 gives 3. Where there is nothing to solve, or no real root, 0 leaves the
    // triangle where it is.
    constexpr float kTiny = 0.00001F;
    if (std::abs(a) < kTiny)
        return std::abs(b) > kTiny ? -c / b : 0;
    const float discriminant = b * b - 4 * a * c;
    return discriminant < 0 ? 0 : (std::sqrt(discriminant) - b) * (0.5F / a);
}

void CalculateOuterCellWeights(const LightProbeData& data, const Tetrahedron& cell, const Vector3f& position,
                               float (&weights)[4], bool warns)
{
    Vector3f corners[3];
    for (int i = 0; i < 3; ++i)
        corners[i] = data.m_Positions[cell.indices[i]];
    // The order of the corners must match GetNormal of the tetrahedralization, which winds outer
    // cells so that this points outwards.
    const Vector3f outwards = Cross(corners[2] - corners[0], corners[1] - corners[0]);
    if (Dot(position - corners[0], outwards) < 0)
    {
        // As the smallest weight, -1 sends the walk through neighbors[3], the inner cell behind
        // the triangle.
        weights[0] = weights[1] = weights[2] = 0;
        weights[3] = -1;
        return;
    }
    const Vector3f polynomial = cell.matrix.MultiplyPoint3(position);
    const float distance = cell.indices[3] == Tetrahedron::kOuterCubic
                               ? SolveCubic(polynomial.x, polynomial.y, polynomial.z, warns ? &position : nullptr)
                               : SolveQuadratic(polynomial.x, polynomial.y, polynomial.z);
    // Stored data may have fewer rays than probes. A corner without one stays in place.
    for (int i = 0; i < 3; ++i)
        if (uint32_t(cell.indices[i]) < data.m_Tetrahedralization.m_HullRays.size())
            corners[i] += data.m_Tetrahedralization.m_HullRays[cell.indices[i]] * distance;
    const Vector3f inTriangle = CalculateTriangleBarycentric(corners[0], corners[1], corners[2], position);
    for (int i = 0; i < 3; ++i)
        weights[i] = inTriangle[i];
    // Once another weight is negative, 0 can't be the smallest, so the walk goes on to an outer
    // cell beside this one.
    weights[3] = 0;
}

// --- The search ---

/// Finds the corner whose probe counts least.
static int FindSmallestWeight(const float (&w)[4])
{
    // Of equal smallest weights, the later corner wins: (-1, -1, 2, 1) gives 1.
    if (w[0] < w[1] && w[0] < w[2] && w[0] < w[3])
        return 0;
    if (w[1] < w[2] && w[1] < w[3])
        return 1;
    return w[2] < w[3] ? 2 : 3;
}

/// Returns false when the cell names probes that aren't there.
static bool GetWeights(const LightProbeData& data, const Tetrahedron& cell, const Vector3f& position,
                       float (&weights)[4], bool warns = true)
{
    for (int i = 0; i < cell.GetProbeCount(); ++i)
        if (uint32_t(cell.indices[i]) >= data.m_Positions.size())
            return false;
    if (cell.IsOuter())
    {
        CalculateOuterCellWeights(data, cell, position, weights, warns);
        return true;
    }
    // The matrix gives three weights, and the fourth is what they lack to 1. At the fourth probe
    // itself the offset is zero, which makes them 0, 0, 0 and 1.
    const Vector3f w = cell.matrix.MultiplyVector3(position - data.m_Positions[cell.indices[3]]);
    weights[0] = w.x;
    weights[1] = w.y;
    weights[2] = w.z;
    weights[3] = 1 - w.x - w.y - w.z;
    return true;
}

/// Looks at all cells. Outer ones may leave narrow gaps: there, an object keeps the cell that it had.
static int32_t FindBestCell(const LightProbeData& data, const Vector3f& position, int32_t last)
{
    constexpr float kGap = 0.05F;
    const dynamic_array<Tetrahedron>& cells = data.m_Tetrahedralization.m_Tetrahedra;
    const auto getLeastWeight = [&](int32_t cell)
    {
        float weights[4];
        const bool isSound = GetWeights(data, cells[cell], position, weights, false); // most cells don't fit
        return isSound ? *std::min_element(weights, weights + 4) : -INFINITY;
    };
    int32_t best = last;
    // A cell fits better the higher its lowest weight is. At -0.03 the last cell is kept without a
    // look at the others, so objects in a gap don't flicker between cells.
    float most = getLeastWeight(last);
    if (most > -kGap)
        return best;
    for (int32_t cell = 0; cell < int32_t(cells.size()) && most < 0; ++cell)
        if (const float least = getLeastWeight(cell); least > most)
        {
            best = cell;
            most = least;
        }
    return best;
}

bool GetLightProbeInterpolationWeights(const LightProbeData& data, const Vector3f& position, int32_t& cell,
                                       float (&weights)[4])
{
    const dynamic_array<Tetrahedron>& cells = data.m_Tetrahedralization.m_Tetrahedra;
    if (uint32_t(cell) >= cells.size())
        cell = 0; // the first one lies in the middle of them all
    // With no cells, the weights stay as the caller left them.
    if (cells.empty())
        return true;
    const int32_t last = cell;
    int32_t passed = -1; // beyond the probes, some walks come back to the same cell, and would go on for ever
    for (size_t step = 1; GetWeights(data, cells[cell], position, weights); ++step)
    {
        if (weights[0] >= 0 && weights[1] >= 0 && weights[2] >= 0 && weights[3] >= 0)
            return true;
        const int32_t next = cells[cell].neighbors[FindSmallestWeight(weights)];
        if (next < 0 || next == passed)
        {
            // The search starts from the caller's cell, not from where the walk ended, so that the
            // preference for the last cell works. The weights must be taken anew for the cell
            // chosen.
            cell = FindBestCell(data, position, last);
            return GetWeights(data, cells[cell], position, weights);
        }
        // The mark moves at steps 1, 2, 4, 8 and so on, so the stretch between marks outgrows a
        // loop of any length. In a loop of A, B and C, begun at A, B is marked at step 2 and met
        // again at step 4.
        if (std::has_single_bit(step))
            passed = cell;
        cell = next;
    }
    return false;
}
