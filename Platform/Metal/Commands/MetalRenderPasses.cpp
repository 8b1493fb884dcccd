#include "Platform/Metal/Commands/AttachmentFormatKey.h"
#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void MetalContext::ResetViewportToSurface(const RenderTargetSetup& setup) {}

Gpu::RenderPassDescriptor MetalContext::BuildRenderPassDescriptor()
{
    return {};
}

void MetalContext::UpdateAttachmentFormatKey() {}

RenderTargetSetup MakeDefaultRenderTargetSetup()
{
    return {};
}

AttachmentFormatKey BuildAttachmentFormatKey(const RenderTargetSetup& setup)
{
    return {};
}
