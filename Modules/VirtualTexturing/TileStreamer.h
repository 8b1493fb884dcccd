#pragma once

#include "Modules/VirtualTexturing/Gpu/GraphineGfxDevice.h"
#include "Modules/VirtualTexturing/Gpu/TileContext.h"
#include "Modules/VirtualTexturing/Gpu/TranslationTableKernels.h"

#include <optional>

class ProceduralRequestPool;

constexpr uint32_t kMaxTileSets = 64; ///< open at the same time. Feedback can't tell more of them apart.

/// The caches that tiles can go into.
enum TileCacheKind : uint32_t
{
    kTileCacheStreamed = 1,
    kTileCacheProcedural = 2, ///< shared by tile sets that the game makes
    kTileCacheOwn = 3         ///< belongs to a single one of these
};

/// A translation table: a render texture that kernels write, or else a texture that the processor writes.
struct TranslationTable
{
    PreparedTexture renderTexture;
    TextureID texture = kNoTextureID;
};

/// The half of virtual texturing that works on the render thread: the tile kit with all its objects. The manager sends
/// it what is to be done, and knows it by the numbers of its own records.
class TileStreamer
{
public:
    TileStreamer(const TileKit::Transcoder* transcoder, const ComputeShader* replaceShader,
                 const ComputeShader* upsampleShader);
    TileStreamer(const TileStreamer&) = delete;
    ~TileStreamer();

    /// Returns whether tables are render textures. Any thread may call it.
    bool HasKernels() const { return m_Kernels.IsLoaded(); }

    // --- Tile sets ---

    void PostLoadTileSetRT(uint32_t id, const core::string& path, uint32_t slot, const TranslationTable& table);
    struct ProceduralTileSet
    {
        TileKit::ProceduralParams params;
        bool hasOwnCpuCache = false;
        PreparedTexture copyCaches[TileKit::kMaxLayers];
    };
    void LoadProceduralTileSetRT(uint32_t id, const core::string& name, uint32_t slot, const TranslationTable& table,
                                 const ProceduralTileSet& description);
    /// Destroys the tile set, and gives back the table's number. The pool has one user less then.
    void DestroyTileSetRT(uint32_t id, TextureID table, ProceduralRequestPool* pool);

    /// What to do with a region. Scripts know the numbers.
    enum RegionOperation : uint32_t
    {
        kRegionStream,
        kRegionEvict,
        kRegionInvalidate
    };
    struct RegionRequest
    {
        uint32_t tileSet;
        core::string stack;
        TileKit::TileSet::Region region;
        uint32_t firstLevel;
        uint32_t levelCount;
        RegionOperation operation;
    };
    void RequestRegionRT(const RegionRequest& request);

    // --- Levels that are there before anybody sees them. Each frame some of the textures have their turn. ---

    void SetMipPreloading(uint32_t texturesPerFrame) { m_TexturesPerFrame = texturesPerFrame; }
    void RegisterMipPreloadRT(uint32_t tileSet, core::string_ref stack, uint32_t levelCount);
    void RemoveMipPreloadRT(uint32_t tileSet, core::string_ref stack);

    // --- Caches ---

    void CreateGpuCacheRT(const TileKit::GpuCacheParams& params, TileCacheKind kind, TextureID texture);
    void DestroyGpuCacheRT(TextureID texture);
    /// Recreates the cache in another size. Shaders find it under the same number as before.
    void ResizeGpuCacheRT(const TileKit::GpuCacheParams& params, TileCacheKind kind, TextureID texture);
    void FlushGpuCaches();
    void SetCpuCacheSizeRT(TileCacheKind kind, uint32_t megabytes);

    struct CpuCacheInfo
    {
        uint64_t size;
        uint32_t pageSize;
    };
    /// Call this while the render thread waits.
    void GetCpuCaches(dynamic_array<CpuCacheInfo>& caches) const;

    // --- Frames ---

    void UpdateRT(GfxBufferID tilesetConstants);
    void ProcessFeedback(const TileKit::Feedback& feedback) { m_Context.ProcessFeedback(feedback); }
    void SetDebugTiles(bool marksTiles);
    void SetDebugFlag(const TileKit::FlagId& flag, bool value) { m_Context.SetDebugFlag(flag, value); }

private:
    struct RenderTileSet
    {
        TileKit::TileSet* tileSet;
        core::string name;
        uint32_t slot;
        TileCacheKind kind;
        uint64_t ownCacheSize;
        bool isMadeOnGpu;
    };
    struct CpuCacheRecord
    {
        TileKit::CpuCache* cache;
        TileCacheKind kind;
        uint32_t users;
    };
    struct GpuCacheRecord
    {
        TileKit::GpuCache* cache;
        TileCacheKind kind;
        TextureID texture;
    };
    struct MipPreload
    {
        uint32_t tileSet;
        core::string stack;
        uint32_t firstLevel;
    };

    void AnnounceTable(const TranslationTable& table);
    void RegisterRenderTileSet(uint32_t id, const RenderTileSet& tileSet);
    RenderTileSet* FindTileSet(uint32_t id);
    GpuCacheRecord* FindGpuCache(TextureID texture);
    bool BindCpuCache(const RenderTileSet& tileSet);
    void ReleaseCpuCache(const RenderTileSet& tileSet);
    bool CreateCpuCache(const RenderTileSet& tileSet, TileKit::CpuCache*& cache);
    void BindGpuCaches(const RenderTileSet& tileSet);
    TileKit::GpuCache* CreateGpuCache(const TileKit::GpuCacheParams& params, TextureID texture);

    GraphineGfxDevice& m_Device = GetGraphineGfxDevice();
    TranslationTableKernels m_Kernels;
    TileKit::TileContext m_Context;

    core::hash_map<uint32_t, RenderTileSet> m_TileSets{kMemVirtualTexturing};
    dynamic_array<CpuCacheRecord> m_CpuCaches{kMemVirtualTexturing};
    dynamic_array<GpuCacheRecord> m_GpuCaches{kMemVirtualTexturing};
    uint32_t m_CpuCacheSizes[2] = {256, 256}; ///< those of the first two kinds, in MiB
    bool m_MarksTiles = false;

    dynamic_array<MipPreload> m_MipPreloads{kMemVirtualTexturing};
    uint32_t m_NextMipPreload = 0;
    uint32_t m_TexturesPerFrame = 0;
};
