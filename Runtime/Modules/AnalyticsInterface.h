#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class JSONWrite;

/// Here the engine's modules and scripts hand in events for the game's statistics. Any answer but 0 means that an event
/// was accepted. Any thread may call it.
class AnalyticsInterface
{
public:
    /// Tells that somebody uses a part of the engine that is worth counting.
    virtual int32_t SendApiUsage(const core::string& apiName) = 0;

    /// An event with the fields that were written into `parameters`.
    virtual int32_t SendEvent(const core::string& name, JSONWrite& parameters, uint32_t version,
                              const core::string& prefix) = 0;
    int32_t SendEvent(const core::string& name, JSONWrite& parameters) { return SendEvent(name, parameters, 1, {}); }

    /// Does the same with the fields as text. Text that is no JSON is refused.
    virtual int32_t SendEventJson(const core::string& name, const core::string& json, uint32_t version,
                                  const core::string& prefix) = 0;
    int32_t SendEventJson(const core::string& name, const core::string& json)
    {
        return SendEventJson(name, json, 1, {});
    }

    /// Allows so many events of this name an hour, with so many items each. Returns false when that is refused.
    virtual bool RegisterEventWithLimit(const core::string& name, uint32_t maxEventPerHour, uint32_t maxItems,
                                        const core::string& vendorKey, uint32_t version, const core::string& prefix,
                                        const core::string& assemblyInfo) = 0;

    /// Whether a package of the game has taken the statistics over.
    virtual bool IsExternalAnalyticsEnabled() = 0;
    virtual void SetExternalAnalyticsEnabled(bool isEnabled) = 0;

protected:
    ~AnalyticsInterface() = default;
};

/// Does nothing in games without statistics:
///
///     JSONWrite parameters;
///     parameters.Transfer(id, "subsystem");
///     SendAnalyticsEvent("SubsystemStart", parameters);
inline int32_t SendAnalyticsEvent(const core::string& name, JSONWrite& parameters)
{
    AnalyticsInterface* const analytics = GetAnalyticsInterface();
    return analytics ? analytics->SendEvent(name, parameters) : 0;
}
