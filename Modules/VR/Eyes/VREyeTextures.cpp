/*
 * Makes the textures for the eyes' pictures and moves those pictures on to the display and the
 * window. m_Sets holds the display's textures, one set per buffered frame. Where these don't suit
 * the cameras, the cameras draw into m_EngineSet instead and CopyToDeviceTextures converts the
 * result. SetLayoutAndSamples comes before CreateEyeTextures, and SelectFrame has to run before a
 * frame's pictures are used: it points m_CurrentSet at what is drawn into and m_DeviceSet at the
 * target of the copy, if there is one. Layouts are bit masks until a set is made, which then has a
 * single one.
 */
#include "Modules/VR/Eyes/VREyeTextures.h"

#include "Modules/VR/VRDevice.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>
#include <cmath>
#include <utility>

static ProfilerMarker s_BlitDepth("XR.BlitDepth", kProfilerVr);

static uint32_t GetFlag(RenderTextureFlags flag, bool isSet)
{
    return isSet ? flag : 0U;
}

// Halves go up: a width of 1001 at scale 1.5 is 1501.5 and becomes 1502.
static int32_t RoundSize(float size)
{
    return int32_t(std::floor(size + 0.5F));
}

void VREyeTextures::SetLayoutAndSamples(uint32_t preferredLayout, bool linearColorSpace, int32_t antiAliasing)
{
    m_PreferredLayout = preferredLayout;
    m_LinearColorSpace = linearColorSpace;
    // Zero or less would not be a valid sample count, so it becomes one sample.
    m_AntiAliasing = std::max(antiAliasing, 1);
}

// --- Making them ---

/// The layout that the display takes. It is the cameras' own if possible.
uint32_t VREyeTextures::GetEffectiveLayout() const
{
    const uint32_t supported = m_Desc.supportedLayouts;
    // More than one bit may remain here. CreateEyeTextureSet picks one of them.
    if (const uint32_t wanted = m_PreferredLayout & supported)
        return wanted;
    // With nothing in common, separate textures are preferred, then whatever the display supports.
    // The difference from m_PreferredLayout makes CreateEyeTextures copy through the engine's set.
    return supported & kVRLayoutSeparate ? uint32_t(kVRLayoutSeparate) : supported;
}

bool VREyeTextures::FitsMaxTextureSize(float renderScale) const
{
    const auto maximum = int64_t(GetGraphicsCaps().m_MaxTextureSize);
    return int64_t(m_Desc.width * renderScale) <= maximum && int64_t(m_Desc.height * renderScale) <= maximum;
}

// The textures of an earlier call must have been released, because CreateEyeTexture overwrites
// their pointers. On failure the textures made so far stay in their sets, where ReleaseEyeTextures
// finds them.
bool VREyeTextures::CreateEyeTextures(bool wantsDepth, bool sharesDepth, float renderScale)
{
    constexpr float kLeastScale = 0.01F, kGreatestScale = 10;
    // Stored before the tests below, which compare the clamped scale, as do the sizes of all
    // textures.
    m_RenderScale = std::clamp(renderScale, kLeastScale, kGreatestScale);
    // These surfaces belong to earlier textures. If kept, the first new set would be built on
    // them.
    std::ranges::fill(m_SharedColorSurface, nullptr);
    std::ranges::fill(m_SharedDepthSurface, nullptr);
    const uint32_t layout = GetEffectiveLayout();
    // A copy is needed if the layouts differ, if the display asks for it, or if its textures keep
    // their size while the scale isn't 1. With a width of 1000 and a scale of 1.5, the cameras
    // draw 1500 pixels and the copy shrinks them to 1000. A value that is already true stays true.
    m_CopyThroughEngine |= layout != m_PreferredLayout || (m_Desc.flags & kVREyeTexturesAlwaysCopied) ||
                           ((m_Desc.flags & kVREyeTexturesKeepSize) && !IsSameVRScale(m_RenderScale, 1));
    // Both may point into m_Sets, whose elements can move when it is resized. They stay null until
    // SelectFrame.
    m_CurrentSet = m_DeviceSet = nullptr;
    m_Sets.resize(m_Desc.setCount);

    TextureRequest request = {.isDevices = true,
                              .samples = m_CopyThroughEngine ? 1 : m_AntiAliasing,
                              .isSRGB = m_LinearColorSpace && !(m_Desc.flags & kVREyeTexturesNeverSRGB),
                              .wantsDepth = wantsDepth,
                              .sharesDepth = sharesDepth};
    bool isCreated = true;
    for (uint32_t i = 0; i < m_Sets.size() && isCreated; ++i)
        isCreated = CreateEyeTextureSet(m_Sets[i], layout, i, request);
    if (m_CopyThroughEngine && isCreated)
    {
        // The same request now describes the engine's set, which takes the cameras' own layout,
        // samples and colour space. Its wish for depth carries over.
        request.isDevices = false;
        request.samples = m_AntiAliasing;
        request.isSRGB = m_LinearColorSpace;
        isCreated = CreateEyeTextureSet(m_EngineSet, m_PreferredLayout, 0, request);
    }
    ClearEyeTextures();
    return isCreated;
}

