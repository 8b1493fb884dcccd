/*
 * Turns tracked input devices into nodes such as head, eyes and hands, which the engine can ask
 * for poses. Connecting a device matches its characteristics and usages against a table and adds a
 * node for each part that it tracks, with the feature indices already looked up. Updates compare
 * whether each node is tracked with what scripts were last told, and then deliver the collected
 * events to scripts. The queries read the device's values at the moment of the call and don't use
 * that stored flag.
 */
#include "Modules/XR/Tracking/XRNodeTracker.h"

#include "Modules/XR/XRScriptingClasses.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>
#include <iterator>
#include <utility>

/// The nodes that a device with these characteristics tracks. The usages of its features begin with the prefix.
struct XRNodeUsageSet
{
    uint32_t characteristics;
    const char* prefix;
    XRNode node;
};
// The order matters. OnDeviceConnected uses each prefix once per device, so specific entries stand
// before general ones: a tracked left controller held in the hand takes "Device" as the left hand,
// and the entries for game controllers and hardware trackers are then passed over.
static constexpr XRNodeUsageSet kUsageSets[] = {
    {kXRHeadMounted, "LeftEye", kXRNodeLeftEye},
    {kXRHeadMounted, "RightEye", kXRNodeRightEye},
    {kXRHeadMounted, "CenterEye", kXRNodeCenterEye},
    {kXRHeadMounted, "Device", kXRNodeHead},
    {kXRCamera, "Camera", kXRNodeCenterEye},
    {kXRHeldInHand | kXRLeft, "Device", kXRNodeLeftHand},
    {kXRHandTracking | kXRLeft, "Device", kXRNodeLeftHand},
    {kXRHeldInHand | kXRRight, "Device", kXRNodeRightHand},
    {kXRHandTracking | kXRRight, "Device", kXRNodeRightHand},
    {kXRController, "Device", kXRNodeGameController},
    {kXRTrackingReference, "Device", kXRNodeTrackingReference},
    {kXRHeadMounted | kXRTrackedDevice, "Camera", kXRNodeCenterEye},
    {kXRTrackedDevice, "Device", kXRNodeHardwareTracker},
};
// Indexed by XRNode, so it must follow the order of the first four nodes. Nodes from the left hand
// on have no label.
static constexpr const char* kNodeLabels[] = {"Left Eye", "Right Eye", "Center Eye", "Head"};

static uint32_t FindFeature(const XRInputDevice& device, const char* prefix, const char* name)
{
    return device.FindFeatureIndexByUsage(MakeUsageHint(core::Format("%s%s", prefix, name).c_str()));
}

void XRNodeTracker::OnDeviceConnected(const XRInputDevice& device)
{
    const XRInputDeviceDefinition& definition = device.definition;
    // The last entry of the table asks for this characteristic alone, so each device that gets
    // past here can match at least that one if it has a "DeviceRotation".
    if (!(definition.characteristics & kXRTrackedDevice))
        return;
    dynamic_array<core::string_ref> usedPrefixes(kMemTempAlloc);
    for (const XRNodeUsageSet& set : kUsageSets)
    {
        // The rotation decides whether the part exists: without a "LeftEyeRotation", for example,
        // there is no left-eye node, even if the position is there.
        const uint32_t rotation = FindFeature(device, set.prefix, "Rotation");
        if ((definition.characteristics & set.characteristics) != set.characteristics ||
            rotation == kInvalidXRFeature || std::ranges::count(usedPrefixes, core::string_ref(set.prefix)))
            continue;
        usedPrefixes.push_back(set.prefix);

        XRTrackedNode& node = m_Nodes.emplace_back();
        // Devices with several nodes need names that differ, so the eyes and the head get a label
        // after the device's name; others keep the plain name.
        node.name = set.node < std::size(kNodeLabels)
                        ? core::Format("%s - %s", definition.deviceName.c_str(), kNodeLabels[set.node])
                        : definition.deviceName;
        node.node = set.node;
        node.device = &device;
        // The order is that of the bits in XRNodeStateFlags: entry i belongs to the flag 1 << i,
        // which BuildNodeStates relies on. Features that the device lacks are stored as
        // kInvalidXRFeature.
        constexpr const char* kFeatures[] = {"Position",        "Rotation",     "Velocity",
                                             "AngularVelocity", "Acceleration", "AngularAcceleration"};
        std::ranges::transform(kFeatures, node.features,
                               [&](const char* name) { return FindFeature(device, set.prefix, name); });
        // These two belong to the whole device and have no prefix, so all of its nodes share them.
        node.trackingStateFeature = FindFeature(device, "TrackingState", "");
        node.isTrackedFeature = FindFeature(device, "IsTracked", "");
        // The node starts as untracked. If the device is tracked already, the next update finds
        // the difference and reports it as acquired.
        AddEvent(XRTrackingEvent::kNodeAdded, node);
    }
}

