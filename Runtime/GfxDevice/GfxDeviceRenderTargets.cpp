/*
 * Creates, clones and destroys render surfaces, binds them as render targets, and runs render
 * passes made of subpasses. The shared code here keeps the descriptions and the active state, and
 * leaves the graphics API work to platform functions. BeginRenderPass checks the whole setup
 * before it changes anything, then keeps a copy in m_CurrentRenderPass, from which NextSubPass and
 * EndRenderPass work. The base implementations emulate a subpass with SetRenderTargets, clears and
 * global textures for its inputs, and do the resolves at the end. m_CurrentSubPass is the position
 * in the pass, and goes to -1 when the pass ends.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <algorithm>
#include <cstring>
#include <span>

// --- Render surfaces ---

/// Another thread may find out that there is nothing behind the surface.
static bool IsScaledWithOthers(RenderSurfaceBase& surface)
{
    // The flags are loaded once, atomically, so that both bits tested below come from the same
    // moment.
    const uint32_t flags = std::atomic_ref(surface.flags);
    // Masking with both bits and comparing with one of them asks two things at once: the scaling
    // bit must be set and the failure bit must be clear.
    return (flags & (kSurfaceCreateDynamicallyScaled | kSurfaceCreateFailed)) == kSurfaceCreateDynamicallyScaled;
}

// Fills in the shared description first, because the platform function gets the surface and may
// read it. The source may be null, as it is for the FromDesc variants.
RenderSurfaceHandle GfxDevice::CreateRenderSurface(const RenderSurfaceDesc& desc, bool isColor,
                                                   RenderSurfaceBase* source)
{
    RenderSurfaceBase* surface = AllocRenderSurface(isColor);
    surface->textureID = desc.textureID;
    // The scaled size starts out equal to the full size. Sizes are kept in 16 bits, so a width or
    // height above 65535 would be cut off.
    surface->width = surface->scaledWidth = uint16_t(desc.width);
    surface->height = surface->scaledHeight = uint16_t(desc.height);
    surface->depth = uint16_t(desc.depth);
    surface->samples = uint8_t(desc.samples);
    surface->dimension = desc.dimension;
    surface->format = desc.format;
    surface->flags = desc.flags;
    surface->mipCount = 1;
    if (desc.flags & kSurfaceCreateMipmap)
    {
        // Depth adds to the mip chain for 3D textures alone. For other dimensions it is taken as
        // 1, so that a number of slices does not lengthen the chain.
        const int depth = desc.dimension == kTexDim3D ? desc.depth : 1;
        const int mipCount = CalculateMipMapCount3D(desc.width, desc.height, depth);
        // A negative desc.mipCount asks for the full chain. If the full chain has 9 levels, a
        // limit of 4 gives 4 and -1 gives 9. Without m_HasMipMaxLevel the limit is ignored and the
        // result is 9 in both cases.
        const bool isLimited = desc.mipCount >= 0 && GetGraphicsCaps().m_HasMipMaxLevel;
        surface->mipCount = uint8_t(isLimited ? std::min(mipCount, desc.mipCount) : mipCount);
    }

    // Compute shaders, copies and resolves may fill it before anything is drawn into it.
    const bool isKept = (desc.flags & kSurfaceCreateMemoryless) == 0;
    // A memoryless surface has no contents to preserve between uses, so it neither loads nor
    // stores.
    surface->loadAction = isKept ? kGfxLoad : kGfxLoadDontCare;
    surface->storeAction = isKept ? kGfxStore : kGfxStoreDontCare;
    const bool isCreated = isColor ? CreateColorRenderSurfacePlatformFrom(surface, source, desc.format)
                                   : CreateDepthRenderSurfacePlatformFrom(surface, source, desc.format);
    // The surface is returned even when the platform could not create it. The flag is what tells,
    // and it also keeps the surface from being registered for scaling just below.
    if (!isCreated)
        surface->flags |= kSurfaceCreateFailed;
    if (IsScaledWithOthers(*surface))
        GetScalableBufferManager().RegisterRenderSurface(surface);
    return surface;
}

RenderSurfaceHandle GfxDevice::CreateRenderColorSurfaceSimple(const RenderSurfaceDesc& desc)
{
    // The description is copied because the caller's is const. A mipCount of -1 lifts the limit in
    // CreateRenderSurface, so with kSurfaceCreateMipmap set the full chain is made whatever the
    // caller asked for.
    RenderSurfaceDesc unlimited = desc;
    unlimited.mipCount = -1;
    return CreateRenderColorSurfaceFromDesc(unlimited);
}

RenderSurfaceHandle GfxDevice::CreateRenderColorSurface(const RenderSurfaceDesc& desc, RenderSurfaceBase* source)
{
    return CreateRenderSurface(desc, true, source);
}

RenderSurfaceHandle GfxDevice::CreateRenderDepthSurface(const RenderSurfaceDesc& desc, RenderSurfaceBase* source)
{
    return CreateRenderSurface(desc, false, source);
}

RenderSurfaceHandle GfxDevice::CreateRenderColorSurfaceFromDesc(const RenderSurfaceDesc& desc)
{
    return CreateRenderSurface(desc, true, nullptr);
}

RenderSurfaceHandle GfxDevice::CreateRenderDepthSurfaceFromDesc(const RenderSurfaceDesc& desc)
{
    return CreateRenderSurface(desc, false, nullptr);
}

bool GfxDevice::CreateRenderSurfaceViewFromHandle(TextureID texture, RenderSurfaceHandle& surface, uint32_t view)
{
    // A null handle gives false without reaching the platform function.
    return surface && CreateRenderSurfaceView(texture, surface, view);
}

// A null handle is accepted and does nothing.
void GfxDevice::DestroyRenderSurface(RenderSurfaceHandle& surface)
{
    if (!surface)
        return;
    if (IsScaledWithOthers(*surface))
        GetScalableBufferManager().UnregisterRenderSurface(surface, false);
    // The platform function still needs the struct, so the memory may be freed only after it.
    DestroyRenderSurfacePlatform(surface);
    DeallocRenderSurface(surface);
    // The handle is a reference, so the caller's own variable becomes null and a second call with
    // it does nothing. Other copies of the handle are not changed and must not be used any more.
    surface = nullptr;
}

// Copies the description alone: no platform surface is created, and the clone refers to the same
// texture and platform data as the source. It is not registered for scaling either, unlike a clone
// that gets its own texture ID.
RenderSurfaceHandle GfxDevice::CloneRenderSurface(const RenderSurfaceBase& source)
{
    RenderSurfaceBase* clone = AllocRenderSurface(source.isColor);
    CopyRenderSurfaceDesc(clone, &source);
    return clone;
}

RenderSurfaceHandle GfxDevice::CloneRenderSurface(const RenderSurfaceBase& source, TextureID textureID)
{
    RenderSurfaceHandle clone = CloneRenderSurface(source);
    clone->textureID = textureID;
    // The clone already carries the new ID, so the source's ID is passed along for the platform to
    // find the existing texture.
    RegisterRenderSurfaceTexture(clone, source.textureID);
    if (IsScaledWithOthers(*clone))
        GetScalableBufferManager().RegisterRenderSurface(clone);
    return clone;
}

// Color and depth surfaces have structs of different sizes, so isColor decides how much is
// allocated, and must stay true to the struct for as long as it lives.
RenderSurfaceBase* GfxDevice::AllocRenderSurface(bool isColor)
{
    const size_t size = RenderSurfaceStructSize(isColor);
    // No constructor runs. The platform's part of the struct starts as zero bytes, and the lines
    // below set the shared fields that need another value.
    auto* surface = static_cast<RenderSurfaceBase*>(memset(AllocateWithLabel(size, 16, m_MemLabel), 0, size));
    surface->label = m_MemLabel;
    surface->dimension = kTexDim2D;
    surface->samples = 1;
    surface->isColor = isColor;
    return surface;
}

void GfxDevice::DeallocRenderSurface(RenderSurfaceBase* surface)
{
    FreeWithLabel(surface, m_MemLabel);
}

// Copies the platform's part of the struct as well, and overwrites every field of the destination,
// the label included. The number of bytes follows the source, so the destination must be a surface
// of the same kind: a larger struct would be written past the end of a smaller one.
void GfxDevice::CopyRenderSurfaceDesc(RenderSurfaceBase* destination, const RenderSurfaceBase* source)
{
    memcpy(static_cast<void*>(destination), source, RenderSurfaceStructSize(source->isColor));
}

void GfxDevice::SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth)
{
    // The copy below overwrites resolveSurface, so the old one is remembered and put back if the
    // new color surface brings none.
    RenderSurfaceBase* const previousResolve = m_BackBufferColor->resolveSurface;
    CopyRenderSurfaceDesc(m_BackBufferColor, color);
    if (!m_BackBufferColor->resolveSurface)
        m_BackBufferColor->resolveSurface = previousResolve;
    // The copy also takes over isBackBuffer from the given surface, which need not be set there.
    // IsRenderingToBackBuffer relies on it.
    m_BackBufferColor->isBackBuffer = true;
    CopyRenderSurfaceDesc(m_BackBufferDepth, depth);
    m_BackBufferDepth->isBackBuffer = true;
}

void GfxDevice::AdjustDynamicResolutionScale(float* outX, float* outY, float x, float y)
{
    *outX = x;
    *outY = y;
}

// The caller's array must have room for every active color target, as no size is passed in. An
// entry may be null if that target has no surface.
int32_t GfxDevice::GetActiveRenderSurfaces(RenderSurfaceHandle* colors, RenderSurfaceHandle* depth)
{
    const int32_t count = GetActiveRenderTargetCount();
    for (int32_t i = 0; i < count; ++i)
        colors[i] = GetActiveRenderColorSurface(i);
    *depth = GetActiveRenderDepthSurface();
    return count;
}

// Goes by color target 0, so the result is 0 when just a depth surface is bound. For a dynamically
// scaled surface it is the size in use now: one created 1920 wide and scaled by half gives 960.
uint32_t GfxDevice::GetCurrentTargetWidth()
{
    const RenderSurfaceBase* color = GetActiveRenderColorSurface(0);
    if (!color)
        return 0;
    return color->flags & kSurfaceCreateDynamicallyScaled ? color->scaledWidth : color->width;
}

uint32_t GfxDevice::GetCurrentTargetHeight()
{
    const RenderSurfaceBase* color = GetActiveRenderColorSurface(0);
    if (!color)
        return 0;
    return color->flags & kSurfaceCreateDynamicallyScaled ? color->scaledHeight : color->height;
}

bool GfxDevice::IsRenderingToBackBuffer()
{
    const RenderSurfaceBase* color = GetActiveRenderColorSurface(0);
    return color && color->isBackBuffer;
}

bool GfxDevice::SetActiveDisplay(uint32_t display)
{
    const bool isActive = SetActiveDisplayImpl(display);
    m_ActiveDisplay = display;
    return isActive;
}

// Checks the kinds of all surfaces before it changes any state, so a rejected setup leaves the
// former targets and the m_Active values as they were. Null color entries are let through.
void GfxDevice::SetRenderTargets(const RenderTargetSetup& setup)
{
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        if (setup.color[i] && !setup.color[i]->isColor)
        {
            LogError("SetRenderTargets: Cannot set a depth surface as a color render target");
            return;
        }
    }
    if (setup.depth && setup.depth->isColor)
    {
        LogError("SetRenderTargets: Cannot set a color surface as a depth render target");
        return;
    }

    // With no color targets the depth surface gives the width. If color target 0 is counted but
    // null, the width becomes 0, even if there is a depth surface.
    const RenderSurfaceBase* first = setup.colorCount > 0 ? setup.color[0] : setup.depth;
    m_ActiveMipLevel = setup.mipLevel;
    m_ActiveCubeFace = setup.cubeFace;
    m_ActiveDepthSlice = setup.depthSlice;
    m_ActiveTargetWidth = first ? first->width : 0;
    SetRenderTargetsImpl(setup);
}

// --- Render passes ---

namespace
{
constexpr uint32_t kMaxSubPasses = 8;

/// The names by which shaders read attachments.
FastPropertyName s_FBInputProperties[kMaxSupportedRenderTargets] = {
    FastPropertyName("_QuarnFBInput0"), FastPropertyName("_QuarnFBInput1"), FastPropertyName("_QuarnFBInput2"),
    FastPropertyName("_QuarnFBInput3"), FastPropertyName("_QuarnFBInput4"), FastPropertyName("_QuarnFBInput5"),
    FastPropertyName("_QuarnFBInput6"), FastPropertyName("_QuarnFBInput7")};

// An attachment counts as shading rate image as soon as one subpass names it so. The -1 of
// subpasses without one matches no real index.
bool IsShadingRateImage(const RenderPassSetup& setup, uint32_t attachment)
{
    return std::any_of(setup.subPasses.begin(), setup.subPasses.end(),
                       [=](const SubPass& subPass) { return subPass.shadingRate == int32_t(attachment); });
}

// Each of these logs the first mistake.

bool CheckAttachments(const RenderPassSetup& setup)
{
    const auto& attachments = setup.attachments;
    for (uint32_t i = 0; i < attachments.size(); ++i)
    {
        const RenderSurfaceBase* surface = attachments[i].surface;
        if (!surface)
        {
            LogError("BeginRenderPass: Attachment %d has no valid surface", i);
            return false;
        }
        // Attachment 0 went through the null test in the first round, so it can be dereferenced
        // here in each later one.
        const RenderSurfaceBase& first = *attachments[0].surface;
        // A shading rate image may differ in size and sample count from the surfaces that are
        // drawn to, so it is left out of the comparison.
        if (!IsShadingRateImage(setup, i))
        {
            if (surface->width != first.width || surface->height != first.height)
            {
                LogError("BeginRenderPass: Attachment resolutions must match: (%dx%d) vs (%dx%d) in attachment %d",
                         first.width, first.height, surface->width, surface->height, i);
                return false;
            }
            if (surface->samples != first.samples)
            {
                LogError("BeginRenderPass: Attachment AA sample counts must match: %d vs %d in attachment %d",
                         first.samples, surface->samples, i);
                return false;
            }
        }
        // Compares with the earlier attachments alone, which finds each pair once. The message can
        // then name both indices.
        for (uint32_t earlier = 0; earlier < i; ++earlier)
        {
            if (attachments[earlier].surface == surface)
            {
                LogError("BeginRenderPass: The RenderBuffer of attachment %d is already used by attachment %d.", i,
                         earlier);
                return false;
            }
        }
    }
    return true;
}

bool CheckColors(const RenderPassSetup& setup, uint32_t subPass)
{
    const auto& colors = setup.subPasses[subPass].colors;
    for (uint32_t i = 0; i < colors.size(); ++i)
    {
        const uint32_t index = colors[i];
        // The range test comes first because the index is used on setup.attachments further down.
        if (index >= setup.attachments.size())
        {
            LogError("BeginRenderPass: Color attachment %d of subpass %d is not a valid attachment index (%d).", i,
                     subPass, index);
            return false;
        }
        // The span covers the entries before i. For colors {0, 2, 0} the third entry is looked up
        // in {0, 2} and rejected.
        if (contains(std::span(colors.data(), i), index))
        {
            LogError("BeginRenderPass: Attachment index %d can only be used once as color attachment of subpass %d.",
                     index, subPass);
            return false;
        }
        if (int32_t(index) == setup.depthAttachment)
        {
            LogError(
                "BeginRenderPass: Cannot use attachment index %d as color attachment %d of subpass %d because it is "
                "the depth attachment.",
                index, i, subPass);
            return false;
        }
        if (!setup.attachments[index].surface->isColor)
        {
            LogError("BeginRenderPass: Cannot use depth surface as color attachment %d of subpass %d.", i, subPass);
            return false;
        }
    }
    return true;
}

bool CheckInputs(const RenderPassSetup& setup, uint32_t index)
{
    const SubPass& subPass = setup.subPasses[index];
    for (uint32_t i = 0; i < subPass.inputs.size(); ++i)
    {
        const uint32_t input = subPass.inputs[i];
        if (input >= setup.attachments.size())
        {
            LogError("BeginRenderPass: Input attachment %d of subpass %d is not a valid attachment index (%d).", i,
                     index, input);
            return false;
        }
        if (contains(subPass.colors, input))
        {
            LogError(
                "BeginRenderPass: Attachment index %d cannot be used as input attachment %d of subpass %d because it "
                "is already used as color attachment.",
                input, i, index);
            return false;
        }
        // Depth may be read by the shader while it is bound for testing, but only if the subpass
        // writes neither depth nor stencil.
        if (int32_t(input) == setup.depthAttachment && !(subPass.isDepthReadOnly && subPass.isStencilReadOnly))
        {
            LogError(
                "BeginRenderPass: Attachment index %d cannot be used as input attachment %d of subpass %d because it "
                "is already used as depth attachment that is not read-only.",
                input, i, index);
            return false;
        }
    }
    return true;
}

bool CheckSubPass(const RenderPassSetup& setup, uint32_t index)
{
    const SubPass& subPass = setup.subPasses[index];
    // The device's limit is capped by kMaxSupportedRenderTargets, which is also the size of
    // clearColors and s_FBInputProperties. BeginEmulatedSubPass indexes these without further
    // checks.
    const uint32_t maximum = std::min<uint32_t>(GetGraphicsCaps().m_MaxRenderTargets, kMaxSupportedRenderTargets);
    const struct
    {
        size_t count;
        const char* kind;
    } counts[] = {{subPass.colors.size(), "color"}, {subPass.inputs.size(), "input"}};
    for (const auto& [count, kind] : counts)
    {
        if (count > maximum)
        {
            LogError("BeginRenderPass: The number of %s attachments (%d) in subpass %d exceeds the maximum number of "
                     "supported render targets (%d).",
                     kind, int(count), index, maximum);
            return false;
        }
    }
    if (!CheckColors(setup, index) || !CheckInputs(setup, index))
        return false;
    // -1 means no shading rate image. With any other value the check fails, and the two branches
    // below differ just in the message.
    if (subPass.shadingRate == -1)
        return true;
    if (uint32_t(subPass.shadingRate) >= setup.attachments.size())
        LogError("BeginRenderPass: The shading rate attachment of subpass %d is not a valid attachment index (%d).",
                 index, subPass.shadingRate);
    else // no device here makes any
        LogError("BeginRenderPass: The shading rate attachment of subpass %d was not created as shading rate image",
                 index);
    return false;
}
} // namespace

// The order matters: the surfaces are checked before the depth attachment's is read, and the depth
// index is checked before the subpasses are compared with it.
bool GfxDevice::IsValidRenderPass(const RenderPassSetup& setup)
{
    if (setup.attachments.empty())
    {
        LogError("BeginRenderPass: No attachments specified");
        return false;
    }
    if (setup.subPasses.empty())
    {
        LogError("BeginRenderPass: No subpasses specified");
        return false;
    }
    if (!CheckAttachments(setup))
        return false;
    if (setup.depthAttachment != -1)
    {
        // The cast turns negative values other than -1 into huge ones, so one comparison rejects
        // them as well.
        if (uint32_t(setup.depthAttachment) >= setup.attachments.size())
        {
            LogError("BeginRenderPass: The depth attachment is not a valid attachment index (%d).",
                     setup.depthAttachment);
            return false;
        }
        if (setup.attachments[setup.depthAttachment].surface->isColor)
        {
            LogError("BeginRenderPass: Cannot use color-only surface as depth attachment");
            return false;
        }
    }
    if (setup.subPasses.size() > kMaxSubPasses)
    {
        LogError("BeginRenderPass: The render pass exceeds(%d) the limit of allowed subpasses(%d).",
                 int(setup.subPasses.size()), kMaxSubPasses);
        return false;
    }
    for (uint32_t i = 0; i < setup.subPasses.size(); ++i)
        if (!CheckSubPass(setup, i))
            return false;
    return true;
}

void GfxDevice::BeginRenderPass(const RenderPassSetup& setup)
{
    if (!IsValidRenderPass(setup))
        return;
    // The pass is copied, so the caller's setup may go away while the pass runs. The surfaces
    // themselves are held by handle and must outlive it.
    m_CurrentRenderPass = setup;
    m_CurrentSubPass = 0;
    const RenderPassAttachment& first = setup.attachments[0];
    // Mip level, cube face and slice come from the first attachment, and BeginEmulatedSubPass uses
    // them for the targets of all subpasses.
    m_ActiveMipLevel = first.mipLevel;
    m_ActiveCubeFace = first.cubeFace;
    m_ActiveDepthSlice = first.depthSlice;
    m_ActiveTargetWidth = first.surface->width;
    BeginRenderPassImpl(m_CurrentRenderPass);
}

void GfxDevice::NextSubPass()
{
    if (!IsInsideRenderPass())
        LogError("NextSubPass: Not inside a renderpass");
    else if (++m_CurrentSubPass < int32_t(m_CurrentRenderPass.subPasses.size()))
        NextSubPassImpl();
    else
        LogError("NextSubPass: Already at the last subpass");
}

void GfxDevice::EndRenderPass()
{
    if (!IsInsideRenderPass())
    {
        LogError("EndRenderPass: Not inside a renderpass");
        return;
    }
    // Runs while the pass still counts as open, as the implementation works on
    // m_CurrentRenderPass.
    EndRenderPassImpl();
    m_CurrentSubPass = -1;
}

void GfxDevice::BeginRenderPassImpl(const RenderPassSetup&)
{
    BeginEmulatedSubPass(0);
}

void GfxDevice::NextSubPassImpl()
{
    BeginEmulatedSubPass(m_CurrentSubPass);
}

// Binds the targets of one subpass, clears what has to be cleared, and hands the inputs to shaders
// as global textures.
void GfxDevice::BeginEmulatedSubPass(uint32_t index)
{
    const RenderPassSetup& pass = m_CurrentRenderPass;
    const SubPass& subPass = pass.subPasses[index];
    // An attachment is cleared by the first subpass that uses it, as color or as input. Clearing
    // it again later would wipe out what earlier subpasses drew.
    const auto isFirstUse = [&](uint32_t attachment)
    {
        return std::none_of(pass.subPasses.begin(), pass.subPasses.begin() + index,
                            [=](const SubPass& earlier)
                            { return contains(earlier.colors, attachment) || contains(earlier.inputs, attachment); });
    };

    RenderTargetSetup targets;
    targets.mipLevel = m_ActiveMipLevel;
    targets.cubeFace = m_ActiveCubeFace;
    targets.depthSlice = m_ActiveDepthSlice;
    ColorRGBAf clearColors[kMaxSupportedRenderTargets];
    uint32_t clearMask = 0;
    for (const uint32_t attachment : subPass.colors)
    {
        // Targets are numbered by their place in the subpass, not by attachment. With colors {2,
        // 0} and a clear for attachment 0 alone, its color goes to clearColors[1] and clearMask
        // becomes 2.
        const uint32_t target = targets.colorCount++;
        const RenderPassAttachment& color = pass.attachments[attachment];
        targets.color[target] = color.surface;
        clearColors[target] = color.clearColor;
        if (color.loadAction == kGfxLoadClear && isFirstUse(attachment))
            clearMask |= 1 << target;
    }
    const RenderPassAttachment* depth = pass.depthAttachment >= 0 ? &pass.attachments[pass.depthAttachment] : nullptr;
    targets.depth = depth ? depth->surface : nullptr;
    // The targets must be bound before the clears below, which work on whatever is bound.
    SetRenderTargets(targets);

    // All subpasses share the depth.
    const bool clearsDepth = depth && index == 0 && depth->loadAction == kGfxLoadClear;
    // Without a depth clear these are mere fillers: the flags then leave out depth and stencil.
    const auto [clearDepth, clearStencil] = clearsDepth ? depth->clearDepthStencil : DepthStencilValue{1.0F, 0};
    uint32_t flags = 0;
    if (clearMask)
        flags |= kGfxClearColor;
    if (clearsDepth)
        flags |= kGfxClearDepthStencil;
    if (clearMask && targets.colorCount > 1) // Clear would take all of them
        ClearImpl(flags, targets.colorCount, clearColors, clearMask, clearDepth, clearStencil);
    else if (flags)
        Clear(flags, clearMask ? clearColors[0] : ColorRGBAf::kClear, clearDepth, clearStencil);

    for (uint32_t i = 0; i < subPass.inputs.size(); ++i)
    {
        const uint32_t input = subPass.inputs[i];
        // While depth is bound for testing, a device may offer a separate read-only texture for
        // sampling it. Otherwise the surface's own texture is used, as for color inputs.
        const bool hasOwnTexture = int32_t(input) == pass.depthAttachment && m_ReadOnlyDepthTextureID != kNoTextureID;
        const TextureID id = hasOwnTexture ? m_ReadOnlyDepthTextureID : pass.attachments[input].surface->textureID;
        // The name goes by the place in the input list: for inputs {3, 1}, _QuarnFBInput0 reads
        // attachment 3 and _QuarnFBInput1 reads attachment 1.
        GetGlobalShaderProperties().sheet.SetTexture(s_FBInputProperties[i], Texture::FindTextureByID(id));
    }
}

// Handles the two store actions that ask for a resolve. A missing target or a surface with a
// single sample is logged and passed over, and the remaining attachments are still resolved.
void GfxDevice::EndRenderPassImpl()
{
    for (const RenderPassAttachment& attachment : m_CurrentRenderPass.attachments)
    {
        if (attachment.storeAction != kGfxStoreResolve && attachment.storeAction != kGfxStoreAndResolve)
            continue;
        RenderSurfaceHandle surface = attachment.surface;
        if (!surface->resolveSurface)
            LogError("Error: Attempting to resolve render surface with no resolve target specified.");
        else if (surface->samples <= 1)
            LogError("Error: Attempting to resolve a render surface that isn't antialiased.");
        else
            ResolveColorSurface(surface, surface->resolveSurface);
    }
}
