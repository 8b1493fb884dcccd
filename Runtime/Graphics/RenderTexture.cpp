/*
 * Stores, upgrades and guards the description that a render texture's surfaces are made from, and
 * hands its sampling settings to the device. Loading writes m_Desc directly and converts older
 * data in place; AwakeFromLoad then derives the texel size and the number of levels from it.
 * Setters ask RefusesChange, by themselves or through Change and ChangeFlag, so that the
 * description stays in step with surfaces that exist; the sRGB format and the shadow sampling mode
 * have rules of their own. Changes of size or levels end in SizeChanged, which refreshes the
 * derived values and the cameras that draw here.
 */
#include "Runtime/Graphics/RenderTexture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/RenderTextureFormat.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <bit>
#include <cmath>

// The description: how it is stored, and changed. The surfaces are made in RenderTextures/RenderTextureCreation.cpp,
// and drawn into in RenderTextures/RenderTargets.cpp.

REGISTER_NATIVE_CLASS(RenderTexture, "Core")

// --- Stored form ---

template <class TransferFunction>
void RenderTexture::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // The checks below compare with the version of the data being read. A change of the stored
    // form needs a higher number here and a step for the older data.
    transfer.SetVersion(5);
    transfer.Transfer(m_Desc.width, "m_Width");
    transfer.Transfer(m_Desc.height, "m_Height");
    transfer.Transfer(m_Desc.antiAliasing, "m_AntiAliasing");
    transfer.Transfer(m_Desc.mipCount, "m_MipCount");
    TransferEnum(transfer, m_Desc.depthStencilFormat, "m_DepthStencilFormat");
    TransferEnum(transfer, m_Desc.colorFormat, "m_ColorFormat");

    // `meaning` is the stored value that stands for a set flag. With false the field is the flag's
    // opposite: a clear kRTFlagNoCompatibleFormat is written as true, and reading true clears the
    // flag again.
    const auto transferFlag = [&](RenderTextureFlags flag, const char* name, bool meaning = true)
    {
        bool value = m_Desc.HasFlag(flag) == meaning;
        transfer.Transfer(value, name);
        if constexpr (TransferFunction::kIsReading) // else render jobs may read the flags
            SetFlag(flag, value == meaning);
    };
    transferFlag(kRTFlagMipMap, "m_MipMap");
    transferFlag(kRTFlagAutoGenerateMips, "m_GenerateMips");
    transferFlag(kRTFlagSRGB, "m_SRGB");
    transferFlag(kRTFlagDynamicallyScalable, "m_UseDynamicScale");
    transferFlag(kRTFlagBindMS, "m_BindMS");
    transferFlag(kRTFlagNoCompatibleFormat, "m_EnableCompatibleFormat", false);
    transferFlag(kRTFlagEnableRandomWrite, "m_EnableRandomWrite");
    transfer.Align();

    if constexpr (TransferFunction::kIsReading)
    {
        // Taken after the flags have been read, since both conversions of the colour format below
        // depend on it.
        const bool isSRGB = m_Desc.HasFlag(kRTFlagSRGB);
        // Up to version 1 the field held a RenderTextureFormat number. It has to become a
        // GraphicsFormat before the next step, which looks for the linear or sRGB twin of a
        // GraphicsFormat.
        if (transfer.IsVersionSmallerOrEqual(1))
            m_Desc.colorFormat =
                GetRenderTextureGraphicsFormat(RenderTextureFormat(m_Desc.colorFormat),
                                               isSRGB ? kRenderTextureReadWriteSRGB : kRenderTextureReadWriteLinear);
        // The sRGB twin is only taken in linear colour space. In any other space the texture gets
        // the linear format, while its flag still tells what was asked for.
        m_Desc.colorFormat =
            GetLinearOrSRGBFormat(m_Desc.colorFormat, isSRGB && GetActiveColorSpace() == kLinearColorSpace);
        // Up to version 3 the depth was a small number under another name, so this replaces what
        // was read into depthStencilFormat above. 0 gives no depth, 1 gives 16 bits, and any other
        // number, such as 2, gives 24 bits with stencil.
        if (transfer.IsVersionSmallerOrEqual(3))
        {
            enum : int32_t
            {
                kNoDepth,
                k16Bits
            };
            int32_t depthFormat = kNoDepth;
            transfer.Transfer(depthFormat, "m_DepthFormat");
            m_Desc.depthStencilFormat = depthFormat == kNoDepth  ? kFormatNone
                                        : depthFormat == k16Bits ? kFormatD16_UNorm
                                                                 : kFormatD24_UNorm_S8_UInt;
        }
        // Comes after the step for version 3, so that it finds a GraphicsFormat in
        // depthStencilFormat whatever the age of the data.
        if (transfer.IsVersionSmallerOrEqual(4))
            UpgradeAutoDepthFormats(m_Desc, this);
    }

    transfer.Transfer(m_TextureSettings, "m_TextureSettings");
    TransferEnum(transfer, m_Desc.dimension, "m_Dimension");
    transfer.Transfer(m_Desc.volumeDepth, "m_VolumeDepth");
    // Data up to version 4 is not asked for this field, so the mode that m_Desc has after the
    // upgrade above stays.
    if (!transfer.IsVersionSmallerOrEqual(4))
        TransferEnum(transfer, m_Desc.shadowSamplingMode, "m_ShadowSamplingMode");
}
IMPLEMENT_OBJECT_TRANSFER(RenderTexture)

