/*
 * Gives OpenGL and WebGL extensions compile-time names and answers whether the driver listed them.
 * Two macro lists are the single source: here they are expanded into enums, and GLExtensions.cpp
 * expands them again into text tables in the same order, so that an enumerator is both the table
 * index and the bit number. ParseGLExtensions has to run before the two queries mean anything;
 * until then both answer false. The result is one state for the whole process, not one per
 * context. The remaining functions don't touch that state and work from their arguments or from
 * what the host tells about the machine.
 */
#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <string_view>

// The extensions that the device knows what to do with.
#define KNOWN_GL_EXTENSIONS(X)                                                                                         \
    X(GL_AMD_vertex_shader_layer)                                                                                      \
    X(GL_ANDROID_extension_pack_es31a)                                                                                 \
    X(GL_APPLE_color_buffer_packed_float)                                                                              \
    X(GL_APPLE_framebuffer_multisample)                                                                                \
    X(GL_APPLE_texture_format_BGRA8888)                                                                                \
    X(GL_APPLE_texture_max_level)                                                                                      \
    X(GL_APPLE_texture_packed_float)                                                                                   \
    X(GL_ARB_clear_buffer_object)                                                                                      \
    X(GL_ARB_compute_shader)                                                                                           \
    X(GL_ARB_copy_buffer)                                                                                              \
    X(GL_ARB_copy_image)                                                                                               \
    X(GL_ARB_depth_clamp)                                                                                              \
    X(GL_ARB_depth_texture)                                                                                            \
    X(GL_ARB_direct_state_access)                                                                                      \
    X(GL_ARB_draw_buffers_blend)                                                                                       \
    X(GL_ARB_draw_elements_base_vertex)                                                                                \
    X(GL_ARB_draw_indirect)                                                                                            \
    X(GL_ARB_draw_instanced)                                                                                           \
    X(GL_ARB_ES2_compatibility)                                                                                        \
    X(GL_ARB_ES3_compatibility)                                                                                        \
    X(GL_ARB_ES3_1_compatibility)                                                                                      \
    X(GL_ARB_ES3_2_compatibility)                                                                                      \
    X(GL_ARB_framebuffer_blit)                                                                                         \
    X(GL_ARB_framebuffer_object)                                                                                       \
    X(GL_ARB_framebuffer_sRGB)                                                                                         \
    X(GL_ARB_geometry_shader4)                                                                                         \
    X(GL_ARB_get_program_binary)                                                                                       \
    X(GL_ARB_internalformat_query2)                                                                                    \
    X(GL_ARB_invalidate_subdata)                                                                                       \
    X(GL_ARB_map_buffer_range)                                                                                         \
    X(GL_ARB_sampler_objects)                                                                                          \
    X(GL_ARB_separate_shader_objects)                                                                                  \
    X(GL_ARB_shader_image_load_store)                                                                                  \
    X(GL_ARB_shader_storage_buffer_object)                                                                             \
    X(GL_ARB_shader_viewport_layer_array)                                                                              \
    X(GL_ARB_sparse_texture)                                                                                           \
    X(GL_ARB_tessellation_shader)                                                                                      \
    X(GL_ARB_texture_compression_bptc)                                                                                 \
    X(GL_ARB_texture_compression_rgtc)                                                                                 \
    X(GL_ARB_texture_cube_map_array)                                                                                   \
    X(GL_ARB_texture_mirror_clamp_to_edge)                                                                             \
    X(GL_ARB_texture_stencil8)                                                                                         \
    X(GL_ARB_texture_storage)                                                                                          \
    X(GL_ARB_texture_swizzle)                                                                                          \
    X(GL_ARB_texture_view)                                                                                             \
    X(GL_ARB_timer_query)                                                                                              \
    X(GL_ARB_uniform_buffer_object)                                                                                    \
    X(GL_ARB_vertex_array_object)                                                                                      \
    X(GL_ARB_vertex_buffer_object)                                                                                     \
    X(GL_ATI_meminfo)                                                                                                  \
    X(GL_ATI_texture_mirror_once)                                                                                      \
    X(GL_EXT_blend_minmax)                                                                                             \
    X(GL_EXT_clip_cull_distance)                                                                                       \
    X(GL_EXT_color_buffer_float)                                                                                       \
    X(GL_EXT_color_buffer_half_float)                                                                                  \
    X(GL_EXT_copy_image)                                                                                               \
    X(GL_EXT_debug_label)                                                                                              \
    X(GL_EXT_debug_marker)                                                                                             \
    X(GL_EXT_direct_state_access)                                                                                      \
    X(GL_EXT_discard_framebuffer)                                                                                      \
    X(GL_EXT_disjoint_timer_query)                                                                                     \
    X(GL_EXT_draw_buffers)                                                                                             \
    X(GL_EXT_draw_elements_base_vertex)                                                                                \
    X(GL_EXT_draw_instanced)                                                                                           \
    X(GL_EXT_float_blend)                                                                                              \
    X(GL_EXT_framebuffer_multisample_blit_scaled)                                                                      \
    X(GL_EXT_geometry_shader)                                                                                          \
    X(GL_EXT_map_buffer_range)                                                                                         \
    X(GL_EXT_multisampled_render_to_texture)                                                                           \
    X(GL_EXT_packed_depth_stencil)                                                                                     \
    X(GL_EXT_pvrtc_sRGB)                                                                                               \
    X(GL_EXT_render_snorm)                                                                                             \
    X(GL_EXT_separate_shader_objects)                                                                                  \
    X(GL_EXT_shader_framebuffer_fetch)                                                                                 \
    X(GL_EXT_shader_texture_lod)                                                                                       \
    X(GL_EXT_shadow_samplers)                                                                                          \
    X(GL_EXT_sparse_texture)                                                                                           \
    X(GL_EXT_sRGB)                                                                                                     \
    X(GL_EXT_sRGB_write_control)                                                                                       \
    X(GL_EXT_tessellation_shader)                                                                                      \
    X(GL_EXT_texture_buffer)                                                                                           \
    X(GL_EXT_texture_compression_astc_decode_mode)                                                                     \
    X(GL_EXT_texture_compression_astc_decode_mode_rgb9e5)                                                              \
    X(GL_EXT_texture_compression_bptc)                                                                                 \
    X(GL_EXT_texture_compression_rgtc)                                                                                 \
    X(GL_EXT_texture_compression_s3tc)                                                                                 \
    X(GL_EXT_texture_cube_map_array)                                                                                   \
    X(GL_EXT_texture_filter_anisotropic)                                                                               \
    X(GL_EXT_texture_format_BGRA8888)                                                                                  \
    X(GL_EXT_texture_mirror_clamp)                                                                                     \
    X(GL_EXT_texture_mirror_clamp_to_edge)                                                                             \
    X(GL_EXT_texture_norm16)                                                                                           \
    X(GL_EXT_texture_rg)                                                                                               \
    X(GL_EXT_texture_sRGB_decode)                                                                                      \
    X(GL_EXT_texture_sRGB_R8)                                                                                          \
    X(GL_EXT_texture_sRGB_RG8)                                                                                         \
    X(GL_EXT_texture_storage)                                                                                          \
    X(GL_EXT_texture_swizzle)                                                                                          \
    X(GL_EXT_texture_type_2_10_10_10_REV)                                                                              \
    X(GL_EXT_texture_view)                                                                                             \
    X(GL_GOOGLE_depth_texture)                                                                                         \
    X(GL_IMG_multisampled_render_to_texture)                                                                           \
    X(GL_IMG_texture_compression_pvrtc)                                                                                \
    X(GL_IMG_texture_format_BGRA8888)                                                                                  \
    X(GL_KHR_blend_equation_advanced)                                                                                  \
    X(GL_KHR_blend_equation_advanced_coherent)                                                                         \
    X(GL_KHR_debug)                                                                                                    \
    X(GL_KHR_texture_compression_astc_ldr)                                                                             \
    X(GL_KHR_texture_compression_astc_hdr)                                                                             \
    X(GL_KHR_texture_compression_astc_sliced_3d)                                                                       \
    X(GL_KHR_shader_subgroup)                                                                                          \
    X(GLX_MESA_query_renderer)                                                                                         \
    X(GL_NV_blend_equation_advanced)                                                                                   \
    X(GL_NV_blend_equation_advanced_coherent)                                                                          \
    X(GL_NV_conservative_raster)                                                                                       \
    X(GL_NV_coverage_sample)                                                                                           \
    X(GL_NV_depth_nonlinear)                                                                                           \
    X(GL_NV_draw_buffers)                                                                                              \
    X(GL_NV_draw_instanced)                                                                                            \
    X(GL_NV_fbo_color_attachments)                                                                                     \
    X(GL_NV_framebuffer_blit)                                                                                          \
    X(GL_NV_framebuffer_multisample)                                                                                   \
    X(GL_NV_packed_float)                                                                                              \
    X(GL_NV_read_buffer)                                                                                               \
    X(GL_NV_sRGB_formats)                                                                                              \
    X(GL_NV_timer_query)                                                                                               \
    X(GL_NV_viewport_array2)                                                                                           \
    X(GL_NVX_gpu_memory_info)                                                                                          \
    X(GL_OES_compressed_ETC1_RGB8_texture)                                                                             \
    X(GL_OES_copy_image)                                                                                               \
    X(GL_OES_depth24)                                                                                                  \
    X(GL_OES_depth_texture)                                                                                            \
    X(GL_OES_depth_texture_cube_map)                                                                                   \
    X(GL_OES_draw_elements_base_vertex)                                                                                \
    X(GL_OES_EGL_image)                                                                                                \
    X(GL_OES_element_index_uint)                                                                                       \
    X(GL_OES_fbo_render_mipmap)                                                                                        \
    X(GL_OES_geometry_shader)                                                                                          \
    X(GL_OES_get_program_binary)                                                                                       \
    X(GL_OES_mapbuffer)                                                                                                \
    X(GL_OES_packed_depth_stencil)                                                                                     \
    X(GL_OES_tessellation_shader)                                                                                      \
    X(GL_OES_texture_3D)                                                                                               \
    X(GL_OES_texture_cube_map_array)                                                                                   \
    X(GL_OES_texture_float)                                                                                            \
    X(GL_OES_texture_float_linear)                                                                                     \
    X(GL_OES_texture_half_float)                                                                                       \
    X(GL_OES_texture_half_float_linear)                                                                                \
    X(GL_OES_texture_npot)                                                                                             \
    X(GL_OES_texture_view)                                                                                             \
    X(GL_OES_texture_stencil8)                                                                                         \
    X(GL_OES_vertex_array_object)                                                                                      \
    X(GL_OES_vertex_half_float)                                                                                        \
    X(GL_OVR_multiview)                                                                                                \
    X(GL_OVR_multiview_multisampled_render_to_texture)                                                                 \
    X(GL_WEBGL_depth_texture)

