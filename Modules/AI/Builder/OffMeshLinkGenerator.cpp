/*
 * Finds links by taking samples along the open edges of each tile's polygons and looking for
 * ground beyond them. SetTile fills a grid of cells; Generate then moves over that grid, adds tile
 * after tile to a navigation mesh of its own and collects the links of a tile once its neighbours
 * are in. Ground is looked up in the polygons by FindDropBelow, and the way to it is checked
 * against the voxels by IsPathBlocked. Every tile therefore has to be set before Generate starts.
 */
#include "Modules/AI/Builder/OffMeshLinkGenerator.h"

#include "Modules/AI/Builder/TileDataWriter.h"

#include <algorithm>
#include <cmath>

constexpr uint16_t kDropDownLink = 1, kJumpAcrossLink = 2;
constexpr uint8_t kJumpArea = 2;

// A ledge no higher than the agent can climb needs no link. With a climb of 0.4, a drop height of
// 0.4 gives no links and 0.5 does.
static bool WantsDropDownLinks(const NavMeshBuildSettings& settings)
{
    return settings.ledgeDropHeight > settings.agentClimb;
}

// The jump has to be longer than the agent is wide: with a radius of 0.5, a distance of 1.0 gives
// no links and 1.2 does.
static bool WantsJumpAcrossLinks(const NavMeshBuildSettings& settings)
{
    return settings.maxJumpAcrossDistance > 2 * settings.agentRadius;
}

bool OffMeshLinkGenerator::IsWanted(const NavMeshBuildSettings& settings)
{
    return WantsDropDownLinks(settings) || WantsJumpAcrossLinks(settings);
}

// Both corners belong to the build, hence the added one: first.x 2 and last.x 4 make a width of 3.
OffMeshLinkGenerator::OffMeshLinkGenerator(const NavMeshBuildSettings& settings, const VoxelConfig& voxels,
                                           BuildTileCoord first, BuildTileCoord last)
    : m_Settings(settings)
    , m_Voxels(voxels)
    , m_First(first)
    , m_Width(last.x - first.x + 1)
    , m_Height(last.z - first.z + 1)
    , m_Cells(std::make_unique<OffMeshLinkTileCell[]>(size_t(m_Width) * m_Height))
{
}

// Turns tile coordinates into a place in the rows of m_Cells. With m_First (2, 3) and a width of
// 4, tile (3, 5) is cell 2 * 4 + 1 = 9. Null for tiles outside the build, which callers count on
// because Generate steps past the borders.
OffMeshLinkGenerator::OffMeshLinkTileCell* OffMeshLinkGenerator::GetCell(int32_t x, int32_t z)
{
    x -= m_First.x;
    z -= m_First.z;
    return x >= 0 && x < m_Width && z >= 0 && z < m_Height ? &m_Cells[size_t(z) * m_Width + x] : nullptr;
}

// Takes over the three objects. The tile must lie within the build, as the cell is used without a
// null check. A call writes to its own cell alone, so calls for different tiles don't touch the
// same data.
void OffMeshLinkGenerator::SetTile(BuildTileCoord tile, Heightfield solid, PolyMesh mesh, PolyMeshDetail detail)
{
    OffMeshLinkTileCell& cell = *GetCell(tile.x, tile.z);
    cell.heightfield = std::move(solid);
    cell.polyMesh = std::move(mesh);
    cell.detailMesh = std::move(detail);
}

// --- One tile after the other ---

