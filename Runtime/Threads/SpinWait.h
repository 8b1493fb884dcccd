#pragma once

#include "Runtime/Threads/ProcessorPause.h"

/// The pause between two tries of a loop that waits for another thread. Mostly keeps the processor; every hundredth
/// time lets other threads have it.
class SpinWait
{
public:
    void Wait()
    {
        if (++m_Count < kTriesBetweenYields)
            ProcessorPause();
        else
            Yield();
    }

private:
    static constexpr int kTriesBetweenYields = 100;

    void Yield();

    int m_Count = 0;
};
