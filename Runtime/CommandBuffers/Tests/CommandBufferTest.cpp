/*
 * Records commands into a RenderingCommandBuffer, lets them run, and compares what comes out:
 * pixels of a small offscreen window, the text of the log, or the calls that a recording device
 * noted. A buffer gets run by hand through a queue of render nodes, or by a frame whose camera or
 * light has it attached to an event. The first fixture owns one shader, one cube and one buffer
 * that its helpers and tests share; recorded commands stay in the buffer until Clear. Tests that
 * run by hand and read the window activate it first, since commands without a target of their own
 * draw into whatever is current. The second fixture does the same kind of checks for storage
 * buffers and compute kernels.
 */
#include "GameData/ComputeShader.h"
#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "Platform/OpenGL/GLApi.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/RenderThread/Tests/RecordingDevice.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/UsedAssets.h"

#include <gmock/gmock.h>

namespace
{
using Pixel = OffscreenDevice::Pixel;
const Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlue = {0, 0, 255, 255}, kBlack = {0, 0, 0, 255};

/// One colour, also for instances that have their own.
constexpr char kPlain[] = R"(#pragma shader Plain
#pragma property _Color color 1 1 1 1
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2
#endif
struct Instance { mat4 quarn_ObjectToWorldArray; vec4 _Color; };
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define INSTANCE instances[gl_InstanceID + quarn_BaseInstanceID]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define COLOR INSTANCE._Color
#else
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _Color;
#define TO_WORLD quarn_ObjectToWorld
#define COLOR _Color
#endif
#pragma pass
#pragma keywords _ INSTANCING_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
out vec4 tint;
void main() { gl_Position = quarn_MatrixVP * TO_WORLD * vec4(in_POSITION0, 1); tint = COLOR; }
#pragma fragment
in vec4 tint;
out vec4 color;
void main() { color = tint; }
)";

// RenderingSystem is a base, so it is set up before the members that need it to make a shader, a
// mesh and a buffer, and it is torn down after the destructor here has released the buffer.
struct CommandBufferTest : testing::Test, RenderingSystem
{
    // All members exist by now, as their initialisers run before this body. The mesh object starts
    // out empty, gets its content as if read from stored data, and is then awakened as one loaded
    // from a file.
    CommandBufferTest()
    {
        ReadStored(m_Cube, GameData::Mesh(GameData::CubeMesh()));
        m_Cube.AwakeFromLoad(kAwakeFromFile);
    }
    // The buffer is held by reference and is given back with Release, so no member destructor
    // would do it.
    ~CommandBufferTest() override { m_Buffer.Release(); }

    // Each call makes a new material of the shared shader, so a test can change one, for example
    // its instancing switch, without touching the others.
    Material& MakeMaterial(const ColorRGBAf& color)
    {
        Material& material = *Material::CreateMaterial(m_Shader, 0);
        material.SetColor(s_Color, color);
        return material;
    }
    static Matrix4x4f At(float x, float y)
    {
        Matrix4x4f matrix;
        matrix.SetTranslate({x, y, 0});
        return matrix;
    }
    // Point filtering keeps texels apart when a tiny picture is shown in the window: with a size
    // of 2, each quarter that GetQuarters reads shows one texel. Create is not called here; a test
    // that needs the texture to exist beforehand does that itself.
    RenderTexture& MakeTarget(int size)
    {
        auto& texture = *MakeObject<RenderTexture>();
        RenderTextureDesc desc;
        desc.width = desc.height = size;
        texture.SetRenderTextureDesc(desc);
        texture.SetFilterMode(kTexFilterPoint);
        return texture;
    }
    static RenderTargetIdentifier Of(const Object& object)
    {
        return RenderTargetIdentifier::Of(object.GetInstanceID());
    }
    // A temporary texture is identified by the index of its property name, so this finds it only
    // if AddGetTemporaryRT was recorded with the same name.
    static RenderTargetIdentifier Borrowed(FastPropertyName name)
    {
        return {{kRenderTargetTemporary, int32_t(name.index), 0}};
    }
    // The queue lives for one run, while the buffer keeps its commands, so calling this twice
    // replays the same recording.
    void Run(const CommandBufferOptions& options = {})
    {
        RenderNodeQueue nodes(kMemRenderer);
        ExecuteCommandBuffer(m_Buffer, nodes, options);
    }
    // An orthographic size of 2 is half the height, so the view is 4 units high, or 16 pixels a
    // unit in a window of 64. A cube at x = -1 is centred on pixel 32 - 16 = 16 and one at x = 1
    // on pixel 48, which are the places GetQuarters reads.
    Camera& AddCamera()
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("Eye", {"Transform", "Camera"});
        object.GetComponent<Transform>()->SetPosition({0, 0, -5});
        Camera& camera = *object.GetComponent<Camera>();
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
        camera.SetOrthographic(true);
        camera.SetOrthographicSize(2);
        return camera;
    }
    // The cubes share one mesh and differ in place and material. The renderer is returned so that
    // a test can switch it off or record it.
    MeshRenderer& AddCube(const Vector3f& place, const Material& material)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("Cube", {"Transform", "MeshRenderer", "MeshFilter"});
        object.GetComponent<Transform>()->SetPosition(place);
        object.GetComponent<MeshFilter>()->SetSharedMesh(&m_Cube);
        auto& renderer = *object.GetComponent<MeshRenderer>();
        renderer.SetMaterial(material.GetInstanceID(), 0);
        return renderer;
    }
    /// The middles of the quarters, the lower ones first.
    std::vector<Pixel> GetQuarters()
    {
        // Left comes before right, so the four are lower left, lower right, upper left, upper
        // right. Expected lists in the tests follow that order.
        return {window.GetPixel(16, 16), window.GetPixel(48, 16), window.GetPixel(16, 48), window.GetPixel(48, 48)};
    }

    const FastPropertyName s_Color{"_Color"};
    const FastPropertyName s_Scratch{"_Scratch"};
    // References are initialised in the order they are declared, and the shader is compiled from
    // kPlain for every test anew.
    Shader& m_Shader = AddShader(GameData::ReadShaderSource(kPlain));
    Mesh& m_Cube = *MakeObject<Mesh>();
    RenderingCommandBuffer& m_Buffer = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
};

