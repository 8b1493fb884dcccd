/*
 * Turns setups of render targets into OpenGL framebuffers and decides when they are bound.
 * SetRenderTargets finds or builds a framebuffer and keeps it as pending; ApplyPending binds it
 * later, together with the viewport and scissor, and carries out the load actions. Clears apply
 * what is pending first. Framebuffers are cached by the textures and renderbuffers they hold, so
 * they must go when one of those is released. Other contexts get such releases in a queue, which
 * they work off when they are activated.
 */
#include "Platform/OpenGL/Targets/FramebufferGLES.h"

#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>
#include <iterator>

/// Returns null for none, and for a placeholder.
static const RenderSurfaceGLES* GetRealSurface(const RenderSurfaceBase* surface)
{
    return surface && !GetGLES(surface)->IsPlaceholder() ? GetGLES(surface) : nullptr;
}

// A back buffer with neither of the two is the window itself, which OpenGL draws into without
// attachments.
static bool HasStorage(const RenderSurfaceGLES& surface)
{
    return surface.textureID != kNoTextureID || surface.renderbuffer != 0;
}

FramebufferKey::FramebufferKey(const RenderTargetSetup& setup)
    : mipLevel(setup.mipLevel), depthSlice(setup.depthSlice), cubeFace(setup.cubeFace)
{
    // A single colour that is missing or a placeholder counts as none, so that setups with only
    // depth share one framebuffer. With several colours the count stays, because their positions
    // matter.
    colorCount = setup.colorCount == 1 && !GetRealSurface(setup.color[0]) ? 0 : setup.colorCount;
    for (uint32_t i = 0; i < colorCount; ++i)
    {
        if (const RenderSurfaceGLES* color = GetGLES(setup.color[i]))
            colors[i] = {color->textureID, color->renderbuffer};
    }
    if (const RenderSurfaceGLES* surface = GetRealSurface(setup.depth))
    {
        hasDepth = true;
        depth = {surface->textureID, surface->renderbuffer};
        stencilRenderbuffer = surface->stencilRenderbuffer;
    }
}

// The check for none is needed because a surface made of renderbuffers has no texture either, and
// would otherwise match every other one like it.
bool FramebufferKey::Uses(TextureID texture) const
{
    const auto isTexture = [&](const Color& color) { return color.texture == texture; };
    return texture != kNoTextureID &&
           (isTexture(depth) || std::any_of(std::begin(colors), std::end(colors), isTexture));
}

bool FramebufferKey::Uses(GLuint renderbuffer) const
{
    const auto isRenderbuffer = [&](const Color& color) { return color.renderbuffer == renderbuffer; };
    return renderbuffer != 0 && (isRenderbuffer(depth) || stencilRenderbuffer == renderbuffer ||
                                 std::any_of(std::begin(colors), std::end(colors), isRenderbuffer));
}

// Needs one real colour surface without storage, and no storage for depth. The constructor has
// already set the count to 0 for a placeholder, so a setup with only depth isn't taken for the
// window.
bool FramebufferKey::IsWindow() const
{
    return colorCount == 1 && colors[0] == Color() && depth == Color();
}

FramebufferGLES::FramebufferGLES(GLContextRecords& contexts, RenderStateCacheGLES& state)
    : m_Contexts(contexts), m_State(state), m_Api(state.GetApi()), m_Blit(state), m_StereoBlit(state), m_Discard(state)
{
    // Must come before the copy below, since the current and the pending targets start out as the
    // window.
    InitDefaultFramebuffer();
    m_Current = m_Pending = m_Default;
}

// --- The window ---

void FramebufferGLES::InitDefaultFramebuffer()
{
    m_DefaultColor = m_DefaultDepth = {};
    for (RenderSurfaceGLES* surface : {&m_DefaultColor, &m_DefaultDepth})
    {
        surface->dimension = kTexDim2D;
        surface->samples = 1;
        surface->isBackBuffer = true;
    }
    m_DefaultColor.isColor = true;
    m_Default.setup = {};
    m_Default.setup.color[0] = &m_DefaultColor;
    m_Default.setup.depth = &m_DefaultDepth;
    m_Default.setup.colorCount = 1;
    m_Default.setup.cubeFace = -1;
    // An empty handle stands for the window's own framebuffer, as in GetFramebuffer.
    m_Default.framebuffer = {};
    UpdateDefaultSurfaceSize();
}