/// The links of a tile need the voxels of all tiles around it. Those of tiles farther back are freed.
void OffMeshLinkGenerator::Generate(dynamic_array<AutoOffMeshLinkData>& links)
{
    m_SurfaceId = m_NavMesh.AddSurface(m_Width * m_Height, m_Settings, Vector3f::kZero, Quaternionf::kIdentity);
    m_Query.Init(&m_NavMesh, 0);
    // When (x, z) is added, the tile diagonally behind it has all eight neighbours that exist.
    // Once that one has its links, the tile two steps back was needed for the last time.
    // Generating before adding would miss voxels ahead, and releasing earlier would lose those
    // behind.
    const auto step = [&](int32_t x, int32_t z)
    {
        AddWindowTile(x, z);
        GenerateTileLinks(x - 1, z - 1, links);
        ReleaseCell(x - 2, z - 2);
    };
    // The loops include the end, one past the last tile, because links lag one step behind: in a
    // build of 3 by 2 tiles from (0, 0), step (3, 2) handles the last tile (2, 1).
    const int32_t endX = m_First.x + m_Width, endZ = m_First.z + m_Height;
    // The inner loop runs along the shorter side, since about two of its rows hold voxels at a
    // time. For 100 by 4 tiles these are rows of 4, not of 100.
    if (m_Height >= m_Width)
        for (int32_t z = m_First.z; z <= endZ; ++z)
            for (int32_t x = m_First.x; x <= endX; ++x)
                step(x, z);
    else
        for (int32_t x = m_First.x; x <= endX; ++x)
            for (int32_t z = m_First.z; z <= endZ; ++z)
                step(x, z);
}

// Steps past the border and tiles without a mesh add nothing; their tileRef stays 0, by which
// GenerateTileLinks skips them. If no tile data can be made, the voxels go too, and
// GetHeightfieldAt gives null there from then on.
void OffMeshLinkGenerator::AddWindowTile(int32_t x, int32_t z)
{
    OffMeshLinkTileCell* cell = GetCell(x, z);
    if (!cell || !cell->polyMesh || !cell->detailMesh)
        return;
    if (CreateTileData(cell->tileData, *cell->polyMesh, *cell->detailMesh, m_Settings.agentTypeID, x, z))
        m_NavMesh.AddTile(cell->tileData.data(), cell->tileData.size(), 0, m_SurfaceId, &cell->tileRef);
    else
        ReleaseCell(x, z);
}

// Leaves tileData and tileRef alone: the navigation mesh still reads those bytes, and the polygons
// of the tile can still be found as ground.
void OffMeshLinkGenerator::ReleaseCell(int32_t x, int32_t z)
{
    OffMeshLinkTileCell* cell = GetCell(x, z);
    if (!cell)
        return;
    cell->heightfield.reset();
    cell->polyMesh.reset();
    cell->detailMesh.reset();
}

void OffMeshLinkGenerator::GenerateTileLinks(int32_t x, int32_t z, dynamic_array<AutoOffMeshLinkData>& links)
{
    const OffMeshLinkTileCell* cell = GetCell(x, z);
    if (!cell || !cell->polyMesh || cell->tileRef == 0)
        return;
    dynamic_array<WallEdge> edges(kMemTempAlloc);
    CollectWallEdges(*cell, edges);
    // Runs one kind of search over all edges, then turns its candidates into links. The type and
    // the member function are passed together, so another kind of link needs just one more call
    // below.
    const auto add = [&](uint16_t linkType, auto collect)
    {
        dynamic_array<LinkCandidate> candidates(kMemTempAlloc);
        for (const WallEdge& edge : edges)
            (this->*collect)(edge, candidates);
        for (const LinkCandidate& candidate : candidates)
            links.push_back({candidate.start, candidate.end, m_Settings.agentRadius, linkType, kJumpArea, 0});
    };
    if (WantsDropDownLinks(m_Settings))
        add(kDropDownLink, &OffMeshLinkGenerator::CollectDropDownLinks);
    if (WantsJumpAcrossLinks(m_Settings))
        add(kJumpAcrossLink, &OffMeshLinkGenerator::CollectJumpAcrossLinks);
}

