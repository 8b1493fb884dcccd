/*
 * Cuts convex holes out of a mesh's polygons. For each cut, ClipPolys clips a copy of the outline
 * to the planes, which leaves the hole, then fills the space between outline and hole with
 * triangles and merges these into larger convex polygons. Tags tell for each edge of the hole
 * whether it comes from the outline or from a plane, and SubtractHole relies on them. The pieces
 * have no neighbours yet, so DynamicMesh::FindNeighbors has to follow.
 */
#include "Modules/AI/DynamicMesh/PolygonClipping.h"

#include "Modules/AI/NavMesh/NavigationGeometry.h"

#include <algorithm>

static float GetDistance(const Vector4f& plane, const Vector3f& point)
{
    // Positive means outside the hole. The comparisons with epsilon take it as a length, so the
    // plane's normal should have length 1.
    return Dot(plane.GetXYZ(), point) + plane.w;
}

/// Does one step of the algorithm of Sutherland and Hodgman.
ClipResult ClipPolyByPlane(PolygonCorners& inside, const PolygonCorners& polygon, const Vector4f& plane, float epsilon,
                           EdgeTags* tags, uint32_t planeIndex)
{
    const size_t count = polygon.size();
    dynamic_array<float> distances(kMemTempAlloc);
    float nearest = __FLT_MAX__, farthest = -__FLT_MAX__;
    for (const Vector3f& corner : polygon)
    {
        const float distance = GetDistance(plane, corner);
        // A corner close to the plane counts as lying on it. It is kept as it is instead of
        // getting a second point right beside it.
        distances.push_back(std::abs(distance) < epsilon ? 0 : distance);
        nearest = std::min(nearest, distances.back());
        farthest = std::max(farthest, distances.back());
    }
    // Without a cut, neither inside nor the tags are touched, and the caller goes on with the
    // polygon it has. A polygon that lies in the plane counts as inside.
    if (farthest <= 0)
        return kClipAllInside;
    // If a corner touches the plane and the rest is outside, this is not met. The cut then leaves
    // a single point or a line, which SubtractHole has to cope with.
    if (nearest > 0)
        return kClipAllOutside;

    inside.clear();
    EdgeTags newTags(kMemTempAlloc);
    const EdgeTag planeTag = kEdgeTagHull | planeIndex;
    const auto add = [&](const Vector3f& corner, EdgeTag tag)
    {
        inside.push_back(corner);
        newTags.push_back(tag);
    };
    for (size_t i = 0, previous = count - 1; i < count; previous = i++)
    {
        // A tag belongs to the edge that ends at its corner. From -1 to 3 the new point lies a
        // quarter of the way from the inner corner, and from 3 to -1 it is the same point. On the
        // way out it ends the old edge, on the way in it ends the new one along the plane.
        const float from = distances[previous], to = distances[i];
        const EdgeTag tag = tags ? (*tags)[i] : 0;
        // Always from the inside: two polygons that share the edge get the same point.
        if (from > 0 && to < 0)
            add(Lerp(polygon[i], polygon[previous], to / (to - from)), planeTag);
        else if (from < 0 && to > 0)
            add(Lerp(polygon[previous], polygon[i], from / (from - to)), tag);
        if (to <= 0)
            add(polygon[i], from > 0 && to == 0 ? planeTag : tag);
    }
    if (tags)
        *tags = std::move(newTags);
    return kClipCut;
}

void ClipPolyByPlanes(PolygonCorners& polygon, PolygonCorners& scratch, const dynamic_array<Vector4f>& planes,
                      float epsilon, EdgeTags* tags)
{
    // The position of a plane goes into the tags, and SubtractHole finds the plane again by it.
    // The order must not change in between.
    for (uint32_t i = 0; i < planes.size(); ++i)
        switch (ClipPolyByPlane(scratch, polygon, planes[i], epsilon, tags, i))
        {
        case kClipAllOutside:
            // The tags are left over from before in this case, so the caller must check for an
            // empty polygon first.
            polygon.clear();
            return;
        case kClipCut:
            // The old polygon becomes the scratch space, which the next cut clears.
            std::swap(polygon, scratch);
            break;
        case kClipAllInside:
            break;
        }
}

