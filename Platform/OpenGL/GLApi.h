#pragma once

#include "Platform/OpenGL/GLFunctions.h"
#include "Platform/OpenGL/GLTranslationTables.h"
#include "Platform/OpenGL/GraphicsCapsGLES.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/Math/RectInt.h"

class ColorRGBAf;
class GLContextRecord;
struct GLTextureRecord;
struct StencilStateGLES;
struct TextureSamplerDesc;

/// Stands for no object, as 0 does. Functions that delete an object set its name to this.
constexpr GLuint kNoGLObject = 0xFFFFFFFF;
/// Stands for no context, where contexts are told apart by their numbers: see GetCurrentCGLContextOrInvalid.
constexpr uint64_t kInvalidGLContext = 0xDEADDEADDEADDEAD;

/// A framebuffer or a vertex array. Contexts don't share them: in other contexts than its own, its name stands for no
/// object.
struct GLFramebufferHandle
{
    GLuint name = 0;
    uint64_t context = ~0ULL;

    bool operator==(const GLFramebufferHandle&) const = default;
};
using GLVertexArrayHandle = GLFramebufferHandle;
constexpr GLFramebufferHandle kDeletedGLFramebuffer = {kNoGLObject, kInvalidGLContext};

/// The places that a buffer can be bound to.
enum GLBufferTarget : uint32_t
{
    kGLElementArrayBuffer,
    kGLArrayBuffer,
    kGLCopyWriteBuffer,
    kGLCopyReadBuffer,
    kGLPixelPackBuffer,
    kGLDispatchIndirectBuffer,
    kGLDrawIndirectBuffer,
    kGLCachedBufferTargetCount,
    kGLUniformBuffer = kGLCachedBufferTargetCount, ///< this and the next have many places each
    kGLShaderStorageBuffer,
    kGLAtomicCounterBuffer
};

/// Features that can be switched on and off.
enum GLCap : uint32_t
{
    kGLBlend,
    kGLCullFace,
    kGLDebugOutput,
    kGLDebugOutputSynchronous,
    kGLDepthTest,
    kGLDither,
    kGLFramebufferSRGB,
    kGLLineSmooth,
    kGLMultisample,
    kGLPolygonOffsetFill,
    kGLPolygonOffsetLine,
    kGLRasterizerDiscard,
    kGLSampleAlphaToCoverage,
    kGLScissorTest,
    kGLStencilTest,
    kGLTextureCubeMapSeamless,
    kGLProgramPointSize,
    kGLDepthClamp,
    kGLConservativeRasterization,
    kGLCapCount
};

enum GLShaderStage : uint32_t
{
    kGLStageVertex,
    kGLStageHull,
    kGLStageDomain,
    kGLStageGeometry,
    kGLStageFragment,
    kGLStageCompute,
    kGLStageCount
};

enum GLBlitMask : uint32_t
{
    kGLBlitColor,
    kGLBlitDepth,
    kGLBlitStencil,
    kGLBlitColorAndDepth
};

/// The source of BlitFramebuffer. kGLReadColor0 + n is the colour attachment n; kGLReadUnchanged keeps the last source.
enum GLReadSelector : uint32_t
{
    kGLReadNone,
    kGLReadUnchanged,
    kGLReadBack,
    kGLReadColor0
};

struct GLBlit
{
    GLFramebufferHandle intermediate; ///< where samples are resolved, when that and scaling cannot be done at once
    RectInt source;
    RectInt destination;
    GLBlitMask mask = kGLBlitColor;
    bool isScaledResolve = false;
};

/// Bits of the framebuffer that is bound for drawing.
struct GLFramebufferBits
{
    GLint red, green, blue, alpha, depth, stencil;
    GLint samples, sampleBuffers;
    GLint coverageSamples, coverageBuffers;
};

/// OpenGL as the device uses it: the functions, and what they have set. All changes of state go through it, and calls
/// that would change nothing are left out:
///
///     GLApi& api = GetGLApi();
///     api.EnableCap(kGLScissorTest);
///     api.glScissor(0, 0, 10, 10);          // state that is not kept here
///
/// Only the thread that has the context may use it. Each context has state of its own: ResetState makes both agree.
/// Calls with a name by reference leave kNoGLObject in it, and ignore names of no object.
class GLApi : public GLFunctions
{
public:
    GLApi();
    GLApi(const GLApi&) = delete;
    ~GLApi();

