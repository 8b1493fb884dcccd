/*
 * Builds small scenes from boxes, lights and cameras, renders them offscreen and judges the window
 * by a named picture, by an earlier frame or by the calls made to the GPU. The fixture provides
 * the device, a rendering system, a cube mesh, a lit shader and one directional light; a test adds
 * its objects, calls RenderFrame and then looks at the window. The typed suites run a test body
 * once per device, so one picture has to fit them all.
 */
#include "GameData/Mesh.h"
#include "GameData/Texture.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/ProceduralIntermediateRenderers.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
struct OffscreenOpenGL
{
};

/// Several threads draw at once.
struct OffscreenMetalWithJobs : OffscreenMetal
{
    // OffscreenMetal is complete by now, but RenderingSystem, a later base of SceneTest, isn't
    // built yet, so it starts with this mode. At the end RenderingSystem goes first, then the mode
    // is put back, then the device.
    OffscreenMetalWithJobs() { g_GfxThreadingMode = kGfxThreadingModeNativeJobs; }
    ~OffscreenMetalWithJobs() { g_GfxThreadingMode = kGfxThreadingModeDirect; }
};

/// The same scene on either device, beside the same picture.
template <class Device>
struct SceneTest : testing::Test, Device, RenderingSystem
{
    // Bases are built from left to right and members after them: device, RenderingSystem, m_Cube,
    // m_Shader. So the body can already fill the mesh and add objects.
    SceneTest() : RenderingSystem(160, 120)
    {
        // AwakeFromLoad works on the fields that ReadStored has filled, so it comes second, here
        // and in MakeBricks.
        ReadStored(m_Cube, GameData::Mesh(GameData::CubeMesh()));
        m_Cube.AwakeFromLoad(kAwakeFromFile);
        GetRenderSettings().SetAmbientSkyColor({0.4F, 0.4F, 0.4F, 1});
        AddLight(kLightDirectional, Vector3f::kZero, {0.7F, 0.7F, 0.7F, 1});
    }

    static Camera& AddCamera(const Vector3f& position, const ColorRGBAf& background)
    {
        Camera& camera = Add<Camera>(position, {0.2F, 0, 0});
        camera.SetFov(40);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(background);
        return camera;
    }

    template <class Component>
    static Component& Add(const Vector3f& position, const Vector3f& angles)
    {
        GameObject& object =
            *CreateActiveGameObjectWithComponents("object", {"Transform", Component::GetClassType().className});
        object.GetComponent<Transform>()->SetPositionAndRotation(position, EulerToQuaternion(angles));
        return *object.GetComponent<Component>();
    }
    static void AddLight(LightType type, const Vector3f& position, const ColorRGBAf& color)
    {
        Light& light = Add<Light>(position, {0.9F, 0.5F, 0});
        light.SetType(type);
        light.SetRange(3);
        light.SetColor(color);
    }
    Material& AddBox(const Vector3f& position, const Vector3f& size, float turn, const ColorRGBAf& color)
    {
        // Each box has a material of its own, so its colour, and a texture set later through the
        // returned reference, touch no other box. Shader and mesh are shared.
        Material& material = *Material::CreateMaterial(m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        auto& renderer = Add<MeshRenderer>(position, {0, turn, 0});
        renderer.GetTransform().SetLocalScale(size);
        AddComponentByName(renderer.GetGameObject(), "MeshFilter");
        renderer.GetGameObject().template GetComponent<MeshFilter>()->SetSharedMesh(&m_Cube);
        renderer.SetMaterial(material.GetInstanceID(), 0);
        return material;
    }
    static Texture2D& MakeBricks()
    {
        std::string pixels;
        // Two courses of four rows each. Rows 0 and 4 are joints right across; the upright joint
        // is at x = 0 in rows 1 to 3 and at x = 4 in rows 5 to 7, which staggers the bricks. That
        // makes 16 + 6 = 22 joint pixels out of 64.
        for (int y = 0; y < 8; ++y)
            for (int x = 0; x < 8; ++x)
                pixels += y % 4 == 0 || x == (y < 4 ? 0 : 4) ? std::string("\xA0\xA0\xA0\xFF", 4)
                                                             : std::string("\xC0\x50\x30\xFF", 4);
        auto& texture = *MakeObject<Texture2D>();
        ReadStored(texture,
                   GameData::Texture2D(
                       {.name = "Bricks", .width = 8, .height = 8, .pixels = pixels, .filterMode = 0, .wrapMode = 0}));
        texture.AwakeFromLoad(kAwakeFromFile);
        return texture;
    }

    Mesh& m_Cube = *MakeObject<Mesh>();
    Shader& m_Shader = AddShaderFile("Platform/Metal/Tests/Lit.shader");
};
} // namespace

