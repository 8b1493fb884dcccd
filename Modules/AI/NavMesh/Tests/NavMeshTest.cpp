/*
 * Checks what a mesh does with its tiles and jumps: which bytes it refuses, how it links polygons
 * across tile borders, what becomes of references and links after a removal, and which polygons a
 * box touches. The tests build floors with NavMeshFloor, then read the result back through
 * DescribeLinks, which writes a polygon's links as text, or PolyCollector, which gathers what a
 * box query reports. Several tests go through add, check, remove and check again, so their steps
 * depend on the order.
 */
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/NavMeshFloor.h"

using GameData::FloorTile;
using GameData::GroundTile;

namespace
{
/// All links of a polygon, by edge, with the tile that they lead to.
std::string DescribeLinks(const NavMesh& navMesh, NavMeshPolyRef ref)
{
    std::vector<std::string> links;
    for (uint32_t i = navMesh.GetFirstLink(ref); i != kNavMeshNone; i = navMesh.GetLink(i).m_Next)
    {
        const NavMeshPolyLink& link = navMesh.GetLink(i);
        // A target is written as its polygon index alone, so equal numbers may stand for polygons
        // of different tiles.
        const std::string target = IsOffMeshRef(link.m_Ref) ? "jump" : std::to_string(DecodePolyIndex(link.m_Ref));
        const std::string side = link.m_Side == kSideInternal ? "" : " side " + std::to_string(link.m_Side);
        // A range is written only for links that cover a part of an edge in 255ths; an upper end
        // of 0 means there is none.
        const std::string part =
            link.m_BMax ? " " + std::to_string(link.m_BMin) + "-" + std::to_string(link.m_BMax) : "";
        links.push_back(std::to_string(link.m_Edge) + ":" + target + side + part);
    }
    // Sorting makes the text independent of the order in the list. It sorts as text, so "0:11"
    // comes before "0:7".
    std::sort(links.begin(), links.end());
    std::string text;
    for (const std::string& link : links)
        text += (text.empty() ? "" : ", ") + link;
    return text;
}

struct PolyCollector : PolyQueryCallback
{
    void Process(const NavMeshTile&, const NavMeshPolyRef* refs, const NavMeshPoly* const*, int count) override
    {
        // The batch sizes are kept apart from the references so that a test can see how the
        // results were divided.
        batches.push_back(count);
        found.insert(found.end(), refs, refs + count);
    }
    std::vector<int> batches;
    std::vector<NavMeshPolyRef> found;
};
} // namespace

TEST(NavMeshTest, RefusesTilesThatLeadAstray)
{
    const std::string good = FloorTile(0, 0, 2).Bytes();
    const auto with = [&](size_t offset, char value)
    {
        std::string bytes = good;
        bytes.at(offset) = value;
        return bytes;
    };
    // After a header of 72 bytes come 9 vertices, 4 polygons, 4 details and 8 triangles, so the
    // parts begin at 180, 308, 356 and 420. These sums must follow if the layout or the size of
    // the floor changes.
    const size_t polys = 72 + 9 * 12, details = polys + 4 * 32, triangles = details + 4 * 12, nodes = triangles + 8 * 8;
    const NavMeshStatus wrongFormat = kNavMeshFailure | kNavMeshWrongVersion;
    // A changed byte goes just beyond what the tile has: 9 vertices end at index 8, and the
    // corners of a square at 3. Areas end at 31, as in QueryFilter. The size must fit exactly, so
    // one byte too many is refused like one too few.
    const struct
    {
        std::string bytes;
        NavMeshStatus status;
    } cases[] = {
        {good.substr(0, 71), kNavMeshFailure},
        {good + '\0', kNavMeshFailure},
        {with(0, 'V' + 1), kNavMeshFailure | kNavMeshWrongMagic},
        {with(4, 15), wrongFormat},
        {with(polys, 9), wrongFormat},            // no such vertex
        {with(polys + 12, 5), wrongFormat},       // nor polygon
        {with(polys + 28, 7), wrongFormat},       // too many corners
        {with(polys + 29, 32), wrongFormat},      // no such area
        {with(details + 4, 7), wrongFormat},      // triangles of nobody
        {with(triangles, 4), wrongFormat},        // no such corner
        {with(nodes + 16 + 12, -9), wrongFormat}, // out of the tree
        {GameData::GroundTile().Bytes(GameData::ByteOrder::Big), kNavMeshFailure | kNavMeshWrongMagic},
        {GameData::GroundTile().Bytes(), kNavMeshSuccess},
        {good, kNavMeshSuccess},
    };
    NavMesh navMesh;
    const int32_t surface = navMesh.AddSurface(0, {}, Vector3f::kZero, Quaternionf::kIdentity);
    for (auto each : cases)
        EXPECT_EQ(navMesh.AddTile(reinterpret_cast<uint8_t*>(each.bytes.data()), each.bytes.size(), 0, surface),
                  each.status)
            << &each - cases;
}

