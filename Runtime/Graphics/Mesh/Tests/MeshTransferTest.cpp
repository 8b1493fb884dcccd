/*
 * Builds stored meshes as editable trees of fields, reads them into engine meshes and checks what
 * comes out: exact round trips, packed geometry, older layouts, damaged data and vertices streamed
 * from a file. A test usually starts from a small description, changes single fields by name, and
 * hands the result to the fixture's reader, which goes by the stored type tree. The log is shared
 * by all steps of a test and emptied whenever its text is taken, so messages have to be checked in
 * the order in which they arise. Streamed meshes need the threaded awake step before the one on
 * the main thread.
 */
#include "GameData/EngineValues.h"
#include "GameData/Mesh.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DrawRecorder.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

using namespace GameData;

namespace
{
// Starts each test from fresh graphics capabilities and a running upload manager. The capabilities
// are global, so a test may change them without undoing it: the next constructor resets them.
struct MeshTransferTest : testing::Test, JobThreads, GameObjectSystem
{
    MeshTransferTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        // Bit d - 1 of a mask allows d components, so 15 allows one to four in every format. A
        // test that needs a conversion clears the mask of one format.
        std::ranges::fill(GetGraphicsCaps().m_VertexFormatDimensions, 15);
        InitializeAsyncUploadManager();
    }
    ~MeshTransferTest() override
    {
        // Meshes can hold a request of the upload manager, so they have to go while it still
        // exists.
        DestroyAllObjects();
        CleanupAsyncUploadManager();
    }

    ::Mesh& Read(const StoredObject& stored)
    {
        ::Mesh& mesh = *MakeObject<::Mesh>();
        // Reading by the type tree finds fields by their names and versions, which lets the tests
        // pass in layouts other than the current one. The mesh belongs to the object system and
        // lives until the test ends or deletes it, so references into it stay valid.
        ReadStoredWithTypeTree(mesh, stored);
        return mesh;
    }

    DrawRecorder device;
    CapturedLog log;
};

/// Positions (0, 0, 0), (1, 0, 0), (0, 1, 0), normals towards z, and a triangle.
MeshDescription Triangle()
{
    // Each vertex has position, normal and texture coordinate: 12 + 12 + 8 = 32 bytes, 96 for the
    // three. Tests below rely on these sizes.
    return {
        .name = "Sail",
        .vertices = {{{0, 0, 0}, {0, 0, 1}, {0, 0}}, {{1, 0, 0}, {0, 0, 1}, {1, 0}}, {{0, 1, 0}, {0, 0, 1}, {0, 1}}},
        .subMeshes = {{0, 1, 2}}};
}

// Looks at top-level fields alone. A name that is not there changes nothing.
void Remove(StoredObject& stored, std::string_view name)
{
    std::erase_if(stored.fields, [&](const Field& field) { return field.name == name; });
}
void InsertAfter(StoredObject& stored, std::string_view name, std::vector<Field> fields)
{
    // The name must exist: for a missing one the search gives the end, and there is no place
    // behind that to insert at.
    const auto place = std::ranges::find(stored.fields, name, &Field::name);
    stored.fields.insert(place + 1, fields.begin(), fields.end());
}

/// Numbers of so many bits, the lowest first.
std::string Pack(const std::vector<uint32_t>& values, int bits)
{
    // Rounds up to whole bytes: seven numbers of three bits are 21 bits and take three bytes.
    std::string bytes((values.size() * bits + 7) / 8, '\0');
    // Goes bit by bit, so a number may straddle two bytes. {0, 1, 2} with two bits each sets bits
    // 2 and 5 and gives the byte 0x24.
    for (size_t i = 0; i < values.size() * bits; ++i)
        bytes[i / 8] |= char((values[i / bits] >> i % bits & 1) << i % 8);
    return bytes;
}
void SetPacked(Field& field, const std::vector<uint32_t>& values, int bits)
{
    // This counts single numbers, not vertices: three positions are nine items.
    field["m_NumItems"] = values.size();
    field["m_Data"] = Pack(values, bits);
    field["m_BitSize"] = bits;
}
// A packed number v stands for start + v * range / (2^bits - 1). With start -1, range 3 and two
// bits, the numbers 0 to 3 mean -1, 0, 1 and 2.
void SetPackedFloats(Field& field, float start, float range, const std::vector<uint32_t>& values, int bits)
{
    SetPacked(field, values, bits);
    field["m_Start"] = start;
    field["m_Range"] = range;
}

