#include "Runtime/Graphics/Mesh/Combining/CombineMeshes.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Mesh/OptimizeMesh.h"
#include "Runtime/Graphics/Mesh/VertexAttributes.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

#include <gmock/gmock.h>

#include <numeric>
#include <random>

using testing::ElementsAre;

namespace
{
struct CombineMeshesTest : testing::Test, RenderingSystem
{
    /// A triangle in its plane.
    static Mesh& MakeTriangle(bool hasNormals)
    {
        Mesh& mesh = *Mesh::Create();
        const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
        const Vector3f normals[] = {{0, 0, -1}, {0, 0, -1}, {0, 0, -1}};
        const float uv[] = {0, 0, 0, 1, 1, 0};
        mesh.SetVertices(corners, 3);
        mesh.SetUv(0, uv, 2, 3);
        if (hasNormals)
            mesh.SetNormals(normals, 3);
        mesh.SetIndices(std::to_array<uint16_t>({0, 1, 2}).data(), 3, 0, kPrimitiveTriangles);
        return mesh;
    }
    static MeshCombineInstance Place(Mesh& mesh, const Vector3f& position, const Vector3f& scale)
    {
        MeshCombineInstance instance = {&mesh, 0, Matrix4x4f::identity, {1, 1, 0, 0}, {1, 1, 0, 0}};
        instance.transform.SetTRS(position, Quaternionf::kIdentity, scale);
        return instance;
    }
    static std::vector<Vector3f> GetChannel(const Mesh& mesh, uint32_t channel)
    {
        std::vector<Vector3f> values(mesh.GetVertexCount());
        mesh.ExtractChannelToArray(channel, kVertexFloat, 3, values.data());
        return values;
    }
    static std::vector<uint32_t> GetTriangles(const Mesh& mesh, uint32_t subMesh)
    {
        dynamic_array<uint32_t> triangles;
        mesh.GetTriangles(triangles, subMesh, true);
        return {triangles.begin(), triangles.end()};
    }
};
} // namespace

TEST_F(CombineMeshesTest, InstancesComeTogetherWhereTheyAre)
{
    Mesh& plain = MakeTriangle(false);
    Mesh& mesh = MakeTriangle(true);
    std::vector<MeshCombineInstance> instances = {
        Place(mesh, {5, 0, 0}, {2, 1, 0}), Place(plain, {0, 0, 0}, {1, 1, 1}), Place(mesh, {0, 0, 1}, {-1, 1, 1}), {}};
    instances[1].lightmapScaleOffset = {0.5F, 0.5F, 0.25F, 0};
    Mesh& all = *Mesh::Create();
    ScriptingExceptionPtr exception = nullptr;
    CombineMeshes(all, instances, false, true, true, &exception);
    EXPECT_EQ(log.TakeText(), "Combine mesh instance 3 is null.\n");
    EXPECT_EQ(GetChannel(all, kChannelPosition)[2], Vector3f(7, 0, 0));
    EXPECT_EQ(GetChannel(all, kChannelNormal)[0], Vector3f(0, 0, -1)); // also of what is flat
    EXPECT_EQ(GetChannel(all, kChannelNormal)[3], Vector3f(0, 1, 0));  // it has none
    EXPECT_EQ(GetChannel(all, kChannelTexCoord0 + 1)[5], Vector3f(0.75F, 0, 0));
    EXPECT_EQ(all.GetSubMeshCount(), 3);
    EXPECT_THAT(GetTriangles(all, 1), ElementsAre(3, 4, 5));
    EXPECT_THAT(GetTriangles(all, 2), ElementsAre(8, 7, 6)); // mirrored
    EXPECT_EQ(all.GetLocalBounds().GetMin(), Vector3f(-1, 0, 0));

    // Into one, as they lie
    CombineMeshes(all, std::span(instances).first(2), true, false, false, &exception);
    EXPECT_EQ(GetChannel(all, kChannelPosition)[2], Vector3f(1, 0, 0));
    EXPECT_THAT(GetTriangles(all, 0), ElementsAre(0, 1, 2, 3, 4, 5));
    Mesh& mirrored = *Mesh::Create();
    CombineMeshes(mirrored, std::vector{Place(all, {}, {-1, 1, 1})}, true, true, false, &exception);
    EXPECT_THAT(GetTriangles(mirrored, 0), ElementsAre(2, 1, 0, 5, 4, 3)) << "signs stay on top of their walls";
    CombineMeshes(all, std::vector{Place(all, {}, {1, 1, 1})}, true, false, false, &exception);
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("that is also in the CombineInstances input"));
    EXPECT_EQ(all.GetVertexCount(), 6);
    EXPECT_EQ(exception, nullptr);
}