void FramebufferGLES::UpdateDefaultSurfaceSize()
{
    const ScreenManager* screen = GetScreenManagerPtr();
    if (!screen)
        return;
    for (RenderSurfaceGLES* surface : {&m_DefaultColor, &m_DefaultDepth})
    {
        surface->width = uint16_t(screen->GetWidth());
        surface->height = uint16_t(screen->GetHeight());
    }
}

// To be called when the default surfaces get or lose storage, which changes the key and so the
// framebuffer. If they are pending, they are set again, because the pending handle was found for
// the old storage.
void FramebufferGLES::OnDefaultSurfacesChanged()
{
    m_Default.framebuffer = GetFramebuffer(m_Default.setup);
    if (m_Pending.setup.color[0] == &m_DefaultColor)
        SetRenderTargets(m_Default.setup);
}

void FramebufferGLES::OnContextActivated(RenderSurfaceBase*& outColor, RenderSurfaceBase*& outDepth)
{
    outColor = &m_DefaultColor;
    outDepth = &m_DefaultDepth;
    // Framebuffers aren't shared between contexts, so those that other contexts queued can be
    // deleted only now that this one is current.
    for (const ReleasedSurface& surface : m_Released)
        DeleteFramebuffersOf(surface.texture, surface.renderbuffer, surface.stencilRenderbuffer);
    m_Released.clear_dealloc();
    // With storage of their own, the default surfaces have a size that doesn't follow the screen.
    if (!HasStorage(m_DefaultColor))
        UpdateDefaultSurfaceSize();
    InvalidateState();
}

// Makes the next ApplyPending bind and set everything again, for when OpenGL may no longer hold
// what is remembered here. The load actions become kGfxLoad, since the pending targets may have
// been drawn into already and applying them twice must not throw that away.
void FramebufferGLES::InvalidateState()
{
    m_Current = m_Default;
    m_IsDirty = true;
    std::fill(std::begin(m_Pending.setup.colorLoadActions), std::end(m_Pending.setup.colorLoadActions), kGfxLoad);
    m_Pending.setup.depthLoadAction = kGfxLoad;
    // Empty rectangles differ from any real one, so ApplyRect will call OpenGL again.
    m_Viewport = m_Scissor = RectInt();
}

// --- What is drawn into ---

void FramebufferGLES::SetRenderTargets(const RenderTargetSetup& setup)
{
    // Surfaces that were drawn into until now, and are not needed.
    uint32_t discardedColors = 0;
    for (uint32_t i = 0; i < m_Current.setup.colorCount; ++i)
        discardedColors |= uint32_t(m_Current.setup.colorStoreActions[i] == kGfxStoreDontCare) << i;
    const bool discardsDepth = m_Current.setup.depthStoreAction == kGfxStoreDontCare;
    // Must come before another framebuffer is bound, because OpenGL invalidates the attachments of
    // the bound one.
    if (discardedColors != 0 || discardsDepth)
        InvalidateAttachments(discardedColors, discardsDepth);

    m_Pending.setup = setup;
    const auto isWindow = [](const RenderSurfaceBase* surface)
    { return surface && surface->isBackBuffer && !HasStorage(*GetGLES(surface)); };
    RenderTargetSetup& pending = m_Pending.setup;
    // The window's colour and depth can't be combined with other attachments. If either is asked
    // for, both are taken, along with the window's mip, face and slice. The load and store actions
    // remain those of the caller.
    if (isWindow(setup.color[0]) || isWindow(setup.depth))
    {
        const RenderTargetSetup& window = m_Default.setup;
        std::copy(std::begin(window.color), std::end(window.color), std::begin(pending.color));
        pending.depth = window.depth;
        pending.colorCount = window.colorCount;
        pending.mipLevel = window.mipLevel;
        pending.cubeFace = window.cubeFace;
        pending.depthSlice = window.depthSlice;
    }
    else
    {
        // Back buffers with storage are replaced by this context's own surfaces, which
        // OnDefaultSurfacesChanged recognizes by their address.
        if (pending.color[0] && pending.color[0]->isBackBuffer)
            pending.color[0] = &m_DefaultColor;
        if (pending.depth && pending.depth->isBackBuffer)
            pending.depth = &m_DefaultDepth;
    }
    m_Pending.framebuffer = GetFramebuffer(pending);
    m_IsDirty = true;
    // New targets start with a viewport and scissor over the whole surface, so a caller who wants
    // others must set them after the targets. The size is that of the first colour, or of depth
    // without one.
    if (const RenderSurfaceBase* surface = pending.color[0] ? pending.color[0] : pending.depth)
        m_RequestedViewport = m_RequestedScissor = RectInt(0, 0, surface->width, surface->height);
}

