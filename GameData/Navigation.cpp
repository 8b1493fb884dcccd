/*
 * Turns a description of walkable ground into the binary tiles of a navigation mesh, and builds
 * the engine objects around them: settings, agents, obstacles and links. A tile is filled by hand
 * or by FloorTile(); NavMeshData() then asks it for its bytes and stores them in the object.
 * Bytes() validates the polygons, works out the sizes for the header, and writes corners,
 * polygons, detail triangles and a tree of boxes one after the other. The object holds a single
 * cell size and tile size, so its tiles have to agree on both.
 */
#include "GameData/Navigation.h"

#include "GameData/EngineValues.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace GameData
{

namespace
{
// The name varies so that the same structure can be an element of a list, as "data", and a member
// of a mesh.
Field BuildSettings(std::string name, float climb)
{
    return Struct(std::move(name), "NavMeshBuildSettings",
                  {Int("agentTypeID", 0), Float("agentRadius", 0.5F), Float("agentHeight", 2), Float("agentSlope", 45),
                   Float("agentClimb", climb), Float("ledgeDropHeight", 0), Float("maxJumpAcrossDistance", 0),
                   Float("minRegionArea", 2), Int("manualCellSize", 0), Float("cellSize", 1 / 6.0F),
                   Int("manualTileSize", 0), Int("tileSize", 256), Int("buildHeightMesh", 0), UInt("maxJobWorkers", 0),
                   Int("preserveTilesOutsideBounds", 0),
                   Struct("debug", "NavMeshBuildDebugSettings", {UInt8("m_Flags", 0).Align()})})
        .Version(3);
}
} // namespace

// Grows with the points added to it. It has no empty state, so it has to start inverted, with min
// at the upper end and max at the lower one, for the first point to pull both onto itself.
struct GroundTile::Box
{
    void Add(const std::array<float, 3>& point)
    {
        for (int i = 0; i < 3; ++i)
        {
            min[i] = std::min(min[i], point[i]);
            max[i] = std::max(max[i], point[i]);
        }
    }

    std::array<float, 3> min, max;
};

StoredObject DefaultNavMeshProjectSettings()
{
    const auto area = [](std::string name, float cost) {
        return Struct("data", "NavMeshAreaData", {String("name", std::move(name)), Float("cost", cost)});
    };
    std::vector<Field> areas = {area("Walkable", 1), area("Not Walkable", 1), area("Jump", 2)};
    // Polygons store their area as a number below 32 and as a bit of a 32-bit mask, so the table
    // is filled up to 32: three named areas and 29 without a name at cost 1.
    while (areas.size() < 32)
        areas.push_back(area("", 1));
    // The first BuildSettings() describes the list's elements; the second, with its climb of 0.75,
    // is the one element in it.
    return {.classID = 126,
            .className = "NavMeshProjectSettings",
            .fields = {Sequence("areas", "vector", area("", 0), areas), Int("m_LastAgentTypeID", int32_t(0xCB1AB31F)),
                       Sequence("m_Settings", "vector", BuildSettings("data", 0.4F), {BuildSettings("data", 0.75F)}),
                       Strings("m_SettingNames", {"Humanoid"})},
            .version = 2,
            .pathID = 14};
}

/// Walkers find the tile below them by its number and this size: with another one they stop at its border.
static int32_t GetTileSize(const std::vector<GroundTile>& tiles)
{
    const auto getWidth = [](const GroundTile& tile) { return tile.max[0] - tile.min[0]; };
    const float width = getWidth(tiles[0]);
    // Compared without tolerance: tile (2, 1) of width 8 has to start at x = 16 and z = 8. A
    // tile's y counts along z, since index 1 is the height. The first tile sets the width, so the
    // list must not be empty.
    for (const GroundTile& tile : tiles)
        if (getWidth(tile) != width || tile.min[0] != float(tile.x) * width || tile.min[2] != float(tile.y) * width)
            throw std::invalid_argument("tile " + std::to_string(tile.x) + ", " + std::to_string(tile.y) +
                                        " isn't where tiles of " + std::to_string(width) + " m lie");
    // Counted in cells: 8 m at 0.25 m make 32. Rounding keeps a quotient just below a whole number
    // from losing a cell.
    return int32_t(std::lround(width / tiles[0].cellSize));
}

StoredObject NavMeshData(const std::vector<GroundTile>& tiles)
{
    const Field tile = Struct("data", "NavMeshTileData", {Bytes("m_MeshData", ""), GameData::Hash("m_Hash", {})});
    const Field heightmap = Struct("data", "HeightmapData",
                                   {Matrix4x4("surfaceToTerrain", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}),
                                    Reference("terrainData", "Object", {}), Bool("isRotated", false)})
                                .Version(2);
    const Field node =
        Struct("data", "HeightMeshBVNode", {Vector3("min", {}), Vector3("max", {}), Int("i", 0), Int("n", 0)});
    const Field heightMesh = Struct("data", "HeightMeshData",
                                    {Sequence("m_Vertices", "vector", Vector3("data", {}), {}), Ints("m_Indices", {}),
                                     Bounds("m_Bounds", {}, {}), Sequence("m_Nodes", "vector", node, {})});
    const Field link = Struct("data", "AutoOffMeshLinkData",
                              {Vector3("m_Start", {}), Vector3("m_End", {}), Float("m_Radius", 0),
                               UInt16("m_LinkType", 0), UInt8("m_Area", 0), UInt8("m_LinkDirection", 0)});
    StoredObject data = {
        .classID = 238,
        .className = "NavMeshData",
        .fields = {String("m_Name", "", 0x80001), Sequence("m_NavMeshTiles", "vector", tile, {}),
                   BuildSettings("m_NavMeshBuildSettings", 0.4F), Sequence("m_Heightmaps", "vector", heightmap, {}),
                   Sequence("m_HeightMeshes", "vector", heightMesh, {}), Sequence("m_OffMeshLinks", "vector", link, {}),
                   Bounds("m_SourceBounds", {}, {}), Quaternion("m_Rotation", {0, 0, 0, 1}), Vector3("m_Position", {}),
                   Int("m_AgentTypeID", 0)},
        .version = 2};
    // Bytes() checks the polygons, so a tile that it refuses throws here and no object is
    // returned.
    for (const GroundTile& each : tiles)
        data["m_NavMeshTiles"].Append()["m_MeshData"] = each.Bytes();
    // Without tiles, the values of BuildSettings() stay: cells of 1/6 m, and 256 of them to a
    // tile.
    if (!tiles.empty())
    {
        data["m_NavMeshBuildSettings"]["cellSize"] = tiles[0].cellSize;
        data["m_NavMeshBuildSettings"]["tileSize"] = GetTileSize(tiles);
    }
    return data;
}

