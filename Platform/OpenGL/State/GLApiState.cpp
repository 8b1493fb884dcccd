/*
 * Sets the fixed state that draws share, such as capabilities, stencil, culling, clip distances
 * and labels, and brings a whole context to a known start. Setters keep their last value in
 * members and skip a call that would repeat it while m_IsCaching is on. ResetState turns that off,
 * sends its defaults through the same setters and turns it on again, after which members and
 * context agree. SetContextTag has to name the current context before that, because the vertex
 * array and framebuffer handles are checked against the tag.
 */
#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>
#include <iterator>

// State for all draws. Buffers, framebuffers, textures and shaders have files of their own.

static constexpr GLenum kCapNames[kGLCapCount] = {GL_BLEND,
                                                  GL_CULL_FACE,
                                                  GL_DEBUG_OUTPUT,
                                                  GL_DEBUG_OUTPUT_SYNCHRONOUS,
                                                  GL_DEPTH_TEST,
                                                  GL_DITHER,
                                                  GL_FRAMEBUFFER_SRGB,
                                                  GL_LINE_SMOOTH,
                                                  GL_MULTISAMPLE,
                                                  GL_POLYGON_OFFSET_FILL,
                                                  GL_POLYGON_OFFSET_LINE,
                                                  GL_RASTERIZER_DISCARD,
                                                  GL_SAMPLE_ALPHA_TO_COVERAGE,
                                                  GL_SCISSOR_TEST,
                                                  GL_STENCIL_TEST,
                                                  GL_TEXTURE_CUBE_MAP_SEAMLESS,
                                                  GL_PROGRAM_POINT_SIZE,
                                                  GL_DEPTH_CLAMP,
                                                  GL_CONSERVATIVE_RASTERIZATION_NV};
static constexpr uint32_t kClipDistanceCount = 8;

void GLApi::ResetState(GLContextRecord& context)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const GraphicsCapsGLES& glCaps = GetGLCaps();
    // The members may describe another context or stale state, so until the end of the reset no
    // call may be skipped because of them.
    m_IsCaching = false;
    m_EnabledCaps = 0;

    // Depth is always tested, and a function that lets all pass stands for no test.
    for (GLCap cap : {kGLBlend, kGLSampleAlphaToCoverage, kGLStencilTest, kGLPolygonOffsetFill, kGLScissorTest})
        DisableCap(cap);
    // With the depth test disabled OpenGL writes no depth either, so draws that only write depth
    // need it on as well.
    for (GLCap cap : {kGLDepthTest, kGLDither})
        EnableCap(cap);
    if (caps.m_HasConservativeRaster)
        DisableCap(kGLConservativeRasterization);
    if (glCaps.hasDepthClamp)
        DisableCap(kGLDepthClamp);
    if (glCaps.hasSRGBWriteControl)
        DisableCap(kGLFramebufferSRGB);
    if (glCaps.hasSeamlessCubeMap)
        EnableCap(kGLTextureCubeMapSeamless);
    if (glCaps.isDesktop)
    {
        if (caps.m_HasMultiSampledRenderTextures)
            EnableCap(kGLMultisample);
        EnableCap(kGLProgramPointSize);
        ApplyPolygonMode(false);
    }

    glDepthMask(GL_FALSE);
    glDepthFunc(GL_ALWAYS);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    // One times the source plus zero times the target: the new colour simply replaces the old.
    glBlendFuncSeparate(GL_ONE, GL_ZERO, GL_ONE, GL_ZERO);
    glBlendEquationSeparate(GL_FUNC_ADD, GL_FUNC_ADD);
    for (GLenum face : {GL_FRONT, GL_BACK})
    {
        glStencilFuncSeparate(face, GL_ALWAYS, 0, 255);
        glStencilOpSeparate(face, GL_KEEP, GL_KEEP, GL_KEEP);
    }
    glStencilMask(255);
    // A real state is never null, so the next ApplyStencilState is sure to send everything.
    m_StencilState = nullptr;
    ApplyCullMode(kCullBack);
    glFrontFace(GL_CW);
    // SetClipDistances sends only bits that differ and doesn't look at m_IsCaching. Claiming that
    // all eight are on (1 << 8, less 1, is 255) makes the next call switch off each of them.
    m_ClipDistances = (1 << kClipDistanceCount) - 1;
    SetClipDistances(0);
    // No real patch size has this value, so the first SetPatchVertices goes through.
    m_PatchVertices = kNoGLObject;

    ResetBufferBindings();
    UseProgram(0, false);

    std::fill(std::begin(m_Units), std::end(m_Units), TextureUnit());
    // Counts down so that unit 0 is the active one at the end. With 16 units the loop runs from 15
    // to 0.
    for (uint32_t unit = std::min<uint32_t>(caps.m_MaxTextureUnits, std::size(m_Units)); unit-- > 0;)
    {
        ActiveTexture(unit);
        BindTexture(GL_TEXTURE_2D, 0);
        if (glCaps.hasSamplerObjects)
            BindSamplerObject(unit, 0);
    }
    if (glCaps.isAtLeastES3)
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    // Rows are packed without padding. Three RGB pixels of one byte per channel take 9 bytes,
    // where OpenGL's default alignment of 4 would expect 12.
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);

    // Reading comes first: if one target serves both roles, the later bind wins, and that must be
    // the framebuffer for drawing.
    BindFramebuffer(kGLReadFramebuffer, GLFramebufferHandle());
    BindFramebuffer(kGLDrawFramebuffer, context.framebuffers.GetDefaultFramebuffer());

    ResetVertexArray(context.vertexArray);
    m_IsCaching = true;
}