TEST(NavMeshTest, TilesAreJoinedWhereTheirGroundMeets)
{
    // A floor of 4 x 4 m; beside it two narrow ones, a step and a drop.
    NavMeshFloor floor(4);
    const GroundTile wide{.min = {0, 0, 0},
                          .max = {4, 0, 4},
                          .vertices = {{0, 0, 0}, {0, 0, 4}, {4, 0, 4}, {4, 0, 0}},
                          .polygons = {{{0, 1, 2, 3}}}};
    // The edge of the second polygon falls from y = 1 to y = -0.5 and passes the floor's height at
    // z = 3.33. It is linked over its whole width all the same.
    const GroundTile beside{.x = 1,
                            .min = {4, -1, 0},
                            .max = {8, 1, 4},
                            .vertices = {{4, 0.2F, 0},
                                         {4, 0.2F, 2},
                                         {8, 0, 2},
                                         {8, 0, 0}, // a step
                                         {4, 1, 2},
                                         {4, -0.5F, 4},
                                         {8, 0, 4},
                                         {8, 0, 2}}, // a slope through the floor
                            .polygons = {{{0, 1, 2, 3}}, {{4, 5, 6, 7}}}};
    const NavMeshPolyRef first = floor.Add(wide), second = floor.Add(beside);
    // Ranges follow the direction of the edge. Edge 2 of the floor runs from z = 4 back to z = 0,
    // so polygon 1, at z = 2 to 4, has the first half and polygon 0 the second.
    EXPECT_EQ(DescribeLinks(floor.navMesh, first), "2:0 side 0 127-255, 2:1 side 0 0-127");
    // Seen from here the whole edge is covered, and the side is the opposite one: 4 instead of 0.
    EXPECT_EQ(DescribeLinks(floor.navMesh, second), "0:0 side 4 0-255");

    // Too high to step on; and nobody is linked to what is gone.
    GroundTile high = wide;
    // The copy moves one tile to the left and 1 m up. Its edge meets the floor's at x = 0, but the
    // step is 1 m instead of the 0.2 m that was linked above.
    high.x = -1;
    high.min = {-4, 1, 0};
    high.max = {0, 1, 4};
    for (auto& vertex : high.vertices)
        vertex = {vertex[0] - 4, 1, vertex[2]};
    const NavMeshPolyRef third = floor.Add(high);
    EXPECT_EQ(DescribeLinks(floor.navMesh, third), "");
    EXPECT_EQ(floor.navMesh.RemoveTile(second, floor.surface), kNavMeshSuccess);
    // Removal must also take back the neighbours' links, or they would lead to polygons that no
    // longer exist.
    EXPECT_EQ(DescribeLinks(floor.navMesh, first), "");
    EXPECT_EQ(floor.navMesh.RemoveTile(second, floor.surface), kNavMeshFailure | kNavMeshInvalidParam);
}

