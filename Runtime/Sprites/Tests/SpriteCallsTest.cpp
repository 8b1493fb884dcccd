#include "Runtime/Sprites/Tests/SpriteScene.h"

struct SpriteCallsTest : testing::Test, SpriteScene
{
};

TEST_F(SpriteCallsTest, ScriptsMakeAndShowSprites)
{
    Texture2D& texture = *Texture2D::Create();
    texture.InitTexture(64, 32, kTextureFormatRGBA32);
    Sprite& sprite = AddSprite({.texture = &texture, .rect = Rectf(0, 0, 10, 10), .pixelsToUnits = 10});
    Show(sprite, {0, 0}).GetGameObject().SetName("hero");
    for (const char* check : {"CheckSprites", "CheckSpriteData", "CheckRenderers"})
        RunScript("Game.SpriteCalls", check);
    EXPECT_EQ(log.GetText(), "");
}
