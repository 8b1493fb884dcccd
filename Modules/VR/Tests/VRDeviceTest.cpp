/*
 * Checks how displays are chosen, switched, paused and told of frames, with a fake plug-in that
 * the player loads like a real one. A test sets up the fake's table and registers it before
 * StartPlayer, because the table is copied when the display is initialized. After that it changes
 * settings, plays frames or ticks, and compares the device's state, the log and the fake's trace;
 * taking a trace or log empties it, so each check covers what came since the last.
 */
#include "Modules/VR/Tests/FakeHeadset.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <bit>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// FakeHeadset stands before VRSystem, so it is destroyed after it. Its callbacks use the static
// pointer, Shutdown without a check, and need it while the system is taken down.
struct VRDeviceTest : testing::Test, FakeHeadset, VRSystem
{
    VRDeviceTest() : VRSystem({"Headset", "Other", "MockHMD"}) {}

    static dynamic_array<core::string> GetSupportedDevices()
    {
        return GetXRDeviceLoaderInterface()->GetSupportedDevices();
    }

    FakeHeadset& headset = *this;
};
} // namespace

TEST_F(VRDeviceTest, TheCommandLineNamesDisplaysThatComeFirst)
{
    const auto withOptions = [](std::initializer_list<const char*> arguments)
    {
        InitCommandLineFlags(int32_t(arguments.size()), arguments.begin());
        const dynamic_array<core::string> names = GetSupportedDevices();
        return std::vector<std::string>(names.begin(), names.end());
    };
    EXPECT_THAT(withOptions({"player"}), ElementsAre("Headset", "Other", "MockHMD"));
    // An option without a value changes nothing. Names are split at commas and empty ones dropped,
    // so "New,,Other" puts two names in front of the game's three, and "Other" stays in both
    // places.
    EXPECT_THAT(withOptions({"player", "-vrmode"}), ElementsAre("Headset", "Other", "MockHMD"));
    EXPECT_THAT(withOptions({"player", "-vrmode", "New,,Other"}),
                ElementsAre("New", "Other", "Headset", "Other", "MockHMD"));
    GetBuildSettings().enabledVRDevices.clear();
    // A game without any enabled displays gets "None", whatever the command line names.
    EXPECT_THAT(withOptions({"player", "-vrmode", "Headset"}), ElementsAre("None"));
    // The flags outlive the test, so they are emptied for the next one.
    InitCommandLineFlags(0, nullptr);
}

