#pragma once

#include <cstdint>

/// Keeps the large mipmaps of textures in memory only as long as something near needs them. Main thread only.
// Provisional: textures keep all that they have.
class TextureStreamingManager
{
public:
    void Update() {}

    void SetActive(bool isActive) {}
    void SetMemoryBudget(float megabytes) {}
    void SetRenderersPerFrame(int32_t count) { m_RenderersPerFrame = count; }
    int32_t GetRenderersPerFrame() const { return m_RenderersPerFrame; }

private:
    int32_t m_RenderersPerFrame = 512;
};

inline TextureStreamingManager& GetTextureStreamingManager()
{
    static TextureStreamingManager s_Manager;
    return s_Manager;
}