// --- Life ---

RenderTexture::RenderTexture(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_SecondaryTexID(CreateTextureID()), m_FlipState(!GetGraphicsCaps().m_UVStartsAtBottom)
{
    m_TextureSettings.SetWrapMode(kTexWrapClamp);
}

RenderTexture::~RenderTexture()
{
    FreeTextureID(m_SecondaryTexID);
    FreeTextureID(m_StencilTexID);
}

void RenderTexture::MainThreadCleanup()
{
    // The surfaces go first, while the object is still whole. After that the pool, the cameras and
    // the present camera stack state have to let go of the texture, or they would keep a pointer
    // to a dead object.
    Release();
    if (RenderBufferManager* buffers = RenderBufferManager::Get())
        buffers->ForgetTexture(*this);
    Camera::OnRenderTextureReleased(this);
    const RenderManager* manager = GetRenderManagerPtr();
    CameraStackState* state = manager ? manager->GetCurrentStackState() : nullptr;
    if (state && state->targetBuffers.targetTexture == this)
        state->SetTargetTexture(nullptr);
    // Takes the texture out of s_RenderTextures, so that walks over that list no longer meet it.
    m_ListNode.Unlink();
    // The IDs are only unregistered here. The destructor gives them back.
    for (const TextureID id : {m_SecondaryTexID, m_StencilTexID})
    {
        UnregisterTextureID(id);
        AddDestroyedTexture(id);
    }
    Super::MainThreadCleanup();
}

void RenderTexture::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    s_RenderTextures.PushFront(m_ListNode);
    // Loading fills m_Desc without the setters, so nothing has called SizeChanged. The texel size
    // and the number of levels are worked out here instead.
    UpdateTexelSizeAndMipCount(m_Desc.HasFlag(kRTFlagMipMap));
}

void RenderTexture::CheckConsistency()
{
    Super::CheckConsistency();
    SanitizeDesc(m_Desc);
    // Textures with a depth part lose anisotropic filtering. Those with colour alone have no depth
    // to compare, so their shadow sampling mode goes back to none.
    if (!m_Desc.HasColor() || IsDepthFormat(m_Desc.colorFormat) || m_Desc.depthStencilFormat != kFormatNone)
        SetAnisoLevel(0);
    else
        m_Desc.shadowSamplingMode = kShadowSamplingNone;
}

