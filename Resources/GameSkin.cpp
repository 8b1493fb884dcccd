/*
 * Draws the pictures of the GUI skin from a table of shapes and colors, and adds them to a
 * serialized file with the skin that uses them. MakePicture turns each row of kPanels into a
 * texture, and MakeStyle refers to the textures by the numbers in PictureID, so the two meet only
 * through these numbers. AddGameSkin stores the pictures, the script and then the skin asset,
 * whose number it sets last.
 */
#include "Resources/GameSkin.h"

#include "GameData/EngineValues.h"
#include "GameData/Scene.h"
#include "GameData/Texture.h"

#include <algorithm>
#include <cmath>

using namespace GameData;

namespace
{
using RGBA = std::array<float, 4>;
constexpr RGBA kEdge = {0, 0, 0, 0.6F};

/// A rounded rectangle with a thin edge, lighter above.
struct Panel
{
    int64_t pathID;
    const char* name;
    int width, height;
    // Half the shorter side makes the ends fully round: a slider thumb of 12 by 12 with radius 6
    // is a circle.
    float radius;
    RGBA fill;
    RGBA edge = kEdge;
    bool hasMark = false; ///< a tick in the middle
    int room = 0;         ///< empty pixels at the right and below
};

constexpr RGBA kDark = {0.12F, 0.13F, 0.15F, 0.75F};
constexpr RGBA kPlain = {0.30F, 0.33F, 0.38F, 0.95F};
constexpr RGBA kHover = {0.38F, 0.43F, 0.50F, 0.95F};
constexpr RGBA kPressed = {0.18F, 0.20F, 0.24F, 0.95F};
constexpr RGBA kOn = {0.20F, 0.42F, 0.65F, 0.95F};
constexpr RGBA kOnHover = {0.27F, 0.52F, 0.78F, 0.95F};
constexpr RGBA kField = {0.08F, 0.09F, 0.10F, 0.85F};
constexpr RGBA kBright = {0.80F, 0.85F, 0.92F, 1};

// The numbers run on from kBox, so kButtonActive is 11002 and kTextFieldHover 11026. A new name in
// the middle would shift all that follow, and the engine would find the wrong pictures.
enum PictureID : int64_t
{
    kBox = 11001,
    kButtonActive,
    kButtonHover,
    kButtonOnHover,
    kButtonOn,
    kButton,
    kHorizontalScrollbarThumb,
    kHorizontalScrollbar,
    kHorizontalSlider,
    kSliderThumbActive,
    kSliderThumb,
    kSliderThumbHover,
    kToggleActive,
    kToggleHover,
    kToggleOnHover,
    kToggleOn,
    kToggleOnActive,
    kToggle,
    kVerticalScrollbarThumb,
    kVerticalScrollbar,
    kVerticalSlider,
    kWindowOn,
    kWindow,
    kTextField,
    kTextFieldOn,
    kTextFieldHover
};

const Panel kPanels[] = {{kBox, "box", 16, 16, 4, kDark},
                         {kButtonActive, "button active", 16, 16, 4, kPressed},
                         {kButtonHover, "button hover", 16, 16, 4, kHover},
                         {kButtonOnHover, "button on hover", 16, 16, 4, kOnHover},
                         {kButtonOn, "button on", 16, 16, 4, kOn},
                         {kButton, "button", 16, 16, 4, kPlain},
                         {kHorizontalScrollbarThumb, "horizontal scrollbar thumb", 16, 12, 5, kHover},
                         {kHorizontalScrollbar, "horizontal scrollbar", 16, 12, 5, kField},
                         {kHorizontalSlider, "horizontalslider", 16, 8, 4, kField},
                         {kSliderThumbActive, "slider thumb active", 12, 12, 6, kOn},
                         {kSliderThumb, "slider thumb", 12, 12, 6, kHover},
                         {kSliderThumbHover, "slidert humb hover", 12, 12, 6, kOnHover},
                         {kToggleActive, "toggle active", 16, 16, 3, kPressed, kEdge, false, 2},
                         {kToggleHover, "toggle hover", 16, 16, 3, kHover, kEdge, false, 2},
                         {kToggleOnHover, "toggle on hover", 16, 16, 3, kHover, kEdge, true, 2},
                         {kToggleOn, "toggle on", 16, 16, 3, kPlain, kEdge, true, 2},
                         {kToggleOnActive, "toggle on active", 16, 16, 3, kPressed, kEdge, true, 2},
                         {kToggle, "toggle", 16, 16, 3, kPlain, kEdge, false, 2},
                         {kVerticalScrollbarThumb, "vertical scrollbar thumb", 12, 16, 5, kHover},
                         {kVerticalScrollbar, "vertical scrollbar", 12, 16, 5, kField},
                         {kVerticalSlider, "verticalslider", 8, 16, 4, kField},
                         {kWindowOn, "window on", 32, 32, 6, {0.16F, 0.18F, 0.22F, 0.95F}, kOn},
                         {kWindow, "window", 32, 32, 6, {0.14F, 0.15F, 0.18F, 0.92F}},
                         {kTextField, "textfield", 16, 16, 3, kField, kPlain},
                         {kTextFieldOn, "textfield on", 16, 16, 3, kField, kOn},
                         {kTextFieldHover, "textfield hover", 16, 16, 3, kField, kHover}};
} // namespace

