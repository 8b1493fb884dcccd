#include "Runtime/Lighting/Projectors/Projector.h"

#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
constexpr char kPlainShader[] = R"(
#pragma shader Test/Plain
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out float light;
void main()
{
    light = 0.2 + 0.1 * dot(in_NORMAL0, vec3(0.3, 1, -0.6));
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
in float light;
out vec4 color;
void main() { color = vec4(vec3(light), 1); }
)";

/// Brighter near the projector.
constexpr char kSlideShader[] = R"(
#pragma shader Test/Slide
#pragma property _Slide texture white
#pragma pass
#pragma state zWrite Off srcBlend One destBlend One colMask RGB
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP, quarn_Projector, quarn_ProjectorDistance;
in vec3 in_POSITION0;
out vec4 place;
out float distance;
void main()
{
    vec4 position = vec4(in_POSITION0, 1);
    place = quarn_Projector * position;
    distance = (quarn_ProjectorDistance * position).x;
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * position);
}
#pragma fragment
uniform sampler2D _Slide;
in vec4 place;
in float distance;
out vec4 color;
void main()
{
    vec2 uv = place.xy / place.w;
    bool isInside = uv == clamp(uv, 0, 1);
    color = isInside ? texture(_Slide, uv) * (1 - distance) : vec4(0);
}
)";

struct ProjectorTest : testing::Test, RenderingSystem
{
    ProjectorTest() : RenderingSystem(160, 120)
    {
        GameObject& eye = MakeGameObject("eye", {0, 4, -6});
        eye.GetTransform()->SetRotation(EulerToQuaternion({0.6F, 0, 0}));
        Camera& camera = Add<Camera>(eye);
        camera.SetFov(50);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
    }

    static Material& MakeMaterial(const char* shader)
    {
        return *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(shader)), 0);
    }

    /// Red in the lower left corner, green on the right, blue above.
    static Texture2D& MakeSlide()
    {
        return MakeTexture({.name = "slide",
                            .width = 2,
                            .height = 2,
                            .pixels = std::string("\xFF\0\0\xFF\0\xFF\0\xFF\0\0\xFF\xFF\xFF\xFF\xFF\xFF", 16),
                            .filterMode = 0});
    }
};
} // namespace

TEST_F(ProjectorTest, IsStored)
{
    using namespace GameData;
    StoredObject stored = {.classID = 119,
                           .className = "Projector",
                           .fields = {Float("m_NearClipPlane", 0.1F), Float("m_FarClipPlane", 100),
                                      Float("m_FieldOfView", 60), Float("m_AspectRatio", 1),
                                      Bool("m_Orthographic", false).Align(), Float("m_OrthographicSize", 10),
                                      Reference("m_Material", "Material", {}),
                                      Struct("m_IgnoreLayers", "BitField", {UInt("m_Bits", 0, 0x400001)}).Version(2)},
                           .version = 2};
    Projector& projector = *MakeObject<Projector>();
    EXPECT_EQ(WriteStored(projector), StoredBytes(AsBehaviour(stored)));
    FillWithDistinctValues(stored);
    stored = AsBehaviour(stored);
    EXPECT_EQ(DescribeLayout(projector), DescribeLayout(stored));
    ReadStored(projector, stored);
    EXPECT_EQ(WriteStored(projector), StoredBytes(stored));
}

TEST_F(ProjectorTest, KeepsValuesThatMakeSense)
{
    Projector& projector = Add<Projector>(MakeGameObject("projector", Vector3f::kZero));
    projector.Set(&Projector::m_NearClipPlane, 0.0F);
    projector.Set(&Projector::m_FarClipPlane, 0.015F);
    EXPECT_FLOAT_EQ(projector.m_NearClipPlane, 0.01F);
    EXPECT_FLOAT_EQ(projector.m_FarClipPlane, 0.02F);
    projector.Set(&Projector::m_Orthographic, true);
    projector.Set(&Projector::m_NearClipPlane, 5.0F);
    projector.Set(&Projector::m_FarClipPlane, 4.995F);
    EXPECT_FLOAT_EQ(projector.m_FarClipPlane, 4.99F);
    projector.Set(&Projector::m_AspectRatio, -1e-9F);
    EXPECT_FLOAT_EQ(projector.m_AspectRatio, -1e-8F);
}

TEST_F(ProjectorTest, ShinesOnAllThatLiesBeforeIt)
{
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    const Material& plain = MakeMaterial(kPlainShader);
    AddMeshObject(cube, plain, {0, -0.5F, 0}, {8, 1, 8});
    AddMeshObject(cube, plain, {-1, 0.5F, 0.5F}, Vector3f::kOne);
    AddMeshObject(cube, plain, {1, 0.5F, 0.5F}, Vector3f::kOne).GetGameObject().SetLayer(5);

    GameObject& object = MakeGameObject("projector", {0, 4, 0});
    object.GetTransform()->SetRotation(EulerToQuaternion({1.5707964F, 0, 0})); // down
    Material& slide = MakeMaterial(kSlideShader);
    slide.SetTexture(FastPropertyName("_Slide"), &MakeSlide());
    auto& projector = Add<Projector>(object);
    projector.Set(&Projector::m_FarClipPlane, 10.0F);
    projector.SetIgnoreLayers(1 << 5);
    projector.SetMaterial(&slide);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Slide"));
}
