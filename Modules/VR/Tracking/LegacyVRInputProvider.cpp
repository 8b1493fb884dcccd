/*
 * Turns the nodes and joysticks of a VR plug-in into XR input devices, and passes haptic and
 * recenter events back to it. CreateHMDDevice has to come first, as it supplies the SDK table, the
 * haptics and the manager index that the other steps use. UpdateNodes and UpdateControllers then
 * find or add a record for what they are given, write its state and mark it as updated;
 * UpdateControllers finally removes the unmarked ones. m_Connected decides whether XRInputManager
 * hears of devices coming and going, while the records are kept either way.
 */
#include "Modules/VR/Tracking/LegacyVRInputProvider.h"

#include "Modules/VR/Tracking/VRHaptics.h"
#include "Modules/VR/Tracking/VRJoystickState.h"
#include "Modules/VR/VRDeviceSDKTable.h"
#include "Modules/XR/Tracking/VRNodeState.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/LazyStaticObject.h"

#include <algorithm>
#include <cstring>
#include <utility>

static LazyStaticObject<LegacyVRInputProvider> s_Provider(kMemVR, "VR", "LegacyVRInputProvider");

LegacyVRInputProvider& LegacyVRInputProvider::Get()
{
    return *s_Provider;
}

// --- What devices have ---

namespace
{
/// The quantities that a node may track, in the order of VRNodeState's flags.
constexpr struct
{
    const char* name;
    uint32_t type;
} kQuantities[] = {{"Position", kXRInputAxis3D},     {"Rotation", kXRInputRotation},
                   {"Velocity", kXRInputAxis3D},     {"AngularVelocity", kXRInputAxis3D},
                   {"Acceleration", kXRInputAxis3D}, {"AngularAcceleration", kXRInputAxis3D}};

// The prefixes "LeftEye - " and "LeftEye" make a feature "LeftEye - Position" with the usage
// "LeftEyePosition". FindPose builds the same usages, so the two must change together.
void AddPose(XRInputDeviceDefinition& definition, const char* namePrefix, const char* usagePrefix)
{
    for (const auto& quantity : kQuantities)
        definition.AddFeatureWithUsageHint(core::Format("%s%s", namePrefix, quantity.name).c_str(), quantity.type,
                                           core::Format("%s%s", usagePrefix, quantity.name).c_str());
}

void AddTrackingState(XRInputDeviceDefinition& definition)
{
    definition.AddFeatureWithUsageHint("TrackingState", kXRInputDiscreteStates, "TrackingState");
    definition.AddFeatureWithUsageHint("IsTracked", kXRInputBinary, "IsTracked");
}

void DescribeHMD(XRInputDeviceDefinition& definition)
{
    definition.SetName("HMD");
    definition.SetCharacteristics(kXRHeadMounted | kXRTrackedDevice);
    AddTrackingState(definition);
    AddPose(definition, "Device - ", "Device");
    AddPose(definition, "LeftEye - ", "LeftEye");
    AddPose(definition, "RightEye - ", "RightEye");
    AddPose(definition, "CenterEye - ", "CenterEye");
}

void DescribeNode(XRInputDeviceDefinition& definition, const VRNodeState& node)
{
    // The name's array may lack a terminating zero, so the length is bounded by its size.
    definition.SetName(core::string(node.name, strnlen(node.name, sizeof node.name)).c_str());
    definition.SetCharacteristics(kXRHeldInHand | kXRTrackedDevice);
    AddTrackingState(definition);
    AddPose(definition, "Device - ", "Device");
}

void DescribeController(XRInputDeviceDefinition& definition, const VRJoystickState& joystick)
{
    definition.SetName(core::string(joystick.name, strnlen(joystick.name, sizeof joystick.name)).c_str());
    // Axes and then buttons must come before all else, because WriteJoystick counts features from
    // 0. With just axes 0 and 3 and button 2 present, these become features 0, 1 and 2. The pose
    // and the tracking state are found by usage, so they can follow.
    for (uint32_t i = 0; i < VRJoystickState::kAxisCount; ++i)
        if (joystick.axes[i] < VRJoystickState::kNoAxis)
            definition.AddFeature(core::Format("Axis%d", i).c_str(), kXRInputAxis1D);
    for (uint32_t i = 0; i < VRJoystickState::kButtonCount; ++i)
        if (joystick.buttons[i] != VRJoystickState::kNoButton)
            definition.AddFeature(core::Format("Button%d", i).c_str(), kXRInputBinary);
    AddPose(definition, "", "Device");
    AddTrackingState(definition);
}
} // namespace

