#include "Modules/VR/Eyes/VREyeTextures.h"
#include "Modules/VR/VRDevice.h"
#include "Runtime/Camera/CameraState.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>
#include <bit>
#include <cmath>

// The part of VRDevice that makes the eyes' textures, and says how large they are.

// --- What they are like ---

/// A width or height of 0 is the screen's, which has no scale.
static int32_t GetScaledSize(uint32_t size, float scale, int32_t screenSize)
{
    return size ? int32_t(std::floor(float(size) * scale + 0.5F)) : screenSize;
}

int32_t VRDevice::GetEyeTextureWidth()
{
    return GetScaledSize(m_SDK.eyeTextures.width, m_RenderScale, GetScreenManager().GetWidth());
}

int32_t VRDevice::GetEyeTextureHeight()
{
    return GetScaledSize(m_SDK.eyeTextures.height, m_RenderScale, GetScreenManager().GetHeight());
}

RenderTextureDesc VRDevice::GetStereoTextureDesc()
{
    if (m_EyeTextures)
        return m_EyeTextures->GetEyeTextureDesc();
    RenderTextureDesc desc;
    desc.width = GetEyeTextureWidth();
    desc.height = GetEyeTextureHeight();
    return desc;
}

RenderTextureDesc VRDevice::GetEyeTextureDesc()
{
    RenderTextureDesc desc = GetStereoTextureDesc();
    desc.flags |= kRTFlagAllowVerticalFlip; // scripts draw into theirs as into any other
    return desc;
}

int32_t VRDevice::GetDeviceEyeTextureDimension()
{
    return m_EyeTextures && m_EyeTextures->GetCurrentLayout() == kVRLayoutArray ? kTexDim2DArray : kTexDim2D;
}

int32_t VRDevice::GetEyeTextureDimension()
{
    return m_EyeTextureLayout == kVRLayoutArray ? kTexDim2DArray : kTexDim2D;
}

GraphicsFormat VRDevice::GetEyeTextureDepthStencilFormat()
{
    return m_Running && m_EyeTextures ? m_EyeTextures->GetDepthStencilFormat()
                                      : GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
}

bool VRDevice::WantsDepthExposed()
{
    return m_SDK.eyeTextures.flags & kVREyeTexturesHaveDepth;
}

RenderTexture* VRDevice::GetEyeTexture(StereoEye eye)
{
    return m_EyeTextures ? m_EyeTextures->GetEyeTexture(eye) : nullptr;
}

RenderTexture* VRDevice::GetEyeRenderTarget(StereoEye eye)
{
    return m_EyeTextures ? m_EyeTextures->GetDeviceEyeTexture(eye) : nullptr;
}

bool VRDevice::CanRenderBothEyesInOnePass()
{
    const uint32_t layout = m_EyeTextures ? m_EyeTextures->GetCurrentLayout() : uint32_t(kVRLayoutFrameBuffer);
    return layout == kVRLayoutDoubleWide || layout == kVRLayoutArray;
}

StereoRenderingPath VRDevice::GetStereoRenderingPath()
{
    const auto wanted = StereoRenderingPath(GetPlayerSettings().m_StereoRenderingPath);
    const bool isPossible = GetSinglePassStereoModeForRenderingPath(wanted) != kSinglePassStereoNone;
    return isPossible ? wanted : kStereoMultiPass;
}

int32_t VRDevice::GetRenderPassCount()
{
    return GetStereoRenderingPath() == kStereoMultiPass ? 2 : 1;
}

// --- Making them ---

static const char* GetLayoutName(uint32_t layout)
{
    static constexpr const char* kNames[] = {"frame buffer", "separate", "double wide", "unknown", "texture array"};
    return layout < std::size(kNames) ? kNames[layout] : "unknown";
}

static const char* GetStereoModeName(uint32_t mode)
{
    static constexpr const char* kNames[] = {"multi-pass", "single-pass", "single-pass instancing", "multiview"};
    return mode < std::size(kNames) ? kNames[mode] : "unknown";
}

