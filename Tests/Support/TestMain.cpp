#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Threads/CurrentThread.h"

#include <gmock/gmock.h>

int main(int argumentCount, char** arguments)
{
    CurrentThread::SetMainThread();
    GetMemoryManager().LateStaticInitialize();
    testing::InitGoogleMock(&argumentCount, arguments);
    return RUN_ALL_TESTS();
}
