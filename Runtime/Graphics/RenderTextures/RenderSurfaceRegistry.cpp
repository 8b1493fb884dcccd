/*
 * Keeps one map from surface addresses to the render textures that own them; Register and
 * Unregister take the lock alone, while calls of Find can share it.
 */
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Threads/ReadWriteLock.h"

namespace
{
struct SurfaceOwners
{
    ReadWriteLock lock;
    core::hash_map<const RenderSurfaceBase*, RenderTexture*> textures;
};
LazyStaticObject<SurfaceOwners> s_Owners(kMemTexture, "Rendering", "RenderSurfaceRegistry");
} // namespace

void RenderSurfaceRegistry::Register(RenderSurfaceHandle surface, RenderTexture* texture)
{
    ReadWriteLock::AutoWriteLock lock(s_Owners->lock);
    // A surface that is registered again goes over to the later texture.
    s_Owners->textures[surface] = texture;
}

void RenderSurfaceRegistry::Unregister(RenderSurfaceHandle surface)
{
    ReadWriteLock::AutoWriteLock lock(s_Owners->lock);
    s_Owners->textures.erase(surface);
}

RenderTexture* RenderSurfaceRegistry::Find(RenderSurfaceHandle surface)
{
    ReadWriteLock::AutoReadLock lock(s_Owners->lock);
    // The address serves only as a key, as what it points at may be gone.
    const auto found = s_Owners->textures.find(surface);
    return found == s_Owners->textures.end() ? nullptr : found->second;
}
