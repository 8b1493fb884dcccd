/*
 * Tests how XRNodeTracker maps devices to nodes and how InputTrackingFacade chooses between them
 * and the old VR device. The first test connects one device at a time and compares the resulting
 * nodes. The second follows one head device as its tracking flags change. Direct pose queries see
 * a change of state at once, while the list of node states needs StartFrame. The facade is shared
 * by all tests, so a provider set here has to be cleared here.
 */
#include "Modules/XR/Tracking/XRNodeTracker.h"

#include "Modules/XR/Tracking/InputTrackingFacade.h"
#include "Modules/XR/Tracking/Tests/FakeXRInput.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gmock/gmock.h>

namespace
{
struct XRNodeTrackerTest : testing::Test, GameObjectSystem
{
    FakeXRInput input;
    InputTrackingFacade& tracking = InputTrackingFacade::Get();
};

/// The old VR device, which stands at (9, 9, 9).
struct OldTracking : VRInputTracking
{
    void Recenter() override {}
    Vector3f GetLocalPosition(uint32_t) override { return {9, 9, 9}; }
    Quaternionf GetLocalRotation(uint32_t) override { return {1, 0, 0, 0}; }
    void GetNodeStates(dynamic_array<VRNodeState>&) override {}
    bool GetDisablePositionalTracking() override { return isDisabled; }
    void SetDisablePositionalTracking(bool disabled) override { isDisabled = disabled; }
    bool isDisabled = false;
};
} // namespace

TEST_F(XRNodeTrackerTest, DevicesStandForPartsOfTheBody)
{
    const struct
    {
        uint32_t characteristics;
        std::vector<FakeXRInput::Feature> features;
        // The expected node numbers and names, in the sorted order of GetNodeStates.
        std::vector<std::string> nodes;
    } cases[] = {
        {0x001, {{"DeviceRotation", 6}}, {}},
        {0x264, {{"DeviceRotation", 6}}, {"5 d"}},
        {0x168, {{"DeviceRotation", 6}}, {"4 d"}},
        {0x0A0, {{"DeviceRotation", 6}}, {"7 d"}},
        {0x060, {{"DeviceRotation", 6}}, {"6 d"}},
        {0x020, {{"DeviceRotation", 6}}, {"8 d"}},
        {0x020, {{"DevicePosition", 5}}, {}},
        {0x022, {{"CameraRotation", 6}}, {"2 d - Center Eye"}},
        {0x021,
         {{"DeviceRotation", 6}, {"CameraRotation", 6}, {"CenterEyeRotation", 6}, {"LeftEyeRotation", 6}},
         {"0 d - Left Eye", "2 d - Center Eye", "2 d - Center Eye", "3 d - Head"}},
    };
    for (const auto& each : cases)
    {
        XRInputDevice& device = input.Connect("d", each.characteristics, each.features);
        // The tracker builds states anew at an update, so without this the list would be that of
        // the case before.
        FakeXRInput::StartFrame();
        std::vector<std::string> nodes;
        for (const VRNodeState& state : tracking.GetNodeStates())
            nodes.push_back(std::to_string(state.nodeType) + " " + state.name);
        EXPECT_EQ(nodes, each.nodes) << each.characteristics;
        // Otherwise the next case would find this device's nodes, too.
        input.Disconnect(device);
    }
}

TEST_F(XRNodeTrackerTest, PosesCountWhileTheyAreTracked)
{
    OldTracking old, other;
    tracking.SetTrackingProvider(&old);
    XRInputDevice& device = input.Connect("d", 0x021,
                                          {{"IsTracked", kXRInputBinary},
                                           {"TrackingState", kXRInputDiscreteStates},
                                           {"DevicePosition", kXRInputAxis3D},
                                           {"DeviceRotation", kXRInputRotation},
                                           {"DeviceAngularAcceleration", kXRInputAxis3D}});
    const Vector3f oldPosition(9, 9, 9), position(1, 2, 3);
    device.state.Set(2, position);
    device.state.Set(3, Quaternionf(0, 2, 0, 0));
    device.state.Set(4, Vector3f(4, 5, 6));
    // Says that position and rotation are known. The angular acceleration has a value but isn't
    // named, so it must not be passed on.
    device.state.Set(1, uint32_t(kXRNodeHasPosition | kXRNodeHasRotation));
    EXPECT_EQ(tracking.GetLocalPosition(kXRNodeHead), oldPosition) << "it isn't tracked";
    device.state.Set(0, true);
    EXPECT_EQ(tracking.GetLocalPosition(kXRNodeHead), position);
    // The rotation set above has length 2 and comes back normalized.
    EXPECT_EQ(tracking.GetLocalRotation(kXRNodeHead), Quaternionf(0, 1, 0, 0));
    device.state.Set(3, Quaternionf(0, 0, 0, 0));
    // A rotation of length zero can't be normalized. It counts as no rotation, and the old device
    // isn't asked.
    EXPECT_EQ(tracking.GetLocalRotation(kXRNodeHead), Quaternionf::kIdentity);
    EXPECT_EQ(tracking.GetLocalPosition(kXRNodeLeftHand), oldPosition);

    FakeXRInput::StartFrame();
    // The head is node 3, and the state's own ID is 1.
    const VRNodeState* const state = tracking.FindNodeState(3ULL << 32 | 1);
    ASSERT_TRUE(state);
    EXPECT_EQ(state->position, position);
    EXPECT_EQ(state->angularAcceleration, Vector3f::kZero) << "it isn't said to be known";
    EXPECT_EQ(state->tracked, 1);
    // Without the node in its upper half, this ID means node 0, which no device has.
    EXPECT_EQ(tracking.FindNodeState(1), nullptr);
    // Takes position and rotation away again. The list shows that from the next frame on.
    device.state.Set(1, uint32_t(kXRNodeHasAngularAcceleration));
    EXPECT_EQ(tracking.GetNodeStates()[0].position, position) << "the same all through the frame";
    FakeXRInput::StartFrame();
    EXPECT_EQ(tracking.GetNodeStates()[0].position, Vector3f::kZero);
    EXPECT_EQ(tracking.GetNodeStates()[0].angularAcceleration, Vector3f(4, 5, 6));
    // The list gives zero for an unknown position, but a direct query falls back to the old
    // device.
    EXPECT_EQ(tracking.GetLocalPosition(kXRNodeHead), oldPosition);

    CapturedLog log;
    // Refused before the old device is asked, which would have said (9, 9, 9).
    EXPECT_EQ(tracking.GetLocalPosition(kXRNodeGameController), Vector3f::kZero);
    EXPECT_EQ(log.GetText(), "Calling InputTracking.GetLocalPosition(XRNode) with a non-singleton node.  Please use "
                             "InputTracking.GetNodeStates to retrieve variable quantity XRNode types.\n");

    tracking.SetDisablePositionalTracking(true);
    EXPECT_TRUE(tracking.GetDisablePositionalTracking());
    // This one isn't set, so the call must leave the first in place; otherwise the flag would read
    // false.
    tracking.ClearTrackingProvider(&other);
    EXPECT_TRUE(tracking.GetDisablePositionalTracking());
    tracking.ClearTrackingProvider(&old);
    // The tracking state no longer names the position and no old device is left, so zero remains.
    EXPECT_EQ(tracking.GetLocalPosition(kXRNodeHead), Vector3f::kZero);
    tracking.Recenter();
    EXPECT_EQ(input.events, "XRC0 4294967295 0\n");
}
