/*
 * Logs a warning for each preloaded plug-in that the build settings list and loads none; without
 * settings it does nothing.
 */
#include "Runtime/Mono/NativePluginLoader.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/BuildSettings.h"

void LoadPreloadedPlugins()
{
    // Provisional: there are no native plug-ins yet.
    if (const BuildSettings* settings = GetBuildSettingsPtr())
        for (const core::string& name : settings->preloadedPlugins)
            LogWarning("Plugins: Couldn't open %s, error: native plug-ins are not supported", name.c_str());
}
