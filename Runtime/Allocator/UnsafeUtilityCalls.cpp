/*
 * Gives scripts raw memory, leak tracking, and questions about objects and types, by binding
 * native functions to the names that scripts call. Malloc and Free choose a heap by the script's
 * allocator number, and the tracked variants wrap them with leak records. The copying and
 * comparing functions share one null check. Errors do not unwind: a function stores an exception
 * through its last parameter and returns normally, so each one must stop by itself after a failed
 * check. A static object at the end hands over the code that binds it all.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/Allocator/NativeLeakDetection.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/DSPGraphModuleInterface.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>
#include <cstring>

namespace
{
// --- Memory ---

/// How long a block lasts. Scripts know the numbers.
enum ScriptAllocator : int32_t
{
    kTemp = 2, ///< goes by itself: see ManagedTempMemScope
    // Leak tracking in MallocTracked and FreeTracked covers this one and kPersistent only.
    kTempJob = 3,
    kPersistent = 4,
    // Served by the DSPGraph module, so it works only while that is loaded.
    kAudioKernel = 5
};

// Null has two meanings here. Without the module there is only a log entry and no exception; when
// the module refuses, the script gets an exception.
void* AllocateAudioKernelMemory(uint64_t size, ScriptingExceptionPtr* exception)
{
    DSPGraphModuleInterface* audioGraph = GetDSPGraphModuleInterface();
    if (!audioGraph)
    {
        LogError("DSPGraph module is not loaded");
        return nullptr;
    }
    void* memory = audioGraph->AllocateKernelMemory(size);
    if (!memory)
        *exception = CreateInvalidOperationException("Invalid context for allocating audio kernel memory");
    return memory;
}

// As on allocation, a missing module is only logged, while a refusal by the module raises an
// exception.
void FreeAudioKernelMemory(void* memory, ScriptingExceptionPtr* exception)
{
    DSPGraphModuleInterface* audioGraph = GetDSPGraphModuleInterface();
    if (!audioGraph)
        LogError("DSPGraph module is no longer loaded");
    else if (!audioGraph->FreeKernelMemory(memory))
        *exception = CreateInvalidOperationException("Invalid context for freeing audio kernel memory");
}

// An alignment below 1 means that the script has no wish, and gives 16. An allocator number not
// listed gives null without an exception.
void* Malloc(int64_t size, int32_t alignment, ScriptAllocator allocator, ScriptingExceptionPtr* exception)
{
    const uint64_t usedAlignment = alignment < 1 ? 16 : uint64_t(alignment);
    switch (allocator)
    {
    case kTemp:
        return AllocateManagedTempMem(uint64_t(size), usedAlignment);
    case kTempJob:
        return AllocateWithLabel(uint64_t(size), usedAlignment, kMemTempJobAlloc);
    case kPersistent:
        return AllocateWithLabel(uint64_t(size), usedAlignment, kMemNativeArray);
    case kAudioKernel:
        return AllocateAudioKernelMemory(uint64_t(size), exception);
    }
    return nullptr;
}

// The allocator must be the one the block came from, because it decides which label the block is
// freed under. For kTemp nothing happens, as that memory goes by itself, and unlisted numbers are
// ignored as well.
void Free(void* block, ScriptAllocator allocator, ScriptingExceptionPtr* exception)
{
    if (allocator == kTempJob)
        FreeWithLabel(block, kMemTempJobAlloc);
    else if (allocator == kPersistent)
        FreeWithLabel(block, kMemNativeArray);
    else if (allocator == kAudioKernel)
        FreeAudioKernelMemory(block, exception);
}

// Whatever is not kTempJob counts as persistent, so callers must first sort out allocators that
// are not tracked, as both functions below do.
int32_t GetLeakCategory(ScriptAllocator allocator)
{
    return allocator == kTempJob ? NativeLeakDetection::kTempJob : NativeLeakDetection::kPersistent;
}

void* MallocTracked(int64_t size, int32_t alignment, ScriptAllocator allocator, int32_t,
                    ScriptingExceptionPtr* exception)
{
    void* block = Malloc(size, alignment, allocator, exception);
    // Temp memory goes without a call to free it, so its record could stay behind and look like a
    // leak.
    if (allocator == kTempJob || allocator == kPersistent)
        NativeLeakDetection::Record(block, GetLeakCategory(allocator));
    return block;
}

void FreeTracked(void* block, ScriptAllocator allocator, ScriptingExceptionPtr* exception)
{
    // The record goes before the block. Once the block is freed, another thread may get the same
    // address and record it, and a late Erase would then remove the wrong record.
    if (allocator == kTempJob || allocator == kPersistent)
        NativeLeakDetection::Erase(block, GetLeakCategory(allocator));
    Free(block, allocator, exception);
}

/// Pointers may be null where there is nothing to copy.
bool IsThere(const void* pointer, int64_t size, const char* parameter, ScriptingExceptionPtr* exception)
{
    // True does not mean that the pointer can be used: null passes with a size of 0 or less.
    // Callers therefore test the size again before they touch memory.
    if (pointer || size <= 0)
        return true;
    *exception = CreateArgumentNullException(parameter);
    return false;
}
// Stops at the first null pointer, so if both are missing the exception names the destination.
bool AreThere(const void* destination, const void* source, int64_t size, ScriptingExceptionPtr* exception)
{
    return IsThere(destination, size, "destination", exception) && IsThere(source, size, "source", exception);
}

void MemCpy(void* destination, const void* source, int64_t size, ScriptingExceptionPtr* exception)
{
    // The size test also keeps out negative sizes, which memcpy would take as huge unsigned ones.
    // The two ranges must not overlap; MemMove is there for those that do.
    if (AreThere(destination, source, size, exception) && size > 0)
        memcpy(destination, source, size);
}

void MemCpyStride(uint8_t* destination, int32_t destinationStride, const uint8_t* source, int32_t sourceStride,
                  int32_t elementSize, int32_t count, ScriptingExceptionPtr* exception)
{
    // Widened before multiplying, since 65536 elements of 65536 bytes would overflow 32 bits.
    const int64_t size = int64_t(elementSize) * count;
    // Without gaps on either side the elements form one run, and a single copy does.
    if (destinationStride == elementSize && sourceStride == elementSize)
        return MemCpy(destination, source, size, exception);
    // A count of 0 or less needs no test, because the loop does not run then. A bad element size
    // does, because it goes to memcpy as it is.
    if (elementSize <= 0 || !AreThere(destination, source, size, exception))
        return;
    // With elements of 4 bytes, a destination stride of 8 and a source stride of 4, the bytes at
    // 0, 4 and 8 go to 0, 8 and 16. The offsets are computed in 64 bits, as they can pass 2 GiB
    // though each stride fits into 32.
    for (int32_t i = 0; i < count; ++i)
        memcpy(destination + int64_t(i) * destinationStride, source + int64_t(i) * sourceStride, elementSize);
}

// Copies the pattern once from the source, then goes on from what is already written, in growing
// chunks. This takes far fewer calls to memcpy than one for each copy of a small pattern.
void MemCpyReplicate(char* destination, const void* source, int32_t size, int32_t count,
                     ScriptingExceptionPtr* exception)
{
    const int64_t total = int64_t(size) * count;
    if (size <= 0 || count <= 0 || !AreThere(destination, source, total, exception))
        return;
    constexpr int64_t kEnough = 1024; // and still in the processor's cache
    memcpy(destination, source, size);
    int64_t chunk = size;
    // For 3 bytes 5 times, the total is 15: after the first 3, it copies 3 to offset 3, 6 to
    // offset 6, and the last 3 to offset 12, where std::min cuts the chunk of 12 short.
    for (int64_t done = size; done < total; done += chunk)
    {
        // The chunk never exceeds what is done, so source and target do not overlap. It remains a
        // multiple of the pattern's size, which keeps each copy in step. Patterns of 1024 bytes or
        // more are not doubled at all.
        if (chunk < kEnough && chunk < done)
            chunk *= 2;
        memcpy(destination + done, destination, std::min(chunk, total - done));
    }
}

void MemMove(void* destination, const void* source, int64_t size, ScriptingExceptionPtr* exception)
{
    // Differs from MemCpy in that the ranges may overlap.
    if (AreThere(destination, source, size, exception) && size > 0)
        memmove(destination, source, size);
}

void MemSet(void* destination, uint8_t value, int64_t size, ScriptingExceptionPtr* exception)
{
    if (IsThere(destination, size, "destination", exception) && size > 0)
        memset(destination, value, size);
}

// Gives 0 for equal bytes, for a size of 0 or less, and after a null pointer, so 0 means equality
// only if no exception was set. Of other results only the sign counts, as with memcmp.
int32_t MemCmp(const void* a, const void* b, int64_t size, ScriptingExceptionPtr* exception)
{
    return IsThere(a, size, "ptr1", exception) && IsThere(b, size, "ptr2", exception) && size > 0 ? memcmp(a, b, size)
                                                                                                  : 0;
}

// The strings have to match the script side's declarations letter for letter, and the parameters
// theirs in order and type.
void BindMemoryCalls()
{
    BindInternalCall<&Malloc>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::Malloc");
    BindInternalCall<&Free>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::Free");

    BindInternalCall<&MallocTracked>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::MallocTracked");
    BindInternalCall<&FreeTracked>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::FreeTracked");
    // The script passes the leak category itself here, not an allocator number, so GetLeakCategory
    // has no part in it. The number of skipped callers is accepted but not used.
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::LeakRecord",
                     [](void* block, int32_t category, int32_t skippedCallers)
                     { NativeLeakDetection::Record(block, category); });
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::LeakErase",
                     [](void* block, int32_t category) { NativeLeakDetection::Erase(block, category); });
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::CheckForLeaks",
                     [] { return NativeLeakDetection::CheckForLeaks(); });
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::ForgiveLeaks",
                     [] { return NativeLeakDetection::ForgiveLeaks(); });
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::GetLeakDetectionMode",
                     [] { return int32_t(NativeLeakDetection::GetMode()); });
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::SetLeakDetectionMode",
                     [](int32_t mode) { NativeLeakDetection::SetMode(mode); });

    BindInternalCall<&MemCpy>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::MemCpy");
    BindInternalCall<&MemCpyStride>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::MemCpyStride");
    BindInternalCall<&MemCpyReplicate>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::MemCpyReplicate");
    BindInternalCall<&MemMove>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::MemMove");
    BindInternalCall<&MemSet>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::MemSet");
    BindInternalCall<&MemCmp>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::MemCmp");
}

// --- Objects and types ---

/// Keeps the object in its place until the handle is released.
void* Pin(ScriptingObjectPtr object, uint64_t& handle)
{
    // The raw handle goes to the script, which must give it back through ReleaseGCObject, or the
    // object stays alive. The address returned is that of the object, with its header, not of its
    // first field.
    ScriptingGCHandle pinned;
    pinned.AcquireStrong(object);
    handle = pinned.GetRawHandle();
    return object;
}

// Asks the reflection object for its declaring type and name, then looks the field up by that
// name. The declaring type matters, because an inherited field belongs to a base class. The offset
// counts from the start of the object, header included.
int32_t GetFieldOffset(ScriptingObjectPtr fieldInfo)
{
    const auto ask = [fieldInfo](const char* getter) { return ScriptingInvocation(fieldInfo, getter).Invoke(); };
    const ScriptingClassPtr owner = scripting_class_from_system_type(ask("get_DeclaringType"));
    const core::string name = ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(ask("get_Name")));
    return int32_t(scripting_field_get_offset(scripting_class_get_field_from_name(owner, name.c_str())));
}

// The question is a template argument, so the lambda captures nothing and each question gets a
// function of its own.
template <auto kAsk>
void BindTypeQuestion(const char* name)
{
    BindInternalCall(name, [](ScriptingObjectPtr type)
                     { return kAsk(scripting_class_get_type(scripting_class_from_system_type(type))); });
}

// Only the destination is checked; the object is passed on as it is.
void CopyObjectAddressToPtr(ScriptingObjectPtr object, void* destination, ScriptingExceptionPtr* exception)
{
    if (destination)
        StoreScriptingReference(destination, object);
    else
        *exception = CreateArgumentNullException("dstPtr");
}

// The instance size includes the object header, which a plain value does not have. With a header
// of 16 bytes, a struct of three floats has an instance size of 28 and gives 12.
int32_t SizeOf(ScriptingObjectPtr type)
{
    return int32_t(scripting_class_instance_size(scripting_class_from_system_type(type)) - kScriptingObjectHeaderSize);
}

void BindObjectCalls()
{
    BindInternalCall<&Pin>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::PinSystemObjectAndGetAddress");
    // Array elements begin behind the array header, so the script gets the address of the first
    // element rather than that of the object.
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::PinSystemArrayAndGetAddress",
                     [](ScriptingObjectPtr array, uint64_t& handle)
                     { return static_cast<char*>(Pin(array, handle)) + kScriptingArrayHeaderSize; });
    // Ends what Pin began, with the number the script kept. Addresses obtained from that pin must
    // not be used afterwards.
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::ReleaseGCObject",
                     [](uint64_t handle) { ScriptingGCHandle(uint32_t(handle)).Release(); });
    BindInternalCall<&CopyObjectAddressToPtr>(
        "Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::CopyObjectAddressToPtr");

    BindInternalCall<&GetFieldOffset>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::GetFieldOffsetInClass");
    // A struct in raw memory has no object header. With a header of 16 bytes, its first field, at
    // 16 in the boxed object, is at 0 here.
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::GetFieldOffsetInStruct",
                     [](ScriptingObjectPtr fieldInfo)
                     { return GetFieldOffset(fieldInfo) - int32_t(kScriptingObjectHeaderSize); });
    BindInternalCall<&SizeOf>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::SizeOf");
    BindInternalCall("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::IsBlittable", [](ScriptingObjectPtr type)
                     { return bool(scripting_class_is_blittable(scripting_class_from_system_type(type))); });
    BindTypeQuestion<&IsUnmanagedScriptingType>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::IsUnmanaged");
    BindTypeQuestion<&GetScriptingTypeFlags>("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::GetScriptingTypeFlags");
    // One flag of any kind is enough to rule a type out, so a flag added to GetScriptingTypeFlags
    // also narrows what containers accept.
    BindTypeQuestion<[](ScriptingTypePtr type) { return GetScriptingTypeFlags(type) == 0; }>(
        "Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::IsValidNativeContainerElementType");

    // File and line come from the script, so the entry points to the place the script names and
    // not to this one.
    BindInternalCall(
        "Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::LogError",
        [](const char* message, const char* file, int32_t line)
        { SubmitLogEntry({.message = message, .file = file, .line = line, .mode = kScriptError | kNoStackTrace}); });
}

// Nothing refers to this object by name. Its constructor, run with the other static initialisers,
// is what passes the binding function on.
const CoreInternalCalls s_Calls(
    []
    {
        BindMemoryCalls();
        BindObjectCalls();
    });
} // namespace
