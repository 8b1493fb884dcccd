#include "Modules/Cloth/Solver/ClothFabric.h"

#include "Modules/Cloth/Solver/FourParticles.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Math/Vector2f.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <queue>
#include <span>
#include <tuple>
#include <vector>

namespace
{
using Particles = const dynamic_array<Float4>&;

constexpr uint32_t kNoParticle = 0xFFFFFFFF;
constexpr float kFar = std::numeric_limits<float>::infinity();

struct Edge
{
    uint32_t a, b;         // the smaller one first
    uint32_t opposites[2]; // the third corners of its triangles
    uint32_t triangleCount;
};

/// Whether a particle is fixed. Without an inverse mass, it never moves by itself.
bool IsFixed(Float4 particle)
{
    return particle[3] == 0;
}

float GetDistance(Particles particles, uint32_t a, uint32_t b)
{
    return Magnitude(ToVector3f(particles[b] - particles[a]));
}

dynamic_array<Edge> FindEdges(const dynamic_array<uint32_t>& triangles)
{
    dynamic_array<Edge> edges(kMemTempAlloc);
    edges.reserve(triangles.size());
    for (size_t i = 0; i + 2 < triangles.size(); i += 3)
        for (int corner = 0; corner < 3; ++corner)
        {
            const uint32_t a = triangles[i + corner], b = triangles[i + (corner + 1) % 3];
            edges.push_back({std::min(a, b), std::max(a, b), {triangles[i + (corner + 2) % 3], kNoParticle}, 1});
        }
    std::sort(edges.begin(), edges.end(),
              [](const Edge& l, const Edge& r)
              { return std::tie(l.a, l.b, l.opposites[0]) < std::tie(r.a, r.b, r.opposites[0]); });
    size_t count = 0;
    for (const Edge& edge : edges)
    {
        Edge* last = count ? &edges[count - 1] : nullptr;
        if (!last || last->a != edge.a || last->b != edge.b)
            edges[count++] = edge;
        else if (last->triangleCount++ == 1)
            last->opposites[1] = edge.opposites[0];
    }
    edges.resize_uninitialized(count);
    return edges;
}

/// Whether the edge is the diagonal of a quad. The angles opposite to it are then the widest in both triangles, and
/// right ones or nearly so.
bool IsDiagonal(Particles particles, const Edge& edge)
{
    constexpr float kNearlyRight = 0.2F; // a cosine
    const auto isWide = [&](uint32_t corner)
    {
        const Vector3f toA = ToVector3f(particles[edge.a] - particles[corner]);
        const Vector3f toB = ToVector3f(particles[edge.b] - particles[corner]);
        return Dot(toA, toB) <= kNearlyRight * Magnitude(toA) * Magnitude(toB);
    };
    return edge.triangleCount == 2 && isWide(edge.opposites[0]) && isWide(edge.opposites[1]);
}

/// All four places are left over.
ClothLinks MakeEmptyLinks(uint32_t unused)
{
    return {{unused, unused, unused, unused}, {unused, unused, unused, unused}, Splat(0)};
}

/// Puts links together that have no particle in common.
class LinkPacker
{
public:
    LinkPacker(dynamic_array<ClothLinks>& out, uint32_t unusedParticle) : m_Out(out), m_UnusedParticle(unusedParticle)
    {
    }

    void Add(uint32_t a, uint32_t b, float length)
    {
        size_t i = m_FirstOpen;
        while (i < m_Out.size() && !IsFreeFor(m_Out[i], a, b))
            ++i;
        if (i == m_Out.size())
            m_Out.push_back(MakeEmptyLinks(m_UnusedParticle));
        ClothLinks& links = m_Out[i];
        const auto place = int(std::find(links.first, links.first + 4, m_UnusedParticle) - links.first);
        links.first[place] = a;
        links.second[place] = b;
        links.length[place] = length;
        while (m_FirstOpen < m_Out.size() &&
               (m_Out[m_FirstOpen].first[3] != m_UnusedParticle || m_Out.size() - m_FirstOpen > kMaxOpen))
            ++m_FirstOpen;
    }

private:
    static constexpr size_t kMaxOpen = 16;

    bool IsFreeFor(const ClothLinks& links, uint32_t a, uint32_t b) const
    {
        if (links.first[3] != m_UnusedParticle)
            return false;
        for (int i = 0; i < 3; ++i)
            if (links.first[i] == a || links.first[i] == b || links.second[i] == a || links.second[i] == b)
                return false;
        return true;
    }

    dynamic_array<ClothLinks>& m_Out;
    uint32_t m_UnusedParticle;
    size_t m_FirstOpen = 0;
};

/// Neighbouring groups have particles in common: the processor can't begin with one before it is done with the other.
/// So this puts groups between them that lie elsewhere in the cloth.
void SpreadNeighbours(dynamic_array<ClothLinks>& groups)
{
    constexpr size_t kParts = 4;
    const dynamic_array<ClothLinks> sorted(groups, kMemTempAlloc);
    groups.clear();
    const size_t ofPart = DivideUp(sorted.size(), kParts);
    for (size_t i = 0; i < ofPart; ++i)
        for (size_t group = i; group < sorted.size(); group += ofPart)
            groups.push_back(sorted[group]);
}

/// The distance between the far corners of two triangles that share an edge, when both are laid flat. It is 0 when the
/// straight way leads past the edge.
float GetWayAcross(Particles particles, const Edge& edge)
{
    const Vector3f a = ToVector3f(particles[edge.a]), side = ToVector3f(particles[edge.b]) - a;
    const float length = Magnitude(side);
    const auto lieFlat = [&](uint32_t corner)
    {
        const Vector3f way = ToVector3f(particles[corner]) - a;
        return Vector2f(Dot(way, side) / length, Magnitude(Cross(way, side)) / length);
    };
    const Vector2f first = lieFlat(edge.opposites[0]), second = lieFlat(edge.opposites[1]);
    const float height = first.y + second.y, crossing = first.x + (second.x - first.x) * first.y / height;
    return crossing >= 0 && crossing <= length ? std::hypot(second.x - first.x, height) : 0;
}

/// How far it is to a particle.
struct Way
{
    float length;
    uint32_t particle;
    bool operator<(const Way& other) const { return length > other.length; } // a queue has the shortest on top
};

/// The ways from each particle to those around it: along edges, and straight across two triangles.
class WaysToNeighbours
{
public:
    WaysToNeighbours(Particles particles, const dynamic_array<Edge>& edges);

