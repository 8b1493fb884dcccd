/*
 * Hands a schedule function either to the calling thread's scope, where it waits for Flush, or
 * straight to a fresh dispatcher when the thread has no scope.
 */
#include "Runtime/Jobs/ScriptJobs/DeferredJobScope.h"

#include "Runtime/Jobs/JobBatchDispatcher.h"

#include <utility>

namespace
{
thread_local DeferredJobScope* t_Scope = nullptr;
}

DeferredJobScope* DeferredJobScope::Push(DeferredJobScope* scope)
{
    return std::exchange(t_Scope, scope);
}

void DeferredJobScope::Pop(DeferredJobScope* previous)
{
    t_Scope = previous;
}

void DeferredJobScope::Flush()
{
    JobBatchDispatcher dispatcher;
    // Calls that come in meanwhile are taken by the same loop.
    for (Call call; m_Pending.Dequeue(call);)
        call.function(dispatcher, call.userData);
}

void ScheduleOrDefer(DeferredJobScope::ScheduleFunction function, void* userData)
{
    if (t_Scope)
        return t_Scope->m_Pending.Enqueue({function, userData});
    JobBatchDispatcher dispatcher;
    function(dispatcher, userData);
}
