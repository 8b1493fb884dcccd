#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/Tests/TransformSystem.h"
#include "Tests/Support/MessageAnswer.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
/// Hears of other sizes, and answers at once.
class SizeListener : public Component
{
    DECLARE_NATIVE_CLASS(SizeListener, Component, 5436)

public:
    using Component::Component;
    static void InitializeClass()
    {
        MessageAnswer::Register(GetClassType(), {&kOnRectTransformDimensionsChange, &kOnTransformParentChanged});
    }
};
REGISTER_NATIVE_CLASS(SizeListener, "Test", {.initialize = &SizeListener::InitializeClass})

/// Rectangles are moved, stretched and put into each other. They lie where their anchors say, in their clones, too, and
/// whether or not somebody asked in between.
struct RectTransformStoriesTest : testing::Test, TransformSystem
{
    static constexpr int kCount = 7;

    struct Tree
    {
        Tree()
        {
            top = &Add("top");
            for (int i = 0; i < kCount; ++i)
            {
                Transform& transform = Add(std::to_string(i).c_str(), i % 3 == 0 ? top : all[i / 2]);
                GameObject& gameObject = transform.GetGameObject();
                if (i != 5) // there are plain ones, too
                    gameObject.AddComponentInternal(&RectTransform::GetClassType(), nullptr, nullptr);
                all[i] = gameObject.GetTransform();
            }
        }
        ~Tree() { DestroyObjectHighLevel(&top->GetGameObject()); }
        Tree(const Tree&) = delete;

        Transform* top;
        Transform* all[kCount];
    };

    static void Change(Tree& tree, ToldStory& story);

    static void Ask(const Tree& tree)
    {
        for (Transform* transform : tree.all)
            if (auto* rect = dynamic_object_cast<RectTransform>(transform))
            {
                rect->GetRect();
                rect->GetAnchoredPosition();
            }
    }
    /// All numbers of a tree, depth first.
    static void Describe(Transform& transform, std::vector<std::pair<std::string, float>>& values)
    {
        const auto add = [&](const char* name, float value)
        { values.emplace_back(std::string(transform.GetName()) + " has " + name, value); };
        if (auto* rect = dynamic_object_cast<RectTransform>(&transform))
        {
            add("width", rect->GetRect().width);
            add("height", rect->GetRect().height);
            add("left", rect->GetRect().x);
            add("anchored x", rect->GetAnchoredPosition().x);
            add("anchored y", rect->GetAnchoredPosition().y);
        }
        add("x", transform.GetPosition().x);
        add("y", transform.GetPosition().y);
        for (Transform& child : transform.GetChildren())
            Describe(child, values);
    }
    static std::string Compare(Transform& one, Transform& other, const char* when)
    {
        std::vector<std::pair<std::string, float>> values, others;
        Describe(one, values);
        Describe(other, others);
        for (size_t i = 0; i < values.size(); ++i)
            if (std::abs(values[i].second - others[i].second) > 0.01F + 1e-4F * std::abs(values[i].second))
                return values[i].first + " " + std::to_string(values[i].second) + ", but " +
                       std::to_string(others[i].second) + when;
        return "";
    }
    /// By the anchors, worked out again.
    static std::string FindMisplaced(Transform& transform, const Vector2f& parentSize, const Vector2f& parentCorner)
    {
        Vector2f size(0, 0), corner(0, 0);
        if (auto* rect = dynamic_object_cast<RectTransform>(&transform))
        {
            const Vector2f low = parentCorner + Scale(rect->GetAnchorMin(), parentSize);
            const Vector2f high = parentCorner + Scale(rect->GetAnchorMax(), parentSize);
            size = high - low + rect->GetSizeDelta();
            corner = Vector2f(0, 0) - Scale(rect->GetPivot(), size);
            const Vector2f place = low + Scale(high - low, rect->GetPivot()) + rect->GetAnchoredPosition();
            const Vector3f isAt = transform.GetLocalPosition();
            const auto isFar = [](float a, float b) { return std::abs(a - b) > 0.02F + 1e-4F * std::abs(a); };
            if (isFar(place.x, isAt.x) || isFar(place.y, isAt.y))
                return std::string(transform.GetName()) + " is at " + std::to_string(isAt.x) + ", " +
                       std::to_string(isAt.y) + ", not at " + std::to_string(place.x) + ", " + std::to_string(place.y);
            if (isFar(size.x, rect->GetRect().width) || isFar(size.y, rect->GetRect().height))
                return std::string(transform.GetName()) + " has another size";
        }
        for (Transform& child : transform.GetChildren())
            if (std::string fault = FindMisplaced(child, size, corner); !fault.empty())
                return fault;
        return "";
    }
};

