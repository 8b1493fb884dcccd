/*
 * Answers the calls of scripts about XR input devices; BindInputDevices ties each function to its
 * name on the script side. Calls about one device look it up by its id every time, so a device
 * that has gone gives false or a remembered definition and never a stale pointer. Values are read
 * through member pointers passed as template arguments, which lets one template serve many types.
 * Scripts hold hands, bones and eyes only as a device id and a feature index, and each question
 * reads the current state again.
 */
#include "Modules/XR/Input/DisconnectedDeviceCache.h"
#include "Modules/XR/Input/XRInputEvents.h"
#include "Modules/XR/Tracking/TrackingCalls.h"
#include "Runtime/Export/InternalCalls.h"

#include <algorithm>

#define DEVICES "QuarnEngine.XR.InputDevices::"

static const XRInputDevice* FindDevice(uint64_t deviceId)
{
    return XRInputManager::Get().GetDevice(deviceId);
}

// --- What a device is ---

struct ScriptingInputDevice
{
    uint64_t deviceId;
    bool isInitialized;
};
// Scripts have the same struct, so the layout must not change: 8 bytes for the id, 1 for the flag
// and 7 of padding.
static_assert(sizeof(ScriptingInputDevice) == 16);

// Lists the devices of all subsystems, one subsystem after the other.
static void GetDevices(ListResults<ScriptingInputDevice, "inputDevices"> inputDevices)
{
    dynamic_array<XRInputSubsystemInterface*> subsystems(kMemTempAlloc);
    XRInputManager::Get().GetSubsystems(subsystems);
    dynamic_array<ScriptingInputDevice> devices(kMemTempAlloc);
    for (XRInputSubsystemInterface* subsystem : subsystems)
        for (const uint64_t id : subsystem->GetDeviceIds())
            devices.push_back({id, true});
    inputDevices.Fill(devices);
}

/// Reads a field of a device's definition. It is still known when the device has gone, and empty if there never was
/// such a device.
template <auto kField>
static auto GetField(uint64_t deviceId)
{
    // One empty definition can serve all calls, because the return type auto makes a copy of the
    // field. That copy also outlives the device or its cache entry.
    static const XRInputDeviceDefinition s_Unknown;
    const XRInputDevice* const device = FindDevice(deviceId);
    const XRInputDeviceDefinition* const known =
        device ? &device->definition : DisconnectedDeviceCache::Get().Find(deviceId);
    return (known ? known : &s_Unknown)->*kField;
}

struct ScriptingFeatureUsage
{
    ScriptingStringPtr name;
    uint32_t featureType;
};
static_assert(sizeof(ScriptingFeatureUsage) == 16);

static bool TryGetFeatureUsages(uint64_t deviceId, ListResults<ScriptingFeatureUsage, "featureUsages"> featureUsages)
{
    const XRInputDevice* const device = FindDevice(deviceId);
    if (!device)
        return false;
    // Counts first, so that the list is resized once. There is one item per usage, not per
    // feature: features with 2, 0 and 1 usages give 3 items. Both loops must visit the same
    // usages, or index would run past the end or leave items unfilled.
    uint32_t count = 0;
    for (const XRInputFeature& feature : device->definition.inputFeatures)
        count += uint32_t(feature.usageHints.size());
    const ScriptingArrayPtr items = ResizeScriptingList(featureUsages.list, count);
    uint32_t index = 0;
    for (const XRInputFeature& feature : device->definition.inputFeatures)
        for (const XRInputUsageHint& hint : feature.usageHints)
        {
            // The string is made before the element's address is taken, and the address is taken
            // anew each time, so no raw pointer into the script array is held while something is
            // allocated.
            const ScriptingStringPtr name = scripting_string_new(hint.name);
            ScriptingFeatureUsage& usage = GetScriptingArrayElements<ScriptingFeatureUsage>(items)[index++];
            StoreScriptingReference(&usage.name, name);
            usage.featureType = feature.featureType;
        }
    return true;
}

// --- Vibrations ---

static bool SendEvent(uint64_t deviceId, XREventCode code, void* buffer = nullptr, uint32_t size = 0)
{
    return XRInputManager::Get().HandleEvent(code, deviceId, buffer, size) == kXRSuccess;
}

