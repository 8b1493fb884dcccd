#pragma once

#include "Modules/VirtualTexturing/Kit/CpuCache.h"

namespace TileKit
{
/// Has the game make tiles: the processor writes them into pages of the CPU cache, or the graphics device draws them
/// into copy caches, one texture for each layer. Belongs to a tile set.
class TileMaker
{
public:
    TileMaker(const TileSetInfo& info, const ProceduralParams& params, GpuDevice& device, uint32_t tileSet);
    TileMaker(const TileMaker&) = delete;
    ~TileMaker();

    /// Takes over the copy caches.
    Result Initialize();

    /// Asks for a tile, unless it is already being made. If the game has no room for more, a later call has to ask
    /// again.
    void Request(uint32_t tile, CpuCache* cache);
    void Update(CpuCache* cache);
    /// Has a tile made once more if the game began it before this call.
    void Invalidate(uint32_t tile, CpuCache* cache);

    /// A finished tile in the copy caches.
    struct Made
    {
        uint32_t tile;
        uint32_t place;
        uint32_t x;
        uint32_t y;
    };
    const dynamic_array<Made>& GetMade() const { return m_Made; }
    /// Forgets a tile that has been copied.
    void ForgetMade(size_t index);
    TileTexture* GetCopyCache(uint32_t layer) const { return m_CopyCaches[layer]; }

private:
    struct Making
    {
        uint32_t tile;
        void* slot;
        uint32_t page; ///< a page of the CPU cache, or a place in the copy caches
        bool isAbandoned; ///< nobody wants the result
    };
    void Finish(const Making& request, bool isValid, CpuCache* cache);
    Made GetPlace(uint32_t tile, uint32_t place) const;
    TileRequest::Layer GetLayerOnGpu(uint32_t index, uint32_t tile, uint32_t place) const;
    TileRequest::Layer GetLayerInMemory(uint32_t index, CpuCache& cache, uint32_t page) const;

    const TileSetInfo& m_Info;
    const ProceduralParams m_Params;
    GpuDevice& m_Device;
    const uint32_t m_TileSet;
    TileTexture* m_CopyCaches[kMaxLayers] = {};
    dynamic_array<Making> m_Requests{kMemVirtualTexturing};
    dynamic_array<bool> m_IsPlaceTaken{kMemVirtualTexturing};
    dynamic_array<Made> m_Made{kMemVirtualTexturing};
};
} // namespace TileKit
