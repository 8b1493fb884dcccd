/*
 * Feeds a download into an asset bundle operation and hands out the finished bundle. The atomic
 * m_Stage steers the work: it climbs from kCreated to kLoaded, or drops to kFailed. Transfer
 * callbacks, an abort and GetAssetBundle may compete for a step, so they claim it by
 * compare-and-exchange, and the loser leaves the work alone. Loading starts when the content is
 * complete or when GetAssetBundle asks for it.
 */
#include "Modules/WebRequestAssetBundle/DownloadHandlerAssetBundle.h"

#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Loading/PreloadManager.h"

DownloadHandlerAssetBundle::DownloadHandlerAssetBundle(MemLabelId label, core::string_ref url, core::string_ref name,
                                                       const Hash128& version, uint32_t crc)
    : DownloadHandler(label)
    , m_Operation(NewWithLabel<AssetBundleLoadFromDownloadOperation>(kMemFile, kMemFile, url, name, version, crc))
{
    GetPreloadManager(); // made on the main thread
}

DownloadHandlerAssetBundle::~DownloadHandlerAssetBundle()
{
    // kFailed is -1 and so lies below kLoading: a failed operation is cancelled here too, even if
    // OnAbort did so before.
    if (m_Stage < kLoading)
        m_Operation->Cancel();
    m_Operation->Release();
    if (IsAborted() && !m_IsTaken && GetBackgroundJobQueue())
        GetBackgroundJobQueue()->ScheduleTask(
            [](void* id)
            {
                // The task carries the instance ID and not a pointer, since the bundle may be gone
                // by the time it runs. Null then means there is nothing to unload.
                if (auto* const bundle = static_cast<AssetBundle*>(Object::FindLoaded(int32_t(intptr_t(id)))))
                    UnloadAssetBundle(*bundle, kKeepLoadedObjects);
            },
            reinterpret_cast<void*>(intptr_t(m_Bundle.GetInstanceID())));
}

bool DownloadHandlerAssetBundle::SetLoadsAutomatically(bool load)
{
    uint32_t flags = m_Flags;
    do
    {
        // A failed exchange reloads flags, so a start that comes in between is noticed in the next
        // round. Writing the whole word loses nothing, because kHasStarted is known to be clear.
        if (flags & kHasStarted)
            return false;
    } while (!m_Flags.compare_exchange_weak(flags, load ? uint32_t(kLoadsAutomatically) : 0));
    return true;
}

// --- While it comes ---

WebError DownloadHandlerAssetBundle::OnStartDownload()
{
    m_Flags |= kHasStarted;
    const bool isCached = m_Operation->OpenFromCache();
    Stage stage = kCreated;
    m_Stage.compare_exchange_strong(stage, isCached ? kDownloaded : kDownloading); // unless it has been aborted
    return isCached ? kWebErrorNothingToTransfer : kWebErrorNone;
}

size_t DownloadHandlerAssetBundle::OnReceiveData(const uint8_t* data, size_t length)
{
    if (m_Stage != kDownloading)
        return 0;
    if (!m_Operation->ReceiveData(data, length))
    {
        Fail(m_Operation->GetErrorMessage(), "Error while downloading Asset Bundle: ");
        return 0;
    }
    m_ReceivedBytes += length;
    return length;
}

void DownloadHandlerAssetBundle::OnContentReceived()
{
    if (m_Stage != kDownloading)
        return;
    if (GetReceivedBytes() == 0)
        return Fail("Received no data", "Asset Bundle download is complete, but no data have been received", false);
    if (!m_Operation->FinishReceiving())
        return Fail(m_Operation->GetErrorMessage(), "Error while downloading Asset Bundle: ");
    // Read once, so that the new stage and the decision to load agree. If an abort has set kFailed
    // meanwhile, the exchange fails and no loading starts.
    const bool loads = LoadsAutomatically();
    Stage stage = kDownloading;
    if (m_Stage.compare_exchange_strong(stage, loads ? kLoading : kDownloaded) && loads)
        m_Operation->LoadInBackground();
}

void DownloadHandlerAssetBundle::OnAbort()
{
    Stage stage = m_Stage;
    // A failed exchange reloads stage, which is then tested again. From kLoading on it is too late
    // to cancel, and the loop ends.
    while (stage >= kCreated && stage < kLoading)
        if (m_Stage.compare_exchange_weak(stage, kFailed))
            return m_Operation->Cancel();
    DownloadHandler::OnAbort(); // what is being loaded goes on, but maybe for nobody
}

void DownloadHandlerAssetBundle::Fail(const core::string& message, const char* logged, bool logsMessage)
{
    // An abort sets kFailed as well, so an error that follows it is neither kept nor logged.
    if (m_Stage.exchange(kFailed) == kFailed)
        return;
    {
        Mutex::AutoLock lock(m_ErrorMutex);
        m_ErrorMessage = message;
    }
    SubmitLogFormat(kError | kNoStackTrace, 0, __FILE__, __LINE__, "%s%s", logged, logsMessage ? message.c_str() : "");
}

WebError DownloadHandlerAssetBundle::GetErrorCode() const
{
    if (m_Stage != kFailed)
        return kWebErrorNone;
    // A failure after 4096 bytes gives kWebErrorDataProcessing, one before the first byte
    // kWebErrorNoData.
    return GetReceivedBytes() > 0 ? kWebErrorDataProcessing : kWebErrorNoData;
}

core::string DownloadHandlerAssetBundle::GetErrorMessage() const
{
    Mutex::AutoLock lock(m_ErrorMutex);
    return m_ErrorMessage;
}

// --- The bundle ---

void DownloadHandlerAssetBundle::CompleteContent()
{
    if (m_Stage == kLoading)
        TakeBundle();
}

void DownloadHandlerAssetBundle::TakeBundle()
{
    m_Bundle = m_Operation->GetAssetBundle();
    if (m_Bundle.IsNull())
        Fail(m_Operation->GetErrorMessage(), "Error while getting Asset Bundle: ");
    else
        m_Stage = kLoaded;
}

AssetBundle* DownloadHandlerAssetBundle::GetAssetBundle()
{
    Stage stage = kDownloaded;
    // Starts the loading if it hasn't begun. In kLoaded the same bundle is returned again; before
    // kDownloaded, or after a failure, the result is null.
    if (m_Stage.compare_exchange_strong(stage, kLoading))
        m_Operation->LoadInBackground();
    if (m_Stage == kLoading)
        TakeBundle();
    m_IsTaken = !m_Bundle.IsNull();
    return m_Bundle;
}
