/*
 * Draws one yard of sample materials through the headset and expects the same picture from each
 * stereo path, on a compute and a Metal device. The fixture's constructor fills the scene; each
 * test then adds the engine shaders and objects that its feature needs before it plays frames.
 * ExpectInEachWay restarts the display for each path and compares the window, while the motion
 * test drives its frames itself, since it has to move things between them.
 */
#include "GameData/Mesh.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/SkyboxGeometry.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/SceneObjects.h"

#include <gtest/gtest.h>

namespace
{
/// A yard with a bit of everything that the samples' shaders draw.
template <class Device>
struct SampleShadersTest : testing::Test, Device, VRSystem
{
    SampleShadersTest() : VRSystem({"MockHMD"}, 256, 128)
    {
        AddEngineShader("BlitTexArraySlice");
        GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
        GetRenderSettings().ApplyRenderSettings();
        GetRenderSettings().SetSkyboxMaterial(&MakeMaterial("Dusk"));
        SetReflection();
        camera.GetTransform().SetLocalRotation(EulerToQuaternion({0.2F, 0, 0}));
        for (const LightType type : {kLightDirectional, kLightPoint, kLightSpot})
        {
            Light& light = Add<Light>(MakeGameObject("Light", {1.5F, 2, type == kLightSpot ? -1.0F : 0.5F}));
            light.SetType(type);
            light.SetShadows(kShadowHard);
            // Else it follows the target's size, which is another where it holds both eyes.
            light.Modify(Light::kNotify, [](SharedLightData& data) { data.m_Shadows.m_CustomResolution = 512; });
            light.SetIntensity(0.6F);
            light.GetTransform().SetLocalRotation(EulerToQuaternion({0.9F, -0.7F, 0}));
        }

        Material& stone = MakeMaterial("Lit");
        // For a cube one unit wide, the floor's top is at -0.5 + 0.5 = 0. The other stone, the
        // bricks and the mirror are placed at half their height, so that they stand on it.
        AddMeshObject(cube, stone, {0, -0.5F, 0}, {8, 1, 8});
        AddMeshObject(cube, stone, {-1.4F, 0.5F, 1}, {0.6F, 1, 0.6F});
        // A copy, so that instancing is turned on for these three cubes and not for the plain
        // stone. They share mesh and material, which lets them be drawn as instances, in the
        // stereo paths as well.
        Material& bricks = *Material::CreateMaterialCopy(stone, 0);
        bricks.SetEnableInstancingVariants(true);
        for (const float x : {-0.6F, 0.0F, 0.6F})
            AddMeshObject(cube, bricks, {x, 0.2F, 0}, {0.4F, 0.4F, 0.4F});
        Material& mirror = *Material::CreateMaterialCopy(stone, 0);
        mirror.SetFloat(FastPropertyName("_Mirror"), 1);
        AddMeshObject(cube, mirror, {1.4F, 0.6F, 1}, {0.8F, 1.2F, 0.8F});

        AddMeshObject(cube, MakeMaterial("Paper"), {-1, 1.8F, 1}, {0.3F, 0.4F, 0.3F});
        AddMeshObject(cube, MakeMaterial("MadeTiles"), {0, 1.8F, 1}, {0.4F, 0.4F, 0.4F});
        Material& lantern = MakeMaterial("Lanterns");
        // Four floats fill one Vector4f, the first of the buffer's 64 elements. The buffer is a
        // member of the fixture, so it outlives the frames that a test plays.
        constexpr float kPlace[] = {0, 0, 0, 1};
        lanterns.SetData(kPlace, sizeof(kPlace), 0);
        lantern.SetGraphicsBuffer(FastPropertyName("attributeBuffer"), &lanterns);
        AddMeshObject(cube, lantern, {1, 1.8F, 1}, {0.6F, 0.6F, 0.6F});
    }
    // This body runs before the members and bases are destroyed, so the graphics device is still
    // there when the meshes go.
    ~SampleShadersTest() override { ReleaseSkyboxMeshes(); }

    void ExpectInEachWay(RenderingPath renderingPath, const char* picture)
    {
        camera.SetRenderingPath(renderingPath);
        for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
        {
            // The scale is set after the restart, on the display that will draw. Eye textures take
            // a new scale during a frame, so the first frame brings them to a quarter and the
            // second, which is compared, begins with them.
            this->Restart(path);
            this->GetDevice().SetEyeTextureResolutionScale(0.25F);
            this->PlayFrame();
            this->PlayFrame();
            EXPECT_TRUE(this->window.Shows(picture)) << renderingPath << ", " << path;
        }
    }

    static Material& MakeMaterial(const std::string& shader)
    {
        // Each call makes a material of its own, so a test can change one without touching the
        // yard's others.
        return *Material::CreateMaterial(AddShaderFile("Samples/Shaders/" + shader + ".shader"), 0);
    }
    static void SetReflection()
    {
        Cubemap& around = *MakeObject<Cubemap>();
        around.InitTexture(2, 2, kFormatRGBA8_UNorm);
        for (int face = 0; face < Cubemap::kFaceCount; ++face)
        {
            // The shift gives each face another colour, so a mixed-up face shows in the mirror.
            // Bits pushed out at the top are dropped: face 1 has 0xFF2040FF << 1 = 0xFE4081FE. The
            // order a, b, b, a makes a chequered 2 by 2 face.
            const uint32_t a = 0xFF2040FF << face, b = 0xFF80FF80, pixels[] = {a, b, b, a};
            around.SetPixelData(pixels, 0, face, sizeof(uint32_t), std::size(pixels), 0);
        }
        around.UploadToGfxDevice();
        constexpr int32_t kCustom = 1;
        GetRenderSettings().SetDefaultReflectionMode(kCustom);
        ScriptingExceptionPtr exception = nullptr;
        GetRenderSettings().SetCustomReflection(&around, &exception);
    }

