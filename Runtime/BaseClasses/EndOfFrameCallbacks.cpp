/*
 * Holds two queues of work, of which Trigger runs the current one empty, with whatever callbacks
 * add to it meanwhile, and then makes the other one current.
 */
#include "Runtime/BaseClasses/EndOfFrameCallbacks.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Threads/AtomicQueue.h"

namespace
{
LazyStaticObject<EndOfFrameCallbacks> s_Callbacks(kMemDefault, "Managers", "EndOfFrameCallbacks");
}

EndOfFrameCallbacks& EndOfFrameCallbacks::Get()
{
    return s_Callbacks.Get();
}

EndOfFrameCallbacks::EndOfFrameCallbacks() : m_Queues{CreateAtomicQueue(kMemThread), CreateAtomicQueue(kMemThread)} {}

EndOfFrameCallbacks::~EndOfFrameCallbacks()
{
    // One call reaches only one queue, so it takes two to run what waits for the next frame as
    // well.
    Trigger();
    Trigger();
    for (AtomicQueue* queue : m_Queues)
        DestroyAtomicQueue(queue, kMemThread);
}

void EndOfFrameCallbacks::Enqueue(EndOfFrameCallback* callback, bool nextFrame)
{
    AtomicQueueNode* node = NewWithLabel<AtomicQueueNode>(kMemThread);
    node->SetPayload(callback);
    // With m_Current at 1, nextFrame gives 1 ^ 1 = 0, the other queue.
    m_Queues[m_Current ^ uint32_t(nextFrame)]->Enqueue(node);
}

void EndOfFrameCallbacks::Trigger()
{
    // Nodes can be freed at once, because only this thread takes any out.
    while (AtomicQueueNode* node = m_Queues[m_Current]->Dequeue())
    {
        node->GetPayload<EndOfFrameCallback*>()->Run();
        DeleteWithLabel(node, kMemThread);
    }
    m_Current ^= 1;
}
