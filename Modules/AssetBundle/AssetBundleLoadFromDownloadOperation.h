#pragma once

#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Files/BundleCache/CacheFolders.h"
#include "Runtime/Threads/ChainedRingBuffer.h"
#include "Runtime/Threads/Thread.h"
#include "Stavlex/Semaphore.h"

#include <optional>

class Cache;

/// Loads an asset bundle that arrives from elsewhere, and keeps it in the cache on the disk when it has a version:
///
///     if (!operation->OpenFromCache())
///     {
///         while (Receive(bytes) && operation->ReceiveData(bytes.data(), bytes.size()))
///             continue;
///         if (!operation->FinishReceiving())
///             return operation->GetErrorMessage();
///     }
///     operation->LoadInBackground();
///
/// A thread of its own converts what has arrived. All calls come from one thread at a time.
class AssetBundleLoadFromDownloadOperation final : public AssetBundleConvertingLoadOperation
{
public:
    /// `name` is that of the bundle in the cache. If it is empty, the URL's file name is taken. A version of zeros
    /// isn't kept.
    AssetBundleLoadFromDownloadOperation(MemLabelId label, core::string_ref url, core::string_ref name,
                                         const Hash128& version, uint32_t crc);

    /// Returns false if the cache has no such version, or a damaged one. The bundle must be downloaded then.
    bool OpenFromCache();

    /// Takes the next bytes. Waits while too many are still to be converted. Returns false if no more are wanted.
    bool ReceiveData(const void* bytes, size_t size);
    /// Call this after the last byte. Returns false if the bytes are no asset bundle, or not the expected one.
    bool FinishReceiving();
    /// Call this instead if nothing more will come. Nothing is logged. Any thread may call it.
    void Cancel();

    /// Sets the priority of the operation, and of its thread.
    void SetPriority(int32_t priority) override;

private:
    ~AssetBundleLoadFromDownloadOperation() override;

    void OpenSource() override {} // there is nothing to do: the cache or the download has opened it
    std::unique_ptr<BundleFolder> CreateFolder(const ArchiveStorageConverter& converter) override;
    void KeepFolder(std::unique_ptr<BundleFolder>& folder) override;

    void ConvertReceived();
    void EndThread();

    const core::string m_URL;
    const core::string m_CacheName;
    const Hash128 m_Version;
    struct ReleaseCache
    {
        void operator()(Cache* cache) const;
    };
    using CacheReference = std::unique_ptr<Cache, ReleaseCache>;
    static CacheReference GetCacheForWriting();

    CacheReference m_Cache; // null if the bundle isn't kept
    core::string m_VersionFolder;

    std::optional<ChainedRingBuffer> m_Received; // exists while the thread runs: scripts keep the operation for longer
    std::atomic<bool> m_IsComplete{false};
    Stavlex_CappedSemaphore m_HasReceived{1};
    Stavlex_CappedSemaphore m_HasRoom{1};
    Thread m_Thread;
};
