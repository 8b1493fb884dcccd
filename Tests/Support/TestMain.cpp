/*
 * Names the main thread and finishes the memory manager's start before Google Mock runs the tests,
 * then cleans up and returns their result.
 */
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Threads/CurrentThread.h"

#include <gmock/gmock.h>

int main(int argumentCount, char** arguments)
{
    CurrentThread::SetMainThread();
    GetMemoryManager().LateStaticInitialize();
    testing::InitGoogleMock(&argumentCount, arguments);
    const int result = RUN_ALL_TESTS();
    InitializeCleanupRecord::CleanupAll(); // of what tests have left initialized
    return result;
}