// Three ways of drawing get a quarter or two each: a renderer at the lower left, a mesh with its
// own properties at the lower right, and two instances in the upper row. A wrong quarter therefore
// tells which command failed.
TEST_F(CommandBufferTest, CamerasRunWhatIsAttached)
{
    Material &red = MakeMaterial({1, 0, 0, 1}), &white = MakeMaterial({1, 1, 1, 1});
    white.SetEnableInstancingVariants(true);
    Camera& camera = AddCamera();
    MeshRenderer& renderer = AddCube({-1, -1, 0}, red);
    renderer.SetEnabled(false); // only the buffer draws it
    m_Buffer.AddDrawRenderer(renderer, &red, 0, -1);

    ShaderPropertySheet properties(kMemRenderer);
    properties.SetVector(s_Color, {0, 1, 0, 1});
    // The material is white, so green at the lower right proves that the value in the property
    // sheet wins over the material's.
    m_Buffer.AddDrawMesh(At(1, -1), &m_Cube, &white, 0, 0, &properties);
    properties.Clear(); // the buffer has a copy

    const Vector4f colors[] = {{0, 0, 1, 1}, {1, 1, 0, 1}};
    // One colour for each instance: the shader reads its element by instance number, so blue goes
    // with the place at the upper left and yellow with the one at the upper right. Both arrays
    // need two entries.
    properties.SetArray(s_Color, kShaderPropVector, colors, 2);
    const Matrix4x4f places[] = {At(-1, 1), At(1, 1)};
    m_Buffer.AddDrawMeshInstanced(&m_Cube, 0, &white, 0, places, &properties);
    // Attaching is done once. Later frames run whatever the buffer holds at that time, which is
    // why the test can clear it and record again without attaching it anew.
    camera.GetRenderEvents().AddCommandBuffer(kAfterForwardOpaque, m_Buffer);
    RenderFrame();
    EXPECT_THAT(GetQuarters(), testing::ElementsAre(kRed, kGreen, kBlue, Pixel{255, 255, 0, 255}));
    log.TakeText(); // there are no scripts

    // In between, a material forgets how to draw instances, and a mesh goes. The rest is drawn.
    white.SetEnableInstancingVariants(false);
    RenderFrame();
    EXPECT_THAT(GetQuarters(), testing::ElementsAre(kRed, kGreen, kBlack, kBlack));
    EXPECT_EQ(log.TakeText(), "CommandBuffer: material 'Plain' cannot be used with DrawMeshInstanced because it "
                              "doesn't enable instancing.\n");
    m_Buffer.Clear();
    // The shader has a single pass, number 0, so pass 3 does not exist. The draw is dropped with a
    // message and the frame shows the background.
    m_Buffer.AddDrawMesh(At(1, 1), &m_Cube, &red, 0, 3, nullptr);
    RenderFrame();
    EXPECT_THAT(GetQuarters(), testing::Each(kBlack));
    EXPECT_EQ(log.TakeText(), "RenderingCommandBuffer: shader Plain: invalid pass index 3 in DrawMesh\n");
}

