#include "Runtime/ScriptableRendering/ScriptableRenderPass.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

// The tests are one chain, so only the first failure is logged. A negative depth index passes as
// "no depth", and 0 samples pass just as 1 does.
bool ScriptableRenderPass::Check(const Size& size, int32_t attachmentCount, int32_t depthAttachment)
{
    // This comes before the test for an empty pass: with 0 attachments and depth index 0, the log
    // names the depth index, not the missing attachment.
    if (depthAttachment >= 0 && depthAttachment >= attachmentCount)
        LogError("BeginRenderPass: depth attachment index %d is not valid attachment.", depthAttachment);
    else if (attachmentCount < 1)
        LogError("BeginRenderPass: At least one attachment is required to begin a renderpass.");
    else if (attachmentCount > kMaximumAttachments)
        LogError("BeginRenderPass: At most %d attachments are supported.", kMaximumAttachments);
    else if (size.samples >= 2 && !GetGraphicsCaps().m_HasMultiSampledTextures)
        LogError("BeginRenderPass: MSAA requires support for multisampled textures.");
    else if (size.samples >= 2 && size.samples != 2 && size.samples != 4 && size.samples != 8)
        LogError("BeginRenderPass: MSAA sample count %d is not supported. Sample count must be 1, 2, 4 or 8.",
                 size.samples);
    else
        return true;
    return false;
}

// Copies the attachments, so the span need only last for this call. Each negative depth index
// becomes -1, which no attachment index equals, so later comparisons with m_DepthAttachment need
// no extra test for "none".
ScriptableRenderPass::ScriptableRenderPass(const Size& size, std::span<const Attachment> attachments,
                                           int32_t depthAttachment)
    : m_Size(size)
    , m_Attachments(attachments.data(), attachments.data() + attachments.size())
    , m_DepthAttachment(std::max(depthAttachment, -1))
{
}

// --- Targets ---

auto ScriptableRenderPass::FindSurface(const RenderTargetIdentifier& target, bool isDepth,
                                       const dynamic_array<TemporaryRenderTexture>& borrowed) -> Surface
{
    GfxDevice& device = *GetGfxDevice();
    RenderTexture* texture = nullptr;
    switch (target.type)
    {
    case kBuiltinRTCameraTarget:
        return {isDepth ? device.GetBackBufferDepthSurface() : device.GetBackBufferColorSurface()};
    case kBuiltinRTDepth:
        return {device.GetBackBufferDepthSurface()};
    case kRenderTargetBuffer:
    {
        // The handle comes from a script, so it is only compared and looked up here. One that is
        // neither a surface of the window nor in the registry becomes null before anything reads
        // through it.
        const auto surface = static_cast<RenderSurfaceHandle>(target.surface);
        const bool isScreen =
            surface == device.GetBackBufferColorSurface() || surface == device.GetBackBufferDepthSurface();
        return {isScreen || RenderSurfaceRegistry::Find(surface) ? surface : nullptr};
    }
    case kRenderTargetTemporary:
    {
        // A name that nobody has borrowed leaves the texture null, and the result is an empty
        // Surface.
        const auto found = std::ranges::find_if(borrowed, [&](const TemporaryRenderTexture& entry)
                                                { return entry.name == FastPropertyName(uint32_t(target.nameID)); });
        if (found != borrowed.end())
            texture = found->texture;
        break;
    }
    default:
        texture = PPtr<RenderTexture>(target.instanceID);
    }
    // The surfaces are read only after Create has succeeded. A failure gives two null handles,
    // which PrepareAttachment reports as a missing surface or a missing resolve surface.
    if (!texture || !texture->Create())
        return {};
    return isDepth ? Surface{texture->GetDepthSurface(), texture->GetResolvedDepthSurface()}
                   : Surface{texture->GetColorSurface(), texture->GetResolvedColorSurface()};
}

/// Returns a texture that is given back when the pass ends.
RenderTexture* ScriptableRenderPass::GetTempTexture(GraphicsFormat format)
{
    RenderTextureDesc desc;
    desc.width = m_Size.width;
    desc.height = m_Size.height;
    // Zero counts as one, for slices and samples alike. A volumeDepth of 0 or 1 gives a plain 2D
    // texture, while 2 gives an array of two slices.
    desc.volumeDepth = std::max(m_Size.volumeDepth, 1);
    desc.dimension = desc.volumeDepth > 1 ? kTexDim2DArray : kTexDim2D;
    desc.antiAliasing = std::max(m_Size.samples, 1);
    const bool isDepth = IsDepthFormat(format);
    // The format goes into one of the two fields and the other stays empty, so a lent texture has
    // either colour or depth, never both.
    desc.colorFormat = isDepth ? kFormatNone : format;
    desc.depthStencilFormat = isDepth ? format : kFormatNone;
    RenderTexture* const texture = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    // Noted before Create is tried, so that a texture that can't be created is still given back by
    // ReleaseTextures.
    if (texture)
        m_LentTextures.push_back(texture);
    return texture && texture->Create() ? texture : nullptr;
}