// The extensions that browsers name in their own way.
#define KNOWN_WEBGL_EXTENSIONS(X)                                                                                      \
    X(ANGLE_instanced_arrays)                                                                                          \
    X(EXT_texture_filter_anisotropic)                                                                                  \
    X(EXT_sRGB)                                                                                                        \
    X(WEBGL_color_buffer_float)                                                                                        \
    X(WEBGL_compressed_texture_astc)                                                                                   \
    X(WEBGL_compressed_texture_etc)                                                                                    \
    X(WEBGL_compressed_texture_etc1)                                                                                   \
    X(WEBGL_compressed_texture_pvrtc)                                                                                  \
    X(WEBGL_compressed_texture_s3tc)                                                                                   \
    X(WEBGL_compressed_texture_s3tc_srgb)                                                                              \
    X(WEBGL_depth_texture)                                                                                             \
    X(WEBGL_draw_buffers)                                                                                              \
    X(WEBKIT_EXT_texture_filter_anisotropic)                                                                           \
    X(WEBKIT_WEBGL_compressed_texture_s3tc)                                                                            \
    X(WEBKIT_WEBGL_compressed_texture_pvrtc)

// Pastes a k in front of the name, so that X(GL_KHR_debug) becomes kGL_KHR_debug and a comma.
// Pasting takes the name as it is spelled, without expanding it first. That matters because OpenGL
// headers usually define a macro with the value 1 for an extension they cover: if the name were
// expanded, the result would be k1 for all of those. The k also keeps such a macro from replacing
// the enumerator where it is used. The helper is undefined after the enums, so it doesn't leak
// into files that include this header.
#define DECLARE_EXTENSION(name) k##name,
// The values are positions in KNOWN_GL_EXTENSIONS, counted from 0: kGL_AMD_vertex_shader_layer is
// 0 and kGL_ARB_copy_buffer, the tenth entry, is 9. When the driver lists GL_ARB_copy_buffer,
// ParseGLExtensions finds that text at index 9 and sets bit 9, which is the bit HasGLExtension
// reads. Inserting, removing or moving an entry renumbers those after it, so the numbers hold
// within one build and shouldn't be saved. The enum is unscoped, which lets an enumerator index a
// bit set without a cast, but also puts the names in the surrounding scope, so listing an
// extension twice doesn't compile.
enum GLExtension : uint32_t
{
    // One entry in the list makes an extension known: the enumerator, the text to compare with and
    // the room in the bit set all follow from it. Spell it exactly as the driver does, case
    // included, since whole names are compared, and with GL_ or GLX_ in front, since other names
    // are not looked up in this list. A misspelled entry still compiles and simply stays false.
    // There is no comma before the count because each expanded entry ends with one. The count has
    // to stay last: it is the size of the bit set, not an extension to ask for.
    KNOWN_GL_EXTENSIONS(DECLARE_EXTENSION) kGLExtensionCount
};
// Both enums start at 0, so the same number means different things: 2 is
// kGL_APPLE_color_buffer_packed_float in the one and kEXT_sRGB in the other. As they are distinct
// types and C++ doesn't convert one enum to another by itself, handing a web enumerator to
// HasGLExtension fails to compile instead of reading the wrong bit. The names can share a scope
// because GL_ stays part of the enumerator, as in kGL_EXT_sRGB beside kEXT_sRGB.
enum WebGLExtension : uint32_t
{
    // With fifteen entries the enumerators run from 0 to 14 and the count is 15. Entries here must
    // not begin with GL_ or GLX_, because such names are looked up in the other list. That is why
    // GL_WEBGL_depth_texture is in KNOWN_GL_EXTENSIONS and WEBGL_depth_texture is here. Variants
    // with a browser prefix have bits of their own: WEBKIT_WEBGL_compressed_texture_s3tc doesn't
    // set the one for WEBGL_compressed_texture_s3tc. The last line of a list has no backslash, so
    // to append an entry, add one to the line before, or the new entry falls outside the macro.
    KNOWN_WEBGL_EXTENSIONS(DECLARE_EXTENSION) kWebGLExtensionCount
};
#undef DECLARE_EXTENSION

