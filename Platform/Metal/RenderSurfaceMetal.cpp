/*
 * Makes, replaces and releases the textures of the device's render surfaces and tracks what passes
 * leave in them. For the device, CreateSurfaceTextures settles the stored format, releases the old
 * textures and builds new ones from one descriptor. For windows, SetupSurfaceFromDescription and
 * MakeProxySurface create no textures and only fill in the record; PickUpDrawableTexture puts in
 * the drawable when it is needed. kSurfaceCreateFailed marks a record that is to have no textures.
 * Heaps outlive the textures, so a surface that is rescaled can reuse its memory.
 */
#include "Platform/Metal/RenderSurfaceMetal.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/QuarnDisplaySurfaceMTL.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Platform/Metal/Resources/MetalTextureUpload.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"

#include <algorithm>

namespace
{
bool HasFlags(const RenderSurfaceMetal& surface, uint32_t flags)
{
    return (surface.flags & flags) == flags;
}

/// Leaves out the sRGB curve if the surface can't have it.
GraphicsFormat ChooseColorFormat(const RenderSurfaceMetal& surface, GraphicsFormat format)
{
    // Shader writes to sRGB textures need Apple GPU family 2. On family 1 a surface with both the
    // sRGB and the random write flag gets the linear format; without random write it keeps the
    // curve.
    const bool canWriteSRGB = GetMetalCaps().appleGPUFamily >= 2;
    const bool isSRGB =
        HasFlags(surface, kSurfaceCreateSRGB) && (canWriteSRGB || !HasFlags(surface, kSurfaceCreateRandomWrite));
    return isSRGB ? format : GetLinearFormat(format);
}

Gpu::TextureDescriptor MakeSurfaceTextureDescriptor(const RenderSurfaceMetal& surface, Gpu::PixelFormat format,
                                                    uint32_t width, uint32_t height)
{
    MetalTextureSize size;
    size.dimension = surface.dimension;
    size.width = width ? width : surface.width;
    size.height = height ? height : surface.height;
    // The depth of a cube array counts faces, the texture's size counts cubes: a depth of 12 makes
    // 2 cubes.
    size.depth = surface.dimension == kTexDimCubeArray ? surface.depth / 6 : surface.depth;
    size.samples = surface.KeepsOnlyResolved() ? 1 : surface.samples;
    if (HasFlags(surface, kSurfaceCreateMipmap))
        size.mipCount = uint32_t(CalculateMipMapCount3D(int(size.width), int(size.height),
                                                        surface.dimension == kTexDim3D ? surface.depth : 1));

    // Shared storage is for colour textures of one sample on Apple GPUs, where processor and GPU
    // use the same memory. Depth, multisampled and dynamically scaled textures start out private.
    const bool isSharedMemory = surface.isColor && !HasFlags(surface, kSurfaceCreateDynamicallyScaled) &&
                                size.samples < 2 && GetMetalCaps().isAppleGpu;
    Gpu::TextureDescriptor descriptor =
        MakeTextureDescriptor(size, format, Gpu::kTextureUsageShaderRead | Gpu::kTextureUsageRenderTarget,
                              isSharedMemory ? Gpu::kStorageModeShared : Gpu::kStorageModePrivate);
    if (HasFlags(surface, kSurfaceCreateRandomWrite))
        descriptor.usage |= Gpu::kTextureUsageShaderWrite;
    if (HasFlags(surface, kSurfaceCreateFormatViews))
        descriptor.usage |= Gpu::kTextureUsagePixelFormatView;
    // Replaces the storage chosen above. The flag is only a wish: without the capability or the
    // system level the texture keeps its real storage, and nothing reports it.
    if (GetGraphicsCaps().m_HasMemorylessTargets && HasFlags(surface, kSurfaceCreateMemoryless) &&
        GetMetalCaps().systemVersionLevel >= kMetalSystem11)
        descriptor.resourceOptions = Gpu::kStorageModeMemoryless;
    return descriptor;
}

/// Makes a heap for textures that are made again and again in the same place. Returns null when they need none.
Gpu::Ref<Gpu::Heap> CreateSurfaceHeap(const Gpu::TextureDescriptor& descriptor)
{
    // Only private textures get a heap, and shared ones where isNotSimulator is set. The heap has
    // the size of one texture of this descriptor, so the first texture limits how large the later
    // ones in it can be.
    const MetalCaps& caps = GetMetalCaps();
    const Gpu::StorageMode storage = Gpu::GetStorageMode(descriptor.resourceOptions);
    if (!caps.supportsHeaps ||
        (storage != Gpu::StorageMode::Private && (storage != Gpu::StorageMode::Shared || !caps.isNotSimulator)))
        return {};
    const Gpu::HazardTrackingMode tracking = caps.systemVersionLevel >= kMetalSystem10_15
                                                 ? Gpu::HazardTrackingMode::Tracked
                                                 : Gpu::HazardTrackingMode::Default;
    return GetMetalDevice()->NewHeap({Gpu::HeapType::Automatic,
                                      GetMetalDevice()->GetHeapTextureSizeAndAlign(descriptor).size,
                                      Gpu::MakeResourceOptions(storage, Gpu::CpuCacheMode::Default, tracking)});
}

/// A head-mounted display may bring the texture of a surface that it shows. Its textures have one sample. Null: it has
/// none.
Gpu::Texture* TakeTextureOfDisplay(const RenderSurfaceMetal& surface, const Gpu::TextureDescriptor& descriptor)
{
    // The sample count is the descriptor's, not the surface's. With several samples the main
    // texture is therefore the device's own, and the display is asked for the resolve texture
    // instead.
    VRDeviceInterface* const display =
        HasFlags(surface, kSurfaceCreateStorageFromXR) && descriptor.sampleCount < 2 ? GetVRDeviceInterface() : nullptr;
    void* texture = nullptr;
    if (display)
        display->CreateEyeTextureResources(uint64_t(uintptr_t(GetMetalDevice())), &surface, nullptr, &texture, nullptr,
                                           nullptr);
    return static_cast<Gpu::Texture*>(texture);
}

/// The heap of a surface that is scaled is made with its first texture.
Gpu::Ref<Gpu::Texture> CreateSurfaceTexture(const RenderSurfaceMetal& surface, const Gpu::TextureDescriptor& descriptor,
                                            Gpu::Ref<Gpu::Heap>& heap)
{
    if (Gpu::Texture* const given = TakeTextureOfDisplay(surface, descriptor))
        return given;
    if (HasFlags(surface, kSurfaceCreateDynamicallyScaled))
    {
        // The caller passes surface.heap or surface.resolveHeap, so the heap stays in the record
        // for the next size. There are two because both textures are in use at the same time.
        if (!heap)
            heap = CreateSurfaceHeap(descriptor);
        // The heap can be too small, for example when the surface was first made at half its width
        // and now needs all of it. The texture then comes from the device.
        if (const Gpu::Ref<Gpu::Texture> texture = heap ? heap->NewTexture(descriptor) : nullptr)
        {
            texture->MakeAliasable(); // the next one takes its place
            return texture;
        }
    }
    return GetMetalDevice()->NewTexture(descriptor);
}

// The descriptor is a copy, so dropping the mip levels here leaves them in the caller's for the
// resolve texture. Metal allows a multisampled texture only one level.
void CreateSurfaceMainTexture(RenderSurfaceMetal& surface, Gpu::TextureDescriptor descriptor)
{
    if (descriptor.sampleCount > 1)
        descriptor.mipmapLevelCount = 1; // the resolve texture has them
    surface.texture = CreateSurfaceTexture(surface, descriptor, surface.heap);
    if (surface.texture && surface.textureID != kNoTextureID && !surface.isBackBuffer)
        SetTexture(surface.textureID, surface.texture);
}

void CreateResolveTexture(RenderSurfaceMetal& surface, Gpu::TextureDescriptor descriptor)
{
    descriptor.sampleCount = 1;
    descriptor.type = surface.dimension == kTexDim2D ? Gpu::TextureType::Type2D : Gpu::TextureType::Type2DArray;
    // Memoryless contents end with the pass. The samples may go, but the resolved pixels have to
    // outlast it, so they get private storage.
    if (Gpu::GetStorageMode(descriptor.resourceOptions) == Gpu::StorageMode::Memoryless)
        descriptor.resourceOptions = Gpu::kStorageModePrivate;
    surface.resolveTexture = CreateSurfaceTexture(surface, descriptor, surface.resolveHeap);
    if (!surface.resolveTexture)
        return;
    if (surface.texture && !surface.texture->label.empty())
        surface.resolveTexture->label = surface.texture->label + " resolved";
    if (surface.textureID != kNoTextureID)
        SetSecondaryTexture(surface.textureID, surface.resolveTexture);
}

void CreateColorSurfaceTextures(RenderSurfaceMetal& surface, uint32_t width, uint32_t height)
{
    const Gpu::TextureDescriptor descriptor =
        MakeSurfaceTextureDescriptor(surface, GetMetalPixelFormat(surface.storedFormat), width, height);
    CreateSurfaceMainTexture(surface, descriptor);
    if (surface.samples > 1)
        CreateResolveTexture(surface, descriptor);
}

// With depth resolve, a multisampled surface gets a resolve texture beside its samples, unless it
// is never resolved. Without it, the last call changes the textures only if KeepsOnlyResolved
// holds: it then replaces those made here by a single resolve texture.
void CreateDepthSurfaceTextures(RenderSurfaceMetal& surface, uint32_t width, uint32_t height)
{
    const Gpu::PixelFormat format = GetMetalPixelFormat(surface.storedFormat);
    const bool isResolvable = GetMetalCaps().supportsDepthResolve;
    const bool isResolved = surface.samples > 1 && !HasFlags(surface, kSurfaceCreateNeverResolve);
    const Gpu::TextureDescriptor descriptor = MakeSurfaceTextureDescriptor(surface, format, width, height);
    CreateSurfaceMainTexture(surface, descriptor);
    if (isResolved && isResolvable)
        CreateResolveTexture(surface, descriptor);
    if (MetalFormatHasStencil(format))
    {
        surface.stencilTexture = surface.texture;
        surface.stencilResolveTexture = surface.resolveTexture;
    }
    if (!isResolvable && !HasFlags(surface, kSurfaceCreateNeverResolve))
        EnsureDepthResolveTexture(surface, surface.storedFormat);
}
} // namespace