void FramebufferGLES::SetDefaultRenderTargetsDontCare()
{
    SetRenderTargets(m_Default.setup);
    // Changed only after the call above, which overwrites the pending setup with the actions of
    // the default one.
    std::fill(std::begin(m_Pending.setup.colorLoadActions), std::end(m_Pending.setup.colorLoadActions),
              kGfxLoadDontCare);
    m_Pending.setup.depthLoadAction = kGfxLoadDontCare;
}

// Viewport and scissor belong to the context and not to the framebuffer. What was applied before
// therefore still holds after the binding, and only a rectangle that differs is set.
void FramebufferGLES::Activate(const Targets& targets)
{
    m_Current = targets;
    m_Api.BindFramebuffer(kGLDrawFramebuffer, m_Current.framebuffer);
    ApplyRect(m_Viewport, m_RequestedViewport, m_Api.glViewport);
    ApplyRect(m_Scissor, m_RequestedScissor, m_Api.glScissor);
}

void FramebufferGLES::ApplyRect(RectInt& applied, const RectInt& rect,
                                void(APIENTRYP set)(GLint, GLint, GLsizei, GLsizei))
{
    if (applied == rect)
        return;
    applied = rect;
    set(rect.x, rect.y, rect.width, rect.height);
}

void FramebufferGLES::SetViewport(const RectInt& rect)
{
    // While targets are pending the rectangle is only remembered, and Activate sets it after
    // binding them. Otherwise it would reach OpenGL while the old targets are still bound.
    m_RequestedViewport = rect;
    if (!m_IsDirty)
        ApplyRect(m_Viewport, rect, m_Api.glViewport);
}

void FramebufferGLES::SetScissor(const RectInt& rect)
{
    m_RequestedScissor = rect;
    if (!m_IsDirty)
        ApplyRect(m_Scissor, rect, m_Api.glScissor);
}

/// Some drivers forget the samples of floats unless something is drawn over them first.
bool FramebufferGLES::LosesSamples(const RenderTargetSetup& setup, uint32_t clearedColors) const
{
    if (!GetGraphicsCaps().m_LosesFloatSamples)
        return false;
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        const RenderSurfaceGLES* color = GetRealSurface(setup.color[i]);
        // Only colours with several samples of floats whose contents are to be loaded matter. One
        // whose bit is set in clearedColors is about to be overwritten, so its samples may be
        // lost.
        if (color && setup.colorLoadActions[i] == kGfxLoad && (clearedColors >> i & 1) == 0 && color->samples >= 2 &&
            !color->isBackBuffer && IsIEEE754Format(color->format))
            return true;
    }
    return false;
}

void FramebufferGLES::ApplyPending(ApplyReason reason, uint32_t clearedColors)
{
    if (!m_IsDirty)
        return;
    m_IsDirty = false;
    Activate(m_Pending);
    // Comes after the switch, when the targets drawn into before are complete, and before the loop
    // below queues the new ones. Queued earlier, the new ones would get their mips before anything
    // is drawn into them.
    m_Contexts.mipQueue.GenerateMips(m_Api);

    const RenderTargetSetup& setup = m_Current.setup;
    uint32_t colorMask = 0;
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        constexpr uint32_t kAutoMips = kSurfaceCreateMipmap | kSurfaceCreateAutoGenerateMips;
        colorMask |= uint32_t(setup.colorLoadActions[i] == kGfxLoadDontCare) << i;
        if (setup.color[i] && (setup.color[i]->flags & kAutoMips) == kAutoMips)
            m_Contexts.mipQueue.QueueMipGeneration(*GetGLES(setup.color[i]));
    }
    if (LosesSamples(setup, clearedColors) && m_Discard.CreateDiscardProgram())
        m_Discard.DrawDiscard();
    const bool depth = setup.depthLoadAction == kGfxLoadDontCare;
    // Everything is to be loaded, and the framebuffer does that without help.
    if (colorMask == 0 && !depth)
        return;
    // Contents that aren't needed are dropped ahead of a clear, or wherever the device gains by
    // it. Some devices do better with a clear before drawing. Before a full clear that extra one
    // is left out, since the real clear follows at once.
    if (reason == kApplyForClear || GetGLCaps().invalidatesDontCare)
        InvalidateAttachments(colorMask, depth);
    else if (reason == kApplyForDraw && GetGLCaps().clearsDontCare)
    {
        // A clear reaches all colours at once, so it is allowed only when none must be kept. Two
        // colours need the mask (1 << 2) - 1 = 3. Without colours both sides are 0 and just the
        // depth is cleared.
        if (colorMask == (1U << setup.colorCount) - 1)
            ClearTargets(depth ? kGfxClearAll : kGfxClearColor, ColorRGBAf::kBlack, 1.0F, 0);
        else
            InvalidateAttachments(colorMask, depth);
    }
}

