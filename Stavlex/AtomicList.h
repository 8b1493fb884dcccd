#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <atomic>
#include <sched.h>

/// First in, first out. Any number of threads append without a lock; one at a time takes, while others wait for it.
///
/// Take never misses a value whose Append has returned.
template <class T>
class Stavlex_AtomicList
{
public:
    Stavlex_AtomicList() : m_Head(NewNode(T())), m_Tail(m_Head.load()) {}
    Stavlex_AtomicList(const Stavlex_AtomicList&) = delete;
    ~Stavlex_AtomicList()
    {
        for (T ignored; Take(ignored);)
            ;
        DeleteWithLabel(m_Head.load(), kMemStavlex);
    }

    void Append(const T& value)
    {
        Node* node = NewNode(value);
        m_Tail.exchange(node)->next.store(node, std::memory_order_release);
    }

    /// Returns false when the list is empty.
    bool Take(T& value)
    {
        Node* head;
        while (!(head = m_Head.exchange(nullptr))) // null while a thread takes
            sched_yield();

        Node* next = nullptr;
        while (m_Tail.load() != head && !(next = head->next.load(std::memory_order_acquire)))
            sched_yield(); // the successor is there, but not linked yet
        if (next)
            value = next->value;
        m_Head.store(next ? next : head);
        if (next)
            DeleteWithLabel(head, kMemStavlex);
        return next != nullptr;
    }

private:
    struct Node
    {
        std::atomic<Node*> next;
        T value;
    };

    static Node* NewNode(const T& value) { return NewWithLabel<Node>(kMemStavlex, nullptr, value); }

    std::atomic<Node*> m_Head; // its value has been taken already; that of its successor comes next
    alignas(64) std::atomic<Node*> m_Tail;
};
