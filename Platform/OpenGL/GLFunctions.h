/*
 * Declares the table through which the engine calls OpenGL, with one function pointer for each
 * entry point, and the constants that the core header does not supply. Two macro lists name the
 * functions: the struct expands both into members, while LoadGLFunctions expands the first again
 * to look its names up. The pointer types are taken from the prototypes of glcorearb.h, so a
 * signature is written by hand only where that header has none. A table is filled in two steps,
 * LoadGLQueryFunctions and then LoadGLFunctions, with the extensions parsed in between. A pointer
 * that was not found stays null and must be tested before it is called.
 */
#pragma once

#define GL_GLEXT_PROTOTYPES // for their types alone: the engine links no OpenGL library
#include <GL/glcorearb.h>

// The functions that every context has, or lacks under this name and any other. To add one, add it here:
// LoadGLFunctions looks for all of them.
#define GL_CORE_FUNCTIONS(X)                                                                                           \
    X(glBindAttribLocation)                                                                                            \
    X(glBlendEquation)                                                                                                 \
    X(glBlendEquationi)                                                                                                \
    X(glBlendEquationSeparate)                                                                                         \
    X(glBlendEquationSeparatei)                                                                                        \
    X(glBlendFuncSeparate)                                                                                             \
    X(glBlendFuncSeparatei)                                                                                            \
    X(glColorMask)                                                                                                     \
    X(glColorMaski)                                                                                                    \
    X(glDepthFunc)                                                                                                     \
    X(glDepthMask)                                                                                                     \
    X(glFinish)                                                                                                        \
    X(glFlush)                                                                                                         \
    X(glFramebufferRenderbuffer)                                                                                       \
    X(glFramebufferTexture2D)                                                                                          \
    X(glFramebufferTexture3D)                                                                                          \
    X(glFramebufferTextureLayer)                                                                                       \
    X(glFramebufferTexture)                                                                                            \
    X(glFrontFace)                                                                                                     \
    X(glGetActiveAttrib)                                                                                               \
    X(glGetActiveUniform)                                                                                              \
    X(glGetAttribLocation)                                                                                             \
    X(glGetError)                                                                                                      \
    X(glGetIntegerv)                                                                                                   \
    X(glGetProgramiv)                                                                                                  \
    X(glGetTexParameteriv)                                                                                             \
    X(glGetTexLevelParameterfv)                                                                                        \
    X(glGetTexLevelParameteriv)                                                                                        \
    X(glGetUniformiv)                                                                                                  \
    X(glGetUniformLocation)                                                                                            \
    X(glGetVertexAttribiv)                                                                                             \
    X(glPolygonOffset)                                                                                                 \
    X(glReadPixels)                                                                                                    \
    X(glPixelStorei)                                                                                                   \
    X(glScissor)                                                                                                       \
    X(glUniform1fv)                                                                                                    \
    X(glUniform1i)                                                                                                     \
    X(glUniform1iv)                                                                                                    \
    X(glUniform1uiv)                                                                                                   \
    X(glUniform2fv)                                                                                                    \
    X(glUniform2iv)                                                                                                    \
    X(glUniform2uiv)                                                                                                   \
    X(glUniform3fv)                                                                                                    \
    X(glUniform3iv)                                                                                                    \
    X(glUniform3uiv)                                                                                                   \
    X(glUniform4fv)                                                                                                    \
    X(glUniform4iv)                                                                                                    \
    X(glUniform4uiv)                                                                                                   \
    X(glUniformMatrix3fv)                                                                                              \
    X(glUniformMatrix4fv)                                                                                              \
    X(glViewport)                                                                                                      \
    X(glTexImage2D)                                                                                                    \
    X(glTexImage2DMultisample)                                                                                         \
    X(glTexImage3DMultisample)                                                                                         \
    X(glTexParameteri)                                                                                                 \
    X(glCompressedTexImage2D)                                                                                          \
    X(glCopyTexImage2D)                                                                                                \
    X(glCopyTexSubImage2D)                                                                                             \
    X(glReadBuffer)                                                                                                    \
    X(glGetActiveUniformsiv)                                                                                           \
    X(glGetUniformBlockIndex)                                                                                          \
    X(glGetUniformIndices)                                                                                             \
    X(glGetActiveUniformBlockiv)                                                                                       \
    X(glGetActiveUniformBlockName)                                                                                     \
    X(glUniformBlockBinding)                                                                                           \
    X(glGetProgramBinary)                                                                                              \
    X(glProgramBinary)                                                                                                 \
    X(glProgramParameteri)                                                                                             \
    X(glInvalidateFramebuffer)                                                                                         \
    X(glMemoryBarrier)                                                                                                 \
    X(glBindImageTexture)                                                                                              \
    X(glTextureView)                                                                                                   \
    X(glGetProgramInterfaceiv)                                                                                         \
    X(glGetProgramResourceName)                                                                                        \
    X(glGetProgramResourceiv)                                                                                          \
    X(glGetProgramResourceIndex)                                                                                       \
    X(glProgramUniform1fv)                                                                                             \
    X(glProgramUniform1iv)                                                                                             \
    X(glProgramUniform2fv)                                                                                             \
    X(glProgramUniform2iv)                                                                                             \
    X(glProgramUniform3fv)                                                                                             \
    X(glProgramUniform3iv)                                                                                             \
    X(glProgramUniform4fv)                                                                                             \
    X(glProgramUniform4iv)                                                                                             \
    X(glProgramUniformMatrix2fv)                                                                                       \
    X(glProgramUniformMatrix3fv)                                                                                       \
    X(glProgramUniformMatrix4fv)                                                                                       \
    X(glProgramUniformMatrix2x3fv)                                                                                     \
    X(glProgramUniformMatrix3x2fv)                                                                                     \
    X(glProgramUniformMatrix2x4fv)                                                                                     \
    X(glProgramUniformMatrix4x2fv)                                                                                     \
    X(glProgramUniformMatrix3x4fv)                                                                                     \
    X(glProgramUniformMatrix4x3fv)                                                                                     \
    X(glProgramUniform1uiv)                                                                                            \
    X(glProgramUniform2uiv)                                                                                            \
    X(glProgramUniform3uiv)                                                                                            \
    X(glProgramUniform4uiv)                                                                                            \
    X(glFenceSync)                                                                                                     \
    X(glClientWaitSync)                                                                                                \
    X(glDeleteSync)                                                                                                    \
    X(glGetShaderPrecisionFormat)                                                                                      \
    X(glCopyImageSubData)                                                                                              \
    X(glTexStorage3DMultisample)                                                                                       \
    X(glGetTextureParameteriv)                                                                                         \
    X(glGetTextureLevelParameteriv)                                                                                    \
    X(glDrawArrays)                                                                                                    \
    X(glDrawArraysInstanced)                                                                                           \
    X(glDrawArraysIndirect)                                                                                            \
    X(glDrawElementsIndirect)                                                                                          \
    X(glDrawElements)                                                                                                  \
    X(glDrawElementsBaseVertex)                                                                                        \
    X(glDrawElementsInstanced)                                                                                         \
    X(glDrawElementsInstancedBaseVertex)                                                                               \
    X(glClear)                                                                                                         \
    X(glClearColor)                                                                                                    \
    X(glClearDepthf)                                                                                                   \
    X(glClearStencil)                                                                                                  \
    X(glClearBufferuiv)                                                                                                \
    X(glClearBufferiv)                                                                                                 \
    X(glClearBufferfv)                                                                                                 \
    X(glClearBufferfi)                                                                                                 \
    X(glDispatchCompute)                                                                                               \
    X(glDispatchComputeIndirect)                                                                                       \
    X(glCreateShader)                                                                                                  \
    X(glShaderSource)                                                                                                  \
    X(glCompileShader)                                                                                                 \
    X(glDeleteShader)                                                                                                  \
    X(glGetShaderiv)                                                                                                   \
    X(glGetShaderInfoLog)                                                                                              \
    X(glGetShaderSource)                                                                                               \
    X(glCreateProgram)                                                                                                 \
    X(glDeleteProgram)                                                                                                 \
    X(glDetachShader)                                                                                                  \
    X(glUseProgram)                                                                                                    \
    X(glLinkProgram)                                                                                                   \
    X(glAttachShader)                                                                                                  \
    X(glGetProgramInfoLog)                                                                                             \
    X(glValidateProgram)                                                                                               \
    X(glGenFramebuffers)                                                                                               \
    X(glDeleteFramebuffers)                                                                                            \
    X(glBindFramebuffer)                                                                                               \
    X(glBlitFramebuffer)                                                                                               \
    X(glCheckFramebufferStatus)                                                                                        \
    X(glGetFramebufferAttachmentParameteriv)                                                                           \
    X(glDrawBuffer)                                                                                                    \
    X(glDrawBuffers)                                                                                                   \
    X(glClearDepth)                                                                                                    \
    X(glTexImage3D)                                                                                                    \
    X(glTexSubImage2D)                                                                                                 \
    X(glTexSubImage3D)                                                                                                 \
    X(glTexStorage2D)                                                                                                  \
    X(glTexStorage3D)                                                                                                  \
    X(glCompressedTexImage3D)                                                                                          \
    X(glCompressedTexSubImage2D)                                                                                       \
    X(glCompressedTexSubImage3D)                                                                                       \
    X(glTexParameteriv)                                                                                                \
    X(glTexParameterf)                                                                                                 \
    X(glGenerateMipmap)                                                                                                \
    X(glGenRenderbuffers)                                                                                              \
    X(glDeleteRenderbuffers)                                                                                           \
    X(glBindRenderbuffer)                                                                                              \
    X(glRenderbufferStorage)                                                                                           \
    X(glRenderbufferStorageMultisample)                                                                                \
    X(glGetRenderbufferParameteriv)                                                                                    \
    X(glGenBuffers)                                                                                                    \
    X(glDeleteBuffers)                                                                                                 \
    X(glBindBuffer)                                                                                                    \
    X(glBindBufferRange)                                                                                               \
    X(glBindBufferBase)                                                                                                \
    X(glBufferData)                                                                                                    \
    X(glBufferSubData)                                                                                                 \
    X(glMapBufferRange)                                                                                                \
    X(glUnmapBuffer)                                                                                                   \
    X(glFlushMappedBufferRange)                                                                                        \
    X(glGetIntegeri_v)                                                                                                 \
    X(glCopyBufferSubData)                                                                                             \
    X(glBindVertexArray)                                                                                               \
    X(glIsVertexArray)                                                                                                 \
    X(glVertexAttrib4f)                                                                                                \
    X(glVertexAttrib4fv)                                                                                               \
    X(glVertexAttribPointer)                                                                                           \
    X(glVertexAttribIPointer)                                                                                          \
    X(glDisableVertexAttribArray)                                                                                      \
    X(glEnableVertexAttribArray)                                                                                       \
    X(glDeleteVertexArrays)                                                                                            \
    X(glGenVertexArrays)                                                                                               \
    X(glCullFace)                                                                                                      \
    X(glPatchParameteri)                                                                                               \
    X(glStencilMask)                                                                                                   \
    X(glStencilFuncSeparate)                                                                                           \
    X(glStencilOpSeparate)                                                                                             \
    X(glIsEnabled)                                                                                                     \
    X(glEnable)                                                                                                        \
    X(glDisable)                                                                                                       \
    X(glPolygonMode)                                                                                                   \
    X(glGenQueries)                                                                                                    \
    X(glDeleteQueries)                                                                                                 \
    X(glBeginQuery)                                                                                                    \
    X(glEndQuery)                                                                                                      \
    X(glGetQueryiv)                                                                                                    \
    X(glGetQueryObjectuiv)                                                                                             \
    X(glGetQueryObjectui64v)                                                                                           \
    X(glGenTextures)                                                                                                   \
    X(glActiveTexture)                                                                                                 \
    X(glBindTexture)                                                                                                   \
    X(glDeleteTextures)                                                                                                \
    X(glGenSamplers)                                                                                                   \
    X(glDeleteSamplers)                                                                                                \
    X(glBindSampler)                                                                                                   \
    X(glSamplerParameteri)                                                                                             \
    X(glGetStringi)                                                                                                    \
    X(glGetString)                                                                                                     \
    X(glGetInternalformativ)