// --- Clearing ---

uint32_t FramebufferGLES::GetClearableFlags(const RenderTargetSetup& setup) const
{
    // The first colour decides for all of them. Placeholders have nothing to clear.
    uint32_t clearFlags = GetRealSurface(setup.color[0]) ? uint32_t(kGfxClearColor) : 0;
    if (const RenderSurfaceGLES* depth = GetRealSurface(setup.depth))
    {
        clearFlags |= kGfxClearDepth;
        // The window's depth surface has no format of its own here, so it is taken to have a
        // stencil.
        if (depth->isBackBuffer || IsStencilFormat(depth->format))
            clearFlags |= kGfxClearStencil;
    }
    return clearFlags;
}

void FramebufferGLES::Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
{
    const uint32_t clearable = GetClearableFlags(m_Pending.setup);
    const RenderSurfaceBase* target = m_Pending.setup.color[0];
    // Full means that everything clearable is cleared and the viewport covers the whole first
    // colour. Only then may ApplyPending skip the clear that stands in for contents nobody needs;
    // otherwise undefined pixels could remain.
    const bool isFull = GetGLCaps().clearsDontCare && target && (clearFlags & clearable) == clearable &&
                        m_RequestedViewport == RectInt(0, 0, target->width, target->height);
    ApplyPending(isFull ? kApplyForFullClear : kApplyForDraw, isFull ? ~0U : 0);
    ClearTargets(clearFlags, color, depth, stencil);
}

static GLbitfield GetClearBits(uint32_t clearFlags)
{
    GLbitfield bits = 0;
    if (clearFlags & kGfxClearColor)
        bits |= GL_COLOR_BUFFER_BIT | (GetGLCaps().hasCoverageSample ? GL_COVERAGE_BUFFER_BIT_NV : 0);
    if (clearFlags & kGfxClearDepth)
        bits |= GL_DEPTH_BUFFER_BIT;
    if (clearFlags & kGfxClearStencil)
        bits |= GL_STENCIL_BUFFER_BIT;
    return bits;
}

