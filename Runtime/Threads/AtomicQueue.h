#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Threads/AtomicNode.h"
#include "Runtime/Threads/CountedPointer.h"

/// First in, first out, without a lock. Any number of threads may call it at once.
///
///     node->SetPayload(Task{function, userData});
///     queue->Enqueue(node);
///     ...
///     while (AtomicQueueNode* node = queue->Dequeue())
///         Run(node->GetPayload<Task>()), m_FreeNodes->Push(node);
///
/// The value comes back in another node than the one it went in with: the queue always keeps one, first its own and
/// then the one that was dequeued last. So all nodes must have been allocated under the queue's label, one by one.
class AtomicQueue
{
public:
    void Initialize(MemLabelId label);
    void Destroy(); ///< the queue must be empty

    bool IsEmpty() const;
    void Enqueue(AtomicQueueNode* node);

    /// A node with the oldest value, which now belongs to the caller; null when the queue is empty.
    AtomicQueueNode* Dequeue();

private:
    CountedPointer<AtomicQueueNode> m_Head; // the node kept by the queue; the oldest value is in its successor
    alignas(64) std::atomic<AtomicQueueNode*> m_Tail; // on a line of its own: producers and consumers do not meet
    MemLabelId m_Label;
};
static_assert(sizeof(AtomicQueue) == 128);

AtomicQueue* CreateAtomicQueue(MemLabelId label);
void DestroyAtomicQueue(AtomicQueue* queue, MemLabelId label); ///< the queue must be empty
