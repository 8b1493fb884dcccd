#pragma once

#include "Platform/OpenGL/GLFunctions.h"
#include "Platform/OpenGL/State/GLTextureRecord.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/RenderSurface.h"

#include <atomic>

class RenderStateCacheGLES;

/// A surface that the device draws into. One with a TextureID is a texture, any other a renderbuffer, and a back buffer
/// may be neither: it is the window's own.
struct RenderSurfaceGLES : RenderSurfaceBase
{
    GLuint renderbuffer;
    GLuint stencilRenderbuffer; ///< of devices that keep the stencil apart from the depth
    /// Surfaces may share their storage, which goes with the last of them. Their records are copied as bytes.
    std::atomic<uint32_t>* referenceCount;

    bool IsPlaceholder() const { return (flags & kSurfaceCreateFailed) != 0; }
};

// All surfaces of the device are of this class. They may be null.
inline RenderSurfaceGLES* GetGLES(RenderSurfaceBase* surface)
{
    return static_cast<RenderSurfaceGLES*>(surface);
}
inline const RenderSurfaceGLES* GetGLES(const RenderSurfaceBase* surface)
{
    return static_cast<const RenderSurfaceGLES*>(surface);
}

/// Makes sure that the surface's record has a texture, and returns it. Null when the surface has no texture.
GLTextureRecord* EnsureSurfaceTexture(GLApi& api, const RenderSurfaceGLES& surface);
/// The most samples that the format can have, as a power of two.
uint32_t GetMaxSampleCountIndex(GraphicsFormat format);
void CreateSurfaceStorage(RenderStateCacheGLES& state, RenderSurfaceGLES& surface, bool decodesSRGB = true);
/// Drops a reference. The last one takes the storage with it.
void ReleaseSurfaceStorage(RenderStateCacheGLES& state, RenderSurfaceGLES& surface);

/// Surfaces whose mip levels must follow what was drawn into the first.
class MipGenerationQueue
{
public:
    void QueueMipGeneration(const RenderSurfaceGLES& surface) { m_Surfaces.push_back(&surface); }
    void RemoveFromMipGenerationQueue(const RenderSurfaceGLES& surface);
    /// Call it before other targets are drawn into, and before another context becomes current.
    void GenerateMips(GLApi& api);
    /// Call it before anything but a draw reads them. What is drawn into the texture later counts again.
    void GenerateMipsOf(GLApi& api, TextureID texture) const;

private:
    dynamic_array<const RenderSurfaceGLES*> m_Surfaces;
};
