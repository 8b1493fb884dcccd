/*
 * Checks that a broken promise ends the process with a message, for an array index, a function of
 * the main thread and a mutex.
 */
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/Mutex.h"

#include <gtest/gtest.h>

#include <thread>

#if ENGINE_ASSERTIONS
TEST(AssertDeathTest, TellsWherePromisesAreBroken)
{
    // This style runs the test program anew for each death, which suits statements that start
    // threads.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const dynamic_array<int> array = {1, 2};
    EXPECT_DEATH((void)array[2],
                 "DynamicArray.h:[0-9]+: broken promise: an array is asked only for elements that it has");
    EXPECT_DEATH(std::thread([] { AssertMainThread(); }).join(),
                 "AssertTest.cpp:[0-9]+: broken promise: main thread only");
    Mutex mutex;
    mutex.Lock();
    mutex.AssertHeld();
    // The unlocking happens in the child process, so this thread still holds the mutex afterwards.
    EXPECT_DEATH(std::thread([&] { mutex.Unlock(); }).join(), "the calling thread holds the lock");
    mutex.Unlock();
}
#endif