// The functions that a context has only at some levels, or with some extension.
#define GL_OPTIONAL_FUNCTIONS(X)                                                                                       \
    X(glBlendBarrier, &::glBlendBarrierKHR)                                                                            \
    X(glFramebufferTextureMultiviewOVR, &::glFramebufferTextureMultiviewOVR)                                           \
    X(glObjectLabel, &::glObjectLabel)                                                                                 \
    X(glGetObjectLabel, &::glGetObjectLabel)                                                                           \
    X(glPushDebugGroup, &::glPushDebugGroup)                                                                           \
    X(glPopDebugGroup, &::glPopDebugGroup)                                                                             \
    X(glLabelObjectEXT, &::glLabelObjectEXT)                                                                           \
    X(glGetObjectLabelEXT, &::glGetObjectLabelEXT)                                                                     \
    X(glPushGroupMarkerEXT, &::glPushGroupMarkerEXT)                                                                   \
    X(glPopGroupMarkerEXT, &::glPopGroupMarkerEXT)                                                                     \
    X(glDebugMessageControl, &::glDebugMessageControl)                                                                 \
    X(glDebugMessageCallback, &::glDebugMessageCallback)                                                               \
    X(glDebugMessageInsert, &::glDebugMessageInsert)                                                                   \
    X(glTexStorage2DMultisample, &::glTexStorage2DMultisample)                                                         \
    X(glTexBuffer, &::glTexBuffer)                                                                                     \
    X(glMapBufferOES, &::glMapBuffer)                                                                                  \
    X(glTexPageCommitment, &::glTexPageCommitmentARB)

