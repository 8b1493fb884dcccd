/*
 * Creates, binds and deletes framebuffers and renderbuffers, copies between framebuffers, and
 * issues draws, dispatches and clears. m_Framebuffers mirrors what is bound for drawing and for
 * reading, and BindFramebuffer skips a bind that would change nothing. A framebuffer handle
 * carries the tag of its context, and GetNameHere turns it into a name that is valid in the
 * current one. Blits borrow both bindings and some capabilities and put them back afterwards.
 * Draws use the program, vertex array and index buffer that were bound before, and the current
 * program decides whether they are sent as patches.
 */
#include "Platform/OpenGL/GLApi.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorRGBAf.h"

// Framebuffers, and what reaches them: blits, draws and clears.

GLuint GLApi::GetNameHere(const GLFramebufferHandle& object) const
{
    // Framebuffers belong to one context. A handle made under another tag gives kNoGLObject, so
    // that its number can't hit an unrelated framebuffer here. Name 0, the default framebuffer,
    // passes in any context.
    return object.name == 0 || object.context == m_ContextTag ? object.name : kNoGLObject;
}

GLFramebufferHandle GLApi::CreateFramebuffer()
{
    GLFramebufferHandle framebuffer = {0, m_ContextTag};
    glGenFramebuffers(1, &framebuffer.name);
    return framebuffer;
}

// Wherever the framebuffer is bound, the fallback takes its place before the name is deleted. The
// handle ends as kDeletedGLFramebuffer even if it belongs to another context, in which case OpenGL
// is not called.
void GLApi::DeleteFramebuffer(GLFramebufferHandle& framebuffer, GLFramebufferHandle fallback)
{
    if (framebuffer.name == 0 || framebuffer == kDeletedGLFramebuffer)
        return;
    // A fallback that is itself about to be deleted gives way to an empty handle.
    if (fallback == framebuffer)
        fallback = GLFramebufferHandle();
    for (GLFramebufferRole role : {kGLDrawFramebuffer, kGLReadFramebuffer})
    {
        if (m_Framebuffers[role] == framebuffer)
            BindFramebuffer(role, fallback);
    }
    const GLuint name = GetNameHere(framebuffer);
    if (name != kNoGLObject)
        glDeleteFramebuffers(1, &name);
    framebuffer = kDeletedGLFramebuffer;
}

void GLApi::BindFramebuffer(GLFramebufferRole role, const GLFramebufferHandle& framebuffer)
{
    const GLFramebufferHandle& bound = m_Framebuffers[role];
    if (m_IsCaching && (framebuffer == bound || (framebuffer.name == 0 && bound.name == 0)))
        return;
    const GLenum target = m_Tables.GetGLFramebufferTarget(role);
    const GLFramebufferHandle handle = framebuffer; // a copy, since the argument may be a member that changes below
    // GL_FRAMEBUFFER binds for drawing and reading at once, so both mirror entries have to follow.
    if (target == GL_FRAMEBUFFER)
        m_Framebuffers[kGLDrawFramebuffer] = m_Framebuffers[kGLReadFramebuffer] = handle;
    else
        m_Framebuffers[role] = handle;
    glBindFramebuffer(target, GetNameHere(handle));
}

static GLenum GetReadBuffer(uint32_t selector, const GLFramebufferHandle& framebuffer)
{
    // The default framebuffer has no colour attachments, so any selector ends at its back buffer.
    if (framebuffer.name == 0 || selector == kGLReadBack)
        return GL_BACK;
    // The selectors for colours run on from kGLReadColor0: kGLReadColor0 + 2 gives
    // GL_COLOR_ATTACHMENT2.
    return selector == kGLReadNone ? GL_NONE : GL_COLOR_ATTACHMENT0 + selector - kGLReadColor0;
}

