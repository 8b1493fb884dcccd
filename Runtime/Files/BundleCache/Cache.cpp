/*
 * Keeps versions of asset bundles as folders below one path, with an index that runs from the
 * least recently used to the latest. A thread fills the index from the disk; until it is done, a
 * writable cache can still find versions, because it looks them up in their folders, while a
 * read-only one relies on the index. Space is made, and old versions are cleared, from the front
 * of the index. Players that share the folder respect each other through a lock file in each
 * version in use, and deleting a version is refused while another holds it. The mutex guards the
 * index and the table of versions in use.
 */
#include "Runtime/Files/BundleCache/Cache.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/BundleCache/CacheFolders.h"
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

using core::string;
using core::string_ref;

std::atomic<uint32_t> Cache::s_NextHandle;

namespace
{
int64_t Now()
{
    return DateTime::Now().ToUnixSeconds();
}

/// Names of what lies in a folder, sorted: what is used in the same second is deleted in this order.
struct FolderContents
{
    // An empty path stands for no folder, as GetVersionFolder and GetBundleFolder return it, and
    // gives no contents.
    explicit FolderContents(string_ref folder)
    {
        if (!folder.empty())
            GetFileSystem()->Enumerate(ResolvePath(folder), found);
        std::sort(found.begin(), found.end(),
                  [](const FileEntryInfo& a, const FileEntryInfo& b) { return a.path < b.path; });
    }

    dynamic_array<FileEntryInfo> found{kMemCachingManager};
};

/// A URL can't be the name of a folder.
string_ref WithoutURL(string_ref path, int componentCount)
{
    if (!core::HasURLScheme(path))
        return path;
    const string_ref above = DeleteLastPathNameComponents(path, componentCount);
    // Keeps the end of the URL. If it ends in data/level1/abc, a count of 2 keeps the part with
    // level1/abc, bundle and version, and a count of 1 only that with abc.
    return path.substr(above.size());
}

// Returns true when the folder is gone, even if it was never there, so that the caller can drop it
// from the index. False means that the version must stay there.
bool DeleteVersionFolder(string_ref folder)
{
    if (folder.empty())
        return false;
    FileSystemEntry entry(ResolvePath(folder));
    if (!entry.Exists())
        return true;
    if (entry.IsLocked())
        return false;
    // Nobody can take up the version from here on. A full disk may refuse the file: then nobody else can make it
    // either.
    FileSystemEntry lock(AppendPathName(entry.Path(), kCacheLockFile));
    if (!lock.Lock(kFileLockExclusive) && lock.Exists())
        return false;
    // Should the process end in the middle of this, what remains is no version.
    FileSystemEntry(AppendPathName(entry.Path(), kCacheInfoFile)).Delete(false);
    const bool isDeleted = entry.Delete(kRecursive);
    lock.Lock(kFileUnlock);
    return isDeleted;
}
} // namespace

Cache::Cache(string_ref path, bool isReadOnly) : m_IsReadOnly(isReadOnly), m_Path(path, kMemCachingManager) {}

Cache::~Cache()
{
    // The thread works with the members of this object, so it must end before they go.
    m_IndexThread.WaitForExit(Thread::kSignalQuit);
    // Each call takes one off the count, so a version that was locked three times takes three
    // turns. The name is copied, as the last of them erases the entry that holds it.
    while (!m_InUse.empty())
        UnlockVersion(string(m_InUse.begin()->first));
}

void Cache::Release()
{
    if (--m_ReferenceCount != 0)
        return;
    // Destroyed by hand, and the memory returned under the label of the caching manager. Nothing
    // may touch the cache after this.
    this->~Cache();
    FreeWithLabel(this, kMemCachingManager);
}

// --- Reading the folder ---

void Cache::StartIndexing()
{
    // Must be set before the thread runs, or it could overwrite the true with which ReadIndex
    // ends.
    m_IsReady = false;
    m_IndexThread.SetName("ReadCacheIndex");
    m_IndexThread.Run(&Cache::ReadIndex, this);
    if (m_IsReadOnly)
        IndexManifests();
}