    // These members are initialized before the constructor's body runs, which already uses all
    // three.
    Camera& camera = Add<Camera>(MakeGameObject("Eyes", {0, 1.5F, -4}));
    GraphicsBuffer lanterns{64, sizeof(Vector4f), kGfxBufferStructured, kGfxBufferModeImmutable};
    Mesh& cube = MakeMesh(GameData::CubeMesh());
};
using Devices = testing::Types<OffscreenCompute, OffscreenMetal>;
TYPED_TEST_SUITE(SampleShadersTest, Devices);
} // namespace

/// The eyes are drawn at once beside each other, at once into a slice each, or one after the other.
TYPED_TEST(SampleShadersTest, DrawBothEyesAlikeInEachWay)
{
    // Both shaders are in place before the loop, as its second round needs them. Forward and
    // deferred have a picture each, and the stereo paths within a round share it.
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    GetGraphicsSettings().m_DeferredReflections.m_Shader = &AddEngineShader("DeferredReflections");
    for (const auto& [renderingPath, picture] :
         {std::pair(kRenderPathForward, "SampleShaders"), std::pair(kRenderPathDeferred, "SampleShadersDeferred")})
        this->ExpectInEachWay(renderingPath, picture);
}

/// Whether they come from the G-buffer or have been drawn for it.
TYPED_TEST(SampleShadersTest, KnowDepthAndNormalsInEachWay)
{
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    GetGraphicsSettings().m_DepthNormals.m_Shader = &AddEngineShader("DepthNormals");
    AddEngineShader("CombineDepthNormals");
    Shader& seen = AddShaderFile("Modules/VR/Tests/SeenNormals.shader");
    // A cube one unit wide becomes a box from -5 to 5 around the camera at (0, 1.5, -4), so one of
    // its sides lies in every direction of view. No point of it is deeper than about 10.1 along
    // the tilted view, which the far plane at 12 leaves room for.
    AddMeshObject(this->cube, *Material::CreateMaterial(seen, 0), {0, 0, 0}, {10, 10, 10});
    this->camera.SetDepthTextureMode(kDepthTextureDepthNormals);
    this->camera.SetFar(12);
    // Unlike the lit pictures, this one is the same for both rendering paths, since depth and
    // normals must not depend on where they come from.
    for (const RenderingPath renderingPath : {kRenderPathForward, kRenderPathDeferred})
        this->ExpectInEachWay(renderingPath, "SampleNormals");
}

/// Things move by themselves, and the whole picture moves when the head does.
TYPED_TEST(SampleShadersTest, KnowMotionInEachWay)
{
    GetGraphicsSettings().m_MotionVectors.m_Shader = &AddEngineShader("MotionVectors");
    MeshRenderer& bird = AddMeshObject(this->cube, this->MakeMaterial("Lit"), {-0.3F, 1.2F, 0.5F}, {0.4F, 0.4F, 0.4F});
    bird.SetMotionVectorMode(kMotionVectorsObject);
    Shader& seen = AddShaderFile("Modules/VR/Tests/SeenMotion.shader");
    AddMeshObject(this->cube, *Material::CreateMaterial(seen, 0), {0, 0, 0}, {10, 10, 10});
    this->camera.SetDepthTextureMode(kDepthTextureDepth | kDepthTextureMotionVectors);
    Transform& rig = *this->MakeGameObject("Rig", {0, 0, 0}).GetTransform();
    // The rig stands at the origin, so the camera keeps its place when it becomes a child. Moving
    // the rig then moves the whole view as a head would.
    this->camera.GetTransform().SetParent(&rig);
    const auto playNextFrame = [this]
    {
        // What is remembered of the last frame has to be brought up to date before the next one is
        // drawn, or motion would be measured from the wrong state.
        GetRendererUpdateManager().AdvanceFrameCount();
        GetRenderManager().StorePreviousCameraMatrices();
        UpdateAllRenderers();
        this->PlayFrame();
    };
    // Starts from rest each time, so nothing is left of the path before. Two still frames settle
    // the textures and the remembered positions; the third is drawn after a step of 0.1, which
    // takes the rig to x = 0.1 and the bird from y = 1.2 to 1.4.
    const auto moveIn = [&](StereoRenderingPath path)
    {
        const auto move = [&](float distance)
        {
            rig.SetPosition({distance, 0, 0});
            bird.GetTransform().SetPosition({-0.3F, 1.2F + 2 * distance, 0.5F});
        };
        move(0);
        this->Restart(path);
        this->GetDevice().SetEyeTextureResolutionScale(0.25F);
        playNextFrame();
        playNextFrame();
        move(0.1F);
        playNextFrame();
    };
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
    {
        moveIn(path);
        EXPECT_TRUE(this->window.Shows("SampleMotion")) << path;
    }

    // Eyes so far apart are drawn one after the other, also into slices.
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        Matrix4x4f view = this->camera.GetStereoViewMatrix(eye);
        // Element (0, 3) moves the world sideways in the eye's view. Adding 0.3 for the left eye
        // and taking 0.3 from the right moves the eyes 0.6 further apart.
        view.Get(0, 3) += eye == kStereoEyeLeft ? 0.3F : -0.3F;
        this->camera.SetStereoViewMatrix(eye, view);
    }
    moveIn(kStereoMultiPass);
    // Kept before the next run draws over the window. The two runs are compared with each other,
    // not with a stored picture.
    const Picture picture = this->window.GetPicture();
    moveIn(kStereoSinglePassInstanced);
    EXPECT_TRUE(picture.LooksLike(this->window.GetPicture()));
}