std::vector<float> GetChannel(const ::Mesh& mesh, uint32_t channel, uint32_t dimension)
{
    // The values lie close together, vertex after vertex, so component c of vertex v is at v *
    // dimension + c, whatever the stride in the mesh.
    std::vector<float> values(mesh.GetVertexCount() * dimension);
    mesh.ExtractChannelToArray(channel, kVertexFloat, dimension, values.data());
    return values;
}
using Floats = std::vector<float>;
} // namespace

TEST_F(MeshTransferTest, StoresEveryField)
{
    StoredObject stored = GameData::Mesh(CubeMesh());
    // These fields get distinct values so that one which is skipped, or exchanged with a
    // neighbour, shows in the bytes compared below.
    stored["m_BoneNameHashes"] = std::vector<uint32_t>{5, 6};
    stored["m_RootBoneNameHash"] = 7;
    stored["m_KeepIndices"] = true;
    stored["m_MeshMetrics[1]"] = 0.5F;
    Field& shapes = stored["m_Shapes"];
    shapes["vertices"].Append()["vertex"]["y"] = 2;
    shapes["vertices"][0]["index"] = 3;
    shapes["shapes"].Append()["vertexCount"] = 1;
    shapes["channels"].Append()["name"] = "Smile";
    shapes["channels"][0]["frameCount"] = 1;
    shapes["fullWeights"] = std::vector<float>{100};

    ::Mesh& mesh = *MakeObject<::Mesh>();
    ReadStored(mesh, stored);
    EXPECT_EQ(WriteStored(mesh), StoredBytes(stored));
    // Equal bytes do not prove equal names, types or versions, so the layouts are compared as
    // well.
    EXPECT_EQ(DescribeLayout(mesh), DescribeLayout(stored));
    // The same data once more, now by way of the type tree instead of the fixed order of fields.
    EXPECT_EQ(WriteStored(Read(stored)), StoredBytes(stored));

    StoredObject swapped = stored; // the bytes of vertices and indices are those of the other byte order, too
    const auto swap = [](std::string& bytes, size_t size)
    {
        // The size of the blob must be a multiple of the element size, or the last reversal would
        // run past its end.
        for (size_t i = 0; i < bytes.size(); i += size)
            std::reverse(&bytes[i], &bytes[i] + size);
    };
    swap(swapped["m_VertexData"]["m_DataSize"].blob, 4);
    swap(swapped["m_IndexBuffer"]["Array"].blob, 2);
    ::Mesh& other = *MakeObject<::Mesh>();
    ReadStoredWithTypeTree(other, swapped, ByteOrder::Big);
    // Writing gives the usual byte order again, so this holds only if the reader turned the raw
    // vertices and indices round along with the plain numbers.
    EXPECT_EQ(WriteStored(other), StoredBytes(stored));
}