static bool SendHapticImpulse(uint64_t deviceId, uint32_t channel, float amplitude, float duration)
{
    XRHapticImpulse impulse = {channel, amplitude, duration};
    return SendEvent(deviceId, kXREventHapticImpulse, &impulse, sizeof(impulse));
}

static bool SendHapticBuffer(uint64_t deviceId, uint32_t channel, Required<std::span<const uint8_t>, "buffer"> buffer)
{
    if (buffer.empty())
        return false;
    // Longer buffers are cut without an error: one of kMaxSize + 10 bytes loses its last 10. The
    // whole struct is sent whatever its content, so haptics.size tells how many bytes count; the
    // others are zero.
    XRHapticBuffer haptics = {channel, uint32_t(std::min<size_t>(buffer.size(), XRHapticBuffer::kMaxSize)), {}};
    std::copy_n(buffer.data(), haptics.size, haptics.bytes);
    return SendEvent(deviceId, kXREventHapticBuffer, &haptics, sizeof(haptics));
}

static bool TryGetHapticCapabilities(uint64_t deviceId, XRHapticCapabilities& capabilities)
{
    // Filled locally, so that the caller's value stays unchanged on failure, even if the handler
    // has written a part of it.
    XRHapticCapabilities found = {};
    const bool isKnown = SendEvent(deviceId, kXREventHapticCapabilities, &found, sizeof(found));
    if (isKnown)
        capabilities = found;
    return isKnown;
}

// --- Values of features ---

using Usage = const core::string*; // null is none

// Returns kInvalidXRFeature for a null usage. The functions that read values pass this on
// unchecked and rely on the device to refuse it.
static uint32_t FindFeature(const XRInputDevice& device, Usage usage)
{
    return usage ? device.FindFeatureIndexByUsage(MakeUsageHint(usage->c_str())) : kInvalidXRFeature;
}

template <auto kTryGet, class T>
static bool TryGetValue(uint64_t deviceId, Usage usage, T& value)
{
    const XRInputDevice* const device = FindDevice(deviceId);
    return device && (device->*kTryGet)(FindFeature(*device, usage), &value);
}

template <auto kTryGet, class T>
static bool TryGetValueAtTime(uint64_t deviceId, Usage usage, int64_t time, T& value)
{
    const XRInputDevice* const device = FindDevice(deviceId);
    if (!device)
        return false;
    XRInputSubsystemInterface* const subsystem = XRInputManager::Get().GetSubsystem(SlotOf(deviceId));
    // Asks the subsystem only if the device doesn't hold the state of that time yet. This must
    // come before the read below, which looks in the device alone.
    if (!device->HasStateAtTime(time) && subsystem->QueryDeviceStateAtTime(deviceId, time) != kXRSuccess)
        return false;
    return (device->*kTryGet)(time, FindFeature(*device, usage), &value);
}

static bool TryGetCustomValue(uint64_t deviceId, Usage usage, Required<std::span<uint8_t>, "value"> value)
{
    const XRInputDevice* const device = FindDevice(deviceId);
    const uint8_t* bytes;
    uint32_t size;
    // The order of the conditions matters, since size is set only once TryGetCustom has succeeded.
    // A value of 12 bytes fits into a span of 16 and leaves the last 4 untouched; with a span of 8
    // nothing is copied.
    if (!device || !device->TryGetCustom(FindFeature(*device, usage), &bytes, &size) || value.size() < size)
        return false;
    std::copy_n(bytes, size, value.data());
    return true;
}

// --- Hands, bones, eyes. Scripts hold the feature, and read it when they want something of it ---

struct ScriptingFeature
{
    uint64_t deviceId;
    // The index into the definition's inputFeatures. It means something only together with the
    // device id.
    uint32_t feature;
};
static_assert(sizeof(ScriptingFeature) == 16);

// Checks that the feature exists but not of which kind it is. A wrong kind shows only when Read is
// called for it.
static bool TryGetFeature(uint64_t deviceId, Usage usage, ScriptingFeature& result)
{
    const XRInputDevice* const device = FindDevice(deviceId);
    const uint32_t feature = device ? FindFeature(*device, usage) : kInvalidXRFeature;
    if (feature == kInvalidXRFeature)
        return false;
    result = {deviceId, feature};
    return true;
}

