/*
 * Picks the compiled programs for the running graphics device and hands them out as numbered
 * records from LZ4 chunks. Create either decompresses all chunks at once or, above a limit, keeps
 * the compressed blob and leaves the later chunks until they are needed. AcquireRecord looks the
 * number up in the table in chunk 0, gets the chunk it names, and returns a view that holds a
 * reference to it.
 */
#include "Runtime/Shaders/Serialize/ShaderBlobStore.h"

#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/ShaderPlatform.h"

#include <algorithm>
#include <cstring>
#include <lz4.h>

uint32_t GetShaderPlatformIndex(const dynamic_array<uint32_t>& platforms)
{
    const GfxDevice* device = GetRealGfxDevice();
    // Without a real device there is nothing to match, so no error is logged. An empty list also
    // ends in 0, so callers must check for that first.
    if (!device || device->GetRenderer() == kGfxDeviceNull)
        return 0;
    const uint32_t wanted = GetShaderPlatform(device->GetRenderer());
    const uint32_t* const platform = std::find(platforms.begin(), platforms.end(), wanted);
    if (platform != platforms.end())
        return uint32_t(platform - platforms.begin());
    LogError("Desired shader compiler platform %u is not available in shader blob", wanted);
    return 0;
}

static BootConfigParameter<uint32_t> s_MaxChunksPerShader("max-chunks-per-shader", 0);
std::atomic<int32_t> ShaderBlobStore::s_MaximumChunksOverride{-1};

uint32_t ShaderBlobStore::GetChunksPerStage()
{
    // Read once, as another thread may change it between test and use. An override of 0 counts,
    // and lifts the limit.
    const int32_t maximum = s_MaximumChunksOverride;
    return maximum >= 0 ? uint32_t(maximum) : s_MaxChunksPerShader.Get();
}

/// Readers of a record keep the chunk, even when the store has released it.
struct ShaderBlobStore::Chunk final : SharedObject
{
    explicit Chunk(MemLabelId label) : SharedObject(label), bytes(label) {}

    dynamic_array<uint8_t> bytes;
};

ShaderBlobStore::Record::~Record()
{
    if (m_Chunk)
        m_Chunk->Release();
}

ShaderBlobStore* ShaderBlobStore::Create(StoredShaderPrograms& stored, int32_t version, uint32_t chunksPerStage,
                                         MemLabelId label)
{
    if (stored.platforms.empty())
        return nullptr;
    const uint32_t platform = GetShaderPlatformIndex(stored.platforms);
    if (platform >=
        std::min({stored.offsets.size(), stored.compressedLengths.size(), stored.decompressedLengths.size()}))
        return nullptr;

    auto* store = NewWithLabel<ShaderBlobStore>(label, label);
    store->m_Platform = stored.platforms[platform];
    store->m_HasOneChunkTable = version <= 1;
    const dynamic_array<uint32_t>& offsets = stored.offsets[platform];
    const dynamic_array<uint32_t>& compressed = stored.compressedLengths[platform];
    const dynamic_array<uint32_t>& decompressed = stored.decompressedLengths[platform];
    const size_t count = std::min({offsets.size(), compressed.size(), decompressed.size()});
    for (size_t i = 0; i < count; ++i)
        store->m_Places.push_back({offsets[i], compressed[i], decompressed[i]});
    store->m_Chunks.resize(count);

    const uint64_t stages = platform < stored.stageCounts.size() ? stored.stageCounts[platform] : 1;
    // The first chunk comes on top of the limit: 4 per stage and 2 stages give 8, so 9 chunks are
    // still all loaded at once, but 10 are not.
    const uint64_t limit = chunksPerStage * stages;
    if (version > 2 && limit != 0 && count > limit + 1)
    {
        store->m_MaxChunks = uint32_t(limit);
        // Later loading needs the compressed bytes, so the store takes them over; the path below
        // reads them only during this call.
        store->m_Blob = std::move(stored.compressedBlob);
        store->m_Chunks[0] = store->Decompress(store->m_Places[0], store->m_Blob);
        return store;
    }
    for (size_t i = 0; i < count; ++i)
        store->m_Chunks[i] = store->Decompress(store->m_Places[i], stored.compressedBlob);
    return store;
}

ShaderBlobStore::~ShaderBlobStore()
{
    for (const Chunk* chunk : m_Chunks)
        if (chunk)
            chunk->Release();
}