/// As they paint stains onto walls, before the light falls on them.
TEST_F(CommandBufferTest, DeferredCamerasSeeItWhereItIs)
{
    // The deferred path takes its lighting and reflection shaders from the graphics settings, so
    // they are put there before the first frame.
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    GetGraphicsSettings().m_DeferredReflections.m_Shader = &AddEngineShader("DeferredReflections");
    Camera& camera = AddCamera();
    camera.SetOrthographic(false);
    // At a distance of 5, half of 45 degrees gives a half height of 5 * 0.414 = 2.07, nearly the 2
    // of the orthographic view. The cube at (1, -1) therefore still covers the middle of the lower
    // right quarter.
    camera.SetFov(45);
    camera.SetRenderingPath(kRenderPathDeferred);
    // Between the stages of deferred rendering other targets may be bound, so the recording names
    // the camera's image itself.
    m_Buffer.AddSetRenderTarget({{kBuiltinRTCameraTarget}}, {}, {});
    m_Buffer.AddDrawMesh(At(1, -1), &m_Cube, &MakeMaterial({1, 0, 0, 1}), 0, 0, nullptr);
    for (const CameraEvent event : {kAfterGBuffer, kBeforeReflections, kAfterReflections, kBeforeLighting,
                                    kAfterLighting, kBeforeFinalPass, kAfterFinalPass})
    {
        // Each event is tried alone, with a frame of its own, and detached afterwards. Otherwise a
        // cube drawn at one event could hide that another event did nothing.
        camera.GetRenderEvents().AddCommandBuffer(event, m_Buffer);
        RenderFrame();
        EXPECT_THAT(GetQuarters(), testing::ElementsAre(kBlack, kRed, kBlack, kBlack)) << event;
        camera.GetRenderEvents().RemoveCommandBuffers(event);
    }
}

// The buffer is attached to nothing, yet what its commands name must count as used. The assets are
// reached by different ways: the mesh and the material by the draw, glow only through the property
// sheet, and source and target by the resolve.
TEST_F(CommandBufferTest, AssetsThatItNamesAreUsed)
{
    const Material& red = MakeMaterial({1, 0, 0, 1});
    const RenderTexture &target = MakeTarget(4), &source = MakeTarget(4);
    RenderTexture& glow = MakeTarget(4);
    ASSERT_TRUE(glow.Create());
    ShaderPropertySheet properties(kMemShader);
    properties.SetTexture(FastPropertyName("_Glow"), &glow);
    m_Buffer.AddDrawMesh(At(0, 0), &m_Cube, &red, 0, 0, &properties);
    m_Buffer.AddResolveAntiAliasedSurface(&source, &target);
    m_Buffer.AddSetGlobalTexture(s_Scratch, Of(target), 0);
    // A superset is enough, as the engine may hold further assets of its own.
    EXPECT_THAT(FindUsedAssets(),
                testing::IsSupersetOf({m_Cube.GetInstanceID(), red.GetInstanceID(), glow.GetInstanceID(),
                                       target.GetInstanceID(), source.GetInstanceID()}));
    m_Buffer.Clear();
    // No renderer uses the material, so after Clear nothing is left that would keep it in the
    // list.
    EXPECT_THAT(FindUsedAssets(), testing::Not(testing::Contains(red.GetInstanceID())));
}

// The sampling mode is changed on the textures for the time of the run only. Two of them are used,
// so that putting back just the last one would be noticed.
TEST_F(CommandBufferTest, ShadowsAreSampledAsBeforeAgain)
{
    RenderTexture* const shadows[] = {&MakeTarget(4), &MakeTarget(4)};
    for (RenderTexture* texture : shadows)
    {
        texture->SetFilterMode(kTexFilterBilinear);
        m_Buffer.AddSetShadowSamplingMode(Of(*texture), kShadowSamplingRawDepth);
    }
    ExecuteCommandBufferNow(m_Buffer, kGraphicsQueue);
    for (const RenderTexture* texture : shadows)
        EXPECT_EQ(texture->GetSettings().m_FilterMode, kTexFilterBilinear);
}

