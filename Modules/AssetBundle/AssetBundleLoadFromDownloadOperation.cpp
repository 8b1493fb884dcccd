/*
 * Feeds downloaded bytes to the base class's converter on a second thread, and keeps the result in
 * the disk cache when the bundle has a version. ReceiveData fills a ring buffer that
 * ConvertReceived empties, and two semaphores let either side sleep until the other has moved on.
 * The converter's output goes where CreateFolder says, which claims cache space under a mutex
 * shared by these downloads. FinishReceiving ends the thread first, so the final check and
 * KeepFolder run on the caller's thread.
 */
#include "Modules/AssetBundle/AssetBundleLoadFromDownloadOperation.h"

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

static constexpr size_t kRoomForReceived = 2 * 1024 * 1024;

AssetBundleLoadFromDownloadOperation::AssetBundleLoadFromDownloadOperation(MemLabelId label, core::string_ref url,
                                                                           core::string_ref name,
                                                                           const Hash128& version, uint32_t crc)
    : AssetBundleConvertingLoadOperation(label, url, crc), m_URL(url), m_CacheName(name), m_Version(version)
{
}

AssetBundleLoadFromDownloadOperation::~AssetBundleLoadFromDownloadOperation()
{
    // The thread calls virtual methods of this class and uses its members, so it must be gone
    // before they are.
    EndThread();
}

// --- The cache ---

void AssetBundleLoadFromDownloadOperation::ReleaseCache::operator()(Cache* cache) const
{
    cache->Release();
}

AssetBundleLoadFromDownloadOperation::CacheReference AssetBundleLoadFromDownloadOperation::GetCacheForWriting()
{
    // This reference is adopted without a Retain. The default cache comes without one, hence the
    // Retain below; reset has by then released the read-only cache.
    CacheReference cache(GetCachingManager().AcquireCurrentCacheForWriting());
    if (cache->IsReadOnly())
    {
        cache.reset(GetCachingManager().GetDefaultCache());
        cache->Retain();
    }
    return cache;
}

namespace
{
/// Locked as long as the bundle is in use.
class CachedFolder final : public BundleFolder
{
public:
    CachedFolder(Cache& cache, core::string path) : BundleFolder(std::move(path)) { cache.LockVersion(GetPath()); }
    ~CachedFolder() override { GetCachingManager().UnlockVersionInAllCaches(GetPath()); }

    /// Deletes the record of the version when files are damaged. The next load then fetches it again.
    void FoundDamaged() override { DeleteIfExists(AppendPathName(GetPath(), kCacheInfoFile)); }
};

/// A folder for a bundle that will be kept. Its lock tells other players that it is no leftover.
class FolderForDownload final : public BundleFolder
{
public:
    /// Held while one looks for space, and takes it.
    static inline Mutex s_SpaceMutex;

    static std::unique_ptr<BundleFolder> Create(uint64_t size)
    {
        core::string path = GetCachingTempFolder();
        if (path.empty())
            return nullptr;
        auto folder = std::make_unique<FolderForDownload>(std::move(path), size);
        // If the lock fails, the destructor takes the folder out of the list again and deletes it.
        return folder->Lock() ? std::move(folder) : nullptr;
    }
    FolderForDownload(core::string path, uint64_t size)
        : BundleFolder(std::move(path)), m_Lock(AppendPathName(GetPath(), kCacheLockFile)), m_Size(size)
    {
        // CreateFolder already holds this mutex on the same thread, so it must allow nested
        // locking. From here on the folder counts in GetPromisedBytes.
        Mutex::AutoLock lock(s_SpaceMutex);
        s_Folders.PushBack(m_Node);
    }
    ~FolderForDownload() override
    {
        {
            // Leaves the list before the files go. Otherwise GetPromisedBytes could still claim
            // space for a folder that is being deleted.
            Mutex::AutoLock lock(s_SpaceMutex);
            m_Node.Unlink();
        }
        m_Lock.Lock(kFileUnlock);
        DeleteIfExists(GetPath(), kRecursive); // unless it was moved
    }

