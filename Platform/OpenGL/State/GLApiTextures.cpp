/*
 * Creates, binds, fills and describes OpenGL textures and sampler objects, while m_Units and
 * m_ActiveUnit mirror what is bound so that repeated bindings can be left out. Most work on a
 * texture goes through WorkOnTexture, which borrows the active unit for a scope. The format's
 * description and the caps then choose between fixed storage and levels that can be specified
 * anew. Memory has to exist before a part of a level is uploaded. A texture known only by name
 * gets its target from a query that is picked once for each dimension, by trying it on probe
 * textures.
 */
#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/State/GLTextureRecord.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"

#include <algorithm>
#include <iterator>

// Textures, and the samplers that read them.

/// Binds a texture on the active unit, and at the end the one that was there before.
class GLApi::WorkOnTexture
{
public:
    // m_Before is a copy, taken before the body runs, because BindTexture overwrites the entry in
    // m_Units. Scopes may nest: an inner one puts back the texture of the outer one.
    WorkOnTexture(GLApi& api, GLenum target, GLuint texture) : m_Api(api), m_Before(api.m_Units[api.m_ActiveUnit])
    {
        api.BindTexture(target, texture);
    }
    // A copy would restore the old texture a second time, perhaps over a later binding.
    WorkOnTexture(const WorkOnTexture&) = delete;
    ~WorkOnTexture() { m_Api.BindTexture(m_Before.target, m_Before.texture); }

private:
    GLApi& m_Api;
    const TextureUnit m_Before;
};

// --- Names and units ---

GLuint GLApi::GenTexture()
{
    GLuint texture = 0;
    glGenTextures(1, &texture);
    return texture;
}

void GLApi::ActiveTexture(uint32_t unit)
{
    if (m_IsCaching && unit == m_ActiveUnit)
        return;
    // Must follow even when caching is off, since BindTexture finds its entry in m_Units by it.
    m_ActiveUnit = unit;
    glActiveTexture(GL_TEXTURE0 + unit);
}

void GLApi::BindTexture(GLenum target, GLuint texture)
{
    TextureUnit& unit = m_Units[m_ActiveUnit];
    // The name alone decides, because OpenGL ties a texture name to one target at its first
    // binding.
    if (m_IsCaching && texture == unit.texture)
        return;
    unit.texture = texture;
    unit.target = target;
    glBindTexture(target, texture);
}

void GLApi::BindTextureUnit(uint32_t unit, GLenum target, GLuint texture)
{
    // Tested before the unit is switched, so that a binding already in place costs no call. The
    // active unit then stays as it was: callers can't count on this unit being active afterwards.
    if (m_IsCaching && texture == m_Units[unit].texture)
        return;
    ActiveTexture(unit);
    BindTexture(target, texture);
}

void GLApi::DeleteGLTexture(GLuint& texture)
{
    if (texture == 0 || texture == kNoGLObject)
        return;
    // OpenGL may hand out the deleted name again. Were it still in m_Units, BindTexture would take
    // the new texture for the old one and skip the binding.
    UnbindTextureEverywhere(texture);
    glDeleteTextures(1, &texture);
    texture = kNoGLObject;
}

void GLApi::UnbindTextureEverywhere(GLuint texture)
{
    // BindTextureUnit makes each unit that it clears the active one, so the caller's unit is noted
    // here and restored after the loop.
    const uint32_t activeUnit = m_ActiveUnit;
    for (uint32_t unit = 0; unit < std::size(m_Units); ++unit)
    {
        if (m_Units[unit].texture == texture)
            BindTextureUnit(unit, m_Units[unit].target, 0);
    }
    ActiveTexture(activeUnit);
}

// --- Memory ---

static bool IsLayered(TextureDimension dimension)
{
    // A plain cube map doesn't count as layered, since its faces have targets of their own.
    return dimension == kTexDim2DArray || dimension == kTexDimCubeArray;
}

/// Calls function with each face, or the target itself when it has none.
template <class Function>
static void ForEachFace(GLenum target, const Function& function)
{
    if (target != GL_TEXTURE_CUBE_MAP)
        return function(target);
    // The face targets are consecutive values in the order +X, -X, +Y, -Y, +Z, -Z, so face 3 is
    // GL_TEXTURE_CUBE_MAP_NEGATIVE_Y.
    for (GLenum face = 0; face < 6; ++face)
        function(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face);
}

