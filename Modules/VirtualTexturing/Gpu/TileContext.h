#pragma once

#include "Modules/VirtualTexturing/Gpu/TileSet.h"

namespace TileKit
{
/// The pixels of a picture that was drawn with the numbers of tiles in place of colours.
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
    Field level; ///< one more than the tile's; 0: nothing was drawn
    Field tileSet;
};

/// Streams all tile sets. Render thread only. See TileKit.h.
class TileContext
{
public:
    TileContext(GpuDevice& device, ReadCallbacks& callbacks);
    TileContext(const TileContext&) = delete;
    /// Whatever is left goes along.
    ~TileContext();

    Result RegisterTranscoder(const Transcoder& transcoder);
    /// Without a factory, tables are written by the processor.
    Result RegisterGeneratorFactory(GeneratorFactory& factory);

    Result LoadTileSet(const char* path, TileSet*& tileSet);
    Result CreateProceduralTileSet(const ProceduralParams& params, TileSet*& tileSet);
    Result DestroyTileSet(TileSet* tileSet);

    Result CreateCpuCache(const CpuCacheParams& params, CpuCache*& cache);
    Result DestroyCpuCache(CpuCache* cache);
    Result CreateGpuCache(const GpuCacheParams& params, GpuCache*& cache);
    Result DestroyGpuCache(GpuCache* cache);

    void ProcessFeedback(const Feedback& feedback);
    /// Once a frame.
    void Tick();
    void SetDebugFlag(const FlagId& flag, bool value);

    // For tile sets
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
    size_t m_FirstUpload = 0; ///< the tile set that uploads first takes turns
};
} // namespace TileKit
