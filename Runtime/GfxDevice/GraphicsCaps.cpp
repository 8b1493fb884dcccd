/*
 * Answers what the graphics device can do, mainly from one mask of usage bits for each format, and
 * picks another format where the wanted one falls short. The device fills the single GraphicsCaps
 * object, then has the default formats chosen from the render bits, and FinishInitialization
 * derives the rest and tells the listeners. Searches for a replacement walk the format descriptors
 * and stop at the first format whose bits suffice. Engine queries read a bit as it stands, while
 * HasUsage and GetCompatibleFormat also demand the usage that it builds on. The free functions
 * turn render texture formats, depth bits and shader features into answers from the same object or
 * from fixed tables.
 */
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include "Host/SystemInformation.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceLevelGL.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <iterator>

GraphicsCaps::GraphicsCaps()
{
    // The array has no initializer of its own, so this gives it its first values. Neither sampling
    // nor rendering is set, so HasUsage says no to all three of these bits until the device adds
    // the usage they rest on, whereas IsFormatSupported already says yes to them.
    std::fill(std::begin(m_FormatCaps), std::end(m_FormatCaps),
              1 << kUsageLinear | 1 << kUsageBlend | 1 << kUsageLoadStore);
}

GraphicsCaps& GetGraphicsCaps()
{
    // Made by the first call, whichever that is, so there is no order of static initialization to
    // mind.
    static GraphicsCaps s_Caps;
    return s_Caps;
}

// --- Formats ---

/// The first format for which the test holds, of the substitutes that a format names or else of its fallbacks.
template <class Test>
GraphicsFormat GraphicsCaps::FindSubstitute(GraphicsFormat format, Test test) const
{
    // A format that names substitutes is judged by them alone: when none passes, the answer is
    // none, and its fallback is not looked at.
    if (const uint8_t* substitute = GetGraphicsFormatDesc(format).substitutes)
    {
        // The list ends with a zero byte and is in order of preference.
        for (; *substitute; ++substitute)
            if (test(GraphicsFormat(*substitute)))
                return GraphicsFormat(*substitute);
        return kFormatNone;
    }
    GraphicsFormat present = format;
    // Follows the fallbacks from one format to the next. The walk stops where there is none, where
    // a format falls back to itself, or where the chain returns to its start, so each chain in the
    // table has to end in one of these ways.
    for (;;)
    {
        const GraphicsFormat next = GraphicsFormat(GetGraphicsFormatDesc(present).fallbackFormat);
        if (next == kFormatNone || next == format || next == present)
            return kFormatNone;
        if (test(next))
            return next;
        present = next;
    }
}

bool GraphicsCaps::IsFormatSupported(GraphicsFormat format, FormatUsage usage, bool allowCompatible) const
{
    if (!IsValidGraphicsFormat(format)) // scripts can make any number into one
        return false;
    // With allowCompatible this is true even if the format itself lacks the usage. The caller then
    // has to draw or sample with the result of FindFormatWithUsage, not with the format it asked
    // about.
    return HasUsageBit(format, usage) || (allowCompatible && FindFormatWithUsage(format, usage) != kFormatNone);
}

GraphicsFormat GraphicsCaps::FindFormatWithUsage(GraphicsFormat format, FormatUsage usage) const
{
    return FindFormatWithUsageMask(format, 1U << usage);
}

GraphicsFormat GraphicsCaps::FindFormatWithUsageMask(GraphicsFormat format, uint32_t usageMask) const
{
    // One format must have all the bits together; two that share them between them don't count.
    // The array is indexed without a check, so the format has to be a valid one.
    const auto hasAll = [=, this](GraphicsFormat f) { return (m_FormatCaps[f] & usageMask) == usageMask; };
    // The constructor gives kFormatNone bits like the others, and the lambda, unlike HasUsageBit,
    // doesn't exclude it. This keeps it from being looked up at all.
    if (format == kFormatNone)
        return kFormatNone;
    return hasAll(format) ? format : FindSubstitute(format, hasAll);
}