// Works on the current targets and not the pending ones, so ApplyPending has to come first. Flags
// for surfaces that aren't there are dropped. OpenGL's clears obey the write masks, which is why
// the call stands between BeginClear and EndClear.
void FramebufferGLES::ClearTargets(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
{
    clearFlags &= GetClearableFlags(m_Current.setup);
    m_State.BeginClear(clearFlags);
    m_Api.ClearTargets(GetClearBits(clearFlags), color, false, stencil, depth);
    m_State.EndClear();
}

// Clears each colour with its own value. The values are packed: with a mask of binary 101 the
// first goes to target 0 and the second to target 2. Without several targets or values it is a
// plain Clear with the first value.
void FramebufferGLES::ClearMultiple(uint32_t clearFlags, const ColorRGBAf* colors, uint32_t colorCount,
                                    uint32_t colorMask, float depth, uint32_t stencil)
{
    if (colorCount < 2 || (clearFlags & kGfxClearColor) == 0 || m_Pending.setup.colorCount < 2 ||
        !GetGLCaps().hasMultipleRenderTargets)
        return Clear(clearFlags, colorCount != 0 ? colors[0] : ColorRGBAf::kClear, depth, stencil);

    // The mask tells which colours will be overwritten, so that no samples are saved for them.
    ApplyPending(kApplyForClear, colorMask);
    const RenderTargetSetup& setup = m_Current.setup;
    clearFlags &= GetClearableFlags(setup);
    uint32_t depthStencil = clearFlags & kGfxClearDepthStencil;
    m_State.BeginClear(clearFlags);
    const bool hasClearBuffer = GetGLCaps().hasClearBuffer && !GetGLCaps().hasCoverageSample;
    if (hasClearBuffer)
    {
        // Depth and stencil go in one call when both are wanted.
        if (depthStencil == kGfxClearDepthStencil)
            m_Api.ClearDepthStencilBuffer(depth, stencil);
        else if (depthStencil == kGfxClearDepth)
            m_Api.ClearDepthBuffer(depth);
        else if (depthStencil == kGfxClearStencil)
            m_Api.ClearStencilBuffer(stencil);
    }
    for (uint32_t i = 0; i < setup.colorCount && colorCount != 0; ++i)
    {
        if ((colorMask >> i & 1) == 0)
            continue;
        if (hasClearBuffer)
            m_Api.ClearColorBuffer(int(i), *colors);
        else
        {
            const GLenum drawBuffer = GL_COLOR_ATTACHMENT0 + i;
            // An ordinary clear fills all draw buffers with one value, so each target in turn is
            // made the only one.
            m_Api.SetDrawBuffers(1, &drawBuffer);
            m_Api.ClearTargets(GetClearBits(kGfxClearColor | depthStencil), *colors, false, stencil, depth);
            // Depth and stencil were cleared along with the first colour, and the following ones
            // must leave them alone.
            depthStencil = 0;
        }
        ++colors;
        --colorCount;
    }
    // Draw buffers are kept in the framebuffer, so the full list has to be put back for the
    // drawing that follows.
    if (!hasClearBuffer)
        SetDrawBuffers(setup);
    m_State.EndClear();
}

// --- Contents that nobody needs ---

void FramebufferGLES::InvalidateAttachments(uint32_t colorMask, bool depth)
{
    // Dropping contents is only a hint, so a device without the function loses nothing but speed.
    if (!GetGLCaps().hasInvalidateFramebuffer)
        return;
    // The window's buffers have other names in OpenGL than the attachments of a framebuffer
    // object.
    const bool isWindow = m_Current.framebuffer.name == 0;
    // Room for all colours, depth and stencil.
    GLenum attachments[kMaxSupportedRenderTargets + 2];
    GLsizei count = 0;
    for (uint32_t i = 0; i < kMaxSupportedRenderTargets; ++i)
    {
        if (colorMask >> i & 1)
            attachments[count++] = isWindow ? GL_COLOR : GL_COLOR_ATTACHMENT0 + i;
    }
    if (depth && m_Current.setup.depth)
    {
        attachments[count++] = isWindow ? GL_DEPTH : GL_DEPTH_ATTACHMENT;
        attachments[count++] = isWindow ? GL_STENCIL : GL_STENCIL_ATTACHMENT;
    }
    if (count != 0)
        m_Api.glInvalidateFramebuffer(GL_FRAMEBUFFER, count, attachments);
}

void FramebufferGLES::InvalidateDefaultDepth(bool onlyWhenDefault)
{
    // With onlyWhenDefault set, nothing happens while another framebuffer is current, so its depth
    // is kept.
    if (GetGLCaps().invalidatesDefaultDepth && (!onlyWhenDefault || m_Current.framebuffer == m_Default.framebuffer))
        InvalidateAttachments(0, true);
}

void FramebufferGLES::DiscardContents(RenderSurfaceGLES& surface)
{
    // Unless something is pending, the current targets are the ones in use. The mark on them takes
    // effect in the next SetRenderTargets, which invalidates them before they are left.
    if (!m_IsDirty)
    {
        for (uint32_t i = 0; i < m_Current.setup.colorCount; ++i)
        {
            if (m_Current.setup.color[i] == &surface)
                m_Current.setup.colorStoreActions[i] = kGfxStoreDontCare;
        }
        if (m_Current.setup.depth == &surface)
            m_Current.setup.depthStoreAction = kGfxStoreDontCare;
    }
    // The next time the surface is a target, its old contents need not be loaded.
    surface.loadAction = kGfxLoadDontCare;
}

// Takes back a load action that would drop the contents of this texture. It helps only until
// ApplyPending has run, since that acts on the load actions and copies the setup.
void FramebufferGLES::KeepContents(TextureID texture)
{
    RenderTargetSetup& setup = m_Pending.setup;
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        if (setup.color[i] && setup.color[i]->textureID == texture)
            setup.colorLoadActions[i] = kGfxLoad;
    }
    if (setup.depth && setup.depth->textureID == texture)
        setup.depthLoadAction = kGfxLoad;
}

// --- The framebuffers themselves ---

