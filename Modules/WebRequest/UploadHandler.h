#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Threads/Mutex.h"

#include <span>

/// Provides what a web request sends. Its request, its script object and all other users have a reference each.
class UploadHandler : public SharedObject
{
public:
    static constexpr uint64_t kCannotRead = 0xFFFFFFFF;

    explicit UploadHandler(MemLabelId label) : SharedObject(label) {}

    /// Goes back to the first byte. Called before each hop that sends the data, on the threads of the request's steps.
    virtual void Rewind() = 0;
    /// Reads the next bytes, on the thread that transfers. Returns their number, or 0 at the end.
    virtual uint64_t Read(void* buffer, uint64_t size) = 0;

    // Any thread may call these.
    virtual uint64_t GetRemainingSize() const = 0;
    virtual uint64_t GetBytesSent() const = 0;
    virtual float GetProgress() const = 0;

    /// Copies data that it only borrows. Call it before their owner releases them.
    virtual void KeepData() {}

    core::string contentType{kMemWebRequest}; ///< has to be set before the request begins
};

/// Sends what lies in memory:
///
///     auto* handler = NewWithLabel<UploadHandlerRaw>(kMemWebRequest, kMemWebRequest, bytes);
///     handler->KeepData();                    // unless the bytes stay until it has gone
class UploadHandlerRaw final : public UploadHandler
{
public:
    UploadHandlerRaw(MemLabelId label, std::span<const uint8_t> data)
        : UploadHandler(label), m_Size(data.size()), m_Data(data.data()), m_Copy(label)
    {
    }

    void Rewind() override { m_Position = 0; }
    uint64_t Read(void* buffer, uint64_t size) override;
    uint64_t GetRemainingSize() const override { return m_Size - m_Position; }
    uint64_t GetBytesSent() const override { return m_Position; }
    float GetProgress() const override { return m_Size == 0 ? 1 : float(double(m_Position) / double(m_Size)); }
    void KeepData() override;

private:
    const uint64_t m_Size;
    Mutex m_Mutex;         // guards where the data lie
    const uint8_t* m_Data; // the copy, once there is one
    dynamic_array<uint8_t> m_Copy;
    std::atomic<uint64_t> m_Position{0};
};
