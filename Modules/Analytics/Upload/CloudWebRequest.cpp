/*
 * Sends one POST request at a time and tells its listener at most once how it ended. Send puts the
 * request together with a CloudDownloadHandler, which counts or stores the answer as it comes in
 * and ends in Finish. Release cuts the listener off and gives up what is still under way; Send
 * calls it first, so a new request replaces the former one.
 */
#include "Modules/Analytics/Upload/CloudWebRequest.h"

#include "Modules/Analytics/Upload/CloudDownloadHandler.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"

#include <utility>

// --- The handler ---

bool CloudDownloadHandler::SetOutputPath(core::string_ref path)
{
    m_OutputPath = path;
    return CreateDirectoryRecursive(DeleteLastPathNameComponent(path)) && EnsureFileExists(path);
}

bool CloudDownloadHandler::Detach()
{
    Mutex::AutoLock lock(m_Mutex);
    m_Listener = nullptr;
    m_IsDetached = true;
    m_File.Close();
    return m_IsOver;
}

size_t CloudDownloadHandler::OnReceiveData(const uint8_t* data, size_t length)
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_IsDetached)
        return 0;
    uint64_t taken = length;
    if (!m_OutputPath.empty())
    {
        taken = 0;
        // Opened with the first data. An answer without a body leaves the empty file that
        // SetOutputPath has made.
        if (!m_File.IsOpen() && !m_File.Open(m_OutputPath, kFileModeWrite))
            return 0;
        m_File.Write(length, data, taken);
    }
    m_ReceivedBytes += taken;
    return taken;
}

void CloudDownloadHandler::CompleteContent()
{
    m_IsDone = true;
    Finish(false);
}

void CloudDownloadHandler::OnAbort()
{
    DownloadHandler::OnAbort();
    Finish(true);
}

void CloudDownloadHandler::Finish(bool hasFailed)
{
    Mutex::AutoLock lock(m_Mutex);
    // Closed before the listener is told, because CloudEventService moves or deletes the file in
    // that call.
    m_File.Close();
    m_IsOver = true;
    // The listener is taken out as it is told, so an abort after the completion doesn't tell it
    // again.
    if (CloudWebRequestListener* const listener = std::exchange(m_Listener, nullptr))
        listener->OnTransferFinished(uint32_t(m_Request.GetResponseCode()), hasFailed);
}

float CloudDownloadHandler::GetProgress() const
{
    if (m_IsDone)
        return 1;
    const uint64_t expected = m_ExpectedLength;
    // 300 of 1200 expected bytes give 0.25. Without a known length it stays at one half until the
    // end.
    return expected > 0 ? float(GetReceivedBytes()) / float(expected) : 0.5F;
}

// --- The request ---

CloudWebRequest::CloudWebRequest() = default;

CloudWebRequest::~CloudWebRequest()
{
    Release();
}

void CloudWebRequest::SetRequestHeader(core::string_ref name, uint32_t value)
{
    SetRequestHeader(name, core::Format("%u", value));
}

bool CloudWebRequest::Send(CloudWebRequestListener* listener)
{
    Release();
    if (!GetBackgroundJobQueue()) // nothing is transferred without jobs
        return false;
    m_Request = Adopt(QuarnWebRequest::Create());
    QuarnWebRequest* const request = m_Request.Get();
    request->SetURL(m_Url);
    request->SetSuppressErrorsToConsole(true);
    request->SetMethod(QuarnWebRequest::kPost);
    for (const WebHeaderList::Header& header : m_Headers)
        request->SetHeader(header.name, header.value);
    if (!m_UploadData.empty())
    {
        const std::span data(reinterpret_cast<const uint8_t*>(m_UploadData.data()), m_UploadData.size());
        auto* const body = NewWithLabel<UploadHandlerRaw>(kMemWebRequest, kMemWebRequest, data);
        body->KeepData();
        request->SetUploadHandler(body);
        body->Release();
    }

    m_DownloadHandler = Adopt(NewWithLabel<CloudDownloadHandler>(kMemWebRequest, kMemWebRequest, *request, listener));
    request->SetDownloadHandler(m_DownloadHandler.Get());
    if ((m_OutputFile.empty() || m_DownloadHandler->SetOutputPath(m_OutputFile)) && !IsFailure(request->Begin()))
        return true;
    Release();
    return false;
}

void CloudWebRequest::Release()
{
    // Detach comes first: the abort may lead to OnAbort and Finish, which then find no listener. A
    // transfer that is over isn't aborted.
    if (m_DownloadHandler && !m_DownloadHandler->Detach())
        m_Request->Abort();
    m_DownloadHandler = {};
    m_Request = {};
}
