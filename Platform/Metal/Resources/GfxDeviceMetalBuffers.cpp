/*
 * Connects the device's buffer calls with GfxBufferMetal, either by casting the engine's pointer
 * or by looking up an id; an id that isn't found makes the call do nothing. CreateBuffer only
 * makes the object, and UpdateBuffer must follow to give it memory and enter it in the statistics,
 * from which DeleteBuffer removes it. Writes, reads and copies are passed on, with uploads counted
 * along the way. Readbacks go the same way to AsyncReadbackMetal.
 */
#include "Platform/Metal/Commands/MetalSubmissionThread.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/AsyncReadbackMetal.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/SharedMeshData.h"

// --- Life ---

GfxBuffer* GfxDeviceMetalBase::CreateBuffer(const GfxBufferDesc& desc)
{
    return NewWithLabel<GfxBufferMetal>(kMemGfxDevice, desc);
}

void GfxDeviceMetalBase::UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t)
{
    GetMetal(buffer)->Initialize(data);
    // Comes after Initialize, which may turn a size of 0 into 1, so that the statistics see the
    // size that was really allocated.
    RegisterBufferStats(*buffer);
    if (data)
        g_GfxDeviceStats.CountBufferUpload(buffer->GetDesc(), buffer->GetDesc().size);
}

void GfxDeviceMetalBase::DeleteBuffer(GfxBuffer* buffer)
{
    if (!buffer)
        return;
    UnregisterBufferStats(*buffer);
    DeleteWithLabel(GetMetal(buffer), kMemGfxDevice);
}

void GfxDeviceMetal::DeleteBuffer(GfxBuffer* buffer)
{
    if (!buffer)
        return;
    // Must come before Enqueue: after that, the submission thread may delete the buffer at any
    // moment.
    UnregisterBufferStats(*buffer);
    // Jobs may still draw with it.
    m_SubmissionThread->Enqueue([buffer] { DeleteWithLabel(GetMetal(buffer), kMemGfxDevice); });
}

void GfxDeviceMetal::SetBufferName(GfxBuffer* buffer, const char* name)
{
    if (buffer)
        GetMetal(buffer)->SetName(name);
}

void* GfxDeviceMetalBase::GetNativeBufferPointer(GfxBuffer* buffer)
{
    // The pointer is that of the current version. GetSlice counts as a use, so a later write may
    // move the buffer to other memory; ask again after each write.
    return buffer ? GetMetal(buffer)->GetSlice().buffer.Get() : nullptr;
}

// --- Contents ---

void GfxDeviceMetalBase::UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t)
{
    // The data must be as long as the whole buffer. As all of it is replaced, nothing is copied
    // from the version before.
    GetMetal(buffer)->Write(data, buffer->GetDesc().size, 0);
    g_GfxDeviceStats.CountBufferUpload(buffer->GetDesc(), buffer->GetDesc().size);
}

void* GfxDeviceMetalBase::BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size)
{
    return GetMetal(buffer)->BeginWrite(offset, size);
}

void GfxDeviceMetalBase::EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten)
{
    GetMetal(buffer)->EndWrite(bytesWritten);
    if (bytesWritten > 0)
        g_GfxDeviceStats.CountBufferUpload(buffer->GetDesc(), bytesWritten);
}

void* GfxDeviceMetalBase::BeginBufferWriteThreadable(GfxBuffer* buffer, size_t offset, size_t size)
{
    return GetMetal(buffer)->BeginWriteInPlace(offset, size);
}

bool GfxDeviceMetalBase::EndBufferWriteThreadable(GfxBuffer* buffer, size_t bytesWritten)
{
    return GetMetal(buffer)->EndWriteInPlace(bytesWritten);
}

void GfxDeviceMetal::UpdateSkinBoneBuffer(GfxBuffer* buffer, SharedBoneData* bones)
{
    // Jobs may still be filling the matrices, so their fence has to be passed before even the size
    // is read.
    SyncFence(bones->fence);
    GetMetal(buffer)->Write(bones->matrices.data(), bones->matrices.size() * sizeof(Matrix4x4f), 0);
    // Write has copied the matrices when it returns, so the bones can be let go at once. They must
    // not be touched afterwards.
    bones->Release();
}

// --- By number ---

void GfxDeviceMetal::UpdateBufferData(GfxBufferID id, const void* source, size_t size, uint32_t offset)
{
    GfxBufferMetal* const buffer = FindMetalBuffer(id);
    if (!buffer)
        return;
    buffer->Write(source, size, offset);
    // Begins a new step. The version just written then counts as older, and the next write takes
    // new memory instead of changing what commands in between were given.
    IncrementCommandSequence();
}

void GfxDeviceMetal::ReadBufferData(GfxBufferID id, void* destination, size_t size, uint32_t offset)
{
    // May commit the frame's commands and block until the GPU has completed them.
    if (GfxBufferMetal* const buffer = FindMetalBuffer(id))
        buffer->Read(destination, size, offset);
}

void GfxDeviceMetal::CopyBuffer(GfxBufferID sourceID, GfxBufferID destinationID)
{
    GfxBufferMetal* const source = FindMetalBuffer(sourceID);
    GfxBufferMetal* const destination = FindMetalBuffer(destinationID);
    if (source && destination)
        source->CopyTo(*destination);
}

void GfxDeviceMetal::SetBufferCounterValue(GfxBufferID id, uint32_t value)
{
    if (GfxBufferMetal* const buffer = FindMetalBuffer(id))
        buffer->SetCounterValue(value);
}

void GfxDeviceMetal::CopyBufferCounter(GfxBufferID sourceID, GfxBufferID destinationID, uint32_t destinationOffset)
{
    const GfxBufferMetal* const source = FindMetalBuffer(sourceID);
    GfxBufferMetal* const destination = FindMetalBuffer(destinationID);
    if (source && destination)
        source->CopyCounterTo(*destination, destinationOffset);
}

// --- Read-backs that don't wait ---

AsyncReadbackData* GfxDeviceMetalBase::CreateAsyncReadbackData()
{
    return NewWithLabel<AsyncReadbackMetal>(kMemGfxDevice);
}

void GfxDeviceMetalBase::DestroyAsyncReadbackData(AsyncReadbackData* data)
{
    // Deletes by the real class, so just what CreateAsyncReadbackData gave may be passed here.
    DeleteWithLabel(static_cast<AsyncReadbackMetal*>(data), kMemGfxDevice);
}

void GfxDeviceMetalBase::RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request)
{
    if (data)
        static_cast<AsyncReadbackMetal*>(data)->Request(*this, request);
}

void GfxDeviceMetalBase::UpdateAsyncReadback(AsyncReadbackData* data, bool wait)
{
    if (!data)
        return;
    if (wait)
        SyncPendingRenderJobs(); // the GPU waits for them, and this thread can help
    static_cast<AsyncReadbackMetal*>(data)->UpdateReadback(wait);
}