namespace
{
/// The memory that a texture is to have. Each kind of target has functions of its own for it.
struct TextureMemory
{
    /// All levels at once, and for good.
    void MakeStorage(GLenum internalFormat, int levelCount) const
    {
        // Multisampled textures have a single level, so levelCount isn't passed for them. A cube
        // map needs no loop here, as one glTexStorage2D call makes its six faces.
        if (isMultisampled && hasSlices)
            gl.glTexStorage3DMultisample(target, samples, internalFormat, width, height, depth, GL_FALSE);
        else if (isMultisampled)
            gl.glTexStorage2DMultisample(target, samples, internalFormat, width, height, GL_TRUE);
        else if (hasSlices)
            gl.glTexStorage3D(target, levelCount, internalFormat, width, height, depth);
        else
            gl.glTexStorage2D(target, levelCount, internalFormat, width, height);
    }

    // The null pointer reserves the level without filling it. Even so, format and type must suit
    // internalFormat, because OpenGL checks them with no pixels to read.
    void MakeFirstLevel(GLenum internalFormat, GLenum format, GLenum type) const
    {
        if (isMultisampled && hasSlices)
            gl.glTexImage3DMultisample(target, samples, internalFormat, width, height, depth, GL_FALSE);
        else if (isMultisampled)
            gl.glTexImage2DMultisample(target, samples, internalFormat, width, height, GL_TRUE);
        else if (hasSlices)
            gl.glTexImage3D(target, 0, GLint(internalFormat), width, height, depth, 0, format, type, nullptr);
        else
            ForEachFace(target, [&](GLenum face)
                        { gl.glTexImage2D(face, 0, GLint(internalFormat), width, height, 0, format, type, nullptr); });
    }

    void MakeCompressedLevel(int level, GLenum internalFormat, GraphicsFormat format) const
    {
        // Sizes halve with each level but stop at 1: a 16 x 4 texture has 2 x 1 at level 3, where
        // 4 >> 3 alone would give 0.
        const int w = std::max(width >> level, 1);
        const int h = std::max(height >> level, 1);
        // Only a volume gets thinner on smaller levels. An array with 6 layers still has 6 at
        // level 3.
        const int d = target == GL_TEXTURE_3D ? std::max(depth >> level, 1) : depth;
        // The size is that of one call: all slices together, or a single face of a cube map.
        const GLsizei size = GLsizei(ComputeTextureSize3D(w, h, hasSlices ? d : 1, format));
        if (hasSlices)
            gl.glCompressedTexImage3D(target, level, internalFormat, w, h, d, 0, size, nullptr);
        else
            ForEachFace(target, [&](GLenum face)
                        { gl.glCompressedTexImage2D(face, level, internalFormat, w, h, 0, size, nullptr); });
    }

    GLFunctions& gl;
    GLenum target;
    bool isMultisampled;
    bool hasSlices; ///< in the depth
    int samples;
    int width;
    int height;
    int depth;
};
} // namespace

