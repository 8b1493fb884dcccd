#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

struct MeshVertex
{
    std::array<float, 3> position = {};
    std::array<float, 3> normal = {};
    std::array<float, 2> texture = {};
    /// The direction in which the texture runs to the right, without mirroring. Normal maps need it; all vertices have
    /// one, or none.
    std::array<float, 3> right = {};
};

/// Triangles, seen from the side on which their corners go clockwise. Each list of indices is a sub-mesh, drawn with a
/// material of its own.
struct MeshDescription
{
    std::string name;
    std::vector<MeshVertex> vertices;
    std::vector<std::vector<uint16_t>> subMeshes;
    bool isReadable = true;
    bool hasLightmap = false; ///< that is made while the game runs. Its picture lies on the mesh like all others.
};

StoredObject Mesh(const MeshDescription& mesh);

// What meshes and sprites have in common.

/// Tells where the vertices have their positions and so on. The formats are numbers: 0 is a float.
struct VertexChannel
{
    uint8_t stream = 0, offset = 0, format = 0, dimension = 0;
};
/// Channels by number: 0 positions, 1 normals, 4 texture coordinates.
Field StoredVertices(uint32_t vertexCount, std::vector<VertexChannel> channels, std::string bytes);
/// Triangles; their vertices count from 0.
Field StoredSubMesh(uint32_t firstByte, uint32_t indexCount, uint32_t firstVertex, uint32_t vertexCount, Field bounds);

/// A cube with sides of length 1 around the origin, each with the whole picture.
MeshDescription CubeMesh();

/// The engine's own meshes, by their path IDs. They are 1 high, except for the cylinder and the capsule, which are 2.
enum class BuiltinMesh : int64_t
{
    Cube = 10202,
    Cylinder = 10206,
    Sphere = 10207,
    Capsule = 10208,
    Plane = 10209, ///< lies on the ground, 10 long and wide
    Quad = 10210,
};
/// The mesh for an object of the file: `MeshFilter(GetBuiltinMesh(scene.objects, BuiltinMesh::Sphere))`.
ObjectRef GetBuiltinMesh(SerializedFile& file, BuiltinMesh mesh);

} // namespace GameData
