/*
 * Copies a range of a buffer or a region of a texture to memory that the processor can read,
 * without stalling the frame. Request checks the range, records the copy and commits it;
 * UpdateReadback later polls or waits for the flag that the completion handler sets, then delivers
 * the data. A request that fails a check ends as failed before anything is committed. The
 * destination must stay valid while the status is pending.
 */
#include "Platform/Metal/Resources/AsyncReadbackMetal.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Runtime/GfxDevice/ReadbackDelivery.h"

#include <algorithm>
#include <cstring>

// The sum is made in 64 bits so that it can't wrap: 4294967295 + 2 gives 4294967297, not 1. An
// empty range is refused, and one that ends exactly at the size is allowed.
static bool IsInside(uint32_t first, uint32_t count, uint64_t size)
{
    return count > 0 && uint64_t(first) + count <= size;
}

void AsyncReadbackMetal::Request(GfxDeviceMetalBase& device, const AsyncReadbackRequest& request)
{
    m_Request = request;
    m_Copy = {};
    // Stands until the copy is recorded, so the early return below needs no status of its own.
    status = kAsyncReadbackFailed;
    const bool isBuffer = request.kind == kReadbackBuffer;
    if (!request.destination || request.kind >= kReadbackKindCount ||
        !(isBuffer ? CopyBuffer(device) : CopyTexture(device)))
        return;

    MetalContext& context = device.GetContext();
    // The copy has managed storage, so the GPU's writes must be synchronized before the processor
    // reads them. This has to follow the copy and precede the commit.
    context.GetBlitEncoder()->Synchronize(m_Copy);
    context.EndBlitEncoder();
    // Each request has a flag of its own, shared with the handler. The handler may therefore run
    // after this object is gone or has taken another request.
    m_IsCopied = std::make_shared<std::atomic<bool>>(false);
    context.GetCommandBuffer()->AddCompletedHandler(
        [isCopied = m_IsCopied]
        {
            isCopied->store(true);
            isCopied->notify_all();
        });
    status = kAsyncReadbackPending;
    context.Commit(MetalWait::None);
}

bool AsyncReadbackMetal::CopyBuffer(GfxDeviceMetalBase& device)
{
    GfxBufferMetal* const buffer = FindMetalBuffer(GfxBufferID(m_Request.resource));
    if (!buffer || m_Request.format != kFormatNone || !IsInside(m_Request.x, m_Request.width, buffer->GetDesc().size))
        return false;
    const MetalBufferSlice& slice = buffer->GetSlice();
    m_Copy = NewMetalBuffer(nullptr, m_Request.width, Gpu::kStorageModeManaged);
    if (!m_Copy || !slice.buffer)
        return false;
    // A blit encoder can't open while a render encoder is open. Ending it only after the checks
    // leaves the current pass alone when the request is refused.
    device.EndRenderEncoding();
    device.GetContext().GetBlitEncoder()->Copy(slice.buffer, slice.offset + m_Request.x, m_Copy, 0, m_Request.width);
    return true;
}

bool AsyncReadbackMetal::CopyTexture(GfxDeviceMetalBase& device)
{
    const MetalTextureRecord* const record = GetTextureRecord(TextureID(m_Request.resource));
    Gpu::Texture* const texture = record ? record->GetPixels() : nullptr;
    if (!texture || m_Request.mip >= texture->GetMipmapLevelCount() || m_Request.format == kFormatNone ||
        IsCompressedFormat(m_Request.format))
        return false;
    m_Format = GetGraphicsFormatFromMetal(texture->GetPixelFormat());
    const bool isVolume = m_Request.kind == kReadbackTexture3D;
    const Gpu::Extent size = GetLevelSize(*texture, m_Request.mip);
    if (m_Format == kFormatNone || IsCompressedFormat(m_Format) ||
        !IsInside(m_Request.x, m_Request.width, size.width) || !IsInside(m_Request.y, m_Request.height, size.height) ||
        !IsInside(m_Request.z, m_Request.depth, isVolume ? size.depth : GetSliceCount(*texture)))
        return false;

    // Rows and images are packed without gaps: 16 x 8 pixels of 4 bytes make rows of 64 bytes and
    // images of 512, so 3 slices need 1536.
    const uint64_t rowBytes = uint64_t(GetMetalFormatBlockBytes(texture->GetPixelFormat())) * m_Request.width;
    const uint64_t imageBytes = rowBytes * m_Request.height;
    m_Copy = NewMetalBuffer(nullptr, imageBytes * m_Request.depth, Gpu::kStorageModeManaged);
    if (!m_Copy)
        return false;
    device.EndRenderEncoding();
    Gpu::BlitCommandEncoder* const encoder = device.GetContext().GetBlitEncoder();
    if (isVolume)
    {
        encoder->Copy(texture, 0, m_Request.mip, {m_Request.x, m_Request.y, m_Request.z},
                      {m_Request.width, m_Request.height, m_Request.depth}, m_Copy, 0, rowBytes, imageBytes);
        return true;
    }
    for (uint32_t i = 0; i < m_Request.depth; ++i)
        encoder->Copy(texture, m_Request.z + i, m_Request.mip, {m_Request.x, m_Request.y},
                      {m_Request.width, m_Request.height}, m_Copy, i * imageBytes, rowBytes, imageBytes);
    return true;
}

void AsyncReadbackMetal::UpdateReadback(bool wait)
{
    if (status != kAsyncReadbackPending)
        return;
    // Returns at once if the flag is already set. Without wait, an unfinished copy is left pending
    // for a later call.
    if (wait)
        m_IsCopied->wait(false);
    if (!*m_IsCopied)
        return;
    const auto* const data = static_cast<const uint8_t*>(m_Copy->GetContents());
    if (m_Request.kind == kReadbackBuffer)
        memcpy(m_Request.destination, data, m_Request.width);
    else
        DeliverTextureReadback(m_Request, m_Format, data);
    m_Copy = {};
    status = kAsyncReadbackDone;
}
