#include "Modules/AssetBundle/AssetBundleRecompressOperation.h"

#include "Runtime/Core/Hash.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/Archives/ArchiveStorage.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <algorithm>

static ProfilerMarker s_Recompress("AssetBundles.RecompressBundle", kProfilerOther);
static constexpr size_t kReadSize = 128 * 1024;
static constexpr uint32_t kLargestBlock = 64 * 1024 * 1024;

/// Operations that write the same file take turns.
static Mutex& GetOutputMutex(const core::string& path)
{
    static Mutex s_Mutexes[16];
    return s_Mutexes[core::HashBytes(path.data(), path.size()) % std::size(s_Mutexes)];
}

AssetBundleRecompressOperation::AssetBundleRecompressOperation(MemLabelId label, core::string_ref inputPath,
                                                               core::string_ref outputPath, const Settings& settings,
                                                               uint32_t crc)
    : AsyncOperation(label)
    , m_InputPath(inputPath)
    , m_OutputPath(outputPath)
    , m_TemporaryPath(NormalizePath(ResolvePath(outputPath)))
    , m_Settings(settings)
    , m_ExpectedCRC(crc)
    , m_Job([](void* self) { static_cast<AssetBundleRecompressOperation*>(self)->Run(); }, this)
{
}

core::string AssetBundleRecompressOperation::GetHumanReadableResult() const
{
    return GetAssetBundleLoadMessage(m_Result, m_InputPath);
}

void AssetBundleRecompressOperation::Start()
{
    Retain(); // until the main thread has told everybody
    static constexpr auto tell = [](void* self)
    {
        static_cast<AssetBundleRecompressOperation*>(self)->InvokeCompletionEvent();
        static_cast<AssetBundleRecompressOperation*>(self)->Release();
    };
    // m_Job is in use until its job is over, so another one calls the main thread.
    BackgroundJobQueue& queue = *GetBackgroundJobQueue();
    queue.ScheduleJob([](void* self) { GetBackgroundJobQueue()->ScheduleTask(tell, self); }, this,
                      queue.ScheduleJobWithPriority(m_Job));
}

// --- In the background ---

void AssetBundleRecompressOperation::Run()
{
    AssetBundleLoadResult result;
    {
        Mutex::AutoLock lock(GetOutputMutex(m_TemporaryPath));
        do
            m_TemporaryPath += ".tmp";
        while (IsFileOrDirectoryCreated(m_TemporaryPath)); // it may be the input
        result = Recompress();
        if (result != kBundleLoaded)
            DeleteIfExists(m_TemporaryPath);
    }
    if (result == kBundleLoaded)
        m_Progress = 1;
    m_Result = result;
    m_IsDone = true;
}

AssetBundleLoadResult AssetBundleRecompressOperation::Recompress()
{
    const ProfilerMarker::AutoSample sample(s_Recompress);
    AssetBundleLoadResult result = CheckOutput();
    if (result == kBundleLoaded)
        result = ConvertInput();
    if (result == kBundleLoaded)
        result = CheckOutput(); // again, since the conversion took a while
    if (result != kBundleLoaded)
        return result;
    const bool isThere = IsFileCreated(m_OutputPath);
    if (MoveFileReplacing(m_TemporaryPath, m_OutputPath))
        return kBundleLoaded;
    return isThere ? kBundleTargetInUse : kBundleInternalError;
}

/// Checks the file that is to be replaced: it must be a bundle, and nobody may read it.
AssetBundleLoadResult AssetBundleRecompressOperation::CheckOutput() const
{
    const core::string path = ResolvePath(m_OutputPath);
    if (IsBundleArchiveMounted(path))
        return kBundleTargetLoaded;
    if (!IsFileCreated(path))
        return kBundleLoaded;
    ArchiveStorage* storage = new ArchiveStorage;
    const bool isArchive = storage->Open(FileSystemEntry(path), 0, false) == kArchiveOK;
    const BundleArchive archive(*storage);
    if (!isArchive)
        return kBundleTargetIsOther;
    storage->Close();
    return std::ranges::any_of(archive.GetFilePaths(BundleArchive::kSerializedFiles),
                               [](const core::string& file) { return GetPersistentManager()->IsStreamLoaded(file); })
               ? kBundleTargetLoaded
               : kBundleLoaded;
}

AssetBundleLoadResult AssetBundleRecompressOperation::ConvertInput()
{
    File input;
    input.Open(ResolvePath(m_InputPath), kFileModeRead);
    dynamic_array<uint8_t> buffer(kMemTempAlloc);
    buffer.resize_uninitialized(kReadSize);
    ArchiveStorageConverter converter(static_cast<Listener&>(*this));
    uint64_t position = 0, bytesRead;
    for (; input.ReadAt(position, buffer.size(), buffer.data(), bytesRead) && bytesRead > 0; position += bytesRead)
    {
        if (!converter.AddInput(buffer.data(), bytesRead))
            return m_HasNoBundle ? kNoAssetBundle : kBundleDecompressionFailed;
        m_Progress = std::min(converter.GetProgress(), 0.99F); // 1 says that it is done
    }
    uint32_t crc;
    if (position == 0)
        return kBundleReadFailed;
    if (!converter.Finish(&crc))
        return kBundleDecompressionFailed;
    if (m_ExpectedCRC == 0 || crc == m_ExpectedCRC)
        return kBundleLoaded;
    if (crc != 0)
        return kBundleHasOtherCRC;
    LogWarning("No CRC computed to test against expectedCRC when recompressing AssetBundle %s. No CRC is computed when "
               "the source and destination format are the same.",
               m_InputPath.c_str());
    return kBundleLoaded;
}

bool AssetBundleRecompressOperation::HeaderReady(ArchiveStorageConverter& converter)
{
    const uint32_t blockSize = m_Settings.blockSize ? std::min(m_Settings.blockSize, kLargestBlock) : kReadSize;
    return converter.Begin(m_TemporaryPath, ArchiveCompression(m_Settings.compression), blockSize, m_ExpectedCRC != 0);
}

bool AssetBundleRecompressOperation::DirectoryReady(const dynamic_array<ArchiveNode>& nodes)
{
    m_HasNoBundle =
        std::ranges::none_of(nodes, [](const ArchiveNode& node) { return node.flags & kArchiveNodeIsSerializedFile; });
    return !m_HasNoBundle;
}
