#include "Runtime/Files/ApplicationPaths.h"

#include "Host/Paths.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/BundleCache/CacheFolders.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/System/UserHomeFolder.h"

#include <cctype>
#include <cstdlib>

/// The last character stays, whatever it is: existing folders were named so.
static core::string SanitizePathComponent(core::string name)
{
    for (size_t i = 0; i + 1 < name.size(); ++i)
    {
        const auto character = static_cast<unsigned char>(name[i]);
        if (character > 127 || !(isalnum(character) || isspace(character)))
            name[i] = '_';
    }
    return name;
}

static core::string ResolveUserFolder(const core::string& base)
{
    if (base.empty())
        return {};
    const PlayerSettings& settings = GetPlayerSettings();
    const core::string named = AppendPathName(AppendPathName(base, SanitizePathComponent(settings.companyName)),
                                              SanitizePathComponent(settings.productName));
    if (IsDirectoryCreated(named))
        return named;
    const core::string identifier = GetBundleIdentifier();
    const core::string own = identifier.empty() ? named : AppendPathName(base, identifier); // never one for all games
    return IsDirectoryCreated(own) || CreateDirectoryRecursive(own) ? own : core::string();
}

core::string GetAppDataPath()
{
    return AppendPathName(GetApplicationPath(), "Contents");
}

core::string GetStreamingAssetsPath()
{
    return AppendPathName(GetDataFolder(), "StreamingAssets");
}

core::string GetPersistentDataPath()
{
    const core::string home = GetUserHomeFolder();
    return home.empty() ? home : ResolveUserFolder(AppendPathName(home, "Library/Application Support"));
}

core::string GetTemporaryCachePath()
{
    const char* folder = getenv("TMPDIR");
    return ResolveUserFolder(folder ? folder : Host::GetTemporaryFolder().c_str());
}

core::string GetDefaultCacheFolderName()
{
    const PlayerSettings& settings = GetPlayerSettings();
    const core::string name = AppendPathName("Quarn", settings.companyName + "_" + settings.productName);
    const core::string ofBundle = GetBundleIdentifier();
    return ofBundle.empty() || IsDirectoryCreated(GetCachesFolder(name)) ? name : ofBundle;
}