TEST_F(MeshTransferTest, UnpacksCompressedMeshes)
{
    StoredObject stored = GameData::Mesh(Triangle());
    stored["m_MeshCompression"] = 1;
    // With the plain buffers empty, whatever is read below can come only from the packed data.
    stored["m_IndexBuffer"] = "";
    stored["m_VertexData"]["m_VertexCount"] = 0;
    stored["m_VertexData"]["m_DataSize"] = "";
    Field& packed = stored["m_CompressedMesh"];
    SetPackedFloats(packed["m_Vertices"], -1, 3, {0, 1, 2, 3, 0, 0, 0, 3, 0}, 2);
    // Only x and y are stored for a normal. Its z follows from unit length: sqrt(1 - 1/9 - 1/9) =
    // sqrt(7) / 3.
    SetPackedFloats(packed["m_Normals"], -1, 2, {1, 1, 2, 1, 2, 2}, 2); // -1/3 and 1/3
    // One bit for each normal gives the sign of z: 1 is positive, 0 negative.
    SetPacked(packed["m_NormalSigns"], {1, 0, 1}, 1);
    SetPackedFloats(packed["m_UV"], 0, 3, {0, 1, 2, /* the next set */ 3, 2, 1, 0, 1, 2, 3, 2, 1}, 2);
    // Four bits for each set, the first set lowest: 4 marks it as present, and the two bits below
    // hold its dimension less one. So 4 is one number per vertex and 6 is three, which makes the 3
    // + 9 numbers above.
    packed["m_UVInfo"] = 0x64;
    // Steps of 0.5, four numbers per vertex. The first alpha is 1.5, which a normalized format
    // would cut to 1.
    SetPackedFloats(packed["m_FloatColors"], 0, 1.5F, {0, 1, 2, 3, 0, 0, 0, 0, 0, 0, 0, 0}, 2);
    // Weights are in 31sts, and a vertex ends once its sum is 31 or three are read; the fourth is
    // then the rest. So 31 stands alone, 15 + 9 + 3 leaves 4, and 20 + 11 is complete.
    SetPacked(packed["m_Weights"], {31, 15, 9, 3, 20, 11}, 5);
    // One index for each weight, including the fourth that is not stored: 1 + 4 + 2 = 7 indices
    // for six weights.
    SetPacked(packed["m_BoneIndices"], {5, 1, 2, 3, 4, 6, 7}, 3);
    SetPacked(packed["m_Triangles"], {0, 1, 2}, 2);

    const ::Mesh& mesh = Read(stored);
    EXPECT_EQ(GetChannel(mesh, kChannelPosition, 3), (Floats{-1, 0, 1, 2, -1, -1, -1, 2, -1}));
    const Floats normals = GetChannel(mesh, kChannelNormal, 3);
    EXPECT_NEAR(normals[2], std::sqrt(7.0F) / 3, 1e-6F);
    EXPECT_NEAR(normals[5], -std::sqrt(7.0F) / 3, 1e-6F);
    EXPECT_EQ(GetChannel(mesh, kChannelTexCoord0, 1), (Floats{0, 1, 2}));
    EXPECT_EQ(GetChannel(mesh, kChannelTexCoord0 + 1, 3), (Floats{3, 2, 1, 0, 1, 2, 3, 2, 1}));
    EXPECT_EQ(GetChannel(mesh, kChannelColor, 4)[3], 1.5F);
    const BoneWeights4* bones = mesh.GetSharedMeshData().GetBoneWeights<BoneWeights4>();
    ASSERT_TRUE(bones);
    EXPECT_EQ(bones[0], (BoneWeights4{{1, 0, 0, 0}, {5, 0, 0, 0}}));
    EXPECT_EQ(bones[1], (BoneWeights4{{15 / 31.0F, 9 / 31.0F, 3 / 31.0F, 4 / 31.0F}, {1, 2, 3, 4}}));
    EXPECT_EQ(bones[2], (BoneWeights4{{20 / 31.0F, 11 / 31.0F, 0, 0}, {6, 7, 0, 0}}));
    EXPECT_EQ(mesh.GetTotalIndexCount(), 3u);

    // What the engine packs is the same again, give or take a step.
    ::Mesh& again = *MakeObject<::Mesh>();
    StoredObject written = stored;
    ReadStored(again, written);
    dynamic_array<uint8_t> bytes;
    WriteObjectToVector(again, bytes, 0);
    ::Mesh& twice = *MakeObject<::Mesh>();
    ReadObjectFromVector(twice, bytes, 0);
    const Floats first = GetChannel(mesh, kChannelPosition, 3), second = GetChannel(twice, kChannelPosition, 3);
    for (size_t i = 0; i < first.size(); ++i)
        EXPECT_NEAR(first[i], second[i], 3.0F / (1 << 20));
    // Exact equality is right here, since 31sts fall on the steps of the packing and lose nothing.
    EXPECT_EQ(twice.GetSharedMeshData().GetBoneWeights<BoneWeights4>()[1], bones[1]);
    EXPECT_EQ(log.TakeText(), "");

    // No triples, fewer than there should be, and equal ones without end
    const std::pair<const char*, uint32_t> damages[] = {
        {"m_Vertices", 10}, {"m_Triangles", 300}, {"m_Weights", 1 << 27}};
    // Numbers of zero bits need no data, so the size of the data can set no limit to their count.
    packed["m_Weights"]["m_BitSize"] = 0;
    for (const auto& [name, count] : damages)
    {
        // Ten numbers of two bits still fit the three bytes of the positions, so only the
        // remainder by three gives them away. 300 indices would take 75 bytes where one is stored.
        Field& number = packed[name]["m_NumItems"];
        // The old count is put back at the end of the round, so that each round has only its own
        // damage.
        const uint64_t sound = std::exchange(number.bits, count);
        EXPECT_EQ(Read(stored).GetVertexCount(), 0u) << name;
        EXPECT_EQ(log.TakeText(), "Corrupt compressed mesh\nIt is 'Sail'\n") << name;
        number.bits = sound;
    }
}

