#pragma once

#include "Modules/ParticleSystem/Geometry/ParticleVertexLayout.h"

#include <cstring>

/// Writes one value after the other into the memory of a graphics device, which may lie anywhere.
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

/// Writes a value into the record, if that has it.
template <class T>
void SetParticleRecordValue(uint8_t* record, const ParticleVertexLayout& layout, ParticleVertexStream stream,
                            const T& value)
{
    if (layout.Has(stream))
        memcpy(record + layout.GetOffset(stream), &value, sizeof(value));
}