TEST_F(VRDeviceTest, TheFirstDisplayThatWorksIsTaken)
{
    headset.Register("Unknown"); // to this game
    EXPECT_FALSE(FindVRDeviceRecord("Unknown"));
    headset.Register("Headset");
    headset.Register("Other");
    headset.Register("Headset");
    headset.accepts = false;
    StartPlayer();
    EXPECT_EQ(GetDevice().GetLoadedDeviceName(), "MockHMD");
    // A display that refuses still hears events 2 and 16 and is shut down. This happens three
    // times, once for each registration that the game knows, the repeated name included.
    EXPECT_EQ(headset.TakeTrace(), "2 16 shutdown 2 16 shutdown 2 16 shutdown ");

    headset.accepts = true;
    // A name without a plug-in is passed over for the next in the list. The fake reads `accepts`
    // at each try, so it needn't be registered again.
    VRDeviceManager::RequestLoad({"Nobody", "Headset"}, true, true);
    PlayFrame();
    EXPECT_EQ(GetDevice().GetLoadedDeviceName(), "Headset");

    // Its scales come back with it.
    GetDevice().SetEyeTextureResolutionScale(1.5F);
    GetDevice().SetRenderViewportScale(0.5F);
    VRDeviceManager::RequestLoad({"Other"}, true, true);
    PlayFrame();
    // Scales belong to a display: "Other" has its own, still at 1, while 1.5 and 0.5 wait for
    // "Headset" to return.
    EXPECT_EQ(GetDevice().GetEyeTextureResolutionScale(), 1);
    log.TakeText();
    GetXRDeviceLoaderInterface()->LoadDeviceByName({"Headset"});
    PlayFrame();
    EXPECT_EQ(GetDevice().GetEyeTextureResolutionScale(), 1.5F);
    EXPECT_EQ(GetDevice().GetRenderViewportScale(), 0.5F);
    EXPECT_EQ(log.GetText().find("already loaded"), std::string::npos);
    GetXRDeviceLoaderInterface()->LoadDeviceByName({"Headset"});
    PlayFrame();
    EXPECT_THAT(log.TakeText(), HasSubstr("Invalid request to load VR Device Headset that is already loaded."));

    // Written to the engine's table, since the fake's own is read only when a display is
    // initialized.
    headset.used->cannotUnload = true;
    VRDeviceManager::RequestLoad({"Other"}, true, true);
    GetXRDeviceLoaderInterface()->SetEnabled(false);
    PlayFrame();
    EXPECT_EQ(log.TakeText(), "VRDevice Headset cannot be unloaded on this platform. Requested VRDevice Other will not "
                              "be loaded.\nVRDevice Headset cannot be disabled on this platform.\n");
    EXPECT_TRUE(GetDevice().IsDeviceActive());
    EXPECT_EQ(GetDevice().GetLoadedDeviceName(), "Headset");

    // Cleanup removes even a display that refuses to be unloaded.
    VRDeviceManager::Cleanup();
    EXPECT_FALSE(GetVRDeviceInterface());
}

TEST_F(VRDeviceTest, PluginsHearOfTheFrame)
{
    headset.table.renderStateMode = 2;
    headset.Register("Headset");
    StartPlayer();
    // It becomes active, and has its textures. Scales are told as their bits.
    EXPECT_EQ(headset.TakeTrace(), "10 2 11 2 ");
    MakeGameObject("Camera", Vector3f::kZero);
    PlayFrame();
    // Events 0, 3, 8 and 9 carry the frame's number, counted from 0, which the trace leaves out in
    // the first frame. Events 2 and 6 carry nothing.
    EXPECT_EQ(headset.TakeTrace(), "0 2 3 6 8 9 ");
    PlayFrame();
    EXPECT_EQ(headset.TakeTrace(), "0:1 2 3:1 6 8:1 9:1 ");

    GetDevice().SetEyeTextureResolutionScale(2);
    GetDevice().SetEyeTextureResolutionScale(2);
    // 0.3 * 32 = 9.6 pixels is rounded to 10, so the scale becomes 10 / 32 = 0.3125. The second,
    // equal resolution scale above sends no event: 13 comes once, with 1073741824 = 0x40000000,
    // the bits of 2.0F.
    GetDevice().SetRenderViewportScale(0.3F); // of 32 pixels
    GetDevice().SetShowDeviceView(false);
    EXPECT_EQ(GetDevice().GetRenderViewportScale(), 10 / 32.0F);
    EXPECT_EQ(headset.TakeTrace(), "13:1073741824 4:" + std::to_string(std::bit_cast<uint32_t>(10 / 32.0F)) + " 14 ");
    // Until a frame is played the old texture stays, 32 wide. The frame then replaces it with one
    // of 32 * 2 = 64 and sends two more events 2 on the way.
    RenderTexture* const texture = GetDevice().GetEyeTexture(kStereoEyeLeft);
    EXPECT_EQ(texture->GetDataWidth(), 32);
    PlayFrame();
    EXPECT_EQ(GetDevice().GetEyeTexture(kStereoEyeLeft)->GetDataWidth(), 64);
    EXPECT_EQ(headset.TakeTrace(), "0:2 2 3:2 2 2 6 8:2 9:2 ");

    // Turning the display off is told at once, without a frame, and later frames send it nothing.
    GetXRDeviceLoaderInterface()->SetEnabled(false);
    EXPECT_EQ(headset.TakeTrace(), "2 2 12 ");
    PlayFrame();
    EXPECT_EQ(headset.TakeTrace(), "");
    EXPECT_FALSE(GetDevice().GetEyeTexture(kStereoEyeLeft));
}