TEST_F(MeshTransferTest, ReadsOldVersions)
{
    // Version 2 of the vertices had one format less.
    StoredObject stored = GameData::Mesh(Triangle());
    Field& vertices = stored["m_VertexData"];
    vertices.version = 2;
    // The number is set raw, as an old file would have it, and must be translated by the version
    // of the vertex data.
    vertices["m_Channels"][1]["format"] = 11;
    EXPECT_EQ(Read(stored).GetSharedMeshData().vertices.GetChannel(kChannelNormal).format, kVertexUInt32);

    // Version 1 had the tangent behind all others, and before that only a mask.
    vertices.version = 1;
    // Of the eight old entries, 0 is the position, 3 the first texture coordinate and 7 the
    // tangent. They take 12 + 4 + 16 = 32 bytes, so the 96 bytes of the triangle still fit.
    vertices["m_Channels"] = std::vector<int>();
    for (int i = 0; i < 8; ++i)
        vertices["m_Channels"].Append()["dimension"] = i == 0 ? 3 : i == 7 ? 4 : i == 3 ? 1 : 0;
    for (const auto& [entry, offset] : {std::pair(3, 12), {7, 16}})
        vertices["m_Channels"][entry]["offset"] = offset;
    const VertexData& oldOrder = Read(stored).GetSharedMeshData().vertices;
    EXPECT_EQ(oldOrder.GetChannel(kChannelTangent), (ChannelInfo{0, 16, kVertexFloat, 4}));
    EXPECT_EQ(oldOrder.GetChannel(kChannelTexCoord0), (ChannelInfo{0, 12, kVertexFloat, 1}));
    std::erase_if(vertices.children, [](const Field& field) { return field.name == "m_Channels"; });
    // Bits 0, 1 and 5 are position, normal and tangent in the old numbering. No offsets are
    // stored, so they follow from the sizes: 12 + 12 puts the tangent at 24, and a vertex takes 40
    // bytes.
    vertices.children.insert(vertices.children.begin() + 1, UInt("m_CurrentChannels", 0x23));
    vertices["m_DataSize"] = std::string(3 * 40, '\0');
    const VertexData& fromMask = Read(stored).GetSharedMeshData().vertices;
    EXPECT_EQ(fromMask.GetChannel(kChannelTangent), (ChannelInfo{0, 24, kVertexFloat, 4}));

    // Bones were apart from the vertices, and these from each other.
    stored = GameData::Mesh(Triangle());
    stored.version = 5;
    Remove(stored, "m_VertexData");
    const auto bones =
        Struct("data", "BoneWeights4",
               {Float("weight[0]", 1), Float("weight[1]", 0), Float("weight[2]", 0), Float("weight[3]", 0),
                Int("boneIndex[0]", 9), Int("boneIndex[1]", 0), Int("boneIndex[2]", 0), Int("boneIndex[3]", 0)});
    const std::vector<std::array<float, 3>> positions = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    // The lowest byte is red, so the first color reads as (1, 2, 3, 4).
    const std::vector<uint32_t> colors = {0x04030201, 5};
    // The empty sequences stand for attributes this mesh lacks. They must not count as arrays of
    // the wrong length.
    InsertAfter(stored, "m_IndexBuffer",
                {Sequence("m_Skin", "vector", bones, {bones, bones, bones}),
                 Vector("m_Vertices", positions, [](const auto& value) { return Vector3("data", value); }),
                 Sequence("m_UV", "vector", Vector2("data", {}), {}),
                 Sequence("m_UV1", "vector", Vector2("data", {}), {}),
                 Sequence("m_Tangents", "vector", Vector4("data", {}), {}),
                 Sequence("m_Normals", "vector", Vector3("data", {}), {}),
                 Vector("m_Colors", colors, [](uint32_t value) { return Color32("data", value); })});
    for (size_t i = 0; i < stored["m_SubMeshes"].Size(); ++i)
    {
        Field& subMesh = stored["m_SubMeshes"][i];
        subMesh.version = 1;
        subMesh["topology"].type = "unsigned int";
        subMesh["topology"] = 1;
        // The new name comes last, because the lines before still find the field by the old one.
        subMesh["topology"].name = "isTriStrip";
    }
    // Besides its elements the array keeps a description of one, and the type tree has to show the
    // old layout there too.
    stored["m_SubMeshes"]["Array"].children[0] = stored["m_SubMeshes"][0];
    const ::Mesh& old = Read(stored);
    EXPECT_EQ(GetChannel(old, kChannelPosition, 3), (Floats{1, 2, 3, 4, 5, 6, 7, 8, 9}));
    ColorRGBA32 readColors[3];
    old.ExtractColorArray(readColors);
    EXPECT_EQ(readColors[0], ColorRGBA32(1, 2, 3, 4));
    EXPECT_EQ(old.GetSharedMeshData().GetBoneWeights<BoneWeights4>()[2].boneIndex[0], 9);
    EXPECT_EQ(old.GetSharedMeshData().subMeshes[0].topology, kPrimitiveTriangleStrip);
    EXPECT_EQ(log.TakeText(), "");
    // Two entries for three vertices: the weights are dropped with a message rather than assigned
    // to the wrong vertices.
    stored["m_Skin"]["Array"].elements.pop_back();
    EXPECT_FALSE(Read(stored).GetSharedMeshData().HasBoneWeights());
    EXPECT_EQ(log.TakeText(), "Serialized bone weights have unexpected size\n");
}