/// The entry points of OpenGL. The engine links none: a context's functions are found by name, and those that it lacks
/// stay null. See LoadGLFunctions.
struct GLFunctions
{
// Gives the member the exact pointer type of the prototype, calling convention included. The :: is
// needed because the member has the same name as the global function. As decltype does not
// evaluate its operand, naming the function here leaves nothing for the linker to find.
#define DECLARE_GL_FUNCTION(name) decltype(&::name) name = nullptr;
    // A name added to the core list gets its slot here and its lookup in LoadGLFunctions. A name
    // added to the optional list gets only a slot, so a loader has to be written for it too. The
    // second column of that list gives the type where the prototype has another name:
    // glMapBufferOES, for example, takes its type from glMapBuffer.
    GL_CORE_FUNCTIONS(DECLARE_GL_FUNCTION)
#undef DECLARE_GL_FUNCTION
#define DECLARE_GL_FUNCTION(name, likeThis) decltype(likeThis) name = nullptr;
    GL_OPTIONAL_FUNCTIONS(DECLARE_GL_FUNCTION)
#undef DECLARE_GL_FUNCTION

    // Only ES has these.
    void(APIENTRYP glFramebufferTextureMultisampleMultiviewOVR)(GLenum target, GLenum attachment, GLuint texture,
                                                                GLint level, GLsizei samples, GLint baseViewIndex,
                                                                GLsizei numViews) = nullptr;
    // Written out by hand, so the compiler has no prototype to check it against, and a wrong
    // parameter would show only at run time. The slot is filled by the EXT extension or, failing
    // that, by the IMG one. It differs from glFramebufferTexture2D by the sample count at the end.
    // The samples live only while rendering, and the texture itself receives the resolved image.
    void(APIENTRYP glFramebufferTexture2DMultisampleEXT)(GLenum target, GLenum attachment, GLenum textarget,
                                                         GLuint texture, GLint level, GLsizei samples) = nullptr;
    // Takes no arguments: it resolves from the framebuffer bound for reading to the one bound for
    // drawing, so both must be bound before the call. It is filled only with
    // GL_APPLE_framebuffer_multisample, and stays null on contexts that resolve by
    // glBlitFramebuffer or by themselves.
    void(APIENTRYP glResolveMultisampleFramebufferAPPLE)() = nullptr;
    // The image is an EGL image handle, declared as a plain pointer so that this header needs no
    // EGL types. The call gives the texture bound to the target the image's storage and allocates
    // none itself. It is loaded only with GL_OES_EGL_image.
    void(APIENTRYP glEGLImageTargetTexture2DOES)(GLenum target, void* image) = nullptr;
};