// Copies a rectangle and leaves bindings, scissor test and sRGB writes as they were. A scaled
// resolve without driver support takes two steps, because a plain blit can't resolve samples and
// scale at once. For 1920x1080 to 960x540, the samples are first resolved at 1920x1080 into
// blit.intermediate, and that is then scaled down with a linear filter. The intermediate
// framebuffer must therefore cover the source rectangle.
void GLApi::BlitFramebuffer(const GLFramebufferHandle& source, uint32_t readSelector,
                            const GLFramebufferHandle& destination, const GLBlit& blit)
{
    static constexpr GLbitfield kMasks[] = {GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT,
                                            GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT};
    const GLbitfield mask = kMasks[blit.mask];
    const auto copy = [&](const RectInt& from, const RectInt& to, GLenum filter)
    {
        glBlitFramebuffer(from.x, from.y, from.GetRight(), from.GetBottom(), to.x, to.y, to.GetRight(), to.GetBottom(),
                          mask, filter);
    };
    const bool isScaled = blit.source.width != blit.destination.width || blit.source.height != blit.destination.height;
    const bool isScaledResolve = isScaled && blit.isScaledResolve;
    // These are copies, since the binds below change the members.
    const GLFramebufferHandle drawBinding = m_Framebuffers[kGLDrawFramebuffer];
    const GLFramebufferHandle readBinding = m_Framebuffers[kGLReadFramebuffer];

    // Colours are copied as they are, without a way through linear space.
    const bool disablesSRGB = (mask & GL_COLOR_BUFFER_BIT) && GetGraphicsCaps().m_DisablesSRGBWriteInBlits &&
                              IsCapEnabled(kGLFramebufferSRGB);
    if (disablesSRGB)
        DisableCap(kGLFramebufferSRGB);
    // The scissor rectangle must not cut off the copy.
    const bool isScissoring = IsCapEnabled(kGLScissorTest);
    if (isScissoring)
        DisableCap(kGLScissorTest);

    // glReadBuffer acts on the framebuffer bound for reading, so the source has to be bound before
    // it.
    BindFramebuffer(kGLReadFramebuffer, source);
    if (readSelector != kGLReadUnchanged)
        glReadBuffer(GetReadBuffer(readSelector, source));
    if (isScaledResolve && !GetGLCaps().hasScaledResolve)
    {
        BindFramebuffer(kGLDrawFramebuffer, blit.intermediate);
        // The source rectangle serves on both sides, so this step only resolves and keeps the
        // position.
        copy(blit.source, blit.source, GL_NEAREST);
    }
    else
    {
        BindFramebuffer(kGLDrawFramebuffer, destination);
        copy(blit.source, blit.destination,
             isScaledResolve ? GL_SCALED_RESOLVE_NICEST_EXT
             : isScaled      ? GL_LINEAR
                             : GL_NEAREST);
    }
    // The framebuffer itself remembers which buffer is read.
    if (readSelector != kGLReadUnchanged)
        glReadBuffer(GetReadBuffer(kGLReadColor0, source));
    // The second step comes after the read buffer is put back, because it binds another
    // framebuffer for reading and the source would then be out of reach.
    if (isScaledResolve && !GetGLCaps().hasScaledResolve)
    {
        BindFramebuffer(kGLReadFramebuffer, blit.intermediate);
        BindFramebuffer(kGLDrawFramebuffer, destination);
        copy(blit.source, blit.destination, GL_LINEAR);
    }

    if (disablesSRGB)
        EnableCap(kGLFramebufferSRGB);
    if (isScissoring)
        EnableCap(kGLScissorTest);
    // Drawing is restored last. Where its target is GL_FRAMEBUFFER, that bind sets both roles, and
    // the draw framebuffer is the one that must remain.
    BindFramebuffer(kGLReadFramebuffer, readBinding);
    BindFramebuffer(kGLDrawFramebuffer, drawBinding);
}

// Both rectangles are the same, so the copy is never scaled: it uses GL_NEAREST and needs no
// intermediate framebuffer. Without blit support nothing is copied.
void GLApi::BlitFramebufferSimple(const GLFramebufferHandle& source, uint32_t readSelector,
                                  const GLFramebufferHandle& destination, int width, int height, GLBlitMask mask,
                                  bool isScaledResolve)
{
    if (!GetGLCaps().hasFramebufferBlit)
        return;
    GLBlit blit;
    blit.source = blit.destination = RectInt(0, 0, width, height);
    blit.mask = mask;
    blit.isScaledResolve = isScaledResolve;
    BlitFramebuffer(source, readSelector, destination, blit);
}

