#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Threads/AtomicQueue.h"
#include "Runtime/Threads/AtomicStack.h"

/// Small values, first in, first out, without a lock: an AtomicQueue that brings its own nodes and uses them again.
///
///     AtomicValueQueue<Command> m_Commands{kMemAudio};
///     m_Commands.Enqueue({kRemove, hook});                 // on any thread
///     for (Command command; m_Commands.Dequeue(command);)  // on any other
///         Execute(command);
template <class T>
class AtomicValueQueue
{
public:
    explicit AtomicValueQueue(MemLabelId label) : m_Label(label) { m_Queue.Initialize(label); }
    AtomicValueQueue(const AtomicValueQueue&) = delete;
    ~AtomicValueQueue()
    {
        while (AtomicQueueNode* node = m_Queue.Dequeue())
            DeleteWithLabel(node, m_Label);
        m_Queue.Destroy();
        while (AtomicNode* node = m_FreeNodes.Pop())
            DeleteWithLabel(static_cast<AtomicQueueNode*>(node), m_Label);
    }

    void Enqueue(const T& value)
    {
        AtomicQueueNode* node = static_cast<AtomicQueueNode*>(m_FreeNodes.Pop());
        if (!node)
            node = NewWithLabel<AtomicQueueNode>(m_Label);
        node->SetPayload(value);
        m_Queue.Enqueue(node);
    }

    /// Returns false when it is empty.
    bool Dequeue(T& value)
    {
        AtomicQueueNode* node = m_Queue.Dequeue();
        if (!node)
            return false;
        value = node->GetPayload<T>();
        m_FreeNodes.Push(node);
        return true;
    }

private:
    AtomicQueue m_Queue;
    AtomicStack m_FreeNodes;
    MemLabelId m_Label;
};
