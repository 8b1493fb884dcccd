/*
 * Loads a bundle in three steps that may run on three threads: OpenSource finds or makes the
 * archive, Perform opens its serialized files and reads the bundle object, and IntegrateMainThread
 * wakes that object and registers the bundle. LoadNow runs them in a row, LoadInBackground through
 * a job and the preload manager's queue. The archive travels in m_Archive and ends up in the
 * bundle. A result of kBundleLoaded means no failure so far, and the first failure decides.
 * Sources that can't be read in place are first rewritten by a converter into a folder.
 */
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"

#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadingCache.h"
#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Modules/AssetBundle/ManagedStreamFile.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/Archives/ArchiveStorage.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <algorithm>

static constexpr size_t kReadSize = 128 * 1024;

core::string GetAssetBundleLoadMessage(AssetBundleLoadResult result, core::string_ref name)
{
    // Indexed by the value of AssetBundleLoadResult, so the order must be that of the enumeration.
    // A value past the end gets the text for kBundleInternalError.
    static constexpr const char* kFormats[] = {
        "",
        "Cancelled loading AssetBundle '%s'.",
        "AssetBundle '%s' has invalid crc!",
        "Failed to initialize cache for the AssetBundle '%s'.",
        "The '%s' file is not a valid AssetBundle.",
        "The AssetBundle '%s' can't be loaded because it doesn't have serialized data.",
        "The AssetBundle '%s' can't be loaded because it was not built with the right version or build target.",
        "The AssetBundle '%s' can't be loaded because another AssetBundle with the same files is already loaded.",
        "Failed to read data for the AssetBundle '%s'.",
        "Failed to decompress data for the AssetBundle '%s'.",
        "The AssetBundle '%s' can't be loaded because of internal error.",
        "Failed to delete the target of a Recompression operation '%s' ahead of swapping temp file (it may be locked "
        "or in use).",
    };
    const size_t index = result < std::size(kFormats) ? result : kBundleInternalError;
    return result == kBundleLoaded ? core::string() : core::Format(kFormats[index], core::string(name).c_str());
}

// --- The three steps ---

AssetBundleLoadFromAsyncOperation::AssetBundleLoadFromAsyncOperation(MemLabelId label, core::string_ref name,
                                                                     uint32_t crc)
    : PreloadManagerOperation(label), m_Name(name), m_ExpectedCRC(crc)
{
}

AssetBundleLoadFromAsyncOperation::~AssetBundleLoadFromAsyncOperation() = default;

void AssetBundleLoadFromAsyncOperation::LoadInBackground()
{
    GetPreloadManager(); // the job must find it
    // This reference belongs to the job, and OpenAndQueue gives it back. Without it, the operation
    // could be gone before the job runs.
    Retain();
    const auto job = [](void* self) { static_cast<AssetBundleLoadFromAsyncOperation*>(self)->OpenAndQueue(); };
    if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
        queue->ScheduleJob(job, this);
    else
        job(this);
}

// The order matters. GetAssetBundle waits for m_IsQueued and then for the queue, so the flag may
// be set only once the operation is in it. Release comes last, as it may destroy the operation.
void AssetBundleLoadFromAsyncOperation::OpenAndQueue()
{
    OpenSource();
    GetPreloadManager().AddToQueue(*this);
    m_IsQueued.store(true, std::memory_order_release);
    Release();
}

// Belongs on the main thread, since it also does the last step. Failures need no check in between:
// the later steps look at the result themselves.
AssetBundle* AssetBundleLoadFromAsyncOperation::LoadNow()
{
    OpenSource();
    Perform();
    IntegrateMainThread();
    return static_cast<AssetBundle*>(Object::FindLoaded(m_BundleID));
}

AssetBundle* AssetBundleLoadFromAsyncOperation::GetAssetBundle()
{
    // The job may not have queued the operation yet, and waiting for the queue would then miss it.
    while (!IsDone() && !m_IsQueued.load(std::memory_order_acquire))
        Thread::Sleep(0.0005);
    if (!IsDone())
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
    return dynamic_object_cast<AssetBundle>(Object::FindLoaded(m_BundleID));
}

