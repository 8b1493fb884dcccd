#include "Modules/VFX/Gpu/VFXGPUBuffer.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"

OwnedGraphicsBuffer CreateVFXGraphicsBuffer(uint64_t count, uint32_t stride, uint32_t target)
{
    const uint64_t limit = GetGraphicsCaps().m_MaxGraphicsBufferSize;
    if (count == 0 || stride == 0)
        return nullptr;
    if (count > limit / stride)
    {
        LogError("A visual effect needs a buffer of %zu elements, which the graphics device can't have.",
                 size_t(count));
        return nullptr;
    }
    return OwnedGraphicsBuffer(
        NewWithLabel<GraphicsBuffer>(kMemVFX, count, stride, target, kGfxBufferModeImmutable, kMemVFX));
}

void VFXGPUBuffer::Initialize(const VFXGPUBufferDesc& desc, uint32_t effectCount)
{
    m_Target = ComputeBufferTypeToTarget(uint32_t(desc.type));
    m_Stride = desc.stride;
    Resize(desc.GetElementCount() * effectCount);
}

void VFXGPUBuffer::Resize(uint64_t count)
{
    m_Buffer.reset(); // before there is another
    m_Buffer = CreateVFXGraphicsBuffer(count, m_Stride, m_Target);
}
