/*
 * Copies pixels out of the targets in m_Current: into another surface, a texture or an image in
 * memory. Grabbing and reading back let CreateResolveSurface put multisampled contents into a
 * temporary surface with one sample, read from that, and release it at the end. GrabIntoTexture
 * prefers drawing with a shader, then a texture copy, then a framebuffer blit, and last a detour
 * through memory. The colour paths rebind framebuffers on the way, and KeepFramebuffers puts the
 * old ones back. They expect the pending targets to be applied already, while ResolveDepthSurface
 * applies them itself.
 */
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/FramebufferGLES.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Image.h"

#include <algorithm>

// Pixels on their way out of what is drawn into: to another surface, to a texture, to memory.

namespace
{
/// Leaves the framebuffers bound that were bound before.
class KeepFramebuffers
{
public:
    // Asks OpenGL for both bindings, so it has to be constructed before the first bind that it
    // shall undo.
    explicit KeepFramebuffers(GLApi& api)
        : m_Api(api)
        , m_Draw(api.GetFramebufferBinding(kGLDrawFramebuffer))
        , m_Read(api.GetFramebufferBinding(kGLReadFramebuffer))
    {
    }
    KeepFramebuffers(const KeepFramebuffers&) = delete;
    ~KeepFramebuffers()
    {
        // This runs on early returns too. Reading and drawing have separate bindings, so each gets
        // its own back.
        m_Api.BindFramebuffer(kGLReadFramebuffer, m_Read);
        m_Api.BindFramebuffer(kGLDrawFramebuffer, m_Draw);
    }

private:
    GLApi& m_Api;
    const GLFramebufferHandle m_Draw;
    const GLFramebufferHandle m_Read;
};
} // namespace

static GraphicsFormat GetColorFormat(const RenderSurfaceGLES& surface)
{
    // The window's format comes from the caps, not from the surface's own field.
    return surface.isBackBuffer ? GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatLDR) : surface.format;
}

bool FramebufferGLES::NeedsResolve(const RenderSurfaceGLES& source, const RenderSurfaceGLES& destination) const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // This comes first, so a driver that resolves by itself gets false even when the formats
    // differ in being float.
    if (!caps.m_HasMultiSampledRenderTextures || caps.m_HasMultiSampleAutoResolve)
        return false;
    if (GetGLCaps().resolvesOnFloatMismatch && IsIEEE754Format(source.format) != IsIEEE754Format(destination.format))
        return true;
    // OpenGL answers for the framebuffer bound for drawing, so the current targets must still be
    // bound there.
    return m_Api.GetIntegerValue(GL_SAMPLES) > 0; // the source is what is drawn into
}

/// Makes a surface whose framebuffer can be read afterwards. Returns false when the source can be read itself.
bool FramebufferGLES::CreateResolveSurface(RenderSurfaceGLES& source, const RenderSurfaceGLES& destination,
                                           RenderSurfaceGLES& resolved)
{
    if (!NeedsResolve(source, destination))
        return false;
    resolved = {};
    resolved.textureID = CreateTextureID();
    resolved.dimension = kTexDim2D;
    // The size is the source's but the format the destination's. GrabIntoTexture and ReadbackImage
    // pass the source for both, so nothing is converted for them.
    resolved.format = GetColorFormat(destination);
    resolved.width = source.width;
    resolved.height = source.height;
    resolved.depth = 1;
    resolved.samples = 1;
    resolved.isColor = true;
    CreateSurfaceStorage(m_State, resolved);
    ResolveColorSurface(resolved, source);
    // The bind has to follow the resolve, which restores the earlier bindings when it returns. The
    // caller's KeepFramebuffers undoes this one.
    m_Api.BindFramebuffer(kGLReadFramebuffer, GetFramebuffer(resolved, 0));
    return true;
}

void FramebufferGLES::ReleaseResolveSurface(RenderSurfaceGLES& resolved)
{
    // The framebuffer is keyed by the texture ID, so it goes first. The ID is freed last, once
    // nothing is filed under it any more.
    DeleteFramebuffersOf(resolved.textureID, 0, 0);
    ReleaseSurfaceStorage(m_State, resolved);
    FreeTextureID(resolved.textureID);
}