TEST_F(VRDeviceTest, DisplaysThatAreUnpluggedComeBack)
{
    // Set before StartPlayer, which copies the table.
    std::strcpy(headset.table.modelName, "Model");
    headset.table.gameViewRenderMode = kVRMirrorBothEyes;
    headset.Register("Headset");
    StartPlayer();
    EXPECT_EQ(GetDevice().GetDeviceModel(), "Model");
    EXPECT_FALSE(GetDevice().SetGameViewRenderMode(6));
    EXPECT_TRUE(GetDevice().SetGameViewRenderMode(5));
    // Presence is noticed in the next frame. The display stays enabled while it is away, which is
    // how it can return by itself, but its model is empty and its view mode can't be set.
    headset.isPresent = false;
    PlayFrame();
    EXPECT_FALSE(GetDevice().IsDeviceActive());
    EXPECT_TRUE(GetDevice().GetEnabled());
    EXPECT_EQ(GetDevice().GetDeviceModel(), "");
    EXPECT_EQ(GetDevice().GetGameViewRenderMode(), 1);
    EXPECT_FALSE(GetDevice().SetGameViewRenderMode(5));
    headset.isPresent = true;
    PlayFrame();
    EXPECT_TRUE(GetDevice().IsDeviceActive());
    EXPECT_EQ(GetDevice().GetDeviceModel(), "Model");
    // Coming back must not count as a request to load a display that is already loaded.
    EXPECT_EQ(log.TakeText().find("Invalid request"), std::string::npos);
}

TEST_F(VRDeviceTest, PausesEndWhenNobodyWantsThemAnyMore)
{
    // Static, so that the callback can read it without a capture. It is set again below because it
    // keeps its value if the test is repeated.
    static bool s_WantsPause;
    s_WantsPause = false;
    headset.table.WantsPause = [] { return s_WantsPause; };
    headset.Register("Headset");
    StartPlayer();
    // The display's wish is looked at in this tick, so the test can invoke it without playing
    // frames.
    const auto tick = [] { GlobalCallbacks::Get().pausedTick.Invoke(); };
    s_WantsPause = true;
    tick();
    EXPECT_EQ(GetPlayerPauseState(), kPlayerPausedByFocusLoss);
    // The player's own pause and the display's are kept apart: the end of the display's wish
    // leaves the player paused.
    SetPlayerPause(kPlayerPaused, false);
    s_WantsPause = false;
    tick();
    EXPECT_EQ(GetPlayerPauseState(), kPlayerPaused) << "the player's own";
    SetPlayerPause(kPlayerRunning, false);
    EXPECT_EQ(GetPlayerPauseState(), kPlayerRunning);

    // The other way round, asking to run doesn't end a pause that the display still wants; it ends
    // with the tick after the wish is gone.
    s_WantsPause = true;
    tick();
    SetPlayerPause(kPlayerRunning, false);
    EXPECT_EQ(GetPlayerPauseState(), kPlayerPausedByFocusLoss) << "the display's";
    s_WantsPause = false;
    tick();
    EXPECT_EQ(GetPlayerPauseState(), kPlayerRunning);

    // Players that run in the background only lose the textures.
    GetPlayerSettings().runInBackground = true;
    s_WantsPause = true;
    tick();
    EXPECT_EQ(GetPlayerPauseState(), kPlayerRunning);
    EXPECT_FALSE(GetDevice().GetEyeTexture(kStereoEyeLeft));
    s_WantsPause = false;
    tick();
    PlayFrame();
    EXPECT_TRUE(GetDevice().GetEyeTexture(kStereoEyeLeft));
}