void OffMeshLinkGenerator::CollectWallEdges(const OffMeshLinkTileCell& cell, dynamic_array<WallEdge>& edges) const
{
    const QueryFilter everything;
    for (int32_t i = 0; i < cell.polyMesh->npolys; ++i)
    {
        if (!GeneratesLinks(cell.polyMesh->areas[i]))
            continue;
        constexpr int32_t kMaxSegments = 18;
        Vector3f segments[2 * kMaxSegments];
        int32_t count = 0;
        // A polygon's reference is that of its tile with the index in the low bits. The segments
        // come back as pairs of points, which is why the array has two entries for each.
        m_Query.GetPolygonEdgeSegments(cell.tileRef | i, everything, segments, nullptr, count, kMaxSegments);
        for (int32_t j = 0; j < count; ++j)
        {
            const Vector3f &start = segments[2 * j], &end = segments[2 * j + 1];
            // The edge turned by a quarter in the ground plane, with its height ignored: from (0,
            // 0, 0) to (1, 0, 0) the normal is (0, 0, 1). It relies on the order in which the
            // points of an edge come.
            edges.push_back({start, end, NormalizeSafe(Vector3f(start.z - end.z, 0, end.x - start.x))});
        }
    }
}

// --- Where one could land ---

/// Calls `visit(point)` from the middle outwards.
template <class Visit>
static void SampleSegment(const Vector3f& start, const Vector3f& end, float spacing, const Visit& visit)
{
    // The ends themselves are never visited. A length of 10 with a spacing of 3 gives the middle
    // and 3 to both sides, as 6 is beyond the half of 5. An edge no longer than two spacings gets
    // its middle alone.
    const Vector3f middle = (start + end) * 0.5F, step = NormalizeSafe(start - end) * spacing;
    visit(middle);
    const float half = Magnitude(end - start) / 2;
    for (int32_t i = 1; float(i) * spacing < half; ++i)
    {
        visit(middle + step * float(i));
        visit(middle - step * float(i));
    }
}

/// Returns the distance between two samples: the width of an agent.
float OffMeshLinkGenerator::GetSampleSpacing() const
{
    // With a radius of 3 voxels of 0.25 this is 1.5. The lower limit of one voxel matters for a
    // radius of 0, where a spacing of 0 would keep SampleSegment from reaching the end of the
    // edge.
    return std::max(2 * m_Voxels.walkableRadius, 1) * m_Voxels.cellSize;
}

void OffMeshLinkGenerator::CollectDropDownLinks(const WallEdge& edge, dynamic_array<LinkCandidate>& links) const
{
    // Far enough out for the agent to be clear of the ledge: voxels of 0.2 and a radius of 0.5
    // give 0.8 + 1.0 = 1.8.
    const Vector3f outwards = edge.normal * (4 * m_Voxels.cellSize + 2 * m_Settings.agentRadius);
    const float minDrop = float(m_Voxels.walkableClimb) * m_Voxels.cellHeight;
    SampleSegment(edge.start, edge.end, GetSampleSpacing(),
                  [&](const Vector3f& start)
                  {
                      const Vector3f beyond = start + outwards;
                      const float drop = FindDropBelow(beyond, m_Settings.ledgeDropHeight);
                      const Vector3f landing = beyond - Vector3f::kYAxis * drop;
                      // A drop within the climb height is no ledge. Where there is no ground the
                      // drop is infinite and fails the second test, so the landing computed from
                      // it is never used.
                      if (drop > minDrop && drop < m_Settings.ledgeDropHeight && !IsDropDownPathBlocked(start, landing))
                          links.push_back({start, landing});
                  });
}

/// The lowest span above and below a point; each leads to the next one up. Null when there is none.
static const rcSpan* FindColumn(const rcHeightfield& field, const Vector3f& point)
{
    // Rounding down matters left of the field: a plain cast would turn -0.5 into column 0, while
    // floor gives -1, which is rejected.
    const int32_t x = int32_t(std::floor((point.x - field.bmin[0]) / field.cs));
    const int32_t z = int32_t(std::floor((point.z - field.bmin[2]) / field.cs));
    return x >= 0 && x < field.width && z >= 0 && z < field.height ? field.spans[x + z * field.width] : nullptr;
}

