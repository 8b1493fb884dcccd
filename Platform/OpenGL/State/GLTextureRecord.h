#pragma once

#include "Platform/OpenGL/GLFunctions.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

class GLApi;

/// The device's record of a texture. s_TextureResources finds it by the TextureID:
///
///     if (GLTextureRecord* texture = FindTextureRecord(id))
///         api.BindTexture(texture->target, texture->name);
///
/// Delete the record with the texture. Only the device's thread uses it.
struct GLTextureRecord
{
    GLuint name = 0; ///< 0 while nothing but the texture's number is known
    GLenum target = GL_TEXTURE_2D;
    uint64_t writeSequence = 0; ///< when shaders have written to it: see GLBarriers
    GraphicsFormat format = kFormatRGBA8_UNorm;
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t depth = 1; ///< for arrays the layers, for cubes 6
    uint32_t mipCount = 1;
    GLenum internalFormat = 0;
    bool hasStorage = false;  ///< glTexStorage was called, which can't be done twice
    GLuint secondaryName = 0; ///< a view of it, which goes with it
    // The tiles of a sparse texture. Others have none.
    uint32_t tileWidth = 0;
    uint32_t tileHeight = 0;
};

// Numbers out of range have no record, and are logged.

/// Returns null when nothing is known of the texture.
GLTextureRecord* FindTextureRecord(TextureID texture);
/// Returns null for kNoTextureID.
GLTextureRecord* GetOrCreateTextureRecord(TextureID texture);
/// Does the same, and gives the texture a name in OpenGL when it has none.
GLTextureRecord* GetOrCreateGLTexture(GLApi& api, GLenum target, TextureID texture);

/// Attaches one layer, face or slice as the first colours of the framebuffer that is bound to `framebufferTarget`.
void AttachTextureLayer(GLApi& api, GLenum framebufferTarget, const GLTextureRecord& texture, int mip, int layer);
/// Forgets the record. The texture itself stays, for others that have it.
void RemoveTextureRecord(TextureID texture);
void DeleteTextureAndRecord(GLApi& api, TextureID texture);
/// Moves the texture from one number to another, whose own texture is deleted.
void MoveTextureAndRecord(GLApi& api, TextureID from, TextureID to);
