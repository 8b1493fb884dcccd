#include "Runtime/Sprites/Tests/SpriteScene.h"

#include "Runtime/Math/QuaternionMath.h"

namespace
{
struct SpritePicturesTest : testing::Test, SpriteScene
{
    /// An F on glass, with a red foot.
    Texture2D& letter = AddTexture(8, "        "
                                      " wwwwww "
                                      " ww     "
                                      " wwwww  "
                                      " ww     "
                                      " ww     "
                                      " rr     "
                                      "        ");
    /// Corners, edges and a chequered middle.
    Texture2D& frame = AddTexture(8, "rrggggrr"
                                     "rrggggrr"
                                     "bbwkwkbb"
                                     "bbkwkwbb"
                                     "bbwkwkbb"
                                     "bbkwkwbb"
                                     "rrggggrr"
                                     "rrggggrr");
};

TEST_F(SpritePicturesTest, FlippedTurnedColoredAndInOtherSizes)
{
    Sprite& sprite = AddSprite({.texture = &letter, .rect = Rectf(0, 0, 8, 8), .pixelsToUnits = 10});
    Show(sprite, {-1.5F, 1});
    Show(sprite, {-0.5F, 1}).SetFlipX(true);
    SpriteRenderer& mirrored = Show(sprite, {0.5F, 1});
    mirrored.SetFlipY(true);
    mirrored.GetGameObject().GetTransform()->SetLocalScale({-1, 1, 1});
    SpriteRenderer& turned = Show(sprite, {1.5F, 1});
    turned.GetGameObject().GetTransform()->SetRotation(EulerToQuaternion({0, 0, 0.5F}));
    turned.SetColor({1, 0.8F, 0, 0.6F});

    Sprite& bordered = AddSprite({.texture = &frame,
                                  .rect = Rectf(0, 0, 8, 8),
                                  .pivot = Vector2f(0, 0),
                                  .pixelsToUnits = 20,
                                  .border = Vector4f(2, 2, 2, 2)});
    const auto showSized = [&](const Vector2f& position, SpriteDrawMode mode, const Vector2f& size)
    {
        SpriteRenderer& renderer = Show(bordered, position);
        renderer.SetDrawMode(mode);
        renderer.GetGameObject().GetTransform()->SetLocalScale(Vector3f::kOne);
        renderer.SetSize(size);
        return &renderer;
    };
    Show(bordered, {-1.9F, 0});
    showSized({-1.3F, -0.1F}, kSpriteDrawSliced, {1, 0.6F});
    showSized({-0.1F, -0.1F}, kSpriteDrawTiled, {0.9F, 0.6F});
    showSized({1, -0.1F}, kSpriteDrawTiled, {0.9F, 0.6F})->SetTileMode(kSpriteTileAdaptive);
    showSized({-1.9F, -1.2F}, kSpriteDrawSliced, {0.1F, 0.8F}); // narrower than its borders
    showSized({-0.1F, -1.2F}, kSpriteDrawSliced, {-1, 0.5F});   // on the other side

    Render(false);
    EXPECT_TRUE(offscreen.Shows("SpritesInAllSizes"));
    Render(true);
    EXPECT_TRUE(offscreen.Shows("SpritesInAllSizes"));
    EXPECT_EQ(log.GetText(), "");
}
} // namespace
