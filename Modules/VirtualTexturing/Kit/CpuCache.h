#pragma once

#include "Modules/VirtualTexturing/Kit/PageList.h"
#include "Modules/VirtualTexturing/Kit/TileFile.h"
#include "Modules/VirtualTexturing/Kit/VTWorkerThread.h"
#include "Runtime/Core/HashMap.h"

#include <atomic>

namespace TileKit
{
struct CpuCacheParams
{
    uint64_t size = 0;     ///< the size of all pages, in bytes
    uint32_t pageSize = 0; ///< the size of one tile with all its layers
};
Result FillCpuCacheParams(const TileSetInfo& info, uint64_t size, CpuCacheParams& params);

/// Tiles in memory, unpacked. Several tile sets may share a cache; each has a number of its own:
///
///     uint32_t page = cache.Find(id, tile);
///     if (page == kNoPage)
///         page = cache.Read(id, tile, file, transcoder); // it takes some ticks
///     else if (cache.GetState(page) == CpuCache::kReady)
///         Upload(cache.GetData(page));
///
/// Pages that weren't used for longest give way to others. One thread uses a cache; workers of its own unpack.
class CpuCache
{
public:
    enum State : uint8_t
    {
        kEmpty,
        kBusy, ///< somebody is writing into it
        kReady,
        kFailed, ///< the tile can't be read or made
    };

    CpuCache(const CpuCacheParams& params, ReadCallbacks& callbacks);
    CpuCache(const CpuCache&) = delete;
    /// Waits for reads that aren't finished.
    ~CpuCache();

    bool IsCompatible(const TileSetInfo& info) const;
    uint64_t GetSize() const { return m_Params.size; }
    uint32_t GetPageSize() const { return m_Params.pageSize; }

    /// Looks which reads are finished, and starts the next frame.
    void Update();

    /// Returns kNoPage if the cache doesn't have the tile. A tile that is found stays for this frame.
    uint32_t Find(uint32_t tileSet, uint32_t tile);
    State GetState(uint32_t page) const { return m_Pages[page].state; }
    uint8_t* GetData(uint32_t page) { return m_Pages[page].data; }

    /// Starts to read a tile. Returns kNoPage if no page is free now.
    uint32_t Read(uint32_t tileSet, uint32_t tile, const TileFile& file, const Transcoder* transcoder);
    // Takes a page for others to write into. It stays busy until they say whether they did.
    uint32_t TakePage(uint32_t tileSet, uint32_t tile);
    void FinishPage(uint32_t page, bool isValid);

    /// Removes a tile. If its page is busy, the result is ignored.
    void Forget(uint32_t tileSet, uint32_t tile);
    void ForgetAll(uint32_t tileSet);
    /// Call this before the tile set's file is closed.
    void FinishReading();

private:
    static constexpr uint32_t kMaxReadings = 64;

    struct Page
    {
        uint64_t key;
        uint8_t* data;
        uint32_t lastFrame;
        State state;
        bool isKnown; ///< by its key
    };
    struct Reading
    {
        enum Step : uint32_t
        {
            kFree,
            kReading,
            kDecoding,
            kDecoded
        };
        std::atomic<Step> step{kFree};
        ReadRequest request = {};
        uint32_t page = kNoPage;
        uint32_t level = 0;
        void* packed = nullptr;
        void* tile = nullptr;
        uint32_t packedSize = 0;
        uint32_t tileSize = 0;
        const Transcoder* transcoder = nullptr;
        bool isValid = false;
    };

    static uint64_t MakeKey(uint32_t tileSet, uint32_t tile) { return uint64_t(tileSet) << 32 | tile; }
    static void Decode(void* reading);
    void UpdateReading(Reading& reading);
    void Forget(uint32_t page);
    Reading* FindFreeReading();

    const CpuCacheParams m_Params;
    ReadCallbacks& m_Callbacks;
    dynamic_array<Page> m_Pages{kMemVirtualTexturing};
    PageList m_Order;
    core::hash_map<uint64_t, uint32_t> m_Lookup{kMemVirtualTexturing};
    uint32_t m_Frame = 1;

    Reading m_Readings[kMaxReadings];
    uint32_t m_ReadingCount = 0;
    VTWorkerThread m_Decoder;
};
} // namespace TileKit
