/*
 * Fits the local file system to macOS, where the application is a bundle and the user's folders
 * lie under Library. The application's paths start from the bundle path that Host gives. If the
 * bundle has moved, opening for reading, Exists, IsFile and GetSize try again at its present
 * place. They rewrite the caller's entry for that, so later calls with it go to the new place
 * directly.
 */
#include "Runtime/Files/MacLocalFileSystem.h"

#include "Host/Paths.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/System/UserHomeFolder.h"

#include <cerrno>
#include <cstring>

/// Leads an entry of the bundle there. Returns false when the bundle is where it was.
static bool FollowMovedBundle(FileSystemEntry& entry)
{
    const std::string before = Host::GetBundlePath(), now = Host::GetPresentBundlePath();
    const core::string path(entry.Path());
    // The slash keeps a neighbour such as /Apps/Q.app2 from passing for a part of /Apps/Q.app.
    if (now == before || !path.starts_with((before + "/").c_str()))
        return false;
    // The rest keeps its leading slash: with the bundle moved from /Apps/Q.app to /Old/Q.app,
    // /Apps/Q.app/Contents/x becomes /Old/Q.app/Contents/x.
    entry.Set(core::string(now.c_str()) + path.substr(before.size()));
    return true;
}

bool MacLocalFileSystem::Open(FileSystemEntry& entry, FileMode mode, uint32_t options)
{
    // Only reading follows the bundle, and only after a not-found error; a refused file stays
    // refused.
    return LocalFileSystem::Open(entry, mode, options) ||
           (mode == kFileModeRead && entry.error == kFileErrorNotFound && FollowMovedBundle(entry) &&
            LocalFileSystem::Open(entry, mode, options));
}

bool MacLocalFileSystem::Exists(FileSystemEntry& entry)
{
    return LocalFileSystem::Exists(entry) || (FollowMovedBundle(entry) && LocalFileSystem::Exists(entry));
}

bool MacLocalFileSystem::IsFile(FileSystemEntry& entry)
{
    return LocalFileSystem::IsFile(entry) || (FollowMovedBundle(entry) && LocalFileSystem::IsFile(entry));
}

uint64_t MacLocalFileSystem::GetSize(FileSystemEntry& entry)
{
    const uint64_t size = LocalFileSystem::GetSize(entry);
    // A size of 0 may mean a missing file, hence the second look. An open file is measured by its
    // descriptor, so its 0 is final.
    return size == 0 && !entry.openHandle && FollowMovedBundle(entry) ? LocalFileSystem::GetSize(entry) : size;
}

bool MacLocalFileSystem::SetAttributes(FileSystemEntry& entry, uint32_t, uint32_t values)
{
    return Exists(entry) && !(values & kFileAttributeHidden);
}

bool MacLocalFileSystem::ResolveRealPath(FileSystemEntry& entry, FileSystemEntry& resolved)
{
    const core::string path(entry.Path());
    // Climbs to the nearest parent that exists, resolves that and puts the rest back. If /tmp
    // leads to /private/tmp, the missing /tmp/new/a.txt gives /private/tmp/new/a.txt. If no parent
    // resolves, the path is handed back as it came.
    for (core::string_ref there = path; !there.empty(); there = DeleteLastPathNameComponent(there))
        if (FileSystemEntry existing(there); LocalFileSystem::ResolveRealPath(existing, resolved))
        {
            if (there.size() < path.size())
                resolved.Set(AppendPathName(resolved.Path(), path.substr(there.size() + 1)));
            return true;
        }
    resolved.Set(path);
    return true;
}

core::string MacLocalFileSystem::GetApplicationPath()
{
    return core::string(Host::GetBundlePath().c_str());
}

core::string MacLocalFileSystem::GetApplicationFolder()
{
    return core::string(DeleteLastPathNameComponent(GetApplicationPath()));
}

core::string MacLocalFileSystem::GetApplicationDataFolder()
{
    return AppendPathName(GetApplicationPath(), "Contents");
}

core::string MacLocalFileSystem::GetManagedFolder()
{
    return AppendPathName(GetApplicationDataFolder(), "Managed");
}

core::string MacLocalFileSystem::GetExecutablePath()
{
    return core::string(Host::GetExecutablePath().c_str());
}

core::string MacLocalFileSystem::GetCachesFolder()
{
    // Only names the folder; unlike the inherited version, this one doesn't create it.
    return AppendPathName(GetUserHomeFolder(), "Library/Caches/quarn3d.QuarnEditor");
}

core::string MacLocalFileSystem::GetUserDataFolder()
{
    return AppendPathName(GetUserHomeFolder(), "Library/Quarn");
}

core::string MacLocalFileSystem::GetSharedDataFolder()
{
    return core::string(Host::GetSharedApplicationSupportFolder().c_str());
}

core::string MacLocalFileSystem::GetLastErrorText()
{
    char buffer[2048];
    return core::string(strerror_r(errno, buffer, sizeof(buffer)));
}
