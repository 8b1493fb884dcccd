#pragma once

#include "Runtime/Threads/AtomicQueue.h"
#include "Runtime/Threads/AtomicStack.h"

class JobBatchDispatcher;

/// Collects what a thread would schedule, until somebody wants it done:
///
///     DeferredJobScope scope(kMemAudio);
///     DeferredJobScope* previous = DeferredJobScope::Push(&scope);
///     ScheduleOrDefer(&ScheduleMix, graph);        // waits
///     DeferredJobScope::Pop(previous);
///     scope.Flush();                               // calls ScheduleMix with a dispatcher
class DeferredJobScope
{
public:
    using ScheduleFunction = void (*)(JobBatchDispatcher& dispatcher, void* userData);

    explicit DeferredJobScope(MemLabelId label);
    DeferredJobScope(const DeferredJobScope&) = delete;
    ~DeferredJobScope(); ///< forgets what has not been flushed

    /// Makes it the calling thread's scope. Returns the one before, for Pop.
    static DeferredJobScope* Push(DeferredJobScope* scope);
    static void Pop(DeferredJobScope* previous);

    /// Schedules everything, in the order in which it came.
    void Flush();

private:
    friend void ScheduleOrDefer(ScheduleFunction function, void* userData);

    struct Call
    {
        ScheduleFunction function;
        void* userData;
    };

    void Add(const Call& call);

    AtomicQueue m_Pending;
    AtomicStack m_FreeNodes;
    MemLabelId m_Label;
};

/// Calls the function with a dispatcher: at once, or when the calling thread's scope is flushed.
void ScheduleOrDefer(DeferredJobScope::ScheduleFunction function, void* userData);
