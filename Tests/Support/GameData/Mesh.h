#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

namespace GameData
{

struct MeshVertex
{
    std::array<float, 3> position = {};
    std::array<float, 3> normal = {};
    std::array<float, 2> texture = {};
};

/// Triangles, seen from the side on which their corners go clockwise. Each list of indices is a sub-mesh, drawn with a
/// material of its own.
struct MeshDescription
{
    std::string name;
    std::vector<MeshVertex> vertices;
    std::vector<std::vector<uint16_t>> subMeshes;
    bool isReadable = true;
};

StoredObject Mesh(const MeshDescription& mesh);

/// A cube with sides of length 1 around the origin, each with the whole picture.
MeshDescription CubeMesh();

} // namespace GameData
