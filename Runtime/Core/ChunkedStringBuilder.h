#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// Gathers a long text in chunks of one size, so that what was written never moves. JSON writers fill the chunks
/// directly through GetWriteBuffer; at the end all are joined:
///
///     ChunkedStringBuilder builder(512, kMemTempAlloc);
///     builder.Append("devices: ");
///     builder.AppendInt(count);
///     core::string text = builder.Join();
class ChunkedStringBuilder
{
public:
    ChunkedStringBuilder(size_t chunkSize, MemLabelId label) : m_ChunkSize(chunkSize), m_Chunks(label) {}
    ~ChunkedStringBuilder();
    ChunkedStringBuilder(const ChunkedStringBuilder&) = delete;
    ChunkedStringBuilder& operator=(const ChunkedStringBuilder&) = delete;

    /// Takes note of how far the caller has written, and returns where to write next. `cursor` is the end of what was
    /// written, or null when nothing was; it becomes the end of the room. With `needMore`, there is always some room.
    char* GetWriteBuffer(char** cursor, bool needMore);

    void Append(core::string_ref text);
    void AppendInt(int32_t value);
    void AppendUInt64(uint64_t value);

    size_t GetSize() const { return m_Total + (m_Chunks.empty() ? 0 : m_Chunks.back().used); }
    /// A new string under kMemTempAlloc.
    core::string Join() const;

private:
    struct Chunk
    {
        char* data;
        uint64_t used;
        uint64_t capacity;
    };

    uint64_t m_Total = 0; ///< bytes in all chunks before the last
    uint64_t m_ChunkSize;
    dynamic_array<Chunk> m_Chunks;
};
