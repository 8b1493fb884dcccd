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

    // For scripts. Levels are a texture's largest: -1 when nobody knows.

    int32_t GetRequestedMipmapLevel(const Texture2D& texture) const { return -1; }
    void SetRequestedMipmapLevel(Texture2D& texture, int32_t level) {}
    void ClearRequestedMipmapLevel(Texture2D& texture) {}
    bool IsRequestedMipmapLevelLoaded(const Texture2D& texture) const { return true; }
    int32_t GetMinimumMipmapLevel(const Texture2D& texture) const { return 0; }
    void SetMinimumMipmapLevel(Texture2D& texture, int32_t level) {}
    void ClearMinimumMipmapLevel(Texture2D& texture) {}
    bool GetLoadAllMips(const Texture2D& texture) const { return false; }
    void SetLoadAllMips(Texture2D& texture, bool loadAll) {}
    int32_t GetCalculatedMipmapLevel(const Texture2D& texture) const { return -1; }
    int32_t GetDesiredMipmapLevel(const Texture2D& texture) const { return -1; }
    int32_t GetLoadingMipmapLevel(const Texture2D& texture) const { return -1; }
    int32_t GetLoadedMipmapLevel(const Texture2D& texture) const { return -1; }

    /// Memory is in bytes.
    struct Statistics
    {
        uint64_t totalMemory = 0;   ///< if all textures had all levels
        uint64_t desiredMemory = 0; ///< without a budget
        uint64_t targetMemory = 0;
        uint64_t currentMemory = 0;
        uint64_t nonStreamingMemory = 0;
        uint64_t uploadCount = 0;
        uint64_t rendererCount = 0;
        uint64_t textureCount = 0;
        uint64_t nonStreamingTextureCount = 0;
        uint64_t pendingLoadCount = 0;
        uint64_t loadingCount = 0;
    };
    Statistics GetStatistics() const { return {}; }
    void SetMaterialDebugProperties() {}

    bool GetForceLoadAll() const { return m_ForceLoadAll; }
    void SetForceLoadAll(bool force) { m_ForceLoadAll = force; }
    bool GetDiscardUnusedMips() const { return m_DiscardUnusedMips; }
    void SetDiscardUnusedMips(bool discard) { m_DiscardUnusedMips = discard; }

private:
    bool m_ForceLoadAll = false;
    bool m_DiscardUnusedMips = false;
    int32_t m_RenderersPerFrame = 512;
};

inline TextureStreamingManager& GetTextureStreamingManager()
{
    static TextureStreamingManager s_Manager;
    return s_Manager;
}