TEST(NavMeshTest, ReferencesOutliveWhatTheyName)
{
    NavMeshFloor floor(2);
    const std::string bytes = FloorTile(0, 0, 2).Bytes();
    const NavMeshPolyRef old = floor.Add(bytes);
    // A floor of 2 x 2 has polygons 0 to 3, so 3 is the last valid index.
    EXPECT_TRUE(floor.navMesh.IsValidPolyRef(old | 3));
    EXPECT_FALSE(floor.navMesh.IsValidPolyRef(old | 4));
    EXPECT_FALSE(floor.navMesh.IsValidPolyRef(0));
    EXPECT_EQ(floor.navMesh.GetPolySurfaceId(old), floor.surface);
    floor.navMesh.RemoveTile(old, floor.surface);
    const NavMeshPolyRef fresh = floor.Add(bytes);
    // The new tile takes the place of the old one, yet the old reference stays invalid: it can't
    // be mistaken for the new ground.
    EXPECT_TRUE(AreInSameTile(old, fresh));
    EXPECT_FALSE(floor.navMesh.IsValidPolyRef(old));
    // Flags of 0 share no bit with any mask, so QueryFilter::Passes turns a polygon that is gone
    // away.
    EXPECT_EQ(floor.navMesh.GetPolyFlags(old), 0);
    EXPECT_EQ(floor.navMesh.GetPolyAgentTypeId(old), -1);
    EXPECT_EQ(floor.navMesh.GetPolyFlags(fresh), 1);
}

TEST(NavMeshTest, BoxesFindWhatTheyTouch)
{
    NavMeshFloor floor(9, {100, 10, 0}, EulerToQuaternion({0, 1.5707964F, 0}));
    for (const bool hasTree : {true, false})
    {
        // Column -1 covers z = 0 to 9 in the world, and column 40 begins at 40 * 9 = 360 m, at z =
        // -360. One tile has a tree and the other has none; both must answer alike.
        GroundTile tile = FloorTile(hasTree ? -1 : 40, 0, 9);
        tile.hasTree = hasTree;
        floor.Add(tile);
    }
    const auto find = [&](const Vector3f& center, const Vector3f& extents)
    {
        PolyCollector collector;
        floor.navMesh.QueryPolygons(-1, center, extents, collector);
        return collector;
    };
    // x of the surface leads to -z, and its z to x.
    EXPECT_EQ(find({100.5F, 10, 0.4F}, {0.05F, 1, 0.05F}).found.size(), 1);
    // Along the surface's x the box goes from 359.5 to 362.5, but ground begins at 360: three
    // polygons.
    EXPECT_EQ(find({100.5F, 10, -361}, {0.1F, 1, 1.5F}).found.size(), 3);
    const float infinity = __builtin_inff(), nan = __builtin_nanf("");
    // Each tile has 81 polygons, reported as 32 + 32 + 17. A batch ends with its tile and isn't
    // filled up from the next one.
    EXPECT_EQ(find({100, 10, 0}, {infinity, infinity, infinity}).batches, (std::vector<int>{32, 32, 17, 32, 32, 17}));
    // 1e38 + 3e38 is more than a float can hold and becomes infinite; all 2 * 81 polygons must
    // still be found.
    EXPECT_EQ(find({1e38F, 0, 0}, {3e38F, 3e38F, 3e38F}).found.size(), 162);
    // Infinite boxes are allowed, but a NaN in the centre or the extents finds nothing.
    EXPECT_TRUE(find({nan, 10, 0}, {infinity, infinity, infinity}).found.empty());
    EXPECT_TRUE(find({100, 10, 0}, {1, nan, 1}).found.empty());

    PolyCollector others;
    floor.navMesh.QueryPolygons(7, {100, 10, 0}, {9, 9, 9}, others);
    floor.navMesh.QueryPolygons(-1, {100, 10, 0}, {9, 9, 9}, others, floor.surface + 1);
    // One collector serves both calls, since neither a foreign agent type nor a foreign surface
    // may add anything to it.
    EXPECT_TRUE(others.found.empty());
}

