#include "Runtime/Player/ApplicationInfo.h"

#include "Host/Bundle.h"
#include "Host/Paths.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <unistd.h>

static core::string GetBundleText(const char* key)
{
    static Host::Bundle s_Bundle(Host::GetBundlePath());
    if (s_Bundle.GetPath() != Host::GetBundlePath()) // tests move the player
        s_Bundle = Host::Bundle(Host::GetBundlePath());
    return core::string(Host::GetString(s_Bundle.GetInfo(), key).c_str());
}

core::string GetApplicationName()
{
    const core::string name = GetBundleText("CFBundleName");
    return name.empty() ? core::string("Quarn Player") : name;
}

core::string GetBundleIdentifier()
{
    return GetBundleText("CFBundleIdentifier");
}

core::string GetBuildNumber()
{
    return GetBundleText("CFBundleVersion");
}

core::string GetApplicationVersion()
{
    for (const char* key : {"CFBundleShortVersionString", "CFBundleVersion"})
        if (core::string version = GetBundleText(key); !version.empty())
            return version;
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    return settings ? settings->bundleVersion : core::string();
}

SandboxType GetSandboxType()
{
    // In a sandbox, the application sees neither of these.
    static const SandboxType s_Type =
        access("/private/var/lib/", F_OK) == 0 || access("/bin/bash", R_OK) == 0 ? kNotSandboxed : kSandboxed;
    return s_Type;
}
