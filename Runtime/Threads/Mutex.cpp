/*
 * Makes the pthread mutex recursive, and takes it when the first try has failed.
 */
#include "Runtime/Threads/Mutex.h"

#include "Runtime/Threads/ProcessorPause.h"

Mutex::Mutex()
{
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&m_Mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
}

/// Most holders let go within a microsecond, and to sleep takes longer.
void Mutex::LockContended()
{
    constexpr int kLongestPause = 64;
    // Seven tries, after 1, 2, 4 and up to 64 pauses, 127 in all, before the thread sleeps.
    for (int pause = 1; pause <= kLongestPause; pause *= 2)
    {
        for (int i = 0; i < pause; ++i)
            ProcessorPause();
        if (TryLock())
            return;
    }
    pthread_mutex_lock(&m_Mutex);
    NoteLock();
}
