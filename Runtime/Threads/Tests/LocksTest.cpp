/*
 * Runs the locks under contention and looks for damage in plain variables that only the lock
 * protects. Both read-write locks go through one template, which needs just their two guard
 * classes. The semaphore test counts units instead, against waiters that keep giving up.
 */
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/ReadWriteLock.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/SimpleLock.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace
{
// Readers check that two plain numbers agree which writers change one after the other.
template <class Lock>
void CheckReadersAndWriters()
{
    constexpr int kWriters = 2, kReaders = 3, kRounds = 5000;
    Lock lock;
    // Plain integers: a thread let in at the wrong time can see them unequal or lose an increment.
    int first = 0, second = 0;
    std::atomic<int> torn{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < kWriters + kReaders; ++i)
        threads.emplace_back(
            [&, i]
            {
                for (int round = 0; round < kRounds; ++round)
                    if (i < kWriters)
                    {
                        typename Lock::AutoWriteLock guard(lock);
                        ++first;
                        ++second;
                    }
                    else
                    {
                        typename Lock::AutoReadLock guard(lock);
                        torn += first != second;
                    }
            });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(torn, 0);
    // 2 writers of 5000 rounds each make 10000; a smaller number means that two writers
    // overlapped.
    EXPECT_EQ(first, kWriters * kRounds);
}
} // namespace

TEST(Locks, KeepReadersAndWritersApart)
{
    CheckReadersAndWriters<ReadWriteLock>();
    CheckReadersAndWriters<ReadWriteSpinLock>();
}

TEST(Locks, SimpleLockExcludes)
{
    SimpleLock lock;
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(
            [&]
            {
                for (int round = 0; round < 5000; ++round)
                {
                    SimpleLock::AutoLock guard(lock);
                    ++count;
                }
            });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, 20000);
}

// Time-outs race with releases: each unit must end up with exactly one waiter, or stay.
TEST(Semaphore, ATimeOutNeverSwallowsAUnit)
{
    constexpr int kUnits = 2000, kWaiters = 3;
    Semaphore semaphore;
    std::atomic<int> taken{0};
    std::atomic<bool> allReleased{false};
    std::vector<std::thread> waiters;
    for (int i = 0; i < kWaiters; ++i)
        waiters.emplace_back(
            [&]
            {
                while (true)
                {
                    // Read before the try. Were it read after a failed one, the last unit could
                    // arrive in between, and the waiter would leave without it.
                    const bool last = allReleased;
                    // A wait of 0 milliseconds makes time-outs as frequent as possible.
                    if (semaphore.WaitForSignal(0))
                        ++taken;
                    else if (last)
                        return;
                }
            });
    for (int i = 0; i < kUnits; ++i)
        semaphore.Signal();
    // Set after the last unit, so a waiter that saw it and then finds nothing knows that nothing
    // more comes.
    allReleased = true;
    for (std::thread& waiter : waiters)
        waiter.join();
    EXPECT_EQ(taken, kUnits);
    // 2000 taken and none left: a time-out has neither lost a unit nor made one up.
    EXPECT_FALSE(semaphore.TryWaitForSignal());
}
