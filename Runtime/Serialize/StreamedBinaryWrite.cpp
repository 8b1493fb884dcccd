/*
 * Writes a string as a 32-bit size and its bytes, a raw block as bytes alone, aligning after
 * either.
 */
#include "Runtime/Serialize/StreamedBinaryWrite.h"

void StreamedBinaryWrite::TransferStringData(const core::string& data)
{
    m_Writer.Write(uint32_t(data.size()));
    m_Writer.Write(data.data(), data.size());
    Align();
}

void StreamedBinaryWrite::TransferTypelessDataData(uint32_t size, const void* data)
{
    m_Writer.Write(data, size);
    Align();
}
