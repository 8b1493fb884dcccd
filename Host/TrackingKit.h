#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>

namespace Host
{
enum class TrackingDeviceKind
{
    Buttons,
    Axes,
    Tracker
};

/// The reports of a device. Each function may be empty.
struct TrackingReports
{
    std::function<void(int32_t button, bool isDown)> onButton;
    std::function<void(std::span<const double> channels)> onChannels;
    std::function<void(int32_t sensor, const double (&position)[3], const double (&rotation)[4])> onSensor;
};

/// A device on a server, or what will be one once the server answers.
class TrackingDevice
{
public:
    virtual ~TrackingDevice() = default;

    /// Hands over what has arrived.
    virtual void Update() = 0;
    virtual bool IsConnected() const = 0;
};

/// Hears from servers of tracking hardware: wands, gloves, cameras that see markers. This machine has no such kit, so
/// that the engine gets null. Tests give it one.
class TrackingKit
{
public:
    static TrackingKit* Get() { return s_TrackingKit; }
    static void Override(TrackingKit* other) { s_TrackingKit = other; }

    /// The name is "device@server". Never null.
    virtual std::unique_ptr<TrackingDevice> Open(TrackingDeviceKind kind, const std::string& name,
                                                 TrackingReports reports) = 0;

protected:
    ~TrackingKit() = default;

private:
    static inline TrackingKit* s_TrackingKit = nullptr;
};
} // namespace Host