GraphicsFormat GraphicsCaps::FindFormatWithUsageMaskAndAlpha(GraphicsFormat format, uint32_t usageMask,
                                                             bool ignoreAlpha) const
{
    const GraphicsFormat found = FindFormatWithUsageMask(format, usageMask);
    // A result without alpha is good enough if the caller doesn't care or the wanted format had
    // none either.
    if (ignoreAlpha || HasAlphaChannel(found) || !HasAlphaChannel(format))
        return found;
    // Starts once more from the alpha variant of what was found. This happens once, and the second
    // result is returned without another look at its alpha.
    return FindFormatWithUsageMask(ConvertToAlphaFormat(found), usageMask);
}

bool GraphicsCaps::HasUsage(GraphicsFormat format, FormatUsage usage) const
{
    if (!IsValidGraphicsFormat(format) || !HasUsageBit(format, usage))
        return false;
    // Usages that mean something only for a format that can be drawn into. Rendering is in its own
    // mask, which does no harm, as its bit was tested above.
    constexpr uint32_t kNeedsRender = 1 << kUsageRender | 1 << kUsageBlend | 1 << kUsageLoadStore | 1 << kUsageMSAA2x |
                                      1 << kUsageMSAA4x | 1 << kUsageMSAA8x | 1 << kUsageMSAA16x | 1 << kUsageMSAA32x;
    constexpr uint32_t kNeedsSample = 1 << kUsageSample | 1 << kUsageLinear | 1 << kUsageSparse;
    // Shifts the mask so that the usage's bit comes last. For kUsageBlend, 5, bit 5 is set, so the
    // answer is whether the render bit is set too.
    if (kNeedsRender >> usage & 1)
        return HasUsageBit(format, kUsageRender);
    // Plain sampling is in this mask as well, so it also needs a format that has a TextureFormat
    // to go with it.
    if (kNeedsSample >> usage & 1)
        return HasUsageBit(format, kUsageSample) && GetTextureFormatFromDesc(format) != kTextureFormatNone;
    // What is left, such as getting and setting pixels or sampling stencil, needs no other usage.
    return true;
}

namespace
{
/// Whether pixels of the two mean the same, except for the order of their channels.
bool AreAlike(GraphicsFormat a, GraphicsFormat b)
{
    // sRGB is not among the compared flags, so the caller has to decide whether a difference there
    // matters.
    constexpr uint32_t kKind = kFormatFlagNormalized | kFormatFlagUnsigned | kFormatFlagSigned | kFormatFlagInteger |
                               kFormatFlagFloat | kFormatFlagDepth | kFormatFlagStencil | kFormatFlagAlphaTest;
    const GraphicsFormatDesc& descA = GetGraphicsFormatDesc(a);
    const GraphicsFormatDesc& descB = GetGraphicsFormatDesc(b);
    return descA.colorComponents == descB.colorComponents && descA.alphaComponents == descB.alphaComponents &&
           descA.blockSize == descB.blockSize && (descA.flags & kKind) == (descB.flags & kKind);
}
} // namespace

GraphicsFormat GraphicsCaps::GetCompatibleFormat(GraphicsFormat format, FormatUsage usage) const
{
    if (!IsValidGraphicsFormat(format) || format == kFormatNone)
        return kFormatNone;
    // From here on the nearest replacement comes first: the format itself, then more depth bits or
    // a format with like pixels, and last the substitutes from the descriptors.
    if (HasUsage(format, usage))
        return format;
    // The automatic depth formats are kept out because the function called here answers them with
    // an error in the log.
    if (IsDepthStencilFormat(format) && format != kFormatDepthAuto && format != kFormatShadowAuto)
        return GetSupportedDepthStencilFormat(format, usage, true);
    if (!IsCompressedFormat(format))
    {
        // Starts behind kFormatNone. The lowest number that fits wins, so the order of the enum
        // decides between equals.
        for (int i = 1; i < kGraphicsFormatCount; ++i)
        {
            const GraphicsFormat other = GraphicsFormat(i);
            // An sRGB format may be replaced by a linear one, but a linear format doesn't get one
            // that would put a curve on its values.
            if (HasUsage(other, usage) && AreAlike(other, format) && (!IsSRGBFormat(other) || IsSRGBFormat(format)))
                return other;
        }
    }
    const GraphicsFormat found = FindSubstitute(format, [=, this](GraphicsFormat f) { return HasUsageBit(f, usage); });
    // The search looked at the usage's own bit only. The format at which it stopped must also have
    // the underlying usage, else the answer is none; the search isn't resumed.
    return HasUsage(found, usage) ? found : kFormatNone;
}

