#include "Runtime/Threads/ReadWriteSpinLock.h"

#include "Runtime/Threads/ProcessorPause.h"
#include "Runtime/Threads/Thread.h"

namespace
{
/// Called once for each failed try: 99 pauses, then the processor goes to another thread.
class SpinWait
{
public:
    void Wait()
    {
        if (++m_Count <= 99)
        {
            ProcessorPause();
            return;
        }
        Thread::YieldProcessor();
        m_Count = 0;
    }

private:
    int m_Count = 0;
};
} // namespace

void ReadWriteSpinLock::ReadLockContended(uint64_t word)
{
    SpinWait spin;
    while (true)
    {
        if (word == kWriter)
        {
            spin.Wait();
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