bool VREyeTextures::CreateEyeTextureSet(VREyeTextureSet& set, uint32_t layout, uint32_t index,
                                        const TextureRequest& request)
{
    const char* const owner = request.isDevices ? "Device" : "Quarn";
    // Gives names such as RTDeviceEyeTextureLeft0, where the number is the index of the set.
    const auto create = [&](uint32_t eye, const char* kind)
    { return CreateEyeTexture(set, eye, core::Format("RT%sEyeTexture%s%d", owner, kind, index).c_str(), request); };
    // Keeps the lowest set bit: 0b110 becomes 0b010. Zero stays zero and ends in the default case.
    set.layout = layout & -layout; // the first layout that both know
    switch (set.layout)
    {
    case kVRLayoutSeparate:
        return create(0, "Left") && create(1, "Right");
    case kVRLayoutDoubleWide:
        return create(0, "DoubleWide");
    case kVRLayoutArray:
        return create(0, "Array");
    // No texture is made for the frame buffer, and that counts as success. Code that uses a set
    // has to expect null textures with this layout.
    default:
        set.layout = kVRLayoutFrameBuffer;
        return true;
    }
}

bool VREyeTextures::CreateEyeTexture(VREyeTextureSet& set, uint32_t eye, const char* name,
                                     const TextureRequest& request)
{
    const bool keepsSize = request.isDevices && (m_Desc.flags & kVREyeTexturesKeepSize);
    const bool isArray = set.layout == kVRLayoutArray;
    // The display's textures go without depth if they merely receive a copy and nobody asked for
    // depth. The cameras then use the depth of the engine's set.
    const bool hasDepth = !(request.isDevices && m_CopyThroughEngine && !request.wantsDepth);

    RenderTextureDesc desc;
    desc.width = keepsSize ? int32_t(m_Desc.width) : GetScaledWidth();
    desc.height = keepsSize ? int32_t(m_Desc.height) : GetScaledHeight();
    // The sizes above are for one eye, so 1500 becomes 3000 when both share the width.
    if (set.layout == kVRLayoutDoubleWide)
        desc.width *= 2;
    desc.antiAliasing = request.samples;
    desc.colorFormat = GetColorFormat(request.isSRGB);
    desc.depthStencilFormat =
        hasDepth ? GetSupportedDepthStencilFormat(GetDepthStencilFormat(), kUsageRender, true) : kFormatNone;
    desc.vrUsage = set.layout == kVRLayoutSeparate ? kVRUsageOneEye : kVRUsageTwoEyes;
    desc.flags = kRTFlagEyeTexture | GetFlag(kRTFlagSRGB, request.isSRGB);
    if (isArray)
    {
        desc.dimension = kTexDim2DArray;
        desc.volumeDepth = 2;
    }
    auto* const texture = CreateEngineObject<RenderTexture>(kHiddenAndNeverSaved);
    set.eyeTexture[eye] = texture; // first, so that ReleaseEyeTextures finds it whatever happens
    texture->SetName(name);
    texture->SetRenderTextureDesc(desc);
    texture->SetAllocateWithVRDevice(request.isDevices, request.isDevices && request.wantsDepth);
    // Tested after the texture is stored in its set, so a refusal leaves an object without
    // surfaces for ReleaseEyeTextures to delete.
    if (!FitsMaxTextureSize(m_RenderScale))
        return false;
    if (!request.isDevices)
        return texture->Create();
    // The shared surfaces are null for the first set, which therefore gets its own. Later sets
    // receive those that the lines below have kept.
    if (!texture->CreateSurfaces(m_SharedColorSurface[eye], m_SharedDepthSurface[eye], true))
        return false;
    // All sets share the memory of their samples. Only the textures into which these are resolved differ.
    if (!GetGraphicsCaps().m_HasMultiSampleAutoResolve && request.samples >= 2 && !m_SharedColorSurface[eye])
        m_SharedColorSurface[eye] = texture->GetColorSurface();
    // Depth is shared only on request. The first set's surface for this eye then serves all later
    // sets.
    if (request.sharesDepth && !m_SharedDepthSurface[eye])
        m_SharedDepthSurface[eye] = texture->GetDepthSurface();
    return true;
}