TEST_F(CommandBufferTest, TexturesAreBorrowedAndEverythingIsPutBack)
{
    RenderTexture& picture = MakeTarget(2);
    const RenderTextureDesc small = picture.GetDescriptor();
    // Unusual values on purpose: after the run they can be told from the identity matrices that
    // the buffer sets, and from defaults.
    const Matrix4x4f view = At(3, 0), projection = At(0, 4);
    GfxDevice& device = *GetGfxDevice();
    device.SetProjectionMatrix(projection);
    device.SetViewMatrix(view);
    device.SetViewport({1, 2, 30, 40});

    // No release is recorded for this texture, so it is up to the run to give it back at its end.
    m_Buffer.AddGetTemporaryRT(s_Scratch, small, kTexFilterPoint, true);
    m_Buffer.AddSetRenderTarget(Borrowed(s_Scratch), {}, {});
    // The scissor limits the clear to a column of the 2 by 2 texture: x = 0 becomes red, then x =
    // 1 becomes green. Shown in the window, that gives red, green, red, green from the lower left
    // on.
    m_Buffer.AddEnableScissor({0, 0, 1, 2});
    m_Buffer.AddClearRenderTarget(kGfxClearColor, {1, 0, 0, 1}, 1, 0);
    m_Buffer.AddEnableScissor({1, 0, 1, 2});
    m_Buffer.AddClearRenderTarget(kGfxClearColor, {0, 1, 0, 1}, 1, 0);
    // These and the depth bias draw nothing. They are here to disturb the device, whose earlier
    // view, projection and viewport must be back after the run, with scissor and bias off.
    m_Buffer.AddSetViewProjectionMatrices(&Matrix4x4f::identity, &Matrix4x4f::identity);
    m_Buffer.AddSetGlobalDepthBias(2, 3);
    m_Buffer.AddCopyTexture(Borrowed(s_Scratch), {}, Of(picture), {}, RenderingCommands::CopyTexture::kWhole);
    Run();
    float bias, slopeBias;
    device.GetGlobalDepthBias(bias, slopeBias);
    EXPECT_EQ(device.GetViewport(), RectInt(1, 2, 30, 40));
    EXPECT_TRUE(!device.IsScissorEnabled() && bias == 0 && slopeBias == 0);
    EXPECT_TRUE(device.GetViewMatrix() == view && device.GetProjectionMatrix() == projection);
    EXPECT_EQ(picture.GetUpdateCount(), 1);
    // It is free again.
    const Texture* const borrowed = GetGlobalShaderProperties().sheet.GetTexture(s_Scratch);
    ASSERT_TRUE(borrowed && borrowed->IsRenderTexture());
    RenderTexture* const next =
        RenderBufferManager::Get()->GetTempBufferFromDesc(static_cast<const RenderTexture*>(borrowed)->GetDescriptor());
    EXPECT_EQ(next, borrowed);
    // Given back at once, or the runs below could not borrow it.
    RenderBufferManager::Get()->ReleaseTempBuffer(next);
    window.Activate();
    ShowTexture(picture);
    EXPECT_THAT(GetQuarters(), testing::ElementsAre(kRed, kGreen, kRed, kGreen));
    EXPECT_EQ(log.TakeText(), "");

    // The camera's image is what was drawn into before, also for a material.
    const Material* const copy = Material::CreateMaterial(AddEngineShader("BlitCopy"), 0);
    for (const Material* const material : {static_cast<const Material*>(nullptr), copy})
        for (const int32_t source : {kBuiltinRTCameraTarget, kBuiltinRTCurrentActive})
        {
            window.Activate();
            m_Buffer.Clear();
            m_Buffer.AddClearRenderTarget(kGfxClearColor, {0, 0, 1, 1}, 1, 0);
            m_Buffer.AddGetTemporaryRT(s_Scratch, small, kTexFilterPoint, true);
            // For the camera target, another texture is bound between the clear and the blit, so
            // the source must be looked up and not merely taken from what is bound. For the
            // current target the window stays bound, and both cases must deliver the blue of the
            // clear.
            if (source == int32_t(kBuiltinRTCameraTarget))
                m_Buffer.AddSetRenderTarget(Borrowed(s_Scratch), {}, {});
            m_Buffer.AddBlit({source}, Of(picture), material, -1, {1, 1}, {0, 0}, 0, 0);
            Run();
            ShowTexture(picture);
            EXPECT_THAT(GetQuarters(), testing::Each(kBlue)) << source << ' ' << (material != nullptr);
        }
    // The buffer now holds the last round, whose blit reads the current target and does not name
    // the camera's.
    EXPECT_TRUE(m_Buffer.UsesCameraTarget());

    // Several buffers may share what they have borrowed. The first of a name counts.
    dynamic_array<TemporaryRenderTexture> shared;
    m_Buffer.Clear();
    // The name outlives Clear: the messages at the end of this test still say Painter.
    m_Buffer.SetName("Painter");
    m_Buffer.AddGetTemporaryRT(s_Scratch, small, kTexFilterPoint, false);
    m_Buffer.AddGetTemporaryRT(s_Scratch, small, kTexFilterPoint, false);
    // With a list passed in, the borrowed textures stay in it after the run, and the caller has to
    // give them back. Two requests under one name make two entries.
    Run({.temporaryTextures = &shared});
    ASSERT_EQ(shared.size(), 2);
    const RenderTexture* const second = shared[1].texture;
    m_Buffer.Clear();
    m_Buffer.AddReleaseTemporaryRT(s_Scratch);
    Run({.temporaryTextures = &shared});
    // The release came from a second run that found the texture through the shared list. It took
    // the first entry, so the one that was second has moved to index 0.
    EXPECT_TRUE(shared.size() == 1 && shared[0].texture == second);
    ReleaseTemporaryTextureList(shared);

    // What is not there is told once, and changes nothing.
    m_Buffer.Clear();
    RenderTexture& gone = MakeTarget(2);
    m_Buffer.AddSetRenderTarget(Of(gone), {}, {});
    // The command holds only an instance ID, so the object may be destroyed between recording and
    // running. This case leaves the target alone and adds nothing to the log.
    DestroyObjectHighLevel(&gone);
    m_Buffer.AddSetRenderTarget(Borrowed(s_Scratch), {}, {});
    m_Buffer.AddBlit({kBuiltinRTDepthNormals}, Of(picture), nullptr, -1, {1, 1}, {0, 0}, 0, 0);
    m_Buffer.AddClearRenderTarget(kGfxClearColor, {0, 0, 1, 1}, 1, 0);
    window.Activate();
    Run();
    // The second run meets the same missing textures, yet each message is expected a single time.
    // The clear still reaches the window, as none of the failed commands changed the target.
    Run();
    EXPECT_THAT(GetQuarters(), testing::Each(kBlue));
    EXPECT_EQ(log.TakeText(),
              "CommandBuffer: temporary render texture _Scratch not found while executing Painter (SetRenderTarget)\n"
              "CommandBuffer: built-in render texture type 4 not found while executing Painter (Blit source)\n");
}

