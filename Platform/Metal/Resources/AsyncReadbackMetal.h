#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <atomic>
#include <memory>

class GfxDeviceMetalBase;

/// A copy of a texture's or a buffer's bytes on its way to the CPU. It travels with the frame's commands:
///
///     readback->Request(*device, request);
///     ...
///     readback->UpdateReadback(false);                  // now and then
///     if (readback->status == kAsyncReadbackDone) ...   // the destination has them
class AsyncReadbackMetal final : public AsyncReadbackData
{
public:
    /// Refuses what lies outside of the resource: the status tells.
    void Request(GfxDeviceMetalBase& device, const AsyncReadbackRequest& request);
    void UpdateReadback(bool wait);

private:
    bool CopyBuffer(GfxDeviceMetalBase& device);
    bool CopyTexture(GfxDeviceMetalBase& device);

    AsyncReadbackRequest m_Request = {};
    GraphicsFormat m_Format = kFormatNone; // of the texture
    Gpu::Ref<Gpu::Buffer> m_Copy;
    std::shared_ptr<std::atomic<bool>> m_IsCopied; // the GPU may be done after this has gone
};
