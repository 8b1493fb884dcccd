/*
 * Checks what the engine makes of the poses, joysticks and haptics that a plug-in reports. Tests
 * change the fixture's static nodes and joysticks, the table's callbacks hand these to the engine,
 * and a played frame carries them on to cameras and input devices. A change therefore shows only
 * after the next PlayFrame, and a device that vanishes takes two. The last test looks at the
 * built-in mock display instead.
 */
#include "Modules/VR/Tests/FakeHeadset.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Modules/VR/Tracking/VRJoystickState.h"
#include "Modules/XR/Input/XRInputEvents.h"
#include "Modules/XR/Input/XRInputManager.h"
#include "Modules/XR/Tracking/InputTrackingFacade.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Transform/Transform.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{
constexpr Quaternionf kHalfTurn(0, 1, 0, 0); // about y

struct VRTrackingTest : testing::Test, FakeHeadset, VRSystem
{
    VRTrackingTest() : VRSystem({"Headset", "MockHMD"})
    {
        // Static members outlast a test, so the constructor empties them. They are static because
        // the callbacks below capture nothing.
        s_Nodes = {};
        s_Joysticks = {};
        // Copies no more than the engine has room for, and leaves the entries after the last node
        // untouched.
        table.GetNodeStates = [](VRNodeState* states, uint32_t capacity)
        { std::copy_n(s_Nodes.begin(), std::min<size_t>(capacity, s_Nodes.size()), states); };
        table.GetJoystickStates = [](VRJoystickState* states, uint32_t capacity)
        { std::copy_n(s_Joysticks.begin(), std::min<size_t>(capacity, s_Joysticks.size()), states); };
    }

    static VRNodeState MakeNode(const char* name, uint32_t type, uint32_t id, const Vector3f& position)
    {
        VRNodeState node;
        std::strcpy(node.name, name);
        node.nodeType = type;
        node.uniqueId = id;
        node.available = kXRNodeHasPosition | kXRNodeHasRotation;
        node.tracked = 1;
        node.position = position;
        return node;
    }

    /// "name: feature, feature ..." of each connected device.
    static std::vector<std::string> GetDevices()
    {
        std::vector<std::string> devices;
        for (const uint64_t id : XRInputManager::Get().GetConnectedDeviceIds())
        {
            const XRInputDeviceDefinition& definition = XRInputManager::Get().GetDevice(id)->definition;
            devices.emplace_back(definition.deviceName.c_str());
            // The number of features is written, not their names, as in "HMD: 26".
            devices.back() += ": " + std::to_string(definition.inputFeatures.size());
        }
        return devices;
    }

    static inline std::vector<VRNodeState> s_Nodes;
    static inline std::vector<VRJoystickState> s_Joysticks;
};
} // namespace