void RenderTexture::Reset()
{
    Super::Reset();
    m_Desc = RenderTextureDesc();
    m_TextureSettings.Reset();
    // Resetting the settings also undoes the clamping that the constructor chose, so it is set
    // again.
    m_TextureSettings.SetWrapMode(kTexWrapClamp);
}

// --- What it looks like ---

int RenderTexture::GetSliceCount() const
{
    switch (m_Desc.dimension)
    {
    case kTexDim3D:
    case kTexDim2DArray:
    case kTexDimCubeArray:
        // For cube arrays volumeDepth is returned as it stands, with no factor of 6, unlike the
        // single cube below.
        return m_Desc.volumeDepth;
    case kTexDimCube:
        return 6;
    default:
        return 1;
    }
}

bool RenderTexture::IsMemoryless() const
{
    // Looks at one bit only: the depth's for depth-only textures, otherwise the colour's. A
    // texture with colours whose depth alone is memoryless gives false.
    return m_Desc.memorylessMode & (IsDepthOnly() ? kRTMemorylessDepth : kRTMemorylessColor);
}

bool RenderTexture::SupportsStencil(const RenderTexture* texture)
{
    const GfxDevice* device = GetUncheckedGfxDevice();
    // A texture answers by the format that the device takes for it, which may differ from the
    // stored one. The device is only needed for the back buffer, and without one the answer is
    // false.
    if (texture)
        return IsStencilFormat(texture->GetDepthStencilFormat());
    return device && IsStencilFormat(const_cast<GfxDevice*>(device)->GetBackBufferDepthSurface()->format);
}

TextureID RenderTexture::GetTextureIDForElement(RenderTextureSubElement element) const
{
    switch (element)
    {
    case kRenderTextureColor:
        // The main ID belongs to the colours, unless the texture is depth-only. Then it belongs to
        // the depth, and there is no colour to return.
        return IsDepthOnly() ? kNoTextureID : GetTextureID();
    case kRenderTextureDepth:
        if (!IsDepthFormat(GetDepthStencilFormat()))
            return kNoTextureID;
        return m_UsesSecondaryTexID ? m_SecondaryTexID : GetTextureID();
    case kRenderTextureStencil:
        return IsStencilFormat(GetDepthStencilFormat()) ? m_StencilTexID : kNoTextureID;
    case kRenderTextureDefault:
        return GetTextureID();
    default:
        return kNoTextureID;
    }
}

void* RenderTexture::GetNativeDepthBufferPtr() const
{
    GfxDevice* device = GetUncheckedGfxDevice();
    return m_UsesSecondaryTexID && device ? device->GetNativeTexturePointer(m_SecondaryTexID) : GetNativeTexturePtr();
}

bool RenderTexture::GetUseDynamicScale() const
{
    return m_Desc.HasFlag(kRTFlagDynamicallyScalable) && GetGraphicsCaps().m_HasDynamicResolution;
}

int RenderTexture::GetScaledWidth() const
{
    // Rounds up, so that a partly covered pixel still counts: a width of 101 at a factor of 0.5
    // gives 51. Without dynamic scaling the full width is returned.
    return GetUseDynamicScale() ? int(std::ceil(m_Desc.width * GetScalableBufferManager().GetWidthScaleFactor()))
                                : m_Desc.width;
}

int RenderTexture::GetScaledHeight() const
{
    return GetUseDynamicScale() ? int(std::ceil(m_Desc.height * GetScalableBufferManager().GetHeightScaleFactor()))
                                : m_Desc.height;
}

// --- How it is sampled ---