int32_t VRDevice::GetWantedAntiAliasing() const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isMultiviewInArray =
        m_StereoRenderingMode == kSinglePassStereoMultiview && m_EyeTextureLayout == kVRLayoutArray;
    const bool allowsSamples =
        isMultiviewInArray ? caps.m_HasMultiSampledMultiview : caps.m_HasMultiSampledRenderTextures;
    const bool isDeferred = GetGraphicsSettings().GetCurrentTierSettings().renderingPath == kRenderPathDeferred;
    return allowsSamples && !isDeferred ? std::max(GetQualitySettings().GetCurrent().antiAliasing, 1) : 1;
}

bool VRDevice::CreateEyeTextures()
{
    const SinglePassStereo mode = GetSinglePassStereoModeForRenderingPath(GetStereoRenderingPath());
    uint32_t layout = kVRLayoutFrameBuffer;
    switch (mode)
    {
    case kSinglePassStereoNone:
        layout = kVRLayoutSeparate;
        break;
    case kSinglePassStereoSideBySide:
        layout = kVRLayoutDoubleWide;
        break;
    case kSinglePassStereoInstancing:
        layout = kVRLayoutArray;
        break;
    case kSinglePassStereoMultiview:
        layout = m_SDK.eyeTextures.flags & kVREyeTexturesMultiview ? kVRLayoutArray : kVRLayoutSeparate;
        break;
    }
    if (layout != m_EyeTextureLayout || mode != m_StereoRenderingMode)
        LogMessage("Created eye textures with a \"%s\" layout.  The \"%s\" stereo mode will be used.\n",
                   GetLayoutName(layout), GetStereoModeName(mode));
    m_EyeTextureLayout = layout;
    m_StereoRenderingMode = mode;

    VREyeTextureDesc& desc = m_SDK.eyeTextures;
    if (desc.setCount == 0)
        return true; // the display shows the screen
    if (desc.width == 0 || desc.height == 0)
    {
        desc.width = uint32_t(GetScreenManager().GetWidth()) / 2;
        desc.height = uint32_t(GetScreenManager().GetHeight());
    }
    if (!m_EyeTextures)
        m_EyeTextures = std::make_unique<VREyeTextures>();
    m_EyeTextures->SetLayoutAndSamples(layout, GetActiveColorSpace() == kLinearColorSpace, GetWantedAntiAliasing());
    m_EyeTextures->SetDescription(desc);
    const bool isCreated = TryCreateEyeTextures();
    ResetRenderState();
    return isCreated;
}

/// Makes smaller ones if they are too large.
bool VRDevice::TryCreateEyeTextures()
{
    const VREyeTextureDesc& desc = m_SDK.eyeTextures;
    const auto create = [&] {
        return m_EyeTextures->CreateEyeTextures(WantsDepthExposed(), desc.flags & kVREyeTexturesShareDepth,
                                                m_RenderScale);
    };
    const auto getWidthOfBoth = [&] { return int(float(desc.width) * m_RenderScale * 2); };
    const auto getHeight = [&] { return int(float(desc.height) * m_RenderScale); };
    if (create())
        return true;
    const int maximum = int(GetGraphicsCaps().m_MaxTextureSize);
    if (getWidthOfBoth() > maximum || getHeight() > maximum)
        while (m_RenderScale > 1)
        {
            LogError("Requested VR texture of dimensions (%d,%d) at render scale %0.2f exceeds max texture size %d on "
                     "one or both dimensions. Reducing render scale to %0.2f and retrying...",
                     getWidthOfBoth(), getHeight(), m_RenderScale, maximum, m_RenderScale / 2);
            m_RenderScale /= 2;
            m_EyeTextures->ReleaseEyeTextures();
            if (create())
                return true;
        }
    LogError("Failure creating VR textures of size (%d, %d) for requested render scale %0.2f.", getWidthOfBoth(),
             getHeight(), m_RenderScale);
    return false;
}

void VRDevice::DestroyEyeTextureObjects()
{
    if (!m_EyeTextures)
        return;
    if (m_EyeTextures->ReleaseEyeTextures())
        ResetRenderState();
    m_EyeTextures.reset();
}

void VRDevice::UpdateEyeTextureMSAASetting()
{
    if (m_EyeTextures && GetWantedAntiAliasing() != m_EyeTextures->GetAntiAliasing())
        m_RecreateEyeTextures = true;
}

