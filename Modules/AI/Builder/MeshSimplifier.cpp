/*
 * Reduces a surface to the triangles that face up, and to few of them where it is flat. Vertices
 * and triangles refer to each other by index, and are only marked as gone, so that indices hold
 * until the end. Steep triangles go first. If none had to go and the rest is one flat piece with a
 * single border, its outline is cut into new triangles. Otherwise vertices in nearly flat places
 * move onto a neighbour until no cheap move is left, and what still exists is written out with new
 * indices.
 */
#include "Modules/AI/Builder/MeshSimplifier.h"

#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/Vector2f.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace
{
constexpr int32_t kNone = -1;

Vector3f GetNormal(const Vector3f& a, const Vector3f& b, const Vector3f& c)
{
    return NormalizeSafe(Cross(b - a, c - a));
}

// --- A flat surface is its outline ---

float GetTurn(const Vector2f& a, const Vector2f& b, const Vector2f& c)
{
    // Twice the signed area, negative when a, b, c run counterclockwise with x to the right and y
    // up: (0,0), (1,0), (0,1) gives -1. 0 means that they lie on a line.
    return (b.y - a.y) * (c.x - a.x) - (b.x - a.x) * (c.y - a.y);
}

// Writes the point as a + s * e0 + t * e1. For (0,0), (2,0), (0,2) the point (0.5,0.5) has s = t =
// 0.25 and is inside; (1,1) has a sum of 1, lies on an edge and is not. In a triangle without area
// the division gives infinity or NaN, and a comparison fails.
bool IsStrictlyInside(const Vector2f& point, const Vector2f& a, const Vector2f& b, const Vector2f& c)
{
    const Vector2f e0 = b - a, e1 = c - a, p = point - a;
    const float determinant = Cross(e0, e1);
    const float s = Cross(p, e1) / determinant, t = Cross(e0, p) / determinant;
    return s > 0 && t > 0 && s + t < 1;
}

/// Triangles inside a polygon without holes, by ear clipping. Returns false when that doesn't work out.
bool Triangulate(const dynamic_array<Vector2f>& points, dynamic_array<int32_t>& triangles)
{
    constexpr size_t kMaxPoints = 512; // every ear looks at all of them
    const int32_t count = points.size();
    if (count < 4 || count > int32_t(kMaxPoints))
        return false;
    float area = 0;
    // The sign tells which way round the points go. The outline is then put in the order in which
    // convex corners have a negative turn; a unit square from (0,0) over (1,0) sums to -2 and
    // stays as it is.
    for (int32_t i = 2; i < count; ++i)
        area += GetTurn(points[0], points[i - 1], points[i]);
    dynamic_array<int32_t> outline(kMemTempAlloc), reflex(kMemTempAlloc);
    for (int32_t i = 0; i < count; ++i)
        outline.push_back(area > 0 ? count - 1 - i : i);
    // Only reflex corners can lie in an ear. Cutting ears off makes the corners beside them
    // narrower, so this list, made once, still holds all that matter later.
    for (int32_t i = 0; i < count; ++i)
        if (GetTurn(points[outline[(i + count - 1) % count]], points[outline[i]], points[outline[(i + 1) % count]]) > 0)
            reflex.push_back(outline[i]);

    while (outline.size() > 3)
    {
        const size_t left = outline.size();
        size_t ear = 0;
        for (; ear < left; ++ear)
        {
            const int32_t a = outline[ear], b = outline[(ear + 1) % left], c = outline[(ear + 2) % left];
            const auto isInEar = [&](int32_t i)
            { return i != a && i != b && i != c && IsStrictlyInside(points[i], points[a], points[b], points[c]); };
            // A straight corner counts as an ear as well, so that points on a line don't stop the
            // clipping.
            if (GetTurn(points[a], points[b], points[c]) <= 0 && std::none_of(reflex.begin(), reflex.end(), isInEar))
                break;
        }
        if (ear == left)
            return false;
        for (size_t i = 0; i < 3; ++i)
            triangles.push_back(outline[(ear + i) % left]);
        // Only the middle corner goes; the edge from a to c takes its place in the outline.
        outline.erase(&outline[(ear + 1) % left]);
    }
    triangles.insert(triangles.end(), outline.begin(), outline.end());
    return true;
}

// --- The surface, while it changes ---

class Simplifier
{
public:
    Simplifier(const dynamic_array<Vector3f>& positions, const dynamic_array<int32_t>& indices)
    {
        m_Vertices.reserve(positions.size());
        for (const Vector3f& position : positions)
            m_Vertices.emplace_back().position = position;
        // One or two indices left over at the end are ignored: 7 indices make two triangles.
        // Indices must be within the positions, as nothing checks them here.
        for (size_t i = 0; i + 2 < indices.size(); i += 3)
            AddTriangle(indices[i], indices[i + 1], indices[i + 2]);
    }

    void DropSteepTriangles()
    {
        constexpr float kMinUp = 0.0017452986F;
        // The test is negated so that a NaN normal fails it too. Clearing m_IsWhole matters
        // because IsFlat and ReplaceByOutline look at m_Triangles without asking whether a
        // triangle exists.
        for (size_t i = 0; i < m_Triangles.size(); ++i)
            if (!(m_Triangles[i].normal.y > kMinUp))
            {
                DeleteTriangle(i);
                m_IsWhole = false;
            }
    }

    bool ReplaceByOutline(dynamic_array<Vector3f>& positions, dynamic_array<int32_t>& indices) const;
    void CollapseFlatVertices();
    void Write(dynamic_array<Vector3f>& positions, dynamic_array<int32_t>& indices) const;

private:
    // Between changes, `triangles` holds the existing triangles at the vertex, and `neighbours`
    // the vertices that share at least one of them.
    struct SimplifyVertex
    {
        using bitwise_movable = SimplifyVertex;

        Vector3f position;
        dynamic_array<int32_t> neighbours{kMemAI};
        dynamic_array<int32_t> triangles{kMemAI};
        float cost = 0; // of moving the vertex onto the target
        int32_t target = kNone;
        bool exists = true;
    };
    struct SimplifyTriangle
    {
        bool Has(int32_t vertex) const { return contains(vertices, vertex); }

        int32_t vertices[3];
        Vector3f normal;
        bool exists = true;
    };

    void AddTriangle(int32_t a, int32_t b, int32_t c)
    {
        const int32_t index = m_Triangles.size();
        m_Triangles.push_back(
            {{a, b, c}, GetNormal(m_Vertices[a].position, m_Vertices[b].position, m_Vertices[c].position)});
        for (const int32_t vertex : m_Triangles[index].vertices)
            m_Vertices[vertex].triangles.push_back(index);
        JoinVertices(m_Triangles[index]);
    }
    void JoinVertices(const SimplifyTriangle& triangle)
    {
        for (const int32_t from : triangle.vertices)
            for (const int32_t to : triangle.vertices)
            {
                dynamic_array<int32_t>& neighbours = m_Vertices[from].neighbours;
                if (from != to && !contains(neighbours, to))
                    neighbours.push_back(to);
            }
    }
    // Counts the triangles at the edge between the two: 1 on a border, 2 inside an ordinary
    // surface, 0 when they are no longer neighbours.
    int32_t CountTriangles(const SimplifyVertex& vertex, int32_t neighbour) const
    {
        return std::count_if(vertex.triangles.begin(), vertex.triangles.end(),
                             [&](int32_t triangle) { return m_Triangles[triangle].Has(neighbour); });
    }
    void ForgetIfNoNeighbour(int32_t from, int32_t to)
    {
        if (CountTriangles(m_Vertices[from], to) == 0)
            erase(m_Vertices[from].neighbours, to);
    }
    void DeleteTriangle(int32_t index)
    {
        SimplifyTriangle& triangle = m_Triangles[index];
        triangle.exists = false;
        // The triangle must leave these lists before neighbours are checked, or CountTriangles
        // would still find it.
        for (const int32_t vertex : triangle.vertices)
            erase(m_Vertices[vertex].triangles, index);
        for (const int32_t from : triangle.vertices)
            for (const int32_t to : triangle.vertices)
                ForgetIfNoNeighbour(from, to);
    }

    bool IsFlat() const;
    bool FindBorder(dynamic_array<int32_t>& loop) const;
    dynamic_array<int32_t> DropStraightVertices(const dynamic_array<int32_t>& loop) const;
    bool WouldFlip(const SimplifyVertex& vertex, int32_t index, int32_t target) const;
    float GetCollapseCost(int32_t index, int32_t target) const;
    void ChooseTarget(int32_t index);
    void Collapse(int32_t index);

    dynamic_array<SimplifyVertex> m_Vertices{kMemAI};
    dynamic_array<SimplifyTriangle> m_Triangles{kMemAI};
    bool m_IsWhole = true;
};

bool Simplifier::IsFlat() const
{
    constexpr float kSameDirection = 0.9999F;
    // Each normal is compared with the first one, not with the one beside it, so a gentle bend
    // can't add up unnoticed. The limit is about 0.8 degrees.
    return std::all_of(m_Triangles.begin(), m_Triangles.end(),
                       [&](const SimplifyTriangle& triangle)
                       { return Dot(triangle.normal, m_Triangles[0].normal) >= kSameDirection; });
}

/// All the way round, from vertex to vertex. Returns false when there is more than one way, or none.
bool Simplifier::FindBorder(dynamic_array<int32_t>& loop) const
{
    struct BorderVertex
    {
        int32_t next[2]; // on the border, one to each side
        int32_t count = 0;
    };
    dynamic_array<BorderVertex> border(kMemTempAlloc);
    border.resize(m_Vertices.size());
    int32_t first = kNone, borderCount = 0;
    for (size_t i = 0; i < m_Vertices.size(); ++i)
        for (const int32_t neighbour : m_Vertices[i].neighbours)
        {
            if (CountTriangles(m_Vertices[i], neighbour) != 1)
                continue;
            if (border[i].count == 2)
                return false; // the border meets itself
            borderCount += border[i].count == 0;
            border[i].next[border[i].count++] = neighbour;
            first = first == kNone ? i : first;
        }
    if (first == kNone)
        return false;
    // The walk starts at `first`, so an empty `previous` is what lets it in. Which way it goes
    // depends on the order of neighbours; Triangulate therefore finds the direction itself.
    for (int32_t previous = kNone, vertex = first; vertex != first || previous == kNone;)
    {
        if (border[vertex].count != 2)
            return false;
        loop.push_back(vertex);
        // The comparison is the index: if next[0] is where the walk came from, it takes next[1],
        // else next[0].
        const int32_t next = border[vertex].next[border[vertex].next[0] == previous];
        previous = vertex;
        vertex = next;
    }
    // A square with a square hole has 8 border vertices, but the walk meets only 4.
    return int32_t(loop.size()) == borderCount; // else there are holes, or islands
}

/// Leaves the corners of a border, and always its first vertex.
dynamic_array<int32_t> Simplifier::DropStraightVertices(const dynamic_array<int32_t>& loop) const
{
    dynamic_array<int32_t> corners(kMemTempAlloc);
    for (size_t i = 0; i < loop.size(); ++i)
    {
        constexpr float kStraight = 1e-6F;
        const auto getPosition = [&](size_t place) { return m_Vertices[loop[place % loop.size()]].position; };
        const Vector3f in = NormalizeSafe(getPosition(i) - getPosition(i + loop.size() - 1));
        const Vector3f out = NormalizeSafe(getPosition(i + 1) - getPosition(i));
        // The product is 1 where the border goes straight on and -1 where it turns back on itself;
        // both are dropped. For (0,0,0), (1,0,0), (2,0,0) the middle one goes.
        if (i == 0 || loop.size() <= 3 || std::abs(std::abs(Dot(in, out)) - 1) > kStraight)
            corners.push_back(loop[i]);
    }
    return corners;
}

/// Replaces a flat surface without holes by the triangles of its outline. Returns false for any other surface, which
/// stays as it is.
bool Simplifier::ReplaceByOutline(dynamic_array<Vector3f>& positions, dynamic_array<int32_t>& indices) const
{
    dynamic_array<int32_t> border(kMemTempAlloc);
    if (!m_IsWhole || m_Triangles.empty() || !IsFlat() || !FindBorder(border))
        return false;
    const dynamic_array<int32_t> outline = DropStraightVertices(border);
    // With the normal turned to the y axis, x and z alone describe the surface at its true size,
    // even on a slope.
    const Matrix3x3f toGround = FromToRotation(m_Triangles[0].normal, Vector3f::kYAxis);
    dynamic_array<Vector2f> points(kMemTempAlloc);
    for (const int32_t vertex : outline)
    {
        const Vector3f point = toGround.MultiplyVector3(m_Vertices[vertex].position);
        points.emplace_back(point.x, point.z);
    }
    dynamic_array<int32_t> triangles(kMemTempAlloc);
    if (!Triangulate(points, triangles))
        return false;
    // The output is touched only after the triangulation has worked. Its indices are places in the
    // outline, so positions must be written in the same order.
    positions.clear();
    for (const int32_t vertex : outline)
        positions.push_back(m_Vertices[vertex].position);
    indices.assign(triangles.begin(), triangles.end());
    return true;
}

// Tries the move without making it. Triangles that contain the target are skipped, since the
// collapse removes them. Only the sign counts: if (0,0,0), (0,0,1), (1,0,0) has its last corner
// moved to (-1,0,0), its cross product turns from up to down.
bool Simplifier::WouldFlip(const SimplifyVertex& vertex, int32_t index, int32_t target) const
{
    return std::any_of(vertex.triangles.begin(), vertex.triangles.end(),
                       [&](int32_t i)
                       {
                           const SimplifyTriangle& triangle = m_Triangles[i];
                           if (triangle.Has(target))
                               return false;
                           Vector3f corners[3];
                           for (int corner = 0; corner < 3; ++corner)
                           {
                               const int32_t at = triangle.vertices[corner];
                               corners[corner] = m_Vertices[at == index ? target : at].position;
                           }
                           return Dot(Cross(corners[1] - corners[0], corners[2] - corners[0]), triangle.normal) < 0;
                       });
}

/// How much the surface changes. Vertices on its border stay.
float Simplifier::GetCollapseCost(int32_t index, int32_t target) const
{
    // Large enough that CollapseFlatVertices leaves the vertex alone, as it takes only costs below
    // kCheapCollapse.
    constexpr float kNever = 1;
    const SimplifyVertex& vertex = m_Vertices[index];
    const auto isBorder = [&](int32_t neighbour)
    { return m_Vertices[neighbour].triangles.size() < 2 || CountTriangles(vertex, neighbour) < 2; };
    if (vertex.triangles.size() < 2 || std::any_of(vertex.neighbours.begin(), vertex.neighbours.end(), isBorder) ||
        WouldFlip(vertex, index, target))
        return kNever;
    float curvature = 0;
    for (const int32_t i : vertex.triangles)
    {
        float least = 1;
        // Looks for the triangle at the target that is most like this one. Leaving out i itself
        // makes the two triangles at the edge face each other, so a move along a crease costs
        // something too.
        for (const int32_t j : vertex.triangles)
            if (i != j && m_Triangles[j].Has(target))
                least = std::min(least, (1 - Dot(m_Triangles[i].normal, m_Triangles[j].normal)) * 0.5F);
        curvature = std::max(curvature, least);
    }
    // For an edge of length 2, normals 1 degree apart cost about 0.00015, which is cheap; 10
    // degrees cost about 0.015, which is not.
    return Magnitude(m_Vertices[target].position - vertex.position) * curvature;
}

constexpr float kCheapCollapse = 0.001F;

void Simplifier::ChooseTarget(int32_t index)
{
    SimplifyVertex& vertex = m_Vertices[index];
    vertex.target = kNone;
    // The negative cost is below kCheapCollapse, so Collapse gets such a vertex without a target
    // and just marks it as gone.
    vertex.cost = vertex.neighbours.empty() ? -0.01F : 1000000; // a vertex without neighbours goes first
    for (const int32_t neighbour : vertex.neighbours)
    {
        const float cost = GetCollapseCost(index, neighbour);
        if (cost < vertex.cost)
        {
            vertex.cost = cost;
            vertex.target = neighbour;
        }
        // The first cheap target will do; the rest needn't be measured.
        if (cost < kCheapCollapse)
            break;
    }
}

void Simplifier::Collapse(int32_t index)
{
    SimplifyVertex& vertex = m_Vertices[index];
    const int32_t target = vertex.target;
    // Copies, because DeleteTriangle changes the vertex's own lists during the loops below.
    const dynamic_array<int32_t> neighbours = vertex.neighbours, triangles = vertex.triangles;
    vertex.exists = false;
    if (target == kNone)
        return;
    // Triangles at the edge to the target would become lines. With six triangles around the
    // vertex, usually two go here and four are moved below.
    for (const int32_t i : triangles)
        if (m_Triangles[i].Has(target))
            DeleteTriangle(i);
    for (const int32_t i : triangles)
    {
        SimplifyTriangle& triangle = m_Triangles[i];
        if (!triangle.exists)
            continue;
        std::replace(triangle.vertices, triangle.vertices + 3, index, target);
        m_Vertices[target].triangles.push_back(i);
        JoinVertices(triangle);
        triangle.normal =
            GetNormal(m_Vertices[triangle.vertices[0]].position, m_Vertices[triangle.vertices[1]].position,
                      m_Vertices[triangle.vertices[2]].position);
    }
    vertex.triangles.clear();
    vertex.neighbours.clear();
    for (const int32_t neighbour : neighbours)
        erase(m_Vertices[neighbour].neighbours, index);
    // Their triangles have changed, and with them their costs. One that has lost its last triangle
    // gets the negative cost and goes as well.
    for (const int32_t neighbour : neighbours)
        if (m_Vertices[neighbour].exists)
            ChooseTarget(neighbour);
}

void Simplifier::CollapseFlatVertices()
{
    const int32_t count = m_Vertices.size();
    for (int32_t i = 0; i < count; ++i)
        ChooseTarget(i);
    // A collapse can make a vertex cheap that this pass has already gone by, hence another pass.
    // It ends because each collapse uses up a vertex.
    for (bool hasCollapsed = true; hasCollapsed;)
    {
        hasCollapsed = false;
        for (int32_t i = 0; i < count; ++i)
            if (m_Vertices[i].exists && m_Vertices[i].cost < kCheapCollapse)
            {
                Collapse(i);
                hasCollapsed = true;
            }
    }
}

void Simplifier::Write(dynamic_array<Vector3f>& positions, dynamic_array<int32_t>& indices) const
{
    dynamic_array<int32_t> newIndices(kMemTempAlloc);
    positions.clear();
    for (const SimplifyVertex& vertex : m_Vertices)
    {
        // Vertices that are gone get a number too, to keep the places aligned: with the second of
        // three gone the numbers are 0, 1, 1. No existing triangle uses the spare one.
        newIndices.push_back(positions.size());
        if (vertex.exists)
            positions.push_back(vertex.position);
    }
    indices.clear();
    for (const SimplifyTriangle& triangle : m_Triangles)
        if (triangle.exists)
            for (const int32_t vertex : triangle.vertices)
                indices.push_back(newIndices[vertex]);
}
} // namespace

void SimplifyWalkableSurface(dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles)
{
    // The simplifier works on its own copy, so the arguments can be both input and output. If no
    // triangle faces up, all vertices are without neighbours, and both arrays end up empty.
    Simplifier simplifier(vertices, triangles);
    simplifier.DropSteepTriangles();
    if (simplifier.ReplaceByOutline(vertices, triangles))
        return;
    simplifier.CollapseFlatVertices();
    simplifier.Write(vertices, triangles);
}
