#include "Runtime/Camera/Blits/ImageEffects.h"

#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStack.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"
#include "Runtime/Modules/VRDeviceInterface.h"

#include <algorithm>
#include <utility>

static ProfilerMarker s_ImageEffects("Camera.ImageEffects", kProfilerRender);

/// Tells the device to keep no single samples of a target that is about to be drawn over as a whole. Null is the back
/// buffer.
static void KeepOnlyResolvedSamples(const RenderTexture* target)
{
    constexpr uint32_t kOnlyResolved = 4;
    GfxDevice& device = *GetGfxDevice();
    const RenderSurfaceHandle color = target ? target->GetColorSurface() : device.GetBackBufferColorSurface();
    const RenderSurfaceHandle depth = target ? target->GetDepthSurface() : device.GetBackBufferDepthSurface();
    if (!color || color->samples < 2)
        return;
    device.SetRenderSurfaceFlags(color, kOnlyResolved);
    if (depth)
        device.SetRenderSurfaceFlags(depth, kOnlyResolved);
}

/// All slices, unless the camera draws its eyes one after the other, and the display has a slice for each.
static int32_t GetSlices(const RenderTexture* target)
{
    if (!target || target->GetDimension() != kTexDim2DArray)
        return 0;
    const CameraStackState* const state = GetRenderManager().GetCurrentStackState();
    const Camera* const camera = state ? state->currentCamera : nullptr;
    return camera && state->stereoView.IsEyeTexture(target) ? GetSliceOfEye(*camera, target) : Graphics::kAllSlices;
}

static void CopyImage(const RenderTexture* source, RenderTexture* destination,
                      uint32_t flags = Graphics::kBlitSetsTarget)
{
    KeepOnlyResolvedSamples(destination);
    const Graphics::BlitOptions options = {.flags = flags, .destinationSlice = GetSlices(destination)};
    const bool isForOneEye = options.destinationSlice > 0 && source && source->GetDimension() == kTexDim2D;
    Material* const material = isForOneEye ? GetBlitMaterial(kBlitMaterialCopy) : nullptr;
    if (material) // BlitCopy wants a shader of its own for that, which games may lack
        Graphics::Blit(source, destination, *material, options);
    else
        Graphics::BlitCopy(source, destination, Graphics::kAllSlices, options);
}

/// Makes it the target for an image that comes from elsewhere. Without clearing the depth, something that nobody sees
/// might hide what an effect or a script draws over the image. The next draw into the target goes on in the same render
/// pass. Null is the back buffer.
static void ActivateWithClearDepth(RenderTexture* target)
{
    if (target && target->GetDescriptor().depthStencilFormat == kFormatNone)
        return;
    RenderTexture::SetActive(target, 0, -1, GetSlices(target));
    GetGfxDevice()->Clear(kGfxClearDepthStencil, ColorRGBAf::kClear, 1, 0);
}

/// The same, but the present target stays active.
static void ClearDepth(RenderTexture* target)
{
    const SavedRenderTargets saved(*GetGfxDevice());
    ActivateWithClearDepth(target);
    saved.Restore();
}

/// A camera in a part of a texture copies its image into that part.
static void CopyImageToPlace(const RenderTexture* source, RenderTexture* destination)
{
    const CameraStackState* state = GetRenderManager().GetCurrentStackState();
    if (!destination || !state || !state->IsLastCamera() || !state->currentCamera)
        return CopyImage(source, destination);
    GfxDevice& device = *GetGfxDevice();
    const RectInt viewport = device.GetViewport();
    device.SetViewport(state->currentCamera->GetPixelRectInt(Camera::kScaled));
    CopyImage(source, destination, Graphics::kBlitSetsTarget | Graphics::kBlitKeepsViewport);
    device.SetViewport(viewport);
}

// --- The effects, one after the other ---

