/*
 * Checks what masks hide and show, and which sorting orders their range covers. The fixture lays
 * masks in the shape of a keyhole and walls that heed them in different ways. The tests then
 * compare the window with a stored picture, look at single pixels or compare two frames with each
 * other; the last one draws nothing and reads the sorting keys of the range's ends.
 */
#include "Modules/SpriteMask/SpriteMask.h"

#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"

namespace
{
struct SpriteMaskTest : testing::Test, SpriteScene
{
    SpriteMask& AddMask(const Vector2f& position)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("mask", {"Transform", "SpriteMask"});
        object.GetComponent<Transform>()->SetPosition(Vector3f(position.x, position.y, 0));
        SpriteMask& mask = *object.GetComponent<SpriteMask>();
        mask.SetSprite(&keyhole);
        return mask;
    }
    SpriteRenderer& AddWall(const Vector2f& position, SpriteMaskInteraction interaction, const ColorRGBAf& color,
                            int16_t order = 0)
    {
        SpriteRenderer& renderer = Show(wall, position, order);
        renderer.SetMaskInteraction(interaction);
        renderer.SetColor(color);
        return renderer;
    }

    // Eight pixels at 10 per unit make the keyhole 0.8 units wide, less than the wall's one unit,
    // so a mask never covers a whole wall.
    Sprite& keyhole = AddSprite({.texture = &AddTexture(8, "  wwww  "
                                                           " wwwwww "
                                                           " wwwwww "
                                                           "  wwww  "
                                                           "   ww   "
                                                           "   ww   "
                                                           "  wwww  "
                                                           "  wwww  "),
                                 .rect = Rectf(0, 0, 8, 8),
                                 .pixelsToUnits = 10});
    Sprite& wall = AddSprite({.texture = &AddTexture(1, "w"), .rect = Rectf(0, 0, 1, 1), .pixelsToUnits = 1});
};

constexpr ColorRGBAf kYellow(1, 0.9F, 0, 1), kBlue(0.2F, 0.4F, 1, 1), kGreen(0, 0.7F, 0.2F, 1);