void GLApi::SetDrawBuffers(int count, const GLenum* buffers)
{
    // OpenGL ES has no glDrawBuffer. On desktop the first entry is read even if count is 0, so the
    // array must hold at least one.
    if (count < 2 && !GetGLCaps().isES)
        glDrawBuffer(buffers[0]);
    else
        glDrawBuffers(count, buffers);
}

// Fewer than two samples, or a device without multisampled targets, gives plain storage. The
// renderbuffer binding has no mirror, and it is left at 0.
GLuint GLApi::CreateRenderbuffer(int samples, GraphicsFormat format, int width, int height)
{
    const GLenum internalFormat = m_Tables.GetGLFormatDesc(format).internalFormat;
    GLuint renderbuffer = 0;
    glGenRenderbuffers(1, &renderbuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
    if (samples >= 2 && GetGraphicsCaps().m_HasMultiSampledRenderTextures)
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, internalFormat, width, height);
    else
        glRenderbufferStorage(GL_RENDERBUFFER, internalFormat, width, height);
    glBindRenderbuffer(GL_RENDERBUFFER, 0);
    return renderbuffer;
}

void GLApi::DeleteRenderbuffer(GLuint& renderbuffer)
{
    if (renderbuffer != 0 && renderbuffer != kNoGLObject)
        glDeleteRenderbuffers(1, &renderbuffer);
    renderbuffer = kNoGLObject;
}

// OpenGL answers for the framebuffer that is bound, so the default one must be bound first. Counts
// that the device can't report stay 0.
void GLApi::QueryDefaultFramebufferColorBits(GLFramebufferBits& bits) const
{
    bits = {};
    bits.red = GetIntegerValue(GL_RED_BITS);
    bits.green = GetIntegerValue(GL_GREEN_BITS);
    bits.blue = GetIntegerValue(GL_BLUE_BITS);
    bits.alpha = GetIntegerValue(GL_ALPHA_BITS);
    bits.depth = GetIntegerValue(GL_DEPTH_BITS);
    bits.stencil = GetIntegerValue(GL_STENCIL_BITS);
    if (GetGraphicsCaps().m_HasMultiSampledRenderTextures)
    {
        bits.samples = GetIntegerValue(GL_SAMPLES);
        bits.sampleBuffers = GetIntegerValue(GL_SAMPLE_BUFFERS);
    }
    if (GetGLCaps().hasCoverageSample)
    {
        bits.coverageSamples = GetIntegerValue(GL_COVERAGE_SAMPLES_NV);
        bits.coverageBuffers = GetIntegerValue(GL_COVERAGE_BUFFERS_NV);
    }
}

// OpenGL core has no quads: those that get here are drawn as their corners.
static constexpr GLenum kDrawModes[] = {GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_POINTS};

// With tessellation OpenGL accepts nothing but patches, so the topology is then ignored.
// UseProgram sets the flag.
GLenum GLApi::GetDrawMode(GfxPrimitiveType topology) const
{
    return m_UsesPatches ? GL_PATCHES : kDrawModes[topology];
}

static GLenum GetIndexType(uint32_t indexSize)
{
    return indexSize == 4 ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT;
}

// An instance count of 0 or 1 takes the plain call and draws once.
void GLApi::DrawArrays(GfxPrimitiveType topology, uint32_t first, uint32_t count, uint32_t instances)
{
    const GLenum mode = GetDrawMode(topology);
    if (instances >= 2 && IsGPUInstancingEnabled())
        glDrawArraysInstanced(mode, GLint(first), GLsizei(count), GLsizei(instances));
    else
        glDrawArrays(mode, GLint(first), GLsizei(count));
}

