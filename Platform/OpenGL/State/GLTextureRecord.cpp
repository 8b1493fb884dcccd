/*
 * Keeps the records of textures in the places of s_TextureResources. Several IDs can share a place
 * over time, so each record carries the ID that it belongs to, and lookups compare it before
 * handing the record out. The table holds plain pointers: a record is freed by
 * RemoveTextureRecord, after its OpenGL names have been deleted.
 */
#include "Platform/OpenGL/State/GLTextureRecord.h"

#include "Platform/OpenGL/GLApi.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"

namespace
{
struct PlacedRecord : GLTextureRecord
{
    TextureID id = kNoTextureID;
};

/// May return the record of another texture that had the same place before, or has it now.
PlacedRecord* FindRecordInPlaceOf(TextureID texture)
{
    return reinterpret_cast<PlacedRecord*>(s_TextureResources.GetResource(GetResourcePlace(texture)));
}
} // namespace

GLTextureRecord* FindTextureRecord(TextureID texture)
{
    PlacedRecord* const record = FindRecordInPlaceOf(texture);
    return record && record->id == texture ? record : nullptr;
}

GLTextureRecord* GetOrCreateTextureRecord(TextureID texture)
{
    PlacedRecord* record = FindRecordInPlaceOf(texture);
    const uint32_t place = GetResourcePlace(texture);
    // Of two IDs in one place the greater is the newer, so an older ID can't take the record back.
    // Place 0 is refused too.
    if (place == 0 || place > kMaxGfxResourceID || (record && record->id > texture)) // its own texture has gone
        return nullptr;
    if (!record)
    {
        record = NewWithLabel<PlacedRecord>(kMemGfxDevice);
        s_TextureResources.SetResource(place, reinterpret_cast<uintptr_t>(record));
    }
    record->id = texture; // even if the texture before it was never deleted
    return record;
}

GLTextureRecord* GetOrCreateGLTexture(GLApi& api, GLenum target, TextureID texture)
{
    GLTextureRecord* record = GetOrCreateTextureRecord(texture);
    // A name of 0 means that no texture was generated yet. A record that has one keeps its target,
    // whatever is passed here.
    if (record && record->name == 0)
    {
        record->name = api.GenTexture();
        record->target = target;
    }
    return record;
}

void AttachTextureLayer(GLApi& api, GLenum framebufferTarget, const GLTextureRecord& texture, int mip, int layer)
{
    constexpr GLenum kPlace = GL_COLOR_ATTACHMENT0;
    const TextureDimension dimension = api.GetTables().GetTextureDimensionForGLTarget(texture.target);
    // A cube map is attached by the target of one face, while arrays and volumes give the layer as
    // a number.
    if (dimension == kTexDimCube)
        api.glFramebufferTexture2D(framebufferTarget, kPlace, GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer, texture.name,
                                   mip);
    else if (dimension == kTexDim2D)
        api.glFramebufferTexture2D(framebufferTarget, kPlace, texture.target, texture.name, mip);
    else
        api.glFramebufferTextureLayer(framebufferTarget, kPlace, texture.name, mip, layer);
}

void RemoveTextureRecord(TextureID texture)
{
    // The place may hold the record of another texture, which must survive.
    if (!FindTextureRecord(texture))
        return;
    DeleteWithLabel(FindRecordInPlaceOf(texture), kMemGfxDevice);
    s_TextureResources.SetResource(GetResourcePlace(texture), 0);
}

void DeleteTextureAndRecord(GLApi& api, TextureID texture)
{
    GLTextureRecord* record = FindTextureRecord(texture);
    if (!record)
        return;
    // The names live in the record, so they go before it is freed.
    api.DeleteGLTexture(record->secondaryName);
    api.DeleteGLTexture(record->name);
    RemoveTextureRecord(texture);
}

void MoveTextureAndRecord(GLApi& api, TextureID from, TextureID to)
{
    PlacedRecord* const record = FindTextureRecord(from) ? FindRecordInPlaceOf(from) : nullptr;
    // Without this return, the next step would delete the very texture to be moved.
    if (from == to)
        return;
    // Whatever the destination held is deleted even when there is nothing to move.
    DeleteTextureAndRecord(api, to);
    if (!record)
        return;
    // Cleared before the other is set: if both IDs share a place, the record must be what remains
    // there.
    s_TextureResources.SetResource(GetResourcePlace(from), 0);
    s_TextureResources.SetResource(GetResourcePlace(to), reinterpret_cast<uintptr_t>(record));
    record->id = to;
}
