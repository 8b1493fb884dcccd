/*
 * Declares the upload handler that reads its body from an opened file, with its size taken once by
 * Open and its position moved by Read.
 */
#pragma once

#include "Modules/WebRequest/UploadHandler.h"
#include "Runtime/Files/File.h"

/// Sends a file.
class UploadHandlerFile final : public UploadHandler
{
public:
    explicit UploadHandlerFile(MemLabelId label) : UploadHandler(label) {}

    bool Open(core::string_ref path);

    void Rewind() override;
    uint64_t Read(void* buffer, uint64_t size) override;
    uint64_t GetRemainingSize() const override { return m_Size - m_Position; }
    uint64_t GetBytesSent() const override { return m_Position; }
    float GetProgress() const override { return m_Size == 0 ? 1 : float(double(m_Position) / double(m_Size)); }

private:
    File m_File; // belongs to the thread that reads or rewinds
    uint64_t m_Size = 0;
    // Atomic, since progress may be asked for while another thread reads.
    std::atomic<uint64_t> m_Position{0};
};
