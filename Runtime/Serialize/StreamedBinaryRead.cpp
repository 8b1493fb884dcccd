/*
 * Reads strings and raw blocks, each stored as a size and then its bytes; the size must pass the
 * reader's check before it is used.
 */
#include "Runtime/Serialize/StreamedBinaryRead.h"

void StreamedBinaryRead::TransferStringData(core::string& data)
{
    uint32_t size;
    m_Reader.Read(size);
    data.clear();
    // A refused size leaves the string empty and skips the alignment.
    if (!m_Reader.CheckCount(size, 1))
        return;
    data.replace(0, 0, nullptr, size); // without filling it first
    m_Reader.Read(data.data(), size);
    Align();
}

void StreamedBinaryRead::TransferTypelessData(uint32_t& size, const char*, uint32_t)
{
    m_Reader.Read(size);
    if (!m_Reader.CheckCount(size, 1))
        size = 0;
}

void StreamedBinaryRead::TransferTypelessDataData(uint32_t size, void* data)
{
    if (size == 0)
        return;
    if (data)
        m_Reader.Read(data, size);
    else
        m_Reader.Skip(size);
    Align();
}
