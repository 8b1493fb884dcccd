#include "Runtime/Jobs/ScriptJobs/DeferredJobScope.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"

#include <utility>

namespace
{
thread_local DeferredJobScope* t_Scope = nullptr;
}

DeferredJobScope::DeferredJobScope(MemLabelId label) : m_Label(label)
{
    m_Pending.Initialize(label);
}

DeferredJobScope::~DeferredJobScope()
{
    while (AtomicQueueNode* node = m_Pending.Dequeue())
        DeleteWithLabel(node, m_Label);
    m_Pending.Destroy();
    while (AtomicNode* node = m_FreeNodes.Pop())
        DeleteWithLabel(static_cast<AtomicQueueNode*>(node), m_Label);
}

DeferredJobScope* DeferredJobScope::Push(DeferredJobScope* scope)
{
    return std::exchange(t_Scope, scope);
}

void DeferredJobScope::Pop(DeferredJobScope* previous)
{
    t_Scope = previous;
}

void DeferredJobScope::Add(const Call& call)
{
    AtomicQueueNode* node = static_cast<AtomicQueueNode*>(m_FreeNodes.Pop());
    if (!node)
        node = NewWithLabel<AtomicQueueNode>(m_Label);
    node->SetPayload(call);
    m_Pending.Enqueue(node);
}

void DeferredJobScope::Flush()
{
    JobBatchDispatcher dispatcher;
    while (AtomicQueueNode* node = m_Pending.Dequeue())
    {
        const Call call = node->GetPayload<Call>();
        m_FreeNodes.Push(node);
        call.function(dispatcher, call.userData);
    }
}

void ScheduleOrDefer(DeferredJobScope::ScheduleFunction function, void* userData)
{
    if (t_Scope)
        return t_Scope->Add({function, userData});
    JobBatchDispatcher dispatcher;
    function(dispatcher, userData);
}