void XRNodeTracker::OnDeviceDisconnected(const XRInputDevice& device)
{
    // A device can have several nodes, so the search goes on after a match. Erasing moves the next
    // node to place i, which is why i only advances for nodes that stay. The order of the others
    // is kept, and with it which node the queries find first.
    for (size_t i = 0; i < m_Nodes.size();)
    {
        const XRTrackedNode& node = m_Nodes[i];
        if (node.device != &device)
        {
            ++i;
            continue;
        }
        // Scripts that were told of the tracking hear of its end before the node is removed.
        if (node.tracked)
            AddEvent(XRTrackingEvent::kTrackingLost, node);
        AddEvent(XRTrackingEvent::kNodeRemoved, node);
        m_Nodes.erase(m_Nodes.begin() + i);
    }
}

// Runs for each kind of update, so changes of tracking are also noticed just before the frame is
// drawn.
void XRNodeTracker::OnUpdate(uint32_t)
{
    for (XRTrackedNode& node : m_Nodes)
        if (const bool isTracked = node.IsTracked(); isTracked != node.tracked)
        {
            node.tracked = isTracked;
            AddEvent(isTracked ? XRTrackingEvent::kTrackingAcquired : XRTrackingEvent::kTrackingLost, node);
        }
    // Counted before the early returns, because poses can move without any event.
    ++m_UpdateCount;

    if (m_Events.empty())
        return;
    // What happens while scripts run is for the next time.
    const dynamic_array<XRTrackingEvent> events = std::exchange(m_Events, dynamic_array<XRTrackingEvent>(kMemVR));
    // The events have been taken out by now, so without the script method they are dropped and
    // don't pile up.
    const ScriptingMethodPtr method = GetXRModuleScriptingClasses().InputTracking_InvokeTrackingEvent;
    if (!method)
        return;
    for (const XRTrackingEvent& event : events)
    {
        ScriptingInvocation call(method);
        call.AddEnum(event.kind);
        call.AddEnum(event.node);
        call.AddUInt64(event.deviceId);
        call.AddBoolean(event.tracked);
        call.Invoke();
    }
}

// --- Where they are ---

bool XRNodeTracker::XRTrackedNode::IsTracked() const
{
    // A device without the feature counts as tracked. With the feature, the value starts as false,
    // so a failed read means untracked; this relies on TryGetBinary leaving the value alone when
    // it fails.
    bool isTracked = isTrackedFeature == kInvalidXRFeature;
    device->TryGetBinary(isTrackedFeature, &isTracked);
    return isTracked;
}

std::optional<uint32_t> XRNodeTracker::XRTrackedNode::GetAvailable() const
{
    uint32_t flags;
    return device->TryGetDiscreteStates(trackingStateFeature, &flags) ? std::optional(flags) : std::nullopt;
}