/// The highest surface below a point. Returns false when there is none.
static bool HeightfieldFindSurfaceBelow(const rcHeightfield& field, const Vector3f& point, float& height)
{
    // Spans are ordered upwards, so a later hit is a higher one and may replace the earlier. The
    // height is left unset when nothing is found.
    bool isFound = false;
    for (const rcSpan* span = FindColumn(field, point); span; span = span->next)
        if (const float top = field.bmin[1] + float(span->smax) * field.ch; top < point.y)
        {
            height = top;
            isFound = true;
        }
    return isFound;
}

void OffMeshLinkGenerator::CollectJumpAcrossLinks(const WallEdge& edge, dynamic_array<LinkCandidate>& links) const
{
    constexpr float kTwoDiagonals = 2.83F; // of a square: beyond the tiles around this one there are no voxels
    // The search runs a little above the start, so that ground slightly higher counts as well.
    // With voxels 0.2 high the lift is 0.4 and the tolerance 0.84: a landing may be up to 0.4
    // above the start or 0.44 below it.
    const float spacing = GetSampleSpacing(), lift = 2 * m_Voxels.cellHeight, tolerance = 2.1F * lift;
    const float reach =
        std::min(float(m_Voxels.tileSize) * m_Voxels.cellSize * kTwoDiagonals, m_Settings.maxJumpAcrossDistance);
    const Vector3f step = edge.normal * m_Voxels.cellSize;
    SampleSegment(edge.start, edge.end, spacing,
                  [&](const Vector3f& start)
                  {
                      // Starts one agent's width away from the edge and moves on by one voxel at a
                      // time.
                      Vector3f point = start + edge.normal * spacing + Vector3f::kYAxis * lift;
                      for (float distance = 0; distance < reach; distance += m_Voxels.cellSize, point += step)
                      {
                          const rcHeightfield* field = GetHeightfieldAt(point);
                          float top;
                          // The voxels are asked first, which spares a polygon query wherever
                          // there is no surface at about this height. The polygons then decide,
                          // since a solid surface need not be one to walk on.
                          if (!field || !HeightfieldFindSurfaceBelow(*field, point, top) || point.y - top > tolerance)
                              continue;
                          const float drop = FindDropBelow(point, tolerance);
                          if (drop > tolerance)
                              continue;
                          const Vector3f landing = point - Vector3f::kYAxis * drop;
                          if (!IsJumpPathBlocked(start, landing))
                              links.push_back({start, landing});
                          // The first ground ends the search for this sample, even if the way to
                          // it is blocked; what lies behind it is not tried. The other samples of
                          // the edge go on.
                          return;
                      }
                  });
}

/// How far it is to the next ground right below a point. Infinite when there is none.
float OffMeshLinkGenerator::FindDropBelow(const Vector3f& point, float depth) const
{
    // Limits the query box to one unit below the build. From a height of 5 above the lowest point,
    // a depth of 1000 becomes 6.
    depth = std::min(depth, point.y - m_Voxels.bounds.m_Min.y + 1); // any depth may be allowed
    constexpr int32_t kMaxPolys = 128;
    NavMeshPolyRef polys[kMaxPolys];
    // The box has no width, and its top is at the point itself. Its overlap is only a first
    // choice: each polygon is then checked for ground under the point, and the nearest wins. That
    // ground can lie deeper than asked, so callers compare the result with their own limit.
    const int32_t count = m_Query.QueryPolygons(point - Vector3f(0, depth / 2, 0), Vector3f(0, depth / 2, 0),
                                                QueryFilter(), polys, kMaxPolys);
    float drop = __builtin_inff();
    for (int32_t i = 0; i < count; ++i)
    {
        const NavMeshTile* tile;
        const NavMeshPoly* poly;
        Vector3f ground;
        if (NavMeshSucceeded(m_NavMesh.GetTileAndPolyByRef(polys[i], tile, poly)) &&
            m_Query.ClosestPointOnPolyInTile(*tile, *poly, point, ground) && point.y > ground.y)
            drop = std::min(drop, point.y - ground.y);
    }
    return drop;
}

// --- What is in the way ---