    /// Finds the functions of the current context, fills in GetGraphicsCaps(), and becomes GetGLApi(). The level may
    /// turn out lower.
    void Initialize(uint32_t& level);

    const GLTranslationTables& GetTables() const { return m_Tables; }
    GLTranslationTables& GetTables() { return m_Tables; }

    // Context and state

    /// Gives the current context the state that the engine begins with.
    void ResetState(GLContextRecord& context);
    /// Tells which context is current. Returns false for kInvalidGLContext.
    bool SetContextTag(uint64_t context);
    uint64_t GetContextTag() const { return m_ContextTag; }
    GLint GetIntegerValue(GLenum name) const;

    void EnableCap(GLCap cap);
    void DisableCap(GLCap cap);
    bool IsCapEnabled(GLCap cap) const { return m_EnabledCaps >> cap & 1; }
    void ApplyStencilState(const StencilStateGLES* state, uint32_t reference);
    /// Sets whether lines are drawn instead of faces. Only desktop levels can do that.
    void ApplyPolygonMode(bool isWireframe);
    bool IsWireframe() const { return m_IsWireframe; }
    void ApplyCullMode(uint32_t mode); ///< a CullMode
    void SetClipDistances(uint32_t mask);
    void SetPatchVertices(uint32_t count);
    void SetObjectLabel(GLObjectKind kind, GLuint name, const char* label);
    void GetObjectLabel(GLObjectKind kind, GLuint name, GLsizei size, GLsizei* length, char* label);

    // Buffers. `target` is where the buffer will be used; on most GPUs, work on a buffer binds it elsewhere.

    GLuint CreateGLBuffer(GLBufferTarget target, size_t size, const void* data, GLenum usage);
    void DeleteGLBuffer(GLuint& buffer);
    void BufferData(GLuint buffer, GLBufferTarget target, size_t size, const void* data, GLenum usage);
    void BufferSubData(GLuint buffer, GLBufferTarget target, size_t offset, size_t size, const void* data);
    void* MapBufferRange(GLuint buffer, GLBufferTarget target, size_t offset, size_t size, GLbitfield access);
    bool UnmapBuffer(GLuint buffer, GLBufferTarget target);
    void FlushMappedBufferRange(GLuint buffer, GLBufferTarget target, size_t offset, size_t size);
    void CopyBufferSubData(GLuint source, GLuint destination, size_t sourceOffset, size_t destinationOffset,
                           size_t size);
    void ZeroBufferRange(GLuint buffer, GLBufferTarget target, size_t offset, size_t size);
    void BindElementArrayBuffer(GLuint buffer);
    void BindPixelPackBuffer(GLuint buffer);
    void BindUniformBufferBase(uint32_t index, GLuint buffer);
    void BindUniformBufferRange(uint32_t index, GLuint buffer, size_t offset, size_t size);
    void BindShaderStorageBuffer(uint32_t index, GLuint buffer);
    void BindAtomicCounterBuffer(uint32_t index, GLuint buffer);

    // Vertices

    GLVertexArrayHandle CreateVertexArray();
    void DeleteVertexArray(GLVertexArrayHandle& array);
    void BindVertexArray(const GLVertexArrayHandle& array);
    bool IsVertexArray(const GLVertexArrayHandle& array);
    /// With a stride of 0 every vertex gets the same value, which the offset chooses.
    void SetVertexAttribute(uint32_t index, GLuint buffer, uint32_t vertexFormat, uint32_t components, uint32_t stride,
                            size_t offset);
    void DisableVertexAttribute(uint32_t index);

    // Framebuffers

    GLFramebufferHandle CreateFramebuffer();
    /// Deletes a framebuffer. `fallback` takes its place wherever it is bound.
    void DeleteFramebuffer(GLFramebufferHandle& framebuffer, GLFramebufferHandle fallback);
    void BindFramebuffer(GLFramebufferRole role, const GLFramebufferHandle& framebuffer);
    const GLFramebufferHandle& GetFramebufferBinding(GLFramebufferRole role) const { return m_Framebuffers[role]; }
    void BlitFramebuffer(const GLFramebufferHandle& source, uint32_t readSelector,
                         const GLFramebufferHandle& destination, const GLBlit& blit);
    void BlitFramebufferSimple(const GLFramebufferHandle& source, uint32_t readSelector,
                               const GLFramebufferHandle& destination, int width, int height, GLBlitMask mask,
                               bool isScaledResolve);
    void SetDrawBuffers(int count, const GLenum* buffers);
    GLuint CreateRenderbuffer(int samples, GraphicsFormat format, int width, int height);
    void DeleteRenderbuffer(GLuint& renderbuffer);
    void QueryDefaultFramebufferColorBits(GLFramebufferBits& bits) const;