void* Cache::ReadIndex(void* userData)
{
    Cache& cache = *static_cast<Cache*>(userData);
    cache.ScanFolder(cache.m_Path);
    // Comes after the scan, because it writes down the time of the oldest version in the index.
    cache.WriteInfo();
    cache.m_IsReady = true;
    return nullptr;
}

/// A folder without others could be a version, or what is left of one.
void Cache::ScanFolder(const string& folder)
{
    bool hasSubfolders = false;
    for (const FileEntryInfo& info : FolderContents(folder).found)
    {
        if (m_IndexThread.ShouldQuit())
            return;
        if (!info.isDirectory)
            continue;
        hasSubfolders = true;
        // Built from the given folder and not from the path that was found, which lies under the
        // resolved path. Lookups compare text, and GetVersionFolder makes paths that begin with
        // m_Path.
        ScanFolder(AppendPathName(folder, GetLastPathNameComponent(info.path)));
    }
    // An empty cache has no subfolders either, but its own folder must not be taken for a version,
    // which could be deleted as expired.
    if (!hasSubfolders && folder != m_Path)
        AddEntry(folder);
}

void Cache::IndexManifests()
{
    for (const FileEntryInfo& info : FolderContents(m_Path).found)
    {
        string text(kMemTempAlloc);
        if (info.isDirectory || info.isHidden || GetPathNameExtension(info.path) != "manifest" ||
            !ReadTextFile(text, info.path))
            continue;
        const string_ref hash = ParseManifestHash(text.c_str()); // what stands behind a NUL is no text
        const string_ref bundle = DeletePathNameExtension(info.path);
        // The file level1.manifest describes the bundle level1 beside it. Without a hash or
        // without that bundle there is no version to offer.
        if (hash.empty() || !IsFileCreated(bundle))
            continue;
        // This folder need not exist. It is the key under which LookupVersion searches, and the
        // entry names the bundle itself as the data file.
        const string folder = GetVersionFolder(GetVersionFolderName(bundle, "", StringToHash128(hash)));
        Mutex::AutoLock lock(m_Mutex);
        m_Index.Add({folder, GetFileLength(bundle), 0, string(bundle)});
    }
}

void Cache::AddEntry(string_ref folder)
{
    uint64_t size = 0;
    for (const FileEntryInfo& info : FolderContents(folder).found)
        size += info.isDirectory ? 0 : FileSystemEntry(info.path).GetSize();
    VersionInfo info;
    ReadVersionInfoFile(folder, info);
    // With a delay of 100, at time 1000, a version last used at 899 has expired and one used at
    // 900 has not. A time of 0 counts as unknown and doesn't expire.
    const bool isExpired = info.lastUsed > 0 && info.lastUsed < Now() - m_ExpirationDelay;

    Mutex::AutoLock lock(m_Mutex);
    if (isExpired && !m_IsReadOnly)
        DeleteVersionFolder(folder);
    // Looks at the disk again, since the deletion may have been refused for a version in use,
    // which still takes up space. A folder without any bytes is not counted as a version.
    if (size > 0 && IsDirectoryCreated(folder))
        m_Index.Add({string(folder), size, info.lastUsed});
}

/// A cache that is opened now and then never expires as a whole.
void Cache::WriteInfo()
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_IsReadOnly || m_Path.empty() || !IsDirectoryCreated(m_Path))
        return;
    WriteCacheInfoFile(m_Path, Now() + m_ExpirationDelay, m_Index.empty() ? 0 : m_Index.begin()->lastUsed);
}

// --- Space ---

int64_t Cache::GetAllowanceLeft() const
{
    // A cache may hold more than its maximum, for example after that was lowered. With 120 used of
    // 100 the result is 0 and not -20, which GetSpaceFree would turn into a huge unsigned number.
    const int64_t used = GetUsedBytes(), maximum = std::max(m_MaximumAvailableDiskSpace.load(), used);
    return maximum - used;
}