GraphicsFormat GetSupportedDepthStencilFormat(GraphicsFormat format, FormatUsage usage, bool upward)
{
    if (format == kFormatDepthAuto || format == kFormatShadowAuto)
    {
        LogError("Auto Graphics Formats such as Depth/Shadow Auto cannot be used to derive supported formats. Use "
                 "DefaultFormat for this instead.");
        return kFormatNone;
    }
    if (!IsDepthStencilFormat(format))
        return kFormatNone;

    // Indexed by bits of depth, in steps of 8.
    constexpr GraphicsFormat kDepth[] = {kFormatNone, kFormatD16_UNorm, kFormatD16_UNorm, kFormatD24_UNorm,
                                         kFormatD32_SFloat};
    // Both tables have the same steps, so one index serves either. Step 0 is no depth at all,
    // which leaves stencil alone here and nothing in the table above.
    constexpr GraphicsFormat kDepthStencil[] = {kFormatS8_UInt, kFormatD16_UNorm_S8_UInt, kFormatD16_UNorm_S8_UInt,
                                                kFormatD24_UNorm_S8_UInt, kFormatD32_SFloat_S8_UInt};
    // Chosen once, so a format with stencil isn't replaced by one without, nor the other way
    // round.
    const GraphicsFormat(&ladder)[5] = IsStencilFormat(format) ? kDepthStencil : kDepth;
    // D24 with stencil starts at 24 / 8 = 3. Upward it tries that and then D32 with stencil;
    // downward it goes on to D16 with stencil, which fills steps 2 and 1, and ends at stencil
    // alone. The kFormatNone at step 0 fails HasUsage, so a plain depth format that finds nothing
    // leaves the loop.
    for (int i = GetDepthBits(format) / 8; i >= 0 && i <= 4; upward ? ++i : --i)
        if (GetGraphicsCaps().HasUsage(ladder[i], usage))
            return ladder[i];
    return kFormatNone;
}