// The view matrix set first would move the cube 100 units aside. The matrix set by name afterwards
// must win, so the order of these two commands is the point of the test.
TEST_F(CommandBufferTest, ShadersGetTheEnginesValuesFromIt)
{
    const Matrix4x4f farAway = At(100, 0);
    Matrix4x4f large;
    // Only x and y grow, so depth stays in range. Corners at 0.5 land at 1, the edge of the
    // window, and cover the middles of all quarters.
    large.SetScale({2, 2, 1});
    m_Buffer.AddClearRenderTarget(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
    m_Buffer.AddSetViewProjectionMatrices(&farAway, &Matrix4x4f::identity);
    m_Buffer.AddSetGlobalMatrix(FastPropertyName("quarn_MatrixVP"), large);
    m_Buffer.AddDrawMesh(Matrix4x4f::identity, &m_Cube, &MakeMaterial({1, 0, 0, 1}), 0, 0, nullptr);
    window.Activate();
    Run();
    EXPECT_THAT(GetQuarters(), testing::Each(kRed));
}

TEST_F(CommandBufferTest, LightsRunThemForSomeOfTheirPasses)
{
    // Shadows have to be on and reach the cube, which is 5 units from the camera, or there would
    // be no shadow passes to run buffers in.
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    Material& lit = *Material::CreateMaterial(AddShaderFile("Samples/Shaders/Lit.shader"), 0);
    AddCamera();
    AddCube({0, 0, 0}, lit);
    GameObject& lamp = *CreateActiveGameObjectWithComponents("Lamp", {"Transform", "Light"});
    lamp.GetComponent<Transform>()->SetPosition({0, 0, -2});
    Light& light = *lamp.GetComponent<Light>();
    light.SetType(kLightPoint);
    light.SetShadows(kShadowHard);

    std::vector<int32_t> sides;
    // The lambda captures nothing, so it can serve as a plain function pointer, and finds its
    // vector through the data pointer. The vector has to live until the frame has run.
    const auto note = [](int32_t event, void* data) { static_cast<std::vector<int32_t>*>(data)->push_back(event); };
    // One bit for each pass: 2 is bit 1, the second pass, and 8 is bit 3, the fourth. A point
    // light draws its shadow map in six passes, one for each side of a cube.
    constexpr uint32_t kSecondAndFourth = 2 | 8;
    m_Buffer.AddIssuePluginEventAndData(note, 7, &sides);
    light.Modify(Light::kStoreOnly,
                 [&](SharedLightData& data)
                 {
                     data.commandBuffers.AddCommandBuffer(kBeforeShadowMap, m_Buffer);
                     data.commandBuffers.AddCommandBuffer(kAfterShadowMapPass, m_Buffer, kSecondAndFourth);
                     data.commandBuffers.AddCommandBuffer(kLightEventCount, m_Buffer); // there is none
                 });
    RenderFrame();
    // One call comes from before the whole shadow map and two from the chosen passes. The buffer
    // added under kLightEventCount contributes none.
    EXPECT_EQ(sides, (std::vector<int32_t>{7, 7, 7}));

    // Whoever holds the light's data keeps what it was; the light has the buffer that scripts know.
    const SharedObjectRef<const SharedLightData> before(&light.GetData());
    light.SetIntensity(2);
    EXPECT_EQ(light.GetData().commandBuffers.GetCommandBuffers(kBeforeShadowMap)[0], &m_Buffer);
    m_Buffer.Clear();
    EXPECT_FALSE(before->commandBuffers.GetCommandBuffers(kBeforeShadowMap)[0]->IsEmpty());
    light.Modify(Light::kStoreOnly,
                 [&](SharedLightData& data) { data.commandBuffers.RemoveCommandBuffer(kBeforeShadowMap, &m_Buffer); });
    // What remains is the buffer for the chosen shadow passes.
    EXPECT_EQ(light.GetData().commandBuffers.GetCommandBufferCount(), 1);
    EXPECT_EQ(before->commandBuffers.GetCommandBufferCount(), 2);
}

TEST_F(CommandBufferTest, TheDeviceGetsTheCommandsOfACopy)
{
    using namespace RenderingCommands;
    // Made-up numbers will do, since the recording device only writes down what it is asked.
    const auto id = GfxBufferID(21), other = GfxBufferID(22);
    const char text[] = "eight by";
    const Matrix4x4f eyes[] = {At(1, 0), At(2, 0)};
    m_Buffer.AddSetInvertCulling(true); // a single byte
    // The text has eight characters, so a size of 8 leaves out the terminating zero.
    m_Buffer.AddSetGraphicsBufferData(id, text, 8, 8);
    m_Buffer.AddSetGraphicsBufferData(kNoGfxBufferID, text, 8, 8); // left out, as the next one
    m_Buffer.AddSetRandomWriteTarget(1, nullptr, true);
    m_Buffer.AddCopyBuffer(id, other);
    m_Buffer.AddClearRandomWriteTargets();
    m_Buffer.AddSetSinglePassStereo(kSinglePassStereoNone);
    m_Buffer.AddSetInstanceMultiplier(2);
    m_Buffer.AddSetFoveatedRenderingMode(1);
    m_Buffer.AddSetLateLatchProjectionMatrices(eyes);
    m_Buffer.AddMarkLateLatchMatrixShaderPropertyID(FastPropertyName(5U), 1);
    m_Buffer.AddUnmarkLateLatchMatrix(1);
    m_Buffer.AddIssuePluginEvent([](int32_t) {}, 4);
    // A missing callback is passed on to the device all the same, unlike the missing buffer above,
    // whose command is dropped.
    m_Buffer.AddIssuePluginEventAndDataWithFlags(nullptr, 5, 4, nullptr);
    m_Buffer.AddSetViewport({1, 2, 3, 4});
    m_Buffer.AddSetGlobalInt(s_Scratch, 6);
    m_Buffer.AddSetGlobalFloatArray(FastPropertyName("_Numbers"), std::vector<float>{1, 2, 3});
    m_Buffer.AddSetInvertCulling(false);

    // The copy is made before the source is cleared and recorded anew. The expected calls are
    // those from before, so the two must not share their commands.
    auto& copy = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, m_Buffer, kMemRenderer);
    m_Buffer.Clear();
    m_Buffer.AddSetInvertCulling(true);
    {
        RecordingDevice device;
        GfxDevice* const before = GetGfxDevice();
        // The device is global, so the real one is put back before the recording one goes out of
        // scope.
        SetGfxDevice(&device);
        RenderNodeQueue nodes(kMemRenderer);
        // With keepsDeviceState the list ends with the last recorded command; no calls that
        // restore state follow. The global properties do not show up as calls, as they go to the
        // global sheet.
        ExecuteCommandBuffer(copy, nodes, {.keepsDeviceState = true});
        SetGfxDevice(before);
        EXPECT_EQ(device.TakeCalls(), R"(SetExecutionQueue 3
SetUserBackfaceMode 1
UpdateBufferData 21 eight by 8
CopyBuffer 21 22
ClearRandomWriteTargets
SetSinglePassStereo 0
SetInstanceMultiplier 2
SetFoveatedRenderingMode 1
MarkLateLatch 1 5
UnmarkLateLatchMatrix 1
ExecutePluginCallback something 4
InsertCustomMarkerCallback nothing 5 4 its own 0
SetViewport 1 2 3 4
SetUserBackfaceMode 0
)");
    }
    copy.Release();
    // The sheet must still have the three numbers after the copy, which carried them, was
    // released.
    EXPECT_EQ(GetGlobalShaderProperties().sheet.GetFloatArray(FastPropertyName("_Numbers")).size(), 3);
}

