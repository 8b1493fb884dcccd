/*
 * Hands each value to its SerializeTraits together with this writer, and puts basic values
 * straight into the CachedWriter. Names and meta flags are not stored, so the data can only be
 * read back by asking for the same types in the same order.
 */
#pragma once

#include "Runtime/Serialize/CachedWriter.h"
#include "Runtime/Serialize/TransferBase.h"

/// Writes objects in their present layout, for StreamedBinaryRead.
class StreamedBinaryWrite : public TransferBase
{
public:
    static constexpr bool kIsWriting = true;

    explicit StreamedBinaryWrite(uint64_t flags) : TransferBase(flags) {}

    CachedWriter& GetWriter() { return m_Writer; }

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        SerializeTraits<T>::Transfer(data, *this);
    }

    void Align() { m_Writer.Align(); }

    template <class T>
    void TransferBasicData(const T& data)
    {
        m_Writer.Write(data);
    }
    void TransferStringData(const core::string& data);

    template <class T>
    void TransferArray(dynamic_array<T>& array)
    {
        // The count comes first, with no padding after the elements here: three plain 4-byte
        // elements take 4 + 12 = 16 bytes.
        m_Writer.Write(int32_t(array.size()));
        if constexpr (kIsPlainData<T>)
            m_Writer.Write(array.data(), array.size() * sizeof(T));
        else
            for (T& element : array)
                SerializeTraits<T>::Transfer(element, *this);
    }

    // Writes the size alone; the bytes must follow through TransferTypelessDataData with the same
    // size.
    void TransferTypelessData(uint32_t size, const char* name, uint32_t metaFlags = kMetaNone) { m_Writer.Write(size); }
    void TransferTypelessDataData(uint32_t size, const void* data);

private:
    CachedWriter m_Writer;
};