void RenderTexture::ApplySettings()
{
    // Without surfaces there is nothing to set up on the device. The settings wait in
    // m_TextureSettings.
    if (!IsCreated())
        return;
    const GraphicsFormat colorFormat = GetColorFormat();
    const GraphicsFormat depthFormat = GetDepthStencilFormat();
    // Goes by the formats that the device takes, not by the stored ones.
    const bool isDepthOnly = colorFormat == kFormatNone && IsDepthFormat(depthFormat);
    // Both sides must be powers of two: 1024 x 512 is one, 1024 x 768 is not. The casts are needed
    // because has_single_bit takes unsigned types only.
    const bool isPowerOfTwo =
        std::has_single_bit(uint32_t(m_Desc.width)) && std::has_single_bit(uint32_t(m_Desc.height));

    // Works on a copy, so that the limits below don't overwrite what the user has chosen.
    GLTextureSettings settings = m_TextureSettings;
    if (isDepthOnly || m_UsesSecondaryTexID || m_Desc.HasFlag(kRTFlagEyeTexture))
        settings.m_Aniso = 0;
    // Copied after the change of m_Aniso, which holds for both, but before the filter limits,
    // which differ for depth and colour.
    GLTextureSettings depthSettings = settings;
    depthSettings.RestrictFilterModeForDepthFormat(depthFormat, m_Desc.shadowSamplingMode);
    settings.RestrictFilterModeForRenderFormat(colorFormat);

    const auto apply = [&](const GLTextureSettings& how, TextureID id)
    {
        how.Apply(id, m_Desc.dimension, HasMipMap(), GetActiveTextureColorSpace() != 0, m_Desc.shadowSamplingMode,
                  !isPowerOfTwo);
    };
    // The main ID holds the depth when there are no colours. With both, the depth has its own ID
    // and gets its own settings.
    apply(isDepthOnly ? depthSettings : settings, GetTextureID());
    if (m_UsesSecondaryTexID)
        apply(depthSettings, m_SecondaryTexID);
}

void RenderTexture::UpdateTexelSizeAndMipCount(bool useMipMap)
{
    m_MipCount = 1;
    // Avoids a division by zero. The texture then counts as having one level, and the texel size
    // keeps its former value.
    if (m_Desc.width <= 0 || m_Desc.height <= 0)
        return;
    m_TexelSizeX = 1.0F / m_Desc.width;
    m_TexelSizeY = 1.0F / m_Desc.height;
    if (useMipMap)
        m_MipCount = CalculateMipMapCount3D(m_Desc.width, m_Desc.height, 1);
    // mipCount can only shorten the chain, and a negative one sets no limit. If the full chain has
    // 9 levels, 4 gives 4, 20 gives 9, 0 gives 1 and -1 gives 9. Without mipmaps the result is 1
    // in each case.
    if (m_Desc.mipCount >= 0)
        m_MipCount = std::min(m_MipCount, std::max(m_Desc.mipCount, 1));
}

// --- Changes of the description ---

bool RenderTexture::RefusesChange(const char* what) const
{
    // Has a side effect: it logs whenever surfaces exist, even if the new value is the old one.
    // Callers that want silence for equal values must compare first, as Change and ChangeFlag do.
    if (IsCreated())
        LogErrorObject(GetInstanceID(), "Setting %s of already created render texture is not supported!", what);
    return IsCreated();
}

template <class T>
void RenderTexture::Change(T& field, T value, const char* what)
{
    if (field != value && !RefusesChange(what))
        field = value;
}

// Sets the flag without asking RefusesChange. Loading needs that; other callers have to ask first.
void RenderTexture::SetFlag(RenderTextureFlags flag, bool value)
{
    m_Desc.flags = value ? m_Desc.flags | flag : m_Desc.flags & ~flag;
}

void RenderTexture::ChangeFlag(RenderTextureFlags flag, bool value, const char* what)
{
    if (m_Desc.HasFlag(flag) != value && !RefusesChange(what))
        SetFlag(flag, value);
}

