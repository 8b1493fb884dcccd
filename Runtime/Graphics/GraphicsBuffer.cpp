/*
 * Creates a device buffer, or wraps one that belongs to a mesh or another owner, and passes data,
 * counters and names on to the device. The constructors set m_BufferID and m_Buffer,
 * ReleaseDeviceBuffer clears both, and the other methods test them, so that an object without a
 * buffer ignores calls. SetData and GetData pass sizes on unchecked; callers get them from
 * ValidateDataRange first.
 */
#include "Runtime/Graphics/GraphicsBuffer.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/SharedMeshRenderingData.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

bool IsGraphicsBufferTargetSupported(uint32_t target)
{
    return (target & kGfxBufferComputeMask) == 0 || GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute);
}

uint32_t ComputeBufferTypeToTarget(uint32_t type)
{
    constexpr struct
    {
        uint32_t type;
        GfxBufferTarget target;
    } kTargets[] = {{0x1, kGfxBufferRaw},      {0x2, kGfxBufferAppend},      {0x4, kGfxBufferCounter},
                    {0x8, kGfxBufferConstant}, {0x10, kGfxBufferStructured}, {0x100, kGfxBufferIndirectArguments}};
    uint32_t target = 0;
    for (const auto& entry : kTargets)
        if (type & entry.type)
            target |= entry.target;
    // Append and counter are only additions to a structured buffer, so 0x2 gives append and
    // structured, and 0 gives structured alone. 0x100 stays indirect arguments alone.
    if (!(target & (kGfxBufferRaw | kGfxBufferIndirectArguments | kGfxBufferConstant)))
        target |= kGfxBufferStructured;
    return target;
}

GraphicsBuffer::GraphicsBuffer(uint64_t count, uint64_t stride, uint32_t target, GfxBufferMode mode, MemLabelId label)
    : SharedObject(label), m_Count(count), m_Stride(stride), m_Target(target), m_Mode(mode)
{
    // Leaves the ID and the buffer unset, which makes IsValid false; count and stride can still be
    // read.
    if (!IsGraphicsBufferTargetSupported(target))
        return;
    GfxBufferDesc desc;
    desc.size = count * stride;
    desc.stride = uint32_t(stride);
    desc.target = target;
    desc.mode = mode;
    desc.id = m_BufferID = AllocateGfxResourceID();
    m_Buffer = GetGfxDevice()->CreateAndInitBuffer(desc, nullptr);
}

// A stride of 0 is counted as 1 to avoid dividing by zero: 1024 bytes are then 1024 elements,
// while a stride of 16 gives 64. Without a mesh the buffer is external, and is never deleted here.
GraphicsBuffer::GraphicsBuffer(GfxBuffer& buffer, SharedMeshRenderingData* mesh)
    : SharedObject(kMemUtility)
    , m_Count(buffer.GetDesc().size / std::max(buffer.GetDesc().stride, 1U))
    , m_Stride(buffer.GetDesc().stride)
    , m_Target(buffer.GetDesc().target)
    , m_Mode(buffer.GetDesc().mode)
    , m_BufferID(buffer.GetDesc().id)
    , m_Buffer(&buffer)
    , m_SharedMeshBuffers(mesh)
    , m_IsExternal(!mesh)
{
}

GraphicsBuffer GraphicsBuffer::WrapMeshBuffer(SharedMeshRenderingData& mesh, int32_t stream)
{
    return GraphicsBuffer(stream < 0 ? *mesh.indexBuffer : *mesh.vertexBuffers[stream], &mesh);
}

// Each member is emptied as it is read, so a second call, such as the destructor's after a script
// destroyed the buffer, finds nothing to release. A mesh gets its reference back, and an external
// buffer is just forgotten.
void GraphicsBuffer::ReleaseDeviceBuffer()
{
    GfxBuffer* const buffer = std::exchange(m_Buffer, nullptr);
    const GfxBufferID id = std::exchange(m_BufferID, kNoGfxBufferID);
    if (SharedMeshRenderingData* mesh = std::exchange(m_SharedMeshBuffers, nullptr))
        mesh->Release();
    else if (!m_IsExternal)
    {
        if (buffer)
            GetGfxDevice()->DeleteBuffer(buffer);
        // Tested apart from the buffer, as the constructor allocates the ID before it asks the
        // device for one.
        if (id != kNoGfxBufferID)
            FreeGfxResourceID(id);
    }
    m_IsExternal = true; // nothing is left to give back
}

bool GraphicsBuffer::IsValid() const
{
    // A count of 1 means that only this wrapper still holds the mesh data.
    const bool isAbandoned = m_SharedMeshBuffers && m_SharedMeshBuffers->GetRefCount() == 1;
    return m_Buffer && IsGraphicsBufferTargetSupported(m_Target) && !isAbandoned;
}

// --- Data ---

