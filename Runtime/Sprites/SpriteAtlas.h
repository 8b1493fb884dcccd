#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Sprites/Sprite.h"

/// Many sprites that share textures. It knows where each of them lies; a sprite that is bound to the atlas takes that
/// over, and keeps its own triangles. Loading an atlas changes no sprite: see SpriteAtlasManager.
///
///     if (Sprite* hero = atlas->GetSprite("Hero"))   // a clone of the packed one
///         renderer.SetSprite(hero);
///
/// Main thread only.
class SpriteAtlas : public NamedObject
{
    DECLARE_NATIVE_CLASS(SpriteAtlas, NamedObject, 687078895)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    const core::string& GetTag() const { return m_Tag; }
    bool IsVariant() const { return m_IsVariant; }

    int32_t GetSpriteCount() const { return int32_t(m_PackedSprites.size()); }
    /// Makes a clone of the first packed sprite of that name, with its picture from here. Returns null when there is
    /// none.
    Sprite* GetSprite(core::string_ref name);
    /// Makes clones of the first sprites, at most so many. Returns null for those that can't be loaded, with an error
    /// in the log.
    dynamic_array<Sprite*> GetSprites(size_t mostCount);
    dynamic_array<Sprite*> GetSpritesWithName(core::string_ref name, size_t mostCount);

    /// The data that the sprite takes over, or null when it is not in this atlas.
    const SpriteAtlasData* GetRenderData(const Sprite& sprite) const;
    bool CanBindTo(const Sprite& sprite) const { return GetRenderData(sprite) != nullptr; }

private:
    Sprite* CloneSprite(PPtr<Sprite> packed);
    dynamic_array<Sprite*> CloneSprites(const dynamic_array<PPtr<Sprite>>& packed, size_t mostCount);
    dynamic_array<PPtr<Sprite>> FindPackedSpritesByName(core::string_ref name) const;

    struct KeyHash
    {
        uint32_t operator()(const Sprite::RenderDataKey& key) const
        {
            return HashGUID(key.first) ^ uint32_t(key.second) ^ uint32_t(uint64_t(key.second) >> 32);
        }
    };

    core::hash_map<Sprite::RenderDataKey, SpriteAtlasData, KeyHash> m_RenderDataMap;
    dynamic_array<PPtr<Sprite>> m_PackedSprites{kMemSpriteAtlas};
    dynamic_array<core::string> m_PackedSpriteNames{kMemSpriteAtlas}; // by the same index
    core::string m_Tag{kMemSpriteAtlas};
    bool m_IsVariant = false;
};
