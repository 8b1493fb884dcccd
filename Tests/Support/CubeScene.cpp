/*
 * Builds a small lit scene for a 160 by 120 picture and measures what a frame of it costs or
 * shows. The constructor makes the camera, the cube mesh that all cubes share and the sample
 * shader, and turns the ambient sky light and the background black, so that neither brightens the
 * picture. The measuring methods render frames themselves, so a test adds its objects first and
 * then calls them.
 */
#include "Tests/Support/CubeScene.h"

#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/Picture.h"
#include "Tests/Support/SceneObjects.h"

CubeScene::CubeScene()
    : RenderingSystem(160, 120)
    , m_Camera(AddObject<Camera>({0, 1, -4}, {0.2F, 0, 0}))
    , m_Cube(MakeMesh(GameData::CubeMesh()))
    , m_Shader(&AddShaderFile("Samples/Shaders/Lit.shader"))
{
    GetRenderSettings().ApplyRenderSettings();
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf::kBlack);
    GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");

    m_Camera.SetFov(40);
    m_Camera.SetClearFlags(kCameraClearSolidColor);
    m_Camera.SetBackgroundColor(ColorRGBAf::kBlack);
}

GameObject& CubeScene::MakeTurnedObject(const Vector3f& position, const Vector3f& angles)
{
    GameObject& object = MakeGameObject("object", position);
    object.GetTransform()->SetRotation(EulerToQuaternion(angles));
    return object;
}

MeshRenderer& CubeScene::AddCube(const Vector3f& position, float size, const Material& material)
{
    MeshRenderer& renderer = AddMeshObject(m_Cube, material, position, {size, size, size});
    // Turned half a radian about y, some 29 degrees, so that the camera sees two sides of it and
    // not just the front.
    renderer.GetTransform().SetRotation(EulerToQuaternion({0, 0.5F, 0}));
    return renderer;
}

Material& CubeScene::AddCube(const Vector3f& position, const ColorRGBAf& color, int32_t queue, float size)
{
    // Takes the shader that m_Shader points to now. A test that changes the pointer changes the
    // cubes it adds later, not the ones already there.
    Material& material = *Material::CreateMaterial(*m_Shader, 0);
    material.SetColor(FastPropertyName("_Color"), color);
    material.SetCustomRenderQueue(queue);
    AddCube(position, size, material);
    return material;
}

void CubeScene::AddGround(float x)
{
    // The cube's centre lies half its size plus 0.5 below zero: -10.5 + 20 / 2 = -0.5, which is
    // where a cube of size 1 at the origin ends.
    AddCube({x, -10.5F, 0}, {1, 1, 1, 1}, -1, 20);
}

Light& CubeScene::AddLight(LightType type, const Vector3f& position, const ColorRGBAf& color)
{
    Light& light = AddObject<Light>(position, {0.9F, 0.5F, 0});
    light.SetType(type);
    light.SetRange(3);
    light.SetColor(color);
    return light;
}

int64_t CubeScene::CountDraws()
{
    // The counter may hold draws of earlier frames, so only the difference belongs to this one.
    const int64_t before = g_GfxDeviceStats.m_Counters.drawCalls;
    RenderFrame();
    return g_GfxDeviceStats.m_Counters.drawCalls - before;
}

int64_t CubeScene::CountVertexBytes()
{
    RenderFrame(); // what nobody draws is only written after its frame
    const int64_t before = g_GfxDeviceStats.m_Counters.vertexBufferUploadBytes;
    RenderFrame();
    return g_GfxDeviceStats.m_Counters.vertexBufferUploadBytes - before;
}

int CubeScene::SumLight()
{
    RenderFrame();
    const Picture picture = window.GetPicture();
    int sum = 0;
    // Takes the first of every four bytes, one channel for each pixel.
    for (size_t red = 0; red < picture.rows.size(); red += 4)
        sum += picture.rows[red];
    return sum;
}
