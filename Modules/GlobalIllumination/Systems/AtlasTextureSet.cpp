/*
 * Keeps the textures of one atlas by instance ID and tracks which of them the device still has to
 * get. Require makes a texture and marks it dirty but not valid; whoever writes light into the
 * pixels sets both flags, and Upload clears the dirty ones.
 */
#include "Modules/GlobalIllumination/Systems/AtlasTextureSet.h"

#include "Modules/GlobalIllumination/Systems/GITextures.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"

#include <utility>

AtlasTextureSet::~AtlasTextureSet()
{
    for (const Texture texture : {kIrradiance, kDirectionality, kSurfaces})
        DestroyObjectHighLevel(Find(texture));
}

Texture2D* AtlasTextureSet::Find(Texture texture) const
{
    return static_cast<Texture2D*>(Object::FindLoaded(m_TextureIDs[texture]));
}

Texture2D* AtlasTextureSet::Require(Texture texture, uint32_t size)
{
    // An existing texture keeps its size, whatever size is asked for, so callers must check that
    // their part fits.
    if (Texture2D* found = Find(texture))
        return found;
    Texture2D* const made =
        BuildSystemTexture(size, size, texture == kIrradiance ? kGITextureIrradiance : kGITextureDirectionality);
    m_TextureIDs[texture] = Object::PointerToID(made);
    isDirty[texture] = true;
    isValid[texture] = false;
    return made;
}

void AtlasTextureSet::FindPixels()
{
    for (const Texture texture : {kIrradiance, kDirectionality})
    {
        Texture2D* const found = Find(texture);
        // A texture that has gone must leave null here, not the old address.
        m_Pixels[texture] = found ? found->GetElementData(0, ::Texture::kToWrite).data : nullptr;
    }
}

bool AtlasTextureSet::IsUpToDate(bool isDirectional) const
{
    // A texture that doesn't exist can't be outdated. A new one is, until light has been published
    // and uploaded.
    const auto isCurrent = [this](Texture texture)
    { return !Find(texture) || (isValid[texture] && !isDirty[texture]); };
    return isCurrent(kIrradiance) && isCurrent(kSurfaces) && (!isDirectional || isCurrent(kDirectionality));
}

bool AtlasTextureSet::Upload()
{
    bool hasChanged = false;
    for (const Texture texture : {kIrradiance, kDirectionality, kSurfaces})
        if (std::exchange(isDirty[texture], false))
        {
            hasChanged = true;
            if (Texture2D* found = Find(texture))
                found->Apply(false);
        }
    return hasChanged;
}
