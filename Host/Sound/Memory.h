#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

namespace SoundKit
{
/// The purposes of memory. The numbers are part of the interface.
enum MemoryType : uint32_t
{
    kMixMemory = 0,
    kFileMemory = 1,
    kDecodeMemory = 2,
    kSampleMemory = 4
};

/// The functions that give the kit its large blocks; each is aligned to 16 bytes.
struct MemoryFunctions
{
    void* (*allocate)(size_t size, uint32_t type);
    void (*free)(void* memory, uint32_t type);
};
/// Before the first system is made.
void SetMemoryFunctions(const MemoryFunctions& functions);

void* Allocate(size_t size, uint32_t type);
void Free(void* memory, uint32_t type);

/// An array of numbers, whose memory is the caller's affair. Empty when there is none left.
template <class T>
class Buffer
{
public:
    explicit Buffer(MemoryType type) : m_Type(type) {}
    Buffer(const Buffer&) = delete;
    ~Buffer() { Free(m_Data, m_Type); }

    /// Room for as many; what was in it is lost when that takes new memory.
    void Reserve(size_t size)
    {
        if (size <= m_Size)
            return;
        Free(m_Data, m_Type);
        m_Data = static_cast<T*>(Allocate(size * sizeof(T), m_Type));
        m_Size = m_Data ? size : 0;
    }
    /// Filled with zeros.
    void Resize(size_t size)
    {
        Reset();
        Reserve(size);
        if (m_Data)
            std::memset(m_Data, 0, m_Size * sizeof(T));
    }
    /// Keeps what is in it.
    void Grow(size_t size)
    {
        T* data = static_cast<T*>(Allocate(size * sizeof(T), m_Type));
        if (data && m_Data)
            std::memcpy(data, m_Data, m_Size * sizeof(T));
        Free(std::exchange(m_Data, data), m_Type);
        m_Size = data ? size : 0;
    }
    void Reset()
    {
        Free(std::exchange(m_Data, nullptr), m_Type);
        m_Size = 0;
    }

    T* Data() const { return m_Data; }
    size_t Size() const { return m_Size; }
    T& operator[](size_t index) const { return m_Data[index]; }

private:
    const MemoryType m_Type;
    T* m_Data = nullptr;
    size_t m_Size = 0;
};
} // namespace SoundKit