GraphicsFormat GetGraphicsFormatForRenderTextureFormat(RenderTextureFormat format, bool sRGB)
{
    constexpr struct
    {
        // Format numbers have to fit into a byte. The braces forbid narrowing, so a larger one
        // would not compile.
        uint8_t linear, sRGB; // the latter may be none
    } kFormats[kRenderTextureFormatCount + 1] = {{kFormatRGBA8_UNorm, kFormatRGBA8_SRGB},
                                                 {kFormatDepthAuto, kFormatNone},
                                                 {kFormatRGBA16_SFloat, kFormatNone},
                                                 {kFormatShadowAuto, kFormatNone},
                                                 {kFormatB5G6B5_UNorm, kFormatNone},
                                                 {kFormatBGRA4_UNorm, kFormatNone},
                                                 {kFormatBGR5A1_UNorm, kFormatNone},
                                                 {kFormatNone, kFormatNone},
                                                 {kFormatRGB10A2_UNorm, kFormatNone},
                                                 {kFormatNone, kFormatNone},
                                                 {kFormatRGBA16_UNorm, kFormatNone},
                                                 {kFormatRGBA32_SFloat, kFormatNone},
                                                 {kFormatRG32_SFloat, kFormatNone},
                                                 {kFormatRG16_SFloat, kFormatNone},
                                                 {kFormatR32_SFloat, kFormatNone},
                                                 {kFormatR16_SFloat, kFormatNone},
                                                 {kFormatR8_UNorm, kFormatNone},
                                                 {kFormatRGBA32_SInt, kFormatNone},
                                                 {kFormatRG32_SInt, kFormatNone},
                                                 {kFormatR32_SInt, kFormatNone},
                                                 {kFormatBGRA8_UNorm, kFormatBGRA8_SRGB},
                                                 {kFormatVideoAuto, kFormatNone},
                                                 {kFormatRG11B10_UFloat, kFormatNone},
                                                 {kFormatRG16_UNorm, kFormatNone},
                                                 {kFormatRGBA16_UInt, kFormatNone},
                                                 {kFormatRG8_UNorm, kFormatNone},
                                                 {kFormatBGRA10XR_UNorm, kFormatBGRA10XR_SRGB},
                                                 {kFormatBGR10XR_UNorm, kFormatBGR10XR_SRGB},
                                                 {kFormatR16_UNorm, kFormatNone},
                                                 {kFormatNone, kFormatNone}};
    // The two default formats depend on the device and the project, so they are answered before
    // the table is read.
    if (format == kRenderTextureFormatDefaultHDR)
        return GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatHDR);
    if (format == kRenderTextureFormatDefault)
        return GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatLDR, sRGB ? 1 : 0);
    // The cast turns negative numbers into huge ones, so anything out of range lands on the extra
    // last row, which is none.
    const auto& formats = kFormats[uint32_t(format) < kRenderTextureFormatCount ? format : kRenderTextureFormatCount];
    // Where there is no sRGB variant the request for one is dropped: half floats stay
    // kFormatRGBA16_SFloat either way.
    return GraphicsFormat(sRGB && formats.sRGB ? formats.sRGB : formats.linear);
}

GraphicsFormat GetRenderTextureGraphicsFormat(RenderTextureFormat format, RenderTextureReadWrite readWrite)
{
    const bool isDefault = readWrite == kRenderTextureReadWriteDefault;
    // The default setting follows the project: sRGB in linear colour space, where the hardware
    // converts on reading and writing, and untouched values in gamma space.
    const bool sRGB = isDefault ? GetActiveColorSpace() == kLinearColorSpace : readWrite == kRenderTextureReadWriteSRGB;
    return GetGraphicsFormatForRenderTextureFormat(format, sRGB);
}

GraphicsFormat GetDepthFormatForBits(int bits)
{
    if (bits < 1)
        return kFormatNone;
    // Stays none for 17 to 24 bits and for more than 32. No usage holds for none, so those
    // requests end at the device's default depth format, which has stencil. Up to 16 bits give a
    // format without stencil, if the device can draw into it.
    GraphicsFormat wanted = kFormatNone;
    if (bits <= 16)
        wanted = kFormatD16_UNorm;
    else if (bits >= 25 && bits <= 32)
        wanted = kFormatD32_SFloat_S8_UInt;
    const GraphicsCaps& caps = GetGraphicsCaps();
    return caps.IsFormatSupported(wanted, kUsageRender) ? wanted
                                                        : caps.GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
}

GraphicsFormat GetTextureColorSpaceFormat(GraphicsFormat format, bool sRGB, bool onlyInLinearSpace)
{
    const GraphicsFormat linear = GetLinearFormat(format);
    const bool isGammaProject = onlyInLinearSpace && GetActiveColorSpace() == kGammaColorSpace;
    // Textures with one or two 8-bit channels stay linear even when sRGB is asked for.
    if (!sRGB || isGammaProject || linear == kFormatR8_UNorm || linear == kFormatRG8_UNorm)
        return linear;
    // ETC has no sRGB form of its own. ETC2 decoders read ETC data too, so the sRGB format of ETC2
    // can take the same bytes.
    return linear == kFormatETC_UNorm ? kFormatRGB_ETC2_SRGB : GetSRGBFormat(linear);
}