// Must follow each change of width, height or levels. Only cameras that take their aspect from the
// target, and have this texture as target, get a new one; an aspect set by hand stays.
void RenderTexture::SizeChanged()
{
    UpdateTexelSizeAndMipCount(m_Desc.HasFlag(kRTFlagMipMap));
    ReportObjectChanged(this);
    // Scripts may ask cameras at once what they see.
    if (RenderManager* manager = GetRenderManagerPtr())
        for (const int32_t cameraID : manager->GetOffscreenCameras())
            if (Camera* camera = PPtr<Camera>(cameraID);
                camera && camera->m_ImplicitAspect && camera->GetTargetTexture() == this)
                camera->ResetAspect();
}

void RenderTexture::SetRenderTextureDesc(const RenderTextureDesc& desc)
{
    if (RefusesChange("render texture desc"))
        return;
    // Takes over all fields at once. The setters below then work on the new description and put
    // its dependent parts in order.
    m_Desc = desc;
    SetColorFormat(desc.colorFormat); // says what is wrong with it
    // The flag already matches after the assignment, so this only picks the colour format's linear
    // or sRGB twin.
    SetSRGBReadWrite(desc.HasFlag(kRTFlagSRGB));
    // Comes last, since it ends in SizeChanged, which needs the new size and flags. It also turns
    // a count of 0 into -1.
    SetMipMapCount(desc.mipCount);
}

void RenderTexture::SetWidth(int32_t width)
{
    if (RefusesChange("width"))
        return;
    m_Desc.width = width;
    SizeChanged();
}

void RenderTexture::SetHeight(int32_t height)
{
    if (RefusesChange("height"))
        return;
    m_Desc.height = height;
    SizeChanged();
}

void RenderTexture::SetUseMipMap(bool useMipMap)
{
    if (RefusesChange("mipmap mode"))
        return;
    // The refusal is already settled, so the flag is set directly. The number of levels depends on
    // it, hence SizeChanged.
    SetFlag(kRTFlagMipMap, useMipMap);
    SizeChanged();
}

void RenderTexture::SetMipMapCount(int32_t count)
{
    if (RefusesChange("mipmap count"))
        return;
    // 0 is stored as -1, which UpdateTexelSizeAndMipCount takes as no limit. It does not mean a
    // single level; 1 does.
    m_Desc.mipCount = count == 0 ? -1 : count;
    SizeChanged();
}

void RenderTexture::SetDimension(TextureDimension dimension)
{
    if (m_Desc.dimension == dimension)
        return;
    // Relies on the order of the enum: the supported dimensions lie between 2D and CubeArray.
    if (dimension < kTexDim2D || dimension > kTexDimCubeArray)
        LogErrorObject(GetInstanceID(),
                       "Setting unsupported RenderTexture dimension %d (only 2D, Cube, 3D, 2DArray, CubeArray are "
                       "supported)",
                       int(dimension));
    else
        Change(m_Desc.dimension, dimension, "dimension");
}

void RenderTexture::SetColorFormat(GraphicsFormat format)
{
    if (!IsValidGraphicsFormat(format))
        LogErrorObject(GetInstanceID(), "Invalid format used to a RenderTexture object");
    else if (IsDepthStencilFormat(format) && format != kFormatDepthAuto && format != kFormatShadowAuto)
        LogErrorObject(GetInstanceID(), "RenderTexture color format cannot be set to a depth/stencil format");
    else if (!RefusesChange("color format"))
        m_Desc.colorFormat = format;
}

void RenderTexture::SetDepthStencilFormat(GraphicsFormat format)
{
    // Tested before the general check, so that these two get the advice to use colorFormat.
    // kFormatNone is accepted further down and takes the depth away.
    if (format == kFormatDepthAuto || format == kFormatShadowAuto)
        LogErrorObject(GetInstanceID(),
                       "DepthAuto or ShadowAuto are not a valid depth/stencil format. Set these formats on the "
                       "colorFormat to configure the RenderTexture as a depth or shadow map without a color buffer. "
                       "Use SystemInfo.GetGraphicsFormat(DefaultFormat) to get the default depth/stencil format to "
                       "set on the RenderTexture.");
    else if (format != kFormatNone && !IsDepthStencilFormat(format))
        LogErrorObject(GetInstanceID(), "Invalid Depth/Stencil GraphicsFormat");
    else
        Change(m_Desc.depthStencilFormat, format, "depth stencil format");
}