// The share of a pixel that a shape covers, for a pixel center this far outside its outline: 1
// from -0.5 inwards, 0.5 on the outline itself, 0 from 0.5 outwards. This smooths the round
// corners.
static float Cover(float distance)
{
    return std::clamp(0.5F - distance, 0.0F, 1.0F);
}

static StoredObject MakePicture(const Panel& panel)
{
    std::string pixels;
    // Rows go from the bottom up, so the empty rows below the shape have negative y and come
    // first. A toggle of 16 by 16 with a room of 2 gives 18 by 18 pixels.
    for (int y = -panel.room; y < panel.height; ++y)
        for (int x = 0; x < panel.width + panel.room; ++x)
        {
            // How far the pixel lies beyond the outline
            const float right = std::abs(float(x) + 0.5F - float(panel.width) / 2) - float(panel.width) / 2;
            const float up = std::abs(float(y) + 0.5F - float(panel.height) / 2) - float(panel.height) / 2;
            // Only the part that reaches into the corner's square counts towards the rounding. In
            // a box of 16 by 16 with radius 4, the corner pixel has 3.5 both ways, a hypotenuse of
            // 4.95 and so a distance of 0.95: it stays clear. In the middle of the left side the
            // distance is -0.5, which is fully covered.
            const float outX = std::max(right + panel.radius, 0.0F), outY = std::max(up + panel.radius, 0.0F);
            const float distance =
                std::hypot(outX, outY) + std::min(std::max(right, up) + panel.radius, 0.0F) - panel.radius;
            RGBA color = panel.fill;
            // From 0.875 in the lowest row to about 1.11 in the highest of 16. Alpha is left as it
            // is.
            const float light = 1 + 0.25F * (float(y) / float(panel.height) - 0.5F);
            for (size_t i = 0; i < 3; ++i)
                color[i] = std::min(color[i] * light, 1.0F);
            const auto mix = [&](const RGBA& other, float amount)
            {
                for (size_t i = 0; i < 4; ++i)
                    color[i] += (other[i] - color[i]) * amount;
            };
            // Moving the outline one pixel inwards leaves a ring one pixel wide: at a distance of
            // -0.5 the pixel is all edge, at -1.5 all fill. Alpha is mixed too, so the edge brings
            // its own.
            mix(panel.edge, 1 - Cover(distance + 1));
            if (panel.hasMark)
            {
                // The tip is at height 5 between columns 6 and 7. From there the left arm rises to
                // height 7 at column 4, and the right arm to height 10 at column 12. The numbers
                // fit only a panel of 16 by 16.
                const float mark = std::abs(float(x) - 6.5F) - float(y) + 4.5F; // a "v" whose right half is longer
                const bool isMark = x >= 4 && x <= 12 && std::abs(mark) < 1.3F;
                mix(kBright, isMark ? 1.0F : 0.0F);
            }
            // This comes last, so that the outline also fades what the edge and the mark have put
            // there.
            color[3] *= Cover(distance);
            for (const float channel : color)
                pixels += char(uint8_t(std::lround(channel * 255)));
        }
    return Texture2D({.name = panel.name,
                      .width = panel.width + panel.room,
                      .height = panel.height + panel.room,
                      .pixels = std::move(pixels)});
}

