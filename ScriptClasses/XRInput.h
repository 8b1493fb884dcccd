/*
 * Gives scripts controllers, headsets, hands and eyes by forwarding calls to engine functions
 * found by name. InputDevices::GetDevices lists the devices, and an InputDevice is asked for its
 * features by usage name. A Hand, Bone or Eyes got this way is only a small handle, whose own
 * methods fetch the measurements later. InputTracking goes by node instead of by device, and can
 * lead from a node to its InputDevice. The listeners are static, so the whole program shares them,
 * and XRInput.cpp calls them when the engine reports an event.
 */
#pragma once

#include "ScriptClasses/Subsystems.h"

/// Controllers, headsets, hands and eyes:
///
///     for (const XR::InputDevice& device : *XR::InputDevices::GetDevices())
///         if (float pressure; device.TryGetFeatureValue("Trigger", &pressure)) ...
///     const Vector3 head = XR::InputTracking::GetLocalPosition(XR::XRNode::Head);
namespace QuarnEngine::XR
{

// --- Things that a device measures. They are read when something of them is wanted ---

#define CALL "QuarnEngine.XR.Bone::Bone_"
// Bones form a tree: TryGetParentBone goes one step up and TryGetChildBones one step down. Each
// step yields another handle, whose position and rotation take calls of their own.
struct Bone
{
    bool TryGetPosition(Vector3* position) const
    {
        return CallEngine<CALL "TryGetPosition_Injected", bool>(*this, position);
    }
    bool TryGetRotation(Quaternion* rotation) const
    {
        return CallEngine<CALL "TryGetRotation_Injected", bool>(*this, rotation);
    }
    bool TryGetParentBone(Bone* parent) const
    {
        return CallEngine<CALL "TryGetParentBone_Injected", bool>(*this, parent);
    }
    // The caller provides the list, for example with New<List<Bone>>(), as GetDevices does for
    // devices.
    bool TryGetChildBones(List<Bone>* children) const
    {
        return CallEngine<CALL "TryGetChildBones_Injected", bool>(*this, children);
    }

    // These two fields are all that a bone holds. Nothing measured is cached here, so every
    // question goes to the engine again.
    uint64_t deviceId = 0;
    uint32_t featureIndex = 0;
};
#undef CALL

// The prefix ends within the function's name: CALL "TryGetRootBone_Injected" becomes
// "QuarnEngine.XR.Hand::Hand_TryGetRootBone_Injected".
#define CALL "QuarnEngine.XR.Hand::Hand_"
struct Hand
{
    // Gives the bone from which TryGetChildBones can walk through the rest of the hand.
    bool TryGetRootBone(Bone* root) const { return CallEngine<CALL "TryGetRootBone_Injected", bool>(*this, root); }
    /// The thumb is finger 0.
    bool TryGetFingerBones(int32_t finger, List<Bone>* bones) const
    {
        return CallEngine<CALL "TryGetFingerBonesAsList_Injected", bool>(*this, finger, bones);
    }

    uint64_t deviceId = 0;
    uint32_t featureIndex = 0;
};
#undef CALL

#define CALL "QuarnEngine.XR.Eyes::Eyes_"
struct Eyes
{
    // Eye 0 is the left one, 1 the right one.
    bool TryGetEyePosition(int32_t eye, Vector3* position) const
    {
        return CallEngine<CALL "TryGetEyePosition_Injected", bool>(*this, eye, position);
    }
    bool TryGetEyeRotation(int32_t eye, Quaternion* rotation) const
    {
        return CallEngine<CALL "TryGetEyeRotation_Injected", bool>(*this, eye, rotation);
    }
    bool TryGetEyeOpenAmount(int32_t eye, float* amount) const
    {
        return CallEngine<CALL "TryGetEyeOpenAmount_Injected", bool>(*this, eye, amount);
    }
    // Takes no eye, as both eyes share one point.
    bool TryGetFixationPoint(Vector3* point) const
    {
        return CallEngine<CALL "TryGetFixationPoint_Injected", bool>(*this, point);
    }

    uint64_t deviceId = 0;
    uint32_t featureIndex = 0;
};
#undef CALL

// --- Devices ---

struct InputFeatureUsage
{
    // Registered with the engine as m_Name, so a change of this member or its type must fit the
    // registration in XRInput.cpp.
    System::String* name = nullptr;
    uint32_t type = 0;
};

// The engine fills this through a pointer, so the layout is fixed. The two flags take one byte
// each, at offsets 4 and 5, and two bytes of padding put bufferFrequencyHz at offset 8.
struct HapticCapabilities
{
    uint32_t numChannels = 0;
    uint8_t supportsImpulse = 0, supportsBuffer = 0;
    uint32_t bufferFrequencyHz = 0, bufferMaxSize = 0, bufferOptimalSize = 0;
};

#define CALL "QuarnEngine.XR.InputDevices::"
/// Features are found by what games use them for.
struct InputDevice
{
    // Sends only the id; isInitialized plays no part in the answer.
    bool IsValid() const { return CallEngine<CALL "IsDeviceValid", bool>(deviceId); }
    // These also answer for a device that has gone.
    std::string GetName() const { return CallEngine<CALL "GetDeviceName", std::string>(deviceId); }
    std::string GetManufacturer() const { return CallEngine<CALL "GetDeviceManufacturer", std::string>(deviceId); }
    std::string GetSerialNumber() const { return CallEngine<CALL "GetDeviceSerialNumber", std::string>(deviceId); }
    uint32_t GetCharacteristics() const { return CallEngine<CALL "GetDeviceCharacteristics", uint32_t>(deviceId); }

