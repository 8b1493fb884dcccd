#pragma once

#include <cstdint>

/// A pointer with the number of its changes, replaced together in one 16-byte compare-and-swap. The swap also fails
/// when the same pointer has come back in the meantime, which a plain pointer would not notice.
template <class T>
class alignas(16) CountedPointer
{
public:
    struct Value
    {
        T* pointer;
        uint64_t count;
    };

    /// The two halves may belong to different moments. A swap from such a value fails, since the count is read first.
    Value Load() const
    {
        const uint64_t count = __atomic_load_n(&m_Halves[1], __ATOMIC_ACQUIRE);
        return {reinterpret_cast<T*>(__atomic_load_n(&m_Halves[0], __ATOMIC_ACQUIRE)), count};
    }

    /// Replaces `expected` by `desired` and counts the change. On failure `expected` becomes the present value.
    bool CompareExchange(Value& expected, T* desired)
    {
        const Word old = ToWord(expected.pointer, expected.count);
        const Word seen = __sync_val_compare_and_swap(&m_Word, old, ToWord(desired, expected.count + 1));
        if (seen == old)
            return true;
        expected = {reinterpret_cast<T*>(uint64_t(seen)), uint64_t(seen >> 64)};
        return false;
    }

    /// Call it only while no other thread uses the pointer.
    void Reset(T* pointer)
    {
        __atomic_store_n(&m_Halves[0], reinterpret_cast<uint64_t>(pointer), __ATOMIC_RELEASE);
        __atomic_store_n(&m_Halves[1], 0, __ATOMIC_RELEASE);
    }

private:
    using Word = unsigned __int128;

    static Word ToWord(T* pointer, uint64_t count) { return Word(count) << 64 | reinterpret_cast<uint64_t>(pointer); }

    union
    {
        Word m_Word = 0;
        uint64_t m_Halves[2];
    };
};