// Returns the number of levels. hasStorage goes in and out: it is set once fixed storage is made,
// which OpenGL doesn't let anyone specify twice, so a later call with it set only computes the
// count. A texture with mutable levels leaves it alone and is specified again by each call.
int GLApi::AllocateTextureStorage(GLuint texture, GLenum target, GraphicsFormat format, int mipCount, int samples,
                                  int width, int height, int depth, bool& hasStorage, GLenum astcDecodePrecision)
{
    const GraphicsCapsGLES& caps = GetGLCaps();
    const GLFormatDesc& desc = m_Tables.GetGLFormatDesc(format);
    const TextureDimension dimension = m_Tables.GetTextureDimensionForGLTarget(target);
    const bool hasSlices = dimension == kTexDim3D || IsLayered(dimension);
    const bool isMultisampled = caps.hasMultisampledTextures &&
                                (target == GL_TEXTURE_2D_MULTISAMPLE || target == GL_TEXTURE_2D_MULTISAMPLE_ARRAY);
    // A request beyond the full chain is cut: if the size allows 9 levels and mipCount is 12,
    // there are 9. A mipCount of 0 or 1 gives one level.
    const int levelCount =
        mipCount < 2 ? 1 : std::min(ComputeMipmapCountForFormat(width, height, depth, format), mipCount);
    if (caps.hasTextureStorage && hasStorage)
        return levelCount;

    WorkOnTexture work(*this, target, texture);
    // Multisampled textures have no filters, and OpenGL reports an error when one is set.
    if (!isMultisampled)
    {
        // The initial min filter of OpenGL reads mips, which would leave a mutable texture with
        // one level incomplete.
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, mipCount < 2 ? GL_NEAREST : GL_NEAREST_MIPMAP_NEAREST);
        glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        if (caps.hasBaseLevel)
            glTexParameteri(target, GL_TEXTURE_BASE_LEVEL, 0);
        // This is an index, so 9 levels give 8. Without the limit a mutable chain that ends before
        // 1 x 1 would count as incomplete.
        if (GetGraphicsCaps().m_HasMipMaxLevel)
            glTexParameteri(target, GL_TEXTURE_MAX_LEVEL, levelCount - 1);
    }
    if (astcDecodePrecision != 0)
        glTexParameteri(target, GL_TEXTURE_ASTC_DECODE_PRECISION_EXT, GLint(astcDecodePrecision));

    const TextureMemory memory = {*this, target, isMultisampled, hasSlices, samples, width, height, depth};
    // The format must be meant for fixed storage and the driver must offer it, which is a
    // capability of its own for multisampled textures.
    if (desc.isImmutable && (isMultisampled ? caps.hasMultisampledTextureStorage : caps.hasTextureStorage))
    {
        hasStorage = true;
        memory.MakeStorage(desc.internalFormat, levelCount);
        return levelCount;
    }
    const bool isCompressed = IsCompressedFormat(format);
    // OpenGL ES can't generate mips from compressed images, so there each level is specified by
    // itself. Elsewhere level 0 is enough, because glGenerateMipmap adds the others. For
    // uncompressed formats, ES 2 wants the internal format to equal the format, hence desc.format
    // twice.
    if (isCompressed)
        for (int level = 0; level < (caps.isES ? levelCount : 1); ++level)
            memory.MakeCompressedLevel(level, desc.internalFormat, format);
    else
        memory.MakeFirstLevel(caps.level == kGfxLevelES2 ? desc.format : desc.internalFormat, desc.format, desc.type);
    // Serves to make the memory of the smaller levels, not their pixels: level 0 has no content
    // yet.
    if (levelCount > 1 && target != GL_TEXTURE_EXTERNAL_OES && !(isCompressed && caps.isES))
        glGenerateMipmap(target);
    return levelCount;
}

void GLApi::TexBuffer(GLuint texture, GraphicsFormat format, GLuint buffer)
{
    WorkOnTexture work(*this, GL_TEXTURE_BUFFER, texture);
    // The texture reads the buffer's own memory, so later writes to the buffer show without an
    // upload.
    glTexBuffer(GL_TEXTURE_BUFFER, m_Tables.GetGLFormatDesc(format).internalFormat, buffer);
}

// --- How shaders read them ---

/// Both textures and sampler objects have these parameters.
template <class SetParameter>
void GLApi::SetSamplerParameters(const SetParameter& set, GLenum target, const TextureSamplerDesc& desc)
{
    // These tables are indexed by TextureWrapMode and TextureFilterMode and must keep the order of
    // those enums. The last two filters differ only in how they blend between mips, so kFilters
    // has GL_LINEAR for both.
    static constexpr GLint kWrapModes[] = {GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT, GL_MIRROR_CLAMP_TO_EDGE};
    static constexpr GLint kFilters[] = {GL_NEAREST, GL_LINEAR, GL_LINEAR};
    static constexpr GLint kMipFilters[] = {GL_NEAREST_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_NEAREST,
                                            GL_LINEAR_MIPMAP_LINEAR};
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isExternal = target == GL_TEXTURE_EXTERNAL_OES;
    const auto setWrap = [&](GLenum name, TextureWrapMode mode)
    {
        // External textures accept only clamping, and no filter that reads mips, whatever the
        // description says. Where mirroring once is missing, repeated mirroring stands in: the two
        // agree for coordinates from -1 to 1.
        if (isExternal)
            mode = kTexWrapClamp;
        else if (mode == kTexWrapMirrorOnce && !caps.m_HasMirrorOnce)
            mode = kTexWrapMirror;
        set(name, kWrapModes[mode]);
    };
    setWrap(GL_TEXTURE_WRAP_S, desc.wrapU);
    setWrap(GL_TEXTURE_WRAP_T, desc.wrapV);
    if (caps.m_Has3DTextures)
        setWrap(GL_TEXTURE_WRAP_R, desc.wrapW);
    set(GL_TEXTURE_MAG_FILTER, kFilters[desc.filterMode]);
    set(GL_TEXTURE_MIN_FILTER, (desc.hasMipMaps && !isExternal ? kMipFilters : kFilters)[desc.filterMode]);
    // A level of 16 becomes 8 on a GPU whose limit is 8. OpenGL rejects values below 1, so with
    // those the parameter keeps what it had.
    if (desc.anisoLevel >= 1 && caps.m_HasAnisoFiltering)
        set(GL_TEXTURE_MAX_ANISOTROPY, std::min(desc.anisoLevel, caps.m_MaxAnisoLevel));
}

