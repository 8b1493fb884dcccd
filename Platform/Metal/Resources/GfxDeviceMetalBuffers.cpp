#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void GfxDeviceMetalBase::CreateComputeBuffer(GfxBuffer** out, size_t size, uint32_t stride, uint32_t target,
                                             GfxBufferMode mode)
{
}

void GfxDeviceMetalBase::UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t flags) {}

void* GfxDeviceMetalBase::BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size)
{
    return {};
}

void GfxDeviceMetalBase::EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten) {}

void* GfxDeviceMetalBase::BeginBufferWriteThreadable(GfxBuffer* buffer, size_t offset, size_t size)
{
    return {};
}

bool GfxDeviceMetalBase::EndBufferWriteThreadable(GfxBuffer* buffer, size_t bytesWritten)
{
    return {};
}

void* GfxDeviceMetalBase::GetNativeBufferPointer(GfxBuffer* buffer)
{
    return {};
}

AsyncReadbackData* GfxDeviceMetalBase::CreateAsyncReadbackData()
{
    return {};
}

void GfxDeviceMetalBase::DestroyAsyncReadbackData(AsyncReadbackData* data) {}

void GfxDeviceMetalBase::RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request) {}

void GfxDeviceMetalBase::UpdateAsyncReadback(AsyncReadbackData* data, bool wait) {}

GfxBuffer* GfxDeviceMetal::CreateBuffer(const GfxBufferDesc& desc)
{
    return {};
}

void GfxDeviceMetal::UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) {}

void GfxDeviceMetal::DeleteBuffer(GfxBuffer* buffer) {}

void GfxDeviceMetal::UpdateSkinBoneBuffer(GfxBuffer* buffer, SharedBoneData* bones) {}

void GfxDeviceMetal::UpdateBufferData(GfxBufferID buffer, const void* source, size_t size, uint32_t offset) {}

void GfxDeviceMetal::ReadBufferData(GfxBufferID buffer, void* destination, size_t size, uint32_t offset) {}

void GfxDeviceMetal::SetBufferCounterValue(GfxBufferID buffer, uint32_t value) {}

void GfxDeviceMetal::CopyBufferCounter(GfxBufferID source, GfxBufferID destination, uint32_t destinationOffset) {}

void GfxDeviceMetal::CopyBuffer(GfxBufferID source, GfxBufferID destination) {}

void GfxDeviceMetal::SetBufferName(GfxBuffer* buffer, const char* name) {}