void RenderTexture::SetStencilFormat(GraphicsFormat format)
{
    Change(m_Desc.stencilFormat, format, "stencil texture format");
}

GraphicsFormat RenderTexture::SetSRGBReadWrite(bool sRGB)
{
    ChangeFlag(kRTFlagSRGB, sRGB, "sRGB mode");
    // Only the flag is guarded by RefusesChange. The format is switched in any case, and GetSRGB
    // reads the format, not the flag.
    return m_Desc.colorFormat = GetLinearOrSRGBFormat(m_Desc.colorFormat, sRGB);
}

void RenderTexture::SetMipMap(bool autoGenerate)
{
    ChangeFlag(kRTFlagAutoGenerateMips, autoGenerate, "mipmap generation");
}

void RenderTexture::SetVolumeDepth(int32_t depth)
{
    Change(m_Desc.volumeDepth, depth, "volume depth");
}

void RenderTexture::SetAntiAliasing(int32_t samples)
{
    if (samples < 1)
        LogErrorObject(GetInstanceID(), "Invalid antiAliasing value (must be at least 1)");
    else
        Change(m_Desc.antiAliasing, samples, "anti-aliasing");
}

void RenderTexture::SetBindTextureMS(bool bindMS)
{
    // Only switching it on is checked, so it can be switched off for any dimension. The check uses
    // the present dimension, which therefore has to be set first.
    if (bindMS && !GetBindTextureMS() && m_Desc.dimension != kTexDim2D && m_Desc.dimension != kTexDim2DArray)
        LogErrorObject(GetInstanceID(), "Invalid operation for this texture type");
    else
        ChangeFlag(kRTFlagBindMS, bindMS, "bind as Texture2DMS");
}

void RenderTexture::SetEnableRandomWrite(bool enable)
{
    ChangeFlag(kRTFlagEnableRandomWrite, enable, "random write mode");
}

void RenderTexture::SetUseDynamicScale(bool useDynamicScale)
{
    ChangeFlag(kRTFlagDynamicallyScalable, useDynamicScale, "dynamic scaling");
}

void RenderTexture::SetMemorylessMode(uint32_t mode)
{
    Change(m_Desc.memorylessMode, mode, "memoryless");
}

void RenderTexture::SetVRUsage(uint32_t vrUsage)
{
    Change(m_Desc.vrUsage, vrUsage, "XR usage");
}

void RenderTexture::SetEyeTexture(bool isEyeTexture)
{
    ChangeFlag(kRTFlagEyeTexture, isEyeTexture, "eye texture");
}

void RenderTexture::SetAllocateWithVRDevice(bool color, bool depth)
{
    // Each of the two is compared and refused by itself, so a texture with surfaces logs one error
    // for each value that differs.
    Change(m_AllocateColorWithVRDevice, color, "allocate color with VR device");
    Change(m_AllocateDepthWithVRDevice, depth, "allocate depth with VR device");
}

void RenderTexture::SetShadowSamplingMode(ShadowSamplingMode mode)
{
    if (mode == m_Desc.shadowSamplingMode)
        return;
    // Other changes are allowed while surfaces exist, because the mode is also part of the
    // sampling settings, which ApplySettings sends to the device below. Without surfaces that call
    // returns at once, and the mode is merely stored.
    if (IsCreated() && m_Desc.shadowSamplingMode == kShadowSamplingNone)
    {
        LogWarningObject(GetInstanceID(),
                         "You cannot set the shadow sampling mode to kShadowSamplingRawDepth or "
                         "kShadowSamplingCompareDepths if the texture was previously created using "
                         "kShadowSamplingNone. Please re-create the texture with one of the shadow sampling modes.");
        return;
    }
    m_Desc.shadowSamplingMode = mode;
    ApplySettings();
}
