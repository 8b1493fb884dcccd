#include "Modules/ClusterInput/ClusterInputRemoteTable.h"

#include "Runtime/Core/Format.h"

#include <algorithm>

std::unique_ptr<ClusterInputRemoteTable::Remote> ClusterInputRemoteTable::Open(const ClusterInput& input)
{
    auto remote = std::make_unique<Remote>();
    Host::TrackingKit* const kit = Host::TrackingKit::Get();
    if (!kit)
        return remote;
    Remote& values = *remote;
    Host::TrackingReports reports;
    reports.onButton = [&values](int32_t button, bool isDown)
    {
        if (button >= 0 && button < kCount)
            values.buttons[button] = isDown;
    };
    reports.onChannels = [&values](std::span<const double> channels)
    { std::ranges::copy(channels.first(std::min(channels.size(), size_t(kCount))), values.channels); };
    reports.onSensor = [&values](int32_t sensor, const double(&position)[3], const double(&rotation)[4])
    {
        if (sensor >= 0 && sensor < kCount)
            values.sensors[sensor] = {
                Vector3f(float(position[0]), float(position[1]), float(position[2])),
                Quaternionf(float(rotation[0]), float(rotation[1]), float(rotation[2]), float(rotation[3]))};
    };
    constexpr Host::TrackingDeviceKind kKinds[] = {Host::TrackingDeviceKind::Buttons, Host::TrackingDeviceKind::Axes,
                                                   Host::TrackingDeviceKind::Tracker};
    remote->device =
        kit->Open(kKinds[input.m_Type],
                  core::Format("%s@%s", input.m_DeviceName.c_str(), input.m_ServerUrl.c_str()).c_str(), reports);
    return remote;
}

const ClusterInputRemoteTable::Remote* ClusterInputRemoteTable::FindOrOpen(ClusterInput& input)
{
    constexpr const char* kKeyWords[] = {"button", "axis", "tracker"};
    if (input.remoteKey.empty())
        input.remoteKey = core::Format("%s%s", kKeyWords[input.m_Type], input.m_DeviceName.c_str());
    if (input.m_ServerUrl.empty())
        return nullptr;
    std::unique_ptr<Remote>& remote = m_Remotes[input.remoteKey];
    if (!remote)
        remote = Open(input);
    return remote.get();
}

void ClusterInputRemoteTable::Update(ClusterInput& input)
{
    if (input.m_Type < kClusterButton || input.m_Type > kClusterTracker)
        return;
    const Remote* const remote = FindOrOpen(input);
    const bool isThere = remote && input.m_Index >= 0 && input.m_Index < kCount;
    switch (input.m_Type)
    {
    case kClusterButton:
        input.isDown = isThere && remote->buttons[input.m_Index];
        break;
    case kClusterAxis:
        input.axis = isThere ? remote->channels[input.m_Index] : 0;
        break;
    case kClusterTracker:
        input.position = isThere ? remote->sensors[input.m_Index].position : Vector3f::kZero;
        input.rotation = isThere ? remote->sensors[input.m_Index].rotation : Quaternionf::kIdentity;
        break;
    }
}

void ClusterInputRemoteTable::UpdateDevices()
{
    for (const auto& [key, remote] : m_Remotes)
        if (remote->device)
            remote->device->Update();
}

bool ClusterInputRemoteTable::IsConnected(const ClusterInput& input) const
{
    const auto found = m_Remotes.find(input.remoteKey);
    return found != m_Remotes.end() && found->second->device && found->second->device->IsConnected();
}
