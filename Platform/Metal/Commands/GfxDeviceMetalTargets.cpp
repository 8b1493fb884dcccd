#include "Platform/Metal/Commands/MetalSubmissionThread.h"
#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: most of these do nothing yet.

void GfxDeviceMetal::Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil) {}

void GfxDeviceMetal::ClearImpl(uint32_t clearFlags, uint32_t colorCount, const ColorRGBAf* colors, uint32_t colorMask,
                               float depth, uint32_t stencil)
{
}

void GfxDeviceMetal::ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) {}

void GfxDeviceMetal::ResolveDepthSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) {}

void GfxDeviceMetal::EndRenderEncoding(MetalWait wait)
{
    EndRenderEncodingImpl();
}

Gpu::ParallelRenderCommandEncoder* GfxDeviceMetal::GetParallelRenderCommandEncoder()
{
    return {};
}

void GfxDeviceMetal::CommitCommandBuffer(Gpu::CommandBuffer* commands, MetalWait wait)
{
    m_SubmissionThread->SubmitCommandBuffer(commands, wait);
}

void GfxDeviceMetal::ExecuteDeviceJobs(int32_t count, DeviceJobFunction function, SharedObject* const* jobs,
                                       SharedObject* sharedData, JobFence* fence)
{
}

bool GfxDeviceMetal::CreateTimestampQueries()
{
    return {};
}

void GfxDeviceMetal::DestroyTimestampQueries() {}

void GfxDeviceMetal::ResolveTimestamps(uint32_t first, uint32_t count) {}

bool GfxDeviceMetal::ReadTimestamps(uint64_t* out, uint32_t first, uint32_t count)
{
    return {};
}

void GfxDeviceMetal::BeginTimestampFrame(uint32_t frame) {}

void GfxDeviceMetal::EndTimestampFrame(uint32_t frame) {}

bool GfxDeviceMetal::GetTimestampFrequency(uint32_t frame, uint64_t& hz)
{
    return {};
}

void GfxDeviceMetal::SetRenderTargetsImpl(const RenderTargetSetup& setup) {}
