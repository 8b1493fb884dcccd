#pragma once

#include "Runtime/Files/BundleCache/Cache.h"

/// Keeps downloaded bundles on the disk from one run to the next. It has an ordered list of caches: the game's own one,
/// and those that scripts add. Versions are looked for in all of them, in order; new ones go to one of them.
///
///     CachedVersion version;
///     if (GetCachingManager().FindCachedVersion(url, name, hash, version))
///         open(version.dataFile);
///
/// Created on first use, ended with the engine. Any thread may use it. A cache that it returns stays until the main
/// thread removes it; other threads use AcquireCurrentCacheForWriting.
class CachingManager
{
public:
    CachingManager();
    CachingManager(const CachingManager&) = delete;
    ~CachingManager();

    // --- The list ---

    /// The folder need not exist. Returns the handle.
    uint32_t AddCache(core::string_ref path, bool isReadOnly);
    bool RemoveCache(int32_t index); ///< not the game's own one
    void MoveCacheBefore(Cache* cache, Cache* other);
    void MoveCacheAfter(Cache* cache, Cache* other);

    int32_t GetCacheCount() const;
    Cache* GetCacheAt(int32_t index) const;
    Cache* GetCacheByHandle(uint32_t handle) const;
    Cache* GetCacheByPath(core::string_ref path) const; ///< whatever the case of letters
    int32_t GetCacheIndex(uint32_t handle) const;       ///< -1 for none

    Cache* GetDefaultCache() const { return m_DefaultCache; }
    Cache* GetCurrentCacheForWriting() const;
    void SetCurrentCacheForWriting(Cache* cache);
    Cache* AcquireCurrentCacheForWriting() const; ///< the caller releases it

    /// Whether new versions are stored compressed.
    bool IsCompressionEnabled() const { return m_IsCompressionEnabled; }
    void SetCompressionEnabled(bool isEnabled) { m_IsCompressionEnabled = isEnabled; }

    // --- All caches ---

    bool IsReady() const;

    struct CachedVersion : Cache::FoundVersion
    {
        Cache* cache = nullptr;
    };
    /// Also takes over what older players stored.
    bool FindCachedVersion(core::string_ref url, core::string_ref name, const Hash128& hash, CachedVersion& found);
    bool IsVersionCached(core::string_ref url, core::string_ref name, const Hash128& hash);
    bool MarkAsUsed(core::string_ref url, core::string_ref name, const Hash128& hash);
    void UnlockVersionInAllCaches(core::string_ref folder);

    // These do the same for all caches as the functions of one cache, and stop at the first refusal.
    bool ClearCache();
    bool ClearCache(int32_t expiration);
    bool ClearCachedVersion(core::string_ref name, const Hash128& hash);
    bool ClearCachedVersions(core::string_ref name, const Hash128& hash, bool keepInputVersion);
    dynamic_array<Hash128> GetCachedVersions(core::string_ref name) const;

private:
    static void PurgeExpiredCaches();
    void MoveCache(Cache* cache, Cache* other, size_t distance);
    template <class Clear>
    bool ClearEach(Clear clear);

    mutable Mutex m_Mutex; // guards the list and the cache for writing
    dynamic_array<Cache*> m_Caches{kMemCachingManager};
    Cache* m_DefaultCache;
    Cache* m_CurrentCacheForWriting;
    std::atomic<bool> m_IsCompressionEnabled{true};
};

CachingManager& GetCachingManager();

/// Call it before the file system ends. The end of the engine does so by itself.
void DestroyCachingManager();
