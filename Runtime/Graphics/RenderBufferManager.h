#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

class GfxBuffer;
class RenderTexture;

/// Lends render textures and buffers for a short time, and keeps them for the next request of the same kind:
///
///     RenderTexture* texture = RenderBufferManager::Get()->GetTempBuffer(256, 256, kFormatNone, kFormatRGBA8_UNorm);
///     ...                                                               // may be null
///     RenderBufferManager::Get()->ReleaseTempBuffer(texture);
///
/// What is borrowed holds whatever it held before. The latest that came back goes first. What nobody has wanted for a
/// while is destroyed. Main thread only, unless a function says otherwise.
class RenderBufferManager
{
public:
    static void Initialize();
    static void Shutdown();
    /// Returns null before the engine starts and after it has stopped.
    static RenderBufferManager* Get() { return s_Instance; }

    // --- Render textures ---

    /// A width or height of 0 or -1 is that of the present camera, and -n is an n-th of it. Null when there is no
    /// camera, or when a cube's size is none for cubes. When the device can't make it, the texture has no surfaces, and
    /// the log says why.
    RenderTexture* GetTempBufferFromDesc(RenderTextureDesc desc);
    /// Does the same, with defaults for the rest of the description.
    RenderTexture* GetTempBuffer(int32_t width, int32_t height, GraphicsFormat depthStencilFormat,
                                 GraphicsFormat colorFormat, int32_t antiAliasing = 1);
    /// Does nothing for null, or for a texture that is back already.
    void ReleaseTempBuffer(RenderTexture* texture);

    /// Sets how many eyes see the textures that are lent from now on: the XR usage of their descriptions.
    void SetStereoUsage(uint32_t vrUsage) { m_StereoUsage = vrUsage; }
    uint32_t GetStereoUsage() const { return m_StereoUsage; }

    // --- Buffers ---

    /// The buffer holds anything. `target` are GfxBufferTarget bits.
    GfxBuffer* GetTempGraphicsBuffer(size_t size, uint32_t target, uint32_t stride);
    /// Any thread may call it, since those that draw may have the last reference to what borrowed the buffer.
    void ReleaseTempGraphicsBuffer(GfxBuffer* buffer);
    /// Destroys any buffer, with its number: at once on the main thread, else when garbage is next collected. Does
    /// nothing for null. Any thread may call it.
    static void ReleaseGraphicsBufferDeferred(GfxBuffer* buffer);

    /// Call it once a frame. Destroys what nobody has borrowed in that many collections.
    void GarbageCollect(uint32_t maximumAge);
    /// Destroys everything, also what is lent.
    void Cleanup();

private:
    friend class RenderTexture;
    /// Forgets a free texture that somebody else destroys.
    void ForgetTexture(const RenderTexture& texture);

    RenderTexture* TakeFreeTexture(const RenderTextureDesc& desc);
    RenderTexture* MakeTexture(const RenderTextureDesc& desc);
    GfxBuffer* TakeFreeBuffer(size_t size, uint32_t target, uint32_t stride);

    struct FreeTexture
    {
        RenderTexture* texture;
        uint32_t releasedIn; ///< the collection before
    };
    struct FreeBuffer
    {
        GfxBuffer* buffer;
        uint32_t releasedIn;
    };

    static inline RenderBufferManager* s_Instance = nullptr;
    // There are some dozens at most, which a walk over an array finds as fast as any table. The latest are at the end.
    dynamic_array<FreeTexture> m_FreeTextures{kMemTexture};
    Mutex m_BufferMutex;
    dynamic_array<FreeBuffer> m_FreeBuffers{kMemGfxDevice}; // guarded by the mutex
    std::atomic<uint32_t> m_CollectionCount = 0;
    uint32_t m_CreatedCount = 0;
    uint32_t m_StereoUsage = 0;
};
