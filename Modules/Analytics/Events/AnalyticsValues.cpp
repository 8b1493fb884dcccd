/*
 * Turns the remembered values into one line of JSON and back. Read and Write have to use the same
 * member names, since a name that differs on one side would lose its value between two runs. The
 * registered events form a nested object with one number for each name.
 */
#include "Modules/Analytics/Events/AnalyticsValues.h"

#include "Modules/Analytics/Events/ReadNamedValues.h"
#include "Runtime/Serialize/JSONWrite.h"

void AnalyticsValues::Reset()
{
    configETag.clear();
    appInfoHash = 0;
    isAppInstalled = false;
}

void AnalyticsValues::Read(JSONRead& reader)
{
    reader.Transfer(configETag, "config_etag");
    reader.Transfer(appInfoHash, "app_info_hash");
    reader.Transfer(isAppInstalled, "app_installed");
    reader.Transfer(engineVersion, "engine_ver");
    reader.Transfer(appVersion, "app_ver");
    ReadNamedValues(reader, registeredEvents, "registered_events");
}

void AnalyticsValues::Write(JSONWrite& writer) const
{
    writer.Transfer(configETag, "config_etag");
    writer.Transfer(appInfoHash, "app_info_hash");
    writer.Transfer(isAppInstalled, "app_installed");
    writer.Transfer(engineVersion, "engine_ver");
    writer.Transfer(appVersion, "app_ver");
    writer.BeginField("registered_events");
    for (const auto& [name, number] : registeredEvents)
        writer.Transfer(number, name.c_str());
    writer.EndField();
}

bool LoadAnalyticsValues(AnalyticsValues& values, core::string_ref text)
{
    if (text.empty())
        return false;
    JSONRead reader(text);
    // Text that can't be parsed leaves the values as they were, yet the result is still true: it
    // only tells that there was some text.
    if (!reader.GetErrorText())
        values.Read(reader);
    return true;
}

void SaveAnalyticsValues(const AnalyticsValues& values, core::string& text)
{
    JSONWrite writer;
    values.Write(writer);
    writer.OutputToString(text, false);
}