// --- Scales ---

void VRDevice::SetEyeTextureResolutionScale(float scale)
{
    if (IsSameVRScale(scale, m_RenderScale))
        return;
    const RenderTexture* const present = GetEyeTexture(kStereoEyeLeft);
    if (present && !m_EyeTextures->FitsMaxTextureSize(scale))
    {
        LogWarning("The Requested Render Scale: %f, is too large. Not enough memory to allocate Eye Textures. "
                   "VRSettings.renderScale reverted to %f. %dx%d",
                   scale, m_RenderScale, present->GetDataWidth(), present->GetDataHeight());
        return;
    }
    m_RenderScale = scale;
    if (!m_Running)
        return;
    SendEvent(kVREventRenderScale, std::bit_cast<uint32_t>(scale));
    m_RecreateEyeTextures = true;
}

static constexpr char kNoViewportScale[] = "RenderViewportScale is not supported on this rendering path";

void VRDevice::SetRenderViewportScale(float scale)
{
    if (!m_FirstEyeOfFrame)
    {
        LogError("Cannot change renderViewportScale while cameras are rendering!");
        return;
    }
    if (!m_ViewportScaleSupported)
    {
        LogError(kNoViewportScale);
        return;
    }
    scale = scale <= 1 ? std::max(scale, 0.0F) : 1; // 1 for NaN
    if (IsSameVRScale(scale, m_RenderViewportScale))
        return;
    if (m_Running && m_EyeTextures)
    {
        const auto width = float(m_EyeTextures->GetEyeTextureDesc().width);
        scale = std::floor(scale * width + 0.5F) / width; // whole pixels
    }
    m_RenderViewportScale = scale;
    SendEvent(kVREventViewportScale, std::bit_cast<uint32_t>(scale));
}

void VRDevice::SetStackRendersForward(bool isForward)
{
    if (!isForward && m_RenderViewportScale != 1)
    {
        LogError(kNoViewportScale);
        SetRenderViewportScale(1);
    }
    m_ViewportScaleSupported = isForward;
}

// --- Textures that the display provides. Render thread ---

namespace
{
/// The layout in which plug-ins get a surface.
struct VRSurfaceDesc
{
    enum Kind : uint8_t
    {
        kColor = 0,
        kSRGBColor = 1,
        kDepth = 2
    };
    uint16_t width;
    uint16_t height;
    uint16_t depth;
    uint8_t samples;
    Kind kind;
};
static_assert(sizeof(VRSurfaceDesc) == 8);
} // namespace

bool VRDevice::CreateEyeTextureResources(uint64_t present, const RenderSurfaceBase* surface, bool* isDevicesOwn,
                                         void** nativeTexture, uint32_t* textureSet, uint32_t* eye)
{
    VREyeTextures::SurfacePlace place;
    if (m_EyeTextures && surface)
        m_EyeTextures->RegisterRenderSurface(*surface, place);
    if (textureSet)
        *textureSet = place.set;
    if (eye)
        *eye = place.eye;
    if (isDevicesOwn)
        *isDevicesOwn = !(m_EyeTextures && m_EyeTextures->CopiesThroughEngine());
    if (!m_SDK.CreateEyeTexture || !surface)
        return false;
    const VRSurfaceDesc desc = {surface->width, surface->height, surface->depth, surface->samples,
                                surface->flags & kSurfaceCreateSRGB ? VRSurfaceDesc::kSRGBColor
                                : surface->isColor                  ? VRSurfaceDesc::kColor
                                                                    : VRSurfaceDesc::kDepth};
    const uint32_t layout = m_EyeTextures ? m_EyeTextures->GetCurrentLayout() : uint32_t(kVRLayoutFrameBuffer);
    return m_SDK.CreateEyeTexture(place.eye, place.set, present, layout, &desc, nativeTexture);
}

bool VRDevice::DestroyEyeTextureResources(void*, const RenderSurfaceBase* surface)
{
    VREyeTextures::SurfacePlace place;
    return m_EyeTextures && surface && m_SDK.DestroyEyeTexture && m_EyeTextures->FindRenderSurface(*surface, place) &&
           m_SDK.DestroyEyeTexture(place.eye, place.set, surface->isColor);
}