void GraphicsBuffer::SetData(const void* source, size_t size, size_t offset)
{
    if (!source || size == 0 || m_BufferID == kNoGfxBufferID)
        return;
    // This mode writes into the existing buffer through its pointer; the others go by ID. The
    // single range is also the whole span: 32 bytes at offset 64 reach from 64 to 96.
    if (m_Mode == kGfxBufferModeInPlace)
    {
        const GfxBufferRange range = {uint32_t(offset), uint32_t(size), source};
        GetGfxDevice()->UpdateBufferRanges(m_Buffer, &range, 1, offset, offset + size);
    }
    else
        GetGfxDevice()->UpdateBufferData(m_BufferID, source, size, uint32_t(offset));
}

void GraphicsBuffer::GetData(void* destination, size_t size, size_t offset) const
{
    if (destination && size != 0 && m_BufferID != kNoGfxBufferID)
        GetGfxDevice()->ReadBufferData(m_BufferID, destination, size, uint32_t(offset));
}

void* GraphicsBuffer::BeginWrite(size_t offset, size_t size)
{
    return m_Buffer ? GetGfxDevice()->BeginBufferWrite(m_Buffer, offset, size) : nullptr;
}

void GraphicsBuffer::EndWrite(size_t bytesWritten)
{
    if (m_Buffer)
        GetGfxDevice()->EndBufferWrite(m_Buffer, bytesWritten);
}

// Either size may be the larger one, as long as it is a multiple of the other. With a stride of 16
// and elements of 4 bytes, 12 elements from element 8 on are 48 bytes at offset 32, which passes;
// from element 2 on the offset is 8, which splits a buffer element and is refused.
size_t GraphicsBuffer::ValidateDataRange(uint64_t firstElement, uint64_t elementCount, uint64_t elementSize,
                                         const char* operation, ScriptingExceptionPtr* exception) const
{
    const uint64_t bufferSize = m_Count * m_Stride;
    uint64_t offset;
    uint64_t size;
    // A negative int32_t from a script arrives here as a huge number. The products may wrap, so
    // the flags are kept for the range check below, which also compares `size` first so that
    // `bufferSize - size` can't wrap.
    const bool isOffsetTooLarge = __builtin_mul_overflow(firstElement, elementSize, &offset);
    const bool isSizeTooLarge = __builtin_mul_overflow(elementCount, elementSize, &size);

    // Has to come first, since the later checks divide by the stride.
    if (m_Stride == 0)
        *exception = CreateArgumentException("%s: Buffer stride is 0", operation);
    else if (m_Target & kGfxBufferIndex && m_Stride != 2 && m_Stride != 4)
        *exception = CreateArgumentException("%s: Index Buffer stride should be 2 or 4 bytes", operation);
    else if (elementSize == 0 || std::max(m_Stride, elementSize) % std::min(m_Stride, elementSize) != 0)
        *exception = CreateArgumentException(
            "%s: One of C# data stride (%zi bytes) and Buffer stride (%zi bytes) should be multiple of other.",
            operation, elementSize, m_Stride);
    else if (offset % m_Stride != 0)
        *exception = CreateArgumentException(
            "%s: Buffer offset (%zi bytes) is not integer multiple of Buffer stride (%zi bytes).", operation, offset,
            m_Stride);
    else if (isOffsetTooLarge || isSizeTooLarge || size > bufferSize || offset > bufferSize - size)
        *exception = CreateArgumentException(
            "%s: Accessing %zi bytes at offset %zi for Buffer of size %zi bytes is not possible.", operation, size,
            offset, bufferSize);
    else if (size % m_Stride != 0)
        *exception =
            CreateArgumentException("%s: Data size (%zi bytes) is not integer multiple of Buffer stride (%zi bytes).",
                                    operation, size, m_Stride);
    else
        return size;
    // Callers take 0 as nothing to copy. An elementCount of 0 at a valid offset gives 0 as well,
    // but without an exception.
    return 0;
}

// --- Counters and names ---

void GraphicsBuffer::SetCounterValue(uint32_t value)
{
    if (m_BufferID != kNoGfxBufferID && HasCounter())
        GetGfxDevice()->SetBufferCounterValue(m_BufferID, value);
}

void GraphicsBuffer::CopyCount(const GraphicsBuffer& source, const GraphicsBuffer& destination, uint32_t offset)
{
    if (!source.IsValid() || !destination.IsValid())
        return;
    if (offset % 4 != 0)
        LogWarning("dstOffsetBytes must be a multiple of 4");
    // Without a counter in the source, the destination stays as it was.
    if (source.HasCounter())
        GetGfxDevice()->CopyBufferCounter(source.m_BufferID, destination.m_BufferID, offset);
}

void GraphicsBuffer::SetName(const char* name)
{
    if (m_Buffer)
        GetGfxDevice()->SetBufferName(m_Buffer, name);
}

void* GraphicsBuffer::GetNativeBufferPtr() const
{
    return m_Buffer ? GetGfxDevice()->GetNativeBufferPointer(m_Buffer) : nullptr;
}
