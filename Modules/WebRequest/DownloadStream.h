/*
 * Passes the questions of a stream's reader on to a download handler, and holds references to the
 * handler and, if given, its request. The stream counts its own references, starting with one for
 * its creator, and deletes itself with the last.
 */
#pragma once

#include "Modules/WebRequest/IWWWStream.h"
#include "Modules/WebRequest/QuarnWebRequest.h"

/// Lets sounds and films read the data of a download handler while they arrive.
class DownloadStream final : public IWWWStream
{
public:
    /// If a request is given, it ends with the stream.
    explicit DownloadStream(DownloadHandler& handler, QuarnWebRequest* request = nullptr)
        : m_Handler(&handler), m_Request(request)
    {
    }

    void AddRef() override { m_RefCount.fetch_add(1, std::memory_order_relaxed); }
    void Release() override
    {
        if (m_RefCount.fetch_sub(1, std::memory_order_acq_rel) != 1)
            return;
        // Others may hold references to the request too, so letting go of this one wouldn't stop
        // the transfer.
        if (m_Request)
            m_Request->Abort();
        DeleteWithLabel(this, kMemWebRequest);
    }

    bool HasFailed() override { return m_Handler->IsAborted(); }
    bool IsDone() override { return m_Handler->IsDone(); }
    void Lock() override { m_Handler->Lock(); }
    void Unlock() override { m_Handler->Unlock(); }
    const uint8_t* GetData() override { return m_Handler->GetData(); }
    uint32_t GetBytesReceived() override { return uint32_t(m_Handler->GetDataLength()); }
    float GetProgress() override { return m_Handler->GetProgress(); }
    bool IsTotalSizeKnown() override { return IsDone() || m_Handler->IsContentLengthKnown(); }
    // Once the download is done, the bytes that came count, not the length in the headers, which
    // may be missing or differ.
    uint32_t GetTotalSize() override { return IsDone() ? GetBytesReceived() : uint32_t(m_Handler->GetContentLength()); }
    // OnReceiveHeaders sets this flag, so it can be true before the first byte of data.
    bool HasReceivedHeaders() override { return m_Handler->HasReceivedData(); }

private:
    std::atomic<int32_t> m_RefCount{1};
    SharedObjectRef<DownloadHandler> m_Handler;
    SharedObjectRef<QuarnWebRequest> m_Request;
};
