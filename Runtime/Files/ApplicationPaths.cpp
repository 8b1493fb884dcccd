#include "Runtime/Files/ApplicationPaths.h"

#include "Host/Paths.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/BundleCache/CacheFolders.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/System/UserHomeFolder.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

static bool IsForeign(char character)
{
    return (character & 0x80) != 0; // a part of a letter such as "ü"
}

/// Underscores stand for all but letters, digits and spaces. The last byte stays, whatever it is.
static core::string GetFolderName(core::string name)
{
    for (size_t i = 0; i + 1 < name.size(); ++i)
        if (!IsForeign(name[i]) && !isalnum(name[i]) && !isspace(name[i]))
            name[i] = '_';
    return name;
}

/// As existing folders are called: with underscores for foreign letters, too. Scripts read half a letter at the end as
/// U+FFFD, and have saved there.
static core::string GetOldFolderName(const core::string& name)
{
    core::string folder = GetFolderName(name);
    if (folder.empty())
        return folder;
    std::replace_if(folder.begin(), folder.end() - 1, &IsForeign, '_');
    if (IsForeign(folder.back()))
        folder.replace(folder.size() - 1, 1, "\uFFFD");
    return folder;
}

static core::string ResolveUserFolder(const core::string& base)
{
    if (base.empty())
        return {};
    const auto nameAfterGame = [&](auto getFolderName)
    {
        const PlayerSettings& settings = GetPlayerSettings();
        return AppendPathName(AppendPathName(base, getFolderName(settings.companyName)),
                              getFolderName(settings.productName));
    };
    const core::string old = nameAfterGame(&GetOldFolderName);
    if (IsDirectoryCreated(old))
        return old;
    const core::string identifier = GetBundleIdentifier();
    const core::string own = identifier.empty() ? nameAfterGame(&GetFolderName) // never one folder for all games
                                                : AppendPathName(base, identifier);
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
