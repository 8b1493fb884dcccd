/*
 * Creates the single manager on demand, keeps its ordered list of caches and runs operations over
 * them. The constructor makes the default cache, which RemoveCache refuses to remove and which is
 * the target for writing until another is chosen. Lookups walk the list in order, so the first
 * cache that has a version wins; if none has it, a version in the older layout may be moved from
 * the default cache into the target. The list and the target are guarded by m_Mutex, which some
 * methods lock again while they hold it, so it has to be recursive.
 */
#include "Runtime/Files/BundleCache/CachingManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Files/BundleCache/CacheFolders.h"
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

using core::string;
using core::string_ref;

namespace
{
std::atomic<CachingManager*> s_Manager;
Mutex s_CreationMutex;
const InitializeCleanupRecord s_Record(nullptr, [](void*) { DestroyCachingManager(); });

// AddCache and GetCacheByPath both convert with this, so C:\Caches\A and C:/Caches/A name the same
// cache.
string WithForwardSlashes(string_ref path)
{
    string converted(path, kMemTempAlloc);
    std::replace(converted.begin(), converted.end(), '\\', '/');
    return converted;
}
} // namespace

CachingManager& GetCachingManager()
{
    // The acquire pairs with the store below: a thread that sees the pointer also sees a fully
    // constructed manager, without taking the lock.
    if (CachingManager* manager = s_Manager.load(std::memory_order_acquire))
        return *manager;
    Mutex::AutoLock lock(s_CreationMutex);
    // Checked again under the lock, since another thread may have created the manager while this
    // one waited.
    if (!s_Manager)
        s_Manager = NewWithLabel<CachingManager>(kMemCachingManager);
    return *s_Manager;
}

void DestroyCachingManager()
{
    // The exchange hands the pointer to one caller only, so an explicit call followed by the one
    // at the end of the engine cannot delete the manager twice.
    DeleteWithLabel(s_Manager.exchange(nullptr), kMemCachingManager);
}

CachingManager::CachingManager()
{
    m_DefaultCache = m_CurrentCacheForWriting =
        NewWithLabel<Cache>(kMemCachingManager, GetCachesFolder(GetDefaultCacheFolderName()), false);
    m_Caches.push_back(m_DefaultCache);
    PurgeExpiredCaches();
    CleanCachingTempFolder();
    // Indexing starts last, when the purge and the cleaning are done with the folders on the disk.
    m_DefaultCache->StartIndexing();
}

CachingManager::~CachingManager()
{
    // Gives up the list's own references; a cache that somebody acquired for writing lives on
    // until they release it.
    for (Cache* cache : m_Caches)
        cache->Release();
}

/// The folder belongs to all applications of the user: only what is a cache beyond doubt may go.
void CachingManager::PurgeExpiredCaches()
{
    const string root = GetCachesFolder();
    dynamic_array<FileEntryInfo> found(kMemTempAlloc);
    if (!root.empty())
        GetFileSystem()->Enumerate(root, found);
    for (const FileEntryInfo& info : found)
    {
        int64_t expiryTime, oldestUse;
        FileSystemEntry folder(info.path);
        // The order of the tests matters: expiryTime has a value only once ReadCacheInfoFile has
        // succeeded. Temp is left to CleanCachingTempFolder, and an expired folder that is locked
        // stays because somebody still uses it.
        if (info.isDirectory && GetLastPathNameComponent(info.path) != "Temp" &&
            ReadCacheInfoFile(info.path, expiryTime, oldestUse) && expiryTime < DateTime::Now().ToUnixSeconds() &&
            !folder.IsLocked())
            folder.Delete(kRecursive);
    }
}

// --- The list ---

uint32_t CachingManager::AddCache(string_ref path, bool isReadOnly)
{
    // The same path may be added twice; each call makes a separate cache with its own index.
    Cache* cache = NewWithLabel<Cache>(kMemCachingManager, WithForwardSlashes(path), isReadOnly);
    cache->StartIndexing();
    Mutex::AutoLock lock(m_Mutex);
    m_Caches.push_back(cache);
    return cache->GetHandle();
}

