#pragma once

#include <cstdint>

class Texture2D;

/// The textures that the lightmaps of several systems share. The solver writes into their pixels in memory, each system
/// at its own place; from there they go to the device:
///
///     atlas.FindPixels();
///     manager->Update();
///     atlas.Upload();
///
/// It lives as long as it has users. Main thread only, but for the solver's threads, which write during an update.
class AtlasTextureSet
{
public:
    enum Texture
    {
        kIrradiance,
        kDirectionality,
        kSurfaces, ///< the pictures that were precomputed with the systems
        kTextureCount
    };

    AtlasTextureSet() = default;
    AtlasTextureSet(const AtlasTextureSet&) = delete;
    ~AtlasTextureSet();

    /// Returns null when there is none, or when somebody has destroyed it.
    Texture2D* Find(Texture texture) const;
    /// Makes it if there is none. Returns null when it can't be made.
    Texture2D* Require(Texture texture, uint32_t size);

    /// Finds the pixels again: they move when a texture is written while the device still reads it.
    void FindPixels();
    /// Returns null while the texture isn't there.
    uint8_t* GetPixels(Texture texture) const { return m_Pixels[texture]; }

    /// Whether the device has what there is of the solver's light.
    bool IsUpToDate(bool isDirectional) const;
    /// Uploads the changes. Returns false when there are none.
    bool Upload();

    bool isDirty[kTextureCount] = {}; ///< must be uploaded
    bool isValid[kTextureCount] = {}; ///< holds more than its first black
    int32_t userCount = 0;            ///< a system counts once for each of its outputs

private:
    int32_t m_TextureIDs[kTextureCount] = {}; // instance IDs; 0 for none
    uint8_t* m_Pixels[kTextureCount] = {};
};
