#include "GameData/Mesh.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace
{
struct RealtimeReflectionTest : testing::Test, RenderingSystem, TestScripts
{
    RealtimeReflectionTest() : RenderingSystem(160, 120)
    {
        for (const char* shader : {"CubeBlend", "CubeCopy", "CubeBlur"})
            AddEngineShader(shader);
        GetQualitySettings().SetRealtimeReflectionProbes(true);
        GetRenderSettings().SetAmbientSkyColor({0.8F, 0.8F, 0.8F, 1});
    }

    ReflectionProbe& AddProbe(const char* name, int32_t timeSlicingMode)
    {
        ReflectionProbe& probe = Add<ReflectionProbe>(MakeGameObject(name, Vector3f::kZero));
        probe.m_TimeSlicingMode = timeSlicingMode;
        probe.m_Resolution = 16;
        probe.SetMode(kReflectionProbeRealtime);
        probe.SetRefreshMode(kRefreshEveryFrame);
        return probe;
    }

    MeshRenderer& AddShape(Mesh& mesh, const Vector3f& position, const Vector3f& size, const ColorRGBAf& color)
    {
        Material& material = *Material::CreateMaterial(m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        return AddMeshObject(mesh, material, position, size);
    }

    static GameData::MeshDescription BallMesh()
    {
        constexpr int kRings = 24, kSides = 48;
        GameData::MeshDescription ball = {.name = "ball", .subMeshes = {{}}};
        for (int ring = 0; ring <= kRings; ++ring)
            for (int side = 0; side <= kSides; ++side)
            {
                const float height = std::numbers::pi_v<float> * float(ring) / kRings;
                const float angle = 2 * std::numbers::pi_v<float> * float(side) / kSides;
                const std::array<float, 3> place = {std::sin(height) * std::cos(angle), std::cos(height),
                                                    std::sin(height) * std::sin(angle)};
                ball.vertices.push_back({place, place});
                if (ring == kRings || side == kSides)
                    continue;
                const int corner = ring * (kSides + 1) + side;
                for (const int index : {0, 1, kSides + 1, 1, kSides + 2, kSides + 1})
                    ball.subMeshes[0].push_back(uint16_t(corner + index));
            }
        return ball;
    }

    Shader& m_Shader = AddShaderFile("Samples/Shaders/Lit.shader");
};
} // namespace

TEST_F(RealtimeReflectionTest, AMirrorBallShowsTheRoom)
{
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    AddShape(cube, {-3, 0, 0}, {0.1F, 6, 6}, {1, 0, 0, 1}); // left
    AddShape(cube, {3, 0, 0}, {0.1F, 6, 6}, {0, 0, 1, 1});  // right
    AddShape(cube, {0, -3, 0}, {6, 0.1F, 6}, {0.2F, 0.2F, 0.2F, 1});
    AddShape(cube, {0, 0, -5}, {6, 6, 0.1F}, {1, 1, 0, 1});      // behind the camera
    AddShape(cube, {2, 2, -4.5F}, Vector3f::kOne, {0, 1, 0, 1}); // in its upper right corner

    MeshRenderer& ball = AddShape(MakeMesh(BallMesh()), {}, {1.5F, 1.5F, 1.5F}, ColorRGBAf::kBlack);
    Material& mirror = *ball.FindMaterial(0);
    mirror.SetFloat(FastPropertyName("_Mirror"), 1);
    ball.GetGameObject().SetLayer(3);

    Camera& camera = Add<Camera>(MakeGameObject("eye", {0, 0, -4}));
    camera.SetFov(60);
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor({0, 0.5F, 0.5F, 1});

    ReflectionProbe& probe = AddProbe("probe", kNoTimeSlicing);
    probe.SetResolution(64);
    probe.m_CullingMask.m_Bits = ~(1U << 3);
    probe.m_ClearFlags = kCameraClearSolidColor;
    probe.m_BackGroundColor = {0, 0.5F, 0.5F, 1};
    EXPECT_FALSE(GetReflectionProbes().Update());
    RenderFrame();
    EXPECT_TRUE(window.Shows("MirrorBall"));

    // Another way to the same picture, except for its finest details
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    GetGraphicsSettings().m_DeferredReflections.m_Shader = &AddEngineShader("DeferredReflections");
    camera.SetRenderingPath(kRenderPathDeferred);
    for (const bool hasHDR : {false, true})
    {
        camera.SetHDR(hasHDR);
        RenderFrame();
        EXPECT_TRUE(window.Shows("MirrorBallDeferred")) << hasHDR;
    }
}

/// Which probes have finished in each frame, and whether that of the queue was among them.
TEST_F(RealtimeReflectionTest, ProbesShareTheTimeOfAFrame)
{
    ReflectionProbe* const probes[] = {&AddProbe("A", kAllFacesAtOnce), &AddProbe("B", kIndividualFaces),
                                       &AddProbe("C", kNoTimeSlicing)};
    std::string trace;
    for (int frame = 0; frame < 28; ++frame)
    {
        if (frame == 17) // in the middle of its faces, it renders at once, and begins anew
            for (const ReflectionProbeRefreshMode mode : {kRefreshViaScripting, kRefreshEveryFrame})
                probes[1]->SetRefreshMode(mode);
        GetTimeManager().Update(frame);
        const int32_t now = int32_t(GetTimeManager().GetFrameCount());
        const bool hasFinished = GetReflectionProbes().Update();
        for (const ReflectionProbe* probe : probes)
            if (probe->IsFinishedRendering(now))
                trace += probe->GetName();
        trace += hasFinished ? "! " : " ";
    }
    EXPECT_EQ(trace, "ABC C C AC! C C C C C C C BC! C C AC! C C BC C AC! C C C C C C C BC! ");
    EXPECT_EQ(log.GetText(), "");
}

/// Scripts run while a probe looks around.
TEST_F(RealtimeReflectionTest, AProbeMayGoWhileItIsRendered)
{
    static ReflectionProbe *s_First, *s_Second;
    s_First = &AddProbe("first", kNoTimeSlicing);
    s_Second = &AddProbe("second", kNoTimeSlicing);
    const auto destroyFirst = [](Camera&)
    {
        if (!s_First)
            return;
        s_Second->ScheduleRender(kNoTimeSlicing, nullptr, true);
        DestroyObjectHighLevel(&std::exchange(s_First, nullptr)->GetGameObject());
    };
    GlobalCallbacks::Get().cameraWillRender.Register(destroyFirst);
    GetReflectionProbes().Update();
    GlobalCallbacks::Get().cameraWillRender.Unregister(destroyFirst);
    EXPECT_TRUE(s_Second->IsFinishedRendering(int32_t(GetTimeManager().GetFrameCount())));
    EXPECT_EQ(s_Second->GetTexture(), s_Second->GetRealtimeTexture());
    EXPECT_EQ(GetReflectionProbes().records.size(), 1U);
    EXPECT_EQ(log.GetText(), "Reflection Probe 'second' cannot schedule a refresh at this point. Recursive rendering "
                             "has been detected.\n");
}

TEST_F(RealtimeReflectionTest, ProbesThatTurnRealtimeAreRenderedOnce)
{
    auto& probe = Add<ReflectionProbe>(MakeGameObject("probe", Vector3f::kZero));
    GetReflectionProbes().Update();
    probe.SetMode(kReflectionProbeRealtime);
    GetReflectionProbes().Update();
    EXPECT_TRUE(probe.GetTexture());
}

TEST_F(RealtimeReflectionTest, ProbesAreRenderedAnewWhenEnabled)
{
    ReflectionProbe& probe = AddProbe("probe", kNoTimeSlicing);
    probe.SetRefreshMode(kRefreshOnAwake);
    GetReflectionProbes().Update();
    probe.SetEnabled(false);
    probe.SetEnabled(true);
    GetReflectionProbes().Update();
    ASSERT_TRUE(probe.GetRealtimeTexture());
    EXPECT_EQ(probe.GetRealtimeTexture()->GetDataWidth(), 16);

    probe.SetResolution(64);
    probe.ScheduleRender(kNoTimeSlicing);
    GetReflectionProbes().Update();
    EXPECT_EQ(probe.GetRealtimeTexture()->GetDataWidth(), 64);

    probe.m_HDR = false;
    probe.ScheduleRender(kNoTimeSlicing);
    GetReflectionProbes().Update();
    EXPECT_FALSE(IsIEEE754Format(probe.GetRealtimeTexture()->GetColorFormat()));

    for (RenderTexture* texture : FindAllObjectsInOrder<RenderTexture>()) // scripts find them, too
        DestroyObjectHighLevel(texture);
    probe.ScheduleRender(kNoTimeSlicing);
    GetReflectionProbes().Update();
    ASSERT_TRUE(probe.GetRealtimeTexture());
    EXPECT_EQ(probe.GetRealtimeTexture()->GetDataWidth(), 64);
}