// An invalid context is refused and the old tag stays. Nothing is reset here, so the mirrors still
// describe the context from before.
bool GLApi::SetContextTag(uint64_t context)
{
    if (context == kInvalidGLContext)
        return false;
    m_ContextTag = context;
    return true;
}

GLint GLApi::GetIntegerValue(GLenum name) const
{
    // A name that the context doesn't know leaves the variable unwritten, so the result is then 0.
    GLint value = 0;
    glGetIntegerv(name, &value);
    return value;
}

// Each capability has one bit in m_EnabledCaps, at the position of its name in kCapNames.
void GLApi::EnableCap(GLCap cap)
{
    if (m_IsCaching && IsCapEnabled(cap))
        return;
    m_EnabledCaps |= 1U << cap;
    glEnable(kCapNames[cap]);
}

void GLApi::DisableCap(GLCap cap)
{
    if (m_IsCaching && !IsCapEnabled(cap))
        return;
    m_EnabledCaps &= ~(1U << cap);
    glDisable(kCapNames[cap]);
}

// States are compared by address, not by content, so one that has been applied must not be altered
// in place. The pointer must not be null. Functions and masks are sent even if the state disables
// the test.
void GLApi::ApplyStencilState(const StencilStateGLES* state, uint32_t reference)
{
    if (m_IsCaching && state == m_StencilState && reference == m_StencilReference)
        return;
    m_StencilState = state;
    m_StencilReference = reference;
    if (state->sourceState.enabled)
        EnableCap(kGLStencilTest);
    else
        DisableCap(kGLStencilTest);
    const auto applyFace = [&](GLenum name, const StencilStateGLES::Face& face)
    {
        glStencilFuncSeparate(name, face.function, GLint(reference), state->sourceState.readMask);
        glStencilOpSeparate(name, face.failOp, face.depthFailOp, face.passOp);
    };
    applyFace(GL_FRONT, state->front);
    applyFace(GL_BACK, state->back);
    glStencilMask(state->sourceState.writeMask);
}

void GLApi::ApplyPolygonMode(bool isWireframe)
{
    // Without support nothing changes, not even m_IsWireframe.
    if (!GetGLCaps().hasPolygonMode || (m_IsCaching && isWireframe == m_IsWireframe))
        return;
    m_IsWireframe = isWireframe;
    // Lines have a depth offset switch of their own, apart from the one for filled polygons.
    if (isWireframe)
        EnableCap(kGLPolygonOffsetLine);
    else
        DisableCap(kGLPolygonOffsetLine);
    glPolygonMode(GL_FRONT_AND_BACK, isWireframe ? GL_LINE : GL_FILL);
}

void GLApi::ApplyCullMode(uint32_t mode)
{
    if (m_IsCaching && mode == m_CullMode)
        return;
    m_CullMode = mode;
    // The face chosen earlier is left as it is, since it has no effect while culling is off.
    if (mode == kCullOff)
        return DisableCap(kGLCullFace);
    glCullFace(mode == kCullFront ? GL_FRONT : GL_BACK);
    EnableCap(kGLCullFace);
}

// Only bits that differ are sent. Going from 0011 to 0110, the changed bits are 0101: distance 0
// is switched off, distance 2 on, and distance 1 is left alone. The step changed &= changed - 1
// drops the lowest set bit, and the loop ends at 0, for which __builtin_ctz has no defined result.
void GLApi::SetClipDistances(uint32_t mask)
{
    if (!GetGLCaps().hasClipDistances)
        return;
    for (uint32_t changed = mask ^ m_ClipDistances; changed != 0; changed &= changed - 1)
    {
        const uint32_t index = __builtin_ctz(changed);
        if (mask >> index & 1)
            glEnable(GL_CLIP_DISTANCE0 + index);
        else
            glDisable(GL_CLIP_DISTANCE0 + index);
    }
    m_ClipDistances = mask;
}

void GLApi::SetPatchVertices(uint32_t count)
{
    if (m_IsCaching && count == m_PatchVertices)
        return;
    m_PatchVertices = count;
    glPatchParameteri(GL_PATCH_VERTICES, GLint(count));
}

void GLApi::SetObjectLabel(GLObjectKind kind, GLuint name, const char* label)
{
    if (!GetGLCaps().hasObjectLabels)
        return;
    const GLenum type = m_Tables.GetGLObjectLabelType(kind);
    // Both calls take a label that ends in a zero, but the core one marks this with a length of -1
    // and the extension with 0.
    if (GetGLCaps().hasDebugOutput)
        glObjectLabel(type, name, -1, label);
    else
        glLabelObjectEXT(type, name, 0, label);
}

// Support for labels is not tested here, so callers need to know that hasObjectLabels holds. The
// size includes room for the closing zero, while the returned length leaves it out.
void GLApi::GetObjectLabel(GLObjectKind kind, GLuint name, GLsizei size, GLsizei* length, char* label)
{
    const GLenum type = m_Tables.GetGLObjectLabelType(kind);
    if (GetGLCaps().hasDebugOutput)
        glGetObjectLabel(type, name, size, length, label);
    else
        glGetObjectLabelEXT(type, name, size, length, label);
}