uint64_t Cache::GetDiskSpaceFree() const
{
    // The folder appears with the first bundle.
    string folder = ResolvePath(m_Path);
    while (!folder.empty() && !IsDirectoryCreated(folder))
        folder = string(DeleteLastPathNameComponent(folder));
    uint64_t bytes;
    const bool isKnown = GetFileSystem()->GetLocalFileSystem().GetAvailableDiskSpace(folder.c_str(), bytes);
    // If the disk doesn't tell, only the allowance limits the cache.
    return isKnown ? bytes : std::numeric_limits<uint64_t>::max();
}

uint64_t Cache::GetSpaceFree() const
{
    return std::min<uint64_t>(GetAllowanceLeft(), GetDiskSpaceFree());
}

bool Cache::FreeSpaceFor(uint64_t bytes, uint64_t promised)
{
    Mutex::AutoLock lock(m_Mutex);
    uint64_t onDisk = GetDiskSpaceFree();
    // What is promised to others can't be used here. Taking off at most what there is keeps the
    // unsigned number from wrapping round.
    onDisk -= std::min(onDisk, promised);
    const uint64_t allowed = m_MaximumAvailableDiskSpace, used = GetUsedBytes();
    // With 30 bytes free on the disk and 50 used, 70 may fit after deleting, but 90 can't, as 90 -
    // 30 is more than 50. The comparison before the subtraction keeps it from wrapping round.
    if (bytes > allowed || (bytes > onDisk && bytes - onDisk > used))
        return false; // not even an empty cache has so much: nothing is deleted for that
    const auto isEnough = [&] { return std::min<uint64_t>(GetAllowanceLeft(), onDisk) >= bytes; };
    for (auto version = m_Index.begin(); !isEnough() && !m_IsReadOnly && version != m_Index.end();)
    {
        // A copy, because the entry is removed before the folders above it are cleaned up.
        const string folder = version->folder;
        const bool wasThere = IsDirectoryCreated(folder); // else another player has deleted it
        if (!DeleteVersionFolder(folder))
        {
            // The version is in use or can't be deleted: it stays, and the next older one is
            // tried.
            ++version;
            continue;
        }
        // Added by hand, as the disk is asked only once. What another player had deleted before
        // was already free then, so counting it would promise too much.
        if (wasThere)
            onDisk += version->size;
        version = m_Index.Remove(version);
        DeleteEmptyBundleFolders(folder);
    }
    return isEnough();
}

void Cache::SetExpirationDelay(int32_t seconds)
{
    if (seconds > kMaximumExpirationDelay)
        LogError("Cache expiration may not be higher then %d", kMaximumExpirationDelay);
    m_ExpirationDelay = std::min(seconds, kMaximumExpirationDelay);
    // The time at which the whole cache expires depends on the delay, so it is written again at
    // once.
    WriteInfo();
}

// --- Versions ---

string Cache::GetVersionFolder(string_ref name) const
{
    const string inside = GetPathInside(WithoutURL(name, 2));
    return inside.empty() || m_Path.empty() ? string() : AppendPathName(m_Path, inside);
}

/// Returns an empty text when the name leads out of the cache, or names none of its bundles.
string Cache::GetBundleFolder(string_ref name) const
{
    const string inside = name.ends_with("/") ? string() : GetPathInside(WithoutURL(name, 1));
    return inside.empty() || m_Path.empty() ? string() : AppendPathName(m_Path, inside);
}

bool Cache::LookupVersion(string_ref name, FoundVersion& found) const
{
    const string folder = GetVersionFolder(name);
    if (folder.empty())
        return false;

    VersionInfo info;
    if (!m_IsReadOnly)
    {
        // The info file makes a folder a version. DeleteVersionFolder deletes it first, so the
        // remains of a deletion are not found here.
        if (!ReadVersionInfoFile(folder, info))
            return false;
        found = {folder, AppendPathName(folder, kCacheDataFile), std::move(info.files)};
        return true;
    }
    Mutex::AutoLock lock(m_Mutex);
    const CacheIndexEntry* version = m_Index.Find(folder);
    if (!version)
        return false;
    // The folder is left empty on purpose for the caller: MarkEntryUsed and LockVersion refuse an
    // empty one, so nothing is written into a read-only cache.
    found = {"", version->dataFile.empty() ? AppendPathName(folder, kCacheDataFile) : version->dataFile, {}};
    return true;
}