// The first failure wins, and later ones are dropped. After a CRC mismatch, for example,
// FinishConversion still reports kBundleDecompressionFailed, but the message with both checksums
// stays.
void AssetBundleLoadFromAsyncOperation::SetResult(AssetBundleLoadResult result, core::string message)
{
    Mutex::AutoLock lock(m_MessageMutex);
    if (m_Result != kBundleLoaded)
        return;
    m_ErrorMessage = message.empty() ? GetAssetBundleLoadMessage(result, m_Name) : std::move(message);
    m_Result.store(result, std::memory_order_release);
}

// Takes back a CRC mismatch so that a download can follow, but no other failure: a cancellation
// from another thread must hold.
void AssetBundleLoadFromAsyncOperation::ForgetOtherCRC()
{
    Mutex::AutoLock lock(m_MessageMutex);
    if (m_Result == kBundleHasOtherCRC)
        m_Result.store(kBundleLoaded, std::memory_order_release);
}

core::string AssetBundleLoadFromAsyncOperation::GetErrorMessage() const
{
    Mutex::AutoLock lock(m_MessageMutex);
    return m_ErrorMessage;
}

// --- Opening the archive ---

AssetBundleLoadFromAsyncOperation::OpenResult
AssetBundleLoadFromAsyncOperation::OpenArchive(const FileSystemEntry& entry, uint64_t offset,
                                               std::shared_ptr<ArchiveSource> source)
{
    // An archive that is streamed or has no directory gives kMustBeConverted. A wrong CRC in a
    // readable one gives kCannotOpen with the result already set. Other failures set no result
    // here, and Perform reports them as kBundleReadFailed.
    ArchiveStorage* storage = new ArchiveStorage;
    const ArchiveResult result = storage->Open(entry, offset);
    const bool isReadable = storage->HasDirectory() && !storage->IsStreamed();
    if (result == kArchiveOK && isReadable && CheckCRC(*storage))
    {
        storage->Close(); // until one of its files is read
        storage->source = std::move(source);
        m_Archive = std::make_unique<BundleArchive>(*storage);
        return kIsOpen;
    }
    storage->Release();
    return result == kArchiveOK && !isReadable ? kMustBeConverted : kCannotOpen;
}

bool AssetBundleLoadFromAsyncOperation::CheckCRC(ArchiveStorage& storage)
{
    if (m_ExpectedCRC == 0)
        return true;
    dynamic_array<uint8_t> buffer(kMemTempAlloc);
    buffer.resize_uninitialized(kReadSize);
    uint32_t crc = CRC32Begin();
    uint64_t bytesRead;
    // A stream of 300 KB is read as 128, 128 and 44 KB. A failed read ends the loop early, and the
    // checksum of that part is then compared like a full one.
    for (uint64_t position = 0; position < storage.GetStreamSize(); position += bytesRead)
    {
        const uint64_t size = std::min(buffer.size(), storage.GetStreamSize() - position);
        if (!storage.Read(position, size, buffer.data(), bytesRead))
            break;
        crc = CRC32Update(crc, buffer.data(), bytesRead);
    }
    return CompareCRC(CRC32End(crc));
}

bool AssetBundleLoadFromAsyncOperation::CompareCRC(uint32_t crc)
{
    if (crc == m_ExpectedCRC)
        return true;
    SetResult(kBundleHasOtherCRC,
              core::Format("CRC Mismatch. Provided %x, calculated %x from data. Will not load AssetBundle '%s'",
                           m_ExpectedCRC, crc, m_Name.c_str()));
    return false;
}

// --- On the loading thread ---

void AssetBundleLoadFromAsyncOperation::Perform()
{
    // Covers an opening that failed without setting a result; a failure already set stays.
    if (!m_Archive)
        SetResult(kBundleReadFailed);
    const dynamic_array<core::string> paths =
        m_Archive ? m_Archive->GetFilePaths(BundleArchive::kSerializedFiles) : dynamic_array<core::string>();
    if (GetResult() == kBundleLoaded && OpenFiles(paths))
        LoadBundleObject(paths[0]);
    else
        m_Archive = nullptr; // scripts may keep the operation for long
}