TEST_F(CombineMeshesTest, SmallFormatsAreTurnedAndPlacedToo)
{
    struct Vertex
    {
        float position[3];
        int16_t normal[4];
        uint16_t lightmap[4];
    };
    constexpr uint16_t kOne = 0x3C00, kHalf = 0x3800;
    const Vertex vertices[] = {{{}, {32767, 0, 0, 0}, {kOne, kOne, kHalf, kOne}}};
    const VertexAttributeDescriptor attributes[] = {{kChannelPosition, kVertexFloat, 3, 0},
                                                    {kChannelNormal, kVertexSNorm16, 4, 0},
                                                    {kChannelTexCoord0 + 1, kVertexFloat16, 4, 0}};
    Mesh& mesh = *Mesh::Create();
    ScriptingExceptionPtr exception = nullptr;
    mesh.SetVertexBufferParams(1, attributes, std::size(attributes), &exception);
    mesh.SetVertexData(vertices, sizeof(Vertex), 1, 0, 0, 0);
    mesh.SetIndices(std::to_array<uint16_t>({0, 0, 0}).data(), 3, 0, kPrimitiveTriangles);
    MeshCombineInstance instance = Place(mesh, {}, {-1, 1, 1});
    instance.lightmapScaleOffset = {0.5F, 0.5F, 0.25F, 0};
    Mesh& all = *Mesh::Create();
    CombineMeshes(all, std::vector{instance}, true, true, true, &exception);
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_NEAR(GetChannel(all, kChannelNormal)[0].x, -1, 1e-4F);
    EXPECT_EQ(GetChannel(all, kChannelTexCoord0 + 1)[0], Vector3f(0.75F, 0.5F, 0.5F)); // the third isn't the lightmap's

    // Also where they lie as they are: beside others, and with a place in the lightmap
    const VertexAttributeDescriptor smaller[] = {{kChannelPosition, kVertexFloat, 3, 0},
                                                 {kChannelNormal, kVertexSNorm8, 4, 0},
                                                 {kChannelTexCoord0 + 1, kVertexUNorm16, 2, 0}};
    const struct
    {
        float position[3];
        int8_t normal[4];
        uint16_t lightmap[2];
    } other = {{}, {0, 127, 0, 0}, {0xFFFF, 0xFFFF}};
    Mesh& second = *Mesh::Create();
    second.SetVertexBufferParams(1, smaller, std::size(smaller), &exception);
    second.SetVertexData(&other, sizeof(other), 1, 0, 0, 0);
    second.SetIndices(std::to_array<uint16_t>({0, 0, 0}).data(), 3, 0, kPrimitiveTriangles);
    MeshCombineInstance placed = Place(second, {}, {1, 1, 1});
    placed.lightmapScaleOffset = {0.5F, 0.5F, 0.25F, 0};
    CombineMeshes(all, std::vector{placed}, true, false, true, &exception);
    EXPECT_EQ(GetChannel(all, kChannelTexCoord0 + 1)[0], Vector3f(0.75F, 0.5F, 0));
    CombineMeshes(all, std::vector{instance, placed}, true, false, true, &exception);
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_EQ(GetChannel(all, kChannelNormal)[1], Vector3f(0, 1, 0));
    EXPECT_EQ(GetChannel(all, kChannelTexCoord0 + 1)[1], Vector3f(0.75F, 0.5F, 0));
}

TEST_F(CombineMeshesTest, RenderersShareAMesh)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -5}}), GameData::Camera());
    LoadScene(scene);
    Material* const materials[] = {Material::CreateMaterial(AddEngineShader("UnlitColor"), 0),
                                   Material::CreateMaterial(AddEngineShader("UnlitColor"), 0)};
    materials[1]->SetColor(FastPropertyName("_Color"), {1, 0, 0, 1});
    Mesh& mesh = MakeTriangle(false);
    GameObject& root = MakeGameObject("Street", {0, 0, 0});
    root.GetTransform()->SetLocalScale({-1, 1, 1});
    dynamic_array<GameObject*> houses;
    for (int i = 0; i < 4; ++i)
    {
        GameObject& house = MakeGameObject("House", {float(i) - 2, float(i % 2), 0});
        house.GetTransform()->SetParent(root.GetTransform());
        Add<MeshFilter>(house).SetSharedMesh(&mesh);
        auto& renderer = Add<MeshRenderer>(house);
        renderer.SetMaterialCount(1);
        renderer.SetMaterial(materials[i % 2]->GetInstanceID(), 0);
        houses.push_back(&house);
    }
    RenderFrame();
    const OffscreenDevice::Pixel pixels[] = {window.GetPixel(14, 36), window.GetPixel(25, 46)};
    EXPECT_EQ(pixels[0], (OffscreenDevice::Pixel{255, 255, 255, 255}));
    EXPECT_EQ(pixels[1], (OffscreenDevice::Pixel{255, 0, 0, 255}));

    CombineStaticBatches(houses, &root);
    const auto& first = *houses[0]->GetComponent<MeshFilter>();
    EXPECT_STREQ(first.GetSharedMesh()->GetName(), "Combined Mesh (root: Street)");
    EXPECT_EQ(first.GetSharedMesh()->GetVertexCount(), 12);
    EXPECT_EQ(first.GetSharedMesh(), houses[3]->GetComponent<MeshFilter>()->GetSharedMesh());
    RenderFrame();
    EXPECT_EQ(window.GetPixel(14, 36), pixels[0]);
    EXPECT_EQ(window.GetPixel(25, 46), pixels[1]);
    root.GetTransform()->SetPosition({0, -10, 0});
    RenderFrame();
    EXPECT_NE(window.GetPixel(14, 36), pixels[0]);
}