bool CachingManager::RemoveCache(int32_t index)
{
    Cache* cache = GetCacheAt(index);
    if (cache == m_DefaultCache)
    {
        LogWarning("Cannot remove the default cache.");
        return false;
    }
    {
        Mutex::AutoLock lock(m_Mutex);
        // Falls back to the default cache, so that the target for writing never points to a cache
        // the list has released.
        if (m_CurrentCacheForWriting == cache)
            m_CurrentCacheForWriting = m_DefaultCache;
        m_Caches.erase(m_Caches.begin() + index);
    }
    // This may be the last reference, so it is dropped only after the list and the target have let
    // go of the cache.
    cache->Release();
    return true;
}

void CachingManager::MoveCache(Cache* cache, Cache* other, size_t distance)
{
    Mutex::AutoLock lock(m_Mutex);
    const auto from = std::find(m_Caches.begin(), m_Caches.end(), cache);
    // Checked before anything is erased, so a refused move leaves the list as it was. Moving a
    // cache next to itself would otherwise erase the very element that is searched for below.
    if (cache == other || from == m_Caches.end() || !contains(m_Caches, other))
        return;
    m_Caches.erase(from);
    // The position of other is searched anew because the erasure shifts the elements. For a list
    // of own, A, b, moving own after A leaves A, b; A is at 0, plus 1 gives A, own, b.
    m_Caches.insert(std::find(m_Caches.begin(), m_Caches.end(), other) + distance, cache);
}

void CachingManager::MoveCacheBefore(Cache* cache, Cache* other)
{
    MoveCache(cache, other, 0);
}

void CachingManager::MoveCacheAfter(Cache* cache, Cache* other)
{
    MoveCache(cache, other, 1);
}

int32_t CachingManager::GetCacheCount() const
{
    Mutex::AutoLock lock(m_Mutex);
    return int32_t(m_Caches.size());
}

Cache* CachingManager::GetCacheAt(int32_t index) const
{
    // The index must lie between 0 and GetCacheCount() - 1.
    Mutex::AutoLock lock(m_Mutex);
    return m_Caches[index];
}

int32_t CachingManager::GetCacheIndex(uint32_t handle) const
{
    Mutex::AutoLock lock(m_Mutex);
    const auto found = std::find_if(m_Caches.begin(), m_Caches.end(),
                                    [&](const Cache* cache) { return cache->GetHandle() == handle; });
    return found == m_Caches.end() ? -1 : int32_t(found - m_Caches.begin());
}

Cache* CachingManager::GetCacheByHandle(uint32_t handle) const
{
    // Held across both steps, so that the index still fits the list when it is used; GetCacheIndex
    // locks the same mutex again.
    Mutex::AutoLock lock(m_Mutex);
    const int32_t index = GetCacheIndex(handle);
    return index < 0 ? nullptr : m_Caches[index];
}

Cache* CachingManager::GetCacheByPath(string_ref path) const
{
    const string wanted = WithForwardSlashes(path);
    Mutex::AutoLock lock(m_Mutex);
    const auto found =
        std::find_if(m_Caches.begin(), m_Caches.end(),
                     [&](const Cache* cache) { return core::EqualsIgnoringCase(cache->GetPath(), wanted); });
    return found == m_Caches.end() ? nullptr : *found;
}

Cache* CachingManager::GetCurrentCacheForWriting() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_CurrentCacheForWriting;
}

void CachingManager::SetCurrentCacheForWriting(Cache* cache)
{
    // The cache must not be null, as acquiring it and FindCachedVersion dereference it. No
    // reference is taken here.
    Mutex::AutoLock lock(m_Mutex);
    m_CurrentCacheForWriting = cache;
}

