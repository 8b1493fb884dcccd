#include "Modules/UIToolkit/Layout/Yoga/Yoga.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

namespace
{
struct Element
{
    YGNodeRef node;
    int letterCount = 0; // of a text; other elements have children
};

float Limit(float own, float limit, YGMeasureMode mode)
{
    if (mode == YGMeasureModeUndefined)
        return own;
    return mode == YGMeasureModeExactly ? limit : std::min(own, limit);
}

/// Letters of 7 by 10, which wrap.
YGSize MeasureText(YGNodeRef node, float width, YGMeasureMode widthMode, float height, YGMeasureMode heightMode)
{
    const auto letterCount = float(static_cast<const Element*>(YGNodeGetContext(node))->letterCount);
    const float most =
        widthMode == YGMeasureModeUndefined ? letterCount : std::max(std::floor(width / 7 + 0.01F), 1.0F);
    const float lineLength = std::min(letterCount, most);
    return {Limit(lineLength * 7, width, widthMode),
            Limit(std::ceil(letterCount / lineLength) * 10, height, heightMode)};
}

struct Number
{
    const char* name;
    void (*set)(YGNodeRef node, float value);
};
constexpr Number kNumbers[] = {
    {"width", &YGNodeStyleSetWidth},
    {"height", &YGNodeStyleSetHeight},
    {"width in percent", &YGNodeStyleSetWidthPercent},
    {"height in percent", &YGNodeStyleSetHeightPercent},
    {"automatic width", [](YGNodeRef node, float) { YGNodeStyleSetWidthAuto(node); }},
    {"automatic height", [](YGNodeRef node, float) { YGNodeStyleSetHeightAuto(node); }},
    {"least width", &YGNodeStyleSetMinWidth},
    {"most height", &YGNodeStyleSetMaxHeight},
    {"growth", [](YGNodeRef node, float value) { YGNodeStyleSetFlexGrow(node, value / 40); }},
    {"shrinking", [](YGNodeRef node, float value) { YGNodeStyleSetFlexShrink(node, value / 40); }},
    {"basis", &YGNodeStyleSetFlexBasis},
    {"basis in percent", &YGNodeStyleSetFlexBasisPercent},
    {"left margin", [](YGNodeRef node, float value) { YGNodeStyleSetMargin(node, YGEdgeLeft, value / 5); }},
    {"padding", [](YGNodeRef node, float value) { YGNodeStyleSetPadding(node, YGEdgeAll, value / 10); }},
    {"top border", [](YGNodeRef node, float value) { YGNodeStyleSetBorder(node, YGEdgeTop, value / 20); }},
    {"right", [](YGNodeRef node, float value) { YGNodeStyleSetPosition(node, YGEdgeRight, value / 4); }},
    {"top in percent", [](YGNodeRef node, float value) { YGNodeStyleSetPositionPercent(node, YGEdgeTop, value); }},
    {"most width in percent", &YGNodeStyleSetMaxWidthPercent},
    {"least height in percent", &YGNodeStyleSetMinHeightPercent},
    {"margins in percent",
     [](YGNodeRef node, float value) { YGNodeStyleSetMarginPercent(node, YGEdgeAll, value / 5); }},
    {"padding in percent",
     [](YGNodeRef node, float value) { YGNodeStyleSetPaddingPercent(node, YGEdgeLeft, value / 5); }},
    {"automatic left margin", [](YGNodeRef node, float) { YGNodeStyleSetMarginAuto(node, YGEdgeLeft); }},
    {"automatic right margin", [](YGNodeRef node, float) { YGNodeStyleSetMarginAuto(node, YGEdgeRight); }},
    {"most width", &YGNodeStyleSetMaxWidth},
    {"least height", &YGNodeStyleSetMinHeight},
    {"least width in percent", &YGNodeStyleSetMinWidthPercent},
    {"most height in percent", &YGNodeStyleSetMaxHeightPercent},
    {"automatic basis", [](YGNodeRef node, float) { YGNodeStyleSetFlexBasisAuto(node); }},
    {"left in percent", [](YGNodeRef node, float value) { YGNodeStyleSetPositionPercent(node, YGEdgeLeft, value); }},
    {"bottom", [](YGNodeRef node, float value) { YGNodeStyleSetPosition(node, YGEdgeBottom, value / 4); }},
    {"bottom margin", [](YGNodeRef node, float value) { YGNodeStyleSetMargin(node, YGEdgeBottom, 10 - value / 4); }},
    {"automatic top margin", [](YGNodeRef node, float) { YGNodeStyleSetMarginAuto(node, YGEdgeTop); }},
    {"right border", [](YGNodeRef node, float value) { YGNodeStyleSetBorder(node, YGEdgeRight, value / 10); }},
    {"aspect ratio", [](YGNodeRef node, float value) { YGNodeStyleSetAspectRatio(node, 0.5F + value / 40); }}};

struct Choice
{
    const char* name;
    int count;
    void (*set)(YGNodeRef node, int value);
};
template <auto kSet, class Enum>
void SetEnum(YGNodeRef node, int value)
{
    kSet(node, Enum(value));
}
constexpr Choice kChoices[] = {
    {"direction", YGFlexDirectionCount, &SetEnum<&YGNodeStyleSetFlexDirection, YGFlexDirection>},
    {"wrap", YGWrapCount, &SetEnum<&YGNodeStyleSetFlexWrap, YGWrap>},
    {"justification", YGJustifyCount, &SetEnum<&YGNodeStyleSetJustifyContent, YGJustify>},
    {"alignment of items", YGAlignCount, &SetEnum<&YGNodeStyleSetAlignItems, YGAlign>},
    {"alignment of lines", YGAlignCount, &SetEnum<&YGNodeStyleSetAlignContent, YGAlign>},
    {"own alignment", YGAlignCount, &SetEnum<&YGNodeStyleSetAlignSelf, YGAlign>},
    {"kind of position", YGPositionTypeCount, &SetEnum<&YGNodeStyleSetPositionType, YGPositionType>},
    {"display", YGDisplayCount, &SetEnum<&YGNodeStyleSetDisplay, YGDisplay>},
    {"overflow", YGOverflowCount, &SetEnum<&YGNodeStyleSetOverflow, YGOverflow>},
    {"reading direction", YGDirectionCount, &SetEnum<&YGNodeStyleSetDirection, YGDirection>}};

/// Elements that change between layouts.
struct Panel
{
    explicit Panel(float pixelsInPoint)
    {
        YGConfigSetPointScaleFactor(config, pixelsInPoint);
        Add(nullptr, 0);
    }
    ~Panel()
    {
        for (const auto& element : elements)
            YGNodeFree(element->node);
        YGConfigFree(config);
    }