GraphicsFormat GetUncompressedFallbackFormat(GraphicsFormat format)
{
    // Formats with a high range get one that keeps values above 1, as long as the device can
    // sample it. RGBA8 is the last resort and is returned without asking.
    GraphicsFormat fallback = kFormatRGBA8_UNorm;
    if (format == kFormatBC6H_UFloat || format == kFormatBC6H_SFloat)
        fallback = kFormatRGBA16_SFloat;
    else if (IsASTCHDRFormat(format))
        fallback = kFormatRGB9E5_UFloat;
    return GetGraphicsCaps().IsFormatSupported(fallback, kUsageSample) ? fallback : kFormatRGBA8_UNorm;
}

int GetShaderLevelFromCaps(uint64_t shaderCaps)
{
    const auto hasAll = [=](uint64_t mask) { return (shaderCaps & mask) == mask; };
    constexpr uint64_t kWholeLevel50 = 1 << 18; // a device that has it has all
    // The variable level below is an index into this table, or -1 while nothing matched.
    constexpr int kLevels[] = {20, 25, 30, 35, 40, 45, 46, 50};

    // The features that each whole level requires.
    constexpr uint64_t kWhole[] = {0x1, 0x21, 0xE3, 0xFEB, 0x1FEB};
    int level = -1;
    // Each mask contains the one before it, so the last match is the highest. 0xE3, for example,
    // gives index 2, which is 30.
    for (int i = 0; i < 5; ++i)
        if (hasAll(kWhole[i]))
            level = i;
    if (level <= 3 && hasAll(0x10CFEB))
        level = 5;
    if (hasAll(0x131FEB))
        level = 6;
    // Compute and tessellation together are enough for 50, whatever else is absent.
    if (hasAll(0x13DFEB) || (hasAll(kShaderCapsCompute) && hasAll(kShaderCapsTessellation)) || hasAll(kWholeLevel50))
        return kLevels[7];

    // Single capabilities that only higher levels have.
    if (level <= 1 && hasAll(kShaderCapsMRT4))
        level = 2;
    if (level <= 2 && (hasAll(kShaderCaps2DArray) || hasAll(kShaderCapsInstancing)))
        level = 3;
    if (level <= 3 && hasAll(kShaderCapsGeometry))
        level = 4;
    if (level <= 4 && (hasAll(kShaderCapsCompute) || hasAll(kShaderCapsMSAATexture)))
        level = 5;
    if (level <= 5 && hasAll(kShaderCapsTessellation))
        level = 6;
    // A mask in which nothing matched, such as 0, counts as 30.
    return kLevels[level == -1 ? 2 : level];
}

GraphicsFormat GraphicsCaps::GetDefaultGraphicsFormat(DefaultFormat kind, int variant) const
{
    // For the LDR format the variant must be 0, 1 or 3, as it indexes an array of two. Other kinds
    // ignore it.
    return kind != kDefaultFormatLDR || variant == 3 ? m_DefaultFormats[kind] : m_DefaultLDRFormats[variant];
}

void GraphicsCaps::InitDefaultFormats()
{
    // Takes the first format with the render bit, so the device must have filled in the format
    // bits before. The last resort is returned untested.
    const auto firstToRender = [this](std::initializer_list<GraphicsFormat> formats, GraphicsFormat otherwise)
    {
        for (const GraphicsFormat format : formats)
            if (HasUsageBit(format, kUsageRender))
                return format;
        return otherwise;
    };
    m_DefaultLDRFormats[0] = kFormatRGBA8_UNorm;
    m_DefaultLDRFormats[1] = kFormatRGBA8_SRGB;
    m_DefaultFormats[kDefaultFormatHDR] =
        firstToRender({kFormatRGBA16_SFloat, kFormatRGBA32_SFloat}, kFormatRGBA8_UNorm);
    constexpr int32_t kSmallHDR = 2;
    const GraphicsSettings* settings = GetGraphicsSettingsPtr();
    // Reads the tier that is active now; a later change of tier has no effect on the HDR format
    // until this runs again. If the small format can't be drawn into, the choice made above stays,
    // since it is passed as the last resort.
    if (settings && settings->m_TierSettings[m_ActiveTier].hdrMode == kSmallHDR)
        m_DefaultFormats[kDefaultFormatHDR] =
            firstToRender({kFormatRG11B10_UFloat}, m_DefaultFormats[kDefaultFormatHDR]);
    m_DefaultFormats[kDefaultFormatDepthStencil] = firstToRender({kFormatD24_UNorm_S8_UInt}, kFormatD32_SFloat_S8_UInt);
    m_DefaultFormats[kDefaultFormatShadow] = firstToRender({kFormatD16_UNorm}, kFormatD32_SFloat);
    m_DefaultFormats[kDefaultFormatVideo] = kFormatYUV;
    // Has to come after the two LDR formats are set, because it copies one of them.
    UpdateDefaultLDRFormat();
}