void FramebufferGLES::ResolveColorSurface(RenderSurfaceGLES& destination, RenderSurfaceGLES& source)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool keepsSamples = (source.flags & kSurfaceCreateNeverResolve) != 0;
    if (!caps.m_HasMultiSampledRenderTextures || (caps.m_HasMultiSampleAutoResolve && !keepsSamples))
        return; // the driver does it by itself, if there is anything to do
    RenderTargetSetup& current = m_Current.setup;
    if (current.depthStoreAction == kGfxStoreDontCare)
        InvalidateAttachments(0, true);

    KeepFramebuffers keep(m_Api);
    if (destination.depth >= 2)
    {
        const GLTextureRecord* texture = FindTextureRecord(source.textureID);
        if (!texture)
            return;
        // Made on first use and kept for later resolves. Its only attachment is replaced for each
        // layer.
        if (m_LayeredResolveFramebuffer == kDeletedGLFramebuffer)
            m_LayeredResolveFramebuffer = m_Api.CreateFramebuffer();
        // The destination sets the number of layers, so the source needs at least as many. With a
        // depth of 2, layers 0 and 1 are copied one after the other.
        for (int layer = 0; layer < destination.depth; ++layer)
        {
            m_Api.BindFramebuffer(kGLReadFramebuffer, m_LayeredResolveFramebuffer);
            m_Api.glFramebufferTextureLayer(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture->name, 0, layer);
            m_Api.BlitFramebufferSimple(m_LayeredResolveFramebuffer, kGLReadColor0, GetFramebuffer(destination, layer),
                                        destination.width, destination.height, kGLBlitColor, true);
        }
    }
    else
    {
        // The framebuffer at hand may draw into one face or level of the source.
        const auto isSource = [&](const RenderSurfaceBase* color)
        {
            const auto* surface = GetGLES(color);
            return surface->textureID == source.textureID && surface->renderbuffer == source.renderbuffer;
        };
        // Looks for the source among the current colours. If it is colour 1, the blit reads the
        // current framebuffer at kGLReadColor0 + 1. If the loop ends at colorCount, the source's
        // own framebuffer is read at kGLReadColor0.
        uint32_t index = 0;
        while (index < current.colorCount && !isSource(current.color[index]))
            ++index;
        const bool isCurrent = index < current.colorCount;
        m_Api.BlitFramebufferSimple(isCurrent ? m_Current.framebuffer : GetFramebuffer(source, 0),
                                    kGLReadColor0 + (isCurrent ? index : 0), GetFramebuffer(destination, 0),
                                    destination.width, destination.height, kGLBlitColor, true);
    }

    // One bit for each colour whose contents need not be stored: with two colours of which only
    // the second is kGfxStoreDontCare, the mask is 2. They may go only now, after the blit has
    // read them.
    uint32_t discardedColors = 0;
    for (uint32_t i = 0; i < current.colorCount; ++i)
        discardedColors |= uint32_t(current.colorStoreActions[i] == kGfxStoreDontCare) << i;
    InvalidateAttachments(discardedColors, current.depthStoreAction == kGfxStoreDontCare);
}

void FramebufferGLES::ResolveDepthSurface(RenderSurfaceGLES& destination)
{
    PrepareForDraw();
    RenderTargetSetup from, to;
    from.depth = m_Current.setup.depth;
    to.depth = &destination;
    from.cubeFace = to.cubeFace = -1;
    const bool hasSlices = destination.depth >= 2; // copies between framebuffers take one at a time
    // A depth of 0 or 1 gives one pass, which reads the current framebuffer directly. Otherwise
    // both sides get a framebuffer for the same slice in each pass.
    for (int slice = 0; slice < std::max<int>(destination.depth, 1); ++slice)
    {
        from.depthSlice = to.depthSlice = slice;
        m_Api.BlitFramebufferSimple(hasSlices ? GetFramebuffer(from) : m_Current.framebuffer, kGLReadColor0,
                                    GetFramebuffer(to), destination.width, destination.height, kGLBlitDepth, true);
    }
}

