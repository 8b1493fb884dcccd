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

/// The functions that get the reports of a device. Each may be empty.
struct TrackingReports
{
    std::function<void(int32_t button, bool isDown)> onButton;
    std::function<void(std::span<const double> channels)> onChannels;
    std::function<void(int32_t sensor, const double (&position)[3], const double (&rotation)[4])> onSensor;
};

/// A device on a server. It is connected once the server has answered.
class TrackingDevice
{
public:
    virtual ~TrackingDevice() = default;

    /// Calls the functions with all reports that have arrived.
    virtual void Update() = 0;
    virtual bool IsConnected() const = 0;
};

/// Gets reports from servers of tracking hardware, such as wands, gloves and cameras that follow markers. This machine
/// has no such kit, so Get returns null. Tests bring their own.
class TrackingKit
{
public:
    static TrackingKit* Get() { return s_TrackingKit; }
    static void Override(TrackingKit* other) { s_TrackingKit = other; }

    /// Opens a device by its name, "device@server". Never returns null.
    virtual std::unique_ptr<TrackingDevice> Open(TrackingDeviceKind kind, const std::string& name,
                                                 TrackingReports reports) = 0;

protected:
    ~TrackingKit() = default;

private:
    static inline TrackingKit* s_TrackingKit = nullptr;
};
} // namespace Host
