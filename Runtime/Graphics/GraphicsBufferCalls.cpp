/*
 * Connects the script methods of two buffer classes to GraphicsBuffer, which serves both.
 * BindCommonCalls registers the calls that they share under both names, and s_Calls adds those
 * that differ, such as the two forms of InitBuffer. Data calls count in elements, let
 * ValidateDataRange check the buffer's range, and copy only when it returns a size. The script
 * object keeps a plain pointer from InitBuffer until DestroyBuffer clears it.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/GraphicsBuffer.h"

namespace
{
using Buffer = NativeReceiver<GraphicsBuffer>;

// Scripts take the sizes that they pass from arrays; none is above what fits.
int64_t GetByteOffset(int32_t element, int32_t elementSize)
{
    // Widened before multiplying: element 100000 of 40000 bytes lies at 4000000000, which is more
    // than an int32_t holds.
    return int64_t(element) * elementSize;
}

/// Returns null for a null object and for a buffer that is released.
GraphicsBuffer* GetBuffer(ScriptingObjectPtr holder)
{
    return holder ? GetScriptingObjectData<GraphicsBuffer*>(holder) : nullptr;
}

// Both starts count elements of `elementSize`: with 4 bytes, dataStart 2 and bufferStart 8 copy
// from byte 8 of the data to byte 32 of the buffer. When the range is refused, the exception is
// set and nothing is copied.
void SetData(GraphicsBuffer& buffer, const uint8_t* data, int32_t dataStart, int32_t bufferStart, int32_t count,
             int32_t elementSize, ScriptingExceptionPtr* exception)
{
    if (const size_t size = buffer.ValidateDataRange(bufferStart, count, elementSize, "SetData()", exception))
        buffer.SetData(data + GetByteOffset(dataStart, elementSize), size, GetByteOffset(bufferStart, elementSize));
}

// A null or released object on either side makes this do nothing, without an exception.
void CopyCount(ScriptingObjectPtr source, ScriptingObjectPtr destination, int32_t offset)
{
    if (GetBuffer(source) && GetBuffer(destination))
        GraphicsBuffer::CopyCount(*GetBuffer(source), *GetBuffer(destination), offset);
}

// There is an older and a newer class for the same thing.
#define BOTH_CLASSES(method) "QuarnEngine.GraphicsBuffer::" method, "QuarnEngine.ComputeBuffer::" method

// BOTH_CLASSES expands to two arguments, the newer name and the older one, so a call to Bind that
// seems to pass two arguments passes three.
template <class Lambda>
void Bind(const char* newerName, const char* olderName, Lambda call)
{
    BindInternalCall(newerName, call);
    BindInternalCall(olderName, call);
}

void BindCommonCalls()
{
    Bind(BOTH_CLASSES("DestroyBuffer"),
         [](ScriptingObjectPtr holder)
         {
             if (GraphicsBuffer* buffer = GetBuffer(holder))
             {
                 // Cleared first, so that later calls find no buffer and a second DestroyBuffer
                 // does nothing.
                 GetScriptingObjectData<GraphicsBuffer*>(holder) = nullptr;
                 // The device's memory goes back at once, even if others still hold references;
                 // they keep an object that is not valid. Release gives up the script's own
                 // reference, so `buffer` must not be used after it.
                 buffer->ReleaseDeviceBuffer();
                 buffer->Release();
             }
         });
    Bind(BOTH_CLASSES("IsValidBuffer"),
         [](ScriptingObjectPtr holder)
         {
             const GraphicsBuffer* buffer = GetBuffer(holder);
             return buffer && buffer->IsValid();
         });
    Bind(BOTH_CLASSES("get_count"), [](Buffer self) { return int32_t(self->GetCount()); });
    Bind(BOTH_CLASSES("get_stride"), [](Buffer self) { return int32_t(self->GetStride()); });

    Bind(BOTH_CLASSES("InternalSetNativeData"),
         [](Buffer self, const uint8_t* data, int32_t dataStart, int32_t bufferStart, int32_t count,
            int32_t elementSize, ScriptingExceptionPtr* exception)
         { SetData(*self, data, dataStart, bufferStart, count, elementSize, exception); });
    Bind(BOTH_CLASSES("InternalSetData"),
         [](Buffer self, ScriptingArrayPtr data, int32_t dataStart, int32_t bufferStart, int32_t count,
            int32_t elementSize, ScriptingExceptionPtr* exception) {
             SetData(*self, GetScriptingArrayElements<uint8_t>(data), dataStart, bufferStart, count, elementSize,
                     exception);
         });
    // The reverse of SetData: bufferStart says where to read, and dataStart where in the array the
    // first element lands.
    Bind(BOTH_CLASSES("InternalGetData"),
         [](Buffer self, ScriptingArrayPtr data, int32_t dataStart, int32_t bufferStart, int32_t count,
            int32_t elementSize, ScriptingExceptionPtr* exception)
         {
             if (const size_t size = self->ValidateDataRange(bufferStart, count, elementSize, "GetData()", exception))
                 self->GetData(GetScriptingArrayElements<uint8_t>(data) + GetByteOffset(dataStart, elementSize), size,
                               GetByteOffset(bufferStart, elementSize));
         });
    // Offset and size are in bytes here, not in elements, and don't pass through
    // ValidateDataRange. The script gets null when there is no device buffer.
    Bind(BOTH_CLASSES("BeginBufferWrite"),
         [](Buffer self, int32_t offset, int32_t size) { return self->BeginWrite(offset, size); });
    Bind(BOTH_CLASSES("EndBufferWrite"), [](Buffer self, int32_t bytesWritten) { self->EndWrite(bytesWritten); });

    Bind(BOTH_CLASSES("SetName"), [](Buffer self, const char* name) { self->SetName(name); });
    Bind(BOTH_CLASSES("SetCounterValue"), [](Buffer self, uint32_t value) { self->SetCounterValue(value); });
    Bind(BOTH_CLASSES("GetNativeBufferPtr"), [](Buffer self) { return self->GetNativeBufferPtr(); });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindCommonCalls();

        BindInternalCall("QuarnEngine.GraphicsBuffer::InitBuffer",
                         [](uint32_t target, int32_t usageFlags, int32_t count, int32_t stride)
                         {
                             // Only a value of exactly 1 selects in-place writing. GetUsageFlags
                             // reports the mode and not the flags that were passed, so 2 reads
                             // back as 0.
                             const GfxBufferMode mode =
                                 usageFlags == 1 ? kGfxBufferModeInPlace : kGfxBufferModeImmutable;
                             return NewWithLabel<GraphicsBuffer>(kMemUtility, count, stride, target, mode);
                         });
        BindInternalCall("QuarnEngine.GraphicsBuffer::get_target", [](Buffer self) { return self->GetTarget(); });
        BindInternalCall("QuarnEngine.GraphicsBuffer::GetUsageFlags",
                         [](Buffer self) { return int32_t(self->GetMode() == kGfxBufferModeInPlace); });
        // The result goes out through the reference; it is kNoGfxBufferID if the device can't have
        // such a buffer.
        BindInternalCall("QuarnEngine.GraphicsBuffer::get_bufferHandle_Injected",
                         [](Buffer self, GfxBufferID& handle) { handle = self->GetBufferID(); });
        // A name for each pair of the two classes.
        BindInternalCall<&CopyCount>("QuarnEngine.GraphicsBuffer::CopyCountCC");
        BindInternalCall<&CopyCount>("QuarnEngine.GraphicsBuffer::CopyCountGC");
        BindInternalCall<&CopyCount>("QuarnEngine.GraphicsBuffer::CopyCountCG");
        BindInternalCall<&CopyCount>("QuarnEngine.GraphicsBuffer::CopyCountGG");

        // Count and stride come first here, unlike in the newer class, and the kind comes as older
        // bits that need translating.
        BindInternalCall(
            "QuarnEngine.ComputeBuffer::InitBuffer",
            [](int32_t count, int32_t stride, uint32_t type, uint32_t usage)
            {
                constexpr uint32_t kDynamic = 3; // no mode of its own
                // All other values are cast as they are, so GfxBufferMode has to keep the numbers
                // that scripts use. A buffer made with 3 reports the immutable mode in get_usage.
                const GfxBufferMode mode = usage == kDynamic ? kGfxBufferModeImmutable : GfxBufferMode(usage);
                return NewWithLabel<GraphicsBuffer>(kMemUtility, count, stride, ComputeBufferTypeToTarget(type), mode);
            });
        BindInternalCall("QuarnEngine.ComputeBuffer::get_usage", [](Buffer self) { return self->GetMode(); });
        BindInternalCall<&CopyCount>("QuarnEngine.ComputeBuffer::CopyCount");
    });
} // namespace
