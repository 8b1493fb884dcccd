/*
 * Checks what counts as motion by rendering cubes, bones and cameras that move and reading the
 * motion texture back from the window as pixels. A test changes a position and renders a frame
 * through the steps of the player loop. It then compares the picture with a stored one or takes
 * its strongest channel, where 0 means that nothing moved. Motion is the difference from the frame
 * before, so frames depend on each other, and a still frame often has to come first to bring the
 * last and the current place together.
 */
#include "GameData/Mesh.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ShowTexture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

namespace
{
struct MotionVectorsTest : testing::Test, CubeScene
{
    MotionVectorsTest()
    {
        // Has to come before the first frame, since RenderNextFrame calls its steps through the
        // table.
        InstallPlayerLoopCallbacks();
        GetGraphicsSettings().m_MotionVectors.m_Shader = &AddEngineShader("MotionVectors");
        m_Camera.SetDepthTextureMode(kDepthTextureDepth | kDepthTextureMotionVectors);
        AddCube({-1, 0, 0}, 1, m_Material); // stands still
    }

    /// `script` runs in it.
    void RenderNextFrame(void (*script)(MotionVectorsTest&) = [](MotionVectorsTest&) {})
    {
        const auto run = [](PlayerLoopSystem step) { g_PlayerLoopStepTable[size_t(step)](); };
        GetTimeManager().Update(m_Now += 0.02);
        run(PlayerLoopSystem::Initialization_UpdateCameraMotionVectors);
        script(*this);
        run(PlayerLoopSystem::PostLateUpdate_UpdateAllRenderers);
        run(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes);
        RenderFrame();
        GetRendererScene().NotifyInvisible();
    }

    // Set while a camera renders motion vectors. ReadStrongestMotion uses the result unchecked, so
    // such a frame has to come first.
    static Texture* GetMotionTexture()
    {
        return GetGlobalShaderProperties().sheet.GetTexture(FastPropertyName("_CameraMotionVectorsTexture"));
    }

    /// The same picture, whatever it is that moves.
    void ExpectMotion(Renderer& renderer, Transform& moving)
    {
        renderer.SetMotionVectorMode(kMotionVectorsObject);
        // Two frames without a change make the last place equal to the current one, so that only
        // the moves below show.
        RenderNextFrame();
        RenderNextFrame();
        Transform& eye = m_Camera.GetTransform();
        // The eye and the object move in the same frame, so the picture holds both kinds of
        // motion.
        eye.SetPosition(eye.GetPosition() + Vector3f(0.1F, 0, 0));
        moving.SetPosition(moving.GetPosition() + Vector3f(0, 0.4F, 0));
        RenderNextFrame();
        Texture* const motion = GetMotionTexture();
        ASSERT_TRUE(motion);
        // No motion becomes 0.5, so both directions along an axis stay visible up to 0.125 either
        // way.
        ShowTexture(*motion, "sampler2D", "vec4(texture(_MainTex, uv).xy * 4 + 0.5, 0, 1)");
        EXPECT_TRUE(window.Shows("Motion"));
        // Puts the eye back so that the next call yields the same picture. That is itself a motion
        // in the next frame.
        eye.SetPosition(eye.GetPosition() - Vector3f(0.1F, 0, 0));
    }
    /// 0: the next frame shows none.
    int GetStrongestMotion()
    {
        RenderNextFrame();
        return ReadStrongestMotion();
    }
    int ReadStrongestMotion()
    {
        // The sign is dropped and the rest multiplied by 20, so a motion of 0.05 already gives the
        // full 255.
        ShowTexture(*GetMotionTexture(), "sampler2D", "vec4(abs(texture(_MainTex, uv).xy) * 20, 0, 1)");
        int strongest = 0;
        // Every second pixel in each direction is enough to find a moving cube and needs a quarter
        // of the reads.
        for (int32_t y = 0; y < 120; y += 2)
            for (int32_t x = 0; x < 160; x += 2)
                strongest = std::max({strongest, int(window.GetPixel(x, y)[0]), int(window.GetPixel(x, y)[1])});
        return strongest;
    }

    static Mesh& MakeCubeWithBone(float size)
    {
        GameData::MeshDescription cube = GameData::CubeMesh();
        // The size goes into the vertices and not into a transform, so two sizes differ as meshes
        // do.
        for (GameData::MeshVertex& vertex : cube.vertices)
            for (float& value : vertex.position)
                value *= size;
        Mesh& skin = MakeMesh(cube);
        // Each vertex belongs wholly to bone 0, and the bind pose is the identity, so the bone
        // alone places the cube.
        const std::vector<BoneWeights4> weights(skin.GetVertexCount(), {{1, 0, 0, 0}, {0, 0, 0, 0}});
        skin.SetBoneWeights4(weights.data(), weights.size());
        skin.SetBindposes(&Matrix4x4f::identity, 1);
        return skin;
    }
    /// A cube, too. It stands still, except for its bone.
    SkinnedMeshRenderer& AddFigure(Transform& bone)
    {
        SkinnedMeshRenderer& figure = AddObject<SkinnedMeshRenderer>(kPlace, kAngles);
        figure.SetMesh(PPtr<Mesh>(&MakeCubeWithBone(1)));
        figure.SetBones({PPtr<Transform>(&bone)});
        figure.SetMaterial(m_Material.GetInstanceID(), 0);
        figure.SetMotionVectorMode(kMotionVectorsObject);
        return figure;
    }
    static Transform& MakeBone()
    {
        Transform& bone = *MakeGameObject("bone", kPlace).GetTransform();
        bone.SetRotation(EulerToQuaternion(kAngles));
        return bone;
    }