/// Fills in glGetString, glGetIntegerv and glGetStringi, which tell what else there is.
void LoadGLQueryFunctions(GLFunctions& functions);
/// Fills in all, for a context of this level whose extensions ParseGLExtensions has read.
void LoadGLFunctions(GLFunctions& functions, uint32_t level);

// Constants that the headers of core OpenGL lack.
#ifndef GL_LUMINANCE
#define GL_ALPHA 0x1906
// The one guard stands for both names: a header that defines GL_LUMINANCE is taken to define
// GL_ALPHA too. As texture formats both belong to ES2 and to old desktop contexts. A core profile
// does not accept luminance, which is why the format table marks it as sampled on ES2 only.
#define GL_LUMINANCE 0x1909
#endif
// This and the constants below have no guard. Another header may repeat them with exactly the same
// text, but the compiler reports a different spelling of the same number as a redefinition. The
// bit counts are asked for with glGetIntegerv and describe the framebuffer that is bound at that
// moment, so bind the window's own before asking about the window.
#define GL_RED_BITS 0x0D52
// Green is the channel that tells the two usual 16-bit layouts apart: it is 6 in a window of 5, 6
// and 5 bits, and 5 in one that keeps a bit for alpha. IsDefaultFramebuffer565 therefore asks for
// all three colors.
#define GL_GREEN_BITS 0x0D53
// Core desktop profiles dropped these queries and raise an error for them. glGetIntegerv then
// leaves its output as it was, so the variable needs a starting value, such as the zeros in
// IsDefaultFramebuffer565.
#define GL_BLUE_BITS 0x0D54
// Zero means that the framebuffer stores no alpha, and blending then reads the destination's alpha
// as 1. The 565 test does not ask for it.
#define GL_ALPHA_BITS 0x0D55
// Zero means that no depth buffer is attached, in which case the depth test behaves as if it were
// off.
#define GL_DEPTH_BITS 0x0D56
// Asked for apart from depth, even where both share one packed buffer: a buffer of 24 and 8 bits
// answers 24 to the query above and 8 to this one.
#define GL_STENCIL_BITS 0x0D57
// Holds 4x4 texels in 8 bytes, so a level of 256x256 has 64 x 64 blocks and takes 32768 bytes.
// This is the variant without alpha. The next number, 0x8C4D, belongs to the variant with one bit
// of alpha, which is why the list goes on at 0x8C4E.
#define GL_COMPRESSED_SRGB_S3TC_DXT1_EXT 0x8C4C
// Blocks take 16 bytes, twice those of DXT1, so the same 256x256 level takes 65536 bytes. Alpha is
// stored directly with 4 bits a texel. Only the colors are sRGB: alpha is read as linear.
#define GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT3_EXT 0x8C4E
// The same block size as DXT3, but alpha is interpolated between two end values for each block,
// which suits smooth gradients. Since the sizes are equal, a mix-up of the two passes the size
// check at upload and shows only as wrong alpha.
#define GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT5_EXT 0x8C4F
// A filter for glBlitFramebuffer that resolves and scales in one step. It is valid only with the
// extension for scaled multisample blits. Without it, a blit from a multisampled framebuffer must
// keep the size, and scaling takes a second blit.
#define GL_SCALED_RESOLVE_NICEST_EXT 0x90BB
// One sRGB channel in one byte. It comes with GL_EXT_texture_sRGB_R8, the extension that the
// format table asks for before it marks R8_SRGB as sampled. The table gives that format no draw
// bit at any level.
#define GL_SR8_EXT 0x8FBD
// The two-channel form has an extension of its own, GL_EXT_texture_sRGB_RG8, so a context may have
// GL_SR8_EXT and not this one. Test for each by itself.
#define GL_SRG8_EXT 0x8FBE
// A sized format with blue first in memory, for calls such as glTexStorage2D that accept no
// unsized format. Desktop OpenGL has no such internal format: there the texture is GL_RGBA8, and
// the order of the channels is given by the pixel format at upload.
#define GL_BGRA8_EXT 0x93A1
// Not the same number as the core GL_HALF_FLOAT, which is 0x140B. ES2 with
// GL_OES_texture_half_float takes this one as the pixel type, while ES3 and the desktop take the
// core one. The wrong one for the level makes the upload fail with an error, although the data are
// the same.
#define GL_HALF_FLOAT_OES 0x8D61
// Names the format for contexts with the ETC1 extension. Where there is only ETC2, the same data
// can be uploaded as GL_COMPRESSED_RGB8_ETC2, because ETC2 extends ETC1 without changing what its
// valid blocks mean. A block of 4x4 texels takes 8 bytes. There is no alpha.
#define GL_ETC1_RGB8_OES 0x8D64
// A texture target and not a format, although its number follows the one above. It is for images
// made outside OpenGL, such as video or camera frames, which are attached with
// glEGLImageTargetTexture2DOES. Such a texture has a single level, must clamp at its edges, and is
// read in shaders through a sampler type of its own.
#define GL_TEXTURE_EXTERNAL_OES 0x8D65
// A depth buffer format that spends its 16 bits unevenly to keep more precision far from the
// viewer. It takes as much memory as GL_DEPTH_COMPONENT16, but the stored bits mean something
// else, so the two cannot be exchanged for each other's raw data.
#define GL_DEPTH_COMPONENT16_NONLINEAR_NV 0x8E2C
// Coverage sampling keeps its samples in a buffer apart from color and depth. This query tells
// whether the bound framebuffer has such a buffer. It is valid only with the NV coverage extension
// and raises an error elsewhere.
#define GL_COVERAGE_BUFFERS_NV 0x8ED3
// The number of coverage samples for each pixel. It is counted apart from GL_SAMPLES, so a
// framebuffer smoothed in this way can still report no ordinary multisampling.
#define GL_COVERAGE_SAMPLES_NV 0x8ED4
// A bit for the mask of glClear, and not a name to query like the two above. It overlaps none of
// the color (0x4000), depth (0x0100) and stencil (0x0400) bits, so one call can clear all of them:
// together they make 0xC500.
#define GL_COVERAGE_BUFFER_BIT_NV 0x00008000
// The IMG extension has its own number for the largest sample count, while the EXT extension
// shares the core GL_MAX_SAMPLES, 0x8D57. A context that has only the IMG one must be asked with
// this name.
#define GL_MAX_SAMPLES_IMG 0x9135
// A texture parameter that chooses what ASTC blocks are decoded to. Without it, linear LDR blocks
// are decoded to half floats, 8 bytes a texel. Choosing GL_RGBA8 halves that in the texture cache,
// at the cost of precision. It needs its own extension besides ASTC itself.
#define GL_TEXTURE_ASTC_DECODE_PRECISION_EXT 0x8F69
// Asked for with glGetIntegerv around timer queries. A value other than zero means that something,
// such as a change of clock speed, has spoiled the timings since the last time it was asked, and
// that their results should be dropped. Asking resets it, so one reader's answer is lost to the
// next.
#define GL_GPU_DISJOINT_EXT 0x8FBB
// In these linear names 4 bits a texel come before 2, but in the sRGB names below 2 come before 4.
// No fixed offset leads from one group to the other, so each pair has to be matched by name. A
// 256x256 level takes 32768 bytes at 4 bits.
#define GL_COMPRESSED_RGB_PVRTC_4BPPV1_IMG 0x8C00
// At 2 bits a texel a block covers 8x4 texels, still in 8 bytes, so a 256x256 level takes 16384
// bytes. A level is never smaller than 2x2 blocks: even one of 1x1 texels is counted as 16x8 and
// takes 32 bytes.
#define GL_COMPRESSED_RGB_PVRTC_2BPPV1_IMG 0x8C01
// The sizes are those of the RGB format with the same bits, as alpha shares the 8 bytes of a
// block. The smallest level is counted as 8x8 texels here, which again makes 32 bytes.
#define GL_COMPRESSED_RGBA_PVRTC_4BPPV1_IMG 0x8C02
// The last of the four that come with GL_IMG_texture_compression_pvrtc or its WebGL forms. The
// format table turns on the linear PVRTC formats as one group, by that single condition.
#define GL_COMPRESSED_RGBA_PVRTC_2BPPV1_IMG 0x8C03
// The sRGB formats need GL_EXT_pvrtc_sRGB, which the format table asks for apart from the linear
// ones. So a context may sample PVRTC and still lack this, and the shader would have to convert
// the colors itself.
#define GL_COMPRESSED_SRGB_PVRTC_2BPPV1_EXT 0x8A54
// Differs from the linear format of 4 bits only in how the colors are read: the blocks and their
// sizes are the same. Data uploaded under the wrong one of the two raise no error but look too
// dark or too bright.
#define GL_COMPRESSED_SRGB_PVRTC_4BPPV1_EXT 0x8A55
// As with the other sRGB formats that carry alpha, the curve applies to red, green and blue, and
// alpha stays linear.
#define GL_COMPRESSED_SRGB_ALPHA_PVRTC_2BPPV1_EXT 0x8A56
// Follows its 2-bit form directly, as in the RGB pair above. In this group adding 1 goes from 2 to
// 4 bits and adding 2 brings in alpha, while in the linear group adding 1 goes from 4 to 2.
#define GL_COMPRESSED_SRGB_ALPHA_PVRTC_4BPPV1_EXT 0x8A57