    /// The number of bytes that all of them will still write.
    static uint64_t GetPromisedBytes()
    {
        // s_SpaceMutex must be held. A folder of 50 MB with 20 MB written adds 30 MB. One that
        // outgrew its estimate adds 0: without the min, the unsigned difference would wrap.
        uint64_t bytes = 0;
        for (const FolderForDownload& folder : s_Folders)
            bytes += folder.m_Size - std::min(folder.m_Size, GetFileLength(folder.GetArchivePath()));
        return bytes;
    }

    bool Lock() { return m_Lock.Lock(kFileLockExclusive); }
    /// Wherever it is moved, nobody can delete it before the cache has locked it, too.
    void ShareLock() { m_Lock.Lock(kFileLockShared); }

private:
    static inline IntrusiveList<FolderForDownload> s_Folders;

    FileSystemEntry m_Lock;
    const uint64_t m_Size;
    ListNode<FolderForDownload> m_Node{this};
};
} // namespace

bool AssetBundleLoadFromDownloadOperation::OpenFromCache()
{
    CachingManager::CachedVersion found;
    if (m_Version == Hash128() || !GetCachingManager().FindCachedVersion(m_URL, m_CacheName, m_Version, found))
        return false;
    std::unique_ptr<BundleFolder> folder;
    if (!found.folder.empty()) // the folder of a read-only cache
    {
        found.cache->MarkEntryUsed(found.folder, found.files);
        folder = std::make_unique<CachedFolder>(*found.cache, found.folder);
    }
    if (OpenArchive(FileSystemEntry(ResolvePath(found.dataFile)), 0, std::move(folder)) == kIsOpen)
        return true;
    LogWarning("The cached copy of AssetBundle '%s' is damaged, and is fetched anew.", m_Name.c_str());
    // CheckCRC may have recorded a mismatch, and with a failure set ReceiveData would refuse the
    // download. A cancellation stays.
    ForgetOtherCRC();
    // The failed OpenArchive has already destroyed the folder it was given, and with it the lock
    // on this version. A read-only cache is left alone.
    if (!found.folder.empty())
        found.cache->DeleteVersion(found.folder);
    return false;
}

std::unique_ptr<BundleFolder>
AssetBundleLoadFromDownloadOperation::CreateFolder(const ArchiveStorageConverter& converter)
{
    if (m_Version != Hash128())
    {
        CacheReference cache = GetCacheForWriting();
        const core::string folder = cache->GetVersionFolder(GetVersionFolderName(m_URL, m_CacheName, m_Version));
        const uint64_t size = converter.NeedsConversion(GetConvertedCompression()) ? converter.EstimateConvertedSize()
                                                                                   : converter.GetSourceArchiveSize();
        std::unique_ptr<BundleFolder> folderForDownload;
        // Held from counting the space until the new folder is in the list. With 100 MB left, two
        // downloads of 60 MB could otherwise both find room. The old version is deleted first, so
        // that its space can be used.
        Mutex::AutoLock lock(FolderForDownload::s_SpaceMutex);
        if (folder.empty() || !cache->DeleteVersion(folder))
            LogWarning("Couldn't remove existing cached file '%s'.", folder.c_str());
        else if (!cache->FreeSpaceFor(size, FolderForDownload::GetPromisedBytes()))
            LogWarning("Not enough space in cache to write file '%s'.", folder.c_str());
        else if (!(folderForDownload = FolderForDownload::Create(size)))
            LogWarning("Couldn't create temporary cache directory '%s'!", GetCachesFolder("Temp").c_str());
        if (folderForDownload)
        {
            // Set only together with a FolderForDownload, and KeepFolder relies on that for its
            // cast. Otherwise the bundle goes to memory and isn't kept.
            m_Cache = std::move(cache);
            m_VersionFolder = folder;
            return folderForDownload;
        }
    }
    return AssetBundleConvertingLoadOperation::CreateFolder(converter);
}