namespace
{
using Pieces = dynamic_array<PolygonCorners>;

void AddTriangle(Pieces& pieces, const Vector3f& a, const Vector3f& b, const Vector3f& c)
{
    PolygonCorners& triangle = pieces.emplace_back(kMemTempAlloc);
    for (const Vector3f& corner : {a, b, c})
        triangle.push_back(corner);
}

bool IsFlat(const Vector3f& a, const Vector3f& b, const Vector3f& c)
{
    return Cross(b - a, c - a) == Vector3f::kZero;
}

constexpr int32_t kNone = -1;

/// Returns the corner that lies farthest beyond the plane, or kNone.
int32_t FindFarthestCorner(const PolygonCorners& outline, const Vector4f& plane, float epsilon)
{
    int32_t corner = kNone;
    // Starting at epsilon leaves out corners that count as lying on the plane. If no corner is
    // beyond it, there is nothing to fill on that side.
    float farthest = epsilon;
    for (size_t i = 0; i < outline.size(); ++i)
        if (const float distance = GetDistance(plane, outline[i]); distance > farthest)
        {
            farthest = distance;
            corner = int32_t(i);
        }
    return corner;
}

/// Triangles for what lies between the outline and the hole. Each edge of the hole gets one, to the corner of the
/// outline that is farthest beyond it, and each corner of the hole those to the outline's edges between two of these.
void SubtractHole(Pieces& pieces, const PolygonCorners& outline, const PolygonCorners& hole, const EdgeTags& tags,
                  const dynamic_array<Vector4f>& planes, float epsilon)
{
    const int32_t outlineCount = outline.size(), count = hole.size();
    dynamic_array<bool> isDone(kMemTempAlloc); // the edge that ends at the corner
    isDone.resize(outlineCount, false);
    // An edge that the hole has in common with the outline gets no triangle from the walks below,
    // and they stop there.
    for (const EdgeTag tag : tags)
        if (!(tag & kEdgeTagHull))
            isDone[tag] = true;
    const auto getNext = [=](int32_t i) { return (i + 1) % outlineCount; };
    const auto getPrevious = [=](int32_t i) { return (i + outlineCount - 1) % outlineCount; };
    const auto add = [&](const Vector3f& a, const Vector3f& b, const Vector3f& c)
    {
        if (IsFlat(a, b, c))
            return false;
        AddTriangle(pieces, a, b, c);
        return true;
    };

    // The hole merely touches the polygon. At corner 2 of a quad, the two edges that meet there
    // give flat triangles, and 2 0 1 and 2 3 0 remain.
    if (count == 1)
    {
        for (int32_t i = 0; i < outlineCount; ++i)
            if (!isDone[i])
                add(hole[0], outline[i], outline[getNext(i)]);
        return;
    }

    dynamic_array<int32_t> apexOfEdgeBefore(kMemTempAlloc), apexOfEdgeAfter(kMemTempAlloc);
    apexOfEdgeBefore.resize(count, kNone);
    apexOfEdgeAfter.resize(count, kNone);
    for (int32_t i = 0; i < count; ++i)
    {
        if (!(tags[i] & kEdgeTagHull))
            continue;
        // Without the hull bit, the tag is the plane's position.
        const int32_t apex = FindFarthestCorner(outline, planes[tags[i] & ~kEdgeTagHull], epsilon);
        if (apex == kNone)
            continue;
        const int32_t previous = (i + count - 1) % count;
        apexOfEdgeBefore[i] = apexOfEdgeAfter[previous] = apex;
        // The hole's edge is taken backwards, since the triangle lies on its other side and must
        // be clockwise too.
        add(hole[i], hole[previous], outline[apex]);
    }
    // With a square hole in the middle of a square, the four edges give four triangles. If the
    // outline starts at the bottom left, their apexes are corner 0 for the left, 1 for the top, 2
    // for the right and, as the first of two equals, 0 for the bottom. The hole's corners then add
    // one, one, two and no triangles for the outline's edges between these, eight in all.
    for (int32_t i = 0; i < count; ++i)
    {
        const int32_t before = apexOfEdgeBefore[i], after = apexOfEdgeAfter[i];
        if (before == after)
            continue;
        if (before != kNone)
            for (int32_t j = before, next = getNext(j); !isDone[next]; j = next, next = getNext(j))
            {
                if (!add(hole[i], outline[j], outline[next]))
                    break;
                isDone[next] = true;
                if (next == after)
                    break;
            }
        // Covers what the first walk couldn't reach, because it had no start or was stopped. If
        // that walk came as far as this apex, the edge is done and this one ends at once.
        if (after != kNone)
            for (int32_t j = after; !isDone[j]; j = getPrevious(j))
            {
                if (!add(hole[i], outline[getPrevious(j)], outline[j]))
                    break;
                isDone[j] = true;
                if (getPrevious(j) == before)
                    break;
            }
    }
}

bool IsConvex(const PolygonCorners& polygon)
{
    // Twice the area of the triangle at a corner has to exceed this. A corner just 0.005 off a
    // line of length 1 is refused as too straight.
    constexpr float kStraight = 0.01F;
    const size_t count = polygon.size();
    for (size_t i = 0; i < count; ++i)
    {
        const Vector3f &previous = polygon[i], &corner = polygon[(i + 1) % count], &next = polygon[(i + 2) % count];
        if (!(Cross2D(corner - previous, next - previous) > kStraight))
            return false;
    }
    return true;
}

bool TryMergePolys(PolygonCorners& merged, const PolygonCorners& a, const PolygonCorners& b)
{
    const size_t countA = a.size(), countB = b.size();
    // The two corners of the shared edge count once, so two triangles make a quad.
    if (countA < 3 || countB < 3 || countA + countB - 2 > kNavMeshVertsPerPoly)
        return false;
    const auto cornerA = [&](size_t i) -> const Vector3f& { return a[i % countA]; };
    const auto cornerB = [&](size_t i) -> const Vector3f& { return b[i % countB]; };
    for (size_t i = 0; i < countA; ++i)
        for (size_t j = 0; j < countB; ++j)
        {
            // The shared edge runs in opposite directions. Exact comparison works because the
            // pieces are built from copies of the same points.
            if (!(cornerA(i) == cornerB(j + 1) && cornerA(i + 1) == cornerB(j)))
                continue;
            merged.clear();
            // Each polygon leaves out the corner at which its shared edge begins, as the other one
            // supplies it. Q P S and P Q R become R P S Q, or the same ring from another start.
            for (size_t k = 1; k < countA; ++k)
                merged.push_back(cornerA(i + k));
            for (size_t k = 1; k < countB; ++k)
                merged.push_back(cornerB(j + k));
            return IsConvex(merged);
        }
    return false;
}

void MergePolys(Pieces& pieces)
{
    PolygonCorners merged(kMemTempAlloc);
    // Going down from the end, an erased piece doesn't disturb those still to be tried. A merged
    // piece stays at i and may grow further. The outcome depends on the order of the pieces.
    for (size_t i = 0; i < pieces.size(); ++i)
        for (size_t j = pieces.size(); --j > i;)
            if (TryMergePolys(merged, pieces[i], pieces[j]))
            {
                std::swap(pieces[i], merged);
                pieces.erase(&pieces[j]);
            }
}
} // namespace