bool AssetBundleLoadFromAsyncOperation::OpenFiles(const dynamic_array<core::string>& paths)
{
    PersistentManager& persistentManager = *GetPersistentManager();
    // Held to the end, so that no other load can open the same files between the check and the
    // opening here.
    const PersistentManager::FilesLock lock(persistentManager, LoadingTurn::kBetweenObjects);
    if (paths.empty())
    {
        m_Archive->ReportDamage();
        SetResult(kBundleHasNoSerializedFile);
    }
    else if (std::ranges::any_of(paths,
                                 [&](const core::string& path) { return persistentManager.IsStreamLoaded(path); }))
        SetResult(kBundleAlreadyLoaded);
    if (GetResult() != kBundleLoaded)
        return false;

    m_Archive->Mount();
    if (LoadSerializedFiles(paths))
        return true;
    // LoadSerializedFiles may have stopped halfway, so each path is unloaded, whether it was
    // opened or not.
    for (const core::string& path : paths)
        persistentManager.UnloadStream(path, true);
    m_Archive = nullptr; // before another thread opens the files again
    return false;
}

// Opens the files before it checks the first one. On failure it leaves those already opened to
// OpenFiles, which unloads them. An incompatible file, unlike one that can't be opened, isn't
// reported as damage.
bool AssetBundleLoadFromAsyncOperation::LoadSerializedFiles(const dynamic_array<core::string>& paths)
{
    for (const core::string& path : paths)
        if (!GetPersistentManager()->LoadExternalStream(
                path, {.path = path, .reader = AssetBundleLoadingCache::CreateReader(path)}))
        {
            m_Archive->ReportDamage();
            SetResult(kBundleOfOtherVersion);
            return false;
        }
    core::string error;
    for (const core::string& path : paths)
        if (m_ChecksCompatibility && !CheckSerializedFileCompatibility(path, m_Name, error))
        {
            SetResult(kBundleOfOtherVersion, error);
            return false;
        }
    return true;
}

/// Loads the bundle's own object. In a bundle of scenes it is the second one.
void AssetBundleLoadFromAsyncOperation::LoadBundleObject(const core::string& path)
{
    PersistentManager& persistentManager = *GetPersistentManager();
    LoadingTurn::AutoLock turn(persistentManager.GetLoadingTurn(), LoadingTurn::kBetweenObjects);
    // Stops at the first match. If neither object is an AssetBundle, no failure is set, and
    // CompleteAssetBundle creates a bundle object when it finds none.
    for (const int64_t pathID : {1, 2})
        if (persistentManager.GetTypeOfStoredObject(path, pathID) == &AssetBundle::GetClassType())
        {
            m_BundleFilePath = path;
            m_StoredBundleID = persistentManager.GetInstanceIDFromPathAndFileID(path, pathID);
            persistentManager.ReadObjectThreaded(m_StoredBundleID);
            persistentManager.ExtractAwakeFromLoadQueueForIDs(&m_StoredBundleID, 1, m_LoadedObjects);
            return;
        }
}

// --- On the main thread ---

void AssetBundleLoadFromAsyncOperation::IntegrateMainThread()
{
    // Done even after a failure or cancellation, as the object may have been read by then. It
    // comes before CompleteAssetBundle, which looks the object up with FindLoaded.
    m_LoadedObjects.RegisterLoadedObjects();
    m_LoadedObjects.PersistentManagerAwakeFromLoad();
    m_LoadedObjects.Clear();
    if (GetResult() == kBundleLoaded)
        CompleteAssetBundle();
    if (GetResult() != kBundleLoaded && GetResult() != kBundleLoadCancelled)
        LogError("%s", GetErrorMessage().c_str());
    SetProgress(1);
}

void AssetBundleLoadFromAsyncOperation::CompleteAssetBundle()
{
    auto* bundle = static_cast<AssetBundle*>(Object::FindLoaded(m_StoredBundleID));
    if (!bundle)
    {
        const NativeTypeRecord& type = AssetBundle::GetClassType();
        bundle = static_cast<AssetBundle*>(Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault));
        bundle->Reset();
        bundle->AwakeFromLoad(kAwakeDefault);
    }
    // From here on the archive belongs to the bundle, also if the check below fails and the bundle
    // is unloaded.
    bundle->archive = std::move(m_Archive);

    core::string error;
    if (m_ChecksCompatibility && !bundle->CheckRuntimeCompatibility(m_Name, error))
    {
        SetResult(kBundleOfOtherVersion, error);
        UnloadAssetBundle(*bundle, kDestroyLoadedObjects);
        return;
    }
    GetAssetBundleManager().RegisterAssetBundle(*bundle, m_BundleFilePath);
    // Set last: GetAssetBundle and LoadNow look the bundle up by this ID, so an incompatible one
    // isn't handed out.
    m_BundleID = bundle->GetInstanceID();
}

