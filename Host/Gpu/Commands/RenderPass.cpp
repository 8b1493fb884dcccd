/*
 * Checks a render pass while it is encoded, and later, on the queue's thread, prepares its targets
 * before the draws and finishes them afterwards. Draws work directly on the textures' memory, so
 * Load and Store need no copying; the work lies in clearing, resolving and spoiling.
 * CheckRenderPass has to succeed first, because the other functions use levels and resolve
 * textures without asking again. Loading and storing go through the same layers, and skip those
 * that a texture does not have.
 */
#include "Host/Gpu/Commands/RenderPass.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Memory/ImageOperations.h"

#include <cmath>

namespace Host::Gpu
{
// The texture must not be null, and must be one of this GPU's own, as the cast checks nothing.
static const SoftwareTexture& Get(const Ref<Texture>& texture)
{
    return static_cast<const SoftwareTexture&>(*texture);
}

static bool IsResolving(StoreAction action)
{
    return action == StoreAction::MultisampleResolve || action == StoreAction::StoreAndMultisampleResolve;
}

// The level is tested first, so that GetLevelSize is asked only about levels that exist. The depth
// of a volume shrinks with the level: one of 8 planes has 2 left at level 2, so plane 2 fails
// there.
static bool HasPlace(const Ref<Texture>& texture, uint32_t level, uint32_t slice, uint32_t plane)
{
    return level < texture->GetMipmapLevelCount() && slice < Get(texture).GetSliceCount() &&
           plane < Get(texture).GetLevelSize(level).depth;
}

// Returns the first mistake as the end of a sentence, or null when there is none. Later tests
// build on earlier ones, so their order matters.
static const char* FindMistake(const RenderPassAttachment& target, uint32_t sampleCount)
{
    const bool isMemoryless = target.texture->GetStorageMode() == StorageMode::Memoryless;
    if (!(target.texture->GetUsage() & kTextureUsageRenderTarget))
        return "nobody may draw into it";
    if (!HasPlace(target.texture, target.level, target.slice, target.depthPlane))
        return "it has no such level, slice or plane";
    if (target.texture->GetSampleCount() != sampleCount)
        return "it has another sample count than the first target";
    if (isMemoryless && target.loadAction == LoadAction::Load)
        return "it is memoryless, so that there is nothing to load";
    // MultisampleResolve is left out on purpose: it writes to the resolve texture alone, so a
    // memoryless target can use it.
    if (isMemoryless &&
        (target.storeAction == StoreAction::Store || target.storeAction == StoreAction::StoreAndMultisampleResolve))
        return "it is memoryless and cannot be stored";
    if (IsResolving(target.storeAction) && !target.resolveTexture)
        return "it has no resolve texture";
    // From here on there is a resolve texture. It is checked even if the action does not resolve,
    // because an action that is still Unknown can be settled after this check.
    if (!target.resolveTexture)
        return nullptr;
    // Resolving goes from several samples to one in the same format, so a target with a single
    // sample has nothing to resolve.
    if (sampleCount == 1 || target.resolveTexture->GetSampleCount() != 1 ||
        target.resolveTexture->GetPixelFormat() != target.texture->GetPixelFormat())
        return "its resolve texture does not fit";
    if (!HasPlace(target.resolveTexture, target.resolveLevel, target.resolveSlice, target.resolveDepthPlane))
        return "its resolve texture has no such level, slice or plane";
    return nullptr;
}

bool CheckRenderPass(RenderPass& pass)
{
    bool isRight = true;
    uint32_t sampleCount = 0;
    pass.ForEachAttachment(
        [&](const RenderPassAttachment& target, const char* kind)
        {
            // The first target sets the number for all that follow: after one with 4 samples, one
            // with 1 is a mistake. Zero means that no target has been seen yet.
            sampleCount = sampleCount ? sampleCount : target.texture->GetSampleCount();
            const char* mistake = FindMistake(target, sampleCount);
            const PixelCodec& codec = Get(target.texture).GetCodec();
            // The kind begins with 'c' only for colours. Equal sides are the mistake: a depth
            // format as a colour target gives true == true, a colour format as the depth target
            // false == false.
            if (!mistake && (codec.HasDepth() || codec.HasStencil()) == (kind[0] == 'c'))
                mistake = "its format is for something else";
            if (mistake)
                Fault("render pass: %s target \"%s\": %s", kind, target.texture->label.c_str(), mistake);
            // Goes on after a mistake, so that one call reports the faults of all targets.
            isRight &= !mistake;
        });
    if (!sampleCount)
        Fault("render pass: it has no targets");
    return isRight && sampleCount;
}

Extent GetPassSize(RenderPass& pass)
{
    // Starts with the largest value so that the first target always replaces it; the pass must
    // therefore have one. Targets of 1920 x 1080 and 1024 x 2048 give 1024 x 1080, an area that
    // lies in both.
    Extent size = {~0u, ~0u, 1};
    pass.ForEachAttachment(
        [&](const RenderPassAttachment& target, const char*)
        {
            const Extent level = Get(target.texture).GetLevelSize(target.level);
            size = {std::min(size.width, level.width), std::min(size.height, level.height), 1};
        });
    return size;
}

/// Calls the function for each slice or plane that the pass draws into.
template <class Function>
static void ForEachLayer(const RenderPassDescriptor& pass, const RenderPassAttachment& target, const Function& function)
{
    // The layers of a volume are its planes, those of other textures their slices, so only one of
    // the two moves with i.
    const bool isVolume = target.texture->GetType() == TextureType::Type3D;
    // An array length of 0 means a pass without layers, which still has one image to draw into.
    for (uint32_t i = 0; i < std::max(pass.renderTargetArrayLength, 1u); ++i)
    {
        const uint32_t slice = target.slice + (isVolume ? 0 : i);
        const uint32_t plane = target.depthPlane + (isVolume ? i : 0);
        // Layers beyond the end are left out: with 6 slices, a first slice of 4 and a length of 6,
        // only slices 4 and 5 are visited. The function also gets i, so that a resolve can move
        // just as far from its own first slice.
        if (HasPlace(target.texture, target.level, slice, plane))
            function(i, slice, plane);
    }
}

/// Fills contents that the pass neither loads nor stores with a pattern, so that one sees when somebody relies on them.
static void Spoil(const RenderPassDescriptor& pass, const RenderPassAttachment& target, PixelPart part)
{
    constexpr Color kGarish = {1, 0, 1, 1};
    ForEachLayer(pass, target,
                 [&](uint32_t, uint32_t slice, uint32_t plane)
                 { ClearImage(Get(target.texture), part, target.level, slice, plane, kGarish); });
}

static void Load(const RenderPassDescriptor& pass, const RenderPassAttachment& target, PixelPart part,
                 const Color& color)
{
    // For LoadAction::Load neither branch applies, and the contents stay as they are in memory.
    if (target.texture && target.loadAction == LoadAction::Clear)
        ForEachLayer(pass, target,
                     [&](uint32_t, uint32_t slice, uint32_t plane)
                     { ClearImage(Get(target.texture), part, target.level, slice, plane, color); });
    else if (target.texture && target.loadAction == LoadAction::DontCare)
        Spoil(pass, target, part);
}

void LoadTargets(const RenderPassDescriptor& pass)
{
    for (const ColorAttachment& color : pass.colorAttachments)
        Load(pass, color, PixelPart::ColorOrDepth, color.clearColor);
    // ClearImage takes a colour for each part, so depth and stencil values travel in its first
    // component.
    Load(pass, pass.depthAttachment, PixelPart::ColorOrDepth, {pass.depthAttachment.clearDepth});
    // Depth and stencil are cleared separately by part, so that a texture with both can have a
    // different load action for each.
    Load(pass, pass.stencilAttachment, PixelPart::Stencil, {double(pass.stencilAttachment.clearStencil)});
}

static void Store(const RenderPassDescriptor& pass, const RenderPassAttachment& target, PixelPart part)
{
    if (!target.texture)
        return;
    const SoftwareTexture& texture = Get(target.texture);
    // Resolving must come before the spoiling below, which would overwrite the samples that it
    // reads.
    if (IsResolving(target.storeAction))
        ForEachLayer(pass, target,
                     [&](uint32_t layer, uint32_t slice, uint32_t plane)
                     {
                         const bool isVolume = target.resolveTexture->GetType() == TextureType::Type3D;
                         // Source and destination advance together, each from its own start and in
                         // its own way, slice or plane. With a target slice of 2 and a resolve
                         // slice of 0, layer 1 goes from slice 3 to slice 1.
                         const uint32_t toSlice = target.resolveSlice + (isVolume ? 0 : layer);
                         const uint32_t toPlane = target.resolveDepthPlane + (isVolume ? layer : 0);
                         const SoftwareTexture& resolved = Get(target.resolveTexture);
                         if (!HasPlace(target.resolveTexture, target.resolveLevel, toSlice, toPlane))
                             return;
                         const Extent from = texture.GetLevelSize(target.level);
                         const Extent to = resolved.GetLevelSize(target.resolveLevel);
                         // The two levels may differ in size, so only the area that both have is
                         // resolved.
                         ResolveImage(texture, texture.GetImage(target.level, slice, {0, 0, plane}), resolved,
                                      resolved.GetImage(target.resolveLevel, toSlice, {0, 0, toPlane}), part,
                                      {std::min(from.width, to.width), std::min(from.height, to.height)});
                     });
    // MultisampleResolve keeps just the resolved image, so the samples count as lost, as with
    // DontCare. A plain Store changes nothing here.
    if (target.storeAction == StoreAction::DontCare || target.storeAction == StoreAction::MultisampleResolve)
        Spoil(pass, target, part);
}

void StoreTargets(const RenderPassDescriptor& pass)
{
    for (const ColorAttachment& color : pass.colorAttachments)
        Store(pass, color, PixelPart::ColorOrDepth);
    Store(pass, pass.depthAttachment, PixelPart::ColorOrDepth);
    Store(pass, pass.stencilAttachment, PixelPart::Stencil);
}
} // namespace Host::Gpu
