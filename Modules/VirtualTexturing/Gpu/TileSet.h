#pragma once

#include "Modules/VirtualTexturing/Gpu/GpuCache.h"
#include "Modules/VirtualTexturing/Gpu/TileMaker.h"
#include "Runtime/Core/HashSet.h"

namespace TileKit
{
class TileContext;

/// Tiles that are uploaded together.
struct TileUploads
{
    dynamic_array<TileUpload> tiles{kMemTempAlloc};
    dynamic_array<TileCopy> copies{kMemTempAlloc};
    dynamic_array<dynamic_array<uint8_t>> markedTiles{kMemTempAlloc}; ///< copies with a visible frame
};

/// A tile set that streams: it knows which tiles are wanted, and keeps its translation table. See TileKit.h.
class TileSet : public TileFile
{
public:
    TileSet(TileContext& context, uint32_t id);
    ~TileSet();

    Result Open(const char* path);
    Result OpenProcedural(const ProceduralParams& params);

    uint32_t GetId() const { return m_Id; }
    /// Sets the number that shaders write into feedback for this tile set.
    void SetFeedbackNumber(uint32_t number) { m_FeedbackNumber = number; }
    uint32_t GetFeedbackNumber() const { return m_FeedbackNumber; }
    /// Sets whether new tiles get a frame in the colour of their level. Their pixels need 4 bytes for that.
    void SetMarksTiles(bool marksTiles) { m_MarksTiles = marksTiles; }
    /// The size of the constants for shaders that look at all tile sets.
    static constexpr uint32_t kConstantsSize = 128;
    void WriteConstants(void* constants) const;

    CpuCache* GetCpuCache() const { return m_CpuCache; }
    Result BindCpuCache(CpuCache* cache);
    GpuCache* GetGpuCache(uint32_t layer) const { return m_GpuCaches[layer]; }
    Result BindGpuCache(uint32_t layer, GpuCache* cache);
    /// Makes all tiles be read again.
    void Flush();

    /// A rectangle of a stack, in parts of its width and height.
    struct Region
    {
        float x;
        float y;
        float width;
        float height;
    };
    Result RequestRegion(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount);
    Result EvictRegion(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount);
    Result InvalidateRegion(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount);
    void PreloadLevels(const Stack& stack, uint32_t firstLevel);

    /// Returns whether a stack has the tile.
    bool HasTile(uint32_t tile) const;
    TileTexture* GetTranslationTexture() const;

    // These are for the context.

    struct Wish
    {
        uint32_t tile;
        uint32_t weight;
    };
    /// Sets the tiles that the last feedback has seen. The coarser tiles above them come first.
    void SetWishes(const dynamic_array<Wish>& wishes);
    void Stream();
    void AddUploadRequest(UploadRequest& request) const;
    bool HasUploads() const { return !m_Uploads.empty() || (m_Maker && !m_Maker->GetMade().empty()); }
    void Upload(uint32_t allowance, TileUploads& uploads);
    void UpdateTable();

private:
    template <class Function>
    Result ForEachTile(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount,
                       const Function& function) const;
    enum class Presence
    {
        There,
        Coming,
        Nowhere
    };
    Presence Want(uint32_t tile);
    bool IsLayerMissing(uint32_t tile, uint32_t layer);
    void UploadTile(uint32_t tile, const uint8_t* data, TileUploads& uploads);
    void CopyTile(const TileMaker::Made& made, TileUploads& uploads);
    Result CreateTable();
    void UpdateTableOnProcessor(const GpuCache::Changes (&changes)[kMaxLayers]);

    TileContext& m_Context;
    const uint32_t m_Id;
    uint32_t m_FeedbackNumber = ~0U;
    bool m_MarksTiles = false;

    CpuCache* m_CpuCache = nullptr;
    GpuCache* m_GpuCaches[kMaxLayers] = {};
    TileMaker* m_Maker = nullptr;

    dynamic_array<uint32_t> m_Wishes{kMemVirtualTexturing};
    dynamic_array<uint32_t> m_Requests{kMemVirtualTexturing}; ///< tiles asked for by name. The last one is the next.
    core::hash_set<uint32_t> m_Requested{kMemVirtualTexturing};
    dynamic_array<uint32_t> m_Uploads{kMemVirtualTexturing}; ///< tiles that may be uploaded in this frame
    bool m_HasReportedError = false;

    // These belong to the table. A generator writes it on the graphics device. Without one, it is written here.
    TranslationTableGeneratorBase* m_Generator = nullptr;
    TileTexture* m_TableTexture = nullptr;
    dynamic_array<uint32_t> m_Table{kMemVirtualTexturing};
};
} // namespace TileKit