    std::span<const Way> GetFrom(uint32_t particle) const
    {
        const uint32_t begin = particle ? m_Ends[particle - 1] : 0;
        return {m_Ways.data() + begin, m_Ends[particle] - begin};
    }

private:
    // The ways that begin at a particle lie side by side, and the next particle's behind them.
    dynamic_array<Way> m_Ways{kMemTempAlloc};
    dynamic_array<uint32_t> m_Ends;
};

WaysToNeighbours::WaysToNeighbours(Particles particles, const dynamic_array<Edge>& edges)
    : m_Ends(particles.size() + 1, 0, kMemTempAlloc)
{
    struct Connection
    {
        uint32_t a, b;
        float length;
    };
    dynamic_array<Connection> connections(kMemTempAlloc);
    connections.reserve(edges.size() * 2);
    for (const Edge& edge : edges)
    {
        connections.push_back({edge.a, edge.b, GetDistance(particles, edge.a, edge.b)});
        if (const float across = edge.triangleCount == 2 ? GetWayAcross(particles, edge) : 0; across > 0)
            connections.push_back({edge.opposites[0], edge.opposites[1], across});
    }
    for (const Connection& connection : connections)
        for (const uint32_t particle : {connection.a, connection.b})
            ++m_Ends[particle + 1];
    std::partial_sum(m_Ends.begin(), m_Ends.end(), m_Ends.begin());
    m_Ways.resize_uninitialized(connections.size() * 2);
    for (const Connection& connection : connections)
    {
        m_Ways[m_Ends[connection.a]++] = {connection.length, connection.b};
        m_Ways[m_Ends[connection.b]++] = {connection.length, connection.a};
    }
}

/// Finds for each particle the fixed one that is nearest to it through the cloth.
std::vector<Way> FindNearestFixed(Particles particles, const WaysToNeighbours& ways)
{
    std::vector<Way> nearest(particles.size(), {kFar, kNoParticle});
    std::priority_queue<Way> queue;
    for (uint32_t i = 0; i < particles.size(); ++i)
        if (IsFixed(particles[i]))
        {
            nearest[i] = {0, i};
            queue.push({0, i});
        }
    while (!queue.empty())
    {
        const Way reached = queue.top();
        queue.pop();
        if (reached.length > nearest[reached.particle].length)
            continue;
        for (const Way& next : ways.GetFrom(reached.particle))
        {
            const float length = reached.length + next.length;
            if (!(length < nearest[next.particle].length))
                continue;
            nearest[next.particle] = {length, nearest[reached.particle].particle};
            queue.push({length, next.particle});
        }
    }
    return nearest;
}

/// Ties each particle to a fixed one, as far away as it is through the cloth.
void AddTethers(Particles particles, const dynamic_array<Edge>& edges, dynamic_array<ClothLinks>& out)
{
    const std::vector<Way> nearest = FindNearestFixed(particles, WaysToNeighbours(particles, edges));
    // Fixed particles never move, so that many tethers may share one.
    size_t count = 0;
    for (uint32_t i = 0; i < particles.size(); ++i)
    {
        if (IsFixed(particles[i]) || nearest[i].particle == kNoParticle)
            continue;
        if (count % 4 == 0)
            out.push_back(MakeEmptyLinks(uint32_t(particles.size())));
        ClothLinks& links = out.back();
        links.first[count % 4] = i;
        links.second[count % 4] = nearest[i].particle;
        links.length[count++ % 4] = nearest[i].length;
    }
}
} // namespace

ClothFabric::ClothFabric(Particles particles, const dynamic_array<uint32_t>& triangles)
{
    const auto unused = uint32_t(particles.size());
    LinkPacker packers[kClothLinkKindCount] = {{links[0], unused}, {links[1], unused}, {links[2], unused}};
    const auto add = [&](ClothLinkKind kind, uint32_t a, uint32_t b)
    {
        if (a != b && particles[a][3] + particles[b][3] > 0)
            packers[kind].Add(a, b, GetDistance(particles, a, b));
    };
    const dynamic_array<Edge> edges = FindEdges(triangles);
    for (const Edge& edge : edges)
    {
        const bool isDiagonal = IsDiagonal(particles, edge);
        add(isDiagonal ? kClothShearing : kClothStretching, edge.a, edge.b);
        if (edge.triangleCount == 2)
            add(isDiagonal ? kClothShearing : kClothBending, edge.opposites[0], edge.opposites[1]);
    }
    for (dynamic_array<ClothLinks>& groups : links)
        SpreadNeighbours(groups);
    AddTethers(particles, edges, tethers);
}