TEST_F(VRTrackingTest, CamerasFollowTheHeadFromWhereTheSceneHasThem)
{
    table.tracksCameras = true;
    Register("Headset");
    GameObject& body = MakeGameObject("Camera", {1, 2, 3});
    body.GetTransform()->SetLocalRotation(kHalfTurn);
    Camera& camera = Add<Camera>(body);
    const Transform& transform = *body.GetTransform();
    StartPlayer();
    // Three nodes with one ID are parts of the same head. The eyes lie 0.03 to either side of its
    // center, which gives the distance of 0.06 checked below.
    s_Nodes = {MakeNode("Head", kXRNodeCenterEye, 1, {0.1F, 0.2F, 0.3F}),
               MakeNode("Head", kXRNodeLeftEye, 1, {0.07F, 0.2F, 0.3F}),
               MakeNode("Head", kXRNodeRightEye, 1, {0.13F, 0.2F, 0.3F})};
    const auto expectPosition = [&](const Vector3f& expected)
    { EXPECT_LT(Magnitude(transform.GetLocalPosition() - expected), 1e-6F) << transform.GetLocalPosition().x; };
    PlayFrame();
    // The half turn negates x and z, so the head's offset (0.1, 0.2, 0.3) becomes (-0.1, 0.2,
    // -0.3) and is added to (1, 2, 3).
    expectPosition({0.9F, 2.2F, 2.7F});
    EXPECT_NEAR(GetDevice().GetUserDeviceIPD(), 0.06F, 1e-6F);
    // The left eye is on the camera's left, which looks back.
    Matrix4x4f cameraToWorld;
    // The view matrix leads from the world to the eye, so its inverse holds the eye's place: 1 -
    // 0.07 = 0.93.
    Matrix4x4f::Invert(GetDevice().GetEyeViewMatrix(camera, kStereoEyeLeft), cameraToWorld);
    EXPECT_NEAR(cameraToWorld.GetPosition().x, 0.93F, 1e-6F);

    InputTrackingFacade::Get().SetDisablePositionalTracking(true);
    s_Nodes[0].rotation = kHalfTurn;
    PlayFrame();
    // Two half turns give w = 1 or -1, which are the same rotation, hence the absolute value.
    EXPECT_NEAR(std::abs(transform.GetLocalRotation().w), 1, 1e-6F) << "a whole turn";
    InputTrackingFacade::Get().SetDisablePositionalTracking(false);
    GetDevice().DisableAutoCameraTracking(nullptr, true);
    GetDevice().DisableAutoCameraTracking(&camera, true);
    // The head moves on, but the camera no longer follows and stays where it was last placed.
    s_Nodes[0].position.y = 5;
    PlayFrame();
    expectPosition({0.9F, 2.2F, 2.7F});

    // Turning the device off gives the camera back the pose that the scene had for it, at once and
    // without a frame.
    GetXRDeviceLoaderInterface()->SetEnabled(false);
    expectPosition({1, 2, 3});
    EXPECT_EQ(transform.GetLocalRotation(), kHalfTurn);
}

TEST_F(VRTrackingTest, ScriptsPlaceTheCamerasThatTheyMake)
{
    table.tracksCameras = true;
    Register("Headset");
    StartPlayer();
    s_Nodes = {MakeNode("Head", kXRNodeCenterEye, 1, {0, 0.5F, 0})};
    PlayFrame();
    Camera* cameras[3];
    for (Camera*& camera : cameras)
    {
        camera = &Add<Camera>(MakeGameObject("Camera", {0, 0, 0}));
        // Set after the camera was made and before a frame is played, this is the place that the
        // head's movement is added to.
        camera->GetTransform().SetLocalPosition({1, 2, 3});
        camera->SetNormalizedViewportRect({0.5F, 0.5F, 0.5F, 0.5F});
    }
    cameras[1]->SetTargetEye(kStereoTargetNone); // it films the visitor
    RenderTexture& monitor = *MakeObject<RenderTexture>();
    monitor.Reset();
    ASSERT_TRUE(monitor.Create());
    const RenderSurfaceHandle color = monitor.GetColorSurface();
    // Targets given as bare surfaces must keep a camera from being tracked, just as the lack of a
    // target eye does.
    cameras[2]->SetTargetBuffers(1, &color, monitor.GetDepthSurface());
    PlayFrame();
    const auto getPlace = [&](int camera) { return cameras[camera]->GetTransform().GetLocalPosition(); };
    // The head is 0.5 up, so only the first camera rises from 2 to 2.5.
    EXPECT_EQ(getPlace(0), Vector3f(1, 2.5F, 3));
    EXPECT_EQ(getPlace(1), Vector3f(1, 2, 3));
    EXPECT_EQ(getPlace(2), Vector3f(1, 2, 3));
    EXPECT_EQ(cameras[1]->m_Aspect, 1) << "the window's";
    // A camera that stops drawing for the eyes returns to its own place without waiting for a
    // frame.
    cameras[0]->SetTargetEye(kStereoTargetNone);
    EXPECT_EQ(getPlace(0), Vector3f(1, 2, 3));

    // A script takes over from the head.
    cameras[0]->SetTargetEye(kStereoTargetBoth);
    PlayFrame();
    EXPECT_EQ(getPlace(0), Vector3f(1, 2.5F, 3));
    GetDevice().DisableAutoCameraTracking(cameras[0], true);
    cameras[0]->GetTransform().SetLocalPosition({7, 8, 9});
    PlayFrame();
    GetXRDeviceLoaderInterface()->SetEnabled(false);
    // Once a script has taken over, turning the device off must not bring back the older place (1,
    // 2, 3).
    EXPECT_EQ(getPlace(0), Vector3f(7, 8, 9));
}