void RectTransformStoriesTest::Change(Tree& tree, ToldStory& story)
{
    constexpr Vector2f kAnchors[] = {{0, 0}, {0.5F, 0.5F}, {1, 1}, {0, 1}, {0.25F, 0.75F}};
    const int index = story.Pick(kCount), parent = story.Pick(kCount);
    Transform& transform = *tree.all[index];
    const Vector2f anchor = story.Pick(kAnchors), place(float(story.Pick(9)) * 10 - 30, float(story.Pick(9)) * 5);
    const int kind = story.Pick(11);
    if (kind == 0)
    {
        story.Tell("a frame ends");
        return RectTransform::UpdateChangedRectTransforms();
    }
    if (kind == 1)
    {
        const bool keeps = story.Toss();
        if (index == parent || tree.all[parent]->IsChildOf(transform))
            return;
        story.Tell("%d moves to %d%s", index, parent, keeps ? ", and stays where it is" : "");
        transform.SetParent(tree.all[parent], keeps ? Transform::kKeepWorldPose : Transform::kKeepLocalPose);
        return;
    }
    if (kind == 2)
    {
        story.Tell("%d goes to %g, %g in its parent", index, place.x, place.y);
        return transform.SetLocalPosition({place.x, place.y, 0});
    }
    if (kind == 3)
    {
        story.Tell("%d goes to %g, %g in the world", index, place.x, place.y);
        return transform.SetPosition({place.x, place.y, 0});
    }
    if (kind == 4)
    {
        story.Tell("%d is scaled", index);
        return transform.SetLocalScale({story.Pick({2.0F, 0.5F, 0.0F, 1.0F}), 1, 1});
    }
    if (kind == 5)
    {
        GameObject& gameObject = transform.GetGameObject();
        story.Tell("%d is active: %d", index, !gameObject.IsSelfActive());
        return gameObject.SetActive(!gameObject.IsSelfActive());
    }
    auto* const rect = dynamic_object_cast<RectTransform>(&transform);
    if (!rect)
        return;
    const Vector2f value = kind < 9 ? anchor : place;
    static constexpr const char* kNames[] = {"lower anchor", "upper anchor", "pivot", "size", "anchored position"};
    story.Tell("%s of %d: %g, %g", kNames[kind - 6], index, value.x, value.y);
    bool (RectTransform::*const kSetters[])(const Vector2f&) = {
        &RectTransform::SetAnchorMin, &RectTransform::SetAnchorMax, &RectTransform::SetPivot,
        &RectTransform::SetSizeDelta, &RectTransform::SetAnchoredPosition};
    (rect->*kSetters[kind - 6])(value);
}

TEST_F(RectTransformStoriesTest, LieWhereTheirAnchorsSay)
{
    TellStories({.count = 1000, .length = 20},
                [](const Story& steps) -> std::string
                {
                    Tree tree, asked;
                    ToldStory story(steps), sameStory(steps);
                    while (story.NextStep() && sameStory.NextStep())
                    {
                        Change(tree, story);
                        Change(asked, sameStory);
                        Ask(asked);
                    }
                    std::string fault = Compare(*tree.top, *asked.top, " when asked in between");
                    if (fault.empty())
                        fault = FindMisplaced(*tree.top, {0, 0}, {0, 0});
                    if (fault.empty())
                    {
                        auto& clone = *CloneObject(tree.top->GetGameObject());
                        fault = Compare(*tree.top, *clone.GetTransform(), " in the clone");
                        DestroyObjectHighLevel(&clone);
                    }
                    return fault.empty() ? fault : story.GetText() + fault;
                });
}

TEST_F(RectTransformStoriesTest, LieThereAlsoWhenScriptsAnswer)
{
    TellStories({.count = 1000, .length = 20},
                [](ToldStory& story) -> std::string
                {
                    Tree tree;
                    for (Transform* transform : tree.all)
                        AddComponentByName(transform->GetGameObject(), "SizeListener");
                    while (story.NextStep())
                    {
                        if (story.Pick(3) == 0)
                            MessageAnswer::s_Next = [&]
                            {
                                story.Tell("a script hears of it, and at once");
                                Change(tree, story);
                            };
                        Change(tree, story);
                    }
                    MessageAnswer::s_Next = nullptr;
                    std::string fault = FindMisplaced(*tree.top, {0, 0}, {0, 0});
                    if (!fault.empty())
                        return fault;
                    auto& clone = *CloneObject(tree.top->GetGameObject());
                    fault = Compare(*tree.top, *clone.GetTransform(), " in the clone");
                    DestroyObjectHighLevel(&clone);
                    return fault;
                });
}
/// Once by a brother that has its place already, and once before it has one.
TEST_F(RectTransformStoriesTest, ScriptsMoveOthersWhenTheyHearOfSizes)
{
    Tree tree;
    auto& panel = static_cast<RectTransform&>(*tree.all[0]);
    RectTransform* const icons[] = {static_cast<RectTransform*>(tree.all[1]), static_cast<RectTransform*>(tree.all[3])};
    for (RectTransform* icon : icons)
    {
        AddComponentByName(icon->GetGameObject(), "SizeListener");
        icon->SetParent(&panel, Transform::kKeepLocalPose);
        icon->SetAnchorMin({0, 0});
    }
    for (RectTransform* icon : icons)
    {
        MessageAnswer::s_Next = [icon]
        {
            icon->SetLocalPosition({50, 60, 0});
            icon->SetSizeDelta(icon->GetSizeDelta() + Vector2f(1, 1));
        };
        panel.SetSizeDelta(panel.GetSizeDelta() * 2);
        EXPECT_EQ(icon->GetLocalPosition(), Vector3f(50, 60, 0));
        MessageAnswer::s_Next = [icon] { icon->SetLocalPosition({20, 30, 0}); };
        panel.SetSizeDelta(panel.GetSizeDelta() * 2);
        EXPECT_EQ(icon->GetLocalPosition(), Vector3f(20, 30, 0));
    }
}
} // namespace
