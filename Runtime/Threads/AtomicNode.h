#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>
#include <type_traits>

/// The nodes that AtomicStack links: derive from it. Nodes belong to the caller.
///
/// Another thread may still read the link of a node that has just been popped. So the memory of a node must outlive
/// every call on the containers it was in: keep nodes in a pool, and free them when the containers go.
struct AtomicNode
{
    AtomicNode* GetNext() const { return m_Next.load(std::memory_order_relaxed); }
    void SetNext(AtomicNode* next) { m_Next.store(next, std::memory_order_relaxed); }

protected:
    friend class AtomicQueue;

    std::atomic<AtomicNode*> m_Next{nullptr};
};

/// The nodes that AtomicQueue links: each has a value that the queue copies.
struct AtomicQueueNode : AtomicNode
{
    template <class T>
    void SetPayload(const T& value)
    {
        static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(m_Payload));
        uint64_t words[kPayloadWords] = {};
        memcpy(words, &value, sizeof(T));
        StorePayload(words);
    }

    template <class T>
    T GetPayload() const
    {
        static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(m_Payload));
        uint64_t words[kPayloadWords];
        LoadPayload(words);
        T value;
        memcpy(&value, words, sizeof(T));
        return value;
    }

private:
    friend class AtomicQueue;

    static constexpr int kPayloadWords = 3;

    void StorePayload(const uint64_t* words)
    {
        for (int i = 0; i < kPayloadWords; ++i)
            m_Payload[i].store(words[i], std::memory_order_relaxed);
    }
    void LoadPayload(uint64_t* words) const
    {
        for (int i = 0; i < kPayloadWords; ++i)
            words[i] = m_Payload[i].load(std::memory_order_relaxed);
    }

    std::atomic<uint64_t> m_Payload[kPayloadWords] = {}; // atomic: a late reader may meet the next value
};
static_assert(sizeof(AtomicQueueNode) == 32);
