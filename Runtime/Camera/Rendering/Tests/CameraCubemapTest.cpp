/*
 * Tests Camera::RenderToCubemap() with a camera amid six boxes, one before each face, whose shader
 * writes the place of each point as its colour. ExpectBoxes() reads the cubemap where a box must
 * be and compares the colour with the place worked out from the geometry, so a face that is
 * swapped, turned or drawn from elsewhere shows up. The tests cover cubemaps and cube render
 * textures, draws added for this camera alone, and refused targets.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/RenderingSystem.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
constexpr int kSize = 32;

/// A camera in a ring of boxes, whose colours tell where each of their points lies.
struct CameraCubemapTest : testing::Test, RenderingSystem
{
    CameraCubemapTest()
    {
        using namespace GameData;
        SerializedFile scene;
        StoredObject stored = GameData::Camera();
        stored["m_ClearFlags"] = 2;
        // Half a viewport, so that a test can tell whether the faces are filled all the same and
        // whether the rectangle is put back.
        stored["m_NormalizedViewPortRect"] = {0, 0, 0.5F, 1};
        AddBehaviour(scene, AddGameObject(scene, "Camera", {.position = kCenter}), std::move(stored));
        // The colour is the offset from kCenter, divided by 8 and raised by 0.5, which brings
        // offsets from -4 to 4 into the range 0 to 1. The 10, 20, 30 in the shader must stay equal
        // to kCenter.
        const ObjectRef shader = scene.Add(GameData::Shader(ReadShaderSource(R"(#pragma shader Places
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
out vec3 place;
void main()
{
    vec4 world = quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    place = (world.xyz - vec3(10, 20, 30)) / 8 + 0.5;
    gl_Position = quarn_MatrixVP * world;
}
#pragma fragment
in vec3 place;
out vec4 color;
void main() { color = vec4(place, 1); }
)")));
        const ObjectRef material = scene.Add(GameData::Material({.name = "Places", .shader = shader}));
        const ObjectRef mesh = scene.Add(GameData::Mesh(CubeMesh()));
        for (const Vector3f& box : kBoxes)
        {
            const GameObjectRef gameObject =
                AddGameObject(scene, "Box", {.position = {kCenter[0] + box.x, kCenter[1] + box.y, kCenter[2] + box.z}});
            AddComponent(scene, gameObject, GameData::MeshFilter(mesh));
            AddComponent(scene, gameObject, GameData::MeshRenderer({material}));
        }
        LoadScene(scene);
        camera = PPtr<::Camera>(GetRenderManager().GetOnscreenCameras().front());
        cubemap.InitTexture(kSize, kSize, kFormatRGBA8_UNorm);
    }

    /// Looks at each box as shaders look at cubes: its nearest side must be there.
    void ExpectBoxes() const
    {
        for (const Vector3f& box : kBoxes)
        {
            const float axis = std::max({std::abs(box.x), std::abs(box.y), std::abs(box.z)});
            // The side towards the camera is half a unit nearer than the middle of the box. For
            // {3, 1, 0} the axis is 3, and the ray to the middle meets that side at {2.5, 0.83,
            // 0}.
            const Vector3f seen = box * ((axis - 0.5F) / axis);
            int face;
            float s, t;
            // The faces are +x, -x, +y, -y, +z, -z, each with its own directions for s and t. The
            // box {3, 1, 0} is on face 0 with s = 0 and t = -1.
            if (std::abs(box.x) == axis)
                face = box.x > 0 ? 0 : 1, s = box.x > 0 ? -box.z : box.z, t = -box.y;
            else if (std::abs(box.y) == axis)
                face = box.y > 0 ? 2 : 3, s = box.x, t = box.y > 0 ? box.z : -box.z;
            else
                face = box.z > 0 ? 4 : 5, s = box.z > 0 ? box.x : -box.x, t = -box.y;
            // Maps -axis to axis onto 0 to kSize: for that box, 0 gives pixel 16 and -1 gives
            // pixel 10. Its colour must be near 0.81, 0.60, 0.5.
            const auto toPixel = [axis](float x) { return int((x / axis + 1) / 2 * kSize); };
            const ColorRGBAf color = cubemap.GetPixel(face, 0, toPixel(s), toPixel(t));
            // A pixel spans about 0.16 units on that side, or 0.02 in colour, so the tolerance
            // allows for roughly one pixel.
            EXPECT_NEAR(color.r, seen.x / 8 + 0.5F, 0.03F) << face;
            EXPECT_NEAR(color.g, seen.y / 8 + 0.5F, 0.03F) << face;
            EXPECT_NEAR(color.b, seen.z / 8 + 0.5F, 0.03F) << face;
        }
    }

    static constexpr std::array<float, 3> kCenter = {10, 20, 30};
    // Each box is off its axis by one, so a face turned by a quarter or a half would show it
    // elsewhere.
    static constexpr Vector3f kBoxes[] = {{3, 1, 0}, {-3, 0, 1}, {1, 3, 0}, {0, -3, 1}, {0, 1, 3}, {1, 0, -3}};
    ::Camera* camera;
    Cubemap& cubemap = *MakeObject<Cubemap>();
};
} // namespace

TEST_F(CameraCubemapTest, FacesShowWhatLiesAroundTheCamera)
{
    camera->SetFov(40);
    const Matrix4x4f projection = camera->GetProjectionMatrix();
    EXPECT_TRUE(camera->RenderToCubemap(&cubemap, 63, kStereoEyeMono));
    ExpectBoxes();
    EXPECT_EQ(camera->GetProjectionMatrix(), projection);
    EXPECT_EQ(camera->GetWorldToCameraMatrix(), camera->ComputeImplicitWorldToCameraMatrix());
    EXPECT_EQ(camera->m_NormalizedViewPortRect, Rectf(0, 0, 0.5F, 1));
    EXPECT_EQ(camera->GetTargetTexture(), nullptr);
    EXPECT_FALSE(GetGfxDevice()->GetUserBackfaceMode());

    RenderTexture& texture = *MakeObject<RenderTexture>();
    texture.SetWidth(kSize);
    texture.SetHeight(kSize);
    texture.SetDimension(kTexDimCube);
    EXPECT_TRUE(camera->RenderToCubemap(&texture, 63, kStereoEyeMono));
    for (int face = 0; face < Cubemap::kFaceCount; ++face)
    {
        // ReadPixels() takes from the active target, so each face is made active before it is
        // copied into the same face of the cubemap.
        RenderTexture::SetActive(&texture, 0, face);
        cubemap.ReadPixels(face, 0, 0, kSize, kSize, 0, 0, false, false);
    }
    RenderTexture::SetActive(nullptr);
    ExpectBoxes();
    EXPECT_TRUE(camera->RenderToCubemap(&texture, 0, kStereoEyeLeft));
    EXPECT_FALSE(GetGlobalShaderProperties().keywords.IsEnabled(kBuiltinKeywordStereoCubemapRenderOn));
}

TEST_F(CameraCubemapTest, WhatIsDrawnForTheCameraAloneIsOnAllFaces)
{
    for (MeshRenderer* renderer : FindAllObjects<MeshRenderer>())
    {
        RenderParams params;
        params.material = renderer->GetMaterial(0);
        params.camera = camera->GetInstanceID();
        Mesh& mesh = *renderer->GetGameObject().GetComponent<::MeshFilter>()->GetSharedMesh();
        const Matrix4x4f place = renderer->GetTransform().GetLocalToWorldMatrix();
        AddIntermediateRenderer(new MeshIntermediateRenderer(params, mesh, 0, place), params.camera);
        // With the renderer off, its box can only come from the intermediate one, which is for
        // this camera alone.
        renderer->SetEnabled(false);
    }
    const auto countDraws = [&]
    { return CameraDataMap::FindIntermediateRenderers(camera->GetInstanceID())->GetCount(); };
    // Neither a render of no faces nor one of all six may use up the camera's draws; its normal
    // frame does that.
    EXPECT_TRUE(camera->RenderToCubemap(&cubemap, 0, kStereoEyeMono));
    EXPECT_EQ(countDraws(), std::size(kBoxes));
    EXPECT_TRUE(camera->RenderToCubemap(&cubemap, 63, kStereoEyeMono));
    ExpectBoxes();
    EXPECT_EQ(countDraws(), std::size(kBoxes)); // the camera has yet to draw the frame
    RenderFrame();
    EXPECT_EQ(countDraws(), 0u);
}

TEST_F(CameraCubemapTest, OthersAreRefused)
{
    const auto expectRefusal = [this](Texture* texture, const char* reason)
    {
        EXPECT_FALSE(camera->RenderToCubemap(texture, 63, kStereoEyeMono));
        EXPECT_EQ(log.TakeText(), std::string(reason) + "\n");
    };
    expectRefusal(nullptr, "A valid cubemap texture or render texture must be provided for camera with name 'Camera'.");
    expectRefusal(MakeObject<RenderTexture>(), "Render texture must be a cubemap for camera with name 'Camera'");
    // This makes the cubemap unreadable, so it must come last.
    cubemap.Apply(false, true);
    expectRefusal(&cubemap, "Unable to render to cubemap for camera with name 'Camera'. Make sure it's marked as "
                            "'Readable'.");
}
