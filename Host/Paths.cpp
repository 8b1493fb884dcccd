/*
 * Derives the bundle's place from the executable's path, which comes from /proc/self/exe unless an
 * override is set. GetExecutablePath and GetBundlePath use the link as it was first read, while
 * GetPresentBundlePath reads it anew and so follows a game that was moved. The home folder is
 * taken from HOME, or else from the user database.
 */
#include "Host/Paths.h"

#include <cstdlib>
#include <filesystem>
#include <pwd.h>
#include <unistd.h>

namespace
{
constinit std::string s_ExecutableOverride;

std::string FindExecutable()
{
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

std::string GetBundleOf(const std::filesystem::path& executable)
{
    const std::filesystem::path folder = executable.parent_path();
    const std::filesystem::path contents = folder.parent_path();
    // Both names must match: /games/Sample.app/Contents/MacOS/Sample gives /games/Sample.app,
    // while /opt/sample/run gives its folder, /opt/sample.
    const bool isBundle = folder.filename() == "MacOS" && contents.filename() == "Contents";
    return isBundle ? contents.parent_path().string() : folder.string();
}
} // namespace

std::string Host::GetExecutablePath()
{
    // Read once: when the file is replaced while the game runs, the link no longer names it.
    static const std::string s_Executable = FindExecutable();
    return s_ExecutableOverride.empty() ? s_Executable : s_ExecutableOverride;
}

std::string Host::GetBundlePath()
{
    return GetBundleOf(GetExecutablePath());
}

std::string Host::GetPresentBundlePath()
{
    return GetBundleOf(s_ExecutableOverride.empty() ? FindExecutable() : s_ExecutableOverride);
}

std::string Host::GetHomeFolder()
{
    if (const char* home = getenv("HOME"))
        return home;
    const passwd* user = getpwuid(getuid());
    return user ? user->pw_dir : "";
}

std::string Host::GetTemporaryFolder()
{
    return "/tmp";
}

std::string Host::GetSharedApplicationSupportFolder()
{
    return "/usr/local/share";
}

void Host::OverrideExecutablePath(std::string path)
{
    s_ExecutableOverride = std::move(path);
}
