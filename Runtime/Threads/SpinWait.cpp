/*
 * Gives the processor up and starts the count anew.
 */
#include "Runtime/Threads/SpinWait.h"

#include "Runtime/Threads/Thread.h"

void SpinWait::Yield()
{
    m_Count = 0;
    Thread::YieldProcessor();
}
