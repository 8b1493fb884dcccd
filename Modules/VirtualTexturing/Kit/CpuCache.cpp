/*
 * Keeps unpacked tiles in a fixed number of equal pages and fills them from files in the
 * background. Read takes a page and starts a request; Update polls it, passes packed data to the
 * decoder thread and finally marks the page ready or failed. Everything but Decode runs on the
 * thread that owns the cache, and the atomic step of a reading hands it over between the two. The
 * frame number, which Update advances, protects pages used in the current frame from being taken.
 */
#include "Modules/VirtualTexturing/Kit/CpuCache.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>

namespace TileKit
{
constexpr uint32_t kPageAlignment = 4096;

Result FillCpuCacheParams(const TileSetInfo& info, uint64_t size, CpuCacheParams& params)
{
    // A tile of 5000 bytes needs a page of 8192.
    const uint32_t pageSize = RoundUp(info.GetTileDataSize(), kPageAlignment);
    if (pageSize == 0)
        return kInvalid;
    params = {.size = std::max<uint64_t>(size, pageSize), .pageSize = pageSize};
    return kOk;
}

CpuCache::CpuCache(const CpuCacheParams& params, ReadCallbacks& callbacks) : m_Params(params), m_Callbacks(callbacks)
{
    // The remainder is left over: 30000 bytes with pages of 4096 give 7 pages. Their memory is
    // only allocated when they are first taken.
    const auto count = uint32_t(params.size / params.pageSize);
    m_Pages.resize(count);
    m_Order.Resize(count);
    for (Reading& reading : m_Readings)
        reading.request.commandStorage = GetAllocator().Allocate(callbacks.GetCommandStorageSize());
    // The level is the priority, so tiles of coarser levels are unpacked before finer ones.
    m_Decoder.Start("TileDecoder",
                    {.run = &Decode, .getPriority = [](void* item) { return static_cast<Reading*>(item)->level; }});
}

CpuCache::~CpuCache()
{
    // Reads and decoding write into the memory that is freed below, so they have to end first.
    FinishReading();
    m_Decoder.Stop();
    for (Reading& reading : m_Readings)
    {
        GetAllocator().Free(reading.request.commandStorage);
        GetAllocator().Free(reading.packed);
    }
    for (Page& page : m_Pages)
        GetAllocator().FreeAligned(page.data);
}

bool CpuCache::IsCompatible(const TileSetInfo& info) const
{
    CpuCacheParams params;
    return FillCpuCacheParams(info, 0, params) == kOk && params.pageSize == m_Params.pageSize;
}

// --- Reading ---

uint32_t CpuCache::Read(uint32_t tileSet, uint32_t tile, const TileFile& file, const Transcoder* transcoder)
{
    // This comes before TakePage, because a page taken without a free reading would stay busy with
    // nobody to finish it.
    Reading* const reading = FindFreeReading();
    const uint32_t page = reading ? TakePage(tileSet, tile) : kNoPage;
    if (page == kNoPage)
        return kNoPage;
    const TileFile::Place place = file.FindTile(tile);
    const uint32_t tileSize = file.GetTileDataSize();
    const bool isPacked = place.size != tileSize;
    if (place.size == 0 || place.size > tileSize || (isPacked && !transcoder))
    {
        // The page is returned as failed rather than refused. Find then keeps finding the tile,
        // and callers don't ask for it over and over.
        FinishPage(page, false);
        return page;
    }
    // The buffer gets the size of an unpacked tile, which is the upper limit for packed ones. It's
    // therefore replaced only when a file with larger tiles comes along.
    if (isPacked && reading->packedSize < place.size)
    {
        GetAllocator().Free(reading->packed);
        reading->packed = GetAllocator().Allocate(tileSize);
        reading->packedSize = reading->packed ? tileSize : 0;
        if (!reading->packed)
        {
            FinishPage(page, false);
            return page;
        }
    }
    reading->tile = m_Pages[page].data;
    reading->request.file = file.GetHandle();
    // Plain tiles are read straight into the page and skip the decoder.
    reading->request.buffer = isPacked ? reading->packed : reading->tile;
    reading->request.size = place.size;
    reading->request.offset = place.offset;
    reading->page = page;
    reading->level = GetEntryLevel(tile);
    reading->tileSize = tileSize;
    reading->transcoder = isPacked ? transcoder : nullptr;
    reading->step = Reading::kReading;
    ++m_ReadingCount;
    m_Callbacks.ReadAsync(reading->request);
    return page;
}

CpuCache::Reading* CpuCache::FindFreeReading()
{
    Reading* const end = m_Readings + kMaxReadings;
    Reading* const free =
        m_ReadingCount == kMaxReadings
            ? end
            : std::find_if(m_Readings, end, [](const Reading& reading) { return reading.step == Reading::kFree; });
    return free == end ? nullptr : free;
}

void CpuCache::Decode(void* data)
{
    Reading& reading = *static_cast<Reading*>(data);
    reading.isValid =
        reading.transcoder->Decode(reading.packed, uint32_t(reading.request.size), reading.tile, reading.tileSize);
    // This has to be the last write. Once the owner sees the step, it reads isValid and may reuse
    // the reading.
    reading.step = Reading::kDecoded;
}

void CpuCache::UpdateReading(Reading& reading)
{
    if (reading.step == Reading::kReading)
    {
        m_Callbacks.Poll(reading.request);
        if (reading.request.state == kReadRuns)
            return;
        reading.isValid = reading.request.state == kReadDone;
        reading.step = Reading::kDecoded;
        if (reading.isValid && reading.transcoder)
        {
            // The step must be set before the reading is queued, or it could overwrite the
            // kDecoded of a worker that is already done.
            reading.step = Reading::kDecoding;
            m_Decoder.Enqueue(&reading); // the decoder has room for all readings
        }
    }
    if (reading.step != Reading::kDecoded)
        return;
    FinishPage(reading.page, reading.isValid);
    reading.step = Reading::kFree;
    --m_ReadingCount;
}

void CpuCache::Update()
{
    // The frame advances even if nothing is being read, since TakePage relies on it.
    ++m_Frame;
    if (m_ReadingCount == 0)
        return;
    for (Reading& reading : m_Readings)
        if (reading.step != Reading::kFree)
            UpdateReading(reading);
}

void CpuCache::FinishReading()
{
    while (m_ReadingCount)
    {
        Update();
        if (m_ReadingCount)
            Thread::Sleep(0.0005);
    }
}

// --- Pages ---

uint32_t CpuCache::Find(uint32_t tileSet, uint32_t tile)
{
    const auto found = m_Lookup.find(MakeKey(tileSet, tile));
    if (found == m_Lookup.end())
        return kNoPage;
    const uint32_t page = found->second;
    m_Pages[page].lastFrame = m_Frame;
    m_Order.MarkUsed(page);
    return page;
}

// The tile must not be in the cache yet. Otherwise two pages would have the same key, and
// forgetting the older one would remove the newer one from the lookup.
uint32_t CpuCache::TakePage(uint32_t tileSet, uint32_t tile)
{
    uint32_t page = m_Order.GetOldest();
    while (page != m_Order.GetEnd() && m_Pages[page].state == kBusy)
        page = m_Order.GetNext(page);
    // Pages are in order of use, so if this one was used in the current frame, the ones behind it
    // were too.
    if (page == m_Order.GetEnd() || (m_Pages[page].isKnown && m_Pages[page].lastFrame == m_Frame))
        return kNoPage;
    Page& taken = m_Pages[page];
    if (!taken.data)
        taken.data = static_cast<uint8_t*>(GetAllocator().AllocateAligned(m_Params.pageSize, kPageAlignment));
    if (!taken.data)
        return kNoPage;
    // The old key has to leave the lookup before the next line overwrites it.
    Forget(page);
    taken = {MakeKey(tileSet, tile), taken.data, m_Frame, kBusy, true};
    m_Lookup.insert_or_assign(taken.key, page);
    m_Order.MarkUsed(page);
    return page;
}

void CpuCache::FinishPage(uint32_t page, bool isValid)
{
    // A page that was forgotten while busy becomes empty, whatever its writer reports.
    m_Pages[page].state = !m_Pages[page].isKnown ? kEmpty : isValid ? kReady : kFailed;
}

void CpuCache::Forget(uint32_t page)
{
    Page& forgotten = m_Pages[page];
    if (forgotten.isKnown)
        m_Lookup.erase(forgotten.key);
    forgotten.isKnown = false;
    // A busy page keeps its state, so TakePage passes over it until the writer has finished.
    if (forgotten.state != kBusy)
        forgotten.state = kEmpty;
    m_Order.MarkUnused(page);
}

void CpuCache::Forget(uint32_t tileSet, uint32_t tile)
{
    if (const auto found = m_Lookup.find(MakeKey(tileSet, tile)); found != m_Lookup.end())
        Forget(found->second);
}

void CpuCache::ForgetAll(uint32_t tileSet)
{
    for (uint32_t page = 0; page < m_Pages.size(); ++page)
        if (m_Pages[page].isKnown && uint32_t(m_Pages[page].key >> 32) == tileSet)
            Forget(page);
}
} // namespace TileKit
