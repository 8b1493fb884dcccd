/*
 * Finds the entry points of OpenGL by name and stores them in a GLFunctions. LoadGLQueryFunctions
 * gets the few needed to ask for the version and the extensions; once those are known,
 * LoadGLFunctions looks up the core names and then fills the gaps with extension names. A slot
 * that is already filled is kept, so the order of the calls is the order of preference. Functions
 * that are found under no name stay null, and callers have to test for that.
 */
#include "Platform/OpenGL/GLFunctions.h"

#include "Host/GLContext.h"
#include "Platform/OpenGL/GLExtensions.h"
#include "Platform/OpenGL/GraphicsCapsGLES.h"

namespace
{
// The first name that gives a function fills the slot.

template <class Function>
void Load(Function& slot, const char* name)
{
    // A failed lookup leaves the slot null, so the next name can still fill it. A filled slot is
    // never looked up again.
    if (!slot)
        slot = reinterpret_cast<Function>(Host::GetGLProcAddress(name));
}

// Returns whether the context has the extension, not whether the slot was filled. Callers use the
// result to choose between two extensions, or to go on to functions that build on the first.
template <class Function>
bool LoadExtension(Function& slot, const char* name, GLExtension extension)
{
    if (!HasGLExtension(extension))
        return false;
    // Skipped if a core name or an earlier extension has already given the function, but the
    // result is still true.
    if (!slot)
        slot = reinterpret_cast<Function>(Host::GetGLExtensionProcAddress(name));
    return true;
}

void LoadMultisampling(GLFunctions& gl)
{
    // The storage and texture functions of one extension are loaded together. A null texture name
    // means that the extension has no such function.
    const auto load = [&](const char* storage, const char* texture, GLExtension extension)
    {
        LoadExtension(gl.glRenderbufferStorageMultisample, storage, extension);
        if (texture)
            LoadExtension(gl.glFramebufferTexture2DMultisampleEXT, texture, extension);
    };
    // Renderbuffers that resolve themselves must be made by the extension, whatever the core can do.
    if (HasGLExtension(kGL_EXT_multisampled_render_to_texture))
        gl.glRenderbufferStorageMultisample = nullptr;
    // The order is the preference: EXT, then IMG, then the two that resolve by a separate step.
    // Since the slot was cleared above if the EXT extension is there, its function wins even over
    // the core one.
    load("glRenderbufferStorageMultisampleEXT", "glFramebufferTexture2DMultisampleEXT",
         kGL_EXT_multisampled_render_to_texture);
    load("glRenderbufferStorageMultisampleIMG", "glFramebufferTexture2DMultisampleIMG",
         kGL_IMG_multisampled_render_to_texture);
    load("glRenderbufferStorageMultisampleAPPLE", nullptr, kGL_APPLE_framebuffer_multisample);
    // Apple's extension resolves by a call of its own, which has its own slot.
    LoadExtension(gl.glResolveMultisampleFramebufferAPPLE, "glResolveMultisampleFramebufferAPPLE",
                  kGL_APPLE_framebuffer_multisample);
    load("glRenderbufferStorageMultisampleNV", nullptr, kGL_NV_framebuffer_multisample);
}

// From ES32 on the functions are looked up under their core names, and below that with the KHR
// suffix if GL_KHR_debug is there. At ES31, for instance, glObjectLabel is filled from
// "glObjectLabelKHR".
void LoadDebugging(GLFunctions& gl, uint32_t level)
{
// Expands to a whole if and else with its last semicolon, so the uses below carry none.
#define LOAD(name)                                                                                                     \
    if (level >= kGfxLevelES32)                                                                                        \
        Load(gl.name, #name);                                                                                          \
    else                                                                                                               \
        LoadExtension(gl.name, #name "KHR", kGL_KHR_debug);
    LOAD(glDebugMessageControl)
    LOAD(glDebugMessageCallback)
    LOAD(glDebugMessageInsert)
    LOAD(glObjectLabel)
    LOAD(glGetObjectLabel)
    LOAD(glPushDebugGroup)
    LOAD(glPopDebugGroup)
#undef LOAD
    LoadExtension(gl.glPushGroupMarkerEXT, "glPushGroupMarkerEXT", kGL_EXT_debug_marker);
    // The marker and label extensions have slots of their own beside the KHR ones, as their
    // functions take other arguments. Both kinds can be filled at once.
    LoadExtension(gl.glPopGroupMarkerEXT, "glPopGroupMarkerEXT", kGL_EXT_debug_marker);
    LoadExtension(gl.glLabelObjectEXT, "glLabelObjectEXT", kGL_EXT_debug_label);
    LoadExtension(gl.glGetObjectLabelEXT, "glGetObjectLabelEXT", kGL_EXT_debug_label);
}

// All of these slots are also in the core list, so the EXT names matter only where the core ones
// were not found.
void LoadQueries(GLFunctions& gl)
{
    constexpr GLExtension kQueries = kGL_EXT_disjoint_timer_query;
    LoadExtension(gl.glGenQueries, "glGenQueriesEXT", kQueries);
    LoadExtension(gl.glDeleteQueries, "glDeleteQueriesEXT", kQueries);
    LoadExtension(gl.glBeginQuery, "glBeginQueryEXT", kQueries);
    LoadExtension(gl.glEndQuery, "glEndQueryEXT", kQueries);
    LoadExtension(gl.glGetQueryiv, "glGetQueryivEXT", kQueries);
    LoadExtension(gl.glGetQueryObjectuiv, "glGetQueryObjectuivEXT", kQueries);
    LoadExtension(gl.glGetQueryObjectui64v, "glGetQueryObjectui64vEXT", kQueries);
    // A second source for the 64-bit result, used only if the line above has left the slot null.
    LoadExtension(gl.glGetQueryObjectui64v, "glGetQueryObjectui64vNV", kGL_NV_timer_query);
}

void LoadTextures(GLFunctions& gl, uint32_t level)
{
    // glTexBuffer is not in the core list and is looked up here by level. At levels that neither
    // branch names, such as ES3 or a core level below 4.3, it stays null.
    if (level == kGfxLevelES32 || level >= kGfxLevelCore43)
        Load(gl.glTexBuffer, "glTexBuffer");
    else if (level == kGfxLevelES31 || level == kGfxLevelES31AEP)
        LoadExtension(gl.glTexBuffer, "glTexBufferEXT", kGL_EXT_texture_buffer);

    // Three extensions can give the same function. Each call is made, but only the first to find
    // an address has an effect.
    LoadExtension(gl.glTextureView, "glTextureView", kGL_ARB_texture_view);
    LoadExtension(gl.glTextureView, "glTextureViewOES", kGL_OES_texture_view);
    LoadExtension(gl.glTextureView, "glTextureViewEXT", kGL_EXT_texture_view);
    LoadExtension(gl.glTexImage3D, "glTexImage3DOES", kGL_OES_texture_3D);
    LoadExtension(gl.glTexSubImage3D, "glTexSubImage3DOES", kGL_OES_texture_3D);
    // EXT is tried only if the OES extension is absent. If OES is listed but its function is not
    // found, the slot stays null.
    if (!LoadExtension(gl.glCopyImageSubData, "glCopyImageSubDataOES", kGL_OES_copy_image))
        LoadExtension(gl.glCopyImageSubData, "glCopyImageSubDataEXT", kGL_EXT_copy_image);
    if (!LoadExtension(gl.glTexPageCommitment, "glTexPageCommitmentARB", kGL_ARB_sparse_texture))
        LoadExtension(gl.glTexPageCommitment, "glTexPageCommitmentEXT", kGL_EXT_sparse_texture);
    LoadExtension(gl.glTexStorage2D, "glTexStorage2DEXT", kGL_EXT_texture_storage);
    LoadExtension(gl.glTexStorage3D, "glTexStorage3DEXT", kGL_EXT_texture_storage);
    // Looked up by its core name at any level, with no extension asked for, so it can be null.
    Load(gl.glTexStorage2DMultisample, "glTexStorage2DMultisample");
    LoadExtension(gl.glEGLImageTargetTexture2DOES, "glEGLImageTargetTexture2DOES", kGL_OES_EGL_image);
}

void LoadFramebuffers(GLFunctions& gl, uint32_t level)
{
    // Fills the core slot for ES2 contexts, where several draw buffers come only by extension.
    if (!LoadExtension(gl.glDrawBuffers, "glDrawBuffersEXT", kGL_EXT_draw_buffers))
        LoadExtension(gl.glDrawBuffers, "glDrawBuffersNV", kGL_NV_draw_buffers);
    LoadExtension(gl.glReadBuffer, "glReadBufferNV", kGL_NV_read_buffer);
    LoadExtension(gl.glBlitFramebuffer, "glBlitFramebufferNV", kGL_NV_framebuffer_blit);
    // Discarding takes the same arguments as invalidating, so callers can use one slot for both.
    LoadExtension(gl.glInvalidateFramebuffer, "glDiscardFramebufferEXT", kGL_EXT_discard_framebuffer);
    // The tests run from left to right, so nothing is looked up below ES3 or on the desktop. The
    // multisampled form is tried only if GL_OVR_multiview is there.
    if (level >= kGfxLevelES3 && IsESLevel(level) &&
        LoadExtension(gl.glFramebufferTextureMultiviewOVR, "glFramebufferTextureMultiviewOVR", kGL_OVR_multiview))
        LoadExtension(gl.glFramebufferTextureMultisampleMultiviewOVR, "glFramebufferTextureMultisampleMultiviewOVR",
                      kGL_OVR_multiview_multisampled_render_to_texture);

    LoadExtension(gl.glBlendFuncSeparatei, "glBlendFuncSeparateiARB", kGL_ARB_draw_buffers_blend);
    LoadExtension(gl.glBlendEquationi, "glBlendEquationiARB", kGL_ARB_draw_buffers_blend);
    LoadExtension(gl.glBlendEquationSeparatei, "glBlendEquationSeparateiARB", kGL_ARB_draw_buffers_blend);
    // On ES32 the barrier is core and is found first. The extension names below then leave it
    // alone and serve the other levels.
    if (level == kGfxLevelES32)
        Load(gl.glBlendBarrier, "glBlendBarrier");
    if (!LoadExtension(gl.glBlendBarrier, "glBlendBarrierKHR", kGL_KHR_blend_equation_advanced))
        LoadExtension(gl.glBlendBarrier, "glBlendBarrierNV", kGL_NV_blend_equation_advanced);
}

void LoadBuffersAndDraws(GLFunctions& gl)
{
    LoadExtension(gl.glBindVertexArray, "glBindVertexArrayOES", kGL_OES_vertex_array_object);
    LoadExtension(gl.glDeleteVertexArrays, "glDeleteVertexArraysOES", kGL_OES_vertex_array_object);
    LoadExtension(gl.glGenVertexArrays, "glGenVertexArraysOES", kGL_OES_vertex_array_object);
    LoadExtension(gl.glMapBufferRange, "glMapBufferRangeEXT", kGL_EXT_map_buffer_range);
    LoadExtension(gl.glFlushMappedBufferRange, "glFlushMappedBufferRangeEXT", kGL_EXT_map_buffer_range);
    LoadExtension(gl.glMapBufferOES, "glMapBufferOES", kGL_OES_mapbuffer);
    // Both mapping extensions may bring an unmap function. The OES one is preferred, and the EXT
    // one fills the slot if that fails.
    LoadExtension(gl.glUnmapBuffer, "glUnmapBufferOES", kGL_OES_mapbuffer);
    LoadExtension(gl.glUnmapBuffer, "glUnmapBufferEXT", kGL_EXT_map_buffer_range);
    LoadExtension(gl.glGetProgramBinary, "glGetProgramBinaryOES", kGL_OES_get_program_binary);
    LoadExtension(gl.glProgramBinary, "glProgramBinaryOES", kGL_OES_get_program_binary);
    // Once an extension is present its name is the only one tried, the same rule as for the base
    // vertex draws below.
    if (!LoadExtension(gl.glPatchParameteri, "glPatchParameteriOES", kGL_OES_tessellation_shader))
        LoadExtension(gl.glPatchParameteri, "glPatchParameteriEXT", kGL_EXT_tessellation_shader);

    // Short names for the pair of extensions that both draws below choose from, OES ahead of EXT.
    constexpr GLExtension kOES = kGL_OES_draw_elements_base_vertex, kEXT = kGL_EXT_draw_elements_base_vertex;
    if (!LoadExtension(gl.glDrawElementsBaseVertex, "glDrawElementsBaseVertexOES", kOES))
        LoadExtension(gl.glDrawElementsBaseVertex, "glDrawElementsBaseVertexEXT", kEXT);
    if (!LoadExtension(gl.glDrawElementsInstancedBaseVertex, "glDrawElementsInstancedBaseVertexOES", kOES))
        LoadExtension(gl.glDrawElementsInstancedBaseVertex, "glDrawElementsInstancedBaseVertexEXT", kEXT);
}
} // namespace

// Needs a current context, but no level and no parsed extensions. The same names are in the core
// list, so LoadGLFunctions keeps what was found here.
void LoadGLQueryFunctions(GLFunctions& functions)
{
    Load(functions.glGetString, "glGetString");
    Load(functions.glGetIntegerv, "glGetIntegerv");
    Load(functions.glGetStringi, "glGetStringi");
}

// Filled slots are kept, so a struct meant for another context should start out empty; otherwise
// it would go on using the old addresses.
void LoadGLFunctions(GLFunctions& functions, uint32_t level)
{
#define LOAD(name) Load(functions.name, #name);
    // Core names go first so that they win over extension names. LoadMultisampling has to follow,
    // as it clears a slot that this line may have filled. The other helpers share no slots with
    // each other.
    GL_CORE_FUNCTIONS(LOAD)
#undef LOAD
    LoadMultisampling(functions);
    LoadDebugging(functions, level);
    LoadQueries(functions);
    LoadTextures(functions, level);
    LoadFramebuffers(functions, level);
    LoadBuffersAndDraws(functions);
}
