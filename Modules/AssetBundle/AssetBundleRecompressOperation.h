#pragma once

#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Runtime/Files/Archives/ArchiveStorageConverter.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Player/AsyncOperation.h"

/// Rewrites the file of a bundle with another compression, or with none. The output, which may be the input, is
/// replaced in one step when all is done; no file of a loaded bundle is touched.
///
///     auto* operation = NewWithLabel<AssetBundleRecompressOperation>(kMemFile, kMemFile, input, output, settings, 0);
///     operation->Start();
class AssetBundleRecompressOperation final : public AsyncOperation, private ArchiveStorageConverter::Listener
{
public:
    /// How to write the file. Scripts pass this struct as it lies in memory.
    struct Settings
    {
        uint32_t compression = kArchiveLZ4; ///< or kArchiveStored
        uint32_t level = 0;                 ///< ignored by LZ4
        uint32_t blockSize = 0;             ///< 0: the usual one
    };

    /// `crc` is the checksum that the uncompressed data must have, or 0 for any.
    AssetBundleRecompressOperation(MemLabelId label, core::string_ref inputPath, core::string_ref outputPath,
                                   const Settings& settings, uint32_t crc);

    void Start();

    bool IsDone() const override { return m_IsDone; }
    float GetProgress() const override { return m_Progress; }
    void SetPriority(int32_t priority) override { m_Job.SetPriority(priority); }

    const core::string& GetInputPath() const { return m_InputPath; }
    const core::string& GetOutputPath() const { return m_OutputPath; }
    AssetBundleLoadResult GetResult() const { return m_Result; }
    bool HasSucceeded() const { return m_IsDone && m_Result == kBundleLoaded; }
    core::string GetHumanReadableResult() const;

private:
    ~AssetBundleRecompressOperation() override = default;

    void Run(); // runs as a background job
    AssetBundleLoadResult Recompress();
    AssetBundleLoadResult ConvertInput();
    AssetBundleLoadResult CheckOutput() const;
    bool HeaderReady(ArchiveStorageConverter& converter) override;
    bool DirectoryReady(const dynamic_array<ArchiveNode>& nodes) override;

    const core::string m_InputPath;
    const core::string m_OutputPath;
    core::string m_TemporaryPath; // lies beside the output, and has a name that nothing else has
    const Settings m_Settings;
    const uint32_t m_ExpectedCRC;
    bool m_HasNoBundle = false;

    BackgroundJobWithPriority m_Job;
    std::atomic<float> m_Progress{0};
    std::atomic<AssetBundleLoadResult> m_Result{kBundleLoaded};
    std::atomic<bool> m_IsDone{false};
};