// Empties the lists as it goes, so a second call finds nothing to do: the destructor may follow
// End or a failed Begin.
void ScriptableRenderPass::ReleaseTextures()
{
    // Goes before the loop that returns the textures, because a surface in this list can belong to
    // a lent texture, as when a transient attachment asks for a resolve.
    for (const auto& [surface, resolved] : m_OwnResolveSurfaces)
        surface->resolveSurface = resolved;
    m_OwnResolveSurfaces.clear();
    for (RenderTexture* texture : m_LentTextures)
        if (RenderBufferManager* buffers = RenderBufferManager::Get())
            buffers->ReleaseTempBuffer(texture);
    m_LentTextures.clear();
    m_Screen = nullptr;
}

/// Nothing was in such an attachment before, and nobody looks at it afterwards.
void ScriptableRenderPass::PrepareTransient(int32_t index, RenderPassAttachment& out)
{
    const Attachment& source = m_Attachments[size_t(index)];
    if (source.loadAction == kGfxLoad)
    {
        LogWarning("RenderPass: RenderBufferLoadAction.Load is not supported for transient attachment %d.", index);
        out.loadAction = kGfxLoadDontCare;
    }
    if (source.storeAction == kGfxStore)
        LogWarning("RenderPass: RenderBufferStoreAction.Store is not supported for transient attachment %d.", index);
    // Applies to the resolve actions too, though only a plain store is worth a warning.
    out.storeAction = kGfxStoreDontCare;
    out.depthSlice = kAllDepthSlices;
    if (const RenderTexture* texture = GetTempTexture(source.format))
        out.surface = index == m_DepthAttachment ? texture->GetDepthSurface() : texture->GetColorSurface();
}

static bool CheckFormat(int32_t index, GraphicsFormat format, bool isDepth)
{
    if (format == kFormatNone)
    {
        LogError("RenderPass: GraphicsFormat.None is not supported for attachment %d.", index);
        return false;
    }
    // One comparison catches both mistakes: a colour format at the depth index, and a depth format
    // at any other.
    if (IsDepthFormat(format) != isDepth)
    {
        LogError(isDepth ? "RenderPass: Attachment %d is declared as depth attachment but its format is not a valid "
                           "depth format."
                         : "RenderPass: The format of attachment %d is not supported. Depth formats are only supported "
                           "for the depth attachment.",
                 index);
        return false;
    }
    return true;
}

static bool CheckSize(int32_t index, RenderSurfaceHandle surface, const ScriptableRenderPass::Size& size)
{
    const int32_t width = surface->width, height = surface->height;
    const int32_t samples = std::max<int32_t>(surface->samples, 1);
    // A surface of width 0 is accepted without comparison. Samples are raised to at least 1 on
    // both sides, so a pass with 0 samples matches a surface with 1; the message below still shows
    // the 0.
    if (width == 0 || (width == size.width && height == size.height && samples == std::max(size.samples, 1)))
        return true;
    LogError("RenderPass: The dimensions or sample count of attachment %d do not match RenderPass specifications "
             "(%d x %d %dAA) vs (%d x %d %dAA).",
             index, width, height, samples, size.width, size.height, size.samples);
    return false;
}

// Fills in one attachment of the setup. When it returns false, textures already lent and resolve
// surfaces already replaced stay noted, and Begin cleans them up.
bool ScriptableRenderPass::PrepareAttachment(int32_t index, const dynamic_array<TemporaryRenderTexture>& borrowed,
                                             RenderPassAttachment& out)
{
    const Attachment& source = m_Attachments[size_t(index)];
    const bool isDepth = index == m_DepthAttachment;
    // Tested first, as a transient attachment would otherwise borrow a texture for a format that
    // can't be used.
    if (!CheckFormat(index, source.format, isDepth))
        return false;

    out.loadAction = source.loadAction;
    out.storeAction = source.storeAction;
    out.mipLevel = source.target.part.mipLevel;
    out.cubeFace = source.target.part.cubeFace;
    out.depthSlice = source.target.part.depthSlice;
    if (isDepth)
        out.clearDepthStencil = {source.clearDepth, source.clearStencil};
    else
        out.clearColor = source.clearColor;

    if (source.target.type == kRenderTargetNone)
        PrepareTransient(index, out);
    else
        out.surface = FindSurface(source.target, isDepth, borrowed).surface;
    if (!out.surface)
    {
        LogError("RenderPass: Unable to find surface for attachment %d", index);
        return false;
    }
    if (!CheckSize(index, out.surface, m_Size))
        return false;
    if (source.storeAction == kGfxStoreResolve || source.storeAction == kGfxStoreAndResolve)
    {
        const Surface resolve = FindSurface(source.resolveTarget, isDepth, borrowed);
        // The former resolve surface is noted before it is overwritten. If the new one turns out
        // to be null, the surface holds that null until ReleaseTextures puts the old one back.
        m_OwnResolveSurfaces.push_back({out.surface, out.surface->resolveSurface});
        // A resolve target may be multisampled itself; then its one-sample surface receives the
        // result, else its ordinary one.
        out.surface->resolveSurface = resolve.resolved ? resolve.resolved : resolve.surface;
        if (!out.surface->resolveSurface)
        {
            LogError("RenderPass: Missing resolve surface for attachment %d", index);
            return false;
        }
    }
    return true;
}

