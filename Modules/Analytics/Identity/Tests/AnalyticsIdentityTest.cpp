/*
 * Checks what the events tell about the app, the player and the machine: the common header, the
 * limits on tracking, the identity token, the advertiser's event and the two device events. The
 * fixture plants a known machine and a stored player ID, and the tests then compare single header
 * fields or whole JSON texts. Because the texts are compared literally, the order of the members
 * counts as much as their values. Several calls return whether they had an effect, and the tests
 * check that answer together with the state that follows from it.
 */
#include "Modules/Analytics/Identity/AnalyticsIdentity.h"

#include "Modules/Analytics/Events/EventRecord.h"
#include "Modules/Analytics/Identity/DeviceInfoEvent.h"
#include "Modules/Analytics/Identity/XRDeviceInfoEvent.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Serialize/JSONText.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/FakeSystemInformation.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

namespace
{
// Gives the JSON text of one event, so that a test can hold it against a literal.
core::string Line(const EventRecord& event)
{
    core::string text;
    SerializeEvent(event, nullptr, text, 0, nullptr);
    return text;
}

struct AnalyticsIdentityTest : testing::Test, ObjectSystem
{
    AnalyticsIdentityTest()
    {
        // The members exist before this body runs, so the identity sees these values only in what
        // it reads later, such as in Initialize.
        machine.platformUUID = "machine";
        machine.computerName = "kitchen";
        PlayerPrefs::SetString("quarn.cloud_userid", "player");
    }

    // Declared before the identity, so it is built first and destroyed last.
    FakeSystemInformation machine;
    AnalyticsIdentity identity;
};
} // namespace

TEST(CommonHeaderTest, TellsWhatItHolds)
{
    // Seven members, from appid to runMode, are written even while they hold nothing. The others
    // appear only once they are set.
    CommonHeader header;
    header.appid = "a";
    core::string text;
    BuildCommonHeaderText(header, text);
    // Has no closing brace, so that the checks below can append further members to it.
    const core::string beginning =
        R"({"appid":"a","userid":"","sessionid":0,"platform":"","platformid":0,"sdk_ver":"",)"
        R"("runMode":"")";
    EXPECT_EQ(text, beginning + "}");

    header.sessionCount = 3;
    header.deviceid = "unknown";
    header.isServiceDisabled = true;
    header.sessionTags.insert("tag");
    // The expected text has b before a: build tags keep the order in which they were given and are
    // not sorted.
    header.buildTags = {"b", "a"};
    BuildCommonHeaderText(header, text);
    EXPECT_EQ(text, beginning + R"(,"session_count":3,"deviceid":"unknown","service_disabled":true,)"
                                R"("session_tags":["tag"],"build_tags":["b","a"]})");

    // The envelope puts the header under the given name and adds the 5 as t_since_start inside the
    // header's own object, hence the two closing braces. The text still holds the previous header
    // here, and the result must replace it.
    JSONWrite writer;
    BuildCommonHeaderEnvelope({.appid = "a"}, writer, "common", text, 5);
    EXPECT_EQ(text, "{\"common\":" + beginning + ",\"t_since_start\":5}}");
}