// Finds the first node of this kind and returns it only if it is tracked and the asked value is
// known. With a TrackingState of 2, for example, the rotation is known, but a position asks for
// flag 1, and 2 & 1 is 0, so the result is null.
const XRNodeTracker::XRTrackedNode* XRNodeTracker::FindTracked(uint32_t node, uint32_t flag) const
{
    const auto found = std::ranges::find(m_Nodes, node, &XRTrackedNode::node);
    if (found == m_Nodes.end() || !found->IsTracked())
        return nullptr;
    // A device without the feature is assumed to know the value. One that has it but can't be read
    // at the moment is assumed not to.
    const uint32_t ifUntold = found->trackingStateFeature == kInvalidXRFeature ? flag : 0;
    return found->GetAvailable().value_or(ifUntold) & flag ? found : nullptr;
}

bool XRNodeTracker::TryGetPosition(uint32_t node, Vector3f* position) const
{
    const XRTrackedNode* const found = FindTracked(node, kXRNodeHasPosition);
    return found && found->device->TryGetAxis3D(found->features[XRTrackedNode::kPosition], position);
}

// The result has unit length: (0, 0, 0, 2) becomes (0, 0, 0, 1). A rotation of nearly zero length
// can't be normalized, so it becomes the identity. The limit applies to the squared length.
bool XRNodeTracker::TryGetRotation(uint32_t node, Quaternionf* rotation) const
{
    const XRTrackedNode* const found = FindTracked(node, kXRNodeHasRotation);
    if (!found || !found->device->TryGetRotation(found->features[XRTrackedNode::kRotation], rotation))
        return false;
    *rotation = Dot(*rotation, *rotation) > 1e-30F ? Normalize(*rotation) : Quaternionf::kIdentity;
    return true;
}

uint64_t XRNodeTracker::GetDeviceIdAtNode(uint32_t node) const
{
    // Whether the node is tracked doesn't matter here, unlike for the poses.
    const auto found = std::ranges::find(m_Nodes, node, &XRTrackedNode::node);
    return found != m_Nodes.end() ? found->device->definition.deviceId : kNoDevice;
}

// A device is listed once per node, so a headset with both a "CenterEye" and a "Camera" rotation
// appears twice for the center eye.
dynamic_array<uint64_t> XRNodeTracker::GetDeviceIdsAtNode(uint32_t node) const
{
    dynamic_array<uint64_t> ids;
    for (const XRTrackedNode& each : m_Nodes)
        if (each.node == node)
            ids.push_back(each.device->definition.deviceId);
    return ids;
}

void XRNodeTracker::BuildNodeStates(dynamic_array<VRNodeState>& states) const
{
    for (const XRTrackedNode& node : m_Nodes)
    {
        VRNodeState& state = states.emplace_back();
        // Longer names are cut to 63 bytes. The array starts out zeroed, so the text stays
        // terminated.
        std::copy_n(node.name.c_str(), std::min(node.name.size(), sizeof(state.name) - 1), state.name);
        state.uniqueId = LocalIdOf(node.device->definition.deviceId);
        state.nodeType = node.node;
        // 63 is all six flags together: 1 + 2 + 4 + 8 + 16 + 32.
        state.available = node.GetAvailable().value_or(63);
        state.tracked = node.IsTracked();
        // Replaces the identity that the struct starts with, so a rotation that isn't known shows
        // as all zeros. Unlike in TryGetRotation, the device's value is passed on without
        // normalizing.
        state.rotation = Quaternionf(0, 0, 0, 0);
        if (state.available & kXRNodeHasRotation)
            node.device->TryGetRotation(node.features[XRTrackedNode::kRotation], &state.rotation);
        // Place 1 is the rotation, which is no Vector3f and was read above. The empty place keeps
        // the index equal to the flag's bit and to the feature's place.
        Vector3f* const vectors[] = {&state.position,     nullptr,
                                     &state.velocity,     &state.angularVelocity,
                                     &state.acceleration, &state.angularAcceleration};
        for (uint32_t i = 0; i < std::size(vectors); ++i)
            if (vectors[i] && (state.available & 1U << i))
                node.device->TryGetAxis3D(node.features[i], vectors[i]);
    }
}