GLFramebufferHandle FramebufferGLES::GetFramebuffer(const RenderTargetSetup& setup)
{
    const FramebufferKey key(setup);
    // The window needs no framebuffer object and gets no entry.
    if (key.IsWindow())
        return {};
    // One search both finds and inserts. A new entry holds an empty handle until it is filled
    // below.
    const auto [found, isNew] = m_Framebuffers.try_emplace(key);
    if (!isNew)
        return found->second;

    // Building needs the new framebuffer bound. The old binding is restored at the end, so the
    // lookup doesn't change what is drawn into.
    const GLFramebufferHandle before = m_Api.GetFramebufferBinding(kGLDrawFramebuffer);
    const GLFramebufferHandle framebuffer = found->second = m_Api.CreateFramebuffer();
    m_Api.BindFramebuffer(kGLDrawFramebuffer, framebuffer);
    for (uint32_t i = 0; i < key.colorCount; ++i)
    {
        if (const RenderSurfaceGLES* color = GetRealSurface(setup.color[i]))
            AttachSurface(setup, *color, GL_COLOR_ATTACHMENT0 + i);
    }
    if (const RenderSurfaceGLES* depth = GetRealSurface(setup.depth))
    {
        if (IsDepthFormat(depth->format))
            AttachSurface(setup, *depth, GL_DEPTH_ATTACHMENT);
        // The stencil is either a renderbuffer of its own or part of the depth surface. In the
        // second case the same surface is attached again, unless the device can't take the two
        // separately.
        if (IsStencilFormat(depth->format) && depth->stencilRenderbuffer != 0)
            AttachRenderbuffer(GL_STENCIL_ATTACHMENT, depth->stencilRenderbuffer);
        else if (IsStencilFormat(depth->format) && !GetGLCaps().hasNoSeparateStencil)
            AttachSurface(setup, *depth, GL_STENCIL_ATTACHMENT);
    }
    SetDrawBuffers(setup);
    LabelFramebuffer(setup, framebuffer);
    m_Api.BindFramebuffer(kGLDrawFramebuffer, before);
    return framebuffer;
}

// For one colour without depth. A slice of -1 attaches all slices where the device can do that.
GLFramebufferHandle FramebufferGLES::GetFramebuffer(RenderSurfaceGLES& color, int32_t slice)
{
    RenderTargetSetup setup;
    setup.color[0] = &color;
    setup.colorCount = 1;
    setup.cubeFace = -1;
    setup.depthSlice = slice;
    return GetFramebuffer(setup);
}

void FramebufferGLES::AttachSurface(const RenderTargetSetup& setup, const RenderSurfaceGLES& surface, GLenum attachment)
{
    // A surface whose texture has no name in OpenGL yet, or that has no format, is attached by its
    // renderbuffer.
    const GLTextureRecord* texture = FindTextureRecord(surface.textureID);
    if (texture && texture->name != 0 && surface.format != kFormatNone)
        AttachTexture(setup, surface, attachment, *texture);
    else
        AttachRenderbuffer(attachment, surface.renderbuffer);
}

void FramebufferGLES::AttachRenderbuffer(GLenum attachment, GLuint renderbuffer)
{
    m_Api.glFramebufferRenderbuffer(GetGLCaps().framebufferTargetForBindingAttachment, attachment, GL_RENDERBUFFER,
                                    renderbuffer);
}