bool ClipPolys(DynamicMesh& mesh, const dynamic_array<CarveCut>& cuts)
{
    bool hasChanged = false;
    PolygonCorners outline(kMemTempAlloc), hole(kMemTempAlloc), scratch(kMemTempAlloc);
    EdgeTags tags(kMemTempAlloc);
    Pieces pieces(kMemTempAlloc);
    for (const CarveCut& cut : cuts)
    {
        const size_t count = mesh.m_Polys.size(); // pieces are added behind these
        size_t removed = 0;
        for (size_t i = 0; i < count; ++i)
        {
            const uint32_t source = mesh.m_SourcePolys[i];
            // A cut names polygons of the tile. Pieces from earlier cuts keep their source, so
            // they are found and cut again.
            if (!contains(cut.polygons, source))
                continue;
            mesh.GetCorners(mesh.m_Polys[i], outline);
            hole.assign(outline.begin(), outline.end());
            tags.clear();
            for (size_t j = 0; j < outline.size(); ++j)
                tags.push_back(j);
            ClipPolyByPlanes(hole, scratch, cut.planes, mesh.m_Epsilon, &tags);
            // The hole misses this polygon, which stays untouched. A hole that only touches it is
            // not empty and still leads to new pieces.
            if (hole.empty())
                continue;
            pieces.clear();
            // If the hole covers the whole polygon, no pieces come out and the polygon simply
            // disappears.
            SubtractHole(pieces, outline, hole, tags, cut.planes, mesh.m_Epsilon);
            MergePolys(pieces);
            // Fills the gap with a polygon from the front that has already been visited, so the
            // unwanted places gather there. If 1 and 3 of four are cut, 0 moves to place 1 and
            // then to place 3, and erasing the first two places leaves 2 and 0.
            mesh.m_Polys[i] = mesh.m_Polys[removed];
            mesh.m_SourcePolys[i] = mesh.m_SourcePolys[removed++];
            for (const PolygonCorners& piece : pieces)
                mesh.AddPolygon(piece, source);
            hasChanged = true;
        }
        // Erased after the loop, since doing it earlier would shift the polygons still to be
        // visited.
        mesh.m_Polys.erase(mesh.m_Polys.begin(), mesh.m_Polys.begin() + removed);
        mesh.m_SourcePolys.erase(mesh.m_SourcePolys.begin(), mesh.m_SourcePolys.begin() + removed);
    }
    return hasChanged;
}
