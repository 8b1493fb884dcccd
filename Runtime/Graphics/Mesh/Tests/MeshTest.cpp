#include "Runtime/Graphics/Mesh.h"
#include "GameData/Mesh.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh/SubMeshParams.h"
#include "Runtime/Graphics/Mesh/VertexAttributes.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DrawRecorder.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

namespace
{
/// Writes down what it hears of a mesh.
class MeshWatcher final : public NamedObject, public MeshListener
{
    DECLARE_NATIVE_CLASS(MeshWatcher, NamedObject, 5311)
public:
    using NamedObject::NamedObject;

    void Watch(Mesh& mesh)
    {
        m_Node.Attach(mesh.GetUsers());
        mesh.AddListener(*this);
    }
    std::string Take() { return std::exchange(m_Heard, {}); }

    void OnMesh() { m_Heard += "mesh "; }
    void OnBounds() { m_Heard += "bounds "; }
    void OnDelete(Mesh*) { m_Heard += "delete "; }
    void OnMeshDestroyed() override { m_Heard += "destroyed "; }
    void OnMeshModified() override { m_Heard += "modified "; }

private:
    NotificationLinkNode m_Node{*this};
    std::string m_Heard;
};
REGISTER_NATIVE_CLASS(MeshWatcher, "Test",
                      {.initialize = []
                       {
                           MessageHandler& handler = GetMessageHandler();
                           handler.Register<MeshWatcher, &MeshWatcher::OnMesh>(kOnDidModifyMesh);
                           handler.Register<MeshWatcher, &MeshWatcher::OnBounds>(kOnDidModifyMeshBounds);
                           handler.Register<MeshWatcher, &MeshWatcher::OnDelete>(kOnDidModifyMeshDelete);
                       }})

struct MeshTest : testing::Test, GameObjectSystem
{
    MeshTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        std::ranges::fill(GetGraphicsCaps().m_VertexFormatDimensions, 15);
        watcher.Watch(mesh);
    }
    ~MeshTest() override { DestroyAllObjects(); } // before the device, which has their buffers

    /// At (0, 0, 0), (1, 0, 0), (1, 1, 0), (0, 1, 0) and so on.
    void MakeSquares(uint32_t count)
    {
        std::vector<Vector3f> positions;
        for (uint32_t i = 0; i < count; ++i)
            for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}})
                positions.emplace_back(float(x + i * 2), float(y), 0.0F);
        mesh.SetVertices(positions.data(), positions.size());
    }
    std::vector<uint32_t> GetIndices(uint32_t subMesh)
    {
        dynamic_array<uint32_t> indices;
        mesh.GetIndices(indices, subMesh, true);
        return {indices.begin(), indices.end()};
    }

    DrawRecorder device;
    Mesh& mesh = *Mesh::Create();
    MeshWatcher& watcher = *MakeObject<MeshWatcher>();
    CapturedLog log;
    ScriptingExceptionPtr exception = nullptr;
};

using Indices = std::vector<uint32_t>;
constexpr uint32_t kQuads[] = {0, 1, 2, 3, 4, 5, 6, 7};
} // namespace

TEST_F(MeshTest, TellsItsUsersOfEdits)
{
    MakeSquares(1);
    const uint32_t triangles[] = {0, 1, 2};
    const Vector3f normals[4] = {};
    const struct
    {
        const char* name;
        std::function<void()> edit;
        const char* heard;
        bool leavesPending;
    } edits[] = {
        {"vertices", [&] { MakeSquares(2); }, "mesh bounds modified ", true},
        {"as many vertices", [&] { MakeSquares(2); }, "mesh ", true},
        {"normals", [&] { mesh.SetNormals(nullptr, 0); }, "mesh ", true},
        {"too few normals", [&] { mesh.SetNormals(normals, 4); }, "", false},
        {"indices", [&] { mesh.SetIndices(triangles, 3, 0, kPrimitiveTriangles); }, "bounds modified mesh ", true},
        {"bounds", [&] { mesh.SetBounds(AABB::kZero); }, "bounds modified ", false},
        {"silence", [&] { mesh.SetVertexData(normals, 12, 1, 0, 0, kMeshEditSilent); }, "", true},
        {"recalculated bounds", [&] { mesh.RecalculateBounds(kMeshEditSilent); }, "", false},
        {"modified", [&] { mesh.MarkModified(); }, "bounds modified ", false},
        {"dynamic", [&] { mesh.MarkDynamic(); }, "mesh ", true},
        {"dynamic again", [&] { mesh.MarkDynamic(); }, "", false},
        {"suspended",
         [&]
         {
             mesh.SuspendNotifications();
             mesh.RecalculateNormals();
             mesh.SetBounds(AABB::kZero);
             mesh.ResumeNotifications();
         },
         "", true},
        {"cleared", [&] { mesh.Clear(true); }, "mesh ", true},
    };
    for (const auto& [name, edit, heard, leavesPending] : edits)
    {
        mesh.CreateMesh();
        watcher.Take();
        edit();
        EXPECT_EQ(watcher.Take(), heard) << name;
        EXPECT_EQ(mesh.HasPendingChanges(), leavesPending) << name;
    }
    EXPECT_NE(mesh.GetMeshID(), 0u);
    DeleteObjectInternal(&mesh);
    EXPECT_EQ(watcher.Take(), "delete destroyed ");
}