// Looks up the indices once, by usage, so it doesn't matter whether the plug-in or a function
// above described the device. The device member must stay declared before the indices, since their
// initializers search it.
LegacyVRInputProvider::LegacyVRInputDevice::LegacyVRInputDevice(const XRInputDeviceDefinition& definition)
    : device(definition)
    , devicePose(FindPose("Device"))
    , eyePoses{FindPose("LeftEye"), FindPose("RightEye"), FindPose("CenterEye")}
    , trackingState(FindFeature("TrackingState"))
    , isTracked(FindFeature("IsTracked"))
{
}

uint32_t LegacyVRInputProvider::LegacyVRInputDevice::FindFeature(const char* usage) const
{
    return device.FindFeatureIndexByUsage(MakeUsageHint(usage));
}

LegacyVRInputProvider::PoseFeatures LegacyVRInputProvider::LegacyVRInputDevice::FindPose(const char* prefix) const
{
    PoseFeatures features;
    for (size_t i = 0; i < features.size(); ++i)
        features[i] = FindFeature(core::Format("%s%s", prefix, kQuantities[i].name).c_str());
    return features;
}

// --- What they are doing ---

void LegacyVRInputProvider::LegacyVRInputDevice::WriteNode(const VRNodeState& node)
{
    if (node.nodeType >= kXRNodeNone)
        return;
    XRInputDeviceState& state = device.state;
    // The types of the three eyes serve as indices into eyePoses, so they must match its order.
    // Other nodes write the device's own pose.
    const PoseFeatures& features = node.nodeType <= kXRNodeCenterEye ? eyePoses[node.nodeType] : devicePose;
    const Vector3f* const vectors[] = {
        &node.position, nullptr, &node.velocity, &node.angularVelocity, &node.acceleration, &node.angularAcceleration};
    for (size_t i = 0; i < features.size(); ++i)
    {
        // Bit i stands for entry i of kQuantities: a value of 3 means position and rotation. What
        // isn't available is not written.
        if (!(node.available & 1 << i))
            continue;
        if (vectors[i])
            state.Set(features[i], *vectors[i]);
        else
            state.Set(features[i], node.rotation);
    }
    // Eyes leave the tracking state alone, so on a record that they share with other nodes it
    // comes from those.
    if (node.nodeType > kXRNodeCenterEye)
    {
        state.Set(isTracked, node.tracked != 0);
        state.Set(trackingState, node.available);
    }
    updated = true;
}

/// Features take the axes, then the buttons, in turn.
void LegacyVRInputProvider::LegacyVRInputDevice::WriteJoystick(const VRJoystickState& joystick)
{
    XRInputDeviceState& state = device.state;
    uint32_t feature = 0;
    for (uint32_t axis = 0; axis < VRJoystickState::kAxisCount;)
    {
        const float* const values = &joystick.axes[axis];
        const uint32_t left = VRJoystickState::kAxisCount - axis;
        // An absent axis goes to the default case, which passes over it without using up a
        // feature, just as DescribeController gave it none.
        const uint32_t type =
            *values < VRJoystickState::kNoAxis ? device.GetFeatureType(feature) : uint32_t(kXRInputInvalidType);
        // The feature's type decides how many axes it takes. If a 2D feature comes before a 1D
        // one, axes 0 and 1 go to the first and axis 2 to the second.
        switch (type)
        {
        case kXRInputCustom:
            ++feature; // skipped, since it is no axis
            break;
        case kXRInputAxis1D:
            state.Set(feature++, values[0]);
            ++axis;
            break;
        case kXRInputAxis2D:
            // With too few axes left, the feature is used up but not written, and the loop ends.
            if (left >= 2)
                state.Set(feature, Vector2f(values[0], values[1]));
            ++feature;
            axis += 2;
            break;
        case kXRInputAxis3D:
            if (left >= 3)
                state.Set(feature, Vector3f(values[0], values[1], values[2]));
            ++feature;
            axis += 3;
            break;
        // Features that are no axes end up here, too. The feature index then stays put, so that
        // the buttons can start there.
        default:
            ++axis;
        }
    }
    for (const uint8_t button : joystick.buttons)
    {
        if (button == VRJoystickState::kNoButton)
            continue;
        while (device.GetFeatureType(feature) == kXRInputCustom)
            ++feature;
        state.Set(feature++, button != 0);
    }
    updated = true;
}