// --- Textures ---

bool CreateSurfaceTextures(RenderSurfaceMetal& surface, GraphicsFormat format, uint32_t width, uint32_t height)
{
    surface.storedFormat = surface.isColor ? ChooseColorFormat(surface, format) : format;
    if (!surface.isColor && surface.dimension == kTexDim3D)
        surface.dimension = kTexDim2D;
    if (!surface.HasTextures())
        return true;
    // Comes before the creation so that a display gets its old texture back before it is asked for
    // another.
    ReleaseSurfaceTextures(surface);
    if (surface.isColor)
        CreateColorSurfaceTextures(surface, width, height);
    else
        CreateDepthSurfaceTextures(surface, width, height);
    // Either one will do: a depth surface that keeps only its resolved pixels has no main texture.
    return surface.texture || surface.resolveTexture;
}

void ReleaseSurfaceTextures(RenderSurfaceMetal& surface)
{
    // The display is told while the record still holds its textures, so this has to precede the
    // line that sets them to null. Without a main texture the display isn't called, so a second
    // release doesn't reach it.
    if (VRDeviceInterface* const display =
            HasFlags(surface, kSurfaceCreateStorageFromXR) && surface.texture ? GetVRDeviceInterface() : nullptr)
        display->DestroyEyeTextureResources(nullptr, &surface);
    surface.texture = surface.resolveTexture = surface.stencilTexture = surface.stencilResolveTexture = nullptr;
}

