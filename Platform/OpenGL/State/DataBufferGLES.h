#pragma once

#include "Platform/OpenGL/GLApi.h"

#include <atomic>
#include <deque>
#include <map>

class DataBufferPoolGLES;

/// The purpose of a buffer. A buffer is only reused for the same purpose.
enum DataBufferUsage : uint32_t
{
    kDataBufferVertexStatic,
    kDataBufferVertexDynamic,
    kDataBufferVertexStream,
    kDataBufferIndexStatic,
    kDataBufferIndexDynamic,
    kDataBufferIndexStream,
    kDataBufferConstantStatic,
    kDataBufferConstantDynamic,
    kDataBufferStructured,
    kDataBufferOther,
    kDataBufferReadback,
    kDataBufferUsageCount
};

/// A buffer of OpenGL, out of the pool. It knows when the GPU may still read it, and never waits for that: to replace
/// what the GPU reads, take another buffer.
class DataBufferGLES
{
public:
    DataBufferGLES(DataBufferPoolGLES& pool, size_t size, DataBufferUsage usage);

    GLuint GetName() const { return m_Name; } ///< 0 until there is storage
    size_t GetSize() const { return m_Size; }
    DataBufferUsage GetUsage() const { return m_Usage; }
    GLBufferTarget GetTarget() const;

    /// Whether the GPU may still be reading it.
    bool IsInUse() const;
    /// Notes that the GPU reads the buffer from now on, until the frame is completed.
    void RecordUse();
    /// Does the same for what shaders read in draws. The buffer stays bound from draw to draw, so that uploads still go
    /// into it, in their turn; but nobody else gets it.
    void RecordShaderRead();
    /// Whether the buffer may go to somebody else.
    bool IsIdle() const;

    /// Gives the buffer room for at least so many bytes. Its contents may be lost.
    void EnsureStorage(size_t size);
    /// Uploads data. Without any, the buffer only gets storage.
    void Upload(size_t offset, size_t size, const void* data);

    /// Returns null on failure. `access` is that of glMapBufferRange.
    void* Map(size_t offset, size_t size, GLbitfield access);
    void FlushMappedRange(size_t offset, size_t size);
    /// Returns false when the contents are lost.
    bool Unmap();
    void CopyFrom(const DataBufferGLES& source, size_t sourceOffset, size_t destinationOffset, size_t size);
    /// Gives it back to the pool: it is no longer the caller's.
    void Release();

private:
    friend class DataBufferPoolGLES;

    void CreateStorage(size_t size, const void* data);

    DataBufferPoolGLES& m_Pool;
    GLuint m_Name = 0;
    size_t m_Size;
    DataBufferUsage m_Usage;
    GLenum m_GLUsage;
    bool m_HasStorage = false;
    uint32_t m_UseFrame = 0; // the last frame in which the GPU got it
    uint32_t m_ShaderReadFrame = 0;
};

/// All buffers of the device, in use or not:
///
///     DataBufferGLES* buffer = GetDataBufferPool().AcquireDataBuffer(size, kDataBufferVertexDynamic);
///     buffer->Upload(0, size, vertices);
///     ...                                  // draw
///     buffer->RecordUse();
///     buffer->Release();                   // even though the GPU still reads it
///
/// A frame's buffers come back once the GPU is done with it; what nobody wants for a while is deleted. For the device's
/// thread only.
class DataBufferPoolGLES
{
public:
    explicit DataBufferPoolGLES(GLApi& api) : m_Api(api) {}
    DataBufferPoolGLES(const DataBufferPoolGLES&) = delete;
    ~DataBufferPoolGLES();

    /// With `initialize`, all bytes are 0.
    DataBufferGLES* AcquireDataBuffer(size_t size, DataBufferUsage usage, bool initialize = false);
    void ReleaseDataBuffer(DataBufferGLES* buffer);

    /// Call it at the end of each frame.
    void AdvanceFrame();
    uint32_t GetFrame() const { return m_Frame; }
    uint32_t GetCompletedFrame() const { return m_CompletedFrame; }
    bool IsFrameCompleted(uint32_t frame) const;
    /// Returns false when nobody can tell whether the GPU is done with it.
    bool WaitForFrame(uint32_t frame);

    /// Frees the buffers that nobody uses.
    void ReleaseAllBuffers();
    /// Does the same after the context is lost, and the buffers of OpenGL with it.
    void DropAllBuffers();

    GLApi& GetApi() const { return m_Api; }

private:
    struct Fence
    {
        GLsync sync;
        uint32_t frame;
    };

    using FreeList = std::multimap<size_t, DataBufferGLES*>; // by size

    void UpdateCompletedFrame();
    void CollectGarbage();
    template <class Function>
    void RemoveAll(const Function& function);

    GLApi& m_Api;
    std::atomic<uint32_t> m_Frame{4}; // these two are read on any thread
    std::atomic<uint32_t> m_CompletedFrame{0};
    dynamic_array<DataBufferGLES*> m_Pending;                             // given back while the GPU read them
    std::multimap<size_t, DataBufferGLES*> m_Free[kDataBufferUsageCount]; // by size
    std::deque<Fence> m_Fences;                                           // the oldest first
};

/// The pool of the present device, made on first use.
DataBufferPoolGLES& GetDataBufferPool();
void DestroyDataBufferPool();
/// Calls GetDataBufferPool().AdvanceFrame().
void AdvanceDataBufferPoolFrame();