void FramebufferGLES::AttachTexture(const RenderTargetSetup& setup, const RenderSurfaceGLES& surface, GLenum attachment,
                                    const GLTextureRecord& texture)
{
    const GLenum target = GetGLCaps().framebufferTargetForBindingAttachment;
    int mip = setup.mipLevel;
    if (mip != 0 && !GetGLCaps().hasRenderToMips)
    {
        LogWarning("Warning: Rendering to mipmap levels other than zero is not supported on this device");
        mip = 0;
    }
    // Stays within the levels that exist: with 5 of them, a request for 7 gives 4.
    mip = std::min(mip, int(texture.mipCount) - 1);

    // A slice of -1 asks for all layers at once. The function is missing on older devices, and its
    // pointer is then null.
    const bool isWhole = setup.depthSlice == -1 && m_Api.glFramebufferTexture;
    switch (surface.dimension)
    {
    case kTexDimCube:
        // All six faces are attached only if no face was chosen. Otherwise the constants of the
        // faces follow one another, so face 2 is GL_TEXTURE_CUBE_MAP_POSITIVE_X + 2; a face of -1
        // falls back to 0.
        if (isWhole && setup.cubeFace == -1)
            return m_Api.glFramebufferTexture(target, attachment, texture.name, mip);
        return m_Api.glFramebufferTexture2D(
            target, attachment, GL_TEXTURE_CUBE_MAP_POSITIVE_X + std::clamp(setup.cubeFace, 0, 5), texture.name, mip);
    case kTexDim2DArray:
        // With multiview one draw goes to all layers of the array, and the depth of the surface is
        // the number of views.
        if (setup.depthSlice == -1 && (surface.flags & kSurfaceCreateMultiview) && GetGLCaps().hasMultiview)
        {
            const auto attach = [&](GLenum place)
            {
                if (surface.samples >= 2 && GetGraphicsCaps().m_HasMultiSampledMultiview)
                    m_Api.glFramebufferTextureMultisampleMultiviewOVR(GL_DRAW_FRAMEBUFFER, place, texture.name, mip,
                                                                      surface.samples, 0, surface.depth);
                else
                    m_Api.glFramebufferTextureMultiviewOVR(GL_DRAW_FRAMEBUFFER, place, texture.name, mip, 0,
                                                           surface.depth);
            };
            attach(attachment);
            if (attachment == GL_STENCIL_ATTACHMENT)
                attach(GL_DEPTH_STENCIL_ATTACHMENT);
            return;
        }
        [[fallthrough]];
    case kTexDim3D:
    case kTexDimCubeArray:
        if (isWhole)
            return m_Api.glFramebufferTexture(target, attachment, texture.name, mip);
        // Reached for a single slice, or when the device can't attach all. A slice of -1 then
        // becomes the first.
        return m_Api.glFramebufferTextureLayer(target, attachment, texture.name, mip, std::max(setup.depthSlice, 0));
    default:
        // The texture itself has one sample per pixel. The driver keeps the others while drawing
        // and resolves them into it.
        if (surface.samples >= 2 && texture.target == GL_TEXTURE_2D && GetGraphicsCaps().m_HasMultiSampleAutoResolve)
            return m_Api.glFramebufferTexture2DMultisampleEXT(target, attachment, GL_TEXTURE_2D, texture.name, mip,
                                                              surface.samples);
        return m_Api.glFramebufferTexture2D(target, attachment, texture.target, texture.name, mip);
    }
}

// Sets the list on the framebuffer that is bound, so the one for this setup must be. A placeholder
// between two real colours gets GL_NONE, which keeps the second at its own index.
void FramebufferGLES::SetDrawBuffers(const RenderTargetSetup& setup)
{
    GLenum buffers[kMaxSupportedRenderTargets] = {GL_NONE};
    const uint32_t count = FramebufferKey(setup).colorCount;
    for (uint32_t i = 0; i < count; ++i)
        buffers[i] = GetRealSurface(setup.color[i]) ? GL_COLOR_ATTACHMENT0 + i : GL_NONE;
    // Without colours a list of one GL_NONE is sent, and only to devices that need it to accept a
    // framebuffer with just depth.
    if (count == 0 ? GetGLCaps().needsEmptyDrawBuffers : GetGLCaps().hasMultipleRenderTargets)
        m_Api.SetDrawBuffers(std::max(int(count), 1), buffers);
}

/// Tools show the framebuffer with the name that all its surfaces have.
void FramebufferGLES::LabelFramebuffer(const RenderTargetSetup& setup, const GLFramebufferHandle& framebuffer)
{
    if (!GetGLCaps().hasObjectLabels)
        return;
    char common[128] = "";
    const RenderSurfaceBase* surfaces[kMaxSupportedRenderTargets + 1];
    std::copy(std::begin(setup.color), std::end(setup.color), std::begin(surfaces));
    surfaces[kMaxSupportedRenderTargets] = setup.depth;
    bool isFirst = true;
    for (const RenderSurfaceBase* surface : surfaces)
    {
        if (!GetRealSurface(surface))
            continue;
        char label[sizeof(common)] = "";
        const GLTextureRecord* texture = FindTextureRecord(surface->textureID);
        if (texture && texture->name != 0)
            m_Api.GetObjectLabel(kGLObjectTexture, texture->name, sizeof(label), nullptr, label);
        else if (GetGLES(surface)->renderbuffer != 0)
            m_Api.GetObjectLabel(kGLObjectRenderbuffer, GetGLES(surface)->renderbuffer, sizeof(label), nullptr, label);
        // The first label that differs ends the search, and the framebuffer stays without one.
        if (!isFirst && strcmp(label, common) != 0)
            return;
        std::copy(std::begin(label), std::end(label), std::begin(common));
        isFirst = false;
    }
    if (!isFirst)
        m_Api.SetObjectLabel(kGLObjectFramebuffer, framebuffer.name, common);
}

// --- Surfaces that go ---

