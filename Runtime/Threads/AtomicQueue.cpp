/*
 * Links nodes from a kept node at the head to the newest at the tail. A producer first swaps its
 * node in as the tail, then links the former tail to it. A consumer moves the head on by one and
 * returns the node it left, filled with the value of the successor. Initialize comes before all
 * other calls, Destroy after them.
 */
#include "Runtime/Threads/AtomicQueue.h"

#include "Runtime/Allocator/Allocate.h"

void AtomicQueue::Initialize(MemLabelId label)
{
    m_Label = label;
    AtomicQueueNode* node = NewWithLabel<AtomicQueueNode>(label);
    m_Head.Reset(node);
    m_Tail.store(node, std::memory_order_release);
}

void AtomicQueue::Destroy()
{
    // In an empty queue head and tail are the same kept node, so this one deletion is enough.
    DeleteWithLabel(m_Tail.load(std::memory_order_acquire), m_Label);
}

bool AtomicQueue::IsEmpty() const
{
    while (true)
    {
        const CountedPointer<AtomicQueueNode>::Value head = m_Head.Load();
        const bool empty = !head.pointer->m_Next.load(std::memory_order_acquire);
        // An unchanged count proves that the link was read from a node that was still the head.
        if (m_Head.Load().count == head.count)
            return empty;
    }
}

void AtomicQueue::Enqueue(AtomicQueueNode* node)
{
    node->SetNext(nullptr);
    AtomicQueueNode* previous = m_Tail.exchange(node, std::memory_order_acq_rel);
    // Until this store the queue seems to end at the previous node.
    previous->m_Next.store(node, std::memory_order_release);
}

AtomicQueueNode* AtomicQueue::Dequeue()
{
    CountedPointer<AtomicQueueNode>::Value head = m_Head.Load();
    while (true)
    {
        const auto next = static_cast<AtomicQueueNode*>(head.pointer->m_Next.load(std::memory_order_acquire));
        if (!next)
        {
            // The node may have been dequeued and used again meanwhile: then its missing link says nothing.
            const CountedPointer<AtomicQueueNode>::Value now = m_Head.Load();
            if (now.count == head.count)
                return nullptr;
            head = now;
            continue;
        }

        uint64_t payload[AtomicQueueNode::kPayloadWords];
        // Copied before the exchange, because afterwards another consumer may take this node and
        // overwrite its value. If the exchange fails, the copy is dropped.
        next->LoadPayload(payload);
        if (m_Head.CompareExchange(head, next))
        {
            // With K kept and A holding 1, the caller gets K with 1, and A is now the kept node.
            head.pointer->StorePayload(payload);
            return head.pointer;
        }
    }
}

AtomicQueue* CreateAtomicQueue(MemLabelId label)
{
    AtomicQueue* queue = NewWithLabel<AtomicQueue>(label);
    queue->Initialize(label);
    return queue;
}

void DestroyAtomicQueue(AtomicQueue* queue, MemLabelId label)
{
    if (!queue)
        return;
    queue->Destroy();
    DeleteWithLabel(queue, label);
}
