#pragma once

#include "Modules/WebRequest/DownloadHandler.h"
#include "Runtime/Files/File.h"

/// Writes what comes into a file.
class DownloadHandlerFile final : public DownloadHandler
{
public:
    explicit DownloadHandlerFile(MemLabelId label) : DownloadHandler(label) {}

    /// Makes the file. If there is one already, it is emptied, or goes on at its end.
    bool Open(core::string_ref path, bool append);
    /// Returns whether an unfinished file is removed.
    bool RemovesFileOnAbort() const { return m_RemovesFileOnAbort; }
    void SetRemovesFileOnAbort(bool remove) { m_RemovesFileOnAbort = remove; }

    size_t OnReceiveData(const uint8_t* data, size_t length) override;
    bool WantsErrorPages() const override { return !m_Appends; } // they would end up in the middle of the file
    void OnReceiveContentLength(uint64_t length) override { m_ExpectedLength = length; }
    void CompleteContent() override;
    void OnAbort() override;

    uint64_t GetDataLength() const override { return GetReceivedBytes(); }
    uint64_t GetCapacity() const override { return GetReceivedBytes(); }
    float GetProgress() const override { return ComputeProgress(m_IsDone, GetReceivedBytes(), m_ExpectedLength); }

private:
    Mutex m_Mutex; // guards the file
    File m_File;
    bool m_Appends = false;
    std::atomic<uint64_t> m_ExpectedLength{0};
    std::atomic<bool> m_RemovesFileOnAbort{false};
};