TEST_F(VRTrackingTest, WhatIsTrackedIsAnInputDevice)
{
    // The nodes of the headset carry this ID too, so they feed the device that is there from the
    // start instead of adding another.
    table.deviceID = 7;
    Register("Headset");
    StartPlayer();
    EXPECT_THAT(GetDevices(), ElementsAre("HMD: 26"));
    s_Nodes = {MakeNode("HMD", kXRNodeLeftEye, 7, {-1, 0, 0}), MakeNode("HMD", kXRNodeHead, 7, {0, 3, 0}),
               MakeNode("Puck", kXRNodeHardwareTracker, 8, {5, 0, 0})};
    VRJoystickState& joystick = s_Joysticks.emplace_back();
    std::strcpy(joystick.name, "Stick");
    joystick.id = 9;
    // Axes and buttons left unset take no index: axis 0 is feature 0, axis 3 is feature 1, and
    // buttons 1 and 2 are features 2 and 3. A button set to 0 exists but is not pressed.
    joystick.axes[0] = 0.25F;
    joystick.axes[3] = 0.75F;
    joystick.buttons[1] = 0;
    joystick.buttons[2] = 1;
    PlayFrame();
    EXPECT_THAT(GetDevices(), ElementsAre("HMD: 26", "Puck: 8", "Stick: 12"));
    EXPECT_EQ(InputTrackingFacade::Get().GetLocalPosition(kXRNodeHead), Vector3f(0, 3, 0));
    EXPECT_EQ(InputTrackingFacade::Get().GetLocalPosition(kXRNodeLeftEye), Vector3f(-1, 0, 0));
    const XRInputDevice& stick = *XRInputManager::Get().GetDevice(XRInputManager::Get().GetConnectedDeviceIds()[2]);
    float axis;
    bool isPressed;
    EXPECT_TRUE(stick.TryGetAxis1D(1, &axis) && axis == 0.75F);
    EXPECT_TRUE(stick.TryGetBinary(2, &isPressed) && !isPressed);
    EXPECT_TRUE(stick.TryGetBinary(3, &isPressed) && isPressed);
    EXPECT_EQ(stick.definition.inputFeatures[1].name, "Axis3");

    // Plug-ins for XR may take their place.
    XRInputManager::Get().SetLegacyInputEnabled(false);
    PlayFrame();
    EXPECT_THAT(GetDevices(), ElementsAre());
    XRInputManager::Get().SetLegacyInputEnabled(true);
    s_Joysticks.clear();
    s_Nodes.pop_back();
    PlayFrame();
    PlayFrame(); // it was still there when the last one was drawn
    EXPECT_THAT(GetDevices(), ElementsAre("HMD: 26"));

    used->GetJoystickStates = nullptr; // displays need not have controllers
    s_Nodes.push_back(MakeNode("Puck", kXRNodeHardwareTracker, 8, {5, 0, 0}));
    PlayFrame();
    EXPECT_THAT(GetDevices(), ElementsAre("HMD: 26", "Puck: 8"));
    s_Nodes.pop_back();
    PlayFrame();
    PlayFrame();
    EXPECT_THAT(GetDevices(), ElementsAre("HMD: 26"));
    VRDeviceManager::Cleanup();
    EXPECT_THAT(GetDevices(), ElementsAre());
}

