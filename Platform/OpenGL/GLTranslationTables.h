#pragma once

#include "Platform/OpenGL/GLFunctions.h"
#include "Platform/OpenGL/GraphicsCapsGLES.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/TextureDimension.h"

struct GraphicsCaps;

/// How OpenGL names a GraphicsFormat. All 0 when it has none.
struct GLFormatDesc
{
    GLenum internalFormat;
    GLenum format; ///< of pixels in memory; 0 for compressed formats, like the type
    GLenum type;
    bool isImmutable; ///< textures get their storage once and for all, from glTexStorage
};

enum GLAttributeMode : uint32_t
{
    kGLAttributeFloat,
    kGLAttributeInteger, ///< shaders read integers: glVertexAttribIPointer
    kGLAttributeNormalized
};

/// How OpenGL names a component of a vertex.
struct GLVertexFormat
{
    GLenum type;
    GLAttributeMode mode;
};

/// Objects that can be given a name for tools to show.
enum GLObjectKind : uint32_t
{
    kGLObjectBuffer,
    kGLObjectShader,
    kGLObjectProgram,
    kGLObjectVertexArray,
    kGLObjectQuery,
    kGLObjectSampler,
    kGLObjectTexture,
    kGLObjectRenderbuffer,
    kGLObjectFramebuffer,
    kGLObjectKindCount
};

enum GLFramebufferRole : uint32_t
{
    kGLDrawFramebuffer,
    kGLReadFramebuffer
};

/// Translates the engine's enumerations into those of OpenGL, for the current context. The GLApi has them:
///
///     const GLFormatDesc& format = api.GetTables().GetGLFormatDesc(kFormatRGBA8_UNorm);
class GLTranslationTables
{
public:
    /// Call it once the capabilities are known.
    void InitGLTranslationTables(const GraphicsCaps& caps, uint32_t level);

    const GLFormatDesc& GetGLFormatDesc(GraphicsFormat format) const { return m_Formats[format]; }
    /// `vertexFormat` counts from 0, Float, to 11, SInt32.
    const GLVertexFormat& GetGLVertexFormat(uint32_t vertexFormat) const { return m_VertexFormats[vertexFormat]; }
    GLenum GetGLObjectLabelType(GLObjectKind kind) const { return m_ObjectLabelTypes[kind]; }
    GLenum GetGLFramebufferTarget(GLFramebufferRole role) const { return m_FramebufferTargets[role]; }

    // Targets of textures. Each dimension has one of its own, and may have others.

    /// Adds a further target for textures of the dimension. Returns false when it, or the sampler type, belongs to
    /// another dimension.
    bool RegisterGLTextureTarget(TextureDimension dimension, GLenum target, GLenum samplerType);
    /// Returns kTexDimUnknown for targets that nobody has registered.
    TextureDimension GetTextureDimensionForGLTarget(GLenum target) const;
    /// Returns kTexDimUnknown for types that are no samplers.
    TextureDimension GetTextureDimensionForGLSampler(GLenum samplerType) const;
    size_t GetGLTextureTargetCount(TextureDimension dimension) const;
    /// Returns one of the dimension's targets. Its own is the first.
    GLenum GetGLTextureTarget(TextureDimension dimension, size_t index = 0) const;

private:
    struct Dimension
    {
        GLenum name;
        TextureDimension dimension;
    };
    using DimensionMap = dynamic_array<Dimension>; // sorted by name
    static const Dimension* Find(const DimensionMap& map, GLenum name);
    static void Insert(DimensionMap& map, GLenum name, TextureDimension dimension);
    void InitFormats(const GraphicsCaps& caps, uint32_t level);

    GLFormatDesc m_Formats[kGraphicsFormatCount] = {};
    GLVertexFormat m_VertexFormats[12] = {};
    GLenum m_ObjectLabelTypes[kGLObjectKindCount] = {};
    GLenum m_FramebufferTargets[2] = {};
    DimensionMap m_Targets;
    DimensionMap m_SamplerTypes;
    dynamic_array<GLenum> m_FurtherTargets[kTexDimBuffer + 1];
};
