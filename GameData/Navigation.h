#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

/// The areas and types of agents of a new project.
StoredObject DefaultNavMeshProjectSettings();

/// Names the mesh that a scene brings along.
StoredObject NavMeshSettings(ObjectRef navMeshData = {});

// For AddBehaviour().
StoredObject NavMeshAgent();
StoredObject NavMeshObstacle();
StoredObject OffMeshLink();

/// A tile of a navigation mesh, from its ground alone:
///
///     GroundTile tile{.max = {8, 0, 8}, .vertices = {{0, 0, 0}, {0, 0, 8}, {8, 0, 8}, {8, 0, 0}}};
///     tile.polygons = {{{0, 1, 2, 3}}};
///     std::string bytes = tile.Bytes();
///
/// Polygons have up to six corners, clockwise as seen from above. Edges that two polygons share join them, those along
/// the tile's border lead to the next tile, and all others are walls.
struct GroundTile
{
    struct Polygon
    {
        std::vector<uint16_t> vertices;
        uint8_t area = 0;
        /// Corners inside the polygon, for its exact height. It is then made of triangles from the first of them to
        /// each edge.
        std::vector<std::array<float, 3>> detail = {};
    };

    int32_t x = 0;
    int32_t y = 0;
    int32_t agentType = 0;
    std::array<float, 3> min = {};
    std::array<float, 3> max = {};
    std::vector<std::array<float, 3>> vertices = {};
    std::vector<Polygon> polygons = {};
    float cellSize = 0.25F;
    bool hasTree = true;

    std::string Bytes(ByteOrder order = ByteOrder::Little) const;

private:
    struct Box;
    void Check() const;
    void WriteTree(ByteWriter& tile, size_t first, size_t last) const;
    void WriteNode(ByteWriter& tile, const Box& box, int32_t index) const;
};

/// A flat floor of `size` metres from the tile's lowest corner on, cut into squares of one metre. Squares whose letter
/// in `plan` is '#' are left out; a digit is an area. Rows run along x, the first one at the highest z.
GroundTile FloorTile(int32_t x, int32_t y, int32_t size, const std::vector<std::string>& plan = {}, float height = 0);

/// A navigation mesh of tiles that are all equally large:
///
///     scene.objects.Add(NavMeshSettings(scene.AddAsset(NavMeshData({FloorTile(0, 0, 8), FloorTile(1, 0, 8)}))));
StoredObject NavMeshData(const std::vector<GroundTile>& tiles = {});

} // namespace GameData