namespace
{
/// The image on its way through the effects. What it borrows for that it gives back.
class EffectChain
{
public:
    explicit EffectChain(RenderTexture* source)
        : m_Source(source), m_IsHDR(source && IsIEEE754Format(source->GetColorFormat()))
    {
    }
    EffectChain(const EffectChain&) = delete;
    ~EffectChain() { RenderBufferManager::Get()->ReleaseTempBuffer(m_Borrowed); }

    RenderTexture* GetSource() const { return m_Source; }

    /// Returns null when it cannot be had. `wanting` is the filter that wants it to be like that.
    RenderTexture* GetTempLikeSource(const ImageFilter& wanting, bool keepsFormat)
    {
        const RenderTextureDesc screen = GetScreenDesc();
        RenderTextureDesc desc = m_Source ? m_Source->GetDescriptor() : screen;
        if (!keepsFormat)
            desc.colorFormat = screen.colorFormat;
        if (wanting.queue == ImageFilter::kAfterScaling)
            desc.flags &= ~kRTFlagDynamicallyScalable;
        return Borrow(desc);
    }
    /// Lends a texture as large as the camera's image is on the screen.
    RenderTexture* GetTempScreen()
    {
        RenderTextureDesc desc = GetScreenDesc();
        if (m_Source && m_Source->GetDimension() == kTexDim2DArray)
        {
            desc.dimension = kTexDim2DArray;
            desc.volumeDepth = m_Source->GetDescriptor().volumeDepth;
        }
        return Borrow(desc);
    }

    /// The image is in this texture from now on.
    void Continue(RenderTexture* borrowed)
    {
        RenderBufferManager::Get()->ReleaseTempBuffer(std::exchange(m_Borrowed, borrowed));
        m_Source = borrowed;
    }

    void Run(const ImageFilter& filter, const dynamic_array<ImageFilter>& present, RenderTexture* destination)
    {
        const DeviceSample sample(*GetGfxDevice(), s_ImageEffects);
        if (destination)
            destination->Create();
        // An effect may have switched another one off, or destroyed it.
        const bool isStillThere =
            std::any_of(present.begin(), present.end(),
                        [&](const ImageFilter& other)
                        { return other.component == filter.component && other.callback == filter.callback; });
        if (isStillThere)
            filter.callback(*filter.component, m_Source, destination);
        else
            CopyImage(m_Source, destination);
    }
    void TurnToLDR() { m_IsHDR = false; }

private:
    RenderTextureDesc GetScreenDesc() const
    {
        RenderTextureDesc desc;
        desc.width = desc.height = -1;
        desc.colorFormat = GetCameraTargetGraphicsFormat(m_IsHDR, false);
        desc.depthStencilFormat = kFormatNone;
        return desc;
    }
    static RenderTexture* Borrow(const RenderTextureDesc& desc)
    {
        RenderTexture* texture = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
        if (!texture)
            return nullptr;
        texture->SetName("ImageEffects Temp");
        ClearDepth(texture);
        return texture;
    }

    RenderTexture* m_Source;
    RenderTexture* m_Borrowed = nullptr; // the source, if it is borrowed
    bool m_IsHDR;
};
} // namespace

/// Scripts fill what they draw into. On the screen the camera's part is all that they reach.
static bool IsSharedWithOthers(const RenderTexture* destination)
{
    const bool isSliceOfEye =
        destination && destination->GetDimension() == kTexDim2DArray && GetSlices(destination) != Graphics::kAllSlices;
    if (isSliceOfEye)
        return true;
    const CameraStackState* state = GetRenderManager().GetCurrentStackState();
    return destination && state && state->currentCamera && destination == state->currentCamera->GetTargetTexture() &&
           !state->targetBuffers.IsWholeTarget();
}