    // Draws, clears and dispatches

    void DrawArrays(GfxPrimitiveType topology, uint32_t first, uint32_t count, uint32_t instances);
    /// The offset is in bytes, the index size 2 or 4.
    void DrawElements(GfxPrimitiveType topology, size_t indexOffset, uint32_t count, uint32_t baseVertex,
                      uint32_t instances, uint32_t indexSize);
    void DrawArraysIndirect(GfxPrimitiveType topology, GLuint buffer, size_t offset);
    void DrawElementsIndirect(GfxPrimitiveType topology, GLuint buffer, size_t offset, uint32_t indexSize);
    void DispatchCompute(uint32_t x, uint32_t y, uint32_t z);
    void DispatchComputeIndirect(GLuint buffer, size_t offset);
    void ClearTargets(GLbitfield bits, const ColorRGBAf& color, bool onlyAlpha, uint32_t stencil, float depth);
    void ClearColorBuffer(int drawBuffer, const ColorRGBAf& color);
    void ClearDepthBuffer(float depth);
    void ClearStencilBuffer(uint32_t stencil);
    void ClearDepthStencilBuffer(float depth, uint32_t stencil);

    // Textures and samplers. Work on a texture leaves the active unit as it was.

    GLuint GenTexture();
    void ActiveTexture(uint32_t unit);
    void BindTexture(GLenum target, GLuint texture);
    /// Binds a texture to a unit, which becomes active if the texture is new there.
    void BindTextureUnit(uint32_t unit, GLenum target, GLuint texture);
    void DeleteGLTexture(GLuint& texture);
    void UnbindTextureEverywhere(GLuint texture);
    /// The binding target of a texture that others made.
    GLenum GetTextureTarget(TextureDimension dimension, GLuint texture);
    /// Returns how many levels there are. `hasStorage` is the texture's own note that it has storage, which cannot be
    /// made twice.
    int AllocateTextureStorage(GLuint texture, GLenum target, GraphicsFormat format, int mipCount, int samples,
                               int width, int height, int depth, bool& hasStorage, GLenum astcDecodePrecision = 0);
    void TexBuffer(GLuint texture, GraphicsFormat format, GLuint buffer);
    void SetTextureSamplerParams(const GLTextureRecord& texture, GLenum target, const TextureSamplerDesc& desc,
                                 bool decodesSRGB);
    /// With a comparison, sampling tells whether a depth is not behind the texture's. Without one, it gives the
    /// texture's depth.
    void SetDepthComparison(GLuint texture, GLenum target, bool isCompared);
    /// Sets the source of each channel: 0 to 3 are channels of the texture, 4 is zero, and 5 is one.
    void SetTextureSwizzle(GLuint texture, GLenum target, int r, int g, int b, int a);
    void UploadTextureImage(GLuint texture, GLenum target, int layer, GraphicsFormat format, int mip, int width,
                            int height, int depth, size_t size, const void* data);
    /// A part of one level. Slices lie behind each other.
    struct LevelPart
    {
        int width;
        int height;
        int depth = 1;
        int mip = 0;
        int x = 0;
        int y = 0;
        int z = 0;
    };
    void UploadTextureSubImage(GLuint texture, GLenum target, GraphicsFormat format, const LevelPart& part, size_t size,
                               const void* data);
    struct CopyPlace
    {
        GLuint texture;
        GLenum target;
        int mip;
        int x, y, z;
        int element;
    };
    void CopyTextureImages(const CopyPlace& source, const CopyPlace& destination, int elementCount, int mipCount,
                           int width, int height, int depth);
    void GenerateMipmaps(GLuint texture, GLenum target);
    GLuint CreateSamplerObject(GLenum target, int filter, int wrapU, int wrapV, int wrapW, int anisoLevel,
                               bool decodesSRGB);
    void DeleteSamplerObject(GLuint& sampler);
    void BindSamplerObject(uint32_t unit, GLuint sampler);