// When KeepsOnlyResolved holds, this leaves the surface with a resolve texture of one sample and
// no main texture. Otherwise only the stored format and a 3D dimension change.
void EnsureDepthResolveTexture(RenderSurfaceMetal& surface, GraphicsFormat format)
{
    surface.storedFormat = format;
    if (surface.dimension == kTexDim3D)
        surface.dimension = kTexDim2D;
    if (!surface.KeepsOnlyResolved() || !surface.HasTextures())
        return;
    // Copied before the release, which drops the surface's hold on the texture that has the label.
    const std::string label = surface.texture ? surface.texture->label : std::string();
    ReleaseSurfaceTextures(surface);
    const Gpu::PixelFormat metalFormat = GetMetalPixelFormat(format);
    surface.resolveTexture = GetMetalDevice()->NewTexture(MakeSurfaceTextureDescriptor(surface, metalFormat, 0, 0));
    if (surface.resolveTexture)
        surface.resolveTexture->label = label;
    if (MetalFormatHasStencil(metalFormat))
        surface.stencilResolveTexture = surface.resolveTexture;
}

// Takes the drawable once: displaySurface is then null, and later calls return at once until it is
// set again. When no drawable comes, the pointer stays and the next call tries again.
void PickUpDrawableTexture(RenderSurfaceMetal& surface)
{
    if (!surface.displaySurface || s_DisplayLinkBlit)
        return;
    // With several samples the drawable becomes the resolve texture, since it has one sample a
    // pixel, and the samples stay in the surface's own texture.
    Gpu::Texture* const drawable = surface.displaySurface->AcquireDrawableTexture();
    if (!drawable)
        return;
    (surface.resolveTexture ? surface.resolveTexture : surface.texture) = drawable;
    surface.displaySurface = nullptr;
    if (surface.textureID != kNoTextureID)
        SetTexturePair(surface.textureID, surface.texture, surface.resolveTexture);
}

