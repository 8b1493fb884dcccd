#include "Platform/Metal/Resources/ScratchBufferAllocator.h"

MetalBufferSlice ScratchBufferAllocator::AllocateScratch(uint64_t size, uint64_t alignment)
{
    return {GetMetalDevice()->NewBuffer(size, m_Settings.options), 0, size, GetCurrentFrame()};
}
