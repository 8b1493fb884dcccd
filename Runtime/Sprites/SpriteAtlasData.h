#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector4f.h"

class Texture2D;

/// A further texture for the sprite's shader, under the name of a property: a normal map, say.
struct SecondarySpriteTexture
{
    core::string name;
    PPtr<Texture2D> texture;

    static const char* GetTypeString() { return "SecondarySpriteTexture"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(texture, "texture");
        transfer.Transfer(name, "name");
    }
};

/// How a sprite was turned when it was packed into an atlas.
enum SpritePackingRotation : uint32_t
{
    kSpriteNotRotated,
    kSpriteFlippedHorizontally,
    kSpriteFlippedVertically,
    kSpriteRotated180 ///< both flips. Other packers may have more, which give no texture coordinates.
};

/// Where a sprite lies in its texture. An atlas has such a record for each of its sprites, who take it over when they
/// are bound to it.
struct SpriteAtlasData
{
    static constexpr Vector2f kNotPacked = Vector2f(-1, -1);

    PPtr<Texture2D> texture;
    PPtr<Texture2D> alphaTexture;          ///< alpha, when it is not in the first
    Rectf textureRect = Rectf(0, 0, 0, 0); ///< the pixels of the texture that the mesh covers
    /// Leads from the corner of the sprite's rectangle to that of the covered one.
    Vector2f textureRectOffset = Vector2f::kZero;
    Vector2f atlasRectOffset = kNotPacked;       ///< of the sprite in the atlas page
    Vector4f uvTransform = Vector4f(1, 0, 1, 0); ///< a local x times x plus y gives pixels; y likewise with z and w
    float downscaleMultiplier = 1;               ///< factor of all texture coordinates
    uint32_t settingsRaw = 0;                    ///< see below
    dynamic_array<SecondarySpriteTexture> secondaryTextures{kMemSprites};

    // These read the settings.
    bool IsPacked() const { return settingsRaw & 1; }
    uint32_t GetPackingMode() const { return settingsRaw >> 1 & 1; }
    uint32_t GetPackingRotation() const { return settingsRaw >> 2 & 0xF; }
    bool HasTightMesh() const { return settingsRaw & kTightMesh; }
    bool HasOwnUVs() const { return settingsRaw & kOwnUVs; }
    bool IsTextureless() const { return settingsRaw & kTextureless; }
    void SetSetting(uint32_t bit, bool on) { settingsRaw = on ? settingsRaw | bit : settingsRaw & ~bit; }
    static constexpr uint32_t kTightMesh = 1 << 6;   ///< else the mesh is the whole rectangle
    static constexpr uint32_t kOwnUVs = 1 << 7;      ///< a script has written the texture coordinates
    static constexpr uint32_t kTextureless = 1 << 8; ///< the sprite is drawn without any texture

    static const char* GetTypeString() { return "SpriteAtlasData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(texture, "texture");
        transfer.Transfer(alphaTexture, "alphaTexture");
        transfer.Transfer(textureRect, "textureRect");
        transfer.Transfer(textureRectOffset, "textureRectOffset");
        transfer.Transfer(atlasRectOffset, "atlasRectOffset");
        transfer.Transfer(uvTransform, "uvTransform");
        transfer.Transfer(downscaleMultiplier, "downscaleMultiplier");
        transfer.Transfer(settingsRaw, "settingsRaw");
        transfer.Transfer(secondaryTextures, "secondaryTextures");
    }
};
