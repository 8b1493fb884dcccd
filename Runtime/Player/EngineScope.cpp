#include "Runtime/Player/EngineScope.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/MacLocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/LogFile.h"
#include "Runtime/System/NativeStackTrace.h"
#include "Runtime/Threads/CurrentThread.h"

#include <utility>

static bool s_IsOpen;

void EngineStartupScopeBegin()
{
    if (std::exchange(s_IsOpen, true))
        return;
    CurrentThread::SetMainThread();
    GetMemoryManager().InitializeTempAllocator();
    SetFileSystem(NewWithLabel<VirtualFileSystem>(kMemFile, NewWithLabel<MacLocalFileSystem>(kMemFile)));
    InitializeNativeStackTraces();
    InitializeCleanupRecord::InitializeAll();
}

void EngineShutdownScopeEnd()
{
    if (!std::exchange(s_IsOpen, false))
        return;
    InitializeCleanupRecord::CleanupAll();
    VirtualFileSystem* fileSystem = GetFileSystem();
    SetFileSystem(nullptr);
    DeleteWithLabel(fileSystem, kMemFile);
    CleanupNativeStackTraces();
    GetMemoryManager().PrintStatistics();
    GetMemoryManager().FrameMaintenance(true);
    CloseLogFile();
}
