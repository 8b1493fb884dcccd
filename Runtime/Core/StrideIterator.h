#pragma once

#include <cstddef>
#include <type_traits>

/// Values that lie at equal distances, such as one channel of a mesh's vertices:
///
///     StrideIterator<Vector3f> positions = vertices.GetChannelData<Vector3f>(kChannelPosition);
///     for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i)
///         positions[i] += offset;
template <class T>
class StrideIterator
{
public:
    using Byte = std::conditional_t<std::is_const_v<T>, const unsigned char, unsigned char>;
    using Void = std::conditional_t<std::is_const_v<T>, const void, void>;

    StrideIterator() = default;
    StrideIterator(Void* first, size_t stride) : m_Value(static_cast<Byte*>(first)), m_Stride(stride) {}

    T& operator[](size_t index) const { return *reinterpret_cast<T*>(m_Value + index * m_Stride); }
    T& operator*() const { return *reinterpret_cast<T*>(m_Value); }
    T* operator->() const { return reinterpret_cast<T*>(m_Value); }
    StrideIterator& operator++()
    {
        m_Value += m_Stride;
        return *this;
    }
    StrideIterator operator+(size_t count) const { return StrideIterator(m_Value + count * m_Stride, m_Stride); }
    bool operator==(const StrideIterator& other) const { return m_Value == other.m_Value; }

    /// Whether there are any values.
    explicit operator bool() const { return m_Value != nullptr; }
    size_t GetStride() const { return m_Stride; }

private:
    Byte* m_Value = nullptr;
    size_t m_Stride = 0;
};