/// Notes which extensions are among the names, and forgets what it knew before.
void ParseGLExtensions(const dynamic_array<std::string_view>& names);
// As of the last ParseGLExtensions:
//
//     if (HasGLExtension(kGL_ARB_copy_buffer))
bool HasGLExtension(GLExtension extension);
// Answers for the name without GL_ only. If the driver lists just EXT_texture_filter_anisotropic,
// this is true for kEXT_texture_filter_anisotropic, while
// HasGLExtension(kGL_EXT_texture_filter_anisotropic) is false. Code that can use either form has
// to ask both functions. It reads one bit and makes no driver call, so it is cheap to ask often.
// The argument must be one of the listed enumerators: it indexes a set of kWebGLExtensionCount
// bits without a range check, so the count itself is already out of range. True means that the
// name was listed; it says nothing about whether the extension's functions have been loaded.
bool HasWebGLExtension(WebGLExtension extension);

/// The names, each with a space in front.
core::string JoinWithSpaces(const dynamic_array<std::string_view>& names);

/// Finds the card's numbers on the bus. They are 0 if the machine doesn't tell.
void GetGpuVendorAndDeviceID(uint32_t& vendor, uint32_t& device);
/// Whether this is one of the early GPUs for ES 2.0, which can do less than they say.
bool IsLegacyES2Gpu(uint32_t level, std::string_view renderer);