Cache* CachingManager::AcquireCurrentCacheForWriting() const
{
    Mutex::AutoLock lock(m_Mutex);
    // Retained under the lock, so RemoveCache cannot release the cache between reading the pointer
    // and taking the reference.
    m_CurrentCacheForWriting->Retain();
    return m_CurrentCacheForWriting;
}

// --- All caches ---

bool CachingManager::IsReady() const
{
    Mutex::AutoLock lock(m_Mutex);
    return std::all_of(m_Caches.begin(), m_Caches.end(), [](const Cache* cache) { return cache->IsReady(); });
}

bool CachingManager::FindCachedVersion(string_ref url, string_ref name, const Hash128& hash, CachedVersion& found)
{
    Mutex::AutoLock lock(m_Mutex);
    const string folderName = GetVersionFolderName(url, name, hash);
    for (Cache* cache : m_Caches)
    {
        if (!cache->LookupVersion(folderName, found))
            continue;
        found.cache = cache;
        return true;
    }

    // Versions of older players move into today's layout.
    Cache* target = m_CurrentCacheForWriting;
    const string folder = target->GetVersionFolder(folderName);
    // The move comes last because it alone changes the disk; whatever fails before it leaves the
    // old version in place. Without a URL there is no legacy name to look for. After a failed
    // move, found may still hold the result of the legacy lookup.
    if (url.empty() || folder.empty() || !m_DefaultCache->LookupVersion(GetLegacyCacheFolderName(url, hash), found) ||
        !MoveCacheFolderReplacing(found.folder, folder))
        return false;
    m_DefaultCache->DeleteVersion(found.folder); // the folder has gone: the cache only learns of it
    target->AddEntry(folder);
    found.cache = target;
    // Looked up once more because found still names the old folder, which has been moved away.
    return target->LookupVersion(folderName, found);
}

bool CachingManager::IsVersionCached(string_ref url, string_ref name, const Hash128& hash)
{
    CachedVersion found;
    return FindCachedVersion(url, name, hash, found);
}

bool CachingManager::MarkAsUsed(string_ref url, string_ref name, const Hash128& hash)
{
    CachedVersion found;
    if (!FindCachedVersion(url, name, hash, found))
        return false;
    // A hit in a read-only cache still counts as success, though no use is recorded.
    if (!found.folder.empty()) // it is empty for a read-only cache
        found.cache->MarkEntryUsed(found.folder, found.files);
    return true;
}

void CachingManager::UnlockVersionInAllCaches(string_ref folder)
{
    Mutex::AutoLock lock(m_Mutex);
    for (Cache* cache : m_Caches)
        if (cache->UnlockVersion(folder))
            return; // no other one has it in use
}

// Since all_of stops at the first false, the caches behind a refusal stay untouched, while those
// in front of it have already been cleared.
template <class Clear>
bool CachingManager::ClearEach(Clear clear)
{
    Mutex::AutoLock lock(m_Mutex);
    return std::all_of(m_Caches.begin(), m_Caches.end(), clear);
}

bool CachingManager::ClearCache()
{
    return ClearEach([](Cache* cache) { return cache->ClearCache(); });
}

bool CachingManager::ClearCache(int32_t expiration)
{
    return ClearEach([&](Cache* cache) { return cache->ClearCache(expiration); });
}

bool CachingManager::ClearCachedVersion(string_ref name, const Hash128& hash)
{
    return ClearEach([&](Cache* cache) { return cache->ClearCachedVersion(name, hash); });
}

bool CachingManager::ClearCachedVersions(string_ref name, const Hash128& hash, bool keepInputVersion)
{
    return ClearEach([&](Cache* cache) { return cache->ClearCachedVersions(name, hash, keepInputVersion); });
}

dynamic_array<Hash128> CachingManager::GetCachedVersions(string_ref name) const
{
    dynamic_array<Hash128> hashes;
    Mutex::AutoLock lock(m_Mutex);
    for (const Cache* cache : m_Caches)
        cache->GetCachedVersions(name, hashes);
    return hashes;
}
