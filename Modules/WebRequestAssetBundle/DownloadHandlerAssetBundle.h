#pragma once

#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadFromDownloadOperation.h"
#include "Modules/WebRequest/DownloadHandler.h"
#include "Runtime/BaseClasses/PPtr.h"

/// Makes an asset bundle of the data while they arrive. Bundles with a version are kept on the disk, and not
/// transferred a second time.
class DownloadHandlerAssetBundle final : public DownloadHandler
{
public:
    /// `name` and `version` are those in the cache; a version of zeros is not kept. A checksum of 0 is not compared.
    DownloadHandlerAssetBundle(MemLabelId label, core::string_ref url, core::string_ref name, const Hash128& version,
                               uint32_t crc);

    /// The bundle, or null when it can't be loaded, or isn't there yet. Once everything has come, this waits for the
    /// work that is left. Main thread.
    AssetBundle* GetAssetBundle();

    /// Whether the bundle is loaded without anybody asking for it.
    bool LoadsAutomatically() const { return m_Flags & kLoadsAutomatically; }
    /// Returns false when it is too late.
    bool SetLoadsAutomatically(bool load);
    bool IsDownloadComplete() const { return m_Stage != kCreated && m_Stage != kDownloading; }

    WebError OnStartDownload() override;
    size_t OnReceiveData(const uint8_t* data, size_t length) override;
    void OnReceiveContentLength(uint64_t) override {}
    void OnContentReceived() override;
    bool CompletesOnMainThread() const override { return LoadsAutomatically(); }
    void CompleteContent() override;
    void OnAbort() override;

    uint64_t GetDataLength() const override { return GetReceivedBytes(); }
    uint64_t GetCapacity() const override { return GetReceivedBytes(); }
    float GetProgress() const override { return m_Stage == kFailed ? 1 : m_Operation->GetProgress(); }
    bool IsDone() const override { return m_Stage == kFailed || m_Stage == kDownloaded || m_Stage == kLoaded; }
    WebError GetErrorCode() const override;
    core::string GetErrorMessage() const override;

private:
    enum Stage
    {
        kFailed = -1,
        kCreated,
        kDownloading,
        kDownloaded,
        kLoading,
        kLoaded
    };
    enum Flags : uint32_t
    {
        kLoadsAutomatically = 1,
        kHasStarted = 2
    };

    ~DownloadHandlerAssetBundle() override;

    void TakeBundle();
    /// Notes the first failure. The log gets the message behind `logged`.
    void Fail(const core::string& message, const char* logged, bool logsMessage = true);

    AssetBundleLoadFromDownloadOperation* m_Operation; // with a reference
    PPtr<AssetBundle> m_Bundle;
    bool m_IsTaken = false; // a script has the bundle. Otherwise it is unloaded when an aborted request goes
    std::atomic<Stage> m_Stage{kCreated};
    std::atomic<uint32_t> m_Flags{0};
    mutable Mutex m_ErrorMutex;
    core::string m_ErrorMessage{kMemWebRequest}; // guarded
};