    // Lists what the device offers, so that a game can find the names to pass as `usage` below.
    bool TryGetFeatureUsages(List<InputFeatureUsage>* usages) const
    {
        return CallEngine<CALL "TryGetFeatureUsages", bool>(deviceId, usages);
    }
// Makes one overload for each type. The type of the pointer, not the usage, chooses the engine
// function: in TryGetFeatureValue("Trigger", &pressure) with a float, it is
// "TryGetFeatureValue_float".
#define VALUE(type, name)                                                                                              \
    bool TryGetFeatureValue(std::string_view usage, type* value) const                                                 \
    {                                                                                                                  \
        return CallEngine<CALL "TryGetFeatureValue_" name, bool>(deviceId, usage, value);                              \
    }
// Makes the plain overload and a second one that also takes a time. VALUE is expanded where this
// macro is used, so it must stay defined until the last use.
#define VALUE_AT_TIME(type, name)                                                                                      \
    VALUE(type, name)                                                                                                  \
    bool TryGetFeatureValueAtTime(std::string_view usage, int64_t time, type* value) const                             \
    {                                                                                                                  \
        return CallEngine<CALL "TryGetFeatureValueAtTime_" name, bool>(deviceId, usage, time, value);                  \
    }
    // A type listed with VALUE_AT_TIME gets both methods. Hand, Bone and Eyes are listed with
    // VALUE, so asking for them at a time doesn't compile.
    VALUE_AT_TIME(bool, "bool")
    VALUE_AT_TIME(uint32_t, "UInt32")
    VALUE_AT_TIME(float, "float")
    VALUE_AT_TIME(Vector2, "Vector2f")
    VALUE_AT_TIME(Vector3, "Vector3f")
    VALUE_AT_TIME(Quaternion, "Quaternionf")
    VALUE(Hand, "XRHand")
    VALUE(Bone, "XRBone")
    VALUE(Eyes, "XREyes")
#undef VALUE_AT_TIME
#undef VALUE
    /// The array must have room for all of it.
    bool TryGetFeatureValue(std::string_view usage, Array<uint8_t>* value) const
    {
        return CallEngine<CALL "TryGetFeatureValue_Custom", bool>(deviceId, usage, value);
    }

    // Vibrations
    bool TryGetHapticCapabilities(HapticCapabilities* capabilities) const
    {
        return CallEngine<CALL "TryGetHapticCapabilities", bool>(deviceId, capabilities);
    }
    // Ask TryGetHapticCapabilities first: supportsImpulse tells whether this can work, and
    // numChannels bounds the channel.
    bool SendHapticImpulse(uint32_t channel, float amplitude, float seconds) const
    {
        return CallEngine<CALL "SendHapticImpulse", bool>(deviceId, channel, amplitude, seconds);
    }
    // Needs supportsBuffer rather than supportsImpulse; the buffer fields of HapticCapabilities
    // tell the rate and sizes to prepare samples for.
    bool SendHapticBuffer(uint32_t channel, Array<uint8_t>* samples) const
    {
        return CallEngine<CALL "SendHapticBuffer", bool>(deviceId, channel, samples);
    }
    void StopHaptics() const
    {
        CallEngine<CALL "StopHaptics">(deviceId);
    }

    // All 64 bits are set, so a device that nobody filled can't be mistaken for the one with id 0.
    uint64_t deviceId = ~0ULL;
    // Must stay the second field: InputDevice{deviceId, true} fills the two by position.
    bool isInitialized = false;
};

struct InputDevices
{
    using Listener = std::function<void(const InputDevice& device)>;

    // Each call makes a new list and has the engine fill it. A list kept from earlier doesn't grow
    // when a device connects; use the listeners or call again.
    static List<InputDevice>* GetDevices()
    {
        auto* const devices = New<List<InputDevice>>();
        CallEngine<CALL "GetDevices_Internal">(devices);
        return devices;
    }

