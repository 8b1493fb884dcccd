/*
 * Works out what the current OpenGL context can do with each graphics format and stores it as one
 * bit mask per format in caps.m_FormatCaps. BuildGLFormatUsageTable fills a FormatUsages table
 * from the level and the extensions, copies it to caps, adds the usages that follow from others
 * and then picks the default formats from the result. DetectGLMultisampleSupport adds sample-count
 * bits to the drawable formats, so it has to run after the table is built. The level, the
 * extensions and the shader capabilities must be known before either is called.
 */
#include "Platform/OpenGL/GLCapabilities.h"
#include "Platform/OpenGL/GLExtensions.h"
#include "Platform/OpenGL/GLTranslationTables.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/ColorGamut.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

namespace
{
// The usage enumerators are bit positions, so they are shifted into masks here. Sums such as
// kSample | kFilter can then be stored in one table entry.
constexpr uint32_t kSample = 1 << kUsageSample;
constexpr uint32_t kFilter = 1 << kUsageLinear;
constexpr uint32_t kSparse = 1 << kUsageSparse;
constexpr uint32_t kDraw = 1 << kUsageRender;
constexpr uint32_t kBlend = 1 << kUsageBlend;
constexpr uint32_t kDrawBlend = kDraw | kBlend;
constexpr uint32_t kWrite = 1 << kUsageLoadStore;

// One extension of the list is enough. The fold stops at the first that is there, and it takes no
// notice of isForceClamped, unlike HasUnclamped.
template <class... Extensions>
bool Has(Extensions... extensions)
{
    return (HasGLExtension(extensions) || ...);
}

// Turns a condition into a term that can be joined with others by |, as zero adds no bit.
// If(false, kDrawBlend) | kFilter is just kFilter.
constexpr uint32_t If(bool condition, uint32_t usages)
{
    return condition ? usages : 0;
}

/// The table while it is built: what the context's level and extensions say of each format.
class FormatUsages
{
public:
    // Only the two references are set here. The constant members below are worked out by their own
    // initializers in the order of their declaration, so m_Caps and m_GL have to stay declared
    // ahead of them.
    explicit FormatUsages(const GraphicsCaps& caps) : m_Caps(caps), m_GL(GetGLCaps()) {}

    void Build();
    // Indexed by GraphicsFormat. A format that no Build method sets keeps zero, which means no
    // usage at all.
    uint32_t usages[kGraphicsFormatCount] = {};

private:
    // For extensions that must not count when the context is held down to a plain level: under
    // isForceClamped the answer is false whatever the driver lists.
    template <class... Extensions>
    bool HasUnclamped(Extensions... extensions) const
    {
        return !m_GL.isForceClamped && Has(extensions...);
    }
    // The same rule for extensions that a browser reports, which are looked up by
    // HasWebGLExtension and not by HasGLExtension.
    template <class... Extensions>
    bool HasWebUnclamped(Extensions... extensions) const
    {
        return !m_GL.isForceClamped && (HasWebGLExtension(extensions) || ...);
    }
    // Assigns and does not add, so a later call for the same format replaces all its bits.
    void Set(std::initializer_list<GraphicsFormat> formats, uint32_t value)
    {
        for (const GraphicsFormat format : formats)
            usages[format] = value;
    }
    // Both ends are included, hence the + 1. The formats between them are taken by their enum
    // order, so a format inserted into such a range gets the same usages.
    void SetRange(GraphicsFormat first, GraphicsFormat last, uint32_t value)
    {
        std::fill(usages + first, usages + last + 1, value);
    }
    /// Formats that memory can be given to tile by tile, if any can.
    void SetSparse(std::initializer_list<GraphicsFormat> formats, uint32_t value)
    {
        // The filter bit alone is no use of a texture: a format that can be neither sampled nor
        // drawn gets no sparse bit, even where sparse textures are supported.
        const bool isUsed = (value & (kSample | kDraw)) != 0;
        Set(formats, value | If(m_Caps.m_SparseTextureSupport && isUsed, kSparse));
    }

    // These methods assign entries from the constant members and read none back, so their order
    // matters only if two of them come to set the same format.
    void BuildBytes();
    void BuildIntegers();
    void BuildShorts();
    void BuildFloats();
    void BuildReordered();
    void BuildPacked();
    void BuildDepths();
    void BuildCompressed();