// Gathers the complaints about commands that do not fit where they are used, and compares them all
// at the end.
TEST_F(CommandBufferTest, TellsWhatCannotBe)
{
    m_Buffer.SetName("Odd");
    EXPECT_TRUE(m_Buffer.SetExecutionFlags(kCommandBufferAsyncCompute));
    RenderTextureDesc half;
    // A width of zero or below is relative to a camera, and a run by hand has none to measure.
    half.width = -2;
    m_Buffer.AddGetTemporaryRT(s_Scratch, half, kTexFilterPoint, false);
    // Flags can be set while the buffer is empty. With a command recorded the change is refused,
    // so the buffer stays marked for async compute.
    EXPECT_FALSE(m_Buffer.SetExecutionFlags(0));
    m_Buffer.AddSetViewport({0, 0, 1, 1});
    Run({.queue = 1});
    m_Buffer.AddGenerateMips({kBuiltinRTCameraTarget});
    m_Buffer.AddWaitAllAsyncReadbackRequests();
    ValidateCommandBufferForRenderPass(m_Buffer, true, true);
    ValidateCommandBufferForRenderPass(m_Buffer, false, false);
    // Clear takes the async flag away too, while the name stays. That is why the next run on the
    // compute queue complains, and does so about Odd.
    m_Buffer.Clear();
    m_Buffer.AddSetGlobalInt(s_Scratch, 1);
    Run({.queue = 1});
    EXPECT_EQ(
        log.TakeText(),
        "Command buffer Odd contains at least one command (command type: SetViewport) that is not suitable to be "
        "executed in async compute: (previous command: GetTemporaryRT)\n"
        "The rendering command WaitAllAsyncReadbackRequests is not supported inside a renderpass (CommandBuffer "
        "Odd)\n"
        "The rendering command GenerateMips is not supported inside a renderpass (CommandBuffer Odd)\n"
        "Attempting to get Camera relative temporary RenderTexture (width || height <= 0) via a CommandBuffer Odd "
        "in a Sriptable Render Pipeline.\n"
        "CommandBuffer 'Odd' is being executed on an async compute queue but does not have the "
        "CommandBufferExecutionFlag AsyncCompute. Use CommandBuffer.SetExecutionFlags() to fix this.\n");

    AlignedGrowableBuffer stream(kMemRenderer, 64, 64, AlignedGrowableBuffer::kGrowByStep);
    *stream.Append<uint32_t>() = 90;
    RenderingCommandReader reader(stream);
    EXPECT_FALSE(reader.Read([](const auto&) {}));
}

