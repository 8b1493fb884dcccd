#pragma once

#include "Host/Sound/System.h"

#include <atomic>
#include <memory>
#include <vector>

namespace SoundKit
{
/// The bytes of a sound, which are a part of a file or a piece of memory.
///
/// In a file that is still arriving, nobody can read ahead. What has been read of it is kept, so that decoders may go
/// back as they like.
class SoundFile
{
public:
    static Result Open(const FileFunctions& functions, const char* name, uint64_t offset, uint32_t length,
                       std::unique_ptr<SoundFile>& file);
    SoundFile(const void* data, size_t size) : m_Data(static_cast<const uint8_t*>(data)), m_Size(size) {}
    ~SoundFile();

    int64_t GetSize() const { return int64_t(m_Size); }
    int64_t GetPosition() const { return int64_t(m_Position); }
    /// Goes to a position. Returns false, and stays, when that is not possible yet.
    bool Seek(int64_t position);
    /// Reads bytes, and waits for those that have not arrived. If there are fewer than wanted, the file ends, or has
    /// failed.
    size_t Read(void* buffer, size_t size);
    bool HasFailed() const { return m_HasFailed; }   ///< once something could not be read
    const void* GetMemory() const { return m_Data; } ///< null for files

    /// Whether the next 32 KB, or all that is left, can be read without waiting. Takes what has arrived. After it has
    /// returned false, it wants 64 KB: on a slow line, that makes a few long breaks instead of a stutter.
    bool HasNextPart() { return HasPartAt(m_Position); }
    bool HasPartAt(size_t position);

    /// Ends every wait for data. Called from another thread.
    void Abort() { m_IsAborted = true; }

private:
    SoundFile(const FileFunctions& functions, void* handle) : m_Functions(functions), m_Handle(handle) {}
    size_t ReadFunction(void* buffer, size_t size);

    const uint8_t* m_Data = nullptr;
    FileFunctions m_Functions{};
    void* m_Handle = nullptr;
    size_t m_Offset = 0;
    size_t m_Size = 0;
    size_t m_Position = 0;
    bool m_IsArriving = false;
    bool m_IsRefilling = true;
    bool m_HasFailed = false;
    std::vector<uint8_t> m_Arrived; // all that was read while the file was arriving
    std::atomic<bool> m_IsAborted{false};
};
} // namespace SoundKit