    // Each holds one function, so assigning another replaces the first. InvokeConnectionEvent
    // picks among them by number.
    static inline Listener deviceConnected, deviceDisconnected, deviceConfigChanged;
};
#undef CALL

// --- Eyes, head and hands, whichever device tells of them ---

enum class XRNode : int32_t
{
    // The engine gets these as numbers counted from 0, so LeftHand is 4 and HardwareTracker is 8.
    // A new entry in the middle would shift all that follow.
    LeftEye,
    RightEye,
    CenterEye,
    Head,
    LeftHand,
    RightHand,
    GameController,
    TrackingReference,
    HardwareTracker
};

struct XRNodeState
{
    XRNode nodeType = XRNode::LeftEye;
    // Test the bit before reading the matching field. Position is 1, rotation 2 and velocity 4, so
    // a value of 3 means that position and rotation are known but velocity isn't.
    uint32_t available =
        0; ///< bits: position, rotation, velocity, angular velocity, acceleration, angular acceleration
    Vector3 position;
    Quaternion rotation;
    Vector3 velocity, angularVelocity, acceleration, angularAcceleration;
    // A full int32_t rather than a bool, so that it takes four bytes in the layout that the engine
    // fills.
    int32_t tracked = 0;
    // The id that GetNodeName takes.
    uint64_t uniqueID = 0;
};

#define CALL "QuarnEngine.XR.InputTracking::"
struct InputTracking
{
    using Listener = std::function<void(XRNode node, uint64_t deviceId, bool isTracked)>;

    // Returns only the position, with no sign of whether the node is there. GetNodeStates tells
    // that through `available` and `tracked`.
    static Vector3 GetLocalPosition(XRNode node) { return CallEngine<CALL "GetLocalPosition_Injected", Vector3>(node); }
    static Quaternion GetLocalRotation(XRNode node)
    {
        return CallEngine<CALL "GetLocalRotation_Injected", Quaternion>(node);
    }
    static void Recenter() { CallEngine<CALL "Recenter">(); }
    static std::string GetNodeName(uint64_t uniqueID) { return CallEngine<CALL "GetNodeName", std::string>(uniqueID); }
    static void GetNodeStates(List<XRNodeState>* states) { CallEngine<CALL "GetNodeStates_Internal">(states); }
    static bool GetDisablePositionalTracking() { return CallEngine<CALL "get_disablePositionalTracking", bool>(); }
    static void SetDisablePositionalTracking(bool isDisabled)
    {
        CallEngine<CALL "set_disablePositionalTracking">(isDisabled);
    }
    // Sets isInitialized whatever id comes back, so it doesn't prove that the node has a device.
    // Ask IsValid() before using the result.
    static InputDevice GetDeviceAtXRNode(XRNode node)
    {
        return {CallEngine<CALL "GetDeviceIdAtXRNode", uint64_t>(node), true};
    }
    /// Gets the devices of a node. Without any, the list stays as it is.
    static void GetDeviceIdsAtXRNode(XRNode node, List<uint64_t>* ids)
    {
        CallEngine<CALL "GetDeviceIdsAtXRNode_Internal">(node, ids);
    }

    // InvokeTrackingEvent picks one of these by number and passes the node, the device's id and
    // whether it is tracked.
    static inline Listener nodeAdded, nodeRemoved, trackingAcquired, trackingLost;
};
#undef CALL

// --- The plug-in that brings devices ---

#define CALL "QuarnEngine.XR.XRInputSubsystem::"
struct XRInputSubsystem : IntegratedSubsystem
{
    using Listener = std::function<void(XRInputSubsystem* subsystem)>;

    XRInputSubsystem() {}

    uint32_t GetIndex() { return CallEngine<CALL "GetIndex", uint32_t>(this); }
    // Unlike InputTracking::Recenter, this asks a single subsystem and tells whether it worked.
    bool TryRecenter() { return CallEngine<CALL "TryRecenter", bool>(this); }
    // On false, GetTrackingOriginMode still tells which mode is in force.
    bool TrySetTrackingOriginMode(int32_t mode)
    {
        return CallEngine<CALL "TrySetTrackingOriginMode", bool>(this, mode);
    }
    int32_t GetTrackingOriginMode() { return CallEngine<CALL "GetTrackingOriginMode", int32_t>(this); }
    int32_t GetSupportedTrackingOriginModes()
    {
        return CallEngine<CALL "GetSupportedTrackingOriginModes", int32_t>(this);
    }
    bool TryGetBoundaryPoints(List<Vector3>* points)
    {
        return CallEngine<CALL "TryGetBoundaryPoints_AsList", bool>(this, points);
    }
    // Yields bare ids. InputDevice{id, true} makes a usable device of one, as GetDeviceAtXRNode
    // does.
    bool TryGetDeviceIds(List<uint64_t>* ids) { return CallEngine<CALL "TryGetDeviceIds_AsList", bool>(this, ids); }

    // Shared by all input subsystems and not held by each: with two of them running, the argument
    // is the only way to tell whose origin or boundary changed.
    static inline Listener trackingOriginUpdated, boundaryChanged;
};
#undef CALL

struct XRInputSubsystemDescriptor : IntegratedSubsystemDescriptor
{
    XRInputSubsystemDescriptor() {}

    bool DisablesLegacyInput()
    {
        return CallEngine<"QuarnEngine.XR.XRInputSubsystemDescriptor::get_disablesLegacyInput", bool>(this);
    }
};

} // namespace QuarnEngine::XR