StoredObject NavMeshSettings(ObjectRef navMeshData)
{
    return {.classID = 196,
            .className = "NavMeshSettings",
            .fields = {Reference("m_NavMeshData", "NavMeshData", navMeshData)},
            .version = 2};
}

// m_WalkableMask has a bit per area, as 1 << area in the polygons of a tile, and starts with all
// 32 set.
StoredObject NavMeshAgent()
{
    return {.classID = 195,
            .className = "NavMeshAgent",
            .fields = {Int("m_AgentTypeID", 0, 0x800000), Float("m_Radius", 0.5F), Float("m_Speed", 3.5F),
                       Float("m_Acceleration", 8), Int("avoidancePriority", 50), Float("m_AngularSpeed", 120),
                       Float("m_StoppingDistance", 0), Bool("m_AutoTraverseOffMeshLink", true),
                       Bool("m_AutoBraking", true), Bool("m_AutoRepath", true).Align(), Float("m_Height", 2),
                       Float("m_BaseOffset", 0), UInt("m_WalkableMask", ~0u), Int("m_ObstacleAvoidanceType", 4)}};
}

StoredObject NavMeshObstacle()
{
    return {.classID = 208,
            .className = "NavMeshObstacle",
            .fields = {Int("m_Shape", 1), Vector3("m_Extents", {0.5F, 1, 0.5F}), Float("m_MoveThreshold", 0.1F),
                       Bool("m_Carve", false), Bool("m_CarveOnlyStationary", true).Align(), Vector3("m_Center", {}),
                       Float("m_TimeToStationary", 0.5F)},
            .version = 3};
}

