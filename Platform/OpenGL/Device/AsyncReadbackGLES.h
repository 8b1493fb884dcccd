#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"

class BufferGLES;
class DataBufferGLES;
class GLApi;
struct GLTextureRecord;

/// Brings data back from the GPU without waiting for it: they are copied into a buffer, and from there to the caller in
/// one of the next frames.
class AsyncReadbackGLES final : public AsyncReadbackData
{
public:
    explicit AsyncReadbackGLES(GLApi& api) : m_Api(api) {}
    ~AsyncReadbackGLES() override { Release(); }

    // Both set the status.
    void RequestBufferReadback(const AsyncReadbackRequest& request, const BufferGLES* source);
    void RequestTextureReadback(const AsyncReadbackRequest& request, const GLTextureRecord* source);
    /// Delivers the data that have arrived. With `wait`, it waits for all of them.
    void UpdateReadback(bool wait);

private:
    bool CanRead(const GLTextureRecord& source) const;
    bool Acquire(size_t size);
    void Deliver(const uint8_t* data) const;
    void Release();

    GLApi& m_Api;
    AsyncReadbackRequest m_Request = {};
    DataBufferGLES* m_Buffer = nullptr;
    GraphicsFormat m_Format = kFormatNone; ///< of the pixels in the buffer
    size_t m_Size = 0;
    uint32_t m_Frame = 0;
};
