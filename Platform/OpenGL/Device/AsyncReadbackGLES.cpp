/*
 * Copies a range of a buffer or texture into a pooled readback buffer and hands the bytes over
 * once the GPU is done. A request checks its input, issues the copy, notes the frame and leaves
 * the status pending; UpdateReadback then has to be called until the status changes. An object
 * carries one request at a time: a new one drops the buffer of the one before.
 */
#include "Platform/OpenGL/Device/AsyncReadbackGLES.h"

#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/State/GLTextureRecord.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/ReadbackDelivery.h"

#include <cstring>

namespace
{
/// The format that glReadPixels gives without converting anything. On ES that is the driver's choice.
GraphicsFormat GetReadFormat(GLApi& api, GraphicsFormat format)
{
    if (IsCoreLevel(GetGLCaps().level))
        return format;
    const GLFormatDesc& desc = api.GetTables().GetGLFormatDesc(format);
    if (GLenum(api.GetIntegerValue(GL_IMPLEMENTATION_COLOR_READ_FORMAT)) == desc.format &&
        GLenum(api.GetIntegerValue(GL_IMPLEMENTATION_COLOR_READ_TYPE)) == desc.type)
        return format;
    // The fallbacks have four channels and may take more room than the source: 16 x 16 pixels of
    // one byte are read as 1024 bytes instead of 256. Integers stay integers, signed or unsigned.
    if (IsIntegerFormat(format))
        return IsSignedFormat(format) ? kFormatRGBA32_SInt : kFormatRGBA32_UInt;
    return IsSRGBFormat(format) ? kFormatRGBA8_SRGB : kFormatRGBA8_UNorm;
}
} // namespace

void AsyncReadbackGLES::Release()
{
    if (m_Buffer)
        std::exchange(m_Buffer, nullptr)->Release();
    m_Format = kFormatNone;
    m_Size = 0;
}

bool AsyncReadbackGLES::Acquire(size_t size)
{
    m_Buffer = GetDataBufferPool().AcquireDataBuffer(size, kDataBufferReadback);
    if (!m_Buffer)
        return false;
    m_Buffer->EnsureStorage(size);
    m_Size = size;
    // The copy has to be issued in this same frame, since m_Frame alone decides later whether the
    // data have arrived.
    m_Buffer->RecordUse();
    m_Frame = GetDataBufferPool().GetFrame();
    return true;
}

void AsyncReadbackGLES::RequestBufferReadback(const AsyncReadbackRequest& request, const BufferGLES* source)
{
    Release();
    m_Request = request;
    status = kAsyncReadbackFailed;
    const size_t offset = request.x, size = request.width;
    // Comparing the offset first keeps the subtraction from wrapping: of 100 bytes, offset 80
    // leaves 20, so a size of 30 fails. Acquire comes last and runs only for a valid range. Each
    // early return leaves the status at failed.
    if (!source || !source->GetData() || offset > source->GetDesc().size || size > source->GetDesc().size - offset ||
        !Acquire(size))
        return;
    m_Buffer->CopyFrom(*source->GetData(), offset, 0, size);
    status = kAsyncReadbackPending;
}

bool AsyncReadbackGLES::CanRead(const GLTextureRecord& source) const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // The sum is taken in 64 bits, so it cannot wrap. A width of 100 is 12 at mip 3: 8 + 4 fits, 8
    // + 5 doesn't. The mip is compared with mipCount before this is called, as it is used for a
    // shift.
    const auto isInside = [mip = m_Request.mip](uint32_t first, uint32_t count, uint32_t size)
    { return uint64_t(first) + count <= std::max(size >> mip, 1U); };
    if (source.name == 0 || !caps.HasUsage(source.format, kUsageReadPixels) || m_Request.mip >= source.mipCount ||
        !isInside(m_Request.x, m_Request.width, source.width) ||
        !isInside(m_Request.y, m_Request.height, source.height))
        return false;
    switch (m_Request.kind)
    {
    case kReadbackTexture2D:
    case kReadbackCube:
        return true;
    case kReadbackTexture3D:
        return caps.m_Has3DTextures && caps.HasShaderCapabilities(kShaderCaps2DArray);
    case kReadbackTexture2DArray:
        return caps.HasShaderCapabilities(kShaderCaps2DArray);
    case kReadbackCubeArray:
        return caps.HasShaderCapabilities(kShaderCapsCubeArray);
    default:
        return false;
    }
}

void AsyncReadbackGLES::RequestTextureReadback(const AsyncReadbackRequest& request, const GLTextureRecord* source)
{
    Release();
    m_Request = request;
    status = kAsyncReadbackFailed;
    if (!source || !CanRead(*source))
        return;
    m_Format = GetReadFormat(m_Api, source->format);
    const size_t layerSize = ComputeTextureSize(int(request.width), int(request.height), m_Format);
    if (!Acquire(layerSize * request.depth))
        return;

    const GLFramebufferHandle before = m_Api.GetFramebufferBinding(kGLReadFramebuffer);
    const GLFormatDesc& desc = m_Api.GetTables().GetGLFormatDesc(m_Format);
    GLFramebufferHandle framebuffer = m_Api.CreateFramebuffer();
    m_Api.BindFramebuffer(kGLReadFramebuffer, framebuffer);
    m_Api.BindPixelPackBuffer(m_Buffer->GetName());
    for (uint32_t layer = 0; layer < request.depth; ++layer)
    {
        AttachTextureLayer(m_Api, GL_READ_FRAMEBUFFER, *source, int(request.mip), int(request.z + layer));
        // With a pack buffer bound, the last argument is an offset into it and not an address.
        // Layers lie one behind the other: at 1024 bytes each, layer 2 starts at 2048.
        m_Api.glReadPixels(GLint(request.x), GLint(request.y), GLsizei(request.width), GLsizei(request.height),
                           desc.format, desc.type, reinterpret_cast<void*>(layer * layerSize));
    }
    // If it stayed bound, the next glReadPixels meant for memory would write into this buffer.
    m_Api.BindPixelPackBuffer(0);
    m_Api.BindFramebuffer(kGLReadFramebuffer, before);
    m_Api.DeleteFramebuffer(framebuffer, before);
    status = kAsyncReadbackPending;
}

void AsyncReadbackGLES::UpdateReadback(bool wait)
{
    if (status != kAsyncReadbackPending)
        return;
    if (wait)
    {
        if (!GetDataBufferPool().WaitForFrame(m_Frame))
            m_Api.glFinish();
    }
    else if (!GetDataBufferPool().IsFrameCompleted(m_Frame))
        return;
    // GL refuses to map an empty range, so an empty request counts as done without mapping.
    const void* const data = m_Size == 0 ? nullptr : m_Buffer->Map(0, m_Size, GL_MAP_READ_BIT);
    if (data)
    {
        Deliver(static_cast<const uint8_t*>(data));
        m_Buffer->Unmap();
    }
    // Release sets m_Size to 0, so the status has to be settled before it.
    status = data || m_Size == 0 ? kAsyncReadbackDone : kAsyncReadbackFailed;
    Release();
}

void AsyncReadbackGLES::Deliver(const uint8_t* data) const
{
    // The destination has to stay valid until here: the request kept only the pointer.
    if (m_Request.kind == kReadbackBuffer)
        memcpy(m_Request.destination, data, m_Size);
    else
        DeliverTextureReadback(m_Request, m_Format, data);
}