TEST_F(VRTrackingTest, ControllersVibrate)
{
    static std::vector<uint32_t> s_Sent; // counts and samples
    static uint32_t s_Queued;
    s_Sent.clear();
    s_Queued = 0;
    table.GetHapticCapabilities = [](uint32_t id, XRHapticCapabilities* capabilities)
    {
        *capabilities = {1, true, true, 320, 1000, 64};
        return id == 8;
    };
    table.GetHapticState = [](uint32_t, uint32_t, VRHapticState* state) { *state = {1000, s_Queued}; };
    table.SendHapticSamples = [](uint32_t, uint32_t, const uint8_t* samples, uint32_t count) {
        // Each call leaves a pair: how many samples came, and the first of them.
        s_Sent.insert(s_Sent.end(), {count, samples[0]});
    };
    Register("Headset");
    StartPlayer();
    s_Nodes = {MakeNode("Puck", kXRNodeHardwareTracker, 8, {5, 0, 0})};
    s_Joysticks.emplace_back();
    PlayFrame();
    const uint64_t puck = XRInputManager::Get().GetConnectedDeviceIds().back();
    const auto send = [&](uint32_t code, auto data)
    { return XRInputManager::Get().HandleEvent(code, puck, &data, sizeof data); };
    EXPECT_EQ(send(kXREventHapticImpulse, XRHapticImpulse{0, 0.5F, 0.1F}), kXRSuccess);
    PlayFrame();
    PlayFrame();
    // 0.1 seconds at 320 samples a second are 32 samples, and half of 255 is cut to 127. The
    // second frame must not send them again.
    EXPECT_THAT(std::exchange(s_Sent, {}), ElementsAre(32, 127));

    auto buffer = std::make_unique<XRHapticBuffer>();
    buffer->size = 100;
    buffer->bytes[0] = 1;
    buffer->bytes[24] = 2;
    EXPECT_EQ(send(kXREventHapticBuffer, *buffer), kXRSuccess);
    // The device takes up to 64 samples. With 40 still waiting, 24 fit, and the next frame goes on
    // at byte 24 with a full 64. That leaves 12 of the 100, which stopping must throw away.
    s_Queued = 40;
    PlayFrame();
    s_Queued = 0;
    PlayFrame();
    EXPECT_THAT(std::exchange(s_Sent, {}), ElementsAre(24, 1, 64, 2));
    XRInputManager::Get().HandleEvent(kXREventStopHaptics, puck, nullptr, 0);
    PlayFrame();
    EXPECT_TRUE(s_Sent.empty());
    buffer->size = 4097;
    EXPECT_EQ(send(kXREventHapticBuffer, *buffer), kXRInvalidArguments);
    EXPECT_EQ(send(1, 0), kXRFailure);
}

TEST_F(VRTrackingTest, TheMockDisplayIsAsItSays)
{
    // No "Headset" is registered, so the second enabled name, the mock, is loaded.
    StartPlayer();
    PlayFrame();
    EXPECT_THAT(GetDevices(), ElementsAre("HMD: 32", "LeftHand: 2", "RightHand: 2"));
    EXPECT_NEAR(GetDevice().GetFieldOfView(), 111.96F, 0.01F);
    EXPECT_NEAR(GetDevice().GetAspectRatio(), 0.9436F, 0.0001F);
    EXPECT_EQ(GetDevice().GetRefreshRate(), 89.7F);
    EXPECT_EQ(GetDevice().GetDeviceModel(), "VR Test Mock");
    EXPECT_EQ(GetDevice().GetNativePtr(), reinterpret_cast<void*>(12345));
    EXPECT_EQ(InputTrackingFacade::Get().GetLocalPosition(kXRNodeRightEye), Vector3f(0.011F, 0, 0));

    // A second table, filled by the mock itself, lets the test call its functions without the
    // engine in between.
    VRDeviceSDKTable own = {};
    ASSERT_TRUE(FindVRDeviceRecord("MockHMD")->Initialize(&own));
    Matrix4x4f projection = Matrix4x4f::identity;
    // An eye that doesn't exist is refused, and the matrix is left as it was.
    EXPECT_FALSE(own.GetProjection(3, &projection, 0.1F, 100));
    EXPECT_EQ(projection, Matrix4x4f::identity);
    EXPECT_TRUE(own.GetProjection(2, &projection, 0.1F, 100));
    // Measured at the near plane, 0.1 away: at a metre this is -1.3911.
    EXPECT_NEAR(projection.DecomposeProjection().left, -0.13911F, 1e-5F);
    EXPECT_NEAR(projection.DecomposeProjection().top, 0.14622F, 1e-5F);
    VRNodeState nodes[4];
    own.GetNodeStates(nodes, 4);
    EXPECT_EQ(nodes[3].nodeType, kXRNodeHead);
    own.OnEvent(kVREventShutdown, 0);
    // Overwritten on purpose: if the mock still reported nodes after its shutdown, the type would
    // be that of the head again.
    nodes[3].nodeType = kXRNodeNone;
    own.GetNodeStates(nodes, 4);
    EXPECT_EQ(nodes[3].nodeType, kXRNodeNone);
}
