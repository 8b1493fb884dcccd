#pragma once

#include "Modules/VirtualTexturing/Kit/PageList.h"
#include "Modules/VirtualTexturing/Kit/TileSetInfo.h"
#include "Runtime/Core/HashMap.h"

namespace TileKit
{
struct GpuCacheParams
{
    uint64_t size = 0; ///< the size that is wanted, in bytes
    PixelFormat format;
    uint32_t tileSize = 0;
    bool hasNextMip = false;
    bool isProcedural = false;

    /// Returns whether a layer's tiles may lie in the cache.
    bool IsCompatible(const TileSetInfo& info, uint32_t layer) const;
};
Result FillGpuCacheParams(const TileSetInfo& info, uint32_t layer, uint64_t size, GpuCacheParams& params);

/// The pages that shaders read tiles from. They are an array texture, which all layers that fit share. When a page gets
/// another tile, tables must learn of it: the changes wait here until they are taken.
class GpuCache
{
public:
    static Result Create(const GpuCacheParams& params, GpuDevice& device, GpuCache*& cache);
    GpuCache(const GpuCacheParams& params, GpuDevice& device) : m_Params(params), m_Device(device) {}
    GpuCache(const GpuCache&) = delete;
    ~GpuCache() { m_Device.DestroyTexture(m_Texture); }

    TileTexture* GetTexture() const { return m_Texture; }
    const GpuCacheParams& GetParams() const { return m_Params; }

    uint32_t GetPageCount() const { return uint32_t(m_Pages.size()); }
    struct Place
    {
        uint32_t slice;
        uint32_t x; ///< in pages
        uint32_t y;
    };
    Place GetPlace(uint32_t page) const;
    /// Returns the page as tables hold it, with the width of the tile's level.
    uint32_t GetLocation(uint32_t page, uint32_t widthLog2) const;

    /// Sets the part of the pages that one frame may claim. Beyond that, tiles stay coarser.
    void SetClaimRatio(float ratio) { m_ClaimRatio = ratio; }
    void BeginFrame();
    /// Returns whether this frame may claim another page.
    bool HasRoom() const;
    /// Returns whether the entry's tile is there and up to date. If so, it stays for this frame.
    bool Use(uint32_t tileSet, uint32_t entry);
    /// Takes a page for a tile: its present one, or the one that wasn't used for the longest time. Returns kNoPage if
    /// this frame needs all of them.
    uint32_t TakePage(uint32_t tileSet, uint32_t entry);
    /// Marks a tile that must be made again. The old one is shown until then.
    void MarkDirty(uint32_t tileSet, uint32_t entry);
    void Forget(uint32_t tileSet, uint32_t entry);
    void ForgetAll(uint32_t tileSet);
    void Flush();

    /// The new pages of a tile set's entries. Entries that have none any more get kNoPage.
    using Changes = core::hash_map<uint32_t, uint32_t>;
    bool HasChanges(uint32_t tileSet) const;
    Changes TakeChanges(uint32_t tileSet);

private:
    struct Page
    {
        uint64_t key;
        uint32_t lastFrame;
        bool isUsed;
        bool isDirty;
    };
    static uint64_t MakeKey(uint32_t tileSet, uint32_t entry) { return uint64_t(tileSet) << 32 | entry; }
    void MarkUsed(uint32_t page);
    void Forget(uint32_t page);
    void Note(uint64_t key, uint32_t page) { m_Changes[uint32_t(key >> 32)].insert_or_assign(uint32_t(key), page); }

    const GpuCacheParams m_Params;
    GpuDevice& m_Device;
    TileTexture* m_Texture = nullptr;
    uint32_t m_Columns = 0; ///< in one slice, as are rows
    uint32_t m_Frame = 1;
    uint32_t m_UsedPages = 0; ///< pages that this frame uses
    float m_ClaimRatio = 1;

    dynamic_array<Page> m_Pages{kMemVirtualTexturing};
    PageList m_Order;
    core::hash_map<uint64_t, uint32_t> m_Lookup{kMemVirtualTexturing};
    core::hash_map<uint32_t, Changes> m_Changes{kMemVirtualTexturing};
};
} // namespace TileKit
