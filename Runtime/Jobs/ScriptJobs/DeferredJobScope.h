#pragma once

#include "Runtime/Threads/AtomicValueQueue.h"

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

    /// Jobs that have not been flushed at the end are forgotten.
    explicit DeferredJobScope(MemLabelId label) : m_Pending(label) {}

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

    AtomicValueQueue<Call> m_Pending;
};

/// Calls the function with a dispatcher: at once, or when the calling thread's scope is flushed.
void ScheduleOrDefer(DeferredJobScope::ScheduleFunction function, void* userData);