    // Held by reference, so the table must not outlive the caps it was made from.
    // BuildGLFormatUsageTable keeps it as a local.
    const GraphicsCaps& m_Caps;
    const GraphicsCapsGLES& m_GL;
    // Members below are derived from this one and from each other. Moving one above what it reads
    // would make it use a value not yet initialized.
    const uint32_t m_Level = m_GL.level;
    const bool m_IsDesktop = IsCoreLevel(m_Level);
    const bool m_IsES = IsESLevel(m_Level);
    const bool m_IsES3 = m_IsES && m_Level >= kGfxLevelES3;
    // True on the desktop as well, as it rules out ES2 alone. m_IsES3 is the test that leaves the
    // desktop out.
    const bool m_IsAtLeastES3 = m_Level != kGfxLevelES2;
    // Takes in the desktop only as long as the core levels are numbered above ES32.
    const bool m_IsES32OrDesktop = m_Level >= kGfxLevelES32;

    const uint32_t m_Write = If(m_Caps.HasShaderCapabilities(kShaderCapsCompute), kWrite); // by shaders
    // For formats that shaders may write on the desktop only. Those that ES can write too, such as
    // RGBA8 or R32, use m_Write directly.
    const uint32_t m_DesktopWrite = If(m_IsDesktop, m_Write);
    // One- and two-channel textures: part of the level from ES3 on, an extension on ES2.
    const bool m_HasRG = m_IsAtLeastES3 || HasUnclamped(kGL_EXT_texture_rg);
    const bool m_DrawsSNorm = m_IsDesktop || Has(kGL_EXT_render_snorm);
    // On ES the extension counts only together with ES3. An ES2 context that lists it still does
    // not sample 16-bit normalized formats.
    const bool m_Samples16 = m_IsDesktop || (m_IsES3 && Has(kGL_EXT_texture_norm16));
    // Swizzling is enough, since red and blue can then be exchanged when the texture is read.
    const bool m_HasBGRA =
        m_IsDesktop || m_GL.hasTextureSwizzle ||
        Has(kGL_APPLE_texture_format_BGRA8888, kGL_EXT_texture_format_BGRA8888, kGL_IMG_texture_format_BGRA8888);
    const bool m_HasSRGB = m_IsAtLeastES3 || Has(kGL_EXT_sRGB);
};

// Fills the whole table. CompleteFormatUsages relies on the sample and draw bits being final when
// this returns.
void FormatUsages::Build()
{
    BuildBytes();
    BuildIntegers();
    BuildShorts();
    BuildFloats();
    BuildReordered();
    BuildPacked();
    BuildDepths();
    BuildCompressed();
}

void FormatUsages::BuildBytes()
{
    // The filter bit is set without a condition here and in many entries below. It says nothing by
    // itself: whether the texture can be read at all is told by kSample.
    Set({kFormatR8_SRGB}, kFilter | If(Has(kGL_EXT_texture_sRGB_R8), kSample));
    Set({kFormatRG8_SRGB}, kFilter | If(Has(kGL_EXT_texture_sRGB_RG8), kSample));
    Set({kFormatRGB8_SRGB}, kFilter | If(m_HasSRGB, kSample) | If(m_IsDesktop, kDrawBlend));
    // On ES2 without GL_EXT_sRGB this leaves the filter bit alone, while ES3 and the desktop get
    // sample, filter, draw and blend.
    Set({kFormatRGBA8_SRGB}, kFilter | If(m_HasSRGB, kSample | kDrawBlend));
    // ES2 without the RG extension still samples one channel but cannot draw to it. Two channels,
    // on the next line, can then do neither.
    SetSparse({kFormatR8_UNorm}, kFilter | If(m_IsES || m_HasRG, kSample) | If(m_HasRG, kDrawBlend) | m_DesktopWrite);
    SetSparse({kFormatRG8_UNorm}, kFilter | If(m_HasRG, kSample | kDrawBlend) | m_DesktopWrite);
    Set({kFormatRGB8_UNorm}, kSample | kFilter | kDrawBlend);
    SetSparse({kFormatRGBA8_UNorm}, kSample | kFilter | kDrawBlend | m_Write);

    // Signed formats are sampled from ES3 on, but drawing to them is a separate matter: on ES it
    // takes GL_EXT_render_snorm, and for three channels no extension helps.
    const uint32_t sNorm = kFilter | If(m_IsAtLeastES3, kSample);
    const uint32_t drawnSNorm = sNorm | If(m_DrawsSNorm, kDrawBlend);
    SetSparse({kFormatR8_SNorm, kFormatRG8_SNorm}, drawnSNorm | m_DesktopWrite);
    Set({kFormatRGB8_SNorm}, sNorm | If(m_IsDesktop, kDrawBlend));
    SetSparse({kFormatRGBA8_SNorm}, drawnSNorm | m_Write);
}

// Relies on each group of four formats standing in the enum as one, two, three and four channels
// in a row, so that only the first is named. No filter bit is set, as OpenGL does not filter
// integer textures linearly.
void FormatUsages::BuildIntegers()
{
    const uint32_t sampled = If(m_IsAtLeastES3, kSample);
    for (const GraphicsFormat first :
         {kFormatR8_UInt, kFormatR8_SInt, kFormatR16_UInt, kFormatR16_SInt, kFormatR32_UInt, kFormatR32_SInt})
    {
        // Holds only while the 32-bit formats come after the 8-bit and 16-bit ones in the enum.
        const bool is32 = first >= kFormatR32_UInt;
        const GraphicsFormat r = first, rg = GraphicsFormat(first + 1), rgb = GraphicsFormat(first + 2),
                             rgba = GraphicsFormat(first + 3);
        // With compute shaders on ES, a single channel can be written only at 32 bits: R32_UInt
        // gets the write bit and R16_UInt does not. Four channels, further down, get it at each
        // width.
        SetSparse({r}, sampled | (is32 ? m_Write : m_DesktopWrite));
        SetSparse({rg}, sampled | m_DesktopWrite);
        Set({rgb}, sampled);
        // Replaces the entry just set with the same usages and, where supported, the sparse bit.
        // Three channels of 8 or 16 bits never get that bit.
        if (is32)
            SetSparse({rgb}, sampled);
        SetSparse({rgba}, sampled | m_Write);
    }
}

void FormatUsages::BuildShorts()
{
    // Drawing to the unsigned formats hangs on GL_EXT_texture_norm16, but the signed ones below
    // ask for GL_EXT_render_snorm through m_DrawsSNorm.
    const bool isDrawn = m_IsDesktop || Has(kGL_EXT_texture_norm16);
    const uint32_t sampled = kFilter | If(m_Samples16, kSample);
    SetSparse({kFormatR16_UNorm, kFormatRG16_UNorm, kFormatRGBA16_UNorm},
              sampled | If(isDrawn, kDrawBlend) | m_DesktopWrite);
    SetSparse({kFormatR16_SNorm, kFormatRG16_SNorm, kFormatRGBA16_SNorm},
              sampled | If(m_DrawsSNorm, kDrawBlend) | m_DesktopWrite);
    // Three channels are drawn on the desktop alone, and are given neither the sparse nor the
    // write bit.
    Set({kFormatRGB16_UNorm, kFormatRGB16_SNorm}, sampled | If(m_IsDesktop, kDrawBlend));
}

void FormatUsages::BuildFloats()
{
    // ES2 needs an extension for each float width, and it does not count under the clamp. From ES3
    // on both widths are there.
    const bool hasHalf = m_IsAtLeastES3 || HasUnclamped(kGL_OES_texture_half_float);
    const bool hasFloat = m_IsAtLeastES3 || HasUnclamped(kGL_OES_texture_float);
    const uint32_t halfFilter = If(m_IsAtLeastES3 || Has(kGL_OES_texture_half_float_linear), kFilter);
    // ES3 does not filter 32-bit floats by itself, so the extension is asked for on any ES level.
    // Half floats need it on ES2 only.
    const uint32_t floatFilter = If(m_IsDesktop || Has(kGL_OES_texture_float_linear), kFilter);

    const bool hasColorFloat = HasUnclamped(kGL_EXT_color_buffer_float);
    const bool hasColorHalf = HasUnclamped(kGL_EXT_color_buffer_half_float);
    // Matches the series by the start of its number, so "Adreno (TM) 320" and "Adreno (TM) 330"
    // both count.
    const bool isAdreno3 = m_Caps.m_RendererString.find("Adreno (TM) 3") != core::string::npos;
    // Concerns one and two channels. On ES2, GL_EXT_color_buffer_float is enough except on the
    // Adreno 3 series, and there the half-float extension is not tried afterwards, because the
    // first branch has already been taken. With the half-float extension alone, ES2 must also have
    // the RG and half-float texture extensions.
    bool drawsHalf = m_IsES32OrDesktop;
    if (!drawsHalf && hasColorFloat)
        drawsHalf = m_IsAtLeastES3 || !isAdreno3;
    else if (!drawsHalf && hasColorHalf)
        drawsHalf = m_IsAtLeastES3 || (Has(kGL_EXT_texture_rg) && Has(kGL_OES_texture_half_float));
    // Four channels need just one of the color buffer extensions, with no exception for a
    // renderer.
    const bool drawsHalfRGBA = m_IsES32OrDesktop || hasColorFloat || hasColorHalf;
    const bool drawsFloat = m_IsES32OrDesktop || hasColorFloat;
    // The WebGL extension adds drawing to four 32-bit channels only, so R32 and RG32 keep to
    // drawsFloat.
    const bool drawsFloatRGBA = drawsFloat || HasWebUnclamped(kWEBGL_color_buffer_float);
    // Blending into 32-bit floats is a right of its own on ES: a target can be drawable and still
    // not blend. Half floats get both bits together.
    const uint32_t floatBlend = If(m_IsDesktop || Has(kGL_EXT_float_blend), kBlend);

    SetSparse({kFormatR16_SFloat, kFormatRG16_SFloat},
              If(hasHalf && m_HasRG, kSample) | halfFilter | If(drawsHalf, kDrawBlend) | m_DesktopWrite);
    Set({kFormatRGB16_SFloat}, If(hasHalf, kSample) | halfFilter | If(m_IsDesktop, kDrawBlend));
    SetSparse({kFormatRGBA16_SFloat}, If(hasHalf, kSample) | halfFilter | If(drawsHalfRGBA, kDrawBlend) | m_Write);

    // Shared by one and two channels. On ES 3.0 with GL_EXT_color_buffer_float, but without the
    // float blend and float linear extensions, this comes to sample and draw, with neither filter
    // nor blend.
    const uint32_t drawnFloat = If(hasFloat && m_HasRG, kSample) | floatFilter | If(drawsFloat, kDraw | floatBlend);
    SetSparse({kFormatR32_SFloat}, drawnFloat | m_Write);
    SetSparse({kFormatRG32_SFloat}, drawnFloat | m_DesktopWrite);
    Set({kFormatRGB32_SFloat}, If(hasFloat, kSample) | floatFilter | If(m_IsDesktop, kDrawBlend));
    SetSparse({kFormatRGBA32_SFloat},
              If(hasFloat, kSample) | floatFilter | If(drawsFloatRGBA, kDraw | floatBlend) | m_Write);
}

/// Channels in another order, or in another place.
void FormatUsages::BuildReordered()
{
    // Luminance is sampled on ES2 alone, since ES3 contexts can do the same with a red texture and
    // a swizzle.
    const uint32_t luminance = kFilter | If(!m_IsAtLeastES3, kSample);
    // The channels are put in place by swizzling when the texture is read, which helps sampling
    // but not drawing. So the formats that depend on this get no draw bit.
    const bool canSwizzle = m_HasRG && m_GL.hasTextureSwizzle;
    Set({kFormatLuminance8_UNorm}, luminance);
    // Where swizzling is missing this falls back on the luminance rule: ES2 can still sample
    // alpha, while later levels are left with the filter bit.
    Set({kFormatAlpha8_UNorm}, canSwizzle ? kSample | kFilter : luminance);
    Set({kFormatAlpha16_UNorm}, kFilter | If(m_Samples16 && canSwizzle, kSample));
    Set({kFormatBGR8_SRGB, kFormatBGR8_UNorm}, kFilter | If(canSwizzle, kSample));
    Set({kFormatBGRA8_SRGB, kFormatBGRA8_UNorm}, kFilter | If(m_HasBGRA, kSample));
    Set({kFormatBGR8_SNorm, kFormatBGRA8_SNorm}, kFilter | If(m_IsAtLeastES3, kSample));
    // Covers the integer formats from BGR8_UInt to BGRA8_SInt by enum order.
    SetRange(kFormatBGR8_UInt, kFormatBGRA8_SInt, If(m_IsAtLeastES3, kSample));
    // The ARGB orders are for drawing only and never get the sample bit, the reverse of the BGRA
    // entries above.
    Set({kFormatARGB8_SRGB}, kFilter | If(m_HasSRGB && m_HasBGRA, kDrawBlend));
    Set({kFormatARGB8_UNorm}, kFilter | If(m_HasBGRA, kDrawBlend));
}

void FormatUsages::BuildPacked()
{
    // Drawable without blending: the packed 16-bit formats here use kDraw and not kDrawBlend.
    Set({kFormatRGBA4_UNorm, kFormatB5G6B5_UNorm}, kSample | kFilter | kDraw);
    Set({kFormatBGRA4_UNorm, kFormatBGR5A1_UNorm}, kFilter | kDraw);
    // The sparse bit is added directly. SetSparse would come to the same result, as the draw bit
    // is always present.
    Set({kFormatR5G6B5_UNorm}, kFilter | kDraw | If(m_IsDesktop, kSample) | If(m_Caps.m_SparseTextureSupport, kSparse));
    Set({kFormatRGB5A1_UNorm}, kFilter | kDraw | If(m_IsES, kSample));
    Set({kFormatA1RGB5_UNorm}, kFilter | If(m_IsDesktop, kSample | kDraw));

    // Either vendor's extension lets ES2 sample packed floats, but only Apple's pair of extensions
    // counts for drawing in drawsApplePacked.
    const bool hasPackedFloat = m_IsAtLeastES3 || HasUnclamped(kGL_APPLE_texture_packed_float, kGL_NV_packed_float);
    const bool hasApplePacked = HasUnclamped(kGL_APPLE_texture_packed_float);
    // Before ES3 the color buffer extension is not enough by itself: the texture extension must be
    // there too.
    const bool drawsApplePacked = HasUnclamped(kGL_APPLE_color_buffer_packed_float) && (m_IsES3 || hasApplePacked);
    // Starts from the levels that need no extension. Other ES3 levels can gain it by an extension
    // in the branch below, and ES2 by Apple's pair or by GL_NV_packed_float.
    bool drawsPackedFloat = m_IsDesktop || m_Level == kGfxLevelES31AEP || m_Level == kGfxLevelES32;
    if (m_IsES3)
        drawsPackedFloat |= HasUnclamped(kGL_EXT_color_buffer_float, kGL_APPLE_color_buffer_packed_float);
    else if (m_IsES)
        drawsPackedFloat |= drawsApplePacked || HasUnclamped(kGL_NV_packed_float);
    // The shared-exponent format is drawn only by way of Apple's extension, even on the desktop.
    SetSparse({kFormatRGB9E5_UFloat}, kFilter | If(hasPackedFloat, kSample) | If(drawsApplePacked, kDrawBlend));
    SetSparse({kFormatRG11B10_UFloat},
              kFilter | If(hasPackedFloat, kSample) | If(drawsPackedFloat, kDrawBlend) | m_DesktopWrite);

    const bool hasRGB10 = m_IsAtLeastES3 || Has(kGL_EXT_texture_type_2_10_10_10_REV);
    SetSparse({kFormatRGB10A2_UNorm}, kFilter | If(hasRGB10, kSample | kDrawBlend) | m_DesktopWrite);
    Set({kFormatRGB10A2_UInt}, kFilter | m_DesktopWrite);
    Set({kFormatBGR10A2_UNorm, kFormatBGR10A2_UInt}, kFilter | If(m_IsAtLeastES3, kSample));
}

void FormatUsages::BuildDepths()
{
    // Linear filtering of depth is counted on the desktop only. The stencil and shadow entries
    // below set the filter bit by rules of their own.
    const uint32_t filter = If(m_IsDesktop, kFilter);
    Set({kFormatD16_UNorm}, kSample | kDrawBlend | filter);
    Set({kFormatD24_UNorm}, If(m_GL.hasDepth24, kSample | kDrawBlend) | filter);
    // Always drawable, whatever hasPackedDepthStencil says. That flag decides only over sampling
    // and blending.
    Set({kFormatD24_UNorm_S8_UInt}, kDraw | If(m_GL.hasPackedDepthStencil, kSample | kBlend) | filter);
    Set({kFormatD32_SFloat, kFormatD32_SFloat_S8_UInt}, If(m_IsAtLeastES3, kSample | kDrawBlend) | filter);
    Set({kFormatS8_UInt}, kDraw | If(m_GL.hasStencilTexture, kSample | kFilter | kBlend));
    Set({kFormatYUV}, kFilter);
    // The two automatic formats get no sample bit here. Whether they can be drawn depends on flags
    // in caps, which must be set before the table is built.
    Set({kFormatDepthAuto}, If(m_Caps.m_HasDepthTextures, kDraw) | filter);
    Set({kFormatShadowAuto}, kFilter | If(m_Caps.m_HasRenderTextureShadowSampling, kDraw));
}

void FormatUsages::BuildCompressed()
{
    // Compressed formats are never drawn to, so one condition decides each entry: sampled and
    // filtered, or the filter bit alone.
    const auto setSampled = [this](GraphicsFormat first, GraphicsFormat last, bool isSampled)
    { SetRange(first, last, kFilter | If(isSampled, kSample)); };

    const bool hasDXT = m_IsDesktop || HasUnclamped(kGL_EXT_texture_compression_s3tc) ||
                        HasWebUnclamped(kWEBGL_compressed_texture_s3tc, kWEBKIT_WEBGL_compressed_texture_s3tc);
    // Kept apart from hasDXT, as a context can have the linear formats without the sRGB ones. On
    // an Intel GPU they are taken as present unless the context is clamped.
    const bool hasSRGBDXT = m_IsDesktop || HasUnclamped(kGL_EXT_sRGB, kGL_NV_sRGB_formats) ||
                            (!m_GL.isForceClamped && m_GL.isIntel) ||
                            HasWebUnclamped(kWEBGL_compressed_texture_s3tc_srgb);
    // Each linear format has to follow its sRGB twin directly in the enum, as it is reached by
    // adding 1.
    for (const GraphicsFormat sRGB : {kFormatBC1_SRGB, kFormatBC2_SRGB, kFormatBC3_SRGB})
    {
        setSampled(sRGB, sRGB, hasSRGBDXT);
        setSampled(GraphicsFormat(sRGB + 1), GraphicsFormat(sRGB + 1), hasDXT);
    }
    setSampled(kFormatBC4_UNorm, kFormatBC5_SNorm,
               m_IsDesktop || HasUnclamped(kGL_ARB_texture_compression_rgtc, kGL_EXT_texture_compression_rgtc));
    // Part of the level only from core 4.2 on, so earlier desktop levels need an extension too,
    // unlike BC1 to BC5.
    setSampled(kFormatBC6H_UFloat, kFormatBC7_UNorm,
               m_Level >= kGfxLevelCore42 ||
                   HasUnclamped(kGL_ARB_texture_compression_bptc, kGL_EXT_texture_compression_bptc));

    const bool hasPVRTC = HasUnclamped(kGL_IMG_texture_compression_pvrtc) ||
                          HasWebUnclamped(kWEBGL_compressed_texture_pvrtc, kWEBKIT_WEBGL_compressed_texture_pvrtc);
    // Steps over pairs, with sRGB at i and linear at i + 1. The loop depends on the enum keeping
    // that order through the whole PVRTC block.
    for (int i = kFormatRGB_PVRTC_2BPP_SRGB; i <= kFormatRGBA_PVRTC_4BPP_UNorm; i += 2)
    {
        setSampled(GraphicsFormat(i), GraphicsFormat(i), HasUnclamped(kGL_EXT_pvrtc_sRGB));
        setSampled(GraphicsFormat(i + 1), GraphicsFormat(i + 1), hasPVRTC);
    }

    // An AMD GPU is ruled out before anything else is asked, so neither the level nor an extension
    // can bring ETC2 back.
    const bool hasETC2 =
        !m_GL.isAMD && (m_IsES3 || m_Level >= kGfxLevelCore43 || HasUnclamped(kGL_ARB_ES3_compatibility) ||
                        HasWebUnclamped(kWEBGL_compressed_texture_etc));
    // ETC2 decoders also read ETC1 data, so ETC2 support is enough. On AMD, where hasETC2 is
    // false, the ETC1 extensions still count.
    setSampled(kFormatETC_UNorm, kFormatETC_UNorm,
               hasETC2 || HasUnclamped(kGL_OES_compressed_ETC1_RGB8_texture) ||
                   HasWebUnclamped(kWEBGL_compressed_texture_etc1));
    setSampled(kFormatRGB_ETC2_SRGB, kFormatRG_EAC_SNorm, hasETC2);

    setSampled(kFormatASTC4X4_SRGB, kFormatASTC12X12_UNorm,
               m_Level == kGfxLevelES31AEP || m_Level == kGfxLevelES32 ||
                   HasUnclamped(kGL_KHR_texture_compression_astc_ldr) ||
                   HasWebUnclamped(kWEBGL_compressed_texture_astc));
    // No level includes the HDR profile, so this takes the extension even where the formats above
    // come with the level.
    setSampled(kFormatASTC4X4_UFloat, kFormatASTC12X12_UFloat, HasUnclamped(kGL_KHR_texture_compression_astc_hdr));
}

/// The usages that follow from others.
void CompleteFormatUsages(GraphicsCaps& caps)
{
    // Set ahead of the loop, which hands caps to CapsFormatHasReadPixels.
    caps.m_ReadsB5G6B5Pixels = caps.m_IsGLES;
    for (int i = 0; i < kGraphicsFormatCount; ++i)
    {
        const GraphicsFormat format = GraphicsFormat(i);
        // A reference, so the bits are added in place to those copied from the table.
        uint32_t& usages = caps.m_FormatCaps[i];
        // Access to pixels on the CPU side follows from sampling, and reading back follows from
        // drawing. A format with neither bit gains nothing here.
        if (usages & kSample)
            usages |= If(CapsFormatHasGetPixels(format), 1 << kUsageGetPixels) |
                      If(CapsFormatHasSetPixels(format), 1 << kUsageSetPixels) |
                      If(CapsFormatHasSetPixels32(format), 1 << kUsageSetPixels32);
        if (usages & kDraw)
            usages |= If(CapsFormatHasReadPixels(caps, format), 1 << kUsageReadPixels);
    }
}

/// Whether the window has 16 bits a pixel.
bool IsDefaultFramebuffer565(const GLFunctions& gl)
{
    // The zeros matter if a query fails: glGetIntegerv then leaves its output alone and the answer
    // is false. The values describe the framebuffer bound at the time of the call, and alpha is
    // not looked at.
    GLint bits[3] = {};
    gl.glGetIntegerv(GL_RED_BITS, &bits[0]);
    gl.glGetIntegerv(GL_GREEN_BITS, &bits[1]);
    gl.glGetIntegerv(GL_BLUE_BITS, &bits[2]);
    return bits[0] == 5 && bits[1] == 6 && bits[2] == 5;
}

// Needs the finished table in caps, because the choices are made by asking caps.IsFormatSupported.
void ChooseDefaultFormats(const GLFunctions& gl, GraphicsCaps& caps)
{
    // The list is in order of preference. If none of its formats has the usage, the last argument
    // is returned without being checked.
    const auto firstWith =
        [&](FormatUsage usage, std::initializer_list<GraphicsFormat> formats, GraphicsFormat otherwise)
    {
        const auto* found = std::find_if(formats.begin(), formats.end(),
                                         [&](GraphicsFormat format) { return caps.IsFormatSupported(format, usage); });
        return found != formats.end() ? *found : otherwise;
    };
    // Has to come first, so that the choices below replace the general defaults and are not
    // overwritten by them.
    caps.InitDefaultFormats();
    caps.m_DefaultLDRFormats[0] = kFormatRGBA8_UNorm;
    // Slot 1 prefers the sRGB format and falls back to the linear one of slot 0 where sRGB cannot
    // be drawn, as on ES2 without GL_EXT_sRGB.
    caps.m_DefaultLDRFormats[1] = firstWith(kUsageRender, {kFormatRGBA8_SRGB}, kFormatRGBA8_UNorm);
    caps.SetDefaultDepthStencilFormat(GetSupportedDepthStencilFormat(kFormatD24_UNorm_S8_UInt, kUsageRender, true));
    const bool showsP3 = GetActiveColorGamut() == kColorGamutP3 && IsColorGamutSupported(kColorGamutP3);
    // The order of the tests keeps OpenGL from being queried before a master context exists. A P3
    // display keeps the 8-bit format even if the window reports 5, 6 and 5 bits.
    if (caps.m_IsGLES && IsMasterGraphicsContextCreated() && IsDefaultFramebuffer565(gl) && !showsP3)
        caps.m_DefaultLDRFormats[0] = kFormatB5G6B5_UNorm;
    // Comes after both slots are final and before the HDR choice, which may fall back on the LDR
    // default.
    caps.UpdateDefaultLDRFormat();
    caps.SetDefaultHDRFormat(firstWith(kUsageRender, {kFormatRGBA16_SFloat, kFormatRGBA32_SFloat},
                                       caps.GetDefaultGraphicsFormat(kDefaultFormatLDR)));
    // ES3 without GL_EXT_texture_norm16 cannot sample R16_UNorm, so it gets R16_SFloat. ES2
    // without the half-float and RG extensions ends at R8_UNorm.
    caps.m_DefaultChannel16Format = firstWith(kUsageSample, {kFormatR16_UNorm, kFormatR16_SFloat}, kFormatR8_UNorm);
}
} // namespace