// Several causes can limit tracking, and one of them is enough. The header then hides both device
// IDs, while the identity itself keeps them for the time after the limit.
TEST_F(AnalyticsIdentityTest, HidesTheDeviceWhereTrackingIsLimited)
{
    identity.Initialize("", "0123", true);
    identity.SetCustomDeviceId("mine");
    const CommonHeader header = identity.GetHeader();
    EXPECT_EQ(header.appid, "local.0123");
    EXPECT_EQ(header.userid, "player");
    EXPECT_EQ(header.platform, "OSXPlayer");
    EXPECT_EQ(header.sdkRevision.size(), 12U);
    EXPECT_EQ(header.deviceid, "machine");
    EXPECT_EQ(header.customDeviceid, "mine");

    // Only the header masks the IDs. GetCustomDeviceId still returns the real one, which is why it
    // can reappear in the header when the limit ends.
    const auto expectHidden = [&](bool isHidden)
    {
        EXPECT_EQ(identity.IsTrackingLimited(), isHidden);
        EXPECT_EQ(identity.GetHeader().deviceid, isHidden ? "unknown" : "machine");
        EXPECT_EQ(identity.GetHeader().customDeviceid, isHidden ? "unknown" : "mine");
        EXPECT_EQ(identity.GetCustomDeviceId(), "mine");
    };
    // The setters return whether the combined result changed, not whether their own flag did. The
    // player's limit turns it on (true), the configuration's adds nothing (false), dropping the
    // player's leaves the other in force (false), and dropping that one ends the limit (true).
    EXPECT_TRUE(identity.SetLimitUserTracking(true));
    expectHidden(true);
    EXPECT_FALSE(identity.SetConfigLimitsTracking(true));
    EXPECT_FALSE(identity.SetLimitUserTracking(false));
    expectHidden(true);
    EXPECT_TRUE(identity.SetConfigLimitsTracking(false));
    expectHidden(false);

    auto& settings = *MakeObject<QuarnConnectSettings>();
    SetManagerPtrInContext(kQuarnConnectSettings, &settings);
    // One more cause, which limits tracking although both flags above are off by now. Enabling
    // external analytics lifts it.
    settings.GetAnalytics().SetPackageRequiringCoreStatsPresent(true);
    EXPECT_TRUE(identity.IsTrackingLimited());
    identity.SetExternalAnalyticsEnabled(true);
    EXPECT_FALSE(identity.IsTrackingLimited());
}

// Without a token from the configuration the header carries the player's ID as the identity token.
// ApplyIdentitySection returns true only when the token in force changes.
TEST_F(AnalyticsIdentityTest, TakesTheTokenOfTheConfiguration)
{
    identity.Initialize("project", "", true);
    const auto apply = [&](const char* text)
    {
        JSONRead reader(text);
        return identity.ApplyIdentitySection("identity", reader);
    };
    EXPECT_FALSE(apply(R"({"identity":{}})")) << "it is the player's ID";
    EXPECT_TRUE(apply(R"({"identity":{"token":"t"}})"));
    EXPECT_EQ(identity.GetHeader().identityToken, "t");
    // A section without a token leaves the earlier one alone. That is why the next call returns
    // true: until then the token is still t, and afterwards the player's ID is back.
    EXPECT_FALSE(apply(R"({"identity":{}})"));
    EXPECT_TRUE(apply(R"({"identity":{"token":""}})"));
    EXPECT_EQ(identity.GetHeader().identityToken, "player");
}

TEST_F(AnalyticsIdentityTest, TellsAdvertisersOnce)
{
    // An identifier that arrives with an error is refused, so nothing is there to be told until
    // the next line.
    EXPECT_FALSE(identity.SetAdvertisingIdentifier("id", true, "error"));
    EXPECT_TRUE(identity.SetAdvertisingIdentifier("id", true, ""));
    // Two records, because the first is filled by the call that succeeds. The second shows that
    // the identity is handed out a single time.
    ParamsEventRecord event("", 0), again("", 0);
    EXPECT_TRUE(identity.TakeAdsIdentity(event));
    EXPECT_EQ(Line(event), R"({"type":"adsIdentity","adsid":"id","ads_tracking":true,"ts":0})");
    EXPECT_FALSE(identity.TakeAdsIdentity(again));
}