template <class Function>
void VREyeTextures::ForEachTexture(Function function)
{
    // The function gets a reference to the set's own pointer, which lets ReleaseEyeTextures clear
    // it. Null entries, such as the second eye of a shared texture, are skipped.
    const auto visit = [&](VREyeTextureSet& set)
    {
        for (RenderTexture*& texture : set.eyeTexture)
            if (texture)
                function(texture);
    };
    if (m_CopyThroughEngine)
        visit(m_EngineSet);
    for (VREyeTextureSet& set : m_Sets)
        visit(set);
}

bool VREyeTextures::ReleaseEyeTextures()
{
    bool isReleased = false;
    ForEachTexture(
        [&](RenderTexture*& texture)
        {
            // Before the first deletion, and only then, the active target is reset, so that no
            // texture is deleted while it is being drawn into. The same flag tells the caller
            // whether there was anything to release.
            if (!std::exchange(isReleased, true))
                RenderTexture::SetActive(nullptr, 0, -1, 0, kSetTargetForce);
            DeleteObjectInternal(std::exchange(texture, nullptr));
        });
    return isReleased;
}

void VREyeTextures::ClearEyeTextures()
{
    ForEachTexture(&ClearEyeTexture);
}

// --- Descriptions ---

int32_t VREyeTextures::GetScaledWidth() const
{
    return RoundSize(float(m_Desc.width) * m_RenderScale);
}

int32_t VREyeTextures::GetScaledHeight() const
{
    return RoundSize(float(m_Desc.height) * m_RenderScale);
}

GraphicsFormat VREyeTextures::GetColorFormat(bool isSRGB) const
{
    return GetGraphicsFormatForRenderTextureFormat(RenderTextureFormat(m_Desc.colorFormat), isSRGB);
}

GraphicsFormat VREyeTextures::GetDepthStencilFormat() const
{
    enum DepthFormatKey
    {
        kDefault,
        kDefaultToo,
        k16Bits,
        kNoDepth
    };
    switch (m_Desc.depthFormatKey)
    {
    case k16Bits:
        return kFormatD16_UNorm;
    case kNoDepth:
        return kFormatNone;
    // Stands above the default keys so that an unknown key, such as 7, is logged and then falls
    // through to their format. The message comes back with each call, as nothing remembers it.
    default:
        LogError("The assigned VR depth buffer format is invalid.  Defaulting to the default depth stencil format.");
        [[fallthrough]];
    case kDefault:
    case kDefaultToo:
        return GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
    }
}

RenderTextureDesc VREyeTextures::GetEyeTextureDesc() const
{
    // A size of -1 asks for the eye's full scaled size.
    return BuildRenderTextureDesc(-1, -1, GetColorFormat(m_LinearColorSpace), GetDepthStencilFormat(),
                                  m_PreferredLayout);
}

