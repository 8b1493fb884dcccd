/*
 * The waiting halves of both locks, which spin until their swap succeeds.
 */
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include "Runtime/Threads/SpinWait.h"

void ReadWriteSpinLock::ReadLockContended(uint64_t word)
{
    SpinWait spin;
    while (true)
    {
        if (word == kWriter)
        {
            spin.Wait();
            // A guess that the lock is free; if it is wrong, the swap fails and loads the real
            // word.
            word = 0;
        }
        if (m_Word.compare_exchange_strong(word, word + 1))
            return;
    }
}

void ReadWriteSpinLock::WriteLockContended()
{
    SpinWait spin;
    uint64_t word;
    do
    {
        spin.Wait();
        word = 0;
    } while (!m_Word.compare_exchange_strong(word, kWriter));
}
