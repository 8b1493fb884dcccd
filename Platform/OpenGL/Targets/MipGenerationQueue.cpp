#include "Platform/OpenGL/Targets/GLContextRecords.h"

#include <algorithm>

void MipGenerationQueue::RemoveFromMipGenerationQueue(const RenderSurfaceGLES& surface)
{
    erase(m_Surfaces, &surface);
}

static void GenerateMipsOfSurface(GLApi& api, const RenderSurfaceGLES& surface)
{
    if (const GLTextureRecord* texture = FindTextureRecord(surface.textureID))
        api.GenerateMipmaps(texture->name, texture->target);
}

void MipGenerationQueue::GenerateMips(GLApi& api)
{
    for (const RenderSurfaceGLES* surface : m_Surfaces)
        GenerateMipsOfSurface(api, *surface);
    m_Surfaces.clear();
}

void MipGenerationQueue::GenerateMipsOf(GLApi& api, TextureID texture) const
{
    const auto* const found =
        std::find_if(m_Surfaces.begin(), m_Surfaces.end(),
                     [=](const RenderSurfaceGLES* surface) { return surface->textureID == texture; });
    if (found != m_Surfaces.end())
        GenerateMipsOfSurface(api, **found);
}