template <auto kTryGet, class Value>
static bool Read(const ScriptingFeature& feature, Value* value)
{
    const XRInputDevice* const device = FindDevice(feature.deviceId);
    return device && (device->*kTryGet)(feature.feature, value);
}
// These overloads choose the device's function by the type of the output, so that the functions
// below can write Read(feature, &bone). The template can't be meant there, as kTryGet can't be
// deduced.
static bool Read(const ScriptingFeature& feature, XRHand* hand)
{
    return Read<&XRInputDevice::TryGetHand>(feature, hand);
}
static bool Read(const ScriptingFeature& feature, XRBone* bone)
{
    return Read<&XRInputDevice::TryGetBone>(feature, bone);
}
static bool Read(const ScriptingFeature& feature, XREyes* eyes)
{
    return Read<&XRInputDevice::TryGetEyes>(feature, eyes);
}

// The field is chosen at compile time, so one template serves position and rotation. On failure
// the result stays unchanged.
template <auto kField, class T>
static bool TryGetBoneField(const ScriptingFeature& feature, T& result)
{
    XRBone bone;
    if (!Read(feature, &bone))
        return false;
    result = bone.*kField;
    return true;
}

/// Eye 0 is the left one.
template <auto kLeft, auto kRight, class T>
static bool TryGetEyeField(const ScriptingFeature& feature, int32_t eye, T& result)
{
    XREyes eyes;
    if (!Read(feature, &eyes))
        return false;
    // Any number but 0 means the right eye, even a negative one.
    result = eye == 0 ? eyes.*kLeft : eyes.*kRight;
    return true;
}

static bool TryGetFixationPoint(const ScriptingFeature& feature, Vector3f& result)
{
    // Both eyes share one fixation point, so the same field is given twice and the 0 has no
    // effect.
    return TryGetEyeField<&XREyes::fixationPoint, &XREyes::fixationPoint>(feature, 0, result);
}

static bool TryGetParentBone(const ScriptingFeature& feature, ScriptingFeature& parent)
{
    XRBone bone;
    // A bone without a parent, such as a root, gives false just like a feature that can't be read.
    if (!Read(feature, &bone) || bone.parentBone == kInvalidXRFeature)
        return false;
    parent = {feature.deviceId, bone.parentBone};
    return true;
}

static bool TryGetChildBones(const ScriptingFeature& feature, ListResults<ScriptingFeature, "childBones"> childBones)
{
    const XRInputDevice* const device = FindDevice(feature.deviceId);
    if (!device)
        return false;
    dynamic_array<ScriptingFeature> children(kMemTempAlloc);
    // Bones know only their parent, so all features of the device are searched for those that name
    // this one. If bones 2 and 3 have parent 1, asking for 1 gives 2 and 3. A bone without
    // children gives an empty list and true.
    for (uint32_t i = 0; i < device->definition.inputFeatures.size(); ++i)
        if (XRBone bone; device->TryGetBone(i, &bone) && bone.parentBone == feature.feature)
            children.push_back({feature.deviceId, i});
    childBones.Fill(children);
    return true;
}

static bool TryGetRootBone(const ScriptingFeature& feature, ScriptingFeature& rootBone)
{
    XRHand hand;
    if (!Read(feature, &hand))
        return false;
    const ScriptingFeature root = {feature.deviceId, hand.rootBone};
    // Reads the root bone only to make sure that it is one, so scripts don't get a feature that
    // fails at the first question.
    if (XRBone bone; !Read(root, &bone))
        return false;
    rootBone = root;
    return true;
}

static bool TryGetFingerBones(const ScriptingFeature& feature, uint32_t finger,
                              ListResults<ScriptingFeature, "bonesOut"> bonesOut)
{
    XRHand hand;
    // The finger is a number from scripts, so its range is checked before it is used as an index.
    if (finger >= std::size(hand.fingerBones) || !Read(feature, &hand))
        return false;
    dynamic_array<ScriptingFeature> bones(kMemTempAlloc);
    for (const uint32_t bone : hand.fingerBones[finger])
        if (bone != kInvalidXRFeature)
            bones.push_back({feature.deviceId, bone});
    bonesOut.Fill(bones);
    return true;
}

