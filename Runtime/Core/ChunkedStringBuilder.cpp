/*
 * Collects text in separately allocated chunks and copies them into one string at the end. Append
 * goes through GetWriteBuffer just as outside writers do: one call gets room, and a second reports
 * how much of it was used. Until that report, the new bytes count neither in GetSize nor in Join.
 */
#include "Runtime/Core/ChunkedStringBuilder.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"

#include <algorithm>

ChunkedStringBuilder::~ChunkedStringBuilder()
{
    for (const Chunk& chunk : m_Chunks)
        FreeWithLabel(chunk.data, m_Chunks.get_label());
}

char* ChunkedStringBuilder::GetWriteBuffer(char** cursor, bool needMore)
{
    if (!m_Chunks.empty())
    {
        Chunk& last = m_Chunks.back();
        // A null cursor keeps the recorded fill; otherwise it must point into this last chunk.
        if (*cursor)
            last.used = *cursor - last.data;
        if (!needMore || last.used < last.capacity)
        {
            *cursor = last.data + last.capacity;
            return last.data + last.used;
        }
        // A chunk is counted here once, when it is full and another follows. GetSize adds the last
        // one itself.
        m_Total += last.used;
    }
    char* data = static_cast<char*>(AllocateWithLabel(m_ChunkSize, 16, m_Chunks.get_label()));
    if (!data)
        throw std::bad_alloc();
    m_Chunks.push_back({data, 0, m_ChunkSize});
    *cursor = data + m_ChunkSize;
    return data;
}

void ChunkedStringBuilder::Append(core::string_ref text)
{
    // With chunks of 512 bytes, 1200 bytes into an empty builder are split into 512, 512 and 176.
    while (!text.empty())
    {
        char* cursor = nullptr;
        char* position = GetWriteBuffer(&cursor, true);
        const size_t count = std::min<size_t>(cursor - position, text.size());
        memcpy(position, text.data(), count);
        text.remove_prefix(count);
        cursor = position + count;
        GetWriteBuffer(&cursor, false);
    }
}

void ChunkedStringBuilder::AppendInt(int32_t value)
{
    Append(core::IntToString(value));
}

void ChunkedStringBuilder::AppendUInt64(uint64_t value)
{
    Append(core::UInt64ToString(value));
}

core::string ChunkedStringBuilder::Join() const
{
    core::string text(kMemTempAlloc);
    text.reserve(GetSize());
    for (const Chunk& chunk : m_Chunks)
        text.append(chunk.data, chunk.used);
    return text;
}
