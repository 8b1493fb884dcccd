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

/// The last character stays, whatever it is: existing folders were named so, with underscores for letters like "ü".
static core::string SanitizePathComponent(core::string name, bool keepsAllLetters)
{
    size_t last = name.size();
    while (last > 0 && (name[--last] & 0xC0) == 0x80) // scripts can't name a folder that ends in half a letter
        ;
    for (size_t i = 0; i < last; ++i)
    {
        const auto character = static_cast<unsigned char>(name[i]);
        if (character > 127 ? !keepsAllLetters : !(isalnum(character) || isspace(character)))
            name[i] = '_';
    }
    return name;
}

static core::string ResolveUserFolder(const core::string& base)
{
    if (base.empty())
        return {};
    const auto nameAfterGame = [&](bool keepsAllLetters)
    {
        const PlayerSettings& settings = GetPlayerSettings();
        return AppendPathName(AppendPathName(base, SanitizePathComponent(settings.companyName, keepsAllLetters)),
                              SanitizePathComponent(settings.productName, keepsAllLetters));
    };
    const core::string old = nameAfterGame(false);
    if (IsDirectoryCreated(old))
        return old;
    const core::string identifier = GetBundleIdentifier();
    // never one folder for all games
    const core::string own = identifier.empty() ? nameAfterGame(true) : AppendPathName(base, identifier);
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