// A negative m_CostOverride leaves the cost to the link's area. Both ends are empty references
// until the caller sets them.
StoredObject OffMeshLink()
{
    return {.classID = 191,
            .className = "OffMeshLink",
            .fields = {UInt("m_AreaIndex", 0), Int("m_AgentTypeID", 0, 0x800000), Reference("m_Start", "Transform", {}),
                       Reference("m_End", "Transform", {}), Float("m_CostOverride", -1).Align(),
                       Bool("m_BiDirectional", true), Bool("m_Activated", true), Bool("m_AutoUpdatePositions", false)},
            .version = 3};
}

// Guards what Bytes() relies on: corners that exist, at most six of them for the six slots of a
// record, and an area that fits a 32-bit mask. Throws at the first fault.
void GroundTile::Check() const
{
    constexpr size_t kMostCorners = 6, kAreas = 32;
    for (size_t i = 0; i < polygons.size(); ++i)
    {
        const auto refuse = [i](const std::string& fault)
        { throw std::invalid_argument("polygon " + std::to_string(i) + " of the ground " + fault); };
        const Polygon& polygon = polygons[i];
        if (polygon.vertices.size() < 3 || polygon.vertices.size() > kMostCorners)
            refuse("has " + std::to_string(polygon.vertices.size()) + " corners, not 3 to 6");
        if (polygon.area >= kAreas)
            refuse("is of area " + std::to_string(polygon.area) + ", and they end at 31");
        double turn = 0; // twice its size, negative for those that run the other way
        for (size_t corner = 0; corner < polygon.vertices.size(); ++corner)
        {
            const uint16_t from = polygon.vertices[corner],
                           to = polygon.vertices[(corner + 1) % polygon.vertices.size()];
            // Has to come before the sum, which reads both corners from `vertices`.
            if (std::max(from, to) >= vertices.size())
                refuse("has a corner " + std::to_string(std::max(from, to)) + " that isn't there");
            // In x and z, the square (0, 0), (0, 8), (8, 8), (8, 0) gives 0 + 64 + 64 + 0 = 128,
            // and -128 the other way round. Height plays no part, and a sum of 0 passes.
            turn += double(vertices[from][2]) * vertices[to][0] - double(vertices[from][0]) * vertices[to][2];
        }
        if (turn < 0)
            refuse("runs counterclockwise as seen from above");
    }
}

