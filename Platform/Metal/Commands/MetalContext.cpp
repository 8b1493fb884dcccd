#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void MetalContext::SetDevice(GfxDeviceMetalBase* device) {}

void MetalContext::CopyMetalContextState(const MetalContext& main) {}

void MetalContext::Reset() {}

void MetalContext::ForgetEncoders() {}

Gpu::CommandBuffer* MetalContext::GetCommandBuffer(bool create)
{
    return {};
}

void MetalContext::CreateCommandBuffer() {}

void MetalContext::Commit(MetalWait wait) {}

void MetalContext::RequestCommit() {}

void MetalContext::CommitUploadCommandBuffer() {}

void MetalContext::CountUpload() {}

void MetalContext::CommitStateChangeWork() {}

Gpu::ComputeCommandEncoder* MetalContext::BeginComputeEncoder()
{
    return {};
}

Gpu::ComputeCommandEncoder* MetalContext::GetComputeEncoder()
{
    return {};
}

Gpu::BlitCommandEncoder* MetalContext::GetBlitEncoder()
{
    return {};
}

Gpu::BlitCommandEncoder* MetalContext::GetUploadEncoder()
{
    return {};
}

Gpu::ResourceStateCommandEncoder* MetalContext::GetStateEncoder()
{
    return {};
}

void MetalContext::BeginRenderEncoder(const Gpu::RenderPassDescriptor& pass) {}

void MetalContext::SetRenderEncoder(Gpu::RenderCommandEncoder* encoder) {}

void MetalContext::EndRenderEncoder() {}

void MetalContext::EndComputeEncoder() {}

void MetalContext::EndBlitEncoder() {}

void MetalContext::EndPassEncoders() {}

void MetalContext::SetRenderTargetSetup(const RenderTargetSetup& setup) {}

MetalContext::MetalContext() = default;
MetalContext::~MetalContext() = default;