// With several bits set, an array wins over a double-wide texture and that over separate ones.
// Without a known bit the description keeps its defaults. Doubling the width is left to the
// caller.
static void ApplyLayout(RenderTextureDesc& desc, uint32_t layout)
{
    if (layout & kVRLayoutArray)
    {
        desc.vrUsage = kVRUsageTwoEyes;
        desc.volumeDepth = 2;
        desc.dimension = kTexDim2DArray;
    }
    else if (layout & kVRLayoutDoubleWide)
        desc.vrUsage = kVRUsageTwoEyes;
    else if (layout & kVRLayoutSeparate)
        desc.vrUsage = kVRUsageOneEye;
}

RenderTextureDesc VREyeTextures::BuildRenderTextureDesc(int32_t width, int32_t height, GraphicsFormat color,
                                                        GraphicsFormat depth, uint32_t layout) const
{
    RenderTextureDesc desc;
    // A negative size is a divisor of the scaled one: at 1500 pixels, -1 gives 1500 and -2 gives
    // 750. The division drops any remainder.
    desc.width = width < 0 ? GetScaledWidth() / -width : width;
    desc.height = height < 0 ? GetScaledHeight() / -height : height;
    ApplyLayout(desc, layout);
    // Doubles only if ApplyLayout didn't choose the array, whose slices have one eye's width. A
    // width given by the caller is doubled too, so it has to be that of one eye.
    if ((layout & (kVRLayoutArray | kVRLayoutDoubleWide)) == kVRLayoutDoubleWide)
        desc.width *= 2;
    // Flipping is allowed only for textures described while a camera renders.
    desc.flags = kRTFlagEyeTexture | GetFlag(kRTFlagSRGB, m_LinearColorSpace) |
                 GetFlag(kRTFlagAllowVerticalFlip, GetRenderManager().IsInsideRender());
    desc.colorFormat = color;
    desc.depthStencilFormat = depth;
    return desc;
}

RenderTextureDesc VREyeTextures::BuildSizedTextureDesc(int32_t width, int32_t height) const
{
    RenderTextureDesc desc;
    // Sizes below 1 select the default, which has room for both eyes side by side: 3000 by 1500
    // for eyes of 1500 by 1500. The result is an ordinary texture, without the flags or layout of
    // an eye texture.
    desc.width = width < 1 ? GetScaledWidth() * 2 : width;
    desc.height = height < 1 ? GetScaledHeight() : height;
    desc.colorFormat = GetColorFormat(m_LinearColorSpace);
    desc.depthStencilFormat = GetDepthStencilFormat();
    if (m_LinearColorSpace)
        desc.flags |= kRTFlagSRGB;
    return desc;
}

// --- A frame ---

void VREyeTextures::SelectFrame(uint32_t frameIndex)
{
    if (m_Sets.empty())
        return;
    // The sets take turns: with three of them, frame 7 uses set 1.
    VREyeTextureSet* const set = &m_Sets[frameIndex % m_Sets.size()];
    m_CurrentSet = m_CopyThroughEngine ? &m_EngineSet : set;
    // Null tells CopyToDeviceTextures that the cameras draw straight into the display's textures
    // and nothing is left to copy.
    m_DeviceSet = m_CopyThroughEngine ? set : nullptr;
}

void VREyeTextures::ClearFrame()
{
    if (m_CurrentSet)
        std::ranges::for_each(m_CurrentSet->eyeTexture, &ClearEyeTexture);
}

RenderTexture* VREyeTextures::GetEyeTexture(uint32_t eye) const
{
    return m_CurrentSet ? m_CurrentSet->GetTexture(eye) : nullptr;
}

// Null before SelectFrame and also whenever no copy is made.
RenderTexture* VREyeTextures::GetDeviceEyeTexture(uint32_t eye) const
{
    return m_DeviceSet ? m_DeviceSet->GetTexture(eye) : nullptr;
}

void VREyeTextures::ResolveIntoEyeTextures(RenderTexture* left, RenderTexture* right)
{
    const auto resolve = [&](RenderTexture& source, uint32_t eye)
    {
        RenderTexture::SetActive(&source, 0, -1, -1, kSetTargetKeepViewport);
        source.ResolveAATo(GetEyeTexture(eye));
    };
    if (left)
        resolve(*left, 0);
    // If both eyes share a texture, the first resolve has already covered the right eye.
    if (right && right != left)
        resolve(*right, 1);
}