std::string GroundTile::Bytes(ByteOrder order) const
{
    Check();
    ByteWriter tile(order);
    const auto floats = [&](const std::array<float, 3>& vector)
    {
        for (const float value : vector)
            tile.U32(std::bit_cast<uint32_t>(value));
    };

    // A polygon with inner points gets a triangle per edge, one without gets a fan of two fewer: a
    // square has 4 or 2. The records and triangles further down follow the same rule and have to
    // agree with these sums.
    size_t detailVertCount = 0, detailTriCount = 0;
    for (const Polygon& polygon : polygons)
    {
        detailVertCount += polygon.detail.size();
        detailTriCount += polygon.vertices.size() - (polygon.detail.empty() ? 2 : 0);
    }
    tile.U32(0x444E4156);
    tile.U32(16);
    tile.U32(x);
    tile.U32(y);
    tile.U32(agentType);
    tile.U32(polygons.size());
    tile.U32(vertices.size());
    tile.U32(polygons.size());
    tile.U32(detailVertCount);
    tile.U32(detailTriCount);
    // Halving n polygons down to single ones takes 2n - 1 nodes, and the unused slot makes it 2n:
    // 7 and 1 for 4 polygons.
    tile.U32(hasTree ? 2 * polygons.size() : 0);
    floats(min);
    floats(max);
    tile.U32(std::bit_cast<uint32_t>(1 / cellSize));

    for (const std::array<float, 3>& vertex : vertices)
        floats(vertex);

    // Returns a polygon's index plus one, a code with the high bit set for a side of the tile, or
    // 0 for a wall. As polygons run clockwise, the neighbour has the shared edge the other way
    // round, from `to` to `from`. Corners are matched by index, so polygons with separate copies
    // of a corner aren't joined.
    const auto neighbor = [&](uint16_t from, uint16_t to) -> uint16_t
    {
        for (size_t i = 0; i < polygons.size(); ++i)
        {
            const std::vector<uint16_t>& corners = polygons[i].vertices;
            for (size_t j = 0; j < corners.size(); ++j)
                if (corners[j] == to && corners[(j + 1) % corners.size()] == from)
                    return i + 1;
        }
        // An exact comparison: both corners must lie right on the border for the edge to lead to
        // the next tile.
        const auto isAlong = [&](int axis, float border)
        { return vertices[from][axis] == border && vertices[to][axis] == border; };
        return isAlong(0, max[0])   ? 0x8000
               : isAlong(2, max[2]) ? 0x8002
               : isAlong(0, min[0]) ? 0x8004
               : isAlong(2, min[2]) ? 0x8006
                                    : 0;
    };
    for (const Polygon& polygon : polygons)
    {
        const size_t count = polygon.vertices.size();
        // Records have a fixed length, so missing corners and edges are written as 0. Edge i runs
        // from corner i to the next, the last one back to corner 0.
        for (size_t i = 0; i < 6; ++i)
            tile.U16(i < count ? polygon.vertices[i] : 0);
        for (size_t i = 0; i < 6; ++i)
            tile.U16(i < count ? neighbor(polygon.vertices[i], polygon.vertices[(i + 1) % count]) : 0);
        tile.U32(1u << polygon.area);
        tile.U8(count);
        tile.U8(polygon.area);
        tile.U16(0);
    }

    // The bases point into the two lists that follow, which therefore keep the order of the
    // polygons. Two plain squares have their triangles from 0 and from 2 on.
    size_t vertBase = 0, triBase = 0;
    for (const Polygon& polygon : polygons)
    {
        const size_t triCount = polygon.vertices.size() - (polygon.detail.empty() ? 2 : 0);
        tile.U32(vertBase);
        tile.U32(triBase);
        tile.U16(polygon.detail.size());
        tile.U16(triCount);
        vertBase += polygon.detail.size();
        triBase += triCount;
    }
    for (const Polygon& polygon : polygons)
        for (const std::array<float, 3>& vertex : polygon.detail)
            floats(vertex);
    for (const Polygon& polygon : polygons)
    {
        const size_t count = polygon.vertices.size();
        // Numbers below `count` are the polygon's corners, and `count` is its first inner point.
        // In `edges`, 1 marks the side a-b, 4 b-c and 16 c-a where it lies on the polygon's
        // outline.
        const auto triangle = [&](size_t a, size_t b, size_t c, uint16_t edges)
        {
            tile.U16(a);
            tile.U16(b);
            tile.U16(c);
            tile.U16(edges);
        };
        // A plain square gives (0, 1, 2) with 5 and (0, 2, 3) with 20, as the diagonal isn't on
        // the outline; a plain triangle gives 21.
        if (polygon.detail.empty())
            for (size_t i = 2; i < count; ++i)
                triangle(0, i - 1, i, 4 | (i == 2 ? 1 : 0) | (i == count - 1 ? 16 : 0));
        else
            for (size_t i = 0; i < count; ++i)
                triangle(count, i, (i + 1) % count, 4);
    }

    // WriteTree() needs at least one polygon: an empty range would never come down to a single
    // one.
    if (hasTree && !polygons.empty())
    {
        WriteTree(tile, 0, polygons.size());
        WriteNode(tile, {min, min}, 0); // the last slot is not used
    }
    return tile.Bytes();
}