void GraphicsCaps::UpdateDefaultLDRFormat()
{
    // Index 1 is the sRGB format, taken in linear colour space. The result is stored, so this must
    // be called again when the colour space changes.
    m_DefaultFormats[kDefaultFormatLDR] = m_DefaultLDRFormats[GetActiveColorSpace() == kLinearColorSpace];
}

namespace
{
bool IsOneOf(GraphicsFormat format, std::initializer_list<GraphicsFormat> formats)
{
    return contains(formats, format);
}
} // namespace

bool CapsFormatHasGetPixels(GraphicsFormat format)
{
    // BC textures can be read this way but not written.
    return IsBCFormat(format) || CapsFormatHasSetPixels(format);
}

/// The formats of images that the processor works on.
bool CapsFormatHasSetPixels(GraphicsFormat format)
{
    // The sRGB formats are turned into their linear twins first, so they count although the list
    // doesn't name them.
    return IsOneOf(GetLinearFormat(format),
                   {kFormatR8_UNorm,      kFormatRG8_UNorm,     kFormatRGB8_UNorm,   kFormatRGBA8_UNorm,
                    kFormatR16_UNorm,     kFormatRG16_UNorm,    kFormatRGB16_UNorm,  kFormatRGBA16_UNorm,
                    kFormatR32_UInt,      kFormatR32_SInt,      kFormatR16_SFloat,   kFormatRG16_SFloat,
                    kFormatRGBA16_SFloat, kFormatR32_SFloat,    kFormatRG32_SFloat,  kFormatRGB32_SFloat,
                    kFormatRGBA32_SFloat, kFormatAlpha8_UNorm,  kFormatBGR8_UNorm,   kFormatBGRA8_UNorm,
                    kFormatRGBA4_UNorm,   kFormatBGRA4_UNorm,   kFormatB5G6B5_UNorm, kFormatRGB9E5_UFloat,
                    kFormatARGB8_UNorm,   kFormatARGB32_SFloat, kFormatYUV});
}

bool CapsFormatHasSetPixels32(GraphicsFormat format)
{
    // Compares the format as it is, which is why sRGB variants are listed here one by one.
    return IsOneOf(format, {kFormatR8_SRGB, kFormatRGB8_SRGB, kFormatRGBA8_SRGB, kFormatR8_UNorm, kFormatRGB8_UNorm,
                            kFormatRGBA8_UNorm, kFormatAlpha8_UNorm, kFormatBGR8_SRGB, kFormatBGRA8_SRGB,
                            kFormatBGR8_UNorm, kFormatBGRA8_UNorm, kFormatARGB8_SRGB, kFormatARGB8_UNorm});
}

bool CapsFormatHasReadPixels(const GraphicsCaps& caps, GraphicsFormat format)
{
    // The ranges rely on the order of the GraphicsFormat enum: a format inserted between their
    // ends would count as readable.
    return (format >= kFormatR8_SRGB && format <= kFormatRGBA8_UNorm) ||
           (format >= kFormatR16_UNorm && format <= kFormatRGBA16_UNorm) ||
           (format >= kFormatRGBA16_SFloat && format <= kFormatRGBA32_SFloat) ||
           IsOneOf(format, {kFormatR16_SFloat, kFormatRG16_SFloat, kFormatAlpha8_UNorm, kFormatRG11B10_UFloat,
                            kFormatARGB8_SRGB, kFormatARGB8_UNorm, kFormatARGB32_SFloat}) ||
           (format == kFormatB5G6B5_UNorm && caps.m_ReadsB5G6B5Pixels);
}

