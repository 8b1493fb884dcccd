#include "GameData/Sprite.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/SpriteAtlasManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{
/// Files have the moon without its picture, which lies on a page of an atlas.
struct SpriteAtlasTest : testing::Test, ScriptingSystem
{
    SpriteAtlasTest() { page.InitTexture(64, 64, kTextureFormatRGBA32); }
    ~SpriteAtlasTest() override
    {
        RunScript("Game.AtlasLoader", "Ignore");
        DestroyAllObjects();
    }

    static Sprite& LoadMoon(const char* atlas = "sky")
    {
        Sprite& sprite = *MakeObject<Sprite>();
        ReadStored(sprite, GameData::Sprite(
                               {.name = "Moon", .rect = {0, 0, 8, 8}, .renderDataKey = kKey, .atlasTags = {atlas}}));
        sprite.AwakeFromLoad(kAwakeFromFile);
        return sprite;
    }
    SpriteAtlas& LoadAtlas(const Sprite& moon)
    {
        SpriteAtlas& atlas = *MakeObject<SpriteAtlas>();
        ReadStored(atlas, GameData::SpriteAtlas("Sky", "sky",
                                                {{.sprite = {moon.GetInstanceID(), 0},
                                                  .name = "Moon",
                                                  .renderDataKey = kKey,
                                                  .texture = {page.GetInstanceID(), 0},
                                                  .textureRect = {16, 32, 8, 8}},
                                                 {.name = "Star"}}));
        return atlas;
    }
    /// Null when the sprite has no picture.
    SpriteAtlas* GetAtlas(const Sprite& sprite) const
    {
        return sprite.GetRenderData().texture == PPtr<Texture2D>(&page) ? sprite.GetAtlas() : nullptr;
    }

    /// Returns what was logged.
    std::string Update()
    {
        GetSpriteAtlasManager().Update();
        return log.TakeText();
    }

    static constexpr GameData::Hash128 kKey = {1, 2, 3, 4};
    Texture2D& page = *Texture2D::Create();
    CapturedLog log;
};

TEST_F(SpriteAtlasTest, ScriptsBringWhatIsMissing)
{
    const Sprite& early = LoadMoon();
    const SpriteAtlas& atlas = LoadAtlas(early);
    EXPECT_THAT(Update(), HasSubstr("wasn't listened to while sky requested"));
    EXPECT_EQ(Update(), ""); // nothing new
    RunScript("Game.AtlasLoader", "Fail");
    const Sprite& late = LoadMoon();
    EXPECT_THAT(Update(), HasSubstr("no sky"));
    RunScript("Game.AtlasLoader", "LoadWhenAsked");
    EXPECT_EQ(GetAtlas(early), nullptr);
    const Sprite& last = LoadMoon();
    EXPECT_EQ(Update(), "");
    for (const Sprite* sprite : {&early, &late, &last})
        EXPECT_EQ(GetAtlas(*sprite), &atlas);
    EXPECT_EQ(early.GetRenderData().textureRect, Rectf(16, 32, 8, 8));

    // It is known now.
    RunScript("Game.AtlasLoader", "Ignore");
    EXPECT_EQ(GetAtlas(LoadMoon()), &atlas);
    EXPECT_EQ(Update(), "");
}

TEST_F(SpriteAtlasTest, OneThatCannotBeLoadedKeepsNoOtherAway)
{
    RunScript("Game.AtlasLoader", "LoadSkyAlone");
    LoadMoon("clouds");
    const Sprite& moon = LoadMoon();
    const SpriteAtlas& atlas = LoadAtlas(moon);
    EXPECT_THAT(Update(), HasSubstr("no clouds"));
    EXPECT_EQ(GetAtlas(moon), &atlas);
}

TEST_F(SpriteAtlasTest, ScriptsMayTakeTheirTime)
{
    RunScript("Game.AtlasLoader", "LoadLater");
    const Sprite& moon = LoadMoon();
    EXPECT_EQ(Update(), "");
    EXPECT_EQ(GetAtlas(moon), nullptr);
    const SpriteAtlas& first = LoadAtlas(moon);
    RunScript("Game.AtlasLoader", "Load");
    EXPECT_EQ(GetAtlas(moon), &first);

    // Another one takes over what the first had.
    SpriteAtlas& second = LoadAtlas(moon);
    GetSpriteAtlasManager().Register(&second);
    EXPECT_EQ(GetAtlas(moon), &second);

    // So does one that comes when the others are gone, also for sprites that never waited.
    const Sprite& late = LoadMoon();
    EXPECT_NE(GetAtlas(late), nullptr);
    DeleteObjectInternal(&second);
    DeleteObjectInternal(const_cast<SpriteAtlas*>(&first));
    SpriteAtlas& third = LoadAtlas(moon);
    GetSpriteAtlasManager().Register(&third);
    EXPECT_EQ(GetAtlas(moon), &third);
    EXPECT_EQ(GetAtlas(late), &third);
}

TEST_F(SpriteAtlasTest, GivesScriptsCopiesOfItsSprites)
{
    LoadAtlas(LoadMoon());
    RunScript("Game.AtlasLoader", "CheckAtlas");
    EXPECT_THAT(log.TakeText(), HasSubstr("Unable to load Sprite.  Please"));
}
} // namespace
