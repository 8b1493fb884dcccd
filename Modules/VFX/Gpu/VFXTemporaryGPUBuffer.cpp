#include "Modules/VFX/Gpu/VFXTemporaryGPUBuffer.h"

void VFXTemporaryGPUBuffer::Init(const VFXTemporaryGPUBufferDesc& desc, uint64_t effectCount)
{
    m_Selected = nullptr;
    m_Ring.clear();
    const uint32_t target = ComputeBufferTypeToTarget(uint32_t(desc.desc.type));
    for (uint32_t i = 0; i < desc.frameCount; ++i)
        m_Ring.push_back(CreateVFXGraphicsBuffer(desc.desc.GetElementCount() * effectCount, desc.desc.stride, target));
}

void VFXTemporaryGPUBuffer::Select(uint32_t frame, uint32_t pastFrameIndex)
{
    const uint32_t count = uint32_t(m_Ring.size());
    m_Selected = count ? m_Ring[(frame - pastFrameIndex + count) % count].get() : nullptr;
    m_LastFrame = frame;
}