// --- Where an eye's picture lies ---

namespace
{
// One eye's share of a texture: a slice of an array, and a rectangle in fractions of the texture's
// size.
struct EyePicture
{
    RenderTexture* texture;
    int32_t slice;
    Rectf rect;

    bool IsSlice() const { return texture && texture->GetDimension() == kTexDim2DArray; }
};

EyePicture GetEyePicture(const VREyeTextureSet& set, uint32_t eye)
{
    // For the right eye, a double-wide texture gives (0.5, 0, 0.5, 1) in slice 0, an array gives
    // the whole of slice 1, and a separate texture gives all of itself.
    const bool isHalf = set.layout == kVRLayoutDoubleWide;
    return {set.GetTexture(eye), set.layout == kVRLayoutArray ? int32_t(eye) : 0,
            isHalf ? Rectf(0.5F * float(eye), 0, 0.5F, 1) : Rectf(0, 0, 1, 1)};
}

/// Tells plug-ins of the picture before it is passed on, if any of them asks for that.
void TellPluginsOfPicture(const VREyeTextureSet& set, uint32_t flags)
{
    constexpr int32_t kPluginsTakePictures = 32;
    if (!QueryRenderingExtensions(kPluginsTakePictures, kQueryAnyoneAgrees))
        return;
    // The render thread reads the records some frames later.
    static PluginMarkerData s_Records[16];
    // The 16 records are reused in turn, so a record must have been read before 16 more calls have
    // passed. With two calls a frame, that is eight frames. The counter may wrap around, since 16
    // divides its range.
    static uint32_t s_Next = 0;
    const RenderTexture* const texture = set.GetTexture(1);
    PluginMarkerData& record = s_Records[s_Next++ % std::size(s_Records)];
    record = {.texture = texture ? texture->GetTextureID() : kNoTextureID, .parameter = set.layout, .flags = flags};
    SendRenderingExtEventThroughDevice(&record);
}

void CopyPicture(const EyePicture& source, const Rectf& sourceRect, RenderTexture* destination,
                 const Rectf& destinationRect, int32_t destinationSlice)
{
    // A missing source is skipped, while a null destination is passed on and stands for the
    // window.
    if (source.texture)
        Graphics::BlitRegion({.source = source.texture,
                              .sourceRect = sourceRect,
                              .destination = destination,
                              .destinationRect = destinationRect,
                              .destinationSlice = destinationSlice},
                             source.IsSlice() ? kBlitMaterialFromArraySlice : kBlitMaterialCopy, source.slice);
}

void CopyDepth(const EyePicture& source, const EyePicture& destination)
{
    if (!source.texture || !destination.texture)
        return;
    const DeviceSample sample(*GetGfxDevice(), s_BlitDepth);
    // Adds 0 or 1 to the kind, so each depth kind must be followed directly by its multi-sample
    // variant in BlitMaterialKind.
    const bool hasSamples = source.texture->GetDescriptor().antiAliasing > 1;
    const uint32_t kind = source.IsSlice() ? kBlitMaterialFromArraySliceToDepth : kBlitMaterialToDepth;
    Graphics::BlitRegion({.source = source.texture,
                          .sourceRect = source.rect,
                          .destination = destination.texture,
                          .destinationRect = destination.rect,
                          .destinationSlice = destination.slice},
                         BlitMaterialKind(kind + hasSamples), source.slice);
}
} // namespace

void VREyeTextures::CopyDepthIntoEyeTextures(RenderTexture* left, RenderTexture* right)
{
    if (!left || !right || !m_CurrentSet)
        return;
    for (uint32_t eye = 0; eye < 2; ++eye)
    {
        const EyePicture destination = GetEyePicture(*m_CurrentSet, eye);
        const bool isShared = left == right;
        // A texture shared by both eyes is taken to be laid out like the destination, so slice and
        // rectangle are the same on both sides. Otherwise each eye's picture fills its own
        // texture.
        CopyDepth(isShared ? EyePicture{left, destination.slice, destination.rect}
                           : EyePicture{eye ? right : left, 0, Rectf(0, 0, 1, 1)},
                  destination);
    }
}