static bool IsBackBuffer(const RenderPassAttachment& attachment)
{
    // Needs a surface that isn't null. PrepareAttachment has made sure of that for the whole setup
    // before ReplaceBackBuffer runs.
    return attachment.surface->isBackBuffer;
}

/// The window's own surfaces don't go together with those of textures: textures stand for them meanwhile.
void ScriptableRenderPass::ReplaceBackBuffer(RenderPassSetup& setup)
{
    // Only a mixture needs work. With the window's colour and a texture's depth, for example, the
    // colour is replaced by a lent texture, which End then copies to the screen.
    if (std::ranges::all_of(setup.attachments, IsBackBuffer) || std::ranges::none_of(setup.attachments, IsBackBuffer))
        return;
    for (size_t i = 0; i < setup.attachments.size(); ++i)
    {
        RenderPassAttachment& attachment = setup.attachments[i];
        if (!IsBackBuffer(attachment))
            continue;
        RenderTexture* const texture = GetTempTexture(m_Attachments[i].format);
        if (!texture)
            continue;
        const bool isDepth = int32_t(i) == m_DepthAttachment;
        attachment.surface = isDepth ? texture->GetDepthSurface() : texture->GetColorSurface();
        if (!isDepth)
            m_Screen = texture;
    }
}

// --- Drawing ---

bool ScriptableRenderPass::Begin(const dynamic_array<TemporaryRenderTexture>& borrowed)
{
    // BeginWithoutCleanup can fail at many points, with some attachments prepared and others not.
    // Cleaning up here covers all of them.
    const bool hasBegun = BeginWithoutCleanup(borrowed);
    if (!hasBegun)
        ReleaseTextures();
    return hasBegun;
}

bool ScriptableRenderPass::BeginWithoutCleanup(const dynamic_array<TemporaryRenderTexture>& borrowed)
{
    RenderPassSetup setup;
    setup.depthAttachment = m_DepthAttachment;
    setup.attachments.resize(m_Attachments.size());
    for (size_t i = 0; i < m_Attachments.size(); ++i)
        if (!PrepareAttachment(int32_t(i), borrowed, setup.attachments[i]))
            return false;
    const auto count = uint32_t(m_Attachments.size());
    for (const SubPass& subPass : m_SubPasses)
    {
        const auto areValid = [&](const char* kind, const dynamic_array<uint32_t>& attachments)
        {
            // The message gives the place in the list, then the sub-pass, then the bad index. With
            // 3 attachments and the colors {0, 5} in the first sub-pass, it names attachment 1 of
            // subpass 0 and the index 5.
            const auto invalid = std::ranges::find_if(attachments, [&](uint32_t index) { return index >= count; });
            if (invalid == attachments.end())
                return true;
            LogError("BeginSubPass: %s attachment %d of subpass %d is not a valid attachment index (%d).", kind,
                     int32_t(invalid - attachments.begin()), int32_t(&subPass - m_SubPasses.data()), int32_t(*invalid));
            return false;
        };
        if (!areValid("Input", subPass.inputs) || !areValid("Color", subPass.colors))
            return false;
    }
    setup.subPasses = m_SubPasses;
    // Has to follow the loop over the attachments, since it looks at every surface, and to precede
    // BeginRenderPass, which gets the replaced ones.
    ReplaceBackBuffer(setup);

    GfxDevice& device = *GetGfxDevice();
    device.BeginRenderPass(setup);
    if (!device.IsInsideRenderPass())
        return false;
    // The first attachment's mip level sets the viewport, so a pass needs at least one attachment,
    // as Check demands. m_Size is that of level 0: at level 2, 1024 x 2 becomes 256 x 1, as the
    // height would shift to 0 and is held at 1.
    const int32_t mipLevel = setup.attachments[0].mipLevel;
    device.SetViewport({0, 0, std::max(m_Size.width >> mipLevel, 1), std::max(m_Size.height >> mipLevel, 1)});
    return true;
}

void ScriptableRenderPass::End()
{
    GetGfxDevice()->EndRenderPass();
    // The copy reads what the pass has drawn, so it waits for the pass to end, and it comes before
    // ReleaseTextures, which gives this texture back and forgets it.
    if (m_Screen)
        Graphics::BlitCopy(m_Screen, nullptr);
    ReleaseTextures();
}
