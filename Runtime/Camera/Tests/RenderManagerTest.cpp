/*
 * Checks in which order cameras render, how their lists change, and how they are grouped into
 * stacks with a target. Lists are turned into strings of camera names, so "EBCAD" is a whole
 * order. Changes in the middle of a frame go through a fake display device, which runs a stored
 * function when the manager sets the render pass. The lists must stay as they are until that frame
 * ends and take up the changes afterwards.
 */
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/ProceduralIntermediateRenderers.h"
#include "Tests/Support/FakeModules.h"

#include <functional>

namespace
{
/// Is asked in the middle of each frame, when scripts run, too.
struct Interference : FakeVRDevice
{
    void SetRenderPassIndex(int32_t pass) override
    {
        // The function is cleared before it runs, so it runs once, however many passes are set.
        if (onRender)
            std::exchange(onRender, nullptr)();
    }
    std::function<void()> onRender;
};

struct RenderManagerTest : testing::Test, CameraSystem
{
    static Camera& Add(const char* name, float depth = 0)
    {
        Camera& camera = CameraSystem::Add(name);
        camera.SetDepth(depth);
        return camera;
    }
    static std::string Describe(const dynamic_array<int32_t>& cameraIDs)
    {
        std::string names;
        for (const int32_t cameraID : cameraIDs)
        {
            const Camera* camera = PPtr<Camera>(cameraID);
            // An ID whose camera no longer exists shows as "?", so leftovers in a list can't go
            // unnoticed.
            names += camera ? camera->GetName() : "?";
        }
        return names;
    }
    std::string GetOrder() { return Describe(manager.GetOnscreenCameras()); }
    void RenderWhile(std::function<void()> change)
    {
        // May be null, which renders a frame without a change.
        interference.onRender = std::move(change);
        manager.RenderCameras(0);
    }

    RenderManager& manager = GetRenderManager();
    Interference interference;
};
} // namespace

TEST_F(RenderManagerTest, CamerasRenderByDepth)
{
    Camera& a = Add("A");
    Camera& b = Add("B");
    Add("C");
    EXPECT_EQ(GetOrder(), "ABC");
    // Cameras of equal depth render in the order they were switched on, so A goes behind B and C.
    a.SetEnabled(false);
    a.SetEnabled(true);
    EXPECT_EQ(GetOrder(), "BCA");
    Add("D", 0.5F);
    Camera& e = Add("E", -2);
    EXPECT_EQ(GetOrder(), "EBCAD");
    e.SetDepth(1);
    EXPECT_EQ(GetOrder(), "BCADE");

    e.SetTargetTexture(&AddTexture(16, 16));
    EXPECT_EQ(GetOrder(), "BCAD");
    EXPECT_EQ(Describe(manager.GetOffscreenCameras()), "E");
    e.SetTargetTexture(nullptr);
    EXPECT_EQ(GetOrder(), "BCADE");

    // Whoever takes a screenshot comes back to its place.
    b.SetTargetTexture(&AddTexture(16, 16));
    EXPECT_EQ(GetOrder(), "CADE");
    b.SetTargetTexture(nullptr);
    EXPECT_EQ(GetOrder(), "BCADE");

    manager.SetCurrentCameraAndStackState(a.GetInstanceID(), nullptr);
    a.SetEnabled(false);
    // The current camera can't stay current once it is off, so the first one on the screen takes
    // over.
    EXPECT_EQ(manager.GetCurrentCamera()->GetName(), core::string_ref("B"));
}

TEST_F(RenderManagerTest, CamerasFollowTheSizeOfTheirTexture)
{
    RenderTexture& texture = AddTexture(16, 16);
    Camera& camera = Add("A");
    camera.SetTargetTexture(&texture);
    // Released first, as the size of a created texture can't be changed. The new aspect is 48 / 16
    // = 3.
    texture.Release();
    texture.SetWidth(48);
    manager.RenderOffscreenCameras();
    EXPECT_EQ(camera.m_Aspect, 3);
}

TEST_F(RenderManagerTest, CamerasThatAreOffFollowTheSizeOfTheScreen)
{
    Camera& camera = Add("A");
    camera.SetEnabled(false);
    struct : ScreenManager
    {
        void Resize()
        {
            SetSize(300, 100, kWindowed);
            UpdateCameras();
        }
    } other;
    SetScreenManager(&other);
    // The camera is off and so in no render list, but its aspect still has to become 300 / 100 =
    // 3.
    other.Resize();
    EXPECT_EQ(camera.m_Aspect, 3);
    // Puts the fixture's screen back before the local one goes out of scope and leaves a dangling
    // pointer.
    SetScreenManager(&screen);
}

TEST_F(RenderManagerTest, CamerasWhoseTextureIsTooLargeDrawNothing)
{
    RenderTexture& texture = AddTexture(16, 16);
    Add("A").SetTargetTexture(&texture);
    texture.Release();
    texture.SetWidth(5000);
    // Three frames may log only one message, so a failed creation isn't reported again each time.
    for (int frame = 0; frame < 3; ++frame)
        manager.RenderOffscreenCameras();
    EXPECT_EQ(log.TakeText(), "RenderTexture.Create failed: requested size is too large.\n");
}