TEST_F(SpriteMaskTest, HidesAndShows)
{
    // Through a keyhole, around it, and without any notice.
    AddMask({-1.2F, 0.6F});
    AddWall({-1.2F, 0.6F}, kSpriteVisibleInsideMask, kYellow);
    AddMask({0, 0.6F});
    AddWall({0, 0.6F}, kSpriteVisibleOutsideMask, kBlue);
    AddMask({1.2F, 0.6F});
    AddWall({1.2F, 0.6F}, kSpriteIgnoresMasks, kGreen);

    // A mask for one of three
    SpriteMask& mask = AddMask({-1.2F, -0.7F});
    mask.SetCustomRangeActive(true);
    // The front has to be set first. While it is still 0, a back of 4 would lie beyond it and be
    // pulled down to 0.
    mask.SetSortingOrder(SpriteMask::kFront, 6);
    mask.SetSortingOrder(SpriteMask::kBack, 4);
    // Only order 5 lies between the back's 4 and the front's 6. The blue walls, with orders 3 and
    // 7, are visible only inside a mask, and none holds for them, so they must not appear at all.
    for (const int16_t order : {3, 5, 7})
        AddWall({-1.7F + order * 0.1F, -0.7F}, kSpriteVisibleInsideMask, order == 5 ? kYellow : kBlue, order);

    // In a group, only its own are hidden.
    GameObject& group = *CreateActiveGameObjectWithComponents("puppet", {"Transform", "SortingGroup"});
    group.GetComponent<Transform>()->SetPosition({1, -0.7F, 0});
    AddMask({0.8F, -0.7F}).GetTransform().SetParent(group.GetTransform());
    AddWall({0.8F, -0.7F}, kSpriteVisibleInsideMask, kYellow)
        .GetGameObject()
        .GetTransform()
        ->SetParent(group.GetTransform());
    // This wall reaches into the place of the group's mask without being in the group. Although it
    // is visible only outside masks, it has to be seen whole.
    AddWall({1.2F, -0.7F}, kSpriteVisibleOutsideMask, kBlue, -1);
    GetSortingGroupManager().Update();

    RenderFrame();
    EXPECT_TRUE(window.Shows("KeyholesInWalls"));
    // Both frames are held to the same picture, so this call must not change anything that can be
    // seen.
    SeparateSprites();
    RenderFrame();
    EXPECT_TRUE(window.Shows("KeyholesInWalls"));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(SpriteMaskTest, AnOwnRangeEndsWithTheFrontsOrder)
{
    // Older and newer than the mask, with the orders of its back and of its front
    constexpr float kHidden = -1, kShown = 1;
    AddWall({kHidden, 0.7F}, kSpriteVisibleInsideMask, kYellow, 4);
    AddWall({kShown, 0.7F}, kSpriteVisibleInsideMask, kYellow, 6);
    // Two walls exist before the masks and two come after them, as creation must not decide
    // between equal orders. Everything lies at the same depth. A wall with the back's order 4
    // isn't masked and, being visible only inside masks, vanishes; one with the front's order 6 is
    // masked and shows through the keyhole.
    for (const float x : {kHidden, kShown})
        for (const float y : {-0.7F, 0.7F})
        {
            SpriteMask& mask = AddMask({x, y});
            mask.SetCustomRangeActive(true);
            mask.SetSortingOrder(SpriteMask::kFront, 6);
            mask.SetSortingOrder(SpriteMask::kBack, 4);
        }
    AddWall({kHidden, -0.7F}, kSpriteVisibleInsideMask, kYellow, 4);
    AddWall({kShown, -0.7F}, kSpriteVisibleInsideMask, kYellow, 6);
    RenderFrame();
    const Picture picture = window.GetPicture();
    const auto isYellow = [&](float x, float y)
    {
        // There are 50 pixels to a unit, the origin is at column 100 and row 75, and rows count
        // downwards: x = 1 and y = 0.7 lead to column 150 and row 40.
        const auto column = size_t(100 + 50 * x), row = size_t(75 - 50 * y);
        // The first of a pixel's four bytes is enough, since all walls in this test are yellow.
        return picture.rows[(row * picture.width + column) * 4] > 200;
    };
    for (const float y : {-0.7F, 0.7F})
        EXPECT_TRUE(!isYellow(kHidden, y) && isYellow(kShown, y)) << y;
}

TEST_F(SpriteMaskTest, LinesThatIgnoreItAreSeenWhole)
{
    AddMask({0, 0});
    const auto addLine = [](float y, SpriteMaskInteraction interaction, int16_t order)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("line", {"Transform", "LineRenderer"});
        auto& line = *object.GetComponent<LineRenderer>();
        line.SetMaterial(GetGraphicsSettings().m_SpritesDefaultMaterial.GetInstanceID(), 0);
        line.SetPositionCount(2);
        line.SetPositions(std::vector<Vector3f>{{-1, y, 0}, {1, y, 0}});
        line.SetMaskInteraction(interaction);
        line.SetPropertyBlock(nullptr); // then both have the same properties: none
        line.SetSortingOrder(order);
    };
    addLine(0, kSpriteIgnoresMasks, 1);
    RenderFrame();
    const Picture alone = window.GetPicture();
    // This line has the same place and material but a lower order, so the first one covers it
    // completely. If the first line took over its mask interaction, a gap would open at the
    // keyhole and the pictures would differ.
    addLine(0, kSpriteVisibleOutsideMask, 0);
    RenderFrame();
    EXPECT_EQ(alone.CountDifferences(window.GetPicture()), 0U);
}

TEST_F(SpriteMaskTest, KeepsItsRangeInOrder)
{
    SpriteMask& mask = AddMask({0, 0});
    const auto getKeys = [&]
    {
        // The casts keep the lower 32 bits, in which layer and order are found.
        return std::pair(uint32_t(mask.GetSortingKeys(SpriteMask::kBack)),
                         uint32_t(mask.GetSortingKeys(SpriteMask::kFront)));
    };
    // Without a range of its own, the mask reaches from the least possible key to the greatest.
    EXPECT_EQ(getKeys(), (std::pair(0U, 0xFFFFFFFFU)));
    mask.SetCustomRangeActive(true);
    mask.SetSortingOrder(SpriteMask::kFront, 10);
    mask.SetSortingOrder(SpriteMask::kBack, 20);
    // The upper 16 bits are the layer and the lower ones the order, each with 0x8000 added so that
    // negative numbers sort correctly as unsigned ones. Layer 0 and order 10 give 0x8000800A. The
    // back asked for 20 but is held at the front's 10.
    EXPECT_EQ(getKeys(), (std::pair(0x8000800AU, 0x8000800AU)));
    mask.SetSortingOrder(SpriteMask::kFront, -3);
    // A front that moves below the back takes it along, here from 10 to -3.
    EXPECT_EQ(mask.GetSortingOrder(SpriteMask::kBack), -3);
    mask.SetSortingLayerID(SpriteMask::kFront, 12345);
    EXPECT_EQ(log.GetText(), "Invalid layer id. Please use the unique id of the layer (which is not the same as its "
                             "index in the list). UniqueID : 12345 Node : 1\n");
}
} // namespace