    // Shaders and programs

    GLuint CompileShader(GLShaderStage stage, const char* source);
    /// Returns false when the shader is bad. It is deleted then, and the log tells why.
    bool CheckShaderCompile(GLuint& shader, const char* programName, int instanceID);
    void DeleteShader(GLuint& shader);
    /// Makes a program of the shaders, without those that are 0.
    GLuint CreateProgram(GLuint vertex, GLuint hull, GLuint domain, GLuint geometry, GLuint fragment);
    GLuint CreateLinkedComputeProgram(GLuint shader);
    void LinkProgram(GLuint program) { glLinkProgram(program); }
    bool CheckProgramLink(GLuint& program, const char* programName);
    void DeleteProgram(GLuint& program);
    /// Draws of a program with tessellation are made of patches.
    void UseProgram(GLuint program, bool usesPatches);
    GLuint GetCurrentProgram() const { return m_Program; }

    /// The next draw must give the program its constant buffers again. The device clears it.
    bool needsReapply = true;

private:
    struct IndexedBinding
    {
        GLuint buffer = kNoGLObject;
        size_t offset = 0;
        size_t size = 0;
        bool operator==(const IndexedBinding&) const = default;
    };
    struct VertexAttribute
    {
        GLuint buffer = 0;
        uint16_t format = 0;
        uint16_t components = 0;
        uint32_t stride = 0xFFFFFFFF;
        size_t offset = 0;
        bool operator==(const VertexAttribute&) const = default;
    };
    enum class TargetQuery : uint8_t; // ways to find out what GetTextureTarget is asked
    class WorkOnTexture;
    struct TextureUnit
    {
        GLuint texture = 0;
        GLenum target = GL_TEXTURE_2D;
        GLuint sampler = 0;
    };

    void ResetBufferBindings();
    void ResetVertexArray(GLVertexArrayHandle& array);
    void BindBuffer(GLBufferTarget target, GLuint buffer);
    GLenum BindForWork(GLBufferTarget target, GLuint buffer);
    void BindIndexed(GLenum target, uint32_t index, GLuint& binding, GLuint buffer);
    GLuint GetNameHere(const GLFramebufferHandle& object) const;
    GLenum GetDrawMode(GfxPrimitiveType topology) const;
    TargetQuery SelectTargetQuery(TextureDimension dimension);
    GLenum QueryTextureTarget(TargetQuery query, TextureDimension dimension, GLuint texture);
    template <class SetParameter>
    void SetSamplerParameters(const SetParameter& set, GLenum target, const TextureSamplerDesc& desc);

    GLTranslationTables m_Tables;

    // The state that the context has. Unless m_IsCaching, it may differ.
    GLuint m_Program = kNoGLObject;
    bool m_UsesPatches = false;
    GLFramebufferHandle m_Framebuffers[2] = {kDeletedGLFramebuffer, kDeletedGLFramebuffer}; // by GLFramebufferRole
    GLuint m_Buffers[kGLCachedBufferTargetCount];
    IndexedBinding m_UniformBuffers[64];
    GLuint m_ShaderStorageBuffers[24];
    GLuint m_AtomicCounterBuffers[8];
    GLVertexArrayHandle m_VertexArray = kDeletedGLFramebuffer;
    VertexAttribute m_Attributes[16];
    uint32_t m_EnabledAttributes = 0;
    uint32_t m_CullMode = 0;
    uint32_t m_PatchVertices = 0;
    const StencilStateGLES* m_StencilState = nullptr;
    uint32_t m_StencilReference = 0;
    uint32_t m_EnabledCaps = 0; // bits by GLCap
    bool m_IsWireframe = false;
    uint32_t m_ClipDistances = 0;
    uint32_t m_ActiveUnit = 0;
    TextureUnit m_Units[32];
    TargetQuery m_TargetQueries[kTexDimBuffer + 1] = {};

    uint64_t m_ContextTag = kInvalidGLContext;
    bool m_IsCaching = false; // from the first ResetState on
};

/// The functions and state of the device in use.
GLApi& GetGLApi();
/// Returns null without an OpenGL device.
GLApi* GetGLApiPtr();
