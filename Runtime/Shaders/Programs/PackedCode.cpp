/*
 * Compresses code with LZ4, using similar code as the dictionary, and keeps it plain where that
 * saves nothing. No flag tells the two apart: m_Bytes being as long as m_Size means plain, so
 * packed code must be shorter.
 */
#include "Runtime/Shaders/Programs/PackedCode.h"

#include <lz4.h>

static const char* GetText(const PackedCode::Code& code)
{
    return reinterpret_cast<const char*>(code.data());
}

void PackedCode::Pack(const Code& code, const Code& similar)
{
    m_Size = code.size();
    Code packed(code.empty() ? 0 : code.size() - 1, kMemTempAlloc); // at least a byte less
    LZ4_stream_t stream;
    LZ4_initStream(&stream, sizeof(stream));
    // LZ4 looks back at most 64 KB, so of a longer dictionary just the end helps.
    LZ4_loadDict(&stream, GetText(similar), int(similar.size()));
    const int size = LZ4_compress_fast_continue(&stream, GetText(code), reinterpret_cast<char*>(packed.data()),
                                                int(code.size()), int(packed.size()), 1);
    // LZ4 returns 0 when the result doesn't fit into the buffer.
    if (size > 0)
        m_Bytes.assign(packed.begin(), packed.begin() + size);
    else
        m_Bytes.assign(code.begin(), code.end());
}

void PackedCode::Unpack(const Code& similar, Code& out) const
{
    if (m_Bytes.size() == m_Size)
    {
        out.assign(m_Bytes.begin(), m_Bytes.end());
        return;
    }
    out.resize_uninitialized(m_Size);
    LZ4_decompress_safe_usingDict(GetText(m_Bytes), reinterpret_cast<char*>(out.data()), int(m_Bytes.size()),
                                  int(m_Size), GetText(similar), int(similar.size()));
}