Gpu::PixelFormat GetSurfaceMetalPixelFormat(const RenderSurfaceMetal* surface)
{
    if (!surface || !surface->HasTextures())
        return Gpu::PixelFormat::Invalid;
    if (surface->texture)
        return surface->texture->GetPixelFormat();
    return surface->KeepsOnlyResolved() && surface->resolveTexture ? surface->resolveTexture->GetPixelFormat()
                                                                   : Gpu::PixelFormat::Invalid;
}

// --- Samples ---

uint32_t ClampSampleCount(uint32_t count)
{
    // 0 becomes 1 and 16 becomes 8. Every Metal device has 4 samples, so 4 stands in for a count
    // that the device lacks: 8 can fall to 4, and 3 can rise to 4.
    constexpr uint32_t kMost = 8;
    constexpr uint32_t kEverywhere = 4;
    count = std::clamp(count, 1U, kMost);
    return GetMetalDevice()->SupportsTextureSampleCount(count) ? count : kEverywhere;
}

uint32_t GetEffectiveSampleCount(TextureDimension dimension, uint32_t count)
{
    const bool canHaveSamples =
        dimension == kTexDim2D || (dimension == kTexDim2DArray && GetMetalCaps().supportsMultisampledArrayTextures);
    // A count below 2 asks for no MSAA and passes without an error, while a cube texture with 4
    // samples is logged and gets 1.
    if (canHaveSamples || count < 2)
        return ClampSampleCount(count);
    LogError("MSAA is not supported for %s textures", GetTextureDimensionName(dimension));
    return 1;
}

void ResetDiscardFlagsOnTargetChange(const RenderTargetSetup& setup, const RenderTargetSetup& previous, bool force)
{
    // Targets are compared place by place: a surface that moves from colour 0 to colour 1 counts
    // as new and loses its flags, which ends KeepsOnlyResolved. Single-sampled surfaces keep
    // theirs even with force.
    const auto reset = [force](RenderSurfaceBase* surface, const RenderSurfaceBase* before)
    {
        if (surface && surface->samples > 1 && (force || surface != before))
            GetMetal(surface)->discardFlags = 0;
    };
    for (uint32_t i = 0; i < setup.colorCount; ++i)
        reset(setup.color[i], previous.color[i]);
    reset(setup.depth, previous.depth);
}

