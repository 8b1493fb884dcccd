#include "GameData/Mesh.h"

#include "GameData/EngineValues.h"

#include <algorithm>
#include <numeric>

namespace GameData
{

constexpr int kChannelCount = 14;

/// The box around all vertices, or around those that some triangles use.
static Field Box(std::string name, const std::vector<MeshVertex>& vertices, const std::vector<uint16_t>* indices)
{
    std::array<float, 3> center = {}, extent = {};
    for (int axis = 0; axis < 3; ++axis)
    {
        std::vector<float> values;
        if (indices)
            for (uint16_t index : *indices)
                values.push_back(vertices[index].position[axis]);
        else
            for (const MeshVertex& vertex : vertices)
                values.push_back(vertex.position[axis]);
        if (values.empty())
            continue;
        const auto [least, most] = std::minmax_element(values.begin(), values.end());
        center[axis] = (*least + *most) / 2;
        extent[axis] = (*most - *least) / 2;
    }
    return Bounds(std::move(name), center, extent);
}

Field StoredVertices(uint32_t vertexCount, std::vector<VertexChannel> channels, std::string bytes)
{
    channels.resize(kChannelCount);
    const auto describe = [](const VertexChannel& channel)
    {
        return Struct("data", "ChannelInfo",
                      {UInt8("stream", channel.stream), UInt8("offset", channel.offset),
                       UInt8("format", channel.format), UInt8("dimension", channel.dimension)});
    };
    return Struct("m_VertexData", "VertexData",
                  {UInt("m_VertexCount", vertexCount), Vector("m_Channels", channels, describe),
                   TypelessData("m_DataSize", std::move(bytes))})
        .Version(3);
}

Field StoredSubMesh(uint32_t firstByte, uint32_t indexCount, uint32_t firstVertex, uint32_t vertexCount, Field bounds)
{
    return Struct("data", "SubMesh",
                  {UInt("firstByte", firstByte), UInt("indexCount", indexCount), Int("topology", 0),
                   UInt("baseVertex", 0), UInt("firstVertex", firstVertex), UInt("vertexCount", vertexCount),
                   std::move(bounds)})
        .Version(2);
}

static Field VertexData(const std::vector<MeshVertex>& vertices, bool hasLightmap)
{
    const bool hasTangents = !vertices.empty() && vertices[0].right != std::array<float, 3>();
    ByteWriter bytes;
    for (const MeshVertex& vertex : vertices)
    {
        const auto add = [&](const auto& values)
        {
            for (float value : values)
                bytes.U32(std::bit_cast<uint32_t>(value));
        };
        add(vertex.position);
        add(vertex.normal);
        add(vertex.texture);
        if (hasLightmap)
            add(vertex.texture);
        if (hasTangents)
        {
            add(vertex.right);
            add(std::array{-1.0F});
        }
    }
    std::vector<VertexChannel> channels = {{0, 0, 0, 3}, {0, 12, 0, 3}, {}, {}, {0, 24, 0, 2}};
    if (hasLightmap)
        channels.insert(channels.end(), {{}, {0, 32, 0, 2}});
    if (hasTangents)
        channels[2] = {0, uint8_t(hasLightmap ? 40 : 32), 0, 4};
    return StoredVertices(uint32_t(vertices.size()), std::move(channels), bytes.Bytes());
}

/// The compressed form of vertices and indices, with nothing in it.
static Field NoCompressedMesh()
{
    const auto floats = [](const char* name)
    {
        return Struct(name, "PackedBitVector",
                      {UInt("m_NumItems", 0), Float("m_Range", 0), Float("m_Start", 0), Bytes("m_Data", ""),
                       UInt8("m_BitSize", 0).Align()});
    };
    const auto numbers = [](const char* name)
    {
        return Struct(name, "PackedBitVector",
                      {UInt("m_NumItems", 0), Bytes("m_Data", ""), UInt8("m_BitSize", 0).Align()});
    };
    return Struct("m_CompressedMesh", "CompressedMesh",
                  {floats("m_Vertices"), floats("m_UV"), floats("m_Normals"), floats("m_Tangents"),
                   numbers("m_Weights"), numbers("m_NormalSigns"), numbers("m_TangentSigns"), floats("m_FloatColors"),
                   numbers("m_BoneIndices"), numbers("m_Triangles"), UInt("m_UVInfo", 0)});
}

static Field NoBlendShapes()
{
    const auto none = [](const char* name, const char* type, std::vector<Field> fields)
    { return Sequence(name, "vector", Struct("data", type, std::move(fields)), {}); };
    return Struct("m_Shapes", "BlendShapeData",
                  {none("vertices", "BlendShapeVertex",
                        {Vector3("vertex", {}), Vector3("normal", {}), Vector3("tangent", {}), UInt("index", 0)}),
                   none("shapes", "MeshBlendShape",
                        {UInt("firstVertex", 0), UInt("vertexCount", 0), Bool("hasNormals", false),
                         Bool("hasTangents", false).Align()}),
                   none("channels", "MeshBlendShapeChannel",
                        {String("name", ""), UInt("nameHash", 0), Int("frameIndex", 0), Int("frameCount", 0)}),
                   Vector("fullWeights", std::vector<float>(), [](float weight) { return Float("data", weight); })});
}

StoredObject Mesh(const MeshDescription& mesh)
{
    ByteWriter indices;
    const auto describeSubMesh = [&](const std::vector<uint16_t>& triangles)
    {
        const uint32_t firstByte = uint32_t(indices.Size());
        for (uint16_t index : triangles)
            indices.U16(index);
        const auto [least, most] = std::minmax_element(triangles.begin(), triangles.end());
        const uint32_t first = triangles.empty() ? 0 : *least;
        const uint32_t count = triangles.empty() ? 0 : *most - first + 1;
        return StoredSubMesh(firstByte, uint32_t(triangles.size()), first, count,
                             Box("localAABB", mesh.vertices, &triangles));
    };
    Field subMeshes = Vector("m_SubMeshes", mesh.subMeshes, describeSubMesh);
    const auto number = [](uint32_t value) { return UInt("data", value); };
    StoredObject stored = {
        .classID = 43,
        .className = "Mesh",
        .fields = {String("m_Name", mesh.name, 0x80001),
                   std::move(subMeshes),
                   NoBlendShapes(),
                   Sequence("m_BindPose", "vector", Matrix4x4("data", {}), {}),
                   Vector("m_BoneNameHashes", std::vector<uint32_t>(), number),
                   UInt("m_RootBoneNameHash", 0),
                   Sequence("m_BonesAABB", "vector",
                            Struct("data", "MinMaxAABB", {Vector3("m_Min", {}), Vector3("m_Max", {})}), {}),
                   Struct("m_VariableBoneCountWeights", "VariableBoneCountWeights",
                          {Vector("m_Data", std::vector<uint32_t>(), number)}),
                   UInt8("m_MeshCompression", 0),
                   Bool("m_IsReadable", mesh.isReadable),
                   Bool("m_KeepVertices", false),
                   Bool("m_KeepIndices", false).Align(),
                   Int("m_IndexFormat", 0),
                   Bytes("m_IndexBuffer", indices.Bytes()),
                   VertexData(mesh.vertices, mesh.hasLightmap).Align(),
                   NoCompressedMesh(),
                   Box("m_LocalAABB", mesh.vertices, nullptr),
                   Int("m_MeshUsageFlags", 0),
                   Int("m_CookingOptions", 30),
                   Bytes("m_BakedConvexCollisionMesh", ""),
                   Bytes("m_BakedTriangleCollisionMesh", ""),
                   Float("m_MeshMetrics[0]", 1),
                   Float("m_MeshMetrics[1]", 1).Align(),
                   StreamingInfo("m_StreamData", 0, 0, "")},
        .version = 11};
    for (Field& field : stored.fields)
    {
        const bool isPlain = field.name == "m_Name" || field.name == "m_CookingOptions" ||
                             field.name.starts_with("m_MeshMetrics") || field.name == "m_StreamData";
        if (!isPlain)
            field.metaFlags |= 1;
    }
    return stored;
}

MeshDescription CubeMesh()
{
    MeshDescription cube{.name = "Cube", .subMeshes = {{}}};
    // Each side looks along an axis, forward or back; the two others span it.
    for (int side = 0; side < 6; ++side)
    {
        const int axis = side / 2;
        const float direction = side % 2 ? -1 : 1;
        // Its picture stands upright, as one sees it from outside. That of the top is upright from the front.
        std::array<float, 3> right = {}, up = {};
        if (axis == 1)
            right[0] = 1;
        else
            right[size_t(2 - axis)] = axis == 0 ? direction : -direction;
        up[axis == 1 ? 2 : 1] = axis == 1 ? direction : 1;
        const uint16_t first = uint16_t(cube.vertices.size());
        for (int corner = 0; corner < 4; ++corner)
        {
            MeshVertex& vertex = cube.vertices.emplace_back();
            vertex.normal[axis] = direction;
            vertex.position[axis] = direction / 2;
            vertex.position[(axis + 1) % 3] = float(corner % 2) - 0.5F;
            vertex.position[(axis + 2) % 3] = float(corner / 2) - 0.5F;
            const auto along = [&](const std::array<float, 3>& way)
            { return std::inner_product(way.begin(), way.end(), vertex.position.begin(), 0.5F); };
            vertex.texture = {along(right), along(up)};
            vertex.right = right;
        }
        static constexpr uint16_t kClockwise[2][6] = {{0, 1, 3, 0, 3, 2}, {0, 3, 1, 0, 2, 3}};
        for (uint16_t corner : kClockwise[side % 2])
            cube.subMeshes[0].push_back(first + corner);
    }
    return cube;
}

ObjectRef GetBuiltinMesh(SerializedFile& file, BuiltinMesh mesh)
{
    const std::string path = "library/quarn default resources";
    const auto place = std::ranges::find(file.externals, path, &External::path);
    return {place == file.externals.end() ? file.AddExternal(path) : int32_t(place - file.externals.begin()) + 1,
            int64_t(mesh)};
}

} // namespace GameData
