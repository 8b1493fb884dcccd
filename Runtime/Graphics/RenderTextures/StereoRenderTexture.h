#pragma once

#include <cstdint>

class RenderTexture;
struct RenderTextureDesc;

/// A borrowed render texture, or one for each eye. Main thread only.
class StereoRenderTexture
{
public:
    StereoRenderTexture() = default;
    StereoRenderTexture(const StereoRenderTexture&) = delete;

    /// The description's XR usage tells whether each eye has a texture of its own.
    void Allocate(const RenderTextureDesc& desc);
    void Release();
    void ReleaseIfAllocated();

    bool IsAllocated() const { return m_IsAllocated; }
    bool IsEmpty() const { return !m_Left; }
    RenderTexture* GetTexture(uint32_t eye) const { return m_Right && eye == 1 ? m_Right : m_Left; }

private:
    RenderTexture* m_Left = nullptr; // or the only one
    RenderTexture* m_Right = nullptr;
    bool m_IsAllocated = false;
};
