#pragma once

#include "Runtime/Core/HashSet.h"
#include "Runtime/Graphics/TextureStreaming/TextureStreamingJobData.h"
#include "Runtime/Jobs/JobFence.h"

#include <atomic>

class Camera;
class Material;
class Mesh;
class Renderer;
class Texture;
class Texture2D;
class Vector2f;

/// Keeps the large mip levels of textures in memory only as long as something near needs them.
///
/// Textures that were built for it have their pixels in a resource file. Once a frame, a job works out which levels the
/// cameras need, and what the memory budget allows; then some textures load more of their file, or less. The quality
/// settings switch all that on:
///
///     GetTextureStreamingManager().SetMemoryBudget(512);
///     GetTextureStreamingManager().SetActive(true);
///
/// Textures, renderers and materials report by themselves. Nobody is noted before streaming is switched on for the
/// first time, or a script asks for numbers. Main thread only, except where something else is said.
class TextureStreamingManager
{
public:
    TextureStreamingManager();
    TextureStreamingManager(const TextureStreamingManager&) = delete;
    ~TextureStreamingManager();

    /// Call it once a frame.
    void Update();
    /// Adds a camera for the next update alone.
    void AddCamera(const StreamingCameraRecord& camera) { m_Cameras.push_back(camera); }
    /// Adds all cameras that render, if the quality settings want them.
    void AddRenderingCameras(bool (*isKnownAlready)(const Camera& camera) = nullptr);
    /// Call it with false if somebody else adds the rendering cameras from now on.
    void SetAddsRenderingCameras(bool adds) { m_AddsRenderingCameras = adds; }

    // --- Settings ---

    void SetActive(bool isActive);
    bool IsActive() const { return m_IsActive; }
    /// With a budget of 0, everything is loaded.
    void SetMemoryBudget(float megabytes);
    /// Sets how many are looked at in a frame.
    void SetRenderersPerFrame(int32_t count);
    bool GetForceLoadAll() const { return m_ForceLoadAll; }
    void SetForceLoadAll(bool force);
    /// Whether levels that nobody needs go even if there is room.
    bool GetDiscardUnusedMips() const { return m_DiscardUnusedMips; }
    void SetDiscardUnusedMips(bool discard) { m_DiscardUnusedMips = discard; }

    /// Whether textures come with their small levels first. Any thread may ask.
    bool IsStreamingInEffect() const;

    // --- What there is. Adding and removing does nothing when it has been done. ---

    void AddTexture(Texture2D& texture);
    void RemoveTexture(Texture2D& texture);
    /// Call it when the number of levels that the settings leave out has changed.
    void UpdateMipmapLimitLevel(const Texture2D& texture);

    void AddRenderer(Renderer& renderer);
    void RemoveRenderer(Renderer& renderer);
    /// Call it when the renderer has got other materials, or another lightmap. The manager looks at meshes by itself.
    void RendererMaterialChanged(const Renderer& renderer);
    /// Call it when the material has got another texture, or tiles one otherwise.
    void MaterialTextureChanged(const Material& material);
    void LightmapsChanged();

    // --- Levels of a texture, 0 being the largest. Any thread may ask for a texture that is still being loaded. ---

    static constexpr int32_t kNoLevel = -1;

    // The level that scripts have set, which goes before what cameras need. kNoLevel when none is set, or the texture
    // doesn't stream.
    int32_t GetRequestedMipmapLevel(const Texture2D& texture) const;
    void SetRequestedMipmapLevel(const Texture2D& texture, int32_t level);
    void ClearRequestedMipmapLevel(const Texture2D& texture);
    /// Returns true, too, when there is no request.
    bool IsRequestedMipmapLevelLoaded(const Texture2D& texture) const;
    /// The texture never gets a smaller level than this one.
    int32_t GetMinimumMipmapLevel(const Texture2D& texture) const;
    void SetMinimumMipmapLevel(const Texture2D& texture, int32_t level);
    void ClearMinimumMipmapLevel(const Texture2D& texture);
    bool GetLoadAllMips(const Texture2D& texture) const;
    /// The manager need not know the texture yet.
    void SetLoadAllMips(Texture2D& texture, bool loadsAll);

    // The level that the last job found. kNoLevel when nothing streams.
    int32_t GetCalculatedMipmapLevel(const Texture2D& texture) const; ///< by the cameras
    int32_t GetDesiredMipmapLevel(const Texture2D& texture) const;    ///< with all settings but the budget

