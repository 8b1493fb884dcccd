#pragma once

#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Graphics/TextureStreaming/TextureStreamingData.h"

/// A place from which textures are seen.
struct StreamingCameraRecord
{
    LODParameters view; ///< orthographic cameras count as if they were not
    float mipBias = 0;
    float aspect = 1;
};

/// Sizes in bytes.
struct TextureStreamingMemory
{
    uint64_t nonStreaming = 0;
    uint64_t current = 0;
    uint64_t target = 0;  ///< once all has been loaded
    uint64_t desired = 0; ///< without a budget
    uint64_t total = 0;   ///< if all textures had all levels
};

/// How the textures are seen, by their slots: from how near, and which level is large enough.
struct StreamingViews
{
    void Resize(size_t count, float level);
    void Reset(size_t count, float level);
    /// Of two values, the nearer or larger one counts.
    void Merge(const StreamingViews& other);

    dynamic_array<float> sqrDistances{kMemTextureStreaming};
    dynamic_array<float> levels{kMemTextureStreaming}; ///< the whole part is the level
};

/// The results of the jobs, each of which works on those before it. A job looks at one slice of the renderers; the
/// others keep what they had, unless a camera leaps.
struct TextureStreamingResults
{
    /// Slices and textures that are new count as unseen.
    void Resize(size_t textureCount, size_t rendererCount, uint8_t unseenLevel);
    /// Divides the renderers anew. All slices go on with what the old ones knew together.
    void SetRenderersPerSlice(uint32_t count, size_t rendererCount, uint8_t unseenLevel);
    void Clear();

    uint32_t renderersPerSlice = 512;
    dynamic_array<StreamingCameraRecord> cameras{kMemTextureStreaming}; ///< of the last job
    dynamic_array<StreamingViews> slices{kMemTextureStreaming};
    StreamingViews views; ///< of all slices
    /// The levels by which textures were last chosen: a player who stands and breathes changes nothing.
    dynamic_array<float> settledLevels{kMemTextureStreaming};
    dynamic_array<uint8_t> desiredLevels{kMemTextureStreaming};
    dynamic_array<uint8_t> targetLevels{kMemTextureStreaming}; ///< those that the budget allows
    dynamic_array<uint8_t> lostLevels{kMemTextureStreaming};   ///< how many the budget took the last time
    /// The most important texture first: its slot in the low half, what it is sorted by in the high one.
    dynamic_array<uint64_t> order{kMemTextureStreaming};
    dynamic_array<uint32_t> loadList{kMemTextureStreaming}; ///< those whose level should change next
    uint32_t lastLostTexture = 0;                           ///< the last without a file that was in the list
};

/// Finds out how large each texture is seen, fits them all into the budget, and says which levels should be loaded. On
/// any thread, while nobody else touches the results:
///
///     TextureStreamingJobData job{.data = data, .results = &results, .cameras = ...};
///     job.Update();
struct TextureStreamingJobData
{
    void Update();

    SharedObjectRef<const TextureStreamingData> data;
    TextureStreamingResults* results = nullptr;
    uint32_t slice = 0;
    dynamic_array<StreamingCameraRecord> cameras{kMemTextureStreaming};
    uint64_t budget = 0;
    uint8_t maxLevelReduction = 0; ///< no texture loses more levels
    bool discardUnusedMips = false;
    uint32_t maxLoadCount = 0;
    TextureStreamingMemory memory; ///< what doesn't stream is known before

private:
    bool HasNewView() const;
    void UpdateSlice(StreamingViews& views, size_t first) const;
    void MergeSlices();
    void MemoryBudget();
    void SortByImportance();
    void KeepLoadedLevels();
    void ReduceToBudget();
    void CalcLoadOrder();
    void AddLostTexture();
};
