#include "Host/Gpu/Raster/Tessellator.h"

#include <algorithm>
#include <cmath>

namespace Host::Gpu
{
namespace
{
using Point = std::array<float, 4>;

Point Mix(const Point& a, const Point& b, float part)
{
    Point mixed;
    for (int i = 0; i < 4; ++i)
        mixed[i] = a[i] + (b[i] - a[i]) * part;
    return mixed;
}

/// Cuts a patch into rings, from the outside in. Each is a closed line with as many sides as the patch, and the room
/// between two of them is filled with triangles.
class RingBuilder
{
public:
    /// The places of a side's points in the patch, both ends included.
    using Side = std::vector<uint32_t>;

    explicit RingBuilder(TessellatedPatch& patch) : m_Patch(patch) {}

    std::vector<Side> AddRing(const std::vector<Point>& corners, const std::vector<uint32_t>& parts)
    {
        const size_t count = corners.size();
        std::vector<uint32_t> places(count);
        for (size_t i = 0; i < count; ++i)
            places[i] = Add(corners[i]);
        std::vector<Side> sides(count);
        for (size_t i = 0; i < count; ++i)
        {
            const size_t next = (i + 1) % count;
            sides[i].push_back(places[i]);
            for (uint32_t k = 1; k < parts[i]; ++k)
                sides[i].push_back(Add(Mix(corners[i], corners[next], float(k) / parts[i])));
            sides[i].push_back(places[next]);
        }
        return sides;
    }

    void Fill(const std::vector<Side>& outer, const std::vector<Side>& inner)
    {
        for (size_t i = 0; i < outer.size(); ++i)
            Stitch(outer[i], inner[i]);
    }

    void AddTriangle(uint32_t a, uint32_t b, uint32_t c)
    {
        if (a != b && b != c && c != a)
            m_Patch.triangles.push_back({a, b, c});
    }

private:
    uint32_t Add(const Point& point)
    {
        m_Patch.points.push_back(point);
        return m_Patch.points.size() - 1;
    }

    /// Goes along both at once, each time on the one that is behind.
    void Stitch(const Side& outer, const Side& inner)
    {
        const size_t outerParts = outer.size() - 1;
        const size_t innerParts = inner.size() - 1;
        for (size_t i = 0, k = 0; i < outerParts || k < innerParts;)
            if (k == innerParts || (i < outerParts && (2 * i + 1) * innerParts <= (2 * k + 1) * outerParts))
            {
                AddTriangle(outer[i], outer[i + 1], inner[k]);
                ++i;
            }
            else
            {
                AddTriangle(outer[i], inner[k + 1], inner[k]);
                ++k;
            }
    }

    TessellatedPatch& m_Patch;
};

void TessellateTriangle(const std::vector<uint32_t>& edges, uint32_t inside, TessellatedPatch& patch)
{
    RingBuilder rings(patch);
    // Sides go from corner to corner; an edge's factor is that of the corner opposite.
    auto outer = rings.AddRing({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {edges[2], edges[0], edges[1]});
    if (inside == 1 && std::ranges::all_of(edges, [](uint32_t parts) { return parts == 1; }))
        return rings.AddTriangle(0, 1, 2);
    inside = std::max(inside, 2u); // there must be something to join the edges to
    for (uint32_t ring = 1; 2 * ring <= inside; ++ring)
    {
        const float step = ring * 2.0F / (3 * inside);
        const float rest = 1 - 2 * step;
        const uint32_t parts = std::max(inside - 2 * ring, 1u);
        const auto inner =
            rings.AddRing({{rest, step, step}, {step, rest, step}, {step, step, rest}}, {parts, parts, parts});
        rings.Fill(outer, inner);
        outer = inner;
    }
    if (inside % 2)
        rings.AddTriangle(outer[0][0], outer[1][0], outer[2][0]);
}

void TessellateSquare(const std::vector<uint32_t>& edges, uint32_t across, uint32_t up, TessellatedPatch& patch)
{
    RingBuilder rings(patch);
    auto outer = rings.AddRing({{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {edges[1], edges[2], edges[3], edges[0]});
    if (across == 1 && up == 1 && std::ranges::all_of(edges, [](uint32_t parts) { return parts == 1; }))
    {
        rings.AddTriangle(0, 1, 2);
        return rings.AddTriangle(0, 2, 3);
    }
    across = std::max(across, 2u);
    up = std::max(up, 2u);
    for (uint32_t ring = 1; 2 * ring <= std::min(across, up); ++ring)
    {
        const float left = float(ring) / across;
        const float bottom = float(ring) / up;
        const uint32_t columns = std::max(across - 2 * ring, 1u);
        const uint32_t rows = std::max(up - 2 * ring, 1u);
        const auto inner =
            rings.AddRing({{left, bottom}, {1 - left, bottom}, {1 - left, 1 - bottom}, {left, 1 - bottom}},
                          {columns, rows, columns, rows});
        rings.Fill(outer, inner);
        outer = inner;
    }
    // What is left is a line, or a strip as wide as one part.
    if (std::min(across, up) % 2 == 0)
        return;
    const bool isLying = across >= up;
    const RingBuilder::Side& a = outer[isLying ? 0 : 1];
    const RingBuilder::Side& b = outer[isLying ? 2 : 3]; // runs the other way
    for (size_t i = 0; i + 1 < a.size(); ++i)
    {
        const size_t opposite = b.size() - 1 - i;
        rings.AddTriangle(a[i], a[i + 1], b[opposite - 1]);
        rings.AddTriangle(a[i], b[opposite - 1], b[opposite]);
    }
}
} // namespace

TessellatedPatch Tessellate(PatchType type, const TessellationFactors& factors, float largest)
{
    const size_t edgeCount = type == PatchType::Quad ? 4 : 3;
    const auto count = [&](float factor) { return uint32_t(std::ceil(std::clamp(factor, 1.0F, largest))); };
    TessellatedPatch patch;
    std::vector<uint32_t> edges;
    for (size_t i = 0; i < edgeCount; ++i)
    {
        if (!(factors.edges[i] > 0))
            return patch;
        edges.push_back(count(factors.edges[i]));
    }
    const auto inside = [&](int i) { return factors.inside[i] > 0 ? count(factors.inside[i]) : 1; };
    if (type == PatchType::Quad)
        TessellateSquare(edges, inside(0), inside(1), patch);
    else
        TessellateTriangle(edges, inside(0), patch);
    return patch;
}
} // namespace Host::Gpu