void VREyeTextures::CopyToDeviceTextures(bool copiesDepth)
{
    if (!m_DeviceSet)
        return;
    // Comes before the test of the layout, so plug-ins hear of the picture even when the display
    // draws from the frame buffer and nothing is copied.
    TellPluginsOfPicture(*m_DeviceSet, 0);
    if (m_DeviceSet->layout == kVRLayoutFrameBuffer)
        return;
    RenderTexture* const active = RenderTexture::GetActive();
    for (uint32_t eye = 0; eye < 2; ++eye)
    {
        const EyePicture source = GetEyePicture(m_EngineSet, eye);
        // The two rectangles do the conversion between layouts. From a double-wide set to separate
        // textures, the right eye goes from (0.5, 0, 0.5, 1) to (0, 0, 1, 1).
        const EyePicture destination = GetEyePicture(*m_DeviceSet, eye);
        CopyPicture(source, source.rect, destination.texture, destination.rect, destination.slice);
        if (copiesDepth)
            CopyDepth(source, destination);
    }
    RenderTexture::SetActive(active);
}

// --- The game's window ---

void FitMirrorRects(Rectf& source, const Vector2f& sourceSize, Rectf& destination, const Vector2f& destinationSize,
                    uint32_t mode)
{
    // With this mode the whole source stays visible and the destination shrinks, leaving bars. In
    // other modes the destination is filled and the source is cropped.
    constexpr uint32_t kLeavesRoom = 1;
    // Takes the same amount off both ends, so the rectangle keeps its centre.
    const auto shrink = [](float& start, float& size, float part)
    {
        start += size * (1 - part) * 0.5F;
        size *= part;
    };
    const float sourceAspect = source.width * sourceSize.x / (source.height * sourceSize.y);
    const float destinationAspect = destination.width * destinationSize.x / (destination.height * destinationSize.y);
    // For a source aspect of 1 and a destination aspect of 2, this is 0.5. Leaving room turns the
    // destination's width from 1 into 0.5, starting at 0.25; cropping does the same to the
    // source's height. Equal aspects give 1 and change nothing. Heights must not be zero.
    const float part = std::min(sourceAspect, destinationAspect) / std::max(sourceAspect, destinationAspect);
    const bool isNarrower = sourceAspect <= destinationAspect;
    if (mode == kLeavesRoom && isNarrower)
        shrink(destination.x, destination.width, part);
    else if (mode == kLeavesRoom)
        shrink(destination.y, destination.height, part);
    else if (isNarrower)
        shrink(source.y, source.height, part);
    else
        shrink(source.x, source.width, part);
}

// Needs a current set with textures, which MirrorToTarget has checked.
void VREyeTextures::DrawDistorted(const VRDeviceSDKTable& table)
{
    RenderTexture* const* const textures = m_CurrentSet->eyeTexture;
    RenderTexture* slices[2] = {};
    if (m_CurrentSet->layout == kVRLayoutArray) // which the shader can't read
        for (uint32_t eye = 0; eye < 2; ++eye)
        {
            // Each slice is copied into a flat temporary texture of one eye's size. It needs no
            // depth, since it is merely read.
            slices[eye] = RenderBufferManager::Get()->GetTempBuffer(GetScaledWidth(), GetScaledHeight(), kFormatNone,
                                                                    textures[0]->GetColorFormat());
            CopyPicture(GetEyePicture(*m_CurrentSet, eye), Rectf(0, 0, 1, 1), slices[eye], Rectf(0, 0, 1, 1), 0);
        }
    // The copies above draw into the slices, so the window has to be made the target again before
    // it is cleared.
    RenderTexture::SetActive(nullptr);
    GraphicsHelper::Clear(kGfxClearAll, ColorRGBAf::kClear, 1, 0);
    if (m_CurrentSet->layout == kVRLayoutDoubleWide)
    {
        m_Distortion.EnsureCombinedMesh(table);
        m_Distortion.DrawCombined(textures[0]);
    }
    else
    {
        m_Distortion.EnsureEyeMeshes(table);
        m_Distortion.DrawEyes(slices[0] ? slices[0] : textures[0], slices[1] ? slices[1] : textures[1], nullptr);
    }
    // Given back after the drawing, which still reads from them.
    for (RenderTexture* slice : slices)
        RenderBufferManager::Get()->ReleaseTempBuffer(slice);
}

