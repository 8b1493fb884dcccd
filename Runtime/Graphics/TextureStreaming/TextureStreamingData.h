#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/AABB.h"

#include <array>
#include <span>

/// A texture that can load its large mip levels from a file, and give them back. Level 0 is the largest.
struct StreamingTextureRecord
{
    static constexpr int kLevelCount = 9; ///< smaller levels are not worth counting
    static constexpr int8_t kNoLevel = -1;
    static constexpr int8_t kNoMinimum = 8;

    bool IsUsed() const { return texelCount >= 0; }
    /// The bytes of all levels from this one on.
    uint32_t GetSize(int level) const { return uint32_t(level) < kLevelCount ? levelSizes[level] : 0; }

    float texelCount = -1; ///< of level 0. Negative: the slot is free
    int8_t priority = 0;   ///< textures with a higher one keep their levels longer
    int8_t requestedLevel = kNoLevel;
    int8_t minimumLevel = kNoMinimum;
    int8_t loadingLevel = 0; ///< the last that was asked for ...
    int8_t loadedLevel = 0;  ///< ... and the last that came. Equal ones: nothing is under way
    int8_t mipmapLimit = 0;  ///< the settings allow no larger one
    bool loadsAllMips = false;
    bool hasLostFile = false;                          ///< the texture stays as it is until the file is back
    std::array<uint32_t, kLevelCount> levelSizes = {}; ///< in a free slot, the first one is the next free slot
};

/// Says that a renderer shows a texture.
struct StreamingTextureLink
{
    int32_t texture;
    float metric; ///< how much surface the whole texture covers, squared, before the renderer's scale
};

/// How much surface a texture covers without tiling, squared, for the first two UV sets of a mesh.
using StreamingMeshMetrics = std::array<float, 2>;
inline constexpr float kMissingUVSet = -1;

struct StreamingRendererRecord
{
    AABB bounds = AABB::kZero;
    float scale = 1;                                                   ///< of its surface
    StreamingMeshMetrics meshMetrics = {kMissingUVSet, kMissingUVSet}; ///< of the mesh that it had last
    int32_t firstLink = -1;
    uint32_t linkCount = 0;
    bool isActive = false;
    bool isDirty = false; ///< the links are to be gathered again
};

/// The textures that stream, and the renderers that show them. Slots of textures stay where they are; the last renderer
/// takes the place of one that goes.
struct TextureStreamingState
{
    int32_t AddTexture(const StreamingTextureRecord& record);
    void RemoveTexture(int32_t slot);

    void AddRenderer() { renderers.emplace_back(); }
    void RemoveRenderer(int32_t index);
    void SetLinks(StreamingRendererRecord& renderer, std::span<const StreamingTextureLink> newLinks);
    std::span<const StreamingTextureLink> GetLinks(const StreamingRendererRecord& renderer) const
    {
        return {links.data() + renderer.firstLink, renderer.linkCount};
    }

    /// Whether more than a tenth of the links belongs to nobody.
    bool IsWasteful() const { return unusedLinkCount * 10 > links.size(); }
    void Compact();

    dynamic_array<StreamingTextureRecord> textures{kMemTextureStreaming};
    dynamic_array<StreamingRendererRecord> renderers{kMemTextureStreaming};
    dynamic_array<StreamingTextureLink> links{kMemTextureStreaming}; ///< those of a renderer lie side by side

private:
    static constexpr int32_t kNone = -1;
    static constexpr uint32_t kReusedBlockCount = 32; ///< longer blocks wait for Compact

    int32_t firstFreeTexture = kNone;
    size_t unusedLinkCount = 0;
    // Indexed by length: the first link of a free block, whose texture is the next one's.
    std::array<int32_t, kReusedBlockCount> freeBlocks = MakeFreeBlocks();
    static constexpr std::array<int32_t, kReusedBlockCount> MakeFreeBlocks()
    {
        std::array<int32_t, kReusedBlockCount> blocks;
        blocks.fill(kNone);
        return blocks;
    }
};

/// The state as a job sees it, which holds a reference. The manager goes on with a copy when it changes something
/// meanwhile.
class TextureStreamingData final : public SharedObject, public TextureStreamingState
{
public:
    TextureStreamingData() : SharedObject(kMemTextureStreaming) {}
    TextureStreamingData(const TextureStreamingData& other)
        : SharedObject(kMemTextureStreaming), TextureStreamingState(other)
    {
    }
};