// --- Conversion ---

ArchiveCompression GetConvertedCompression()
{
    return GetCachingManager().IsCompressionEnabled() ? kArchiveLZ4 : kArchiveStored;
}

AssetBundleConvertingLoadOperation::~AssetBundleConvertingLoadOperation() = default;

float AssetBundleConvertingLoadOperation::GetProgress() const
{
    // Conversion makes up nine tenths. Half converted and not yet loading gives 0.1 * 0 + 0.9 *
    // 0.5 = 0.45.
    return IsBundleComplete() ? 1
                              : 0.1F * AssetBundleLoadFromAsyncOperation::GetProgress() + 0.9F * m_ConversionProgress;
}

bool AssetBundleConvertingLoadOperation::FeedData(const void* bytes, size_t size)
{
    if (GetResult() != kBundleLoaded || HasArchive())
        return false;
    // The converter reports to HeaderReady and DirectoryReady through the Listener. A result that
    // they set takes precedence over kBundleDecompressionFailed below.
    if (!m_Converter)
        m_Converter = std::make_unique<ArchiveStorageConverter>(static_cast<Listener&>(*this));
    if (!m_Converter->AddInput(bytes, size))
    {
        SetResult(kBundleDecompressionFailed);
        return false;
    }
    m_ConversionProgress = m_Converter->GetProgress();
    return true;
}

void AssetBundleConvertingLoadOperation::FinishConversion()
{
    if (!HasArchive() && !OpenConverted())
        SetResult(kBundleDecompressionFailed);
    // What is left of a failed load: scripts may keep the operation for long.
    m_Converter = nullptr;
    m_Folder = nullptr;
}

// The order keeps wrong bundles out of the cache: finish the archive, check its CRC, and only then
// let KeepFolder move it. If no bytes ever came, there is no converter, and this fails.
bool AssetBundleConvertingLoadOperation::OpenConverted()
{
    uint32_t crc = 0;
    if (GetResult() != kBundleLoaded || !m_Converter || !m_Converter->Finish(&crc))
        return false;
    m_Converter = nullptr;
    if (!CheckConvertedCRC(crc))
        return false;
    // May replace m_Folder, so the archive's path is asked for afterwards.
    KeepFolder(m_Folder);
    const FileSystemEntry archive(ResolvePath(m_Folder->GetArchivePath()));
    if (OpenArchive(archive, 0, std::move(m_Folder)) != kIsOpen)
        return false;
    m_ConversionProgress = 1;
    return true;
}

/// The converter counts nothing when it only copies.
bool AssetBundleConvertingLoadOperation::CheckConvertedCRC(uint32_t crc)
{
    if (m_ExpectedCRC == 0)
        return true;
    // A sum of 0 is taken as not counted, so the written archive is opened and CheckCRC reads it
    // through. A true sum of 0 goes the same way, with the same answer.
    const bool isRight = crc != 0 ? CompareCRC(crc)
                                  : OpenArchive(FileSystemEntry(ResolvePath(m_Folder->GetArchivePath())), 0) == kIsOpen;
    // It was opened just for the check, and KeepFolder may still move the files. With the expected
    // CRC cleared, the final OpenArchive doesn't read everything a second time.
    CloseArchive();
    m_ExpectedCRC = 0;
    return isRight;
}

std::unique_ptr<BundleFolder> AssetBundleConvertingLoadOperation::CreateFolder(const ArchiveStorageConverter& converter)
{
    constexpr size_t kLongestName = 64;
    const dynamic_array<ArchiveNode>& nodes = converter.GetSourceDirectory();
    return CreateBundleFolderInMemory(nodes.empty() ? "QuarnAssetBundle"
                                                    : GetLastPathNameComponent(nodes[0].path).substr(0, kLongestName));
}