    void Add(YGNodeRef parent, int letterCount)
    {
        Element& element = *elements.emplace_back(new Element{YGNodeNewWithConfig(config), letterCount});
        YGNodeSetContext(element.node, &element);
        if (letterCount > 0)
            YGNodeSetMeasureFunc(element.node, &MeasureText);
        if (parent)
            YGNodeInsertChild(parent, element.node, YGNodeGetChildCount(parent));
    }
    void Change(ToldStory& story);
    void Move(ToldStory& story, int index);

    void LayOut(YGNodeRef root) const { YGNodeCalculateLayout(root, size, size, YGDirectionLTR); }

    /// The left, top, width and height of all that is seen, parents first.
    static std::vector<std::array<float, 4>> GetPlaces(YGNodeRef node)
    {
        if (YGNodeStyleGetDisplay(node) == YGDisplayNone)
            return {};
        std::vector<std::array<float, 4>> places = {{YGNodeLayoutGetLeft(node), YGNodeLayoutGetTop(node),
                                                     YGNodeLayoutGetWidth(node), YGNodeLayoutGetHeight(node)}};
        for (uint32_t i = 0; i < YGNodeGetChildCount(node); ++i)
            for (const auto& place : GetPlaces(YGNodeGetChild(node, i)))
                places.push_back(place);
        return places;
    }