TEST_F(MeshTest, LeavesTheirGeometryToOthers)
{
    MakeSquares(1);
    SharedMeshData* old = mesh.AcquireSharedMeshData();
    SharedMeshRenderingData* oldBuffers = nullptr;
    DrawMeshData draw;
    ASSERT_TRUE(mesh.GetDrawData(draw));
    oldBuffers = mesh.AcquireSharedMeshRenderingData();
    GfxBuffer* oldBuffer = oldBuffers->vertexBuffers[0];
    MakeSquares(2);
    EXPECT_NE(&mesh.GetSharedMeshData(), old);
    EXPECT_EQ(old->vertices.GetVertexCount(), 4u);
    EXPECT_EQ(old->GetRefCount(), 1);
    ASSERT_TRUE(mesh.GetDrawData(draw));
    EXPECT_EQ(oldBuffers->vertexBuffers[0], oldBuffer);
    EXPECT_NE(draw.streams[0], oldBuffer);
    old->Release();
    oldBuffers->Release();
}

TEST_F(MeshTest, KeepsWhatFitsWhenVerticesChange)
{
    MakeSquares(2);
    const ColorRGBA32 colors[8] = {ColorRGBA32(1, 2, 3, 4)};
    mesh.SetColors32(colors, 8);
    mesh.SetIndices(kQuads, 8, 0, kPrimitiveQuads);
    MakeSquares(1);
    EXPECT_EQ(mesh.GetVertexCount(), 8u);
    EXPECT_EQ(log.TakeText(), "Mesh.vertices is too small. The supplied vertex array has less vertices than are "
                              "referenced by the triangles array.\n");
    mesh.SetIndices(kQuads, 4, 0, kPrimitiveQuads);
    MakeSquares(1);
    MakeSquares(2);
    ColorRGBA32 read[8];
    mesh.ExtractColorArray(read);
    EXPECT_EQ(read[0], colors[0]);
    EXPECT_EQ(read[7], ColorRGBA32(255, 255, 255, 255));
    EXPECT_EQ(mesh.GetLocalBounds(), AABB({1.5F, 0.5F, 0}, {1.5F, 0.5F, 0}));

    // Floats take the place of bytes, and back.
    const Vector2f places[8] = {{0.5F, 1}};
    mesh.SetUv(3, &places[0].x, 2, 8);
    float wide[8 * 4];
    mesh.ExtractUvArray(3, wide, 4);
    EXPECT_EQ(wide[1], 1);
    EXPECT_EQ(wide[2], 0);
    mesh.Clear(true);
    EXPECT_EQ(mesh.GetVertexCount(), 0u);
    EXPECT_EQ(mesh.GetAvailableChannels(), 1 << kChannelPosition | 1 << kChannelColor | 1 << (kChannelTexCoord0 + 3));
    mesh.Clear(false);
    EXPECT_EQ(mesh.GetAvailableChannels(), 0u);
    EXPECT_EQ(mesh.GetSubMeshCount(), 1u);
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(MeshTest, MovesTheIndicesOfLaterSubMeshes)
{
    MakeSquares(3);
    mesh.SetSubMeshCount(3, false);
    const uint32_t first[] = {0, 1, 2}, second[] = {4, 5, 6, 4, 6, 7}, longer[] = {3, 2, 1, 3, 1, 0};
    mesh.SetIndices(first, 3, 0, kPrimitiveTriangles);
    mesh.SetIndices(second, 6, 1, kPrimitiveTriangles);
    mesh.SetIndices(kQuads, 4, 2, kPrimitiveQuads, true, 8);
    mesh.SetIndices(longer, 6, 0, kPrimitiveTriangles);
    EXPECT_EQ(GetIndices(0), Indices(std::begin(longer), std::end(longer)));
    EXPECT_EQ(GetIndices(1), Indices(std::begin(second), std::end(second)));
    EXPECT_EQ(GetIndices(2), (Indices{8, 9, 10, 11}));
    EXPECT_EQ(mesh.GetSharedMeshData().subMeshes[2].localAABB, AABB({4.5F, 0.5F, 0}, {0.5F, 0.5F, 0}));
    uint32_t triangle[3];
    ASSERT_TRUE(mesh.GetTriangle(5, triangle));
    EXPECT_EQ((Indices{triangle[0], triangle[1], triangle[2]}), (Indices{8, 10, 11}));
    EXPECT_FALSE(mesh.GetTriangle(6, triangle));

    mesh.SetIndices(first, 3, 0, kPrimitiveTriangles);
    EXPECT_EQ(GetIndices(1), Indices(std::begin(second), std::end(second)));
    mesh.SetSubMeshCount(1, false);
    EXPECT_EQ(mesh.GetTotalIndexCount(), 3u);

    mesh.SetIndices(first, 2, 0, kPrimitiveTriangles);
    mesh.SetIndices(first, 3, 0, kPrimitiveTriangles, true, 10);
    mesh.SetIndices(first, 3, 1, kPrimitiveTriangles);
    mesh.SetIndices(static_cast<uint32_t*>(nullptr), 3, 0, kPrimitiveTriangles);
    EXPECT_EQ(log.TakeText(),
              "Failed setting triangles. The number of supplied triangle indices must be a multiple of 3.\n"
              "Failed setting triangles. Some indices are referencing out of bounds vertices. IndexCount: 3, "
              "VertexCount: 12\n"
              "Failed setting triangles. Submesh index is out of bounds.\n"
              "failed setting triangles. triangles is NULL\n");
    EXPECT_EQ(GetIndices(0), Indices(std::begin(first), std::end(first)));

    MakeSquares(20000);
    const uint32_t far[] = {0, 1, 70000};
    EXPECT_FALSE(mesh.SetIndices(far, 3, 0, kPrimitiveTriangles));
    EXPECT_EQ(log.TakeText(),
              "Failed setting triangles. Vertices above 65535 need 32-bit indices: set indexFormat first.\n");
}

TEST_F(MeshTest, NeverFollowsIndicesOutOfItsData)
{
    MakeSquares(1);
    const uint32_t triangles[] = {0, 1, 2, 0, 2, 3};
    mesh.SetIndices(triangles, 6, 0, kPrimitiveTriangles, true);

    // A range that was good when there were more indices, and a base vertex that never was.
    mesh.SetIndexBufferParams(300, kMeshIndices16, &exception);
    mesh.SetSubMesh(0, {AABB::kZero, 0, 0, 300, 1000000, 0, 0}, kMeshEditKeepBounds, &exception);
    EXPECT_FALSE(exception);
    mesh.SetIndexBufferParams(30, kMeshIndices16, &exception);
    mesh.RecalculateBounds();
    mesh.RecalculateNormals();
    mesh.RecalculateTangents();
    EXPECT_EQ(mesh.GetSharedMeshData().subMeshes[0].localAABB, AABB::kZero);
    mesh.CreateMesh();
    mesh.SetIndices(triangles, 6, 0, kPrimitiveTriangles);
    EXPECT_EQ(mesh.GetTotalIndexCount(), 6u);
    EXPECT_EQ(GetIndices(0), Indices(std::begin(triangles), std::end(triangles)));
    mesh.SetSubMesh(0, {AABB::kZero, 0, 4, 1000, 0, 0, 0}, kMeshEditSkipIndexChecks, &exception);
    EXPECT_EQ(GetIndices(0), (Indices{2, 3}));
    Mesh& copy = *Mesh::Create();
    CopySerialized(mesh, copy);
    EXPECT_EQ(copy.GetVertexCount(), 4u);
    mesh.SetSubMeshCount(0, false);
    mesh.SetSubMeshCount(2, true);
    EXPECT_EQ(log.TakeText(), "");
}

// Whoever moves or copies a sub-mesh's vertices goes by them.
TEST_F(MeshTest, SubMeshesReachTheVerticesOfTheirIndices)
{
    MakeSquares(1);
    const uint16_t triangles[] = {1, 2, 3, 1, 2, 0};
    const auto getVertexCount = [&] { return mesh.GetSharedMeshData().subMeshes[0].vertexCount; };
    mesh.SetIndexBufferParams(6, kMeshIndices16, &exception);
    mesh.SetSubMesh(0, {AABB::kZero, 0, 0, 6, 0, 0, 0}, 0, &exception);
    mesh.SetIndexBufferData(triangles, 6, 0, 2, 0, &exception);
    EXPECT_EQ(getVertexCount(), 4u);
    mesh.SetSubMesh(0, {AABB::kZero, 0, 0, 3, 0, 0, 0}, kMeshEditKeepBounds, &exception);
    EXPECT_EQ(getVertexCount(), 3u);
}

/// Scripts that move all vertices often forget the bounds.
TEST_F(MeshTest, BoundsTravelWithTheMesh)
{
    const uint32_t triangle[] = {0, 1, 2};
    const auto draw = [&](float x)
    {
        const Vector3f corners[] = {{x, 0, 0}, {x, 1, 0}, {x + 1, 0, 0}};
        mesh.SetVertices(corners, 3);
        mesh.SetIndices(triangle, 3, 0, kPrimitiveTriangles);
    };
    for (const float x : {0.0F, 10.3F, 20.6F})
        draw(x);
    EXPECT_TRUE(CompareApproximately(mesh.GetLocalBounds().GetCenter(), Vector3f(21.1F, 0.5F, 0)));
    EXPECT_TRUE(CompareApproximately(mesh.GetLocalBounds().GetExtent(), Vector3f(0.5F, 0.5F, 0)));

    mesh.SetBounds(AABB({0, 0, 0}, {30, 30, 30}));
    draw(40);
    EXPECT_EQ(mesh.GetLocalBounds().GetMin(), Vector3f(-30, -30, -30));
    EXPECT_EQ(mesh.GetLocalBounds().GetMax(), Vector3f(41, 30, 30));
}

TEST_F(MeshTest, RefusesTopologiesThatDoNotExist)
{
    MakeSquares(1);
    EXPECT_FALSE(mesh.SetIndices(std::to_array<uint32_t>({0, 1, 2}).data(), 3, 0, GfxPrimitiveType(100000000)));
    EXPECT_EQ(log.TakeText(), "Failed setting triangles. There is no such topology.\n");
}

TEST_F(MeshTest, CalculatesNormalsAndTangents)
{
    MakeSquares(1);
    const uint32_t triangles[] = {0, 1, 2};
    mesh.SetIndices(triangles, 3, 0, kPrimitiveTriangles);
    mesh.RecalculateTangents();
    Vector4f tangents[4];
    mesh.ExtractChannelToArray(kChannelTangent, kVertexFloat, 4, tangents);
    EXPECT_EQ(tangents[3], Vector4f(1, 0, 0, 1)); // for want of texture coordinates

    mesh.RecalculateNormals();
    Vector3f normals[4];
    mesh.ExtractChannelToArray(kChannelNormal, kVertexFloat, 3, normals);
    EXPECT_EQ(normals[0], Vector3f(0, 0, 1));
    EXPECT_EQ(normals[3], Vector3f::kZero);

    // The texture lies along y, and is mirrored. In an atlas, the place may be small.
    for (const float size : {0.0001F, 1.0F})
    {
        const Vector2f places[] = {{0, 0}, {0, size}, {size, size}, {size, 0}};
        mesh.SetUv(0, &places[0].x, 2, 4);
        mesh.RecalculateTangents();
        mesh.ExtractChannelToArray(kChannelTangent, kVertexFloat, 4, tangents);
        EXPECT_NEAR(tangents[0].y, 1, 1e-6F) << size;
        EXPECT_EQ(tangents[0].w, -1) << size;
    }
    EXPECT_EQ(mesh.GetUVDistributionMetric(1), 1);
    mesh.RecalculateUVDistributionMetrics(0);
    EXPECT_NEAR(mesh.GetUVDistributionMetric(0), 1, 1e-6F);
}

TEST_F(MeshTest, DrawsQuadsAsTriangles)
{
    MakeSquares(2);
    mesh.SetSubMeshCount(2, false);
    mesh.SetIndices(kQuads, 8, 0, kPrimitiveQuads);
    const auto draw = [&]
    {
        DrawMeshData data;
        EXPECT_TRUE(mesh.GetDrawData(data));
        for (uint32_t i = 0; i < mesh.GetSubMeshCount(); ++i)
        {
            const DrawBuffersRange range = PrepareSubMeshDraw(device, data, i);
            DrawVertexBuffers(device, data, 1 << kChannelPosition).Draw(&range, 1);
        }
        return device.TakeDraws();
    };
    using Draws = std::vector<DrawRecorder::Draw>;
    EXPECT_EQ(draw(), (Draws{{kPrimitiveTriangles, {0, 1, 1, 0, 1, 0, 2, 3, 3, 2, 3, 2}}}));

    // Positions alone are written where they are.
    GfxBuffer* const buffer = mesh.GetSharedMeshRenderingData().vertexBuffers[0];
    const Vector3f moved[8] = {{7, 0, 0}};
    mesh.SetVertices(moved, 8);
    EXPECT_EQ(draw(), (Draws{{kPrimitiveTriangles, {7, 0, 0, 7, 0, 0, 0, 0, 0, 0, 0, 0}}}));
    EXPECT_EQ(mesh.GetSharedMeshRenderingData().vertexBuffers[0], buffer);

    // A sub-mesh that a script sets gets its triangles, too.
    mesh.SetSubMesh(1, {AABB::kZero, kPrimitiveQuads, 0, 4, 0, 0, 0}, 0, &exception);
    EXPECT_EQ(draw().size(), 2u);

    // No draw reads behind the indices.
    mesh.SetSubMesh(1, {AABB::kZero, kPrimitivePoints, 6, 1000, 0, 0, 0}, kMeshEditSkipIndexChecks, &exception);
    EXPECT_LT(draw()[1].x.size(), 30u);

    // The device alone has them.
    mesh.UploadMeshData(true);
    EXPECT_EQ(mesh.GetSharedMeshData().vertices.GetData(), nullptr);
    EXPECT_EQ(mesh.GetTotalIndexCount(), 0u);
    mesh.SetVertexBufferTarget(kGfxBufferRaw);
    mesh.UploadMeshData(true);
    EXPECT_EQ(draw().front(), (DrawRecorder::Draw{kPrimitiveTriangles, {7, 0, 0, 7, 0, 0, 0, 0, 0, 0, 0, 0}}));
}

TEST_F(MeshTest, ClonesOfMeshesThatKeepTheirVerticesAreWhole)
{
    GameData::StoredObject stored = GameData::Mesh(GameData::CubeMesh());
    stored["m_IsReadable"] = false;
    stored["m_KeepVertices"] = true;
    Mesh& cube = *MakeObject<Mesh>();
    ReadStored(cube, stored);
    cube.AwakeFromLoad(kAwakeFromFile);
    Mesh& clone = *Mesh::Create();
    CopySerialized(cube, clone);
    EXPECT_EQ(clone.GetVertexCount(), 24);
    EXPECT_EQ(clone.GetTotalIndexCount(), 36);
}

/// Shaders may be the only ones to fill it.
TEST_F(MeshTest, TheDeviceHasRoomForAllIndices)
{
    MakeSquares(1);
    mesh.SetIndices(kQuads, 3, 0, kPrimitiveTriangles);
    mesh.CreateMesh();
    for (const MeshIndexFormat format : {kMeshIndices16, kMeshIndices32})
    {
        SCOPED_TRACE(format);
        mesh.SetIndexBufferParams(60, format, &exception);
        GraphicsBuffer* buffer = mesh.GetGraphicsBuffer(-1, &exception);
        ASSERT_TRUE(buffer);
        EXPECT_EQ(buffer->GetCount(), 60);
        EXPECT_EQ(buffer->GetStride(), format == kMeshIndices16 ? 2 : 4);
        buffer->Release();
    }
}

TEST_F(MeshTest, EmptiesMeshesWithoutEnd)
{
    const Vector3f positions[] = {{INFINITY, 0, 0}, {0, 0, 0}, {0, 1, 0}};
    mesh.SetVertices(positions, 3);
    DrawMeshData data;
    EXPECT_FALSE(mesh.GetDrawData(data));
    EXPECT_EQ(mesh.GetVertexCount(), 0u);
    EXPECT_NE(log.TakeText().find("abnormal mesh bounds"), std::string::npos);
}

TEST_F(MeshTest, LaysVerticesOutAsScriptsSay)
{
    const VertexAttributeDescriptor attributes[] = {{kChannelNormal, kVertexFloat, 3, 0},
                                                    {kChannelPosition, kVertexFloat, 3, 0},
                                                    {kChannelTexCoord0, kVertexFloat16, 2, 1},
                                                    {kChannelBlendIndices, kVertexUInt32, 1, 1}};
    mesh.SetVertexBufferParams(2, attributes, 4, &exception);
    EXPECT_FALSE(exception);
    EXPECT_EQ(mesh.GetSharedMeshData().vertices.GetChannel(kChannelNormal).offset, 12);
    EXPECT_EQ(GetVertexAttribute(mesh.GetSharedMeshData().vertices, 2), attributes[2]);
    EXPECT_EQ(log.TakeText(),
              "Skinned mesh attributes use wrong streams: BlendIndices should use stream 2 (was 1)\n"
              "Mesh vertex buffer attributes were supplied in non-standard order. Layout was adjusted to this order: "
              "Position, Normal, TexCoord0, BlendIndices.\n");
    const float vertex[] = {1, 2, 3, 4, 5, 6};
    mesh.SetVertexData(vertex, sizeof(vertex), 1, 1, 0);
    mesh.SetVertexData(vertex, sizeof(vertex), 1, 2, 0);
    mesh.SetVertexData(vertex, 1, 1, 0, 4);
    Vector3f normals[2];
    mesh.ExtractChannelToArray(kChannelNormal, kVertexFloat, 3, normals);
    EXPECT_EQ(normals[1], Vector3f(4, 5, 6));
    EXPECT_EQ(log.TakeText(), "SetVertexData() with out-of-bounds arguments; would need to copy 24 bytes at offset 48 "
                              "into a 48 byte buffer\nInvalid stream index in SetVertexData\n");
}

TEST_F(MeshTest, KeepsBonesInTheSmallestForm)
{
    MakeSquares(1);
    const struct
    {
        std::vector<uint8_t> bonesPerVertex;
        uint32_t form;
    } cases[] = {{{1, 1, 1, 1}, 1}, {{1, 2, 1, 1}, 2}, {{1, 2, 3, 1}, 4}, {{1, 2, 6, 1}, 255}, {{1, 1, 1, 1}, 1}};
    std::vector<GraphicsBuffer*> buffers;
    for (const auto& [bonesPerVertex, form] : cases)
    {
        SCOPED_TRACE(form);
        std::vector<BoneWeight1> weights;
        for (const uint8_t count : bonesPerVertex)
            for (uint8_t i = 0; i < count; ++i)
                weights.push_back({1.0F / float(count), 10 + i});
        EXPECT_TRUE(mesh.SetBoneWeights(bonesPerVertex.data(), 4, weights.data(), weights.size()));
        EXPECT_EQ(mesh.GetBonesPerVertex(), form);
        EXPECT_TRUE(std::ranges::equal(mesh.GetBonesPerVertexArray(), bonesPerVertex));
        EXPECT_TRUE(std::ranges::equal(mesh.GetAllBoneWeightsArray(), weights,
                                       [](const BoneWeight1& a, const BoneWeight1& b) {
                                           return a.boneIndex == b.boneIndex && std::abs(a.weight - b.weight) < 1e-4F;
                                       }));
        EXPECT_EQ(mesh.GetMaxBoneIndex(), 10 + *std::ranges::max_element(bonesPerVertex) - 1);
        buffers.push_back(mesh.GetBoneWeightBuffer(int32_t(form), &exception));
    }
    EXPECT_FALSE(mesh.SetBoneWeights(cases[0].bonesPerVertex.data(), 4, nullptr, 3));
    EXPECT_EQ(log.TakeText(), "Mesh.SetBoneWeights() failed: Expected 4 bone weights (sum of the elements in "
                              "bonesPerVertex) but got 3.\n");
    EXPECT_EQ(mesh.GetBonesPerVertex(), 1u);
    // Scripts may keep what they got, but only the last is still the mesh's.
    for (GraphicsBuffer* buffer : buffers)
    {
        ASSERT_TRUE(buffer);
        EXPECT_EQ(buffer->IsValid(), buffer == buffers.back());
        DeleteWithLabel(buffer, kMemUtility);
    }
    mesh.ResizeVertices(4, 1 << kChannelPosition);
    EXPECT_TRUE(mesh.GetBonesPerVertexArray().empty());
}