void FramebufferGLES::DeleteFramebuffersOf(TextureID texture, GLuint renderbuffer, GLuint stencilRenderbuffer)
{
    // Must run in the context that owns the framebuffers. Callers may pass none for a part the
    // surface doesn't have, since Uses matches nothing then.
    std::erase_if(m_Framebuffers,
                  [&](const auto& entry)
                  {
                      const FramebufferKey& key = entry.first;
                      if (!key.Uses(texture) && !key.Uses(renderbuffer) && !key.Uses(stencilRenderbuffer))
                          return false;
                      GLFramebufferHandle framebuffer = entry.second;
                      m_Api.DeleteFramebuffer(framebuffer, m_Default.framebuffer);
                      return true;
                  });
}

// Compares addresses as well as names, because another surface object may stand for the same
// texture or renderbuffer.
static bool UsesSurface(const RenderTargetSetup& setup, const RenderSurfaceGLES& surface)
{
    const FramebufferKey key(setup);
    return setup.depth == &surface || contains(setup.color, &surface) || key.Uses(surface.textureID) ||
           key.Uses(surface.renderbuffer) || key.Uses(surface.stencilRenderbuffer);
}

void FramebufferGLES::ReleaseRenderSurface(RenderSurfaceGLES& surface)
{
    // Other contexts can't delete their framebuffers now, so they only note what goes.
    m_Contexts.ForEachOther([&](GLContextRecord& context)
                            { context.framebuffers.QueueReleaseFromOtherContext(surface); });
    m_Contexts.mipQueue.RemoveFromMipGenerationQueue(surface);
    m_Api.DeleteFramebuffer(m_LayeredResolveFramebuffer, m_Default.framebuffer);

    // Both are asked before the default surfaces are reset below. That clears their names, and a
    // setup that points to them might then no longer match.
    const bool isPending = UsesSurface(m_Pending.setup, surface);
    const bool isCurrent = UsesSurface(m_Current.setup, surface);
    if (UsesSurface(m_Default.setup, surface))
        InitDefaultFramebuffer();
    DeleteFramebuffersOf(surface.textureID, surface.renderbuffer, surface.stencilRenderbuffer);
    if (isPending)
        LogError("RenderTexture warning: Destroying active render texture. Switching to main context.");
    // Something else has to be bound in place of the framebuffer that was just deleted: the
    // pending one, or the window if the pending one uses the surface too.
    if (isCurrent)
        Activate(isPending ? m_Default : m_Pending);
    // Comes after Activate, so that the store actions it looks at are those of the window and not
    // of the released surface.
    if (isPending)
        SetRenderTargets(m_Default.setup);
    // Last, because everything above finds its framebuffers by the names of the surface's storage.
    ReleaseSurfaceStorage(m_State, surface);
}

// Called while another context is current, so it changes only what is remembered and leaves OpenGL
// alone. OnContextActivated deletes the framebuffers later and has everything bound again.
void FramebufferGLES::QueueReleaseFromOtherContext(const RenderSurfaceGLES& surface)
{
    if (UsesSurface(m_Default.setup, surface))
        InitDefaultFramebuffer();
    for (Targets* targets : {&m_Current, &m_Pending})
    {
        if (UsesSurface(targets->setup, surface))
            *targets = m_Default;
    }
    // A surface without storage is in no cached framebuffer, so there is nothing to delete for it.
    if (HasStorage(surface))
        m_Released.push_back({surface.textureID, surface.renderbuffer, surface.stencilRenderbuffer});
}

// Deletes the framebuffers in OpenGL, so their context must be current. Unlike DestroyAll, it
// leaves the current and pending targets as they are.
void FramebufferGLES::DeleteAll()
{
    for (auto& [key, framebuffer] : m_Framebuffers)
        m_Api.DeleteFramebuffer(framebuffer, {});
    m_Framebuffers.clear();
    m_Api.DeleteFramebuffer(m_LayeredResolveFramebuffer, {});
}

// Forgets the framebuffers without deleting them in OpenGL, and returns to the state after
// construction. The targets are marked as pending, so the next ApplyPending binds the window
// again.
void FramebufferGLES::DestroyAll()
{
    m_Framebuffers.clear();
    m_Released.clear_dealloc();
    m_LayeredResolveFramebuffer = kDeletedGLFramebuffer;
    for (BlitProgramGLES* program : {&m_Blit, &m_StereoBlit, &m_Discard})
        program->Release();
    InitDefaultFramebuffer();
    m_Current = m_Pending = m_Default;
    m_IsDirty = true;
}