// --- Which there are ---

LegacyVRInputProvider::LegacyVRInputDevice* LegacyVRInputProvider::FindRecord(uint32_t localId)
{
    const auto found = std::ranges::find(m_Devices, localId, [](const auto& record) { return record->GetLocalId(); });
    return found != m_Devices.end() ? found->get() : nullptr;
}

XRInputDevice* LegacyVRInputProvider::FindDevice(uint32_t localDeviceId)
{
    LegacyVRInputDevice* const record = FindRecord(localDeviceId);
    return record ? &record->device : nullptr;
}

dynamic_array<uint64_t> LegacyVRInputProvider::GetDeviceIds()
{
    dynamic_array<uint64_t> ids;
    // While disconnected, the records remain and FindDevice still finds them, but they are not
    // listed.
    if (m_Connected)
        for (const auto& record : m_Devices)
            ids.push_back(record->device.definition.deviceId);
    return ids;
}

template <class Describe>
LegacyVRInputProvider::LegacyVRInputDevice& LegacyVRInputProvider::AddDevice(uint32_t localId, Describe describe)
{
    XRInputDeviceDefinition definition;
    // Needs the index from RegisterSubsystem, which is why the manager must know the provider
    // before a device is added.
    definition.deviceId = MakeDeviceId(m_ManagerIndex, localId);
    if (m_SDK->DescribeInputDevice)
        m_SDK->DescribeInputDevice(localId, &definition);
    else
        describe(definition);
    // Records are held by pointer, so the returned reference stays good when the array grows,
    // until the record is removed.
    LegacyVRInputDevice& record = *m_Devices.emplace_back(std::make_unique<LegacyVRInputDevice>(definition));
    if (m_Connected)
        XRInputManager::Get().OnDeviceConnected(record.device);
    return record;
}

void LegacyVRInputProvider::CreateHMDDevice(const VRDeviceSDKTable& table, VRHaptics& haptics)
{
    m_SDK = &table;
    m_Haptics = &haptics;
    m_ManagerIndex = XRInputManager::Get().RegisterSubsystem(this);
    // Brings m_Connected up to date before the first device, so that AddDevice announces it only
    // if legacy input is enabled.
    Update(kXRInputUpdateFrame);
    AddDevice(table.deviceID, &DescribeHMD);
}

void LegacyVRInputProvider::ClearDevices()
{
    // The manager must be told while the devices still exist and the provider is still registered.
    if (m_Connected)
        for (const auto& record : m_Devices)
            XRInputManager::Get().OnDeviceDisconnected(record->device);
    m_Devices.clear_dealloc();
    XRInputManager::Get().UnregisterSubsystem(std::exchange(m_ManagerIndex, XRInputManager::kInvalidSlot));
    m_SDK = nullptr;
    m_Haptics = nullptr;
}

void LegacyVRInputProvider::UpdateNodes(std::span<const VRNodeState> nodes)
{
    for (const VRNodeState& node : nodes)
    {
        if (node.nodeType == kXRNodeNone)
            continue;
        // Nodes with the same ID write to one record, which the first of them adds.
        LegacyVRInputDevice* record = FindRecord(node.uniqueId);
        if (!record)
        {
            record =
                &AddDevice(node.uniqueId, [&](XRInputDeviceDefinition& definition) { DescribeNode(definition, node); });
            m_Haptics->RegisterHapticDevice(node.uniqueId);
        }
        record->WriteNode(node);
    }
    // Set even if all nodes were empty, so that the devices of nodes that have gone can be
    // removed.
    m_NodesUpdated = true;
}

