#pragma once

#include "Modules/ParticleSystem/Geometry/ParticleVertexLayout.h"

#include <cstring>

/// Writes into the memory of a graphics device, one value after the other. It may lie anywhere.
class ParticleVertexWriter
{
public:
    explicit ParticleVertexWriter(void* out) : m_Out(static_cast<uint8_t*>(out)) {}

    template <class T>
    void Put(const T& value)
    {
        PutBytes(&value, sizeof(value));
    }
    void PutBytes(const void* bytes, size_t size)
    {
        memcpy(m_Out, bytes, size);
        m_Out += size;
    }

private:
    uint8_t* m_Out;
};

/// If the record has it.
template <class T>
void SetParticleRecordValue(uint8_t* record, const ParticleVertexLayout& layout, ParticleVertexStream stream,
                            const T& value)
{
    if (layout.Has(stream))
        memcpy(record + layout.GetOffset(stream), &value, sizeof(value));
}