// The offset is in bytes into the bound index buffer. The base vertex is added to each index after
// it is read: with base 100, index 3 fetches vertex 103.
void GLApi::DrawElements(GfxPrimitiveType topology, size_t indexOffset, uint32_t count, uint32_t baseVertex,
                         uint32_t instances, uint32_t indexSize)
{
    if (indexSize == 4 && !GetGraphicsCaps().m_Has32BitIndexBuffer)
        return LogWarning("OpenGL: GPU does not support 32 bit mesh index buffers; skipped draw call");

    const GLenum mode = GetDrawMode(topology);
    const GLenum type = GetIndexType(indexSize);
    const void* const indices = reinterpret_cast<const void*>(indexOffset);
    const bool isInstanced = instances >= 2 && IsGPUInstancingEnabled();
    // Without driver support the plain calls are used, and the base vertex doesn't reach OpenGL.
    if (baseVertex == 0 || !GetGLCaps().hasDrawBaseVertex)
    {
        if (isInstanced)
            glDrawElementsInstanced(mode, GLsizei(count), type, indices, GLsizei(instances));
        else
            glDrawElements(mode, GLsizei(count), type, indices);
    }
    else if (isInstanced)
        glDrawElementsInstancedBaseVertex(mode, GLsizei(count), type, indices, GLsizei(instances), GLint(baseVertex));
    else
        glDrawElementsBaseVertex(mode, GLsizei(count), type, indices, GLint(baseVertex));
}

// The counts come from the buffer, at this byte offset, when the GPU runs the draw. The buffer
// stays bound at the indirect target.
void GLApi::DrawArraysIndirect(GfxPrimitiveType topology, GLuint buffer, size_t offset)
{
    BindBuffer(kGLDrawIndirectBuffer, buffer);
    glDrawArraysIndirect(GetDrawMode(topology), reinterpret_cast<const void*>(offset));
}

void GLApi::DrawElementsIndirect(GfxPrimitiveType topology, GLuint buffer, size_t offset, uint32_t indexSize)
{
    BindBuffer(kGLDrawIndirectBuffer, buffer);
    glDrawElementsIndirect(GetDrawMode(topology), GetIndexType(indexSize), reinterpret_cast<const void*>(offset));
}

void GLApi::DispatchCompute(uint32_t x, uint32_t y, uint32_t z)
{
    glDispatchCompute(x, y, z);
}

// The group counts are read from the buffer, at a byte offset.
void GLApi::DispatchComputeIndirect(GLuint buffer, size_t offset)
{
    BindBuffer(kGLDispatchIndirectBuffer, buffer);
    glDispatchComputeIndirect(GLintptr(offset));
}

// glClear obeys the write masks and the scissor test, so the caller must have opened depth and
// stencil writes for the parts it wants cleared.
void GLApi::ClearTargets(GLbitfield bits, const ColorRGBAf& color, bool onlyAlpha, uint32_t stencil, float depth)
{
    if (bits == 0)
        return;
    if (onlyAlpha)
        glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_TRUE);
    if (bits & GL_COLOR_BUFFER_BIT)
        glClearColor(color.r, color.g, color.b, color.a);
    if (bits & GL_DEPTH_BUFFER_BIT)
    {
        // The float version comes from OpenGL ES. Desktop contexts without that compatibility have
        // only the one that takes a double.
        if (GetGLCaps().hasES2Compatibility)
            glClearDepthf(depth);
        else
            glClearDepth(depth);
    }
    if (bits & GL_STENCIL_BUFFER_BIT)
        glClearStencil(GLint(stencil));
    glClear(bits);
    // All channels are opened again, whatever the mask was before the call.
    if (onlyAlpha)
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
}

// The number is a position in the list of draw buffers, not an attachment. Unlike ClearTargets,
// this leaves the stored clear colour alone.
void GLApi::ClearColorBuffer(int drawBuffer, const ColorRGBAf& color)
{
    glClearBufferfv(GL_COLOR, drawBuffer, color.GetPtr());
}

void GLApi::ClearDepthBuffer(float depth)
{
    glClearBufferfv(GL_DEPTH, 0, &depth);
}

void GLApi::ClearStencilBuffer(uint32_t stencil)
{
    const GLint value = GLint(stencil);
    glClearBufferiv(GL_STENCIL, 0, &value);
}

// One call clears both parts, which suits formats that pack depth and stencil together.
void GLApi::ClearDepthStencilBuffer(float depth, uint32_t stencil)
{
    glClearBufferfi(GL_DEPTH_STENCIL, 0, depth, GLint(stencil));
}