void VREyeTextures::MirrorToTarget(const VRDeviceSDKTable& table, const Mirror& mirror, RenderTexture* target)
{
    if (!m_CurrentSet || m_CurrentSet->layout == kVRLayoutFrameBuffer)
        return;
    TellPluginsOfPicture(*m_CurrentSet, mirror.mode == kVRMirrorRightEye);
    // Distortion fills the window by itself, so the rectangles and the fit mode of the mirror play
    // no part.
    if (mirror.mode == kVRMirrorDistorted)
    {
        DrawDistorted(table);
        return;
    }

    const ScreenManager& screen = GetScreenManager();
    const Vector2f targetSize = target ? Vector2f(float(target->GetDataWidth()), float(target->GetDataHeight()))
                                       : Vector2f(float(screen.GetWidth()), float(screen.GetHeight()));
    // The first texture's size serves for both eyes, as a set's textures share one description. In
    // a double-wide texture of 3000 by 1500, a source width of 0.5 gives 1500 pixels and so the
    // aspect of a single eye.
    const RenderTexture* const texture = m_CurrentSet->eyeTexture[0];
    const Vector2f sourceSize(float(texture->GetDataWidth()), float(texture->GetDataHeight()));
    const bool showsBoth = mirror.mode == kVRMirrorBothEyes || mirror.mode == kVRMirrorBothEyesWhole;
    // Works on copies of both rectangles, because FitMirrorRects changes them in place.
    const auto show = [&](uint32_t eye, Rectf place)
    {
        Rectf part = mirror.sourceRects[eye];
        FitMirrorRects(part, sourceSize, place, targetSize, mirror.fitMode);
        CopyPicture(GetEyePicture(*m_CurrentSet, eye), part, target, place, 0);
    };
    // Each eye is fitted into its own half of the target. Otherwise one eye gets the whole of it:
    // the left if the mode names it, the right for any other mode.
    if (showsBoth)
    {
        show(0, Rectf(0, 0, 0.5F, 1));
        show(1, Rectf(0.5F, 0, 0.5F, 1));
    }
    else
        show(mirror.mode == kVRMirrorLeftEye ? 0 : 1, Rectf(0, 0, 1, 1));
}

// --- Surfaces ---

bool VREyeTextures::RegisterRenderSurface(const RenderSurfaceBase& surface, SurfacePlace& place)
{
    // Finds the display's texture to which a surface belongs, by either of its texture IDs, and
    // stores the surface's address. The surface must therefore stay where it is for as long as
    // FindRenderSurface is to recognise it. The engine's own set isn't searched, and place is
    // written only on success.
    for (uint32_t i = 0; i < m_Sets.size(); ++i)
        for (uint32_t eye = 0; eye < 2; ++eye)
        {
            VREyeTextureSet& set = m_Sets[i];
            const RenderTexture* const texture = set.eyeTexture[eye];
            if (!texture || surface.textureID == kNoTextureID ||
                (texture->GetTextureID() != surface.textureID && texture->GetSecondaryTextureID() != surface.textureID))
                continue;
            (surface.isColor ? set.colorSurface : set.depthSurface)[eye] = &surface;
            place = {eye, i};
            return true;
        }
    return false;
}

bool VREyeTextures::FindRenderSurface(const RenderSurfaceBase& surface, SurfacePlace& place) const
{
    // Compares addresses rather than texture IDs, so a copy of a registered surface isn't found.
    // The first match wins, and place is left alone if there is none.
    for (uint32_t i = 0; i < m_Sets.size(); ++i)
        for (uint32_t eye = 0; eye < 2; ++eye)
            if (m_Sets[i].colorSurface[eye] == &surface || m_Sets[i].depthSurface[eye] == &surface)
            {
                place = {eye, i};
                return true;
            }
    return false;
}
