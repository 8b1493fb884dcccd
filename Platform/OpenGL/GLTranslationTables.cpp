/*
 * Fills the tables that turn the engine's texture formats, vertex formats, object kinds and
 * framebuffer roles into OpenGL constants, and tells which texture dimension a GL target or
 * sampler type belongs to. InitGLTranslationTables builds the starting state: it copies constant
 * tables into the members and then adjusts entries to the level and capabilities of the context.
 * Formats are reached by direct index, while sampler types and additional targets sit in lists
 * sorted by GL name for binary search. RegisterGLTextureTarget can extend those lists later, and
 * the lookups then find the new entries beside the built-in ones.
 */
#include "Platform/OpenGL/GLTranslationTables.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>
#include <iterator>

// --- Formats ---

namespace
{
// One uncompressed format with its GL triple. InitFormats uses the first member as the index into
// m_Formats, so the order of the rows does not matter, but a second row for the same format would
// overwrite the first.
struct FormatRow
{
    GraphicsFormat format;
    GLenum internalFormat;
    // Layout of the pixels handed to GL on upload; it ends up in the format member of
    // GLFormatDesc.
    GLenum pixels;
    GLenum type;
};

// Formats that are the same in every context. If channels lie in another order in memory, the texture's swizzle puts
// them right.
constexpr FormatRow kFormats[] = {
    {kFormatR8_SRGB, GL_SR8_EXT, GL_RED, GL_UNSIGNED_BYTE},
    {kFormatRG8_SRGB, GL_SRG8_EXT, GL_RG, GL_UNSIGNED_BYTE},
    {kFormatRGB8_SRGB, GL_SRGB8, GL_RGB, GL_UNSIGNED_BYTE},
    {kFormatRGBA8_SRGB, GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {kFormatR8_UNorm, GL_R8, GL_RED, GL_UNSIGNED_BYTE},
    {kFormatRG8_UNorm, GL_RG8, GL_RG, GL_UNSIGNED_BYTE},
    {kFormatRGB8_UNorm, GL_RGB8, GL_RGB, GL_UNSIGNED_BYTE},
    {kFormatRGBA8_UNorm, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {kFormatR8_SNorm, GL_R8_SNORM, GL_RED, GL_BYTE},
    {kFormatRG8_SNorm, GL_RG8_SNORM, GL_RG, GL_BYTE},
    {kFormatRGB8_SNorm, GL_RGB8_SNORM, GL_RGB, GL_BYTE},
    {kFormatRGBA8_SNorm, GL_RGBA8_SNORM, GL_RGBA, GL_BYTE},
    {kFormatR8_UInt, GL_R8UI, GL_RED_INTEGER, GL_UNSIGNED_BYTE},
    {kFormatRG8_UInt, GL_RG8UI, GL_RG_INTEGER, GL_UNSIGNED_BYTE},
    {kFormatRGB8_UInt, GL_RGB8UI, GL_RGB_INTEGER, GL_UNSIGNED_BYTE},
    {kFormatRGBA8_UInt, GL_RGBA8UI, GL_RGBA_INTEGER, GL_UNSIGNED_BYTE},
    {kFormatR8_SInt, GL_R8I, GL_RED_INTEGER, GL_BYTE},
    {kFormatRG8_SInt, GL_RG8I, GL_RG_INTEGER, GL_BYTE},
    {kFormatRGB8_SInt, GL_RGB8I, GL_RGB_INTEGER, GL_BYTE},
    {kFormatRGBA8_SInt, GL_RGBA8I, GL_RGBA_INTEGER, GL_BYTE},
    {kFormatR16_UNorm, GL_R16, GL_RED, GL_UNSIGNED_SHORT},
    {kFormatRG16_UNorm, GL_RG16, GL_RG, GL_UNSIGNED_SHORT},
    {kFormatRGB16_UNorm, GL_RGB16, GL_RGB, GL_UNSIGNED_SHORT},
    {kFormatRGBA16_UNorm, GL_RGBA16, GL_RGBA, GL_UNSIGNED_SHORT},
    {kFormatR16_SNorm, GL_R16_SNORM, GL_RED, GL_SHORT},
    {kFormatRG16_SNorm, GL_RG16_SNORM, GL_RG, GL_SHORT},
    {kFormatRGB16_SNorm, GL_RGB16_SNORM, GL_RGB, GL_SHORT},
    {kFormatRGBA16_SNorm, GL_RGBA16_SNORM, GL_RGBA, GL_SHORT},
    {kFormatR16_UInt, GL_R16UI, GL_RED_INTEGER, GL_UNSIGNED_SHORT},
    {kFormatRG16_UInt, GL_RG16UI, GL_RG_INTEGER, GL_UNSIGNED_SHORT},
    {kFormatRGB16_UInt, GL_RGB16UI, GL_RGB_INTEGER, GL_UNSIGNED_SHORT},
    {kFormatRGBA16_UInt, GL_RGBA16UI, GL_RGBA_INTEGER, GL_UNSIGNED_SHORT},
    {kFormatR16_SInt, GL_R16I, GL_RED_INTEGER, GL_SHORT},
    {kFormatRG16_SInt, GL_RG16I, GL_RG_INTEGER, GL_SHORT},
    {kFormatRGB16_SInt, GL_RGB16I, GL_RGB_INTEGER, GL_SHORT},
    {kFormatRGBA16_SInt, GL_RGBA16I, GL_RGBA_INTEGER, GL_SHORT},
    {kFormatR32_UInt, GL_R32UI, GL_RED_INTEGER, GL_UNSIGNED_INT},
    {kFormatRG32_UInt, GL_RG32UI, GL_RG_INTEGER, GL_UNSIGNED_INT},
    {kFormatRGB32_UInt, GL_RGB32UI, GL_RGB_INTEGER, GL_UNSIGNED_INT},
    {kFormatRGBA32_UInt, GL_RGBA32UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT},
    {kFormatR32_SInt, GL_R32I, GL_RED_INTEGER, GL_INT},
    {kFormatRG32_SInt, GL_RG32I, GL_RG_INTEGER, GL_INT},
    {kFormatRGB32_SInt, GL_RGB32I, GL_RGB_INTEGER, GL_INT},
    {kFormatRGBA32_SInt, GL_RGBA32I, GL_RGBA_INTEGER, GL_INT},
    {kFormatR16_SFloat, GL_R16F, GL_RED, GL_HALF_FLOAT},
    {kFormatRG16_SFloat, GL_RG16F, GL_RG, GL_HALF_FLOAT},
    {kFormatRGB16_SFloat, GL_RGB16F, GL_RGB, GL_HALF_FLOAT},
    {kFormatRGBA16_SFloat, GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT},
    {kFormatR32_SFloat, GL_R32F, GL_RED, GL_FLOAT},
    {kFormatRG32_SFloat, GL_RG32F, GL_RG, GL_FLOAT},
    {kFormatRGB32_SFloat, GL_RGB32F, GL_RGB, GL_FLOAT},
    {kFormatRGBA32_SFloat, GL_RGBA32F, GL_RGBA, GL_FLOAT},
    {kFormatLuminance8_UNorm, GL_LUMINANCE, GL_LUMINANCE, GL_UNSIGNED_BYTE},
    {kFormatAlpha8_UNorm, GL_R8, GL_RED, GL_UNSIGNED_BYTE},
    {kFormatAlpha16_UNorm, GL_R16, GL_RED, GL_UNSIGNED_SHORT},
    {kFormatBGR8_SRGB, GL_SRGB8, GL_RGB, GL_UNSIGNED_BYTE},
    {kFormatBGRA8_SRGB, GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {kFormatBGR8_UNorm, GL_RGB8, GL_RGB, GL_UNSIGNED_BYTE},
    {kFormatBGRA8_UNorm, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {kFormatBGR8_SNorm, GL_RGB16_SNORM, GL_RGB, GL_BYTE},
    {kFormatBGRA8_SNorm, GL_RGBA16_SNORM, GL_RGBA, GL_BYTE},
    {kFormatBGR8_UInt, GL_RGB32UI, GL_RGB_INTEGER, GL_UNSIGNED_BYTE},
    {kFormatBGRA8_UInt, GL_RGBA32UI, GL_RGBA_INTEGER, GL_UNSIGNED_BYTE},
    {kFormatBGR8_SInt, GL_RGB32I, GL_RGB_INTEGER, GL_BYTE},
    {kFormatBGRA8_SInt, GL_RGBA32I, GL_RGBA_INTEGER, GL_BYTE},
    {kFormatRGBA4_UNorm, GL_RGBA4, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4},
    {kFormatBGRA4_UNorm, GL_RGBA4, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4},
    {kFormatR5G6B5_UNorm, GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5},
    {kFormatB5G6B5_UNorm, GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5},
    {kFormatRGB5A1_UNorm, GL_RGB5_A1, GL_RGBA, GL_UNSIGNED_SHORT_5_5_5_1},
    {kFormatBGR5A1_UNorm, GL_RGB5_A1, GL_RGBA, GL_UNSIGNED_SHORT_5_5_5_1},
    {kFormatA1RGB5_UNorm, GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_5_5_5_1},
    {kFormatRGB9E5_UFloat, GL_RGB9_E5, GL_RGB, GL_UNSIGNED_INT_5_9_9_9_REV},
    {kFormatRG11B10_UFloat, GL_R11F_G11F_B10F, GL_RGB, GL_UNSIGNED_INT_10F_11F_11F_REV},
    {kFormatRGB10A2_UNorm, GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV},
    {kFormatRGB10A2_UInt, GL_RGB10_A2UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT_2_10_10_10_REV},
    {kFormatBGR10A2_UNorm, GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV},
    {kFormatBGR10A2_UInt, GL_RGB10_A2UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT_2_10_10_10_REV},
    {kFormatARGB8_SRGB, GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {kFormatARGB8_UNorm, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {kFormatARGB32_SFloat, GL_RGBA32F, GL_RGBA, GL_FLOAT},
    {kFormatD16_UNorm, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT},
    {kFormatD24_UNorm, GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT},
    {kFormatD24_UNorm_S8_UInt, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8},
    {kFormatD32_SFloat, GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT},
    {kFormatD32_SFloat_S8_UInt, GL_DEPTH32F_STENCIL8, GL_DEPTH_STENCIL, GL_FLOAT_32_UNSIGNED_INT_24_8_REV},
    {kFormatS8_UInt, GL_STENCIL_INDEX8, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE},
    {kFormatShadowAuto, GL_RGBA4, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4},
};

// The formats from kFormatBC1_SRGB on.
constexpr GLenum kCompressedFormats[] = {
    GL_COMPRESSED_SRGB_S3TC_DXT1_EXT,
    GL_COMPRESSED_RGBA_S3TC_DXT1_EXT,
    GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT3_EXT,
    GL_COMPRESSED_RGBA_S3TC_DXT3_EXT,
    GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT5_EXT,
    GL_COMPRESSED_RGBA_S3TC_DXT5_EXT,
    GL_COMPRESSED_RED_RGTC1,
    GL_COMPRESSED_SIGNED_RED_RGTC1,
    GL_COMPRESSED_RG_RGTC2,
    GL_COMPRESSED_SIGNED_RG_RGTC2,
    GL_COMPRESSED_RGB_BPTC_UNSIGNED_FLOAT,
    GL_COMPRESSED_RGB_BPTC_SIGNED_FLOAT,
    GL_COMPRESSED_SRGB_ALPHA_BPTC_UNORM,
    GL_COMPRESSED_RGBA_BPTC_UNORM,
    GL_COMPRESSED_SRGB_PVRTC_2BPPV1_EXT,
    GL_COMPRESSED_RGB_PVRTC_2BPPV1_IMG,
    GL_COMPRESSED_SRGB_PVRTC_4BPPV1_EXT,
    GL_COMPRESSED_RGB_PVRTC_4BPPV1_IMG,
    GL_COMPRESSED_SRGB_ALPHA_PVRTC_2BPPV1_EXT,
    GL_COMPRESSED_RGBA_PVRTC_2BPPV1_IMG,
    GL_COMPRESSED_SRGB_ALPHA_PVRTC_4BPPV1_EXT,
    GL_COMPRESSED_RGBA_PVRTC_4BPPV1_IMG,
    GL_COMPRESSED_RGB8_ETC2,
    GL_COMPRESSED_SRGB8_ETC2,
    GL_COMPRESSED_RGB8_ETC2,
    GL_COMPRESSED_SRGB8_PUNCHTHROUGH_ALPHA1_ETC2,
    GL_COMPRESSED_RGB8_PUNCHTHROUGH_ALPHA1_ETC2,
    GL_COMPRESSED_SRGB8_ALPHA8_ETC2_EAC,
    GL_COMPRESSED_RGBA8_ETC2_EAC,
    GL_COMPRESSED_R11_EAC,
    GL_COMPRESSED_SIGNED_R11_EAC,
    GL_COMPRESSED_RG11_EAC,
    GL_COMPRESSED_SIGNED_RG11_EAC,
};
// The entries carry no key of their own: entry i belongs to kFormatBC1_SRGB + i. The 33 entries
// must therefore fill the enum exactly up to the first ASTC format. This catches a missing or
// surplus entry, but not two that have changed places.
static_assert(kFormatBC1_SRGB + std::size(kCompressedFormats) == kFormatASTC4X4_SRGB);

// Formats by the sides of their blocks: 4, 5, 6, 8, 10 and 12 pixels.
constexpr struct
{
    // The linear name serves both the UNorm and the UFloat format of a block size, since GL has no
    // separate internal format for HDR blocks.
    GLenum sRGB, linear;
} kASTC[] = {
    {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_4x4_KHR, GL_COMPRESSED_RGBA_ASTC_4x4_KHR},
    {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_5x5_KHR, GL_COMPRESSED_RGBA_ASTC_5x5_KHR},
    {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_6x6_KHR, GL_COMPRESSED_RGBA_ASTC_6x6_KHR},
    {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_8x8_KHR, GL_COMPRESSED_RGBA_ASTC_8x8_KHR},
    {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_10x10_KHR, GL_COMPRESSED_RGBA_ASTC_10x10_KHR},
    {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_12x12_KHR, GL_COMPRESSED_RGBA_ASTC_12x12_KHR},
};
} // namespace

// Writes the table defaults first and then overrides single entries, so every adjustment has to
// come after the three loops. Later adjustments also read what earlier ones wrote, as with bgra
// and the depth formats. Capabilities come from GetGLCaps() as well as from caps, so both must be
// filled in before this runs.
void GLTranslationTables::InitFormats(const GraphicsCaps& caps, uint32_t level)
{
    const GraphicsCapsGLES& gl = GetGLCaps();
    const bool isES2 = level == kGfxLevelES2;
    for (const FormatRow& row : kFormats)
        m_Formats[row.format] = {row.internalFormat, row.pixels, row.type, gl.hasTextureStorage};
    // Compressed uploads pass only an internal format and a size in bytes, so the pixel format and
    // type stay 0. For example, i = 6 gives kFormatBC1_SRGB + 6 the name GL_COMPRESSED_RED_RGTC1.
    for (size_t i = 0; i < std::size(kCompressedFormats); ++i)
        m_Formats[kFormatBC1_SRGB + i] = {kCompressedFormats[i], 0, 0, gl.hasTextureStorage};
    for (size_t i = 0; i < std::size(kASTC); ++i)
    {
        // In the enum, sRGB and UNorm alternate for each block size, hence the step of 2, while
        // the UFloat formats follow one another with a step of 1. For 6x6 blocks, i is 2: the sRGB
        // and UNorm entries lie 4 past their 4x4 formats, the UFloat entry only 2 past its own.
        m_Formats[kFormatASTC4X4_SRGB + 2 * i] = {kASTC[i].sRGB, 0, 0, gl.hasTextureStorage};
        m_Formats[kFormatASTC4X4_UNorm + 2 * i] = {kASTC[i].linear, 0, 0, gl.hasTextureStorage};
        m_Formats[kFormatASTC4X4_UFloat + i] = {kASTC[i].linear, 0, 0, gl.hasTextureStorage};
    }
    if (isES2)
    {
        // ES 2.0 has no ETC2 in its core, so plain ETC takes the name from the ETC1 extension.
        m_Formats[kFormatETC_UNorm].internalFormat = GL_ETC1_RGB8_OES;
        // The OES extension for half floats has its own enum value, different from the
        // GL_HALF_FLOAT of later versions. The loop relies on the four 16-bit float formats being
        // neighbours in the enum.
        for (int i = kFormatR16_SFloat; i <= kFormatRGBA16_SFloat; ++i)
            m_Formats[i].type = GL_HALF_FLOAT_OES;
    }

    // Without sized formats, pixels say themselves that they are sRGB.
    if (isES2 && !gl.hasTextureStorage)
    {
        const bool hasSRGB = caps.m_SupportsLinearRendering;
        for (const GraphicsFormat format : {kFormatRGB8_SRGB, kFormatBGR8_SRGB})
        {
            m_Formats[format].internalFormat = GL_SRGB;
            m_Formats[format].format = hasSRGB ? GL_SRGB : GL_RGB;
        }
        for (const GraphicsFormat format : {kFormatRGBA8_SRGB, kFormatBGRA8_SRGB, kFormatARGB8_SRGB})
            m_Formats[format].internalFormat = GL_SRGB_ALPHA;
        m_Formats[kFormatRGBA8_SRGB].format = hasSRGB ? GL_SRGB_ALPHA : GL_RGBA;
    }
    // Without red textures the single channel is stored as luminance. Sampling that returns the
    // value in red, green and blue, so shaders that read red still get it.
    if (!gl.hasTextureRG)
        m_Formats[kFormatR8_UNorm] = {GL_LUMINANCE, GL_LUMINANCE, GL_UNSIGNED_BYTE, gl.hasTextureStorage};

    GLFormatDesc& bgra = m_Formats[kFormatBGRA8_UNorm];
    // With a swizzle, BGRA pixels are uploaded as if they were RGBA and the channels are exchanged
    // when sampling. Without one, GL has to be told the real order through GL_BGRA.
    if (gl.hasTextureSwizzle)
    {
        // Plain ES 2.0 wants the internal format of glTexImage2D to equal the pixel format, so the
        // sized GL_RGBA8 from the table gives way to GL_RGBA.
        if (isES2 && !gl.hasTextureStorage)
            bgra.internalFormat = GL_RGBA;
    }
    else
    {
        bgra.format = GL_BGRA;
        // Core levels keep GL_RGBA8 as the storage and only read the pixels as GL_BGRA. Elsewhere
        // the internal format has to name BGRA too: sized for texture storage, unsized for
        // glTexImage2D.
        if (!IsCoreLevel(level))
            bgra.internalFormat = gl.hasTextureStorage ? GL_BGRA8_EXT : GL_BGRA;
        // The table keeps alpha in a red texture, which needs a swizzle to bring it back to the
        // alpha channel. Here a real alpha texture replaces it. GL_ALPHA is unsized and
        // glTexStorage takes only sized formats, so the entry is never immutable.
        m_Formats[kFormatAlpha8_UNorm] = {GL_ALPHA, GL_ALPHA, GL_UNSIGNED_BYTE, false};
        m_Formats[kFormatLuminance8_UNorm].isImmutable = false;
    }
    // Stands after both branches because the choice between GL_RGBA and GL_BGRA is made there.
    m_Formats[kFormatBGRA8_SRGB].format = bgra.format;

    // Depth takes what there is.
    GLFormatDesc& d16 = m_Formats[kFormatD16_UNorm];
    GLFormatDesc& d24 = m_Formats[kFormatD24_UNorm];
    // Comes before the test for 24 bits, so that a 24-bit format falling back to 16 bits also gets
    // the nonlinear variant.
    if (gl.hasNonlinearDepth)
        d16.internalFormat = GL_DEPTH_COMPONENT16_NONLINEAR_NV;
    if (!gl.hasDepth24)
    {
        // The type changes together with the internal format, because 16-bit depth is uploaded as
        // unsigned shorts rather than as 32-bit integers.
        d24.internalFormat = d16.internalFormat;
        d24.type = GL_UNSIGNED_SHORT;
    }
    // Copies d24 after its own fallback, and the stencil bits are lost. With neither 24-bit depth
    // nor packed stencil, kFormatD24_UNorm_S8_UInt therefore ends up as the 16-bit depth entry.
    if (!gl.hasPackedDepthStencil)
        m_Formats[kFormatD24_UNorm_S8_UInt] = d24;
    // Has to be the last step, since it copies the result of all depth fallbacks above.
    m_Formats[kFormatDepthAuto] = m_Formats[kFormatD24_UNorm_S8_UInt];
}

// --- The rest ---

void GLTranslationTables::InitGLTranslationTables(const GraphicsCaps& caps, uint32_t level)
{
    InitFormats(caps, level);

    // Several sampler types share one dimension: shadow, integer and multisampled samplers count
    // the same as the plain one.
    constexpr struct
    {
        TextureDimension dimension;
        GLenum samplerType;
    } kSamplers[] = {
        {kTexDim2D, GL_SAMPLER_2D},
        {kTexDim2D, GL_SAMPLER_2D_SHADOW},
        {kTexDim2D, GL_SAMPLER_2D_MULTISAMPLE},
        {kTexDim2D, GL_INT_SAMPLER_2D},
        {kTexDim2D, GL_INT_SAMPLER_2D_MULTISAMPLE},
        {kTexDim2D, GL_UNSIGNED_INT_SAMPLER_2D},
        {kTexDim2D, GL_UNSIGNED_INT_SAMPLER_2D_MULTISAMPLE},
        {kTexDim3D, GL_SAMPLER_3D},
        {kTexDim3D, GL_INT_SAMPLER_3D},
        {kTexDim3D, GL_UNSIGNED_INT_SAMPLER_3D},
        {kTexDimCube, GL_SAMPLER_CUBE},
        {kTexDimCube, GL_SAMPLER_CUBE_SHADOW},
        {kTexDimCube, GL_INT_SAMPLER_CUBE},
        {kTexDimCube, GL_UNSIGNED_INT_SAMPLER_CUBE},
        {kTexDim2DArray, GL_SAMPLER_2D_ARRAY},
        {kTexDim2DArray, GL_SAMPLER_2D_ARRAY_SHADOW},
        {kTexDim2DArray, GL_SAMPLER_2D_MULTISAMPLE_ARRAY},
        {kTexDim2DArray, GL_INT_SAMPLER_2D_ARRAY},
        {kTexDim2DArray, GL_INT_SAMPLER_2D_MULTISAMPLE_ARRAY},
        {kTexDim2DArray, GL_UNSIGNED_INT_SAMPLER_2D_ARRAY},
        {kTexDim2DArray, GL_UNSIGNED_INT_SAMPLER_2D_MULTISAMPLE_ARRAY},
        {kTexDimCubeArray, GL_SAMPLER_CUBE_MAP_ARRAY},
        {kTexDimCubeArray, GL_SAMPLER_CUBE_MAP_ARRAY_SHADOW},
        {kTexDimCubeArray, GL_INT_SAMPLER_CUBE_MAP_ARRAY},
        {kTexDimCubeArray, GL_UNSIGNED_INT_SAMPLER_CUBE_MAP_ARRAY},
        {kTexDimBuffer, GL_SAMPLER_BUFFER},
        {kTexDimBuffer, GL_INT_SAMPLER_BUFFER},
        {kTexDimBuffer, GL_UNSIGNED_INT_SAMPLER_BUFFER},
    };
    // Insert keeps the list sorted, so the rows above may stand in any order.
    for (const auto& [dimension, samplerType] : kSamplers)
        Insert(m_SamplerTypes, samplerType, dimension);

    const bool isES2 = level == kGfxLevelES2;
    // ES 2.0 has no integer attributes, so shaders there receive the unscaled number as a float.
    // An unsigned byte of 200 arrives as about 0.784 when normalized, as 200 in integer mode and
    // as 200.0 in float mode.
    const GLAttributeMode integer = isES2 ? kGLAttributeFloat : kGLAttributeInteger;
    // The position in this list is the index into m_VertexFormats, so the order must match the
    // engine's vertex formats, and the member needs room for all 12 entries.
    const GLVertexFormat vertexFormats[] = {{GL_FLOAT, kGLAttributeFloat},
                                            {isES2 ? GLenum(GL_HALF_FLOAT_OES) : GL_HALF_FLOAT, kGLAttributeFloat},
                                            {GL_UNSIGNED_BYTE, kGLAttributeNormalized},
                                            {GL_BYTE, kGLAttributeNormalized},
                                            {GL_UNSIGNED_SHORT, kGLAttributeNormalized},
                                            {GL_SHORT, kGLAttributeNormalized},
                                            {GL_UNSIGNED_BYTE, integer},
                                            {GL_BYTE, integer},
                                            {GL_UNSIGNED_SHORT, integer},
                                            {GL_SHORT, integer},
                                            {GL_UNSIGNED_INT, integer},
                                            {GL_INT, integer}};
    std::copy(std::begin(vertexFormats), std::end(vertexFormats), m_VertexFormats);

    const GraphicsCapsGLES& gl = GetGLCaps();
    constexpr GLenum kLabels[] = {GL_BUFFER,  GL_SHADER,  GL_PROGRAM,      GL_VERTEX_ARRAY, GL_QUERY,
                                  GL_SAMPLER, GL_TEXTURE, GL_RENDERBUFFER, GL_FRAMEBUFFER};
    constexpr GLenum kLabelsEXT[] = {GL_BUFFER_OBJECT_EXT, GL_SHADER_OBJECT_EXT, GL_PROGRAM_OBJECT_EXT,
                                     GL_VERTEX_ARRAY_OBJECT_EXT, GL_QUERY_OBJECT_EXT};
    std::copy(std::begin(kLabels), std::end(kLabels), m_ObjectLabelTypes);
    // The EXT names overwrite only the first five entries, from buffer to query. Samplers,
    // textures, renderbuffers and framebuffers keep the names copied before, so both lists must
    // begin in the same order and this copy must come second.
    if (!gl.hasDebugOutput)
        std::copy(std::begin(kLabelsEXT), std::end(kLabelsEXT), m_ObjectLabelTypes);

    // Without separate framebuffers, both roles share GL_FRAMEBUFFER, so binding one of them
    // replaces the other.
    m_FramebufferTargets[kGLDrawFramebuffer] = gl.hasSeparateFramebuffers ? GL_DRAW_FRAMEBUFFER : GL_FRAMEBUFFER;
    m_FramebufferTargets[kGLReadFramebuffer] = gl.hasSeparateFramebuffers ? GL_READ_FRAMEBUFFER : GL_FRAMEBUFFER;
    // Gives kTexDim2D a second target: index 0 stays GL_TEXTURE_2D and index 1 becomes
    // GL_TEXTURE_RECTANGLE.
    RegisterGLTextureTarget(kTexDim2D, GL_TEXTURE_RECTANGLE, GL_SAMPLER_2D_RECT);
}

// --- Targets of textures ---

namespace
{
// Indexed by the value of TextureDimension. The leading zeros fill the places below kTexDim2D,
// which have no target.
constexpr GLenum kDefaultTargets[] = {0,
                                      0,
                                      GL_TEXTURE_2D,
                                      GL_TEXTURE_3D,
                                      GL_TEXTURE_CUBE_MAP,
                                      GL_TEXTURE_2D_ARRAY,
                                      GL_TEXTURE_CUBE_MAP_ARRAY,
                                      GL_TEXTURE_BUFFER};

// Guards the arrays that are indexed by dimension. It relies on the enum running without a gap
// from kTexDim2D to kTexDimBuffer.
bool HasTargets(TextureDimension dimension)
{
    return dimension >= kTexDim2D && dimension <= kTexDimBuffer;
}
} // namespace

// Binary search, which is correct only while the map is sorted by name. Returns null if the name
// is absent. The result points into the map, so it must not be used after an Insert into the same
// map.
const GLTranslationTables::Dimension* GLTranslationTables::Find(const DimensionMap& map, GLenum name)
{
    const auto* found =
        std::lower_bound(map.begin(), map.end(), name, [](const Dimension& a, GLenum b) { return a.name < b; });
    return found != map.end() && found->name == name ? found : nullptr;
}

// The first dimension stored for a name stays: a repeated name is ignored, even with another
// dimension. Sorting after each addition keeps Find valid; it costs little for lists this short
// that rarely change.
void GLTranslationTables::Insert(DimensionMap& map, GLenum name, TextureDimension dimension)
{
    if (Find(map, name))
        return;
    map.push_back({name, dimension});
    std::sort(map.begin(), map.end(), [](const Dimension& a, const Dimension& b) { return a.name < b.name; });
}

// Ties a further target and its sampler type to a dimension. Returns false if the dimension has no
// targets or if either name already belongs to another dimension. Repeating a registration returns
// true and adds nothing.
bool GLTranslationTables::RegisterGLTextureTarget(TextureDimension dimension, GLenum target, GLenum samplerType)
{
    if (!HasTargets(dimension))
        return false;
    const Dimension* sampler = Find(m_SamplerTypes, samplerType);
    const TextureDimension known = GetTextureDimensionForGLTarget(target);
    // Both names are checked before anything is stored, so a refused call leaves the tables as
    // they were. For example, registering GL_TEXTURE_3D for kTexDim2D fails here even if the
    // sampler type is new.
    if ((sampler && sampler->dimension != dimension) || (known != kTexDimUnknown && known != dimension))
        return false;
    Insert(m_SamplerTypes, samplerType, dimension);
    // A known target, built in or registered earlier, must not be added again, or
    // GetGLTextureTargetCount would count it twice. A new sampler type for it has still been
    // stored above.
    if (known == kTexDimUnknown)
    {
        // The two lists serve opposite directions: m_Targets finds the dimension of a target,
        // m_FurtherTargets lists the targets of a dimension in the order of registration.
        Insert(m_Targets, target, dimension);
        m_FurtherTargets[dimension].push_back(target);
    }
    return true;
}

TextureDimension GLTranslationTables::GetTextureDimensionForGLTarget(GLenum target) const
{
    // Multisampled targets are answered here because they are neither default targets nor in
    // m_Targets. They are thus not listed by GetGLTextureTarget, though they count as known when
    // registering.
    if (target == GL_TEXTURE_2D_MULTISAMPLE)
        return kTexDim2D;
    if (target == GL_TEXTURE_2D_MULTISAMPLE_ARRAY)
        return kTexDim2DArray;
    // Starts at kTexDim2D, so a target of 0 does not match the empty places at the front of the
    // table.
    for (int i = kTexDim2D; i <= kTexDimBuffer; ++i)
        if (kDefaultTargets[i] == target)
            return TextureDimension(i);
    const Dimension* found = Find(m_Targets, target);
    return found ? found->dimension : kTexDimUnknown;
}

// Knows the sampler types from the initial table and those registered since; others give
// kTexDimUnknown.
TextureDimension GLTranslationTables::GetTextureDimensionForGLSampler(GLenum samplerType) const
{
    const Dimension* found = Find(m_SamplerTypes, samplerType);
    return found ? found->dimension : kTexDimUnknown;
}

// The 1 stands for the default target. Dimensions without targets give 0, so a loop up to this
// count never asks GetGLTextureTarget for them.
size_t GLTranslationTables::GetGLTextureTargetCount(TextureDimension dimension) const
{
    return HasTargets(dimension) ? 1 + m_FurtherTargets[dimension].size() : 0;
}

// Index 0 is the default target, and higher ones are shifted down by 1 into the registered
// targets. Nothing is checked here: the index must be below GetGLTextureTargetCount for the same
// dimension.
GLenum GLTranslationTables::GetGLTextureTarget(TextureDimension dimension, size_t index) const
{
    return index == 0 ? kDefaultTargets[dimension] : m_FurtherTargets[dimension][index - 1];
}