// The names must match the declarations in the scripts to the letter. Adjacent string literals are
// joined, so DEVICES, BONE and EYES are mere prefixes.
void BindInputDevices()
{
    BindInternalCall<&GetDevices>(DEVICES "GetDevices_Internal");
    // Only connected devices are valid, while GetField can still tell the name of one that has
    // gone.
    BindInternalCall(DEVICES "IsDeviceValid", [](uint64_t deviceId) { return FindDevice(deviceId) != nullptr; });
    BindInternalCall<&GetField<&XRInputDeviceDefinition::deviceName>>(DEVICES "GetDeviceName");
    BindInternalCall<&GetField<&XRInputDeviceDefinition::manufacturer>>(DEVICES "GetDeviceManufacturer");
    BindInternalCall<&GetField<&XRInputDeviceDefinition::serialNumber>>(DEVICES "GetDeviceSerialNumber");
    BindInternalCall<&GetField<&XRInputDeviceDefinition::characteristics>>(DEVICES "GetDeviceCharacteristics");
    BindInternalCall<&TryGetFeatureUsages>(DEVICES "TryGetFeatureUsages");

    BindInternalCall<&SendHapticImpulse>(DEVICES "SendHapticImpulse");
    BindInternalCall<&SendHapticBuffer>(DEVICES "SendHapticBuffer");
    BindInternalCall<&TryGetHapticCapabilities>(DEVICES "TryGetHapticCapabilities");
    BindInternalCall(DEVICES "StopHaptics", [](uint64_t deviceId) { SendEvent(deviceId, kXREventStopHaptics); });

// Binds two calls per type, for now and for a given time. VALUE(float, "float", Axis1D) binds
// TryGetAxis1D to TryGetFeatureValue_float, and TryGetAxis1DAtTime to
// TryGetFeatureValueAtTime_float.
#define VALUE(type, scriptName, name)                                                                                  \
    BindInternalCall<&TryGetValue<&XRInputDevice::TryGet##name, type>>(DEVICES "TryGetFeatureValue_" scriptName);      \
    BindInternalCall<&TryGetValueAtTime<&XRInputDevice::TryGet##name##AtTime, type>>(                                  \
        DEVICES "TryGetFeatureValueAtTime_" scriptName)
    VALUE(bool, "bool", Binary);
    VALUE(uint32_t, "UInt32", DiscreteStates);
    VALUE(float, "float", Axis1D);
    VALUE(Vector2f, "Vector2f", Axis2D);
    VALUE(Vector3f, "Vector3f", Axis3D);
    VALUE(Quaternionf, "Quaternionf", Rotation);
#undef VALUE
    BindInternalCall<&TryGetCustomValue>(DEVICES "TryGetFeatureValue_Custom");
    // One function serves all three, since scripts get the same pair of device and index for each
    // kind.
    for (const char* name : {DEVICES "TryGetFeatureValue_XRHand", DEVICES "TryGetFeatureValue_XRBone",
                             DEVICES "TryGetFeatureValue_XREyes"})
        BindInternalCall<&TryGetFeature>(name);

    BindInternalCall<&TryGetRootBone>("QuarnEngine.XR.Hand::Hand_TryGetRootBone_Injected");
    BindInternalCall<&TryGetFingerBones>("QuarnEngine.XR.Hand::Hand_TryGetFingerBonesAsList_Injected");

#define BONE "QuarnEngine.XR.Bone::Bone_"
    BindInternalCall<&TryGetBoneField<&XRBone::position, Vector3f>>(BONE "TryGetPosition_Injected");
    BindInternalCall<&TryGetBoneField<&XRBone::rotation, Quaternionf>>(BONE "TryGetRotation_Injected");
    BindInternalCall<&TryGetParentBone>(BONE "TryGetParentBone_Injected");
    BindInternalCall<&TryGetChildBones>(BONE "TryGetChildBones_Injected");

#define EYES "QuarnEngine.XR.Eyes::Eyes_"
    BindInternalCall<&TryGetEyeField<&XREyes::leftPosition, &XREyes::rightPosition, Vector3f>>(
        EYES "TryGetEyePosition_Injected");
    BindInternalCall<&TryGetEyeField<&XREyes::leftRotation, &XREyes::rightRotation, Quaternionf>>(
        EYES "TryGetEyeRotation_Injected");
    BindInternalCall<&TryGetEyeField<&XREyes::leftOpenAmount, &XREyes::rightOpenAmount, float>>(
        EYES "TryGetEyeOpenAmount_Injected");
    BindInternalCall<&TryGetFixationPoint>(EYES "TryGetFixationPoint_Injected");
}