    int32_t GetLoadingMipmapLevel(const Texture2D& texture) const;
    int32_t GetLoadedMipmapLevel(const Texture2D& texture) const;

    // --- For scripts: counts, and memory in bytes ---

    uint64_t GetTotalTextureMemory() const; ///< if all textures had all levels
    uint64_t GetDesiredTextureMemory() const;
    uint64_t GetTargetTextureMemory() const; ///< what the budget allows of that
    uint64_t GetCurrentTextureMemory();
    uint64_t GetNonStreamingTextureMemory();
    uint64_t GetMipmapUploadCount() const { return m_UploadCount; }
    uint64_t GetRendererCount() const;
    uint64_t GetStreamingTextureCount();
    uint64_t GetNonStreamingTextureCount();
    uint64_t GetPendingLoadCount() const; ///< textures that lack the level that they should have
    uint64_t GetLoadingCount() const { return m_LoadingCount; }
    /// Tells shaders of each streaming texture "_MainTex", in "_MainTex_MipInfo": how many levels it may lose, how many
    /// it has, which one it should have, and which it has.
    void SetMaterialDebugProperties();

private:
    struct NonStreamingTexture
    {
        Texture2D* texture;
        uint64_t size;
    };
    /// The levels as the last job found them, while the next one is at work.
    struct Levels
    {
        uint8_t calculated, desired, target;
    };

    // The textures and renderers
    TextureStreamingData& GetWritableData();
    void AddAllTextures();
    void Register(Texture2D& texture);
    const StreamingTextureRecord* FindRecord(const Texture2D& texture) const; ///< null when it doesn't stream
    StreamingTextureRecord* FindWritableRecord(const Texture2D& texture);
    const Levels* FindLevels(const Texture2D& texture) const;
    void SetLevel(const Texture2D& texture, int8_t StreamingTextureRecord::*field, int32_t level);
    template <class GetLevel>
    uint64_t AddUpMemory(const GetLevel& getLevel) const;

    // An update
    void UpdateLoadingState();
    void CopyResults();
    int GetFreeRequestCount() const;
    bool RequestLevel(size_t slot, int level);
    void LoadMipLevels();
    void UpdateRenderers();
    void ScheduleUpdateJob();
    void ResetMipLevels();
    void RestoreMipLevels();

    // The textures that renderers show (RendererTextures.cpp)
    static StreamingMeshMetrics GetMeshMetrics(const Renderer& renderer);
    void LinkTexture(Texture* texture, float metric, const Vector2f& scale,
                     dynamic_array<StreamingTextureLink>& links) const;
    void GatherRendererTextures(const Renderer& renderer);

    TextureStreamingData* m_Data;                               // a reference
    dynamic_array<Texture2D*> m_Textures{kMemTextureStreaming}; // by slot; null where it is free
    dynamic_array<Renderer*> m_Renderers{kMemTextureStreaming}; // in the order of the data
    core::hash_set<int32_t> m_LentMaterials;                    // made for one renderer, but others show them, too
    dynamic_array<NonStreamingTexture> m_NonStreamingTextures{kMemTextureStreaming};
    uint64_t m_NonStreamingMemory = 0;
    uint64_t m_StreamingTextureCount = 0;
    bool m_AreTexturesGathered = false;

    // Loading threads look at these, too.
    std::atomic<bool> m_IsActive{false};
    std::atomic<bool> m_ForceLoadAll{false};
    std::atomic<uint64_t> m_MemoryBudget{0};

    bool m_DiscardUnusedMips = false;
    bool m_AddsRenderingCameras = true;
    uint32_t m_RenderersPerFrame = 512;
    dynamic_array<StreamingCameraRecord> m_Cameras{kMemTextureStreaming};

    TextureStreamingJobData m_Job;
    TextureStreamingResults m_Results; // the job's, while it runs
    JobFence m_JobFence;
    uint32_t m_NextSlice = 0;

    dynamic_array<Levels> m_Levels{kMemTextureStreaming}; // by slot
    TextureStreamingMemory m_Memory;                      // as the last job found it
    uint64_t m_UploadCount = 0;
    uint64_t m_LoadingCount = 0;
    bool m_IsRestorePending = false; // some textures have not got back what streaming took from them
};

/// The manager lives as long as the engine runs.
TextureStreamingManager& GetTextureStreamingManager();

/// The largest level of a texture that the graphics device has. Mipmap limits and streaming leave out those before.
int GetFirstLevelOnDevice(const Texture& texture);