    YGConfigRef config = YGConfigNew();
    std::vector<std::unique_ptr<Element>> elements;
    float size = 200;
};

void Panel::Move(ToldStory& story, int index)
{
    const YGNodeRef node = elements[size_t(index)]->node;
    const int target = story.Pick(int(elements.size()));
    const YGNodeRef parent = elements[size_t(target)]->node;
    for (YGNodeRef above = parent; above; above = YGNodeGetParent(above))
        if (above == node)
            return;
    if (index == 0 || elements[size_t(target)]->letterCount > 0)
        return;
    if (const YGNodeRef old = YGNodeGetParent(node))
        YGNodeRemoveChild(old, node);
    if (story.Pick(4) == 0)
        return story.Tell("%d is taken away", index);
    const int place = story.Pick(int(YGNodeGetChildCount(parent)) + 1);
    story.Tell("%d becomes child %d of %d", index, place, target);
    YGNodeInsertChild(parent, node, uint32_t(place));
}

void Panel::Change(ToldStory& story)
{
    constexpr size_t kMostElements = 14;
    const int index = story.Pick(int(elements.size()));
    Element& element = *elements[size_t(index)];
    switch (story.Pick(8))
    {
    case 0:
        story.Tell("all is laid out");
        return LayOut(elements[0]->node);
    case 1:
        size = float(story.Pick(4)) * 70;
        return story.Tell("the panel has %g", size);
    case 2:
    case 3:
        if (element.letterCount > 0)
        {
            element.letterCount = 1 + story.Pick(40);
            story.Tell("%d has %d letters", index, element.letterCount);
            return YGNodeMarkDirty(element.node);
        }
        if (elements.size() < kMostElements)
        {
            const int letterCount = story.Toss() ? 1 + story.Pick(40) : 0;
            story.Tell("%d comes, to %d, with %d letters", int(elements.size()), index, letterCount);
            Add(element.node, letterCount);
        }
        return;
    case 4:
        return Move(story, index);
    case 5:
    {
        const Number& number = story.Pick(kNumbers);
        const auto value = float(story.Pick(5) * 20);
        story.Tell("%s of %d: %g", number.name, index, value);
        return number.set(element.node, value);
    }
    default:
        const Choice& choice = story.Pick(kChoices);
        const int value = story.Pick(choice.count);
        story.Tell("%s of %d: %d", choice.name, index, value);
        choice.set(element.node, value);
    }
}

/// An element in a panel of 200, with a text of 20 letters in it.
struct Case
{
    const char* name;
    std::array<float, 4> element, text;
    void (*set)(YGNodeRef panel, YGNodeRef element, YGNodeRef text);
};
/// Some look like faults of the library. But panels are built by eye with these figures, so they stay.
const Case kCases[] = {{"a greatest width holds the margins, too",
                        {5, 5, 100, 20},
                        {0, 0, 90, 20},
                        [](YGNodeRef, YGNodeRef element, YGNodeRef)
                        {
                            YGNodeStyleSetMaxWidth(element, 100);
                            YGNodeStyleSetMargin(element, YGEdgeAll, 5);
                        }},
                       {"a text's greatest width in percent counts twice",
                        {0, 0, 200, 20},
                        {0, 0, 50, 20},
                        [](YGNodeRef, YGNodeRef, YGNodeRef text) { YGNodeStyleSetMaxWidthPercent(text, 50); }},
                       {"a text is as high as without its least width",
                        {0, 0, 35, 40},
                        {0, 0, 70, 40},
                        [](YGNodeRef, YGNodeRef element, YGNodeRef text)
                        {
                            YGNodeStyleSetWidth(element, 35);
                            YGNodeStyleSetAlignItems(element, YGAlignFlexStart);
                            YGNodeStyleSetMinWidth(text, 70);
                        }},
                       {"a tooltip in a row is as high as one line",
                        {0, 0, 70, 10},
                        {0, 0, 70, 10},
                        [](YGNodeRef panel, YGNodeRef element, YGNodeRef)
                        {
                            YGNodeStyleSetFlexDirection(panel, YGFlexDirectionRow);
                            YGNodeStyleSetPositionType(element, YGPositionTypeAbsolute);
                            YGNodeStyleSetMaxWidth(element, 70);
                        }},
                       {"a dialog is higher than its least height by the space below its text",
                        {0, 0, 200, 85},
                        {0, 37.5F, 200, 10},
                        [](YGNodeRef, YGNodeRef element, YGNodeRef)
                        {
                            YGNodeStyleSetMinHeight(element, 60);
                            YGNodeStyleSetJustifyContent(element, YGJustifySpaceAround);
                        }},
                       // The library had no figures for these: the first had no size, the second ended the game.
                       {"automatic margins put it in the middle",
                        {30, 0, 140, 10},
                        {0, 0, 140, 10},
                        [](YGNodeRef, YGNodeRef element, YGNodeRef)
                        {
                            YGNodeStyleSetMarginAuto(element, YGEdgeLeft);
                            YGNodeStyleSetMarginAuto(element, YGEdgeRight);
                        }},
                       {"margins in percent, in an element without a width",
                        {0, 0, 0, 10},
                        {0, 0, 0, 10},
                        [](YGNodeRef panel, YGNodeRef element, YGNodeRef text)
                        {
                            YGNodeStyleSetFlexDirection(panel, YGFlexDirectionRow);
                            YGNodeStyleSetPositionType(element, YGPositionTypeAbsolute);
                            YGNodeStyleSetFlexDirection(element, YGFlexDirectionRow);
                            YGNodeStyleSetMarginPercent(text, YGEdgeLeft, 10);
                        }}};

TEST(LayoutTest, PanelsLookAsTheyWereBuilt)
{
    for (const Case& each : kCases)
    {
        SCOPED_TRACE(each.name);
        Panel panel(0);
        panel.Add(panel.elements[0]->node, 0);
        panel.Add(panel.elements[1]->node, 20);
        each.set(panel.elements[0]->node, panel.elements[1]->node, panel.elements[2]->node);
        panel.LayOut(panel.elements[0]->node);
        const auto places = Panel::GetPlaces(panel.elements[0]->node);
        EXPECT_EQ(places[1], each.element);
        EXPECT_EQ(places[2], each.text);
    }
}

/// The library shares out what is left of it among none.
TEST(LayoutTest, ADialogWithNothingToShowHasItsLeastHeight)
{
    Panel panel(0);
    panel.Add(panel.elements[0]->node, 0);
    const YGNodeRef dialog = panel.elements[1]->node;
    YGNodeStyleSetMinHeight(dialog, 60);
    YGNodeStyleSetJustifyContent(dialog, YGJustifySpaceAround);
    panel.Add(dialog, 20);
    YGNodeStyleSetDisplay(panel.elements[2]->node, YGDisplayNone);
    panel.LayOut(panel.elements[0]->node);
    EXPECT_EQ(YGNodeLayoutGetHeight(dialog), 60);
}

/// At any width, as when a window is resized, and however many they are.
TEST(LayoutTest, EqualPartsThatFillALineStayThere)
{
    for (int i = 0; i < 200; ++i)
    {
        const int count = i < 100 ? 5 : 50, width = i < 100 ? 100 + i : 16 * i;
        Panel panel(1);
        const YGNodeRef root = panel.elements[0]->node;
        YGNodeStyleSetFlexDirection(root, YGFlexDirectionRow);
        YGNodeStyleSetFlexWrap(root, YGWrapWrap);
        YGNodeStyleSetWidth(root, float(width) + 0.7F);
        YGNodeStyleSetPadding(root, YGEdgeAll, 3.3F);
        for (int part = 0; part < count; ++part)
        {
            panel.Add(root, 1);
            YGNodeStyleSetWidthPercent(panel.elements.back()->node, 100 / float(count));
        }
        panel.LayOut(root);
        EXPECT_EQ(YGNodeLayoutGetTop(panel.elements.back()->node), YGNodeLayoutGetTop(panel.elements[1]->node))
            << width;
    }
}

/// The library ends the game where it finds a limit without a number.
TEST(LayoutStoriesTest, AnyStylesCanBeLaidOut)
{
    TellStories({.count = 3000, .length = 25},
                [](ToldStory& story) -> std::string
                {
                    Panel panel(story.Toss() ? 1.25F : 0);
                    while (story.NextStep())
                        panel.Change(story);
                    panel.LayOut(panel.elements[0]->node);
                    for (const std::array<float, 4>& place : Panel::GetPlaces(panel.elements[0]->node))
                        for (const float value : place)
                            if (!std::isfinite(value))
                                return "an element has no place";
                    return "";
                });
}
} // namespace