/// Keeps the curve of sRGB if the destination has it, and leaves it out otherwise. Returns false when the source is no
/// texture that a shader could read that way.
bool FramebufferGLES::DrawIntoTexture(const RenderSurfaceGLES& source, RenderSurfaceGLES& destination,
                                      const RectInt& rect)
{
    const GLTextureRecord* texture = FindTextureRecord(source.textureID);
    if (!texture || IsIntegerFormat(source.format))
        return false;
    const bool hasBothEyes = (destination.flags & kSurfaceCreateMultiview) != 0;
    // The shader samples a plain 2D texture, or an array for both eyes. A source of another
    // target, such as a multisampled one, is left to the caller's other ways.
    if (texture->target != (hasBothEyes ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D))
        return false;
    const BlitStereoMode bothEyes = GetGLCaps().hasMultiview ? kBlitMultiview : kBlitInstancedEyes;
    BlitProgramGLES& program = hasBothEyes ? m_StereoBlit : m_Blit;
    if (!program.CreateBlitProgram(false, hasBothEyes ? bothEyes : kBlitOneEye))
        return false;

    // Without this switch the shader's output would be stored without the curve even in an sRGB
    // destination. It is turned off again only if it was off before.
    const bool enablesSRGB = GetGLCaps().hasSRGBWriteControl && !m_Api.IsCapEnabled(kGLFramebufferSRGB);
    if (enablesSRGB)
        m_Api.EnableCap(kGLFramebufferSRGB);
    // Nothing is bound before this point, so the caller's read framebuffer is untouched when false
    // is returned. Afterwards the caller has to restore the draw framebuffer.
    m_Api.BindFramebuffer(kGLDrawFramebuffer, GetFramebuffer(destination, hasBothEyes ? -1 : 0));
    program.DrawBlitRect(source.width, source.height, texture->name, rect, RectInt(0, 0, rect.width, rect.height));
    if (enablesSRGB)
        m_Api.DisableCap(kGLFramebufferSRGB);
    return true;
}

void FramebufferGLES::GrabIntoTexture(RenderSurfaceGLES& destination, int x, int y, int width, int height)
{
    const GLTextureRecord* texture = FindTextureRecord(destination.textureID);
    auto* source = GetGLES(m_Current.setup.color[0]);
    if (!texture || !source)
        return;

    KeepFramebuffers keep(m_Api);
    m_Api.BindFramebuffer(kGLReadFramebuffer, m_Current.framebuffer);
    RenderSurfaceGLES resolved;
    bool isResolved = false;
    if (NeedsResolve(*source, destination))
    {
        m_State.barriers.IssueIfNeeded(m_Api, kGLBarrierFramebuffer, texture->writeSequence);
        // A grab of the whole surface in the same format can resolve straight into the
        // destination, without a temporary surface. Any smaller rectangle has to go through one,
        // because ResolveColorSurface takes no offset.
        if (RectInt(x, y, width, height) == RectInt(0, 0, source->width, source->height) &&
            GetColorFormat(*source) == GetColorFormat(destination))
            return ResolveColorSurface(destination, *source);
        isResolved = CreateResolveSurface(*source, *source, resolved);
        source = isResolved ? &resolved : source;
    }
    m_State.barriers.IssueIfNeeded(m_Api, kGLBarrierTextureUpdate, texture->writeSequence);

    const GraphicsFormat format = GetColorFormat(*source);
    const bool isSameKind = IsIntegerFormat(format) == IsIntegerFormat(destination.format);
    // Desktop OpenGL converts in the copy. On ES the source must offer at least the components
    // that the destination has: RGBA to RGB passes, while RGB to RGBA fails for want of alpha.
    const bool canCopy = !GetGLCaps().isES || format == destination.format ||
                         (!IsIEEE754Format(format) && !IsDepthStencilFormat(destination.format) &&
                          GetColorComponentCount(format) >= GetColorComponentCount(destination.format) &&
                          GetAlphaComponentCount(format) >= GetAlphaComponentCount(destination.format));
    if (m_Current.setup.mipLevel == 0 && DrawIntoTexture(*source, destination, RectInt(x, y, width, height)))
    {
        // The shader converts whatever there is.
    }
    else if (isSameKind && canCopy)
    {
        // The copy writes to the texture bound to the active unit, hence unit 0 is both filled and
        // activated. It reads from the read framebuffer, which is the resolved one if there is
        // any.
        m_State.SetTextureUnit(texture->name, texture->target, 0);
        m_Api.ActiveTexture(0);
        m_Api.glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, x, y, width, height);
    }
    else if (isSameKind && GetGLCaps().hasFramebufferBlit)
    {
        GLBlit blit;
        blit.source = RectInt(x, y, width, height);
        blit.destination = RectInt(0, 0, width, height);
        // Asks for the binding instead of using m_Current, since CreateResolveSurface may have
        // bound the temporary surface for reading.
        m_Api.BlitFramebuffer(m_Api.GetFramebufferBinding(kGLReadFramebuffer), kGLReadUnchanged,
                              GetFramebuffer(destination, 0), blit);
    }
    else
    {
        // Four bytes for each pixel, so 100 by 50 pixels take 20000. The cast makes the product
        // size_t before it can overflow an int.
        dynamic_array<uint8_t> pixels(size_t(width) * height * 4, kMemTempAlloc);
        // With a pack buffer bound, glReadPixels would take the pointer as an offset into that
        // buffer.
        m_Api.BindPixelPackBuffer(0);
        m_Api.glReadPixels(x, y, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        m_Api.UploadTextureSubImage(texture->name, texture->target, kFormatRGBA8_UNorm,
                                    {.width = width, .height = height}, pixels.size(), pixels.data());
    }
    if (isResolved)
        ReleaseResolveSurface(resolved);
}

