/*
 * Offers plug-ins two tables of C functions, one that writes to the log and one that allocates
 * memory, and registers each under its GUID through a static registration object. Every memory
 * call passes the plug-in's allocator on as a label to the engine's own allocation functions.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

// The log and the memory manager as native plug-ins see them. The order of the functions is fixed.

namespace
{
struct LogInterface
{
    void (*log)(int32_t type, const char* message, const char* file, int32_t line);
};

void Log(int32_t type, const char* message, const char* file, int32_t line)
{
    LogEntry entry;
    entry.message = message ? message : "";
    // Plug-ins may pass null for either text; the entry then holds an empty one.
    entry.file = file ? file : "";
    entry.line = line;
    entry.mode = LogTypeAndOptionsToMode(type, 0);
    SubmitLogEntry(entry);
}

/// Plug-ins name allocators of their own; all of them are this label to the engine.
using Allocator = MemLabelId;

struct MemoryManagerInterface
{
    Allocator* (*createAllocator)(const char* area, const char* name);
    void (*destroyAllocator)(Allocator* allocator);
    void* (*allocate)(Allocator* allocator, size_t size, size_t alignment, const char* file, int32_t line);
    void (*deallocate)(Allocator* allocator, void* pointer, const char* file, int32_t line);
    void* (*reallocate)(Allocator* allocator, void* pointer, size_t size, size_t alignment, const char* file,
                        int32_t line);
};

Allocator* CreateAllocator(const char*, const char*)
{
    // The first label says where the small label object itself is allocated, the second is the
    // value it starts with. Area and name are ignored.
    return NewWithLabel<Allocator>(kMemNativePlugin, kMemNativePlugin);
}

void DestroyAllocator(Allocator* allocator)
{
    // Frees just the label object, under the label that CreateAllocator used for it; blocks
    // allocated through it are not touched.
    DeleteWithLabel(allocator, kMemNativePlugin);
}

void* Allocate(Allocator* allocator, size_t size, size_t alignment, const char* file, int32_t line)
{
    // The allocator is dereferenced here and in the two functions below, so it must not be null
    // and must not have been destroyed yet.
    return AllocateWithLabel(size, alignment, *allocator, kMemoryOptionsNone, file, line);
}

void Deallocate(Allocator* allocator, void* pointer, const char* file, int32_t line)
{
    FreeWithLabel(pointer, *allocator, file, line);
}

void* Reallocate(Allocator* allocator, void* pointer, size_t size, size_t alignment, const char* file, int32_t line)
{
    return ReallocateWithLabel(pointer, size, alignment, *allocator, kMemoryOptionsNone, file, line);
}

LogInterface s_LogInterface = {&Log};
MemoryManagerInterface s_MemoryManagerInterface = {&CreateAllocator, &DestroyAllocator, &Allocate, &Deallocate,
                                                   &Reallocate};

const PluginInterfaceRegistration s_LogRegistration({0x9E7507FA5B444D5D, 0x92FB979515EA83FC}, &s_LogInterface);
const PluginInterfaceRegistration s_MemoryManagerRegistration({0xBAF9E57C61A811EC, 0xC5A7CC7861A811EC},
                                                              &s_MemoryManagerInterface);
} // namespace
