#pragma once

#include "Runtime/Core/String.h"

#include <functional>
#include <map>

class JSONRead;
class JSONWrite;

/// What the statistics remember from one run of the game to the next, as a line of JSON:
///
///     AnalyticsValues values;
///     LoadAnalyticsValues(values, storedText);
struct AnalyticsValues
{
    /// Resets everything but the versions and the registered events.
    void Reset();

    void Read(JSONRead& reader); ///< what the text leaves out keeps its value
    void Write(JSONWrite& writer) const;

    core::string configETag;
    core::string engineVersion;
    core::string appVersion;
    uint32_t appInfoHash = 0;
    bool isAppInstalled = false; ///< "appInstall" has been sent
    std::map<core::string, uint32_t, std::less<>> registeredEvents;
};

/// Returns false if the text is empty.
bool LoadAnalyticsValues(AnalyticsValues& values, core::string_ref text);
void SaveAnalyticsValues(const AnalyticsValues& values, core::string& text);