bool FramebufferGLES::ReadbackImage(ImageReference& image, int x, int y, int width, int height, int destinationX,
                                    int destinationY)
{
    auto* source = GetGLES(m_Current.setup.color[0]);
    // Clipping may shrink the area, so the size is taken from the part below. An empty part counts
    // as success, as there is nothing to read.
    ImageReference part = image.ClipImage(destinationX, destinationY, width, height);
    if (!source || !part.IsValidImage())
        return true;
    width = part.GetWidth();
    height = part.GetHeight();

    KeepFramebuffers keep(m_Api);
    m_Api.BindFramebuffer(kGLReadFramebuffer, m_Current.framebuffer);
    RenderSurfaceGLES resolved;
    const bool isResolved = CreateResolveSurface(*source, *source, resolved);
    m_Api.BindPixelPackBuffer(0);
    const auto readPixels = [&](GraphicsFormat format, void* pixels)
    {
        const GLFormatDesc& desc = m_Api.GetTables().GetGLFormatDesc(format);
        m_Api.glReadPixels(x, y, width, height, desc.format, desc.type, pixels);
    };

    // OpenGL converts little, and knows rows only as so many pixels.
    const GraphicsFormat format = GetLinearFormat(source->format != kFormatNone ? source->format : kFormatRGBA8_UNorm);
    const int pixelSize = GetBlockSize(part.GetFormat());
    // Rows of 512 bytes with 4 bytes a pixel give 128, which OpenGL can be told. Rows of 510 bytes
    // give 127, or 508 bytes, so the check below sends them through the temporary buffer.
    const int rowLength = part.GetRowBytes() / pixelSize;
    const bool isDirect =
        !GetGLCaps().isES && (GetComponentCount(format) == 4 || GetComponentCount(format) == 1) &&
        (format == part.GetFormat() || (format == kFormatRGBA16_SFloat && part.GetFormat() == kFormatRGBA32_SFloat)) &&
        rowLength >= width && rowLength * pixelSize == part.GetRowBytes();
    if (isDirect)
    {
        m_Api.glPixelStorei(GL_PACK_ROW_LENGTH, rowLength);
        readPixels(part.GetFormat(), part.GetPixels());
        // The row length is state of the context. Left set, it would spread the rows of later
        // reads that expect them packed.
        m_Api.glPixelStorei(GL_PACK_ROW_LENGTH, 0);
    }
    else
    {
        // Reads into a buffer of its own with packed rows, as float if the source is float.
        // SetImage then converts to the part's format and row size.
        const GraphicsFormat readFormat = IsIEEE754Format(format) ? kFormatRGBA32_SFloat : kFormatRGBA8_UNorm;
        dynamic_array<uint8_t> pixels(ComputeTextureSize(width, height, readFormat), kMemTempAlloc);
        readPixels(readFormat, pixels.data());
        part.SetImage(
            ImageReference(width, height, ComputeTextureRowBytes(width, readFormat), readFormat, pixels.data()));
    }
    if (isResolved)
        ReleaseResolveSurface(resolved);
    return true;
}