    static constexpr Vector3f kPlace = {0.6F, 0.5F, 0.5F}, kAngles = {0, 0.5F, 0};
    double m_Now = 0;
    Material& m_Material = *Material::CreateMaterial(*m_Shader, 0);
};

/// The device then tells of targets that don't go together.
struct RenderThread
{
    RenderThread() { setenv("OFFSCREEN_THREADS", std::to_string(kGfxThreadingModeThreaded).c_str(), true); }
    ~RenderThread() { unsetenv("OFFSCREEN_THREADS"); }
};
// Bases are constructed in this order, so the variable is set before the fixture makes its device,
// and it is removed only after the fixture is gone.
struct ThreadedMotionVectorsTest : RenderThread, MotionVectorsTest
{
};

TEST_F(MotionVectorsTest, CamerasSeeWhatMoves)
{
    MeshRenderer& cube = AddCube(kPlace, 1, m_Material);
    ExpectMotion(cube, cube.GetTransform());
    // The figure takes the same place next and would otherwise overlap with the cube.
    cube.SetEnabled(false);

    Transform& bone = MakeBone();
    SkinnedMeshRenderer& figure = AddFigure(bone);
    ExpectMotion(figure, bone);

    // What it was before it got another mesh, or when it was last seen, is no motion.
    RenderNextFrame();
    EXPECT_EQ(GetStrongestMotion(), 0);
    figure.SetMesh(PPtr<Mesh>(&MakeCubeWithBone(0.6F)));
    EXPECT_EQ(GetStrongestMotion(), 0) << "another mesh";
    m_Camera.SetCullingMask(0);
    RenderNextFrame();
    // Moves while the mask hides everything. When the figure shows up again, the place where it
    // was last seen must not serve as its last place.
    bone.SetPosition(bone.GetPosition() - Vector3f(0, 0.3F, 0));
    RenderNextFrame();
    m_Camera.SetCullingMask(~0U);
    EXPECT_EQ(GetStrongestMotion(), 0) << "seen again";
    bone.SetPosition(bone.GetPosition() + Vector3f(0, 0.3F, 0));
    // The same distance while in view does show, so the zeros above don't come from a picture that
    // is always empty.
    EXPECT_GT(GetStrongestMotion(), 100);
    RenderNextFrame(
        [](MotionVectorsTest& scene)
        {
            MeshRenderer& made = scene.AddCube({}, 1, scene.m_Material);
            // Asking for the bounds makes the renderer work out its place at the origin, which
            // must not be taken for its last place after the move.
            made.GetWorldAABB();
            made.GetTransform().SetPosition(kPlace);
        });
    EXPECT_EQ(ReadStrongestMotion(), 0) << "put into its place after it was made";

    // The sky doesn't move, and things move as much far away from the world's origin as near it.
    Transform& eye = m_Camera.GetTransform();
    int motion[2];
    for (const bool isFar : {false, true})
    {
        const float x = isFar ? 100'000 : 500;
        eye.SetPosition({x, 1, -4});
        // The eye has just jumped a long way with only sky in view. The cube is added after this
        // frame so that it can't disturb the check.
        EXPECT_EQ(GetStrongestMotion(), 0);
        AddCube({x, 0, 0}, 1, m_Material);
        // 0.03125 is 1/32, which a float still holds exactly next to 100,000, where neighbours lie
        // 1/128 apart. A difference between the two results thus doesn't come from the position
        // itself.
        eye.SetPosition({x + 0.03125F, 1, -4});
        motion[isFar] = GetStrongestMotion();
    }
    EXPECT_GT(motion[false], 20);
    EXPECT_NEAR(motion[true], motion[false], 8);
}

/// Else the whole picture is smeared once when a player switches motion blur on.
TEST_F(MotionVectorsTest, NothingHasMovedBeforeACameraAsksForThem)
{
    Transform& cube = AddCube(kPlace, 1, m_Material).GetTransform();
    Transform& bone = MakeBone();
    AddFigure(bone);
    Transform& eye = m_Camera.GetTransform();
    RenderNextFrame();
    RenderNextFrame();
    // Everything moves on while no camera wants motion vectors, so any place remembered from
    // before is out of date by the time they are wanted again.
    m_Camera.SetDepthTextureMode(0);
    for (int i = 0; i < 3; ++i)
    {
        for (Transform* const moving : {&cube, &bone, &eye})
            moving->SetPosition(moving->GetPosition() + Vector3f(0.1F, 0, 0));
        RenderNextFrame();
    }
    RenderNextFrame();
    constexpr int32_t kMode = kDepthTextureDepth | kDepthTextureMotionVectors;
    // Switched on after the cameras' step of this frame, so the camera has to do without a last
    // place from that step.
    RenderNextFrame([](MotionVectorsTest& scene) { scene.m_Camera.SetDepthTextureMode(kMode); });
    EXPECT_EQ(ReadStrongestMotion(), 0);

    RenderNextFrame(
        [](MotionVectorsTest& scene)
        {
            Camera& made = AddObject<Camera>({}, {});
            made.SetDepthTextureMode(kMode);
            // The higher depth makes this camera render last, so the texture read below is its
            // own.
            made.m_Depth = 1;
            made.GetTransform().SetPosition(scene.m_Camera.GetTransform().GetPosition());
        });
    EXPECT_EQ(ReadStrongestMotion(), 0) << "put into its place after it was made";
}

TEST_F(ThreadedMotionVectorsTest, CamerasMayShareATexture)
{
    Transform& cube = AddCube({0, 0, 0}, 1, m_Material).GetTransform();
    RenderNextFrame();
    // Drops what the first frame logged, so the check at the end concerns only the shared texture.
    log.TakeText();
    auto& screen = *CreateEngineObject<RenderTexture>();
    screen.SetWidth(window.width);
    screen.SetHeight(window.height);
    screen.SetColorFormat(kFormatRGBA16_SFloat); // else the camera has a texture of its own in between
    screen.SetDepthStencilFormat(kFormatD24_UNorm_S8_UInt);
    m_Camera.SetTargetTexture(&screen);
    // The camera covers half of the texture, so buffers in the size of its view wouldn't go with
    // the texture's own.
    m_Camera.SetNormalizedViewportRect({0, 0, 0.5F, 1});
    RenderNextFrame();
    cube.SetPosition({0, 0.2F, 0});
    RenderNextFrame();
    // The frames went into the texture; reading back draws into the window and needs it active
    // again.
    window.Activate();
    EXPECT_GT(ReadStrongestMotion(), 20);
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(MotionVectorsTest, CamerasThatAreOffSeeTheSameWhenAScriptRendersThem)
{
    // Indexed by whether the camera is on, then by what moves: 0 for the camera, 1 for the cube.
    int motion[2][2];
    for (const bool isOn : {true, false})
    {
        m_Camera.SetEnabled(isOn);
        for (Transform* const moving :
             {m_Camera.GetGameObject().GetTransform(), AddCube(kPlace, 1, m_Material).GetGameObject().GetTransform()})
        {
            for (int i = 0; i < 4; ++i)
            {
                moving->SetPosition(moving->GetPosition() + Vector3f(0.05F, 0, 0));
                RenderNextFrame(
                    [](MotionVectorsTest& scene)
                    {
                        // The camera is off, so the frame's own rendering skips it. This call
                        // comes before the renderers' step, yet has to find the same last places.
                        if (!scene.m_Camera.GetEnabled())
                            scene.m_Camera.StandaloneRender(0, nullptr, {}, {});
                    });
            }
            motion[isOn][moving != m_Camera.GetGameObject().GetTransform()] = ReadStrongestMotion();
            // Takes back the four steps of 0.05, so that each round starts from the same place.
            moving->SetPosition(moving->GetPosition() - Vector3f(0.2F, 0, 0));
        }
    }
    EXPECT_GT(motion[true][0], 20);
    EXPECT_GT(motion[true][1], 20);
    EXPECT_NEAR(motion[false][0], motion[true][0], 2) << "the camera moves";
    EXPECT_NEAR(motion[false][1], motion[true][1], 2) << "a cube moves";
}

TEST_F(MotionVectorsTest, WhatScriptsDrawMovesOnceTheyTellItsLastPlace)
{
    const Matrix4x4f lastPlace = Matrix4x4f::identity;
    Matrix4x4f place = lastPlace;
    place.SetTranslate(kPlace);
    RenderParams params;
    params.material = m_Material.GetInstanceID();
    params.motionVectorMode = kMotionVectorsObject;
    RenderNextFrame();
    // The place differs from the identity in both rounds, so whether a last place is given must
    // decide alone.
    for (const Matrix4x4f* const last : {static_cast<const Matrix4x4f*>(nullptr), &lastPlace})
    {
        RenderNextFrame();
        // Added after the frame has rendered, for the extra RenderFrame below. The new object is
        // handed over and not deleted here.
        AddIntermediateRenderer(new MeshIntermediateRenderer(params, m_Cube, 0, place, last), 0);
        RenderFrame();
        EXPECT_EQ(ReadStrongestMotion() > 0, last != nullptr);
    }
}
} // namespace