static void RenderImageEffects(RenderTexture* source, RenderTexture* destination,
                               const dynamic_array<ImageFilter>& present)
{
    const DeviceSample sample(*GetGfxDevice(), s_ImageEffects);
    if (present.empty())
    {
        if (source != destination)
        {
            ActivateWithClearDepth(destination);
            CopyImageToPlace(source, destination);
        }
        return;
    }
    if (!source)
        return; // nobody can read the screen: a script has just added the first one, which waits for the next frame

    const dynamic_array<ImageFilter> filters(present, kMemTempAlloc); // scripts may change the list meanwhile
    EffectChain chain(source);
    if (filters[0].queue == ImageFilter::kAfterScaling && (source != destination || filters.size() > 1))
        if (RenderTexture* screen = chain.GetTempScreen())
        {
            CopyImage(source, screen);
            chain.Continue(screen);
        }
    for (size_t i = 0; i + 1 < filters.size(); ++i)
    {
        if (filters[i].transformsToLDR)
            chain.TurnToLDR();
        RenderTexture* next = chain.GetTempLikeSource(filters[i + 1], false);
        chain.Run(filters[i], present, next);
        chain.Continue(next);
    }
    const bool isShared = IsSharedWithOthers(destination);
    if (chain.GetSource() != destination && !isShared)
    {
        if (source != destination) // what the camera has drawn hides what an effect adds to it
            ClearDepth(destination);
        KeepOnlyResolvedSamples(destination);
        chain.Run(filters.back(), present, destination);
        return;
    }
    // No texture can be read while it is drawn into.
    RenderTexture* last = chain.GetTempLikeSource(filters.back(), true);
    chain.Run(filters.back(), present, last);
    chain.Continue(last);
    if (isShared)
        CopyImageToPlace(last, destination);
    else
        CopyImage(last, destination);
}

// --- Where they begin and end ---

namespace
{
struct ImagePlaces
{
    RenderTexture* source;
    RenderTexture* destination;
};
} // namespace

static ImagePlaces GetImagePlaces(CameraStackState& state)
{
    switch (state.targetMode)
    {
    case kTargetBackBuffer:
        return {nullptr, nullptr};
    case kTargetExplicit:
    {
        RenderTexture* target = state.targetBuffers.targetTexture;
        if (!target && !state.IsLastCamera())
            target = state.currentCamera->GetCurrentTargetTexture();
        return {target, target};
    }
    case kTargetIntermediate:
    {
        RenderTexture* intermediate = state.intermediateTarget.GetTexture(state.eyeIndex);
        return {intermediate, state.IsLastCamera() ? state.currentCamera->GetTargetTexture() : intermediate};
    }
    default:
        return {state.GetStereoTargetTexture(true), state.GetStereoTargetTexture(false)};
    }
}

RenderTexture* RenderOpaqueImageEffects(const ImageFilters& filters)
{
    CameraStackState& state = *GetRenderManager().GetCurrentStackState();
    RenderTexture* image = GetImagePlaces(state).source;
    RenderImageEffects(image, image, filters.GetAfterOpaque());
    return state.GetTargetTexture();
}

RenderTexture* RenderFinalImageEffects(const ImageFilters& filters)
{
    CameraStackState& state = *GetRenderManager().GetCurrentStackState();
    const ImagePlaces places = GetImagePlaces(state);
    if (places.source && places.destination)
        places.destination->SetFlipState(places.source->GetFlipState());
    RenderImageEffects(places.source, places.destination, filters.GetAfterEverything());
    if (!state.IsLastCamera())
        return state.GetTargetTexture();
    if (state.targetMode >= kTargetStereoIntermediate)
        return state.GetEyeTexture();
    return state.targetMode == kTargetBackBuffer ? nullptr : state.currentCamera->GetTargetTexture();
}

// --- What was there before ---

/// The camera's target apart from the intermediate texture; null for the screen.
static RenderTexture* GetRealTarget(const Camera& camera)
{
    const bool isRightEye = GetGfxDevice()->GetStereoActiveEye() == 1 << kStereoEyeRight;
    return camera.GetStereoEnabled() ? GetStereoView().eyeTextures[isRightEye] : camera.GetTargetTexture();
}

