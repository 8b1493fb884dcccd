#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Threads/CurrentThread.h"

#include <benchmark/benchmark.h>

int main(int argumentCount, char** arguments)
{
    CurrentThread::SetMainThread();
    GetMemoryManager().LateStaticInitialize();
    benchmark::Initialize(&argumentCount, arguments);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