void GLApi::SetTextureSamplerParams(const GLTextureRecord& texture, GLenum target, const TextureSamplerDesc& desc,
                                    bool decodesSRGB)
{
    if (target == GL_TEXTURE_2D_MULTISAMPLE || target == GL_TEXTURE_2D_MULTISAMPLE_ARRAY)
        return;
    const GraphicsCaps& caps = GetGraphicsCaps();
    TextureSamplerDesc possible = desc;
    // A linear filter on a format that the GPU can't filter would make the texture incomplete, and
    // shaders would not get its texels.
    if (IsIEEE754Format(texture.format) && !caps.IsFormatSupported(texture.format, kUsageLinear))
        possible.filterMode = kTexFilterPoint;

    WorkOnTexture work(*this, target, texture.name);
    SetSamplerParameters([&](GLenum name, GLint value) { glTexParameteri(target, name, value); }, target, possible);
    if (!GetGLCaps().isES)
        glTexParameterf(target, GL_TEXTURE_LOD_BIAS, desc.mipBias);
    // SetDepthComparison opens a scope of its own on the same texture and leaves it bound, so the
    // call after it still reaches the right one. With kShadowSamplingNone the comparison mode
    // stays as it was.
    if (GetGLCaps().hasBaseLevel && desc.shadowSampling != kShadowSamplingNone)
        SetDepthComparison(texture.name, target, desc.shadowSampling == kShadowSamplingCompareDepths);
    if (GetGLCaps().hasSRGBDecode)
        glTexParameteri(target, GL_TEXTURE_SRGB_DECODE_EXT, decodesSRGB ? GL_DECODE_EXT : GL_SKIP_DECODE_EXT);
}