void LegacyVRInputProvider::UpdateControllers(std::span<const VRJoystickState> joysticks)
{
    for (const VRJoystickState& joystick : joysticks)
    {
        if (!joystick.name[0])
            continue;
        const auto isSame = [&](const auto& record)
        {
            const core::string& name = record->device.definition.deviceName;
            // The ID alone is not enough: a known ID with another name gets a record of its own.
            // The comparison is bounded, since the name may fill its whole array.
            return record->GetLocalId() == joystick.id &&
                   std::strncmp(name.c_str(), joystick.name, sizeof joystick.name) == 0;
        };
        const auto found = std::ranges::find_if(m_Devices, isSame);
        LegacyVRInputDevice* record = found != m_Devices.end() ? found->get() : nullptr;
        if (!record)
        {
            record = &AddDevice(joystick.id,
                                [&](XRInputDeviceDefinition& definition) { DescribeController(definition, joystick); });
            m_Haptics->RegisterHapticDevice(joystick.id);
        }
        record->WriteJoystick(joystick);
    }
    // Without new nodes since the last removal, devices known just from nodes would look silent,
    // so nothing is removed and the marks are kept.
    if (!std::exchange(m_NodesUpdated, false))
        return;
    erase_if(m_Devices,
             [&](const auto& record)
             {
                 // Taking the mark clears it for the next round. The headset's record has no
                 // exemption: it goes, too, if nothing was written to it.
                 if (std::exchange(record->updated, false))
                     return false;
                 if (m_Connected)
                     XRInputManager::Get().OnDeviceDisconnected(record->device);
                 return true;
             });
}

/// Plug-ins for XR may have taken the place of the old devices.
void LegacyVRInputProvider::Update(uint32_t)
{
    XRInputManager& manager = XRInputManager::Get();
    // Acts only on a change, so that the manager isn't told again of devices it already knows.
    if (manager.IsLegacyInputEnabled() == m_Connected)
        return;
    m_Connected = manager.IsLegacyInputEnabled();
    for (const auto& record : m_Devices)
        if (m_Connected)
            manager.OnDeviceConnected(record->device);
        else
            manager.OnDeviceDisconnected(record->device);
}

// --- What is wanted of them ---

XRResult LegacyVRInputProvider::HandleEvent(uint32_t code, uint32_t localDeviceId, void* buffer, uint32_t size)
{
    const auto getBuffer = [&]<class T>(T*& data)
    {
        // The size must match exactly. A null buffer fails as well, because data is null then.
        data = size == sizeof(T) ? static_cast<T*>(buffer) : nullptr;
        return data != nullptr;
    };
    XRHapticCapabilities known = {};
    // m_Haptics is null before CreateHMDDevice and after ClearDevices; haptic events then fail.
    const bool isKnown = m_Haptics && m_Haptics->GetHapticCapabilities(localDeviceId, known);
    switch (code)
    {
    case kXREventHapticCapabilities:
    {
        XRHapticCapabilities* capabilities;
        if (!isKnown || !getBuffer(capabilities))
            return kXRFailure;
        *capabilities = known;
        // Tells how much an XRHapticBuffer can hold, which is also the limit that
        // kXREventHapticBuffer checks.
        capabilities->bufferMaxSize = XRHapticBuffer::kMaxSize;
        return kXRSuccess;
    }
    case kXREventHapticImpulse:
    {
        XRHapticImpulse* impulse;
        if (!isKnown || !known.supportsImpulse || !getBuffer(impulse))
            return kXRFailure;
        m_Haptics->SendHapticImpulse(localDeviceId, impulse->channel, impulse->amplitude, impulse->duration);
        return kXRSuccess;
    }
    case kXREventHapticBuffer:
    {
        XRHapticBuffer* samples;
        if (!isKnown || !known.supportsBuffer || !getBuffer(samples))
            return kXRFailure;
        if (samples->size > XRHapticBuffer::kMaxSize)
            return kXRInvalidArguments;
        m_Haptics->SendHapticBuffer(localDeviceId, samples->channel, samples->bytes, samples->size);
        return kXRSuccess;
    }
    // Unlike the haptic events above, stopping doesn't depend on the device's capabilities.
    case kXREventStopHaptics:
        if (!m_Haptics)
            return kXRFailure;
        m_Haptics->StopHaptics(localDeviceId);
        return kXRSuccess;
    case kXREventRecenter:
        if (!m_SDK || !m_SDK->OnEvent)
            return kXRFailure;
        // The local device ID plays no part here, since the request concerns the plug-in as a
        // whole.
        m_SDK->OnEvent(kVREventRecenter, 0);
        return kXRSuccess;
    default:
        return kXRFailure;
    }
}