TEST_F(MeshTransferTest, EmptiesDamagedMeshes)
{
    // Each entry breaks one rule of an otherwise sound triangle. The offset 24 puts a normal of 12
    // bytes past the end of a 32-byte vertex, and four vertices would need 128 bytes where 96 are
    // stored.
    const std::pair<const char*, std::function<void(StoredObject&)>> damages[] = {
        {"stream", [](StoredObject& mesh) { mesh["m_VertexData"]["m_Channels"][1]["stream"] = 200; }},
        {"format", [](StoredObject& mesh) { mesh["m_VertexData"]["m_Channels"][1]["format"] = 99; }},
        {"offset", [](StoredObject& mesh) { mesh["m_VertexData"]["m_Channels"][1]["offset"] = 24; }},
        {"count", [](StoredObject& mesh) { mesh["m_VertexData"]["m_VertexCount"] = 4; }},
        {"no vertices", [](StoredObject& mesh) { mesh["m_VertexData"]["m_DataSize"] = ""; }},
        {"index format", [](StoredObject& mesh) { mesh["m_IndexFormat"] = 7; }},
        {"indices", [](StoredObject& mesh) { mesh["m_SubMeshes"][0]["indexCount"] = 4; }},
        {"topology", [](StoredObject& mesh) { mesh["m_SubMeshes"][0]["topology"] = -1; }},
        {"bones",
         [](StoredObject& mesh) {
             mesh["m_VariableBoneCountWeights"]["m_Data"] = std::vector<uint32_t>{4, 5, 900, 7};
         }},
        {"shape", [](StoredObject& mesh) { mesh["m_Shapes"]["shapes"].Append()["vertexCount"] = 1; }},
        {"moved vertex", [](StoredObject& mesh) { mesh["m_Shapes"]["vertices"].Append()["index"] = 3; }},
        {"shape of a compressed mesh",
         [](StoredObject& mesh)
         {
             mesh["m_MeshCompression"] = 1;
             // Three numbers without bits or data give a single vertex. The count is known only
             // after unpacking, so the shapes have to be checked against that and not against the
             // stored vertex data.
             mesh["m_CompressedMesh"]["m_Vertices"]["m_NumItems"] = 3; // all alike
             mesh["m_Shapes"]["vertices"].Append()["index"] = 3;
             mesh["m_Shapes"]["shapes"].Append()["vertexCount"] = INT32_MAX;
         }},
    };
    for (const auto& [name, damage] : damages)
    {
        StoredObject stored = GameData::Mesh(Triangle());
        damage(stored);
        ::Mesh& mesh = Read(stored);
        // The message is taken after both reading and awaking, and must appear exactly once
        // between them.
        mesh.AwakeFromLoad(kAwakeFromFile);
        EXPECT_EQ(mesh.GetVertexCount(), 0u) << name;
        EXPECT_EQ(log.TakeText(), "The stored data of mesh 'Sail' is damaged. It stays empty.\n") << name;
    }
}