/// They have their own ideas of OpenGL.
TEST_F(CommandBufferTest, PlugInsMayLeaveTheStateAsTheyLike)
{
    // The callback below calls OpenGL directly, so the test makes sense on that device only.
    if (GetGfxDeviceRendererType() != kGfxDeviceOpenGLCore)
        GTEST_SKIP();
    Camera& camera = AddCamera();
    AddCube({-0.5F, 0, 0}, MakeMaterial({1, 0, 0, 1}));
    // Green lies one unit behind red and overlaps it on the screen, so a lost depth test could
    // change the picture.
    AddCube({0, 0.5F, 1}, MakeMaterial({0, 1, 0, 1}));
    Material& blue = MakeMaterial({0, 0, 1, 1});
    const auto takePicture = [&](PluginCallback callback)
    {
        m_Buffer.Clear();
        m_Buffer.AddIssuePluginEvent(callback, 1);
        m_Buffer.AddDrawMesh(At(0.5F, -0.5F), &m_Cube, &blue, 0, 0, nullptr);
        m_Buffer.AddIssuePluginEvent(callback, 2);
        // The callbacks run before the opaque cubes, after them and at the very end of the frame,
        // and within each buffer around a draw of its own. Two frames are rendered so that what is
        // left at the end of one also meets the start of the next.
        for (const CameraEvent event : {kBeforeForwardOpaque, kAfterForwardOpaque, kAfterEverything})
            camera.GetRenderEvents().AddCommandBuffer(event, m_Buffer);
        RenderFrame();
        RenderFrame();
        camera.GetRenderEvents().RemoveAllCommandBuffers();
        return window.GetPicture();
    };
    // A callback that does nothing gives the picture to compare with; all else is the same.
    const Picture expected = takePicture([](int32_t) {});
    const Picture found = takePicture(
        [](int32_t)
        {
            // Each setting would spoil later drawing if the engine believed its own values were
            // still in place: the viewport shrinks to 5 by 5 pixels, the depth test never passes
            // once enabled, red and blue are masked out, and culling drops both faces.
            GLApi& gl = GetGLApi();
            gl.glUseProgram(0);
            gl.glBindVertexArray(0);
            gl.glBindBuffer(GL_ARRAY_BUFFER, 0);
            gl.glBindBufferBase(GL_UNIFORM_BUFFER, 0, 0);
            gl.glBindFramebuffer(GL_FRAMEBUFFER, 0);
            gl.glViewport(0, 0, 5, 5);
            gl.glScissor(0, 0, 5, 5);
            for (const GLenum cap : {GL_SCISSOR_TEST, GL_BLEND, GL_STENCIL_TEST, GL_CULL_FACE})
                gl.glEnable(cap);
            gl.glDisable(GL_DEPTH_TEST);
            gl.glDepthMask(GL_FALSE);
            gl.glDepthFunc(GL_NEVER);
            gl.glColorMask(GL_FALSE, GL_TRUE, GL_FALSE, GL_TRUE);
            gl.glCullFace(GL_FRONT_AND_BACK);
            gl.glActiveTexture(GL_TEXTURE3);
        });
    EXPECT_TRUE(expected.LooksLike(found));
}

// --- Compute shaders ---

constexpr char kPaint[] = R"(#version 430
layout(local_size_x = 4, local_size_y = 4) in;
layout(std140, binding = 0) uniform Settings { vec4 _Tint; };
layout(std430, binding = 1) readonly buffer _Numbers { float numbers[]; };
layout(rgba8, binding = 0) writeonly uniform image2D _Picture;
void main() { imageStore(_Picture, ivec2(gl_GlobalInvocationID.xy), vec4(_Tint.rg, numbers[1], 1)); }
)";

// Bases are built from left to right, so OffscreenCompute is ready before RenderingSystem starts,
// and goes away after it.
struct ComputeCommandsTest : testing::Test, OffscreenCompute, RenderingSystem
{
};

