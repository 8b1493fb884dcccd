#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "TestFolders.h"
#include "Tests/Support/RenderingSystem.h"

namespace
{
struct BuiltinMeshesTest : testing::Test, RenderingSystem
{
    BuiltinMeshesTest() : RenderingSystem(8, 8)
    {
        GetPersistentManager()->SetPathRemap("library/quarn default resources",
                                             TEST_BUILD_FOLDER "/Resources/quarn default resources");
        GetBuiltinResourceManager().RegisterResources();
    }
    ~BuiltinMeshesTest() override { GetBuiltinResourceManager().DestroyLoadedResources(); }
};
} // namespace

TEST_F(BuiltinMeshesTest, ShowPicturesAndBumpsAsTheyAre)
{
    for (const std::string name :
         {"Cube.fbx", "New-Cylinder.fbx", "New-Sphere.fbx", "New-Capsule.fbx", "New-Plane.fbx", "Quad.fbx"})
    {
        SCOPED_TRACE(name);
        Mesh& mesh = *GetBuiltinResourceManager().GetResource<Mesh>(name.c_str());
        const size_t count = mesh.GetVertexCount();
        std::vector<Vector4f> tangents(count), expected(count); // w: -1 unless the picture is mirrored
        mesh.ExtractChannelToArray(kChannelTangent, kVertexFloat, 4, tangents.data());
        mesh.RecalculateTangents();
        mesh.ExtractChannelToArray(kChannelTangent, kVertexFloat, 4, expected.data());
        std::vector<Vector3f> places(count), normals(count);
        mesh.ExtractVertexArray(places.data());
        mesh.ExtractChannelToArray(kChannelNormal, kVertexFloat, 3, normals.data());
        std::vector<Vector2f> texCoords(count);
        mesh.ExtractUvArray(0, &texCoords[0].x, 2);
        dynamic_array<uint32_t> corners;
        mesh.GetAllTriangles(corners);
        for (const uint32_t i : corners)
        {
            const Vector4f &a = tangents[i], &b = expected[i];
            ASSERT_TRUE(a.w == -1 && b.w == -1) << i;
            ASSERT_GT(a.x * b.x + a.y * b.y + a.z * b.z, 0.9F) << i;
            const bool isUpright = texCoords[i].y == places[i].y + 0.5F;
            ASSERT_TRUE(isUpright || name != "Cube.fbx" || normals[i].y != 0) << i;
        }
    }
}
