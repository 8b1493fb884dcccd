#include "Platform/OpenGL/State/GLTextureRecord.h"

#include "Platform/OpenGL/GLApi.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"

GLTextureRecord* FindTextureRecord(TextureID texture)
{
    return reinterpret_cast<GLTextureRecord*>(s_TextureResources.GetResource(texture));
}

GLTextureRecord* GetOrCreateTextureRecord(TextureID texture)
{
    if (GLTextureRecord* record = FindTextureRecord(texture))
        return record;
    if (texture == kNoTextureID || texture > kMaxGfxResourceID)
        return nullptr;
    GLTextureRecord* record = NewWithLabel<GLTextureRecord>(kMemGfxDevice);
    s_TextureResources.SetResource(texture, reinterpret_cast<uintptr_t>(record));
    return record;
}

GLTextureRecord* GetOrCreateGLTexture(GLApi& api, GLenum target, TextureID texture)
{
    GLTextureRecord* record = GetOrCreateTextureRecord(texture);
    if (record && record->name == 0)
    {
        record->name = api.GenTexture();
        record->target = target;
    }
    return record;
}

void RemoveTextureRecord(TextureID texture)
{
    GLTextureRecord* record = FindTextureRecord(texture);
    if (!record)
        return;
    s_TextureResources.SetResource(texture, 0);
    DeleteWithLabel(record, kMemGfxDevice);
}

void DeleteTextureAndRecord(GLApi& api, TextureID texture)
{
    GLTextureRecord* record = FindTextureRecord(texture);
    if (!record)
        return;
    api.DeleteGLTexture(record->secondaryName);
    api.DeleteGLTexture(record->name);
    RemoveTextureRecord(texture);
}
