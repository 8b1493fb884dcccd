#include "GameData/Mesh.h"
#include "GameData/Shader.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
/// What is seen of meshes.
struct MeshPicturesTest : testing::Test, GameObjectSystem
{
    MeshPicturesTest()
    {
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
        const std::string code = R"(#ifdef VERTEX
#version 150
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
in vec4 in_COLOR0;
out vec4 lit;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    vec3 normal = mat3(quarn_ObjectToWorld) * in_NORMAL0;
    lit = in_COLOR0 * (0.3 + 0.7 * max(dot(normal, vec3(0.4, 0.8, -0.45)), 0));
}
#endif
#ifdef FRAGMENT
#version 150
in vec4 lit;
out vec4 color;
void main() { color = vec4(lit.rgb, 1); }
#endif
)";
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, GameData::Shader({.name = "Lit", .passes = {{.name = "Main", .variants = {{{}, code}}}}}));
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        material = Material::CreateMaterial(shader, 0);

        Matrix4x4f matrix;
        matrix.SetPerspective(40, 2, 0.3F, 10);
        offscreen.device.SetProjectionMatrix(matrix);
        matrix.SetTRS({0, 0, -3}, EulerToQuaternion({0.5F, 0, 0}), {1, 1, -1}); // cameras look along z
        offscreen.device.SetViewMatrix(matrix);
    }
    ~MeshPicturesTest() override
    {
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
    }

    void Draw(Mesh& mesh, float x)
    {
        DrawMeshData data;
        ASSERT_TRUE(mesh.GetDrawData(data));
        const uint32_t channels = material->SetPass(0);
        Matrix4x4f place;
        place.SetTRS({x, 0, 0}, EulerToQuaternion({0, 0.7F, 0}), {1, 1, 1});
        offscreen.device.SetWorldMatrix(place);
        for (uint32_t i = 0; i < mesh.GetSubMeshCount(); ++i)
        {
            const DrawBuffersRange range = PrepareSubMeshDraw(offscreen.device, data, i);
            DrawVertexBuffers(offscreen.device, data, channels).Draw(&range, 1);
        }
    }

    OffscreenDevice offscreen{128, 64};
    Material* material;
};
} // namespace

TEST_F(MeshPicturesTest, ShowsStoredMeshesAndThoseOfScripts)
{
    Mesh& cube = *MakeObject<Mesh>();
    ReadStored(cube, GameData::Mesh(GameData::CubeMesh()));
    cube.AwakeFromLoadThreaded();
    cube.AwakeFromLoad(kAwakeFromFile);
    Draw(cube, -0.9F); // white: it has no colours

    // A roof of two quads, with a flagpole
    Mesh& roof = *Mesh::Create();
    const Vector3f corners[] = {{-0.5F, -0.3F, -0.5F}, {-0.5F, 0.3F, 0},    {0.5F, 0.3F, 0}, {0.5F, -0.3F, -0.5F},
                                {-0.5F, -0.3F, 0.5F},  {0.5F, -0.3F, 0.5F}, {0, 0.3F, 0},    {0, 0.9F, 0}};
    const ColorRGBA32 red(255, 40, 40, 255), yellow(255, 255, 0, 255), green(0, 255, 0, 255);
    const ColorRGBA32 colors[] = {red, yellow, yellow, red, red, red, green, green};
    const uint16_t quads[] = {0, 1, 2, 3, 1, 4, 5, 2}, pole[] = {0, 1};
    roof.SetVertices(corners, 8);
    roof.SetColors32(colors, 8);
    roof.SetSubMeshCount(2, false);
    roof.SetIndices(quads, 8, 0, kPrimitiveQuads);
    roof.SetIndices(pole, 2, 1, kPrimitiveLines, true, 6);
    roof.RecalculateNormals();
    Draw(roof, 0.9F);
    EXPECT_TRUE(offscreen.Shows("Meshes"));
}
