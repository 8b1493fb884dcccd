#pragma once

#include "Runtime/Serialize/CachedReader.h"
#include "Runtime/Serialize/TransferBase.h"

#include <algorithm>

/// Reads objects that were stored in their present layout: the quick way, without a look at names or types.
class StreamedBinaryRead : public TransferBase
{
public:
    static constexpr bool kIsReading = true;

    explicit StreamedBinaryRead(uint64_t flags) : TransferBase(flags) {}

    CachedReader& GetReader() { return m_Reader; }

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        SerializeTraits<T>::Transfer(data, *this);
    }

    void Align() { m_Reader.Align(); }

    template <class T>
    void TransferBasicData(T& data)
    {
        m_Reader.Read(data);
    }
    void TransferBasicData(bool& data)
    {
        uint8_t byte;
        m_Reader.Read(byte);
        data = byte != 0;
    }
    void TransferStringData(core::string& data);

    template <class T>
    void TransferArray(dynamic_array<T>& array);

    void TransferTypelessData(uint32_t& size, const char* name, uint32_t metaFlags = kMetaNone);
    /// Skips the bytes when `data` is null.
    void TransferTypelessDataData(uint32_t size, void* data);

private:
    CachedReader m_Reader;
};

template <class T>
void StreamedBinaryRead::TransferArray(dynamic_array<T>& array)
{
    int32_t count;
    m_Reader.Read(count);
    array.clear();
    if (!m_Reader.CheckCount(count, kSmallestSize<T>))
        return;

    if constexpr (kIsPlainData<T> && !std::is_same_v<T, bool>)
    {
        array.resize_uninitialized(count);
        m_Reader.Read(array.data(), count * sizeof(T));
    }
    else
    {
        // A damaged count may still be large: the array grows with what is really there.
        array.reserve(std::min<size_t>(count, 1024));
        for (int32_t i = 0; i < count && !m_Reader.IsOutOfBounds(); ++i)
            SerializeTraits<T>::Transfer(array.emplace_back(), *this);
    }
}