TEST_F(ComputeCommandsTest, DrawsReadZerosWhereTheirBufferIsMissing)
{
    // Needs no mesh: vertices 0, 1 and 2 become (-1, -1), (3, -1) and (-1, 3), a triangle that
    // covers the whole window. The second number of the buffer ends up in the red channel.
    Shader& shader = AddShader(GameData::ReadShaderSource(R"(#pragma shader Glow
#pragma pass
#pragma state culling Off zTest Always
#pragma vertex
void main() { gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1); }
#pragma fragment
layout(std430, binding = 0) readonly buffer _Numbers { float numbers[]; };
out vec4 color;
void main() { color = vec4(numbers[1], 0, 1, 1); }
)"));
    const float values[] = {0, 1};
    // Held by pointer so that the test can destroy it while a material still refers to its ID.
    auto numbers = std::make_unique<GraphicsBuffer>(2, sizeof(float), kGfxBufferStructured, kGfxBufferModeImmutable);
    numbers->SetData(values, sizeof(values), 0);
    Material &lamp = *Material::CreateMaterial(shader, 0), &wire = *Material::CreateMaterial(shader, 0);
    lamp.SetBuffer(FastPropertyName("_Numbers"), numbers->GetBufferID());
    const auto draw = [&](Material& material)
    {
        window.Activate();
        material.SetPass(0);
        window.device.DrawProcedural(kPrimitiveTriangles, 3, 1);
        return int(window.GetPixel(32, 32)[0]);
    };
    EXPECT_EQ(draw(lamp), 255);
    // The second material never got a buffer. Drawn right after the first, it must read zeros and
    // not what the first left bound; the next draw shows that the first gets its buffer back.
    EXPECT_EQ(draw(wire), 0);
    EXPECT_EQ(draw(lamp), 255);
    numbers.reset();
    // The material still has the ID, but the buffer behind it is gone, which must read as zeros as
    // well.
    EXPECT_EQ(draw(lamp), 0);
}

// Upload, parameters, dispatch and copy are all recorded in one buffer, so the picture comes out
// right only if they run in the order they were recorded.
TEST_F(ComputeCommandsTest, KernelsRunInTheirTurn)
{
    const FastPropertyName picture("_Picture");
    ComputeShader& shader = *MakeObject<ComputeShader>();
    ReadStored(shader, GameData::ComputeShader("Tools", {{"Paint", {{"", kPaint}}}}));
    shader.AwakeFromLoad(kAwakeFromFile);
    const int32_t id = shader.GetInstanceID();
    const GraphicsBuffer numbers(2, sizeof(float), kGfxBufferStructured, {});
    RenderTexture& result = *MakeObject<RenderTexture>();
    RenderTextureDesc desc;
    desc.width = desc.height = 4;
    result.SetRenderTextureDesc(desc);

    auto& buffer = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
    const Vector4f tint(1, 0, 0, 0);
    const float values[] = {0, 1};
    // Set after the result has taken its descriptor: only the temporary texture, which the kernel
    // writes to, needs random write.
    desc.flags |= kRTFlagEnableRandomWrite;
    buffer.AddGetTemporaryRT(picture, desc, kTexFilterPoint, false);
    buffer.AddSetGraphicsBufferData(numbers.GetBufferID(), values, sizeof(values), 0);
    buffer.AddSetComputeParam(id, FastPropertyName("_Tint"), ComputeValue::kFloat, &tint, sizeof(tint));
    buffer.AddSetComputeBufferParam(id, 0, FastPropertyName("_Numbers"), numbers.GetBufferID());
    // Level 5 does not exist in a texture with one level. That is logged, but the kernel's picture
    // is still expected to arrive.
    buffer.AddSetComputeTextureParam(id, 0, picture, {kRenderTargetTemporary, int32_t(picture.index)}, 5,
                                     kRenderTextureDefault);
    // One group of 4 by 4 invocations covers the 4 by 4 texture exactly.
    buffer.AddDispatchCompute(id, 0, 1, 1, 1);
    // The copy belongs in the same buffer, as the temporary texture is given back when the run
    // ends.
    buffer.AddCopyTexture({kRenderTargetTemporary, int32_t(picture.index)}, {},
                          RenderTargetIdentifier::Of(result.GetInstanceID()), {},
                          RenderingCommands::CopyTexture::kWhole);
    RenderNodeQueue nodes(kMemRenderer);
    ExecuteCommandBuffer(buffer, nodes);
    buffer.Release();
    EXPECT_THAT(log.TakeText(), testing::MatchesRegex("Attempting to bind MIP 5 of Texture ID .* as an UAV, but the "
                                                      "texture only has 1 MIP levels!\n"));
    window.Activate();
    ShowTexture(result);
    // Red and green come from the tint (1, 0), blue from the second uploaded number, 1.
    EXPECT_EQ(window.GetPixel(32, 32), (Pixel{255, 0, 255, 255}));
}
} // namespace