// Decides where the output goes before the converter writes any. The checksum is requested only if
// one is expected.
bool AssetBundleConvertingLoadOperation::HeaderReady(ArchiveStorageConverter& converter)
{
    m_Folder = CreateFolder(converter);
    if (!m_Folder)
    {
        SetResult(kBundleCacheFailed);
        return false;
    }
    return converter.Begin(m_Folder->GetArchivePath(), GetConvertedCompression(), kReadSize, m_ExpectedCRC != 0);
}

bool AssetBundleConvertingLoadOperation::DirectoryReady(const dynamic_array<ArchiveNode>& nodes)
{
    // An archive without a serialized file, or without any file, is no bundle. It is refused here,
    // before its remaining data is converted.
    if (std::ranges::any_of(nodes, [](const ArchiveNode& node) { return node.flags & kArchiveNodeIsSerializedFile; }))
        return true;
    SetResult(kNoAssetBundle);
    return false;
}

void AssetBundleConvertingLoadOperation::ConvertFile(const FileSystemEntry& entry, uint64_t offset)
{
    File file;
    file.Open(entry, kFileModeRead);
    dynamic_array<uint8_t> buffer(kMemTempAlloc);
    buffer.resize_uninitialized(kReadSize);
    uint64_t position = offset, bytesRead;
    for (; file.ReadAt(position, buffer.size(), buffer.data(), bytesRead) && bytesRead > 0; position += bytesRead)
        if (!FeedData(buffer.data(), bytesRead))
            break;
    // Nothing was taken: the file could not be read, or FeedData refused the first piece. In the
    // second case a failure is already set and stays. This comes before FinishConversion, whose
    // own failure would otherwise win.
    if (position == offset)
        SetResult(kBundleReadFailed);
    FinishConversion();
}

// --- Sources ---

AssetBundleLoadFromFileOperation::AssetBundleLoadFromFileOperation(MemLabelId label, core::string_ref path,
                                                                   uint64_t offset, uint32_t crc)
    : AssetBundleConvertingLoadOperation(label, GetLastPathNameComponent(path), crc)
    , m_Path(ResolvePath(path))
    , m_Offset(offset)
{
}

void AssetBundleLoadFromFileOperation::OpenSource()
{
    const FileSystemEntry entry(m_Path);
    // An archive that can be read in place stays where it is. For kCannotOpen nothing is done, and
    // Perform reports it.
    if (OpenArchive(entry, m_Offset) == kMustBeConverted)
        ConvertFile(entry, m_Offset);
}

AssetBundleLoadFromMemoryOperation::AssetBundleLoadFromMemoryOperation(MemLabelId label, dynamic_array<uint8_t> bytes,
                                                                       uint32_t crc)
    : AssetBundleConvertingLoadOperation(label, "Memory", crc), m_Bytes(std::move(bytes))
{
}

void AssetBundleLoadFromMemoryOperation::OpenSource()
{
    // These bytes pass through the converter even if the archive could be read as it is. They are
    // freed before the converted copy is opened. A refusal shows in the result, so the return
    // value isn't needed.
    FeedData(m_Bytes.data(), m_Bytes.size());
    m_Bytes.clear_dealloc();
    FinishConversion();
}

AssetBundleLoadFromStreamOperation::AssetBundleLoadFromStreamOperation(MemLabelId label, ScriptingObjectPtr stream,
                                                                       uint32_t bufferSize, uint32_t crc)
    : AssetBundleConvertingLoadOperation(label, "IO.Stream", crc)
    , m_Stream(std::make_shared<ManagedStreamFile>(stream, bufferSize))
{
}

void AssetBundleLoadFromStreamOperation::OpenSource()
{
    FileSystemEntry entry;
    entry.SetAccessor(m_Stream.get());
    // The entry holds a bare pointer, so the archive gets a share in the stream as its source. The
    // operation gives up its own share below, as a converted stream isn't needed again.
    if (OpenArchive(entry, 0, m_Stream) == kMustBeConverted)
        ConvertFile(entry, 0);
    m_Stream = nullptr;
}