using Devices = testing::Types<OffscreenOpenGL, OffscreenMetal, OffscreenMetalWithJobs>;
TYPED_TEST_SUITE(SceneTest, Devices);

TYPED_TEST(SceneTest, ACubeBeforeAWall)
{
    this->AddCamera({0, 1, -4}, {0.1F, 0.1F, 0.2F, 1});
    this->AddBox({-0.3F, 0, 0}, {1, 1, 1}, 0.5F, {0.4F, 0.8F, 1, 1});
    Material& wall = this->AddBox({0, 0.5F, 1.5F}, {4, 2, 0.2F}, -0.1F, {1, 1, 1, 1});
    wall.SetTexture(FastPropertyName("_MainTex"), &this->MakeBricks());
    // The wall is 4 wide and 2 high, so 4 by 2 repeats keep the proportions of the bricks.
    wall.SetTextureScale(FastPropertyName("_MainTex"), {4, 2});
    this->AddLight(kLightPoint, {0.7F, 0.8F, 0.2F}, {0.9F, 0.8F, 0, 1});
    this->RenderFrame();
    EXPECT_TRUE(this->window.Shows("CubeAndWall"));
}

/// Textures that are drawn into are upside down on one of the devices, and parts of a target are cleared otherwise.
TYPED_TEST(SceneTest, TwoCamerasShareTheWindowAndAThirdOneIsOnTelevision)
{
    auto& screen = *CreateEngineObject<RenderTexture>();
    screen.SetWidth(64);
    screen.SetHeight(48);
    // The studio stands 50 units to the side, out of sight of the two cameras at the window, so
    // they show its box only as the picture on the screen.
    Camera& studio = this->AddCamera({50, 1, -3}, {0.5F, 0.2F, 0.4F, 1});
    studio.SetTargetTexture(&screen);
    this->AddBox({50.4F, 0, 0}, {0.6F, 1, 0.6F}, 0.3F, {1, 1, 0.3F, 1});

    this->AddBox({0, 0.3F, 0}, {1.6F, 1.2F, 0.3F}, 0.3F, {1, 1, 1, 1})
        .SetTexture(FastPropertyName("_MainTex"), &screen);
    this->AddCamera({-0.5F, 1, -4}, {0.1F, 0.3F, 0.2F, 1}).SetNormalizedViewportRect({0, 0, 0.5F, 1});
    // Of the window's 160 x 120 pixels the left camera gets 80 x 120 and this one 80 x 90. The
    // remaining 80 x 30 belong to neither.
    this->AddCamera({0.5F, 1.5F, -4}, {0.1F, 0.1F, 0.4F, 1}).SetNormalizedViewportRect({0.5F, 0.25F, 0.5F, 0.75F});
    this->RenderFrame();
    EXPECT_TRUE(this->window.Shows("SplitScreen"));
}

/// It keeps what is there, in a part of a texture.
TYPED_TEST(SceneTest, ACameraThatSeesNothingChangesNothing)
{
    auto& screen = *CreateEngineObject<RenderTexture>();
    screen.SetWidth(64);
    screen.SetHeight(48);
    this->AddCamera({50, 1, -3}, {0.5F, 0.2F, 0.4F, 1}).SetTargetTexture(&screen);
    this->AddBox({50.4F, 0, 0}, {0.6F, 1, 0.6F}, 0.3F, {1, 1, 0.3F, 1});
    Camera& above = this->AddCamera({50, 1, -3}, {});
    above.SetDepth(1);
    above.SetTargetTexture(&screen);
    // Of 64 x 48 pixels this is 32 x 19.2, starting at (19.2, 4.8), so the edges don't fall on
    // whole pixels.
    above.SetNormalizedViewportRect({0.3F, 0.1F, 0.5F, 0.4F});
    above.SetClearFlags(kCameraClearNothing);
    // With an empty mask no layer is drawn, so a change in the picture can only come from how the
    // camera begins and ends its work.
    above.SetCullingMask(0);
    above.SetHDR(true);

    this->AddCamera({0, 1, -4}, {0.1F, 0.3F, 0.2F, 1});
    this->AddBox({0, 0.3F, 0}, {1.6F, 1.2F, 0.3F}, 0.3F, {1, 1, 1, 1})
        .SetTexture(FastPropertyName("_MainTex"), &screen);
    // One frame without the second camera, then one with it. Both come from the same device, so
    // not a single pixel may differ.
    above.SetEnabled(false);
    this->RenderFrame();
    const Picture seen = this->window.GetPicture();
    above.SetEnabled(true);
    this->RenderFrame();
    EXPECT_EQ(seen.CountDifferences(this->window.GetPicture()), 0);
}

