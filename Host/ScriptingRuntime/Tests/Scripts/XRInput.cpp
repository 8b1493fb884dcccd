/*
 * Checks how scripts see XR input devices. Listen sets callbacks that log when devices and tracked
 * nodes come, go or change, so it has to run before the events that are to be logged. ReadAll
 * needs no callbacks: it finds the device at the left hand and reads its features, bones, eyes,
 * haptics and node states. It expects one particular device, a "glove" with 12 features, to be
 * connected.
 */
#include "ScriptClasses/XRInput.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;
using namespace QuarnEngine::XR;

namespace
{
/// Logs what happens to devices.
void Listen()
{
    // Returns a callback that adds the given words to the device's name. It keeps only the
    // pointer, which is enough for string literals, as they live as long as the program.
    const auto log = [](const char* what)
    { return [=](const InputDevice& device) { Debug::Log(device.GetName() + what); }; };
    InputDevices::deviceConnected = log(" is there");
    InputDevices::deviceDisconnected = log(" has gone");
    InputDevices::deviceConfigChanged = log(" has changed");
    const auto logNode = [](const char* what)
    {
        return [=](XRNode node, uint64_t deviceId, bool isTracked)
        {
            // The event brings just an id, so a device is made from it to get the name.
            Debug::Log(std::string(what) + " " + std::to_string(int(node)) + " of " +
                       InputDevice{deviceId, true}.GetName() + (isTracked ? ", tracked" : ""));
        };
    };
    InputTracking::nodeAdded = logNode("added");
    InputTracking::nodeRemoved = logNode("removed");
    InputTracking::trackingAcquired = logNode("found");
    InputTracking::trackingLost = logNode("lost");
}

/// Reads all features of a device that has one of each type. Their values are made of their numbers.
void ReadAll()
{
    const InputDevice device = InputTracking::GetDeviceAtXRNode(XRNode::LeftHand);
    Expect(device.IsValid() && device.GetName() == "glove" && device.GetSerialNumber() == "1a");
    Expect(device.GetManufacturer().empty() && device.GetCharacteristics() == 0x12C);
    Expect((*InputDevices::GetDevices())[0].deviceId == device.deviceId);

    auto* const usages = New<List<InputFeatureUsage>>();
    Expect(device.TryGetFeatureUsages(usages) && usages->Count() == 12);
    // The usages come in the order of the features, so "Trigger" has index 3, and 3 is also the
    // value read from it below.
    Expect((*usages)[3].name->Utf8() == "Trigger" && (*usages)[3].type == 3);

    bool isDown = false;
    uint32_t count = 0;
    float pressure = 0;
    Vector2 stick;
    Vector3 position;
    Quaternion rotation;
    Expect(device.TryGetFeatureValue("TriggerButton", &isDown) && isDown);
    Expect(device.TryGetFeatureValue("Count", &count) && count == 2);
    Expect(device.TryGetFeatureValue("Trigger", &pressure) && pressure == 3);
    Expect(device.TryGetFeatureValue("Stick", &stick) && stick.y == 4);
    Expect(device.TryGetFeatureValue("DevicePosition", &position) && position == Vector3{5, 5, 5});
    Expect(device.TryGetFeatureValue("DeviceRotation", &rotation) && rotation.w == 1);
    // Asking for a feature by the wrong type or an unknown name fails and leaves the variable as
    // it was: isDown stays true and pressure stays 3.
    Expect(!device.TryGetFeatureValue("Trigger", &isDown) && isDown);
    Expect(!device.TryGetFeatureValue("Other", &pressure) && pressure == 3);
    // Without this the 3 from before would satisfy the next check even if nothing was written.
    pressure = 0;
    Expect(device.TryGetFeatureValueAtTime("Trigger", 77, &pressure) && pressure == 3);

    auto* const bytes = Array<uint8_t>::New(3);
    Expect(device.TryGetFeatureValue("Custom", bytes) && (*bytes)[2] == 'c');
    // The array has to have room for all the bytes: two are too few for this feature.
    Expect(!device.TryGetFeatureValue("Custom", Array<uint8_t>::New(2)));

    Hand hand;
    Bone bone, parent;
    auto* const bones = New<List<Bone>>();
    // The hand has two bones: the root, which is feature 8, and its child, feature 9. The
    // positions read from them repeat these numbers.
    Expect(device.TryGetFeatureValue("Hand", &hand) && hand.TryGetRootBone(&bone) && bone.featureIndex == 8);
    Expect(bone.TryGetPosition(&position) && position == Vector3{8, 8, 8});
    Expect(bone.TryGetRotation(&rotation) && rotation.w == 1 && !bone.TryGetParentBone(&parent));
    Expect(bone.TryGetChildBones(bones) && bones->Count() == 1 && (*bones)[0].featureIndex == 9);
    Expect((*bones)[0].TryGetParentBone(&parent) && parent.featureIndex == 8);
    Expect(hand.TryGetFingerBones(4, bones) && bones->Count() == 1 && (*bones)[0].featureIndex == 9);
    // Fingers go from 0 to 4. Outside of that the call fails and leaves the list alone, so it
    // still has the one bone of finger 4.
    Expect(!hand.TryGetFingerBones(5, bones) && !hand.TryGetFingerBones(-1, bones) && bones->Count() == 1);
    // A finger without bones is no failure: the call succeeds and empties the list.
    Expect(hand.TryGetFingerBones(0, bones) && bones->Count() == 0);
    // Reading a hand from "Trigger" succeeds, unlike the mismatch above; that it is no hand shows
    // only when its root bone is asked for.
    Expect(device.TryGetFeatureValue("Trigger", &hand) && !hand.TryGetRootBone(&bone));

    Eyes eyes;
    float amount = 0;
    Expect(device.TryGetFeatureValue("Eyes", &eyes) && eyes.TryGetEyePosition(1, &position));
    // Eye 0 succeeds as well, but its position is zero, so success alone doesn't mean that there
    // is a value.
    Expect(position == Vector3{10, 10, 10} && eyes.TryGetEyePosition(0, &position) && position == Vector3{});
    Expect(eyes.TryGetEyeRotation(0, &rotation) && eyes.TryGetFixationPoint(&position));
    Expect(eyes.TryGetEyeOpenAmount(1, &amount) && amount == 0.5F);

    // 5000 bytes are accepted although the capabilities below name a largest size of 0. An empty
    // buffer is refused with false, and a null one throws.
    Expect(device.SendHapticImpulse(1, 0.5F, 2) && device.SendHapticBuffer(1, Array<uint8_t>::New(5000)));
    Expect(!device.SendHapticBuffer(1, Array<uint8_t>::New(0)));
    ExpectThrows<System::ArgumentNullException>([&] { device.SendHapticBuffer(1, nullptr); });
    HapticCapabilities capabilities;
    Expect(device.TryGetHapticCapabilities(&capabilities) && capabilities.bufferMaxSize == 0);
    device.StopHaptics();

    auto* const states = New<List<XRNodeState>>();
    InputTracking::GetNodeStates(states);
    Expect(states->Count() == 1 && (*states)[0].nodeType == XRNode::LeftHand && (*states)[0].tracked == 1);
    Expect((*states)[0].position == Vector3{5, 5, 5} && InputTracking::GetNodeName((*states)[0].uniqueID) == "glove");
    Expect(InputTracking::GetLocalPosition(XRNode::LeftHand) == Vector3{5, 5, 5});
    Expect(InputTracking::GetLocalRotation(XRNode::LeftHand).w == 1);
    auto* const ids = New<List<uint64_t>>();
    InputTracking::GetDeviceIdsAtXRNode(XRNode::LeftHand, ids);
    // No device is at the head, so this call adds nothing, and it doesn't clear the list either:
    // the id from the left hand has to be there still.
    InputTracking::GetDeviceIdsAtXRNode(XRNode::Head, ids);
    Expect(ids->Count() == 1 && (*ids)[0] == device.deviceId);
    InputTracking::Recenter();

    const InputDevice none = InputTracking::GetDeviceAtXRNode(XRNode::Head);
    // A node without a device gives one whose id has all bits set. It can be used like any other:
    // its name is empty, and reading from it returns false instead of throwing.
    Expect(none.deviceId == ~0ULL && !none.IsValid() && none.GetName().empty());
    Expect(!none.TryGetFeatureValue("Trigger", &pressure) && !none.TryGetFeatureUsages(usages));
}

const auto s_Calls =
    Class<void, System::Object>("Game.XRInput").StaticMethod("Listen", &Listen).StaticMethod("ReadAll", &ReadAll);
} // namespace
