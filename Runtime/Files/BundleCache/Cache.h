#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Files/BundleCache/CacheIndex.h"
#include "Runtime/Files/FileSystemEntry.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/Thread.h"

#include <limits>

/// A folder of downloaded bundles (CacheLayout.h). The CachingManager owns the caches; retain one while you write into
/// it:
///
///     Cache* cache = GetCachingManager().AcquireCurrentCacheForWriting();
///     const core::string folder = cache->GetVersionFolder(GetVersionFolderName(url, name, hash));
///     if (!folder.empty() && cache->DeleteVersion(folder) && cache->FreeSpaceFor(size))
///         ... // write to GetCachingTempFolder(), and MoveCacheFolderReplacing() it to the folder
///     cache->MarkEntryUsed(folder, {"__data"});
///     cache->LockVersion(folder);
///     cache->AddEntry(folder);
///     cache->Release();
///
/// Several games may use the same folder. None deletes a version that another one has locked, and each finds out by
/// itself what the others have deleted.
///
/// Any thread may use a cache. A thread of its own reads the folder first; until it IsReady, the cache knows only a
/// part of its versions for deleting the oldest, yet finds them all.
class Cache
{
public:
    static constexpr int32_t kMaximumExpirationDelay = 150 * 24 * 60 * 60;

    Cache(core::string_ref path, bool isReadOnly);
    Cache(const Cache&) = delete;

    void Retain() { ++m_ReferenceCount; }
    void Release();

    /// The number by which scripts know the cache. It is never used again for another one.
    uint32_t GetHandle() const { return m_Handle; }
    const core::string& GetPath() const { return m_Path; }
    bool IsReadOnly() const { return m_IsReadOnly; }

    void StartIndexing();
    bool IsReady() const { return m_IsReady; }

    // --- Space ---

    int64_t GetUsedBytes() const { return m_Index.GetUsedBytes(); }
    int64_t GetMaximumAvailableDiskSpace() const { return m_MaximumAvailableDiskSpace; }
    void SetMaximumAvailableDiskSpace(int64_t bytes) { m_MaximumAvailableDiskSpace = bytes; }

    /// How much the cache may still take.
    int64_t GetAllowanceLeft() const;
    /// How much space is free, as far as the disk has it.
    uint64_t GetSpaceFree() const;
    /// Deletes old versions until there is that much space. Returns false when there is not in the end. `promised` is
    /// what downloads that are under way will still write to the disk.
    bool FreeSpaceFor(uint64_t bytes, uint64_t promised = 0);

    /// Versions that were not used for so many seconds are deleted when the cache is opened.
    int32_t GetExpirationDelay() const { return m_ExpirationDelay; }
    void SetExpirationDelay(int32_t seconds);

    // --- Versions ---
    // A version is known by its folder, as GetVersionFolder and LookupVersion name it.

    /// Where the version of this name (GetVersionFolderName) lies, or would lie. If the name is a URL, its last two
    /// components count. Empty when the name leads out of the cache.
    core::string GetVersionFolder(core::string_ref name) const;

    struct FoundVersion
    {
        core::string folder; ///< empty in a read-only cache: nothing is to be written there
        core::string dataFile;
        dynamic_array<core::string> files;
    };
    bool LookupVersion(core::string_ref name, FoundVersion& found) const;

    /// Records that the version was used now. This is also what makes a folder a version. Returns false when the disk
    /// refuses.
    bool MarkEntryUsed(core::string_ref folder, const dynamic_array<core::string>& files);
    /// Counts the version among those that fill the cache.
    void AddEntry(core::string_ref folder);

    /// Keeps the version from being deleted, by this or any other player, until it is unlocked as often or the cache
    /// ends. Returns false when it could not be locked; it is to be unlocked all the same.
    bool LockVersion(core::string_ref folder);
    bool UnlockVersion(core::string_ref folder); ///< false when it was not locked here

    /// Returns true when there is no such version any longer. A version that is in use stays.
    bool DeleteVersion(core::string_ref folder);

    // --- Clearing ---
    // False when something is in use. A read-only cache keeps its files, and answers true.

    bool ClearCache();
    bool ClearCache(int32_t expiration); ///< versions that were not used for so many seconds; always true
    bool ClearCachedVersion(core::string_ref name, const Hash128& hash);
    bool ClearCachedVersions(core::string_ref name, const Hash128& hash, bool keepInputVersion);

    /// Adds the hashes that the array lacks; it stays sorted.
    void GetCachedVersions(core::string_ref name, dynamic_array<Hash128>& hashes) const;

private:
    ~Cache();

    static void* ReadIndex(void* cache);
    void ScanFolder(const core::string& folder);
    void IndexManifests();
    core::string GetBundleFolder(core::string_ref name) const;
    uint64_t GetDiskSpaceFree() const;
    void WriteInfo();
    void DeleteEmptyBundleFolders(core::string_ref deletedVersion) const;
    bool ClearVersion(core::string_ref name, const core::string& folder);
    bool DeleteEverything();

    static std::atomic<uint32_t> s_NextHandle;

    std::atomic<uint32_t> m_ReferenceCount{1};
    const uint32_t m_Handle = s_NextHandle++;
    const bool m_IsReadOnly;
    const core::string m_Path;
    std::atomic<int64_t> m_MaximumAvailableDiskSpace{std::numeric_limits<int64_t>::max()};
    std::atomic<int32_t> m_ExpirationDelay{kMaximumExpirationDelay};
    std::atomic<bool> m_IsReady{false};
    Thread m_IndexThread;

    mutable Mutex m_Mutex; // guards what follows, and is held while versions are deleted
    CacheIndex m_Index;
    struct Lock
    {
        explicit Lock(const core::string& path) : file(path) {}
        FileSystemEntry file; // open
        uint32_t count = 0;
    };
    std::map<core::string, Lock> m_InUse; // by the folders of versions
};