TEST_F(RenderManagerTest, ListsStayWhileCamerasRender)
{
    Camera& a = Add("A");
    Camera& b = Add("B");
    Add("C");
    RenderWhile(
        [&]
        {
            a.SetEnabled(false);
            b.SetEnabled(false);
            b.SetEnabled(true);
            Add("D", -1);
            // Inside the frame the list still reads as before. Afterwards A is gone, B is behind C
            // because it was switched on again, and D leads with its depth of -1.
            EXPECT_EQ(GetOrder(), "ABC");
        });
    EXPECT_EQ(GetOrder(), "DCB");

    // Whoever is destroyed leaves nothing behind, not even when the list is read again.
    RenderWhile([&] { DestroyObjectHighLevel(&b.GetGameObject()); });
    EXPECT_EQ(GetOrder(), "DC");
    RenderWhile(nullptr);
    EXPECT_EQ(GetOrder(), "DC");
}

TEST_F(RenderManagerTest, EachPassOfADisplayShowsWhatIsDrawnForTheCameraAlone)
{
    struct TwoPasses : FakeVRDevice
    {
        bool IsDeviceActive() override { return true; }
        int32_t GetRenderPassCount() override { return 2; }
        void SetRenderPassIndex(int32_t) override { drawCounts.push_back(draws->GetCount()); }
        const IntermediateRenderers* draws;
        std::vector<size_t> drawCounts; // before each pass, and at the end
    } display;
    const int32_t cameraID = Add("A").GetInstanceID();
    // Must be set before rendering, since the display reads the count through this pointer at each
    // pass.
    display.draws = &CameraDataMap::GetOrCreateIntermediateRenderers(cameraID);
    AddIntermediateRenderer(new ProceduralIntermediateRenderer({}, {}), cameraID);
    manager.RenderCameras(0);
    // The draw is there for both passes and is dropped only after the second; dropping it earlier
    // would leave the second pass without it.
    EXPECT_EQ(display.drawCounts, (std::vector<size_t>{1, 1, 0}));
}

TEST_F(RenderManagerTest, CamerasWithTheSameTargetShareAStack)
{
    Add("A", 0);
    Camera& b = Add("B", 1);
    Add("C", 2);
    Camera& d = Add("D", 3);
    Camera& off = Add("E", 4);
    off.SetEnabled(false);
    const auto getStacks = [&]
    {
        // A copy, so finding the stacks leaves the manager's own list alone.
        dynamic_array<int32_t> cameraIDs = manager.GetOnscreenCameras();
        std::string text;
        for (const CameraStack& stack : FindCameraStacks(cameraIDs))
            text += Describe(stack.cameraIDs) + " ";
        return text;
    };
    EXPECT_EQ(getStacks(), "ABCD ");
    b.SetNormalizedViewportRect(Rectf(0, 0, 0.5F, 1));
    d.SetTargetDisplay(1);
    // A and C still share a target, but B now stands between them, and only neighbours in the
    // order can form a stack.
    EXPECT_EQ(getStacks(), "A B C D ");
}

TEST_F(RenderManagerTest, StacksDrawIntoATextureWhenTheyMust)
{
    GetGraphicsCaps().m_HasMultiSampledRenderTextures = true;
    Camera& camera = Add("A");
    // With HDR and MSAA off nothing calls for a texture in between, so each later step shows the
    // effect of one setting.
    camera.SetHDR(false);
    camera.SetAllowMSAA(false);
    const auto getMode = [&]
    {
        CameraStackState state;
        state.InitForCamera(camera);
        // Read before the release, which each initialized state needs.
        const CameraStackTargetMode mode = state.targetMode;
        state.Release();
        return mode;
    };
    EXPECT_EQ(getMode(), kTargetBackBuffer);
    camera.SetForceIntoRT(true);
    EXPECT_EQ(getMode(), kTargetIntermediate);
    camera.SetForceIntoRT(false);

    camera.SetTargetTexture(&AddTexture(16, 16));
    EXPECT_EQ(getMode(), kTargetExplicit);
    // HDR needs both the tier's setting and the camera's. The settings are only handed out as
    // const, hence the cast.
    const_cast<TierGraphicsSettings&>(graphics.GetCurrentTierSettings()).useHDR = true;
    camera.SetHDR(true);
    EXPECT_EQ(getMode(), kTargetIntermediate);

    // With as many samples as the texture that the picture is for.
    camera.SetAllowMSAA(true);
    RenderTexture& smooth = AddTexture(16, 16);
    // The sample count can only be changed while the texture isn't created.
    smooth.Release();
    smooth.SetAntiAliasing(4);
    camera.SetTargetTexture(&smooth);
    CameraStackState state;
    state.InitForCamera(camera);
    EXPECT_TRUE(state.msaa);
    EXPECT_EQ(state.targetBuffers.GetSampleCount(), 4);
    state.Release();

    // HDR is still on, but this format can hold the picture itself, so no texture in between is
    // needed.
    camera.SetTargetTexture(&AddTexture(16, 16, kFormatRGBA16_SFloat));
    EXPECT_EQ(getMode(), kTargetExplicit);
}
