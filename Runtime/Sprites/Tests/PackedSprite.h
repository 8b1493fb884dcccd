#pragma once

#include "GameData/Sprite.h"
#include "Runtime/Sprites/SpriteAtlasManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"
#include "Tests/Support/StoredObjects.h"

/// A sprite of which nothing is seen until an atlas comes.
///
///     renderer.SetSprite(&packed.Make());
///     packed.BringAtlas(0);
struct PackedSprite
{
    static Sprite& Make()
    {
        Sprite& sprite = *MakeObject<Sprite>();
        ReadStored(
            sprite,
            GameData::Sprite(
                {.rect = {0, 0, 4, 4}, .pixelsToUnits = kPixelsToUnits, .renderDataKey = kKey, .atlasTags = {"page"}}));
        sprite.AwakeFromLoad(kAwakeFromFile);
        return sprite;
    }

    /// With its page, in place of the last one. The sprite may have four places there.
    void BringAtlas(int place)
    {
        DropAtlas();
        Texture2D& newPage = SpriteScene::AddTexture(8, "rrggwwww"
                                                        "rrggwkkw"
                                                        "bbggwkkw"
                                                        "bbrrwwww"
                                                        "kkkk ww "
                                                        "kwwkwrrw"
                                                        "kwwkwrrw"
                                                        "kkkk ww ");
        const auto x = float(place % 2 * 4), y = float(place / 2 * 4);
        SpriteAtlas& newAtlas = *MakeObject<SpriteAtlas>();
        ReadStored(newAtlas, GameData::SpriteAtlas("Page", "page",
                                                   {{.renderDataKey = kKey,
                                                     .texture = {newPage.GetInstanceID(), 0},
                                                     .textureRect = {x, y, 4, 4},
                                                     .uvTransform = {kPixelsToUnits, x + 2, kPixelsToUnits, y + 2}}}));
        GetSpriteAtlasManager().Register(&newAtlas);
        atlas = &newAtlas;
        page = &newPage;
    }
    void DropAtlas()
    {
        if (Object* old = page)
            DestroyObjectHighLevel(old);
        if (Object* old = atlas)
            DestroyObjectHighLevel(old);
    }

    static constexpr float kPixelsToUnits = 8;
    static constexpr GameData::Hash128 kKey = {1, 2, 3, 4};
    PPtr<SpriteAtlas> atlas;
    PPtr<Texture2D> page;
};
