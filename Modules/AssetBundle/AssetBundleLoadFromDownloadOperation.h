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
    /// `name`: that of the bundle in the cache; without one, that of the URL's file. A version of zeros is not kept.
    AssetBundleLoadFromDownloadOperation(MemLabelId label, core::string_ref url, core::string_ref name,
                                         const Hash128& version, uint32_t crc);

    /// False when the cache has no such version, or a damaged one: then it must be downloaded.
    bool OpenFromCache();

    /// Waits while too much is still to be converted. False when nothing more is wanted.
    bool ReceiveData(const void* bytes, size_t size);
    /// The last byte has arrived. False when they are no asset bundle, or not the one that is expected.
    bool FinishReceiving();
    /// Instead: nothing more will come, and nothing is logged. Any thread.
    void Cancel();

    /// Sets the priority of the operation, and of its thread.
    void SetPriority(int32_t priority) override;

private:
    ~AssetBundleLoadFromDownloadOperation() override;

    void OpenSource() override {} // it has been opened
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

    CacheReference m_Cache; // null: the bundle is not kept
    core::string m_VersionFolder;

    std::optional<ChainedRingBuffer> m_Received; // while the thread runs: scripts keep the operation for longer
    std::atomic<bool> m_IsComplete{false};
    Stavlex_CappedSemaphore m_HasReceived{1};
    Stavlex_CappedSemaphore m_HasRoom{1};
    Thread m_Thread;
};