void RecordStoreContentsState(MetalContentsState& state, Gpu::StoreAction action)
{
    switch (action)
    {
    case Gpu::StoreAction::DontCare:
        state = MetalContentsState::Undefined;
        break;
    case Gpu::StoreAction::MultisampleResolve:
        state = MetalContentsState::OnlyResolved;
        break;
    case Gpu::StoreAction::Store:
    case Gpu::StoreAction::StoreAndMultisampleResolve:
        state = MetalContentsState::Valid;
        break;
    case Gpu::StoreAction::Unknown:
        break;
    }
}

void CheckLoadContentsState(MetalContentsState& state, Gpu::LoadAction action)
{
    // Loading samples that were only resolved leaves the state as it is, so the warning comes
    // again with each load until a clear, a DontCare or a store changes it. Loading undefined
    // contents gives no warning.
    if (action == Gpu::LoadAction::DontCare)
        state = MetalContentsState::Undefined;
    else if (action == Gpu::LoadAction::Clear)
        state = MetalContentsState::Valid;
    else if (state == MetalContentsState::OnlyResolved)
        LogWarning("Attempt to load AA-ed RT contents after it was resolved without storing.\n"
                   "Either RenderBufferStoreAction.Resolve was used when RenderBufferStoreAction.StoreAndResolve "
                   "should be used instead, or RenderBufferStoreAction.StoreAndResolve is not supported at all (for "
                   "example on very old GPU/iOS).\n"
                   "If you wish to support older devices, it is advised to disable MSAA on them (they are too slow for "
                   "this anyway).\n"
                   "For further information search MTLStoreActionStoreAndMultisampleResolve and 'Combined MSAA store "
                   "and resolve action'.");
}

// --- Surfaces of windows ---

static void SetSurfaceSize(RenderSurfaceMetal& surface, const MetalSurfaceDescription& description)
{
    surface.width = surface.scaledWidth = uint16_t(description.width);
    surface.height = surface.scaledHeight = uint16_t(description.height);
    surface.isBackBuffer = description.isBackBuffer;
}

RenderSurfaceMetal* SetupSurfaceFromDescription(RenderSurfaceMetal* surface, bool isColor, TextureDimension dimension,
                                                TextureID textureID, Gpu::PixelFormat format, uint32_t flags,
                                                const MetalSurfaceDescription& description)
{
    if (!surface)
        surface = GetMetal(GetCurrentMetalDevice()->AllocRenderSurface(isColor));
    if (flags & kSurfaceCreateFailed)
    {
        MakeProxySurface(*surface, description);
        return surface;
    }
    // From here only the record is filled in. Textures that it already holds stay, and putting in
    // matching ones is left to the caller.
    SetSurfaceSize(*surface, description);
    surface->textureID = textureID;
    surface->flags = flags;
    surface->dimension = dimension;
    surface->format = GetGraphicsFormatFromMetal(format);
    surface->depth = uint16_t(description.depth);
    // The record can hold another count than the one asked for: 3 may become 4.
    surface->samples = uint8_t(GetEffectiveSampleCount(dimension, description.samples));
    surface->mipCount = 1;
    surface->loadAction = kGfxLoadDontCare;
    surface->storeAction = flags & kSurfaceCreateMemoryless ? kGfxStoreDontCare : kGfxStore;
    return surface;
}

RenderSurfaceMetal* AllocateProxySurface(bool isColor, const MetalSurfaceDescription& description)
{
    auto* const surface = GetMetal(GetCurrentMetalDevice()->AllocRenderSurface(isColor));
    MakeProxySurface(*surface, description);
    return surface;
}

void MakeProxySurface(RenderSurfaceMetal& surface, const MetalSurfaceDescription& description)
{
    // Has to come first: the release reads the XR flag, which the assignment to flags below wipes
    // out together with all others.
    ReleaseSurfaceTextures(surface);
    SetSurfaceSize(surface, description);
    surface.flags = kSurfaceCreateFailed;
}
