#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <utility>

/// The compiled programs of a shader as files have them: for each platform a list of compressed chunks.
struct StoredShaderPrograms
{
    dynamic_array<uint32_t> platforms;
    dynamic_array<dynamic_array<uint32_t>> offsets; ///< by platform, then by chunk
    dynamic_array<dynamic_array<uint32_t>> compressedLengths;
    dynamic_array<dynamic_array<uint32_t>> decompressedLengths;
    dynamic_array<uint8_t> compressedBlob;
    dynamic_array<uint32_t> stageCounts; ///< for each platform, by how much it may have more chunks in memory
};

/// The index of the platform that the graphics device runs. If it is missing, this is the first one, with an error.
uint32_t GetShaderPlatformIndex(const dynamic_array<uint32_t>& platforms);

/// The compiled programs of a shader for this device, as numbered records. A Shader owns it; its stored form says which
/// record is what.
///
///     if (const ShaderBlobStore::Record record = store->AcquireRecord(variant.m_BlobIndex))
///         ReadGpuProgramHeader(record.begin(), record.end(), keywords, out);
///
/// Records lie in compressed chunks. Usually all are in memory from the start; with a limit, chunks come when they are
/// asked for, and the one that was used the longest time ago goes. Any thread may ask.
class ShaderBlobStore
{
    struct Chunk;

public:
    /// The bytes stay as long as this does.
    class Record
    {
    public:
        Record() = default;
        Record(Record&& other) noexcept { *this = std::move(other); }
        Record& operator=(Record&& other) noexcept
        {
            std::swap(m_Chunk, other.m_Chunk);
            std::swap(m_Begin, other.m_Begin);
            std::swap(m_Size, other.m_Size);
            return *this;
        }
        ~Record();

        /// False when there is no such record.
        explicit operator bool() const { return m_Chunk != nullptr; }
        const uint8_t* begin() const { return m_Begin; }
        const uint8_t* end() const { return m_Begin + m_Size; }

    private:
        friend class ShaderBlobStore;

        const Chunk* m_Chunk = nullptr; ///< with a reference
        const uint8_t* m_Begin = nullptr;
        size_t m_Size = 0;
    };

    /// Takes the data of the device's platform out of `stored`. Returns null when it has none. `version` is that of the
    /// stored shader; `chunksPerStage` limits how many chunks are kept in memory, besides the first one. 0 means no
    /// limit.
    static ShaderBlobStore* Create(StoredShaderPrograms& stored, int32_t version, uint32_t chunksPerStage,
                                   MemLabelId label);

    /// The limit for shaders that are read from now on: the one that was set last, or the start-up setting
    /// "max-chunks-per-shader".
    static uint32_t GetChunksPerStage();
    static int32_t GetMaximumChunksOverride() { return s_MaximumChunksOverride; }
    static void SetMaximumChunksOverride(int32_t chunksPerStage) { s_MaximumChunksOverride = chunksPerStage; }

    /// Create makes these objects.
    explicit ShaderBlobStore(MemLabelId label) : m_Label(label), m_Chunks(label), m_Places(label), m_Blob(label) {}
    ShaderBlobStore(const ShaderBlobStore&) = delete;
    ~ShaderBlobStore();

    Record AcquireRecord(uint32_t index);

    /// Whether all chunks are in memory and none ever goes.
    bool IsResident() const { return m_MaxChunks == 0; }
    /// The number that GetShaderPlatform gives.
    uint32_t GetPlatform() const { return m_Platform; }

private:
    /// Where a chunk lies in the blob.
    struct Place
    {
        uint32_t offset;
        uint32_t compressedLength;
        uint32_t decompressedLength;
    };
    struct Entry
    {
        uint32_t offset;
        uint32_t size;
        uint32_t chunk;
    };

    Chunk* Decompress(const Place& place, const dynamic_array<uint8_t>& blob) const;
    bool FindEntry(uint32_t index, Entry& out) const;
    const Chunk* AcquireChunk(uint32_t index);

    static std::atomic<int32_t> s_MaximumChunksOverride; ///< -1: none

    const MemLabelId m_Label;
    uint32_t m_Platform = 0;
    bool m_HasOneChunkTable = false; ///< in old data: entries don't tell their chunk
    uint32_t m_MaxChunks = 0;        ///< 0: no limit

    dynamic_array<Chunk*> m_Chunks; ///< null: not in memory. The first one has the table of records, and stays.

    // Empty without a limit.
    dynamic_array<Place> m_Places;
    dynamic_array<uint8_t> m_Blob;
    Mutex m_Lock;                                 ///< guards what follows, and all chunks but the first
    dynamic_array<uint32_t> m_Recent{kMemShader}; ///< chunks in memory, the one used last in front
};