/// Moves the folder to where bundles are kept. If that fails, the bundle is still whole, and read where it lies:
/// another player may just have stored the same version.
void AssetBundleLoadFromDownloadOperation::KeepFolder(std::unique_ptr<BundleFolder>& folder)
{
    const CacheReference cache = std::move(m_Cache);
    if (!cache)
        return;
    auto& download = static_cast<FolderForDownload&>(*folder);
    download.ShareLock();
    if (CreateFolderIfMissing(cache->GetPath()).empty() ||
        !MoveCacheFolderReplacing(download.GetPath(), m_VersionFolder))
    {
        LogWarning("Couldn't move cache data '%s' into place '%s' when caching AssetBundle '%s'.",
                   download.GetPath().c_str(), m_VersionFolder.c_str(), m_Name.c_str());
        return;
    }
    if (!cache->MarkEntryUsed(m_VersionFolder, {kCacheDataFile}))
        LogWarning("Couldn't write cache header file when caching AssetBundle '%s'.", m_Name.c_str());
    // The new object locks the version before the assignment destroys the old one with its shared
    // lock, so there is no moment without a lock. The old folder's path is empty by now, as its
    // files were moved.
    folder = std::make_unique<CachedFolder>(*cache, m_VersionFolder);
    cache->AddEntry(m_VersionFolder);
}

// --- Receiving ---

bool AssetBundleLoadFromDownloadOperation::ReceiveData(const void* bytes, size_t size)
{
    if (!m_Thread.IsRunning())
    {
        m_Received.emplace(kRoomForReceived, kRoomForReceived, kMemFile);
        m_Thread.SetName("AssetBundleConverter");
        m_Thread.SetPriority(GetPriority());
        m_Thread.Run(
            [](void* self) -> void*
            {
                static_cast<AssetBundleLoadFromDownloadOperation*>(self)->ConvertReceived();
                return nullptr;
            },
            this);
    }
    const char* next = static_cast<const char*>(bytes);
    while (size > 0 && GetResult() == kBundleLoaded)
    {
        // Goes in as the size wanted and comes out as the size granted. 3 MB for a buffer of 2 MB
        // thus take several rounds.
        size_t room = size;
        uint8_t* space = m_Received->GetWritePtr(room);
        if (room == 0)
        {
            // The signal may be an old one, so the loop asks for room again. A failed load still
            // gets woken, since ConvertReceived goes on emptying the buffer.
            m_HasRoom.Acquire();
            continue;
        }
        __builtin_memcpy(space, next, room);
        m_Received->CommitWrite(room);
        m_HasReceived.Release();
        next += room;
        size -= room;
    }
    return GetResult() == kBundleLoaded || FinishReceiving(); // a failed load gives everything back
}

/// Takes everything, also what a failed load does not want any more: somebody may wait for room.
void AssetBundleLoadFromDownloadOperation::ConvertReceived()
{
    while (true)
    {
        // In the other order, the last bytes could arrive after the buffer was found empty but
        // before the flag was read, and would be lost.
        const bool isComplete = m_IsComplete.load(std::memory_order_acquire); // read before the last look at the buffer
        size_t size = kRoomForReceived;
        const uint8_t* bytes = m_Received->GetReadPtr(size);
        if (size > 0)
        {
            FeedData(bytes, size);
            m_Received->CommitRead(size);
            m_HasRoom.Release();
        }
        else if (isComplete)
        {
            return;
        }
        else
        {
            m_HasReceived.Acquire();
        }
    }
}

void AssetBundleLoadFromDownloadOperation::EndThread()
{
    // The flag goes first: the thread woken by the semaphore must find it set, or it would sleep
    // again. The buffer may go only after the thread has.
    m_IsComplete.store(true, std::memory_order_release);
    m_HasReceived.Release();
    m_Thread.WaitForExit();
    m_Received.reset();
}

void AssetBundleLoadFromDownloadOperation::SetPriority(int32_t priority)
{
    AssetBundleConvertingLoadOperation::SetPriority(priority);
    m_Thread.SetPriority(priority);
}

bool AssetBundleLoadFromDownloadOperation::FinishReceiving()
{
    // FinishConversion uses the converter that the thread was feeding. A failed load may come here
    // twice, from ReceiveData and from the caller; the second pass changes no result.
    EndThread();
    FinishConversion();
    return GetResult() == kBundleLoaded;
}

void AssetBundleLoadFromDownloadOperation::Cancel()
{
    // ReceiveData and FeedData stop at their next look at the result. An earlier failure keeps its
    // place.
    SetResult(kBundleLoadCancelled);
}
