#pragma once

#include "Host/TrackingKit.h"
#include "Modules/ClusterInput/ClusterInput.h"

#include <map>
#include <memory>

/// The devices that inputs are bound to, with what they have reported last. They stay until the engine ends.
class ClusterInputRemoteTable
{
public:
    /// Brings the input's values up to date. Those of a device that isn't there are zero.
    void Update(ClusterInput& input);
    /// Makes all devices report. Inputs get the reports with their next update.
    void UpdateDevices();
    bool IsConnected(const ClusterInput& input) const;

private:
    static constexpr int32_t kCount = 32; // of each kind, for each device

    struct Sensor
    {
        Vector3f position = Vector3f::kZero;
        Quaternionf rotation = Quaternionf(0, 0, 0, 0);
    };
    struct Remote
    {
        bool buttons[kCount] = {};
        float channels[kCount] = {};
        Sensor sensors[kCount];
        std::unique_ptr<Host::TrackingDevice> device; // null without a kit
    };

    const Remote* FindOrOpen(ClusterInput& input);
    static std::unique_ptr<Remote> Open(const ClusterInput& input);

    std::map<core::string, std::unique_ptr<Remote>> m_Remotes; // by kind and device name, whatever the server
};
