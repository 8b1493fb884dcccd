#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace Host::Gpu
{
/// Calls back each time that a screen shows a new picture, on a thread of its own.
///
///     link = DisplayLink::Start(screenID, [] { ... });
///
/// Destroying it stops the calls, and waits until one that is under way has returned.
class DisplayLink
{
public:
    static std::unique_ptr<DisplayLink> Start(uint32_t display, std::function<void()> onRefresh);
    virtual ~DisplayLink() = default;

    virtual void SetDisplay(uint32_t display) = 0;
    /// Seconds between two pictures.
    virtual double GetRefreshPeriod() const = 0;
};
} // namespace Host::Gpu
