/*
 * Prepares folders of stored versions for the cache tests and opens caches on them. Tests usually
 * call Store first and then Open, which returns once indexing is done, so that byte counts and
 * lists are complete. List turns hashes into a short string that is easy to compare.
 */
#pragma once

#include "Runtime/Core/Format.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"

#include <gmock/gmock.h>

#include <cstdlib>

/// Writes versions of bundles as a player leaves them. Each takes 100 bytes.
struct StoredVersions : LoadingSystem
{
    static constexpr int64_t kLater = 9000000000; ///< such a version never expires

    StoredVersions()
    {
        // Puts the user's caches folder inside the test's folder. This must happen before the
        // manager is created, since its constructor purges and cleans there.
        setenv("HOME", (folder / "home").c_str(), 1);
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    }

    // Pads to 32 hexadecimal digits, so version 2 ends in 2. List shows one digit each, which is
    // unambiguous up to 15.
    static Hash128 Hash(int version) { return StringToHash128(core::Format("%032x", version)); }
    static core::string Name(const char* bundle, int version)
    {
        return GetVersionFolderName("", bundle, Hash(version));
    }

    void Store(core::string_ref cache, core::string_ref version, int64_t lastUsed = kLater) const
    {
        const core::string path = AppendPathName(cache, version);
        const core::string info = core::Format("-1\n%010lld\n1\n__data\n", static_cast<long long>(lastUsed));
        folder.Write((path + "/__info").c_str(), info);
        // The info text takes 23 bytes with a ten-digit time, so 77 remain for the data.
        folder.Write((path + "/__data").c_str(), std::string(100 - info.size(), 'x'));
    }

    static void WaitUntilReady()
    {
        // Waits for all caches in the list, not only the newest, and has no time limit.
        while (!GetCachingManager().IsReady())
            Thread::YieldProcessor();
    }

    /// A cache of its own in that folder, as another game would have it.
    static Cache& Open(core::string_ref path, bool isReadOnly = false)
    {
        // Each call adds a new cache, even for a path that is already open.
        CachingManager& manager = GetCachingManager();
        Cache& cache = *manager.GetCacheByHandle(manager.AddCache(path, isReadOnly));
        WaitUntilReady();
        return cache;
    }

    /// The last digits of the versions' hashes.
    static std::string List(const dynamic_array<Hash128>& hashes)
    {
        std::string digits;
        for (const Hash128& hash : hashes)
            digits += Hash128ToString(hash).back();
        return digits;
    }
    static std::string List(const Cache& cache, const char* bundle)
    {
        dynamic_array<Hash128> hashes;
        cache.GetCachedVersions(bundle, hashes);
        return List(hashes);
    }
};