TEST(OptimizeMesh, TrianglesThatShareCornersFollowEachOther)
{
    std::vector<uint32_t> out(9);
    ReorderForVertexCache(std::to_array<uint32_t>({0, 1, 2, 3, 4, 5, 2, 1, 6}).data(), 3, 3, 7, out.data());
    EXPECT_THAT(out, ElementsAre(3, 4, 5, 0, 1, 2, 2, 1, 6));

    // A shuffled grid: each corner is worked out little more than once.
    constexpr uint32_t kSide = 60;
    std::vector<std::array<uint32_t, 3>> triangles, ordered;
    for (uint32_t i = 0; i < kSide * kSide; ++i)
    {
        const uint32_t a = i / kSide * (kSide + 1) + i % kSide, b = a + kSide + 1;
        triangles.push_back({a, b, a + 1});
        triangles.push_back({a + 1, b, b + 1});
    }
    std::shuffle(triangles.begin(), triangles.end(), std::mt19937(1));
    ordered.resize(triangles.size());
    ReorderForVertexCache(triangles[0].data(), uint32_t(triangles.size()), 3, (kSide + 1) * (kSide + 1),
                          ordered[0].data());
    std::vector<uint32_t> cache; // first in, first out
    uint32_t misses = 0;
    for (const auto& triangle : ordered)
        for (const uint32_t vertex : triangle)
            if (std::find(cache.end() - std::min<ptrdiff_t>(ptrdiff_t(cache.size()), 16), cache.end(), vertex) ==
                cache.end())
            {
                cache.push_back(vertex);
                ++misses;
            }
    EXPECT_LT(double(misses) / double(triangles.size()), 0.65);
    std::sort(triangles.begin(), triangles.end());
    std::sort(ordered.begin(), ordered.end());
    EXPECT_EQ(triangles, ordered);
}

TEST_F(CombineMeshesTest, OptimizedMeshesLoseWhatNobodyUses)
{
    Mesh& mesh = MakeTriangle(false);
    const Vector3f corners[] = {{9, 9, 9}, {0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}};
    mesh.SetVertices(corners, 5);
    const Vector3f up[] = {{}, {}, {0, 0, 4}, {}, {}};
    ScriptingExceptionPtr exception = nullptr;
    mesh.AddBlendShapeFrame("Up", 100, up, {}, {}, &exception);
    mesh.SetIndices(std::to_array<uint16_t>({4, 3, 2, 1, 2, 3}).data(), 6, 0, kPrimitiveTriangles);
    OptimizeMesh(mesh);
    EXPECT_EQ(mesh.GetVertexCount(), 4);
    const std::vector<uint32_t> triangles = GetTriangles(mesh, 0);
    EXPECT_EQ(triangles[0], 0);
    const auto place = std::find(triangles.begin(), triangles.end(), 2U);
    ASSERT_NE(place, triangles.end());
    const BlendShapeData& shapes = mesh.GetSharedMeshData().blendShapes;
    ASSERT_EQ(shapes.vertices.size(), 1);
    EXPECT_EQ(GetChannel(mesh, kChannelPosition)[shapes.vertices[0].index], corners[2]);

    // Those that the device alone has stay where they are.
    mesh.ClearBlendShapes(); // these need them here, too
    mesh.UploadMeshData(true);
    mesh.SetIndices(std::to_array<uint16_t>({3, 1, 2}).data(), 3, 0, kPrimitiveTriangles);
    OptimizeMesh(mesh);
    EXPECT_EQ(mesh.GetVertexCount(), 4);
}

/// Each part has few enough vertices for small indices, all of them together too many.
TEST_F(CombineMeshesTest, OptimizedPartsOfLargeMeshesKeepTheirCorners)
{
    constexpr uint32_t kCount = 66000, kLast = 0xFFFF;
    std::vector<Vector3f> places(kCount);
    for (uint32_t i = 0; i < kCount; ++i)
        places[i] = {float(i), 0, 0};
    std::vector<uint16_t> points(kLast + 1);
    std::iota(points.begin(), points.end(), uint16_t(0));
    for (const bool sharesFirstVertex : {false, true}) // then the triangle's corners would come to lie too far apart
    {
        if (sharesFirstVertex)
            std::swap(points.front(), points.back());
        Mesh& mesh = *Mesh::Create();
        mesh.SetVertices(places.data(), kCount);
        mesh.SetSubMeshCount(2, false);
        mesh.SetIndices(points.data(), points.size(), 0, kPrimitivePoints);
        mesh.SetIndices(std::to_array<uint16_t>({0, 400, 300}).data(), 3, 1, kPrimitiveTriangles, true, kLast);
        OptimizeMesh(mesh);
        std::vector<float> corners;
        for (const uint32_t vertex : GetTriangles(mesh, 1))
            corners.push_back(GetChannel(mesh, kChannelPosition)[vertex].x);
        EXPECT_THAT(corners, ElementsAre(kLast, kLast + 400, kLast + 300)) << sharesFirstVertex;
    }
}
