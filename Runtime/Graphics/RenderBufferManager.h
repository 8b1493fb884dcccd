#pragma once

#include <cstdint>

class GfxBuffer;
class RenderTexture;
struct RenderTextureDesc;

/// Lends render textures and buffers for a moment, and keeps them for whoever needs the like again. Main thread only,
/// unless a function says otherwise.
// Provisional: there are none to lend.
class RenderBufferManager
{
public:
    static void Initialize() { s_IsInitialized = true; }
    static void Shutdown() { s_IsInitialized = false; }
    /// Null before the engine starts and after it has stopped.
    static RenderBufferManager* Get()
    {
        static RenderBufferManager s_Manager;
        return s_IsInitialized ? &s_Manager : nullptr;
    }

    /// Null when it cannot be had.
    RenderTexture* GetTempBufferFromDesc(const RenderTextureDesc& desc) { return nullptr; }
    /// Null does nothing.
    void ReleaseTempBuffer(RenderTexture* texture) {}

    /// How many eyes see the textures that are lent from now on: the XR usage of their descriptions.
    void SetStereoUsage(uint32_t vrUsage) { m_StereoUsage = vrUsage; }
    uint32_t GetStereoUsage() const { return m_StereoUsage; }

    /// Destroys what nobody has borrowed in that many collections.
    void GarbageCollect(uint32_t maximumAge) { DeleteReleasedBuffers(); }
    /// Destroys everything, also what is lent.
    void Cleanup() { DeleteReleasedBuffers(); }

    /// Destroys any buffer, with its number: at once on a thread that draws, else when garbage is next collected. Null
    /// is ignored. Any thread.
    static void ReleaseGraphicsBufferDeferred(GfxBuffer* buffer);

private:
    static void DeleteReleasedBuffers();

    static inline bool s_IsInitialized = false;
    uint32_t m_StereoUsage = 0;
};