/// Returns null when the data are damaged.
ShaderBlobStore::Chunk* ShaderBlobStore::Decompress(const Place& place, const dynamic_array<uint8_t>& blob) const
{
    // LZ4 expands data at most about 255 times, so 10 bytes that claim to become 2551 are rejected
    // before memory is allocated.
    constexpr uint64_t kMostCompression = 255;
    const uint64_t compressedLength = place.compressedLength;
    if (place.decompressedLength == 0 || place.offset + compressedLength > blob.size() ||
        place.decompressedLength > compressedLength * kMostCompression || place.decompressedLength > LZ4_MAX_INPUT_SIZE)
        return nullptr;

    Chunk* const chunk = NewWithLabel<Chunk>(m_Label, m_Label);
    chunk->bytes.resize_uninitialized(place.decompressedLength);
    const int size = LZ4_decompress_safe(reinterpret_cast<const char*>(blob.data() + place.offset),
                                         reinterpret_cast<char*>(chunk->bytes.data()), int(compressedLength),
                                         int(chunk->bytes.size()));
    if (size <= 0)
    {
        chunk->Release();
        return nullptr;
    }
    // The stored length was only the room offered. Records are checked against the size that came
    // out.
    chunk->bytes.resize_uninitialized(size);
    return chunk;
}

bool ShaderBlobStore::FindEntry(uint32_t index, Entry& out) const
{
    if (m_Chunks.empty() || !m_Chunks[0])
        return false;
    const dynamic_array<uint8_t>& table = m_Chunks[0]->bytes;
    uint32_t count;
    // Entries have 8 bytes in old data and 12 in new, after a count of 4: entry 2 starts at 4 + 2
    // * 8 = 20 or at 4 + 2 * 12 = 28.
    const size_t entrySize = m_HasOneChunkTable ? 2 * sizeof(uint32_t) : 3 * sizeof(uint32_t);
    const size_t place = sizeof(count) + index * entrySize;
    if (table.size() < place + entrySize) // the count may promise more
        return false;
    memcpy(&count, table.data(), sizeof(count));
    // The copy of an old entry ends before this field, so it must be set first.
    out.chunk = 0;
    memcpy(&out, table.data() + place, entrySize);
    return index < count;
}

ShaderBlobStore::Record ShaderBlobStore::AcquireRecord(uint32_t index)
{
    Record record;
    Entry entry;
    if (!FindEntry(index, entry))
        return record;
    record.m_Chunk = AcquireChunk(entry.chunk);
    if (!record)
        return record;
    const dynamic_array<uint8_t>& bytes = record.m_Chunk->bytes;
    // In a chunk of 100 bytes, offset 90 allows a size of 10 but not 11. On failure, the local
    // record gives its reference back.
    if (entry.offset >= bytes.size() || uint64_t(entry.offset) + entry.size > bytes.size())
        return Record();
    record.m_Begin = bytes.data() + entry.offset;
    record.m_Size = entry.size;
    return record;
}

/// The caller gets a reference.
const ShaderBlobStore::Chunk* ShaderBlobStore::AcquireChunk(uint32_t index)
{
    if (index >= m_Chunks.size())
        return nullptr;
    // No lock here: without a limit the pointers stay as Create set them, and the first chunk
    // doesn't enter m_Recent, so it isn't dropped.
    if (IsResident() || index == 0)
    {
        if (m_Chunks[index])
            m_Chunks[index]->AddRef();
        return m_Chunks[index];
    }

    Mutex::AutoLock lock(m_Lock);
    Chunk*& chunk = m_Chunks[index];
    if (!chunk)
    {
        // Done before another chunk is dropped, so a damaged one pushes nothing out.
        chunk = Decompress(m_Places[index], m_Blob);
        if (!chunk)
        {
            m_Places[index].decompressedLength = 0; // so that nobody tries again
            return nullptr;
        }
        if (m_Recent.size() == m_MaxChunks)
        {
            // This gives up only the store's reference; records that still use the chunk keep it
            // alive beyond the limit.
            std::exchange(m_Chunks[m_Recent.back()], nullptr)->Release();
            m_Recent.pop_back();
        }
        m_Recent.push_back(index);
    }
    uint32_t* const place = std::find(m_Recent.begin(), m_Recent.end(), index);
    // Moves the chunk to the front and keeps the others in order: using 8 turns 5, 2, 8 into 8, 5,
    // 2.
    std::rotate(m_Recent.begin(), place, place + 1);
    // Must happen under the lock, or another thread could drop the chunk before the caller has its
    // reference.
    chunk->AddRef();
    return chunk;
}