/// The same part with its edges between pixels of the texture, so that a copy of it is sharp.
static Rectf AlignToPixels(const Rectf& part, const RenderTexture& texture)
{
    const int width = texture.GetDataWidth(), height = texture.GetDataHeight();
    const RectInt pixels = GetPixelsOfPart(part, width, height);
    return Rectf(float(pixels.x) / float(width), float(pixels.y) / float(height), float(pixels.width) / float(width),
                 float(pixels.height) / float(height));
}

/// Copies an eye's half or slice of a texture that both share to the same part of another one.
static void CopyEye(const Camera& camera, StereoEye eye, const RenderTexture& source, RenderTexture& destination)
{
    const SinglePassStereo mode = camera.GetSinglePassStereoMode();
    const bool hasSlices = source.GetDimension() == kTexDim2DArray;
    Rectf from = camera.m_NormalizedViewPortRect, to = camera.GetNormalizedViewportRect(&destination, true);
    GetVRDeviceInterface()->GetEyeViewport(eye, mode, from);
    GetVRDeviceInterface()->GetEyeViewport(eye, mode, to);
    from = AlignToPixels(from, source);
    if (!GetGraphicsCaps().m_UVStartsAtBottom) // there, the eyes' textures begin with their highest row
        from = Rectf(from.x, 1 - from.y, from.width, -from.height);
    Graphics::BlitRegion({.source = &source,
                          .sourceRect = from,
                          .destination = &destination,
                          .destinationRect = to,
                          .destinationSlice = destination.GetDimension() == kTexDim2DArray ? int32_t(eye) : 0},
                         hasSlices ? kBlitMaterialFromArraySlice : kBlitMaterialCopy, int32_t(eye));
}

/// Copies what the camera sees from where it draws, on the screen or in a texture without slices. On some devices, most
/// textures are drawn into upside down, but not the screen and the eyes' textures.
static void CopyPicture(Camera& camera, RenderTexture* source, RenderTexture* destination)
{
    const RectInt rect = camera.GetPixelRectInt();

    const bool isFlipped = source && source->IsFlippedWhenActive();
    // Copies have one sample a pixel.
    const bool areAlike = source && destination->GetDescriptor().antiAliasing < 2 &&
                          source->GetColorFormat() == destination->GetColorFormat() &&
                          isFlipped == destination->IsFlippedWhenActive();
    RenderTexture* copy = areAlike ? destination
                                   : RenderBufferManager::Get()->GetTempBuffer(rect.width, rect.height, kFormatNone,
                                                                               destination->GetColorFormat());
    if (copy)
    {
        RenderTexture::SetActive(source);
        copy->GrabPixels(rect.x, rect.y, std::min(copy->GetDataWidth(), rect.width), rect.height);
    }
    if (copy && !areAlike)
    {
        if (!isFlipped)
            copy->SetTexelHeightSign(false);
        Graphics::BlitCopy(copy, destination);
        RenderBufferManager::Get()->ReleaseTempBuffer(copy);
    }
}

void CopyTargetIntoIntermediate(Camera& camera)
{
    RenderTexture* source = GetRealTarget(camera);
    RenderTexture* destination = camera.GetCurrentTargetTexture();
    if (!destination || destination == source)
        return;
    GfxDevice& device = *GetGfxDevice();
    RenderTexture* active = RenderTexture::GetActive();
    const RectInt viewport = device.GetViewport();
    const int32_t slice = GetSliceOfEye(camera, destination);
    if (source && camera.GetSinglePassStereoMode() != kSinglePassStereoNone)
        for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
            CopyEye(camera, eye, *source, *destination);
    else if (source && camera.GetStereoEnabled() && source->GetDimension() == kTexDim2DArray)
        CopyEye(camera, camera.GetStereoActiveEye(), *source, *destination);
    else
        CopyPicture(camera, source, destination);
    if (camera.m_ClearFlags == kCameraClearNothing)
    {
        RenderTexture::SetActive(destination, 0, -1, slice);
        device.Clear(kGfxClearDepthStencil, ColorRGBAf::kClear, 1, 0);
    }
    KeepOnlyResolvedSamples(active);
    RenderTexture::SetActive(active, 0, -1, slice);
    device.SetViewport(viewport);
}
