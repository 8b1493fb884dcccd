#pragma once

#include <cstdint>

class Renderer;
class Texture2D;

/// Keeps the large mipmaps of textures in memory only as long as something near needs them. Main thread only.
// Provisional: textures keep all that they have.
class TextureStreamingManager
{
public:
    void Update() {}

    // Where textures are drawn, and how large.
    void AddRenderer(Renderer& renderer) {}
    void RemoveRenderer(Renderer& renderer) {}
    void OnMaterialsChanged(Renderer& renderer) {}

    void SetActive(bool isActive) {}
    void SetMemoryBudget(float megabytes) {}
    void SetRenderersPerFrame(int32_t count) { m_RenderersPerFrame = count; }
    int32_t GetRenderersPerFrame() const { return m_RenderersPerFrame; }

    // Each does nothing when it has been done.
    void AddTexture(Texture2D& texture) {}
    void RemoveTexture(Texture2D& texture) {}
    /// When the number of levels that the settings leave out has changed.
    void UpdateMipmapLimitLevel(Texture2D& texture) {}

    bool IsStreamingInEffect() const { return false; }
    // Of a texture's largest level: -1 when nobody knows.
    int32_t GetDesiredMipmapLevel(const Texture2D& texture) const { return -1; }
    int32_t GetRequestedMipmapLevel(const Texture2D& texture) const { return -1; }
    int32_t GetLoadedMipmapLevel(const Texture2D& texture) const { return -1; }

private:
    int32_t m_RenderersPerFrame = 512;
};

inline TextureStreamingManager& GetTextureStreamingManager()
{
    static TextureStreamingManager s_Manager;
    return s_Manager;
}
