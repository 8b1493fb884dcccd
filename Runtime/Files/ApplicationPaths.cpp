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

/// Underscores stand for all but ASCII letters and digits. The last byte stays, whatever it is.
static core::string SanitizePathComponent(core::string name, bool keepsForeignLetters = false)
{
    for (size_t i = 0; i + 1 < name.size(); ++i)
        if (IsForeign(name[i]) ? !keepsForeignLetters : !(isalnum(name[i]) || isspace(name[i])))
            name[i] = '_';
    return name;
}

/// As existing folders are called. Scripts read half a letter at the end as U+FFFD, and have saved there.
static core::string GetOldFolderName(const core::string& name)
{
    core::string folder = SanitizePathComponent(name);
    if (!folder.empty() && IsForeign(folder.back()))
    {
        folder.pop_back();
        folder += "\uFFFD";
    }
    return folder;
}

/// The same, unless that ends in half a letter, or is little but underscores, which would do for several games.
static core::string GetNewFolderName(const core::string& name)
{
    const auto foreign = size_t(std::count_if(name.begin(), name.end(), &IsForeign));
    return SanitizePathComponent(name, foreign > name.size() / 2 || (foreign > 0 && IsForeign(name.back())));
}

static core::string ResolveUserFolder(const core::string& base)
{
    if (base.empty())
        return {};
    const auto nameAfterGame = [&](core::string (*getFolderName)(const core::string&))
    {
        const PlayerSettings& settings = GetPlayerSettings();
        return AppendPathName(AppendPathName(base, getFolderName(settings.companyName)),
                              getFolderName(settings.productName));
    };
    const core::string old = nameAfterGame(&GetOldFolderName);
    if (IsDirectoryCreated(old))
        return old;
    const core::string identifier = GetBundleIdentifier();
    const core::string own = identifier.empty() ? nameAfterGame(&GetNewFolderName) // never one folder for all games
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