// The copy overwrites whole entries, including sample-count bits from an earlier
// DetectGLMultisampleSupport, which must then be run again.
void BuildGLFormatUsageTable(const GLFunctions& gl, GraphicsCaps& caps)
{
    FormatUsages table(caps);
    table.Build();
    std::copy(std::begin(table.usages), std::end(table.usages), caps.m_FormatCaps);
    CompleteFormatUsages(caps);
    ChooseDefaultFormats(gl, caps);
}

// Adds bits to the existing entries and clears none. It needs the draw bits from
// BuildGLFormatUsageTable and the internal formats in tables.
void DetectGLMultisampleSupport(const GLFunctions& gl, const GLTranslationTables& tables, GraphicsCaps& caps)
{
    // The most counts that the driver may write for one format. The same number bounds the query,
    // so the array cannot overflow.
    constexpr int kMaxCounts = 8;
    constexpr struct
    {
        GLint samples;
        uint32_t usage;
    } kUsages[] = {{2, kUsageMSAA2x}, {4, kUsageMSAA4x}, {8, kUsageMSAA8x}, {16, kUsageMSAA16x}, {32, kUsageMSAA32x}};
    const GLint most = GLint(GetGLCaps().maxAASamples);
    // The pointer is tested as well as the level, because a function that was not found stays
    // null.
    const bool canAsk = GetGLCaps().level != kGfxLevelES2 && gl.glGetInternalformativ;
    // With fewer than two samples there is no multisampling, and no format gets any of these bits.
    if (most < 2)
        return;
    for (int i = 0; i < kGraphicsFormatCount; ++i)
    {
        const GLenum internalFormat = tables.GetGLFormatDesc(GraphicsFormat(i)).internalFormat;
        if (!(caps.m_FormatCaps[i] & kDraw))
            continue;
        GLint counts[kMaxCounts];
        // Marks the places that the driver does not fill. As -1 equals none of the sample counts,
        // a format without an internal format, which is never asked about, gets no bits.
        std::fill(std::begin(counts), std::end(counts), -1);
        if (canAsk && internalFormat)
            gl.glGetInternalformativ(GL_RENDERBUFFER, internalFormat, GL_SAMPLES, kMaxCounts, counts);
        for (const auto& [samples, usage] : kUsages)
        {
            // An answer from the driver is matched exactly: 8, 4 and 2 give MSAA8x, 4x and 2x.
            // Without the query, each count up to the maximum is taken as supported, so a maximum
            // of 4 gives 2x and 4x for each drawable format.
            const bool isThere = canAsk ? contains(counts, samples) : samples <= most;
            caps.m_FormatCaps[i] |= If(isThere, 1U << usage);
        }
    }
}