// Writes a node, then its two halves. A leaf has its polygon's index, an inner node the negative
// number of nodes in its subtree, itself included. Four polygons give -7, -3, 0, 1, -3, 2, 3.
// Ranges are split by index, so boxes are tight where neighbours in the list are also near in
// space.
void GroundTile::WriteTree(ByteWriter& tile, size_t first, size_t last) const
{
    Box box{max, min};
    for (size_t i = first; i < last; ++i)
    {
        for (const uint16_t vertex : polygons[i].vertices)
            box.Add(vertices[vertex]);
        for (const std::array<float, 3>& vertex : polygons[i].detail)
            box.Add(vertex);
    }
    if (last - first == 1)
        return WriteNode(tile, box, first);
    WriteNode(tile, box, -int32_t(2 * (last - first) - 1));
    WriteTree(tile, first, (first + last) / 2);
    WriteTree(tile, (first + last) / 2, last);
}

// Stores the box in cells from the tile's lowest corner, rounded outward so that it still encloses
// its points: with cells of 0.25 m, 1.1 m becomes 4 as a lower bound and 5 as an upper one. The
// results have to fit 16 bits.
void GroundTile::WriteNode(ByteWriter& tile, const Box& box, int32_t index) const
{
    for (int i = 0; i < 3; ++i)
        tile.U16(uint16_t(std::floor((box.min[i] - min[i]) / cellSize)));
    for (int i = 0; i < 3; ++i)
        tile.U16(uint16_t(std::ceil((box.max[i] - min[i]) / cellSize)));
    tile.U32(index);
}

GroundTile FloorTile(int32_t x, int32_t y, int32_t size, const std::vector<std::string>& plan, float height)
{
    const auto fits = [size](const std::string& row) { return int32_t(row.size()) == size; };
    if (!plan.empty() && (int32_t(plan.size()) != size || !std::ranges::all_of(plan, fits)))
        throw std::invalid_argument("a floor of " + std::to_string(size) +
                                    " m wants a plan of as many rows and letters");
    const float left = x * size, front = y * size;
    GroundTile tile{.x = x, .y = y, .min = {left, height, front}, .max = {left + size, height, front + size}};
    // The grid has corners for left-out squares too, so that a corner's index follows from its row
    // and column. Squares side by side share these indices, which is what joins them.
    for (int32_t row = 0; row <= size; ++row)
        for (int32_t column = 0; column <= size; ++column)
            tile.vertices.push_back({left + column, height, front + row});
    for (int32_t row = 0; row < size; ++row)
        for (int32_t column = 0; column < size; ++column)
        {
            // Row 0 has the lowest z but is the last one of the plan: with size 8 it reads
            // plan[7].
            const char letter = plan.empty() ? '0' : plan.at(size - 1 - row).at(column);
            if (letter == '#')
                continue;
            // For size 8, row 1 and column 2, the corners are 11, 20, 21, 12, clockwise from
            // above. 16 bits suffice up to size 255. Letters other than digits become area 0.
            const uint16_t corner = row * (size + 1) + column, above = corner + size + 1;
            tile.polygons.push_back({{corner, above, uint16_t(above + 1), uint16_t(corner + 1)},
                                     uint8_t(letter >= '0' && letter <= '9' ? letter - '0' : 0)});
        }
    return tile;
}

} // namespace GameData