bool Cache::MarkEntryUsed(string_ref folder, const dynamic_array<string>& files)
{
    const int64_t now = Now();
    if (folder.empty() || !WriteVersionInfoFile(folder, {now, files}))
        return false;
    Mutex::AutoLock lock(m_Mutex);
    if (const CacheIndexEntry* found = m_Index.Find(folder))
    {
        // Changed as a copy and added again, because the new time gives the entry another place in
        // the order of the index.
        CacheIndexEntry version = *found;
        version.lastUsed = now;
        m_Index.Add(std::move(version));
    }
    return true;
}

bool Cache::LockVersion(string_ref folder)
{
    if (folder.empty())
        return false;
    Mutex::AutoLock lock(m_Mutex);
    // Only the first use in this process locks the file. Later ones find the entry and just raise
    // its count.
    const auto [place, isNew] =
        m_InUse.try_emplace(string(folder), AppendPathName(ResolvePath(folder), kCacheLockFile));
    FileSystemEntry& lockFile = place->second.file;
    ++place->second.count;
    // The lock is shared: every player that uses the version holds one. The last one deletes the file, which may happen
    // between opening and locking it. That hardly happens twice: a file that never exists is on a broken disk.
    constexpr int kMostAttempts = 100;
    for (int i = 0; isNew && i < kMostAttempts && lockFile.Lock(kFileLockShared) && !lockFile.Exists(); ++i)
        lockFile.Lock(kFileUnlock);
    // The entry and its count remain even if this is false, until UnlockVersion takes them back.
    return lockFile.openHandle != nullptr;
}

bool Cache::UnlockVersion(string_ref folder)
{
    Mutex::AutoLock lock(m_Mutex);
    const auto found = m_InUse.find(string(folder));
    if (found == m_InUse.end())
        return false;
    if (--found->second.count != 0)
        return true;
    FileSystemEntry& lockFile = found->second.file;
    // Refused, and let go of, while other players use the version.
    if (lockFile.openHandle && lockFile.Lock(kFileLockExclusive))
    {
        // Deleted while the exclusive lock is held. A player who has opened the file meanwhile
        // gets its lock afterwards, sees that the file is gone, and tries again in LockVersion.
        lockFile.Delete();
        lockFile.Lock(kFileUnlock);
    }
    m_InUse.erase(found);
    return true;
}

bool Cache::DeleteVersion(string_ref folder)
{
    Mutex::AutoLock lock(m_Mutex);
    if (!DeleteVersionFolder(folder))
        return false;
    // Only after the folder is gone, so that a version whose deletion was refused still counts as
    // used space.
    m_Index.Remove(folder);
    return true;
}

/// A bundle may lie in folders of its own, "Bundles/level1".
void Cache::DeleteEmptyBundleFolders(string_ref deletedVersion) const
{
    string_ref folder = DeleteLastPathNameComponent(deletedVersion);
    // After Bundles/level1/abc was deleted, this tries level1 and then Bundles. It stops at the
    // first folder that stays, and never goes up to the cache's own folder.
    while (folder.size() > m_Path.size() && DeleteFolderIfNoSubfolders(folder))
        folder = DeleteLastPathNameComponent(folder);
}

// --- Clearing ---

bool Cache::ClearCache()
{
    // Must be read before the wait: a thread that is told to quit leaves its scan unfinished but
    // still sets m_IsReady on its way out.
    const bool wasReady = m_IsReady;
    m_IndexThread.WaitForExit(Thread::kSignalQuit);
    if (DeleteEverything())
        return true;
    if (!wasReady)
        StartIndexing(); // again: there is still something to know
    return false;
}

bool Cache::DeleteEverything()
{
    Mutex::AutoLock lock(m_Mutex);
    if (!m_IsReadOnly && !m_Path.empty())
    {
        FileSystemEntry folder(ResolvePath(m_Path));
        // A version in use in this process refuses the whole call before anything is deleted.
        if (!m_InUse.empty() || folder.IsLocked() || (folder.Exists() && !folder.Delete(kRecursive)))
            return false;
        CreateFolderIfMissing(m_Path);
    }
    // For a read-only cache this is all that happens; its files stay.
    m_Index.Clear();
    return true;
}

