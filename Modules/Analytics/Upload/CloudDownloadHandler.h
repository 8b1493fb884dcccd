#pragma once

#include "Modules/Analytics/Upload/CloudWebRequest.h"
#include "Runtime/Files/File.h"

/// Counts what the servers of the statistics answer, writes it into a file if there is a path, and tells when it is
/// over.
class CloudDownloadHandler final : public DownloadHandler
{
public:
    CloudDownloadHandler(MemLabelId label, QuarnWebRequest& request, CloudWebRequestListener* listener)
        : DownloadHandler(label), m_Request(request), m_Listener(listener)
    {
    }

    /// Makes the folder and the file. Returns false if that fails.
    bool SetOutputPath(core::string_ref path);

    /// From here on nobody is told, and nothing is written. Waits for what is under way on another thread. Returns
    /// whether the transfer is over.
    bool Detach();

    size_t OnReceiveData(const uint8_t* data, size_t length) override;
    void OnReceiveContentLength(uint64_t length) override { m_ExpectedLength = length; }
    void CompleteContent() override;
    void OnAbort() override;

    uint64_t GetDataLength() const override { return GetReceivedBytes(); }
    uint64_t GetCapacity() const override { return GetReceivedBytes(); }
    float GetProgress() const override;

private:
    void Finish(bool hasFailed);

    QuarnWebRequest& m_Request; // owns this handler
    Mutex m_Mutex;              // guards all other members. Held while the listener is told.
    CloudWebRequestListener* m_Listener;
    core::string m_OutputPath;
    File m_File;
    bool m_IsDetached = false;
    bool m_IsOver = false;
    std::atomic<uint64_t> m_ExpectedLength{0};
};
