#pragma once

#include "Modules/AssetBundle/BundleArchive.h"
#include "Runtime/Files/Archives/ArchiveStorageConverter.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Player/Loading/PreloadManagerOperation.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Threads/Mutex.h"

class AssetBundle;
class ManagedStreamFile;

// How loading a bundle ended. Scripts know the numbers.
enum AssetBundleLoadResult : uint32_t
{
    kBundleLoaded = 0,
    kBundleLoadCancelled = 1,
    kBundleHasOtherCRC = 2,
    kBundleCacheFailed = 3,
    kNoAssetBundle = 4,
    kBundleHasNoSerializedFile = 5,
    kBundleOfOtherVersion = 6,
    kBundleAlreadyLoaded = 7,
    kBundleReadFailed = 8,
    kBundleDecompressionFailed = 9,
    kBundleInternalError = 10,
    // These are results of a recompression.
    kBundleTargetInUse = 11,   ///< the output cannot be replaced
    kBundleTargetLoaded = 12,  ///< a loaded bundle reads the output
    kBundleTargetIsOther = 13, ///< the output is a file, but no bundle
};
/// Returns the message for the log and for scripts. It is empty for a success.
core::string GetAssetBundleLoadMessage(AssetBundleLoadResult result, core::string_ref name);

/// Loads an asset bundle, in three steps: a background job opens the archive (OpenSource, of the derived class), the
/// loading thread opens its files (Perform), the main thread makes the bundle known. For scripts that wait, the main
/// thread does all of them at once:
///
///     auto* operation = NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, path, offset, crc);
///     operation->LoadInBackground();
///     ...
///     AssetBundle* bundle = operation->GetAssetBundle();
///
/// What goes wrong first is the result; it stands in the log in the end.
class AssetBundleLoadFromAsyncOperation : public PreloadManagerOperation
{
public:
    void LoadInBackground();
    /// Loads the bundle at once. Returns null if that fails.
    AssetBundle* LoadNow();

    bool IsDone() const override { return GetResult() != kBundleLoaded || PreloadManagerOperation::IsDone(); }
    void Perform() override;
    void IntegrateMainThread() override;

    /// Finishes loading if need be, and returns the bundle. Returns null if that fails.
    AssetBundle* GetAssetBundle();
    bool IsBundleComplete() const { return m_BundleID != 0; }

    AssetBundleLoadResult GetResult() const { return m_Result.load(std::memory_order_acquire); }
    core::string GetErrorMessage() const;

    /// Sets whether bundles are refused if their scripts and classes differ from those of the game.
    void SetEnableCompatibilityChecks(bool enable) { m_ChecksCompatibility = enable; }

protected:
    /// `name` is for messages.
    AssetBundleLoadFromAsyncOperation(MemLabelId label, core::string_ref name, uint32_t crc);
    ~AssetBundleLoadFromAsyncOperation() override;

    /// Opens the archive. It has to end with OpenArchive or with a result.
    virtual void OpenSource() = 0;

    enum OpenResult
    {
        kCannotOpen,
        kIsOpen,
        kMustBeConverted
    };
    /// `source` is what the entry lies in. It is kept with the bundle.
    OpenResult OpenArchive(const FileSystemEntry& entry, uint64_t offset,
                           std::shared_ptr<ArchiveSource> source = nullptr);
    bool HasArchive() const { return m_Archive != nullptr; }
    void CloseArchive() { m_Archive = nullptr; }

    /// Sets the result, unless there is one already. An empty message stands for the usual one.
    void SetResult(AssetBundleLoadResult result, core::string message = {});
    /// Forgets that the checksum was wrong. Call it if there is another copy of the bundle, which may have the right
    /// one.
    void ForgetOtherCRC();
    bool CompareCRC(uint32_t crc); ///< sets the result, too

    const core::string m_Name;
    uint32_t m_ExpectedCRC; ///< 0: the checksum doesn't matter

private:
    void OpenAndQueue();
    bool CheckCRC(ArchiveStorage& storage);
    bool OpenFiles(const dynamic_array<core::string>& paths);
    bool LoadSerializedFiles(const dynamic_array<core::string>& paths);
    void LoadBundleObject(const core::string& path);
    void CompleteAssetBundle();

    std::atomic<AssetBundleLoadResult> m_Result{kBundleLoaded};
    mutable Mutex m_MessageMutex; // guards the message, and decides which result is first
    core::string m_ErrorMessage;
    std::atomic<bool> m_ChecksCompatibility{true};

    std::unique_ptr<BundleArchive> m_Archive; // belongs to the bundle as soon as there is one
    std::atomic<bool> m_IsQueued{false};      // the preload manager has the operation
    AwakeFromLoadQueue m_LoadedObjects;       // has the bundle object, unless the archive has none
    int32_t m_StoredBundleID = 0;
    core::string m_BundleFilePath;
    int32_t m_BundleID = 0; // 0 until the bundle is complete
};

/// Returns the compression that scripts have chosen for their caches.
ArchiveCompression GetConvertedCompression();

/// Loads archives that cannot be read where they are: they are converted, usually into memory, while they arrive.
class AssetBundleConvertingLoadOperation : public AssetBundleLoadFromAsyncOperation,
                                           private ArchiveStorageConverter::Listener
{
public:
    float GetProgress() const override;

protected:
    using AssetBundleLoadFromAsyncOperation::AssetBundleLoadFromAsyncOperation;
    ~AssetBundleConvertingLoadOperation() override;

    /// Takes the next bytes of the archive. Returns false if loading has failed.
    bool FeedData(const void* bytes, size_t size);
    void FinishConversion();
    void ConvertFile(const FileSystemEntry& entry, uint64_t offset);

    /// Makes the place for the new archive. Returns null if that fails.
    virtual std::unique_ptr<BundleFolder> CreateFolder(const ArchiveStorageConverter& converter);
    /// Called when the new archive is complete and has the right checksum. The folder may be exchanged for its last
    /// place.
    virtual void KeepFolder(std::unique_ptr<BundleFolder>& folder) {}

private:
    bool OpenConverted();
    bool CheckConvertedCRC(uint32_t crc);
    bool HeaderReady(ArchiveStorageConverter& converter) override;
    bool DirectoryReady(const dynamic_array<ArchiveNode>& nodes) override;

    std::unique_ptr<BundleFolder> m_Folder;
    std::unique_ptr<ArchiveStorageConverter> m_Converter;
    std::atomic<float> m_ConversionProgress{0};
};

class AssetBundleLoadFromFileOperation final : public AssetBundleConvertingLoadOperation
{
public:
    /// `offset` is where the archive begins in the file.
    AssetBundleLoadFromFileOperation(MemLabelId label, core::string_ref path, uint64_t offset, uint32_t crc);

private:
    void OpenSource() override;

    core::string m_Path;
    uint64_t m_Offset;
};

class AssetBundleLoadFromMemoryOperation final : public AssetBundleConvertingLoadOperation
{
public:
    AssetBundleLoadFromMemoryOperation(MemLabelId label, dynamic_array<uint8_t> bytes, uint32_t crc);

private:
    void OpenSource() override;

    dynamic_array<uint8_t> m_Bytes;
};

/// Reads a stream of a script's own: now, or as long as the bundle is loaded.
class AssetBundleLoadFromStreamOperation final : public AssetBundleConvertingLoadOperation
{
public:
    AssetBundleLoadFromStreamOperation(MemLabelId label, ScriptingObjectPtr stream, uint32_t bufferSize, uint32_t crc);

private:
    void OpenSource() override;

    std::shared_ptr<ManagedStreamFile> m_Stream;
};
