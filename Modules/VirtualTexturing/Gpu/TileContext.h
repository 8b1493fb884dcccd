#pragma once

#include "Modules/VirtualTexturing/Gpu/TileSet.h"

namespace TileKit
{
/// A picture that was drawn with the numbers of tiles instead of colours.
struct Feedback
{
    struct Field
    {
        uint32_t shift;
        uint32_t mask;

        uint32_t Get(uint32_t texel) const { return (texel & mask) >> shift; }
    };

    const void* data;
    uint32_t width;
    uint32_t height;
    uint32_t rowBytes;
    Field x;
    Field y;
    Field level; ///< the tile's level plus one, or 0 where nothing was drawn
    Field tileSet;
};

/// Streams all tile sets. Render thread only. See TileKit.h.
class TileContext
{
public:
    TileContext(GpuDevice& device, ReadCallbacks& callbacks);
    TileContext(const TileContext&) = delete;
    /// Destroys everything that is left in the context, too.
    ~TileContext();

    Result RegisterTranscoder(const Transcoder& transcoder);
    /// Sets what writes tables on the graphics device. Without a factory, the processor writes them.
    Result RegisterGeneratorFactory(GeneratorFactory& factory);

    Result LoadTileSet(const char* path, TileSet*& tileSet);
    Result CreateProceduralTileSet(const ProceduralParams& params, TileSet*& tileSet);
    Result DestroyTileSet(TileSet* tileSet);

    Result CreateCpuCache(const CpuCacheParams& params, CpuCache*& cache);
    Result DestroyCpuCache(CpuCache* cache);
    Result CreateGpuCache(const GpuCacheParams& params, GpuCache*& cache);
    Result DestroyGpuCache(GpuCache* cache);

    void ProcessFeedback(const Feedback& feedback);
    /// Called once a frame.
    void Tick();
    void SetDebugFlag(const FlagId& flag, bool value);

    // These are for tile sets.
    GpuDevice& GetDevice() { return m_Device; }
    ReadCallbacks& GetReadCallbacks() { return m_ReadCallbacks; }
    const Transcoder* GetTranscoder() const { return m_Transcoder; }
    GeneratorFactory* GetGeneratorFactory() { return m_GeneratorFactory; }
    bool TellsOfTiles() const { return m_TellsOfTiles; }

private:
    Result Add(TileSet* created, Result result, TileSet*& tileSet);
    void Upload();

    GpuDevice& m_Device;
    ReadCallbacks& m_ReadCallbacks;
    const Transcoder* m_Transcoder = nullptr;
    GeneratorFactory* m_GeneratorFactory = nullptr;
    bool m_TellsOfTiles = false;

    dynamic_array<TileSet*> m_TileSets{kMemVirtualTexturing};
    dynamic_array<CpuCache*> m_CpuCaches{kMemVirtualTexturing};
    dynamic_array<GpuCache*> m_GpuCaches{kMemVirtualTexturing};
    uint32_t m_NextId = 1;
    size_t m_FirstUpload = 0; ///< tile sets take turns in uploading first
};
} // namespace TileKit