TEST_F(AnalyticsIdentityTest, DescribesTheMachine)
{
    const DeviceInfoEvent event(false);
    DeviceInfoSnapshot snapshot;
    // The new snapshot differs from the event, so the result is the event's hash, and the snapshot
    // takes over the event's values. The same call again finds no difference and returns the 5
    // that was passed in.
    EXPECT_EQ(UpdateDeviceInfoSnapshot(snapshot, event, 5, true), event.hash);
    EXPECT_EQ(UpdateDeviceInfoSnapshot(snapshot, event, 5, true), 5U);
    snapshot.appVersion = "older";
    // With false even a changed version returns the 5, yet the snapshot is still brought up to
    // date.
    EXPECT_EQ(UpdateDeviceInfoSnapshot(snapshot, event, 5, false), 5U);
    EXPECT_EQ(snapshot.appVersion, event.appVersion);

    const core::string text = Line(event);
    EXPECT_TRUE(text.contains(R"("device_name":"kitchen")"));
    // The flag replaces the name of the computer, so kitchen must not get into the text.
    EXPECT_TRUE(Line(DeviceInfoEvent(true)).contains(R"("device_name":"Anonymous")"));
    JSONRead reader(text);
    std::string names;
    // Collects the member names in the order of the text, since the values of many depend on the
    // machine. A space follows each name, also the last, which is why the expected list ends with
    // one.
    JSONMemberVisitor visitor([&](core::string_ref name) { names.append(name.data(), name.size()) += ' '; });
    reader.TransferBasicData(visitor);
    EXPECT_EQ(names,
              "type ts os_ver app_ver rooted_jailbroken debug_build device_info_hash model device_name cpu cpu_count "
              "cpu_freq ram vram screen app_resolution dpi lang sensors flags app_name app_install_mode "
              "app_install_store app_build_ver gfx_device_id gfx_device_vendor_id gfx_name gfx_vendor gfx_ver "
              "gfx_driver gfx_shader gfx_api gfx_tex gfx_rt gfx_flags max_texture_size copy_texture_support "
              "max_cubemap_size render_target_count max_vsync_interval max_aniso_level max_texture_binds "
              "max_constant_buffer_size max_texture_3d_size max_render_texture_size max_texture_array_slices "
              "max_random_writes max_compute_buffer_inputs_vertex max_compute_buffer_inputs_fragment "
              "max_compute_buffer_inputs_domain max_compute_buffer_inputs_hull max_compute_buffer_inputs_geometry "
              "max_compute_buffer_inputs_compute max_compute_work_group_size max_compute_work_group_size_x "
              "max_compute_work_group_size_y max_compute_work_group_size_z compute_sub_group_size "
              "max_compute_shared_memory_size gfx_flags2 gfx_tex_caps gfx_bug_flags ");
}

TEST_F(AnalyticsIdentityTest, DescribesTheDisplayOnTheHead)
{
    // Without a display just the type and the time are left, as each other field still has the
    // value that means unknown.
    EXPECT_EQ(Line(XRDeviceInfoEvent()), R"({"type":"xrDeviceInfo","ts":0})");
    // Overrides just what the expected text needs. What the base class answers for the rest must
    // count as unknown, or more members would turn up.
    struct : VRDeviceInterface
    {
        bool IsDeviceActive() override { return true; }
        core::string GetLoadedDeviceName() override { return "goggles"; }
        // One component other than zero is enough for the whole vector to be written.
        Vector3f GetPlayAreaDimension() override { return Vector3f(0, 0, 0.5F); }
        // Mode 0 is a real answer and is written, while the -1 of the stereo mode below is left
        // out, although the device is active and was asked.
        int32_t GetGameViewRenderMode() override { return 0; }
        int32_t GetStereoRenderingMode() override { return -1; }
    } device;
    SetVRDeviceInterface(&device);
    EXPECT_EQ(Line(XRDeviceInfoEvent()), R"({"type":"xrDeviceInfo","ts":0,"xr_device_name":"goggles",)"
                                         R"("vr_play_area_dimension":{"x":0.0,"y":0.0,"z":0.5},)"
                                         R"("vr_device_mirror_mode":0})");
    EXPECT_NE(DeviceInfoEvent(false).hash, 0U);
    // The device lives on this test's stack, so the global pointer must be cleared before the test
    // returns.
    SetVRDeviceInterface(nullptr);
}