/// So many that jobs divide them among themselves.
TYPED_TEST(SceneTest, ACrowdOfBoxes)
{
    this->AddCamera({0, 3, -9}, {0.1F, 0.1F, 0.2F, 1});
    for (int i = 0; i < 400; ++i)
    {
        // A grid of 20 by 20, 0.4 apart and centred on x = 0. For i = 47, x is 7 and z is 2: the
        // box is at (-1, 0, 0.8), turned by 0.7 and 0.1 + 0.05 * 5 = 0.35 high.
        const auto x = float(i % 20), z = float(i / 20);
        this->AddBox({(x - 9.5F) * 0.4F, 0, z * 0.4F}, {0.25F, 0.1F + 0.05F * float(i % 7), 0.25F}, 0.1F * x,
                     {x / 20, z / 20, 0.5F, 1});
    }
    this->RenderFrame();
    EXPECT_TRUE(this->window.Shows("Crowd"));
}

using MetalSceneTest = SceneTest<OffscreenMetal>;

TEST_F(MetalSceneTest, ImagesComeToTheWindowInOnePass)
{
    AddCamera({0, 1, -4}, {0.1F, 0.1F, 0.2F, 1}).SetHDR(true);
    AddBox({0, 0, 0}, {1, 1, 1}, 0.5F, {0.4F, 0.8F, 1, 1});
    window.GetPicture(); // which gives the card all that came before
    // Recording starts only here, so the calls that set up the scene aren't counted.
    Host::Gpu::Trace trace;
    RenderFrame();
    const std::vector<std::string> calls = trace.Take();
    const auto isPass = [](const std::string& call) { return call.find(" NewRenderCommandEncoder") != call.npos; };
    EXPECT_EQ(std::ranges::count_if(calls, isPass), 2) << "the image, and the window";
}

// A typed suite is tied to one list of types, so running on other devices with the same helpers
// takes a fixture of its own.
template <class Device>
struct BufferSceneTest : SceneTest<Device>
{
};
using ComputingDevices = testing::Types<OffscreenCompute, OffscreenMetal, OffscreenMetalWithJobs>;
TYPED_TEST_SUITE(BufferSceneTest, ComputingDevices);

TYPED_TEST(BufferSceneTest, SparksWithoutAMesh)
{
    this->AddCamera({0, 1, -4}, {0.1F, 0.1F, 0.2F, 1});
    const Vector4f places[] = {{-1, -0.5F, 0, 0.5F}, {-0.2F, 0, 0.5F, 0.8F}, {0.6F, 0.3F, -0.5F, 0.3F}};
    GraphicsBuffer sparks(std::size(places), sizeof(Vector4f), kGfxBufferStructured, kGfxBufferModeImmutable);
    sparks.SetData(places, sizeof(places), 0);
    Material& material = *Material::CreateMaterial(AddShaderFile("Platform/Metal/Tests/Sparks.shader"), 0);
    // The material is given only the buffer's ID, so `sparks` has to live until the frame is
    // rendered.
    material.SetBuffer(FastPropertyName("_Sparks"), sparks.GetBufferID());

    RenderParams params;
    params.material = material.GetInstanceID();
    // There is no mesh to tell how far the sparks reach, so these bounds have to enclose them all.
    params.worldBounds = AABB(Vector3f::kZero, {5, 5, 5});
    // Two triangles for each spark: 6 * 3 = 18 vertices.
    const ProceduralDraw draw = {kPrimitiveTriangles, kNoGfxBufferID, 6 * std::size(places)};
    AddIntermediateRenderer(new ProceduralIntermediateRenderer(params, draw), 0);
    this->RenderFrame();
    EXPECT_TRUE(this->window.Shows("Sparks"));
}