/// Pictures for: normal, hover, active, focused; the same when it is on. 0: none.
static Field MakeStyle(const char* field, const char* name, const std::array<int64_t, 8>& pictures, int border,
                       const std::array<int, 4>& padding, int alignment)
{
    // In the same order as the pictures. A shorter list is filled up with zeros, so {kBox} has a
    // picture for the normal look only.
    static constexpr const char* kLooks[] = {"m_Normal",   "m_Hover",   "m_Active",   "m_Focused",
                                             "m_OnNormal", "m_OnHover", "m_OnActive", "m_OnFocused"};
    Field style = GUIStyle(field, name);
    for (size_t i = 0; i < pictures.size(); ++i)
    {
        style[kLooks[i]]["m_Background"] = ObjectRef{0, pictures[i]};
        // Each look gets the text color, even one without a picture.
        style[kLooks[i]]["m_TextColor"] = {0.92F, 0.94F, 0.97F, 1};
    }
    style["m_Border"] = RectOffset("m_Border", {border, border, border, border});
    style["m_Padding"] = RectOffset("m_Padding", padding);
    style["m_Alignment"] = alignment;
    return style;
}

void AddGameSkin(SerializedFile& file)
{
    // The font is not added here: the file must have it under this number, as MakeResources sees
    // to.
    constexpr int64_t kSkin = 11000, kSkinScript = 12001, kFont = 10102;
    const auto add = [&](int64_t pathID, StoredObject object)
    {
        object.pathID = pathID;
        file.Add(std::move(object));
    };
    for (const Panel& panel : kPanels)
        add(panel.pathID, MakePicture(panel));
    add(kSkinScript, MonoScript("GUISkin", "QuarnEngine", "QuarnEngine.IMGUIModule.dll"));

    // Alignments count across and then down in rows of three, so the middle row starts at 3.
    constexpr int kUpperLeft = 0, kUpperCenter = 1, kMiddleLeft = 3, kMiddleCenter = 4;
    // The padding of 20 puts the text beside the picture, which is 18 pixels wide with its empty
    // room.
    Field toggle = MakeStyle("toggle", "toggle",
                             {kToggle, kToggleHover, kToggleActive, 0, kToggleOn, kToggleOnHover, kToggleOnActive, 0},
                             0, {20, 0, 1, 0}, kUpperLeft);
    // Of the 18 pixels, 17 are fixed: the box of 16 and one empty pixel. Only the last empty one
    // is stretched, so the box itself is never smeared across a wide toggle.
    toggle["m_Border"] = RectOffset("m_Border", {17, 0, 17, 0}); // the picture keeps its size, and the text follows
    // Some pictures serve a look other than their name says: a text field shows its "on" picture
    // when focused, and a button that is on uses the plain active one while pressed.
    AddScriptAsset(
        file, "GameSkin", {0, kSkinScript},
        {Reference("font", "Font", {0, kFont}), MakeStyle("box", "box", {kBox}, 6, {4, 4, 4, 4}, kUpperCenter),
         MakeStyle("button", "button",
                   {kButton, kButtonHover, kButtonActive, 0, kButtonOn, kButtonOnHover, kButtonActive, 0}, 6,
                   {6, 6, 3, 3}, kMiddleCenter),
         std::move(toggle), MakeStyle("label", "label", {}, 0, {0, 0, 3, 3}, kUpperLeft),
         MakeStyle("textField", "textfield", {kTextField, kTextFieldHover, 0, kTextFieldOn, 0, 0, 0, 0}, 4,
                   {3, 3, 3, 3}, kMiddleLeft),
         MakeStyle("window", "window", {kWindow, 0, 0, 0, kWindowOn, 0, 0, 0}, 8, {10, 10, 4, 10}, kUpperCenter),
         MakeStyle("horizontalSlider", "horizontalslider", {kHorizontalSlider}, 4, {}, kUpperLeft),
         MakeStyle("horizontalSliderThumb", "horizontalsliderthumb",
                   {kSliderThumb, kSliderThumbHover, kSliderThumbActive}, 0, {}, kUpperLeft)});
    // AddScriptAsset has just put the skin at the end. Nothing may be added between the two, or
    // the number would go to another object.
    file.objects.back().pathID = kSkin;
}
