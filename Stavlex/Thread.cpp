/*
 * Identifies the calling thread and yields the processor, both through POSIX.
 */
#include "Stavlex/Thread.h"

#include <pthread.h>
#include <sched.h>

uint64_t Stavlex_Thread_GetCurrentThreadId()
{
    return pthread_self();
}

void Stavlex_Thread_YieldExecution()
{
    sched_yield();
}