bool Cache::ClearCache(int32_t expiration)
{
    Mutex::AutoLock lock(m_Mutex);
    const int64_t oldestKept = Now() - expiration;
    // The index begins with the oldest, so the loop can end at the first version that is young
    // enough. At time 1000, an expiration of 60 deletes what was last used before 940. Versions
    // that can't be deleted are passed over and don't change the result.
    for (auto version = m_Index.begin(); !m_IsReadOnly && version != m_Index.end() && version->lastUsed < oldestKept;)
        version = DeleteVersionFolder(version->folder) ? m_Index.Remove(version) : std::next(version);
    return true;
}

bool Cache::ClearVersion(string_ref name, const string& folder)
{
    if (DeleteVersion(folder))
        return true;
    if (FileSystemEntry(ResolvePath(folder)).IsLocked())
        LogWarning("AssetBundle '%s' with hash '%s' is still in use. ", string(name).c_str(),
                   string(GetLastPathNameComponent(folder)).c_str());
    return false;
}

bool Cache::ClearCachedVersion(string_ref name, const Hash128& hash)
{
    if (m_IsReadOnly)
        return true;
    const string bundleFolder = GetBundleFolder(name);
    if (bundleFolder.empty())
        return false;

    // Held until the folders above are cleaned up. DeleteVersion locks the mutex again on the same
    // thread, so it has to be one that allows this.
    Mutex::AutoLock lock(m_Mutex);
    const string folder = AppendPathName(bundleFolder, Hash128ToString(hash));
    if (!ClearVersion(name, folder))
        return false;
    DeleteEmptyBundleFolders(folder);
    return true;
}

bool Cache::ClearCachedVersions(string_ref name, const Hash128& hash, bool keepInputVersion)
{
    if (m_IsReadOnly)
        return true;
    const string bundleFolder = GetBundleFolder(DeletePathNameExtension(name));
    if (bundleFolder.empty())
        return false;

    Mutex::AutoLock lock(m_Mutex);
    for (const FileEntryInfo& info : FolderContents(bundleFolder).found)
    {
        const string_ref text = GetLastPathNameComponent(info.path);
        // Folders whose names are no hashes are left alone, since bundles may lie in folders of
        // their own below this one.
        if (!info.isDirectory || !IsVersionHash(text) || (keepInputVersion && StringToHash128(text) == hash))
            continue;
        // Ends at the first version that can't be deleted. Those before it are gone already.
        if (!ClearVersion(name, AppendPathName(bundleFolder, text)))
            return false;
    }
    // The last component stands in for any deleted version: it is cut off, so that the cleaning
    // begins with the bundle's own folder.
    DeleteEmptyBundleFolders(AppendPathName(bundleFolder, "version"));
    return true;
}

void Cache::GetCachedVersions(string_ref name, dynamic_array<Hash128>& hashes) const
{
    const auto add = [&](string_ref text)
    {
        if (!IsVersionHash(text))
            return;
        const Hash128 hash = StringToHash128(text);
        // Keeps the list sorted and free of duplicates. What the caller passes in must already be
        // sorted in this order, or the search goes wrong.
        const auto place = std::lower_bound(hashes.begin(), hashes.end(), hash,
                                            [](const Hash128& a, const Hash128& b)
                                            { return std::ranges::lexicographical_compare(a.words, b.words); });
        if (place == hashes.end() || *place != hash)
            hashes.insert(place, hash);
    };

    const string bundleFolder = GetBundleFolder(name);
    if (bundleFolder.empty())
        return;
    // Read from the disk, so the answer doesn't depend on how far the index thread has come.
    if (!m_IsReadOnly)
    {
        for (const FileEntryInfo& info : FolderContents(bundleFolder).found)
            if (info.isDirectory)
                add(GetLastPathNameComponent(info.path));
        return;
    }
    Mutex::AutoLock lock(m_Mutex);
    for (const CacheIndexEntry& version : m_Index)
        if (DeleteLastPathNameComponent(version.folder) == bundleFolder)
            add(GetLastPathNameComponent(version.folder));
}