TEST(NavMeshTest, JumpsAreAttachedToTheGroundNearTheirEnds)
{
    NavMeshFloor floor(4);
    NavMesh& navMesh = floor.navMesh;
    const NavMeshPolyRef left = floor.Add(FloorTile(0, 0, 4));
    // Polygons are counted along x, four to a row, so the start is over polygon 3. The end is over
    // column 2, which has no tile yet.
    const OffMeshConnectionParams point{
        .start = {3.5F, 0.1F, 0.5F}, .end = {8.5F, 0, 0.5F}, .flags = 4, .area = 2, .userId = 5};
    const uint32_t version = navMesh.GetOffMeshConnectionVersion();
    const NavMeshPolyRef jump = navMesh.AddOffMeshConnection(point, 0.5F, 0.4F);
    EXPECT_NE(navMesh.GetOffMeshConnectionVersion(), version);
    EXPECT_EQ(DescribeLinks(navMesh, jump), "0:3");
    EXPECT_EQ(DescribeLinks(navMesh, left | 3), "0:2, 0:jump, 1:7");

    // Its other end finds ground when there is some; nobody goes back.
    const NavMeshPolyRef right = floor.Add(FloorTile(2, 0, 4));
    EXPECT_EQ(DescribeLinks(navMesh, jump), "0:3, 1:0");
    // The jump leads one way, so the polygon where it lands gets no link back to it.
    EXPECT_EQ(navMesh.FindLink(navMesh.GetFirstLink(right), jump), kNavMeshNone);
    Vector3f start, end;
    EXPECT_EQ(navMesh.GetOffMeshConnectionPolyEndPoints(left | 3, jump, start, end), kNavMeshSuccess);
    EXPECT_EQ(start, point.start);
    EXPECT_EQ(end, point.end);

    // A wide one, over two polygons on this side. What leaves on the right arrives on the right.
    OffMeshConnectionParams wide = point;
    wide.start = {3.5F, 0, 2};
    wide.end = {8.5F, 0, 2};
    wide.width = 1;
    wide.bidirectional = true;
    const NavMeshPolyRef bridge = navMesh.AddOffMeshConnection(wide, 0.5F, 0.4F);
    // The ends reach from z = 1.5 to 2.5, over polygons 7 and 11 here and 4 and 8 there. Their
    // ranges run against each other: 0 is z = 2.5 at the start, but z = 1.5 at the end.
    EXPECT_EQ(DescribeLinks(navMesh, bridge), "0:11 0-127, 0:7 127-255, 1:4 0-127, 1:8 127-255");
    // At z = 1.6 the start is left at 0.9 of its width. The far end has to be entered at 1 - 0.9 =
    // 0.1, which is z = 1.6 again; without the reversal one would arrive at 2.4.
    EXPECT_EQ(navMesh.GetOffMeshConnectionEndPoints(left | 7, bridge, right | 4, {3, 0, 1.6F}, start, end),
              kNavMeshSuccess);
    EXPECT_NEAR(start.z, 1.6F, 0.01F);
    EXPECT_NEAR(end.z, 1.6F, 0.01F);

    navMesh.RemoveTile(right, floor.surface);
    // The connection outlives the ground at its far end; only the links there go, and an end
    // without ground has polygon 0.
    EXPECT_EQ(DescribeLinks(navMesh, bridge), "0:11 0-127, 0:7 127-255");
    EXPECT_EQ(navMesh.GetOffMeshConnectionByRef(jump)->m_Ends[1].m_ConnectedPoly, 0);
    EXPECT_EQ(navMesh.RemoveOffMeshConnection(jump), kNavMeshSuccess);
    EXPECT_EQ(DescribeLinks(navMesh, left | 3), "0:2, 1:7");
    EXPECT_EQ(navMesh.RemoveOffMeshConnection(jump), kNavMeshFailure | kNavMeshInvalidParam);
    // The wide connection is the only one left, so none follows the first.
    EXPECT_EQ(navMesh.GetNextOffMeshConnection(navMesh.GetFirstOffMeshConnection()), nullptr);
}

TEST(NavMeshTest, QueriesLearnWhenTheirMeshGoes)
{
    NavMeshQuery query;
    {
        NavMesh navMesh;
        query.Init(&navMesh, 0);
        // Locals are destroyed in reverse order, so this query goes before its mesh, which must
        // not touch it afterwards. The outer query tests the opposite: the mesh goes first, and
        // the query must forget it.
        NavMeshQuery gone;
        gone.Init(&navMesh, 4);
    }
    EXPECT_EQ(query.GetNavMesh(), nullptr);
}