void GLApi::SetDepthComparison(GLuint texture, GLenum target, bool isCompared)
{
    WorkOnTexture work(*this, target, texture);
    glTexParameteri(target, GL_TEXTURE_COMPARE_MODE, isCompared ? GL_COMPARE_REF_TO_TEXTURE : GL_NONE);
    // A sample passes where the reference is not greater than the stored depth: 0.4 against 0.5
    // gives 1.
    if (isCompared)
        glTexParameteri(target, GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
}

void GLApi::SetTextureSwizzle(GLuint texture, GLenum target, int r, int g, int b, int a)
{
    // The arguments are indices into this table and must lie from 0 to 5. For example 0, 0, 0, 5
    // shows the red channel as an opaque gray.
    static constexpr GLint kSources[] = {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA, GL_ZERO, GL_ONE};
    WorkOnTexture work(*this, target, texture);
    glTexParameteri(target, GL_TEXTURE_SWIZZLE_R, kSources[r]);
    glTexParameteri(target, GL_TEXTURE_SWIZZLE_G, kSources[g]);
    glTexParameteri(target, GL_TEXTURE_SWIZZLE_B, kSources[b]);
    glTexParameteri(target, GL_TEXTURE_SWIZZLE_A, kSources[a]);
}

// --- Pixels ---

void GLApi::UploadTextureImage(GLuint texture, GLenum target, int layer, GraphicsFormat format, int mip, int width,
                               int height, int depth, size_t size, const void* data)
{
    const GLFormatDesc& desc = m_Tables.GetGLFormatDesc(format);
    const TextureDimension dimension = m_Tables.GetTextureDimensionForGLTarget(target);
    if (IsLayered(dimension) || dimension == kTexDim3D)
    {
        // In an array, layer picks the slice. A volume is uploaded whole from slice 0, and layer
        // is ignored.
        const int slice = IsLayered(dimension) ? layer : 0;
        // A mutable volume has its level specified together with the pixels. The other cases write
        // into memory that must have been made before.
        if (!desc.isImmutable && dimension == kTexDim3D && !IsCompressedFormat(format))
        {
            WorkOnTexture work(*this, target, texture);
            glTexImage3D(target, mip, GLint(desc.internalFormat), width, height, depth, 0, desc.format, desc.type,
                         data);
        }
        else
            UploadTextureSubImage(texture, target, format,
                                  {.width = width, .height = height, .depth = depth, .mip = mip, .z = slice}, size,
                                  data);
        return;
    }

    // The cube map is bound as a whole but uploaded by face, so both targets are needed. Layer 4
    // is GL_TEXTURE_CUBE_MAP_POSITIVE_Z.
    const GLenum face = target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer : target;
    WorkOnTexture work(*this, target, texture);
    if (IsCompressedFormat(format))
    {
        // Fixed storage can't be specified again, so pixels go in through the SubImage calls. A
        // mutable level takes its size from this upload.
        if (desc.isImmutable)
            glCompressedTexSubImage2D(face, mip, 0, 0, width, height, desc.internalFormat, GLsizei(size), data);
        else
            glCompressedTexImage2D(face, mip, desc.internalFormat, width, height, 0, GLsizei(size), data);
    }
    else if (desc.isImmutable)
        glTexSubImage2D(face, mip, 0, 0, width, height, desc.format, desc.type, data);
    else
    {
        const GLenum internalFormat = GetGLCaps().level == kGfxLevelES2 ? desc.format : desc.internalFormat;
        glTexImage2D(face, mip, GLint(internalFormat), width, height, 0, desc.format, desc.type, data);
    }
}

void GLApi::UploadTextureSubImage(GLuint texture, GLenum target, GraphicsFormat format, const LevelPart& part,
                                  size_t size, const void* data)
{
    // Names are bound by position, so their order has to match the members of LevelPart.
    const auto& [width, height, depth, mip, x, y, z] = part;
    const GLFormatDesc& desc = m_Tables.GetGLFormatDesc(format);
    const TextureDimension dimension = m_Tables.GetTextureDimensionForGLTarget(target);
    const bool hasSlices = dimension == kTexDim3D || IsLayered(dimension);
    WorkOnTexture work(*this, target, texture);
    // Compressed data is described by its internal format and its size in bytes. The uncompressed
    // calls go by format and type and don't use size.
    if (IsCompressedFormat(format))
    {
        if (hasSlices)
            glCompressedTexSubImage3D(target, mip, x, y, z, width, height, depth, desc.internalFormat, GLsizei(size),
                                      data);
        else
            glCompressedTexSubImage2D(target, mip, x, y, width, height, desc.internalFormat, GLsizei(size), data);
    }
    else if (hasSlices)
        glTexSubImage3D(target, mip, x, y, z, width, height, depth, desc.format, desc.type, data);
    else
        glTexSubImage2D(target, mip, x, y, width, height, desc.format, desc.type, data);
}

void GLApi::CopyTextureImages(const CopyPlace& source, const CopyPlace& destination, int elementCount, int mipCount,
                              int width, int height, int depth)
{
    // Nothing is copied then, and the caller isn't told.
    if (GetGraphicsCaps().m_CopyTextureSupport == 0)
        return;
    const auto isVolume = [&](const CopyPlace& place)
    { return m_Tables.GetTextureDimensionForGLTarget(place.target) == kTexDim3D; };
    // A volume is addressed by z, an array or cube map by element: glCopyImageSubData counts
    // layers and faces along z as well.
    const int sourceZ = isVolume(source) ? source.z : source.element;
    const int destinationZ = isVolume(destination) ? destination.z : destination.element;
    for (int element = 0; element < elementCount; ++element)
    {
        for (int mip = 0; mip < mipCount; ++mip)
        {
            // Works on names without binding them. Each side adds mip to its own first level, so
            // source level 2 can go to destination level 0. The size is that of the first level
            // copied: a width of 64 is 8 at mip 3, and a width of 4 is 1.
            glCopyImageSubData(source.texture, source.target, source.mip + mip, source.x, source.y, sourceZ + element,
                               destination.texture, destination.target, destination.mip + mip, destination.x,
                               destination.y, destinationZ + element, std::max(width >> mip, 1),
                               std::max(height >> mip, 1), isVolume(destination) ? std::max(depth >> mip, 1) : depth);
        }
    }
}

void GLApi::GenerateMipmaps(GLuint texture, GLenum target)
{
    // External textures have just one level.
    if (target == GL_TEXTURE_EXTERNAL_OES)
        return;
    WorkOnTexture work(*this, target, texture);
    glGenerateMipmap(target);
}

// --- Samplers ---

GLuint GLApi::CreateSamplerObject(GLenum target, int filter, int wrapU, int wrapV, int wrapW, int anisoLevel,
                                  bool decodesSRGB)
{
    GLuint sampler = 0;
    glGenSamplers(1, &sampler);
    const auto set = [&](GLenum name, GLint value) { glSamplerParameteri(sampler, name, value); };
    // hasMipMaps isn't given, so its default in TextureSamplerDesc decides whether the min filter
    // reads mips.
    SetSamplerParameters(set, target,
                         {.filterMode = TextureFilterMode(filter),
                          .wrapU = TextureWrapMode(wrapU),
                          .wrapV = TextureWrapMode(wrapV),
                          .wrapW = TextureWrapMode(wrapW),
                          .anisoLevel = anisoLevel});
    // A new sampler decodes by default, so only skipping must be set. SetTextureSamplerParams sets
    // either value, as a texture may have been through it before.
    if (!decodesSRGB && GetGLCaps().hasSRGBDecode)
        set(GL_TEXTURE_SRGB_DECODE_EXT, GL_SKIP_DECODE_EXT);
    return sampler;
}

void GLApi::DeleteSamplerObject(GLuint& sampler)
{
    if (sampler == 0 || sampler == kNoGLObject)
        return;
    // A name left here could later belong to a new sampler, whose binding BindSamplerObject would
    // then skip.
    for (TextureUnit& unit : m_Units)
    {
        if (unit.sampler == sampler)
            unit.sampler = 0; // OpenGL does the same
    }
    glDeleteSamplers(1, &sampler);
    sampler = kNoGLObject;
}

void GLApi::BindSamplerObject(uint32_t unit, GLuint sampler)
{
    if (m_IsCaching && sampler == m_Units[unit].sampler)
        return;
    m_Units[unit].sampler = sampler;
    // Takes the plain number of the unit, without GL_TEXTURE0, and leaves the active unit alone.
    glBindSampler(unit, sampler);
}

// Textures that others made come by their name alone. Not every driver can tell their target, so that the ways to find
// it out are tried, once for each dimension, on textures whose targets are known.

// --- Targets ---

enum class GLApi::TargetQuery : uint8_t
{
    kNotSelected,
    kDefaultTarget,
    // Reads GL_TEXTURE_TARGET from the texture, which needs direct state access.
    kAsk,
    // Binds the texture to one target after another until OpenGL reports no error.
    kBind,
    // Attaches the texture to a framebuffer under each target until it is complete. Only for 2D
    // and 3D.
    kAttach
};

// The first call for a dimension runs the probes, and later ones reuse the way selected. The
// result is 0 if binding or attaching finds no target that suits.
GLenum GLApi::GetTextureTarget(TextureDimension dimension, GLuint texture)
{
    if (m_TargetQueries[dimension] == TargetQuery::kNotSelected)
        m_TargetQueries[dimension] = SelectTargetQuery(dimension);
    return QueryTextureTarget(m_TargetQueries[dimension], dimension, texture);
}

GLApi::TargetQuery GLApi::SelectTargetQuery(TextureDimension dimension)
{
    const size_t count = m_Tables.GetGLTextureTargetCount(dimension);
    if (count < 2)
        return TargetQuery::kDefaultTarget;

    // One probe for each possible target. They get 1 x 1 storage because a texture without an
    // image can't make a framebuffer complete.
    dynamic_array<GLuint> probes;
    for (size_t i = 0; i < count; ++i)
    {
        const GLenum target = m_Tables.GetGLTextureTarget(dimension, i);
        probes.push_back(GenTexture());
        bool hasStorage = false;
        // Binding and restoring at once is enough to give the name its target. The image of an
        // external texture comes from elsewhere, so none is allocated.
        if (target == GL_TEXTURE_EXTERNAL_OES)
            WorkOnTexture(*this, target, probes[i]);
        else
            AllocateTextureStorage(probes[i], target, kFormatRGB8_UNorm, 1, 1, 1, 1, 1, hasStorage);
    }

    TargetQuery selected = TargetQuery::kDefaultTarget;
    for (TargetQuery query : {TargetQuery::kAsk, TargetQuery::kBind, TargetQuery::kAttach})
    {
        // Counts the probes answered correctly, up to the first mistake. With two different
        // targets, a way that gives the same answer for both stops at 0 or 1 and is rejected.
        size_t found = 0;
        while (found < count &&
               QueryTextureTarget(query, dimension, probes[found]) == m_Tables.GetGLTextureTarget(dimension, found))
            ++found;
        if (found == count)
        {
            selected = query;
            break;
        }
    }
    for (GLuint& probe : probes)
        DeleteGLTexture(probe);
    return selected;
}

GLenum GLApi::QueryTextureTarget(TargetQuery query, TextureDimension dimension, GLuint texture)
{
    const GLenum defaultTarget = m_Tables.GetGLTextureTarget(dimension);
    const auto findTarget = [&](const auto& suits)
    {
        for (size_t i = 0; i < m_Tables.GetGLTextureTargetCount(dimension); ++i)
        {
            const GLenum target = m_Tables.GetGLTextureTarget(dimension, i);
            if (suits(target))
                return target;
        }
        return GLenum(0);
    };

    if (query == TargetQuery::kAsk)
    {
        // No target is 0, so SelectTargetQuery passes over this way.
        if (!GetGLCaps().hasDirectStateAccess || !glGetTextureParameteriv)
            return 0;
        GLint answer = 0;
        glGetTextureParameteriv(texture, GL_TEXTURE_TARGET, &answer);
        // An answer outside the table, such as the 0 left by a failed call, falls back to the
        // default.
        return findTarget([&](GLenum target) { return target == GLenum(answer); }) ? GLenum(answer) : defaultTarget;
    }
    if (query == TargetQuery::kBind)
    {
        // An older error would otherwise be blamed on the first binding tried.
        while (glGetError() != GL_NO_ERROR)
            ;
        // The trials call glBindTexture directly, so m_Units doesn't change and still says what to
        // restore.
        const TextureUnit before = m_Units[m_ActiveUnit];
        const GLenum found = findTarget(
            [&](GLenum target)
            {
                glBindTexture(target, texture);
                return glGetError() == GL_NO_ERROR;
            });
        // Each target has a binding of its own on the unit, so restoring the old texture under
        // another target would leave this one bound.
        if (found != 0)
            glBindTexture(found, 0);
        glBindTexture(before.target, before.texture);
        return found;
    }
    if (query == TargetQuery::kAttach && (dimension == kTexDim2D || dimension == kTexDim3D))
    {
        const GLFramebufferHandle before = m_Framebuffers[kGLReadFramebuffer];
        GLFramebufferHandle probe = CreateFramebuffer();
        BindFramebuffer(kGLReadFramebuffer, probe);
        const auto attach = [&](GLenum target, GLuint name)
        {
            if (dimension == kTexDim3D)
                glFramebufferTexture3D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target, name, 0, 0);
            else
                glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target, name, 0);
        };
        const GLenum found = findTarget(
            [&](GLenum target)
            {
                // The probe framebuffer has no other attachment, so being complete depends on this
                // texture alone. It is detached again before the next target is tried.
                attach(target, texture);
                const bool isComplete = glCheckFramebufferStatus(GL_READ_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
                attach(target, 0);
                return isComplete;
            });
        // The old framebuffer returns first, so that the probe is no longer bound for reading when
        // it is deleted.
        BindFramebuffer(kGLReadFramebuffer, before);
        DeleteFramebuffer(probe, before);
        return found;
    }
    return defaultTarget;
}
