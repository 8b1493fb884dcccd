#pragma once

#include "Runtime/Core/Assert.h"

#include <cstddef>

/// A list whose nodes are members of what it lists, so that joining and leaving it never allocates:
///
///     ListNode<Behaviour> m_UpdateNode{this};
///     ...
///     behaviours.PushBack(behaviour.m_UpdateNode);
///     for (Behaviour& behaviour : behaviours) ...
///
/// A node is in one list at most; it leaves by itself when it dies. For one thread.
template <class T>
class ListNode
{
public:
    explicit ListNode(T* owner) : m_Owner(owner) {}
    ListNode(const ListNode&) = delete;
    ListNode& operator=(const ListNode&) = delete;
    ~ListNode() { Unlink(); }

    bool IsInList() const { return m_Next != nullptr; }
    T* GetOwner() const { return m_Owner; }

    /// Does nothing for a node that is in no list.
    void Unlink()
    {
        if (!m_Next)
            return;
        m_Next->m_Previous = m_Previous;
        m_Previous->m_Next = m_Next;
        m_Next = m_Previous = nullptr;
    }

private:
    template <class>
    friend class IntrusiveList;

    ListNode* m_Previous = nullptr;
    ListNode* m_Next = nullptr;
    T* m_Owner;
};

/// The list of such nodes, which owns none of them.
template <class T>
class IntrusiveList
{
public:
    IntrusiveList() { m_Head.m_Next = m_Head.m_Previous = &m_Head; }
    ~IntrusiveList()
    {
        while (!IsEmpty())
            m_Head.m_Next->Unlink();
    }

    bool IsEmpty() const { return m_Head.m_Next == &m_Head; }
    T* GetFirst() const { return m_Head.m_Next->m_Owner; } ///< null when empty
    ListNode<T>& GetFirstNode() const
    {
        Assert(!IsEmpty(), "an empty list has no first node");
        return *m_Head.m_Next;
    }
    size_t Count() const;

    /// Takes the node out of the list that holds it, if any.
    void PushBack(ListNode<T>& node) { InsertBefore(node, m_Head); }
    void PushFront(ListNode<T>& node) { InsertBefore(node, *m_Head.m_Next); }
    void InsertAfter(ListNode<T>& node, ListNode<T>& position) { InsertBefore(node, *position.m_Next); }

    /// Takes over all nodes of the other list, in their order, behind its own.
    void Append(IntrusiveList& other);

    /// The list may only change behind the place where the iterator stands.
    class Iterator
    {
    public:
        explicit Iterator(ListNode<T>* node) : m_Node(node) {}
        T& operator*() const { return *m_Node->m_Owner; }
        Iterator& operator++()
        {
            Assert(m_Node->m_Next, "what an iterator stands at stays in its list");
            m_Node = m_Node->m_Next;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

    private:
        ListNode<T>* m_Node;
    };
    Iterator begin() const { return Iterator(m_Head.m_Next); }
    Iterator end() const { return Iterator(const_cast<ListNode<T>*>(&m_Head)); }

private:
    static void InsertBefore(ListNode<T>& node, ListNode<T>& next)
    {
        if (&node == &next)
            return;
        node.Unlink();
        node.m_Previous = next.m_Previous;
        node.m_Next = &next;
        next.m_Previous->m_Next = &node;
        next.m_Previous = &node;
    }

    ListNode<T> m_Head{nullptr}; // closes the ring
};

template <class T>
size_t IntrusiveList<T>::Count() const
{
    size_t count = 0;
    for (const ListNode<T>* node = m_Head.m_Next; node != &m_Head; node = node->m_Next)
        ++count;
    return count;
}

template <class T>
void IntrusiveList<T>::Append(IntrusiveList& other)
{
    if (other.IsEmpty())
        return;
    ListNode<T>* first = other.m_Head.m_Next;
    ListNode<T>* last = other.m_Head.m_Previous;
    other.m_Head.m_Next = other.m_Head.m_Previous = &other.m_Head;

    first->m_Previous = m_Head.m_Previous;
    m_Head.m_Previous->m_Next = first;
    last->m_Next = &m_Head;
    m_Head.m_Previous = last;
}