const rcHeightfield* OffMeshLinkGenerator::GetHeightfieldAt(const Vector3f& point) const
{
    // Tiles are counted from the origin of the world, not from the bounds of the build. With tiles
    // 16 wide, x = -3 is in tile -1, which again needs floor instead of a cast.
    const float tileWidth = float(m_Voxels.tileSize) * m_Voxels.cellSize;
    const OffMeshLinkTileCell* cell = const_cast<OffMeshLinkGenerator*>(this)->GetCell(
        int32_t(std::floor(point.x / tileWidth)), int32_t(std::floor(point.z / tileWidth)));
    return cell ? cell->heightfield.get() : nullptr;
}

static bool HeightfieldHasSpanInRange(const rcHeightfield& field, const Vector3f& point, float low, float high)
{
    // A span that merely touches the band is not in the way, as both comparisons are strict.
    for (const rcSpan* span = FindColumn(field, point); span; span = span->next)
        if (field.bmin[1] + float(span->smin) * field.ch < high && field.bmin[1] + float(span->smax) * field.ch > low)
            return true;
    return false;
}

/// Goes from one point to the other, half a voxel at a time, and looks an agent's radius to both sides.
/// `getBand(left)` tells the heights when so much of the way is left.
template <class GetBand>
bool OffMeshLinkGenerator::IsPathBlocked(const Vector3f& start, const Vector3f& end, const GetBand& getBand) const
{
    // Heights play no part in the direction; they come from getBand alone. Points right above each
    // other have no way between them, and returning early avoids a division by zero.
    const Vector3f way(end.x - start.x, 0, end.z - start.z);
    const float length = Magnitude(way), step = m_Voxels.cellSize / 2;
    const float radius = float(m_Voxels.walkableRadius) * m_Voxels.cellSize;
    if (length == 0)
        return false;
    const Vector3f forward = way / length, sideways(forward.z, 0, -forward.x);
    for (float t = 0; t < length; t += step)
    {
        const Band band = getBand(length - t);
        for (float side = 0; side == 0 || side < radius; side += step)
            for (const float sign : {1.0F, -1.0F})
            {
                const Vector3f point = start + forward * t + sideways * (side * sign);
                const rcHeightfield* field = GetHeightfieldAt(point);
                // Where no voxels are held, the way counts as free.
                if (field && HeightfieldHasSpanInRange(*field, point, band.low, band.high))
                    return true;
            }
    }
    return false;
}

/// Checks the way over the ledge, which leads down only at the end.
bool OffMeshLinkGenerator::IsDropDownPathBlocked(const Vector3f& start, const Vector3f& landing) const
{
    // Obstacles up to one voxel above the climb height are ignored. With voxels 0.2 high, a climb
    // of 2 and a height of 10, the band goes from 0.6 to 2.0 above the start. The minimum of 0.01
    // keeps it from being empty for low agents.
    const float step = float(m_Voxels.walkableClimb + 1) * m_Voxels.cellHeight;
    const float height = std::max(float(m_Voxels.walkableHeight) * m_Voxels.cellHeight - step, 0.01F);
    const float radius = float(m_Voxels.walkableRadius) * m_Voxels.cellSize;
    return IsPathBlocked(start, landing,
                         [&](float left) {
                             // Within the last radius the lower end sinks to the landing while the
                             // upper one stays, so the whole shaft the agent falls through has to
                             // be free.
                             return Band{(left < radius ? landing.y : start.y) + step, start.y + step + height};
                         });
}

bool OffMeshLinkGenerator::IsJumpPathBlocked(const Vector3f& start, const Vector3f& landing) const
{
    // Raising the lower end by the difference keeps the ground at the higher side from blocking
    // the jump. In the numbers above, a difference of 0.4 makes the band 1.0 to 2.0.
    const float difference = std::abs(start.y - landing.y);
    const float step = float(m_Voxels.walkableClimb + 1) * m_Voxels.cellHeight + difference;
    const float height = std::max(float(m_Voxels.walkableHeight) * m_Voxels.cellHeight - step, 0.01F);
    return IsPathBlocked(start, landing, [&](float) { return Band{start.y + step, start.y + step + height}; });
}