TEST_F(MeshTransferTest, StreamsVerticesFromResourceFiles)
{
    const auto draw = [&](::Mesh& mesh)
    {
        DrawMeshData data;
        // A mesh that cannot be drawn gives an empty list, which the case of the missing file
        // compares with.
        if (!mesh.GetDrawData(data))
            return std::vector<DrawRecorder::Draw>();
        const DrawBuffersRange range = PrepareSubMeshDraw(device, data, 0);
        DrawVertexBuffers(device, data, 1 << kChannelPosition).Draw(&range, 1);
        return device.TakeDraws();
    };
    StoredObject stored = GameData::Mesh(Triangle());
    // This copy must be made before the field is emptied below.
    const std::string bytes = stored["m_VertexData"]["m_DataSize"].blob;
    // Four bytes come first, so that reading from the start of the file instead of from the offset
    // would give wrong positions.
    folder.Write("sharedassets0.resS", "0123" + bytes);
    stored["m_VertexData"]["m_DataSize"] = "";
    stored["m_StreamData"]["offset"] = 4;
    stored["m_StreamData"]["size"] = bytes.size();
    stored["m_StreamData"]["path"] = "sharedassets0.resS";
    // A mesh that is not readable gives up its own vertices and indices after the upload, as
    // checked at the end of each round.
    stored["m_IsReadable"] = false;
    // 0, 1, 0 are the x coordinates of the corners, not their indices, so this shows that the
    // streamed bytes arrived.
    const std::vector<DrawRecorder::Draw> expected = {{kPrimitiveTriangles, {0, 1, 0}}};
    for (const bool convertsNormals : {false, true})
    {
        SCOPED_TRACE(convertsNormals);
        // Channel 4 is the first texture coordinate and format 4 is kVertexUNorm16. Four of these
        // take the same 8 bytes as the two floats before, so the stride and the file stay right.
        if (convertsNormals)
            stored["m_VertexData"]["m_Channels"][4]["format"] = 4,
            stored["m_VertexData"]["m_Channels"][4]["dimension"] = 4;
        // The device now reads no kVertexUNorm16. This matters only in the second round, where the
        // streamed vertices have to be converted before they can be drawn.
        GetGraphicsCaps().m_VertexFormatDimensions[kVertexUNorm16] = 0;
        ::Mesh& mesh = Read(stored);
        // This starts the request, and the call on the main thread below completes it. The order
        // matters: the handle is checked between the two.
        mesh.AwakeFromLoadThreaded();
        EXPECT_TRUE(mesh.GetUploadHandle().request);
        mesh.AwakeFromLoad(kAwakeFromFile);
        EXPECT_EQ(draw(mesh), expected);
        EXPECT_EQ(mesh.GetSharedMeshData().vertices.GetData(), nullptr);
        EXPECT_EQ(mesh.GetTotalIndexCount(), 0u);
    }
    EXPECT_EQ(log.TakeText(), "");

    // One that goes at once, one whose file is missing, one that is promised too little.
    ::Mesh& gone = Read(stored);
    gone.AwakeFromLoadThreaded();
    // The mesh goes while its request may still be under way. Nothing is expected but that this
    // ends well.
    DeleteObjectInternal(&gone);
    stored["m_StreamData"]["path"] = "none";
    ::Mesh& missing = Read(stored);
    missing.AwakeFromLoadThreaded();
    missing.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(draw(missing), std::vector<DrawRecorder::Draw>());
    // Searches instead of comparing, since a failing read may put other text around the message.
    EXPECT_NE(log.TakeText().find("Failed loading async data for mesh\n'Sail' lies in 'none'\n"), std::string::npos);
    // One byte less than the layout needs. The path still names the missing file, yet only the
    // damage is reported, so the size is checked before a file is opened.
    stored["m_StreamData"]["size"] = bytes.size() - 1;
    ::Mesh& damaged = Read(stored);
    damaged.AwakeFromLoadThreaded();
    damaged.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(log.TakeText(), "The stored data of mesh 'Sail' is damaged. It stays empty.\n");
}
