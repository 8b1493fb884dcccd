#include "Platform/OpenGL/Targets/GLContextRecords.h"

#include <algorithm>

void MipGenerationQueue::RemoveFromMipGenerationQueue(const RenderSurfaceGLES& surface)
{
    m_Surfaces.erase(std::remove(m_Surfaces.begin(), m_Surfaces.end(), &surface), m_Surfaces.end());
}

void MipGenerationQueue::GenerateMips(GLApi& api)
{
    for (const RenderSurfaceGLES* surface : m_Surfaces)
    {
        if (const GLTextureRecord* texture = FindTextureRecord(surface->textureID))
            api.GenerateMipmaps(texture->name, texture->target);
    }
    m_Surfaces.clear();
}