bool CapsFormatHasStencilSampling(const GraphicsCaps& caps, GraphicsFormat format)
{
    return contains(caps.m_StencilSamplingFormats, uint32_t(format));
}

// --- The whole ---

void GraphicsCaps::FinishInitialization()
{
    // Memory that can't be determined becomes 0, which the next condition takes as enough.
    const uint64_t memory = Host::SystemInformation::Get().GetPhysicalMemory().value_or(0) >> 20; // in MB
    // Uses limits and shader capabilities that the device sets, so it can't be worked out earlier.
    // The size is cut to whole megabytes: 449 is too little, 450 will do.
    m_HasDeferred = m_MaxRenderTargets >= 4 && HasShaderCapabilities(kShaderCapsDeferred) &&
                    m_HasDeferredPrerequisites && (memory == 0 || memory > 449);
    // A negative setting leaves the device's number alone. 0 turns asynchronous creation off, as
    // HasAsyncPSOCreation asks for more than 0.
    if (g_MaxAsyncPSOJobCount >= 0)
        m_MaxAsyncPSOJobCount = g_MaxAsyncPSOJobCount;
    // Comes last, so that listeners see the final values.
    GlobalCallbacks::Get().graphicsCapsReady.Invoke();
}

void GraphicsCaps::ReleaseStrings()
{
    // The messages of CheckGraphicsRequirements name the GPU by the first of these, so that check
    // belongs before the release.
    for (core::string* text :
         {&m_RendererString, &m_VendorString, &m_DriverVersionString, &m_FixedVersionString, &m_DriverLibraryString})
        *text = core::string();
}

core::string CheckGraphicsRequirements(const GraphicsCaps& caps)
{
    const char* const gpu = caps.m_RendererString.c_str();
    const GfxDeviceType renderer = GetGfxDeviceRendererType();
    // The null device draws nothing and is let through in any colour space.
    if (!caps.m_SupportsLinearRendering && renderer != kGfxDeviceNull && GetActiveColorSpace() == kLinearColorSpace)
        return core::Format("Your GPU (%s) or driver doesn't support linear rendering", gpu);

    const bool isES = renderer == kGfxDeviceOpenGLES2 || renderer == kGfxDeviceOpenGLES3;
    // The versions below concern OpenGL alone; other devices have passed by now.
    if (!isES && renderer != kGfxDeviceOpenGLCore)
        return core::string();
    constexpr uint32_t kLeastVersions[] = {0, 20, 30, 31, 31, 32}; // of ES, by level
    const uint32_t level = caps.m_OpenGLLevel;
    // A level outside the table is treated like level 0, whose least version is 0, so it passes.
    // Desktop OpenGL needs 3.2 whatever its level.
    const uint32_t least = isES ? kLeastVersions[level < std::size(kLeastVersions) ? level : 0] : 32;
    const uint32_t version = caps.m_OpenGLVersion;
    if (version >= least)
        return core::string();
    // Version 0 would read as "only supports OpenGL 0.0" in the general message, so it gets its
    // own.
    if (isES && level == kGfxLevelES3 && version == 0)
        return core::Format("Your GPU (%s) or driver doesn't support OpenGL ES 3", gpu);
    const char* const api = isES ? "OpenGL ES" : "OpenGL";
    // Versions are tens and ones: a least version of 31 is printed as 3.1, and a device's 30 as
    // 3.0.
    return core::Format("%s %i.%i is required. Your GPU (%s) or %s drivers only supports OpenGL %i.%i", api, least / 10,
                        least % 10, gpu, api, version / 10, version % 10);
}
