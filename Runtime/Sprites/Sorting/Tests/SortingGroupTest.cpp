/*
 * Tests the numbering through real game objects, groups and sprite renderers. Two tests check
 * fixed cases: a small puppet with known numbers, and the limit on members. The third makes random
 * changes and compares the outcome with Model, which works out the expected places recursively
 * from the hierarchy. Sorting happens only in the manager's Update, so the tests call it before
 * they read any numbers.
 */
#include "Runtime/Sprites/Sorting/SortingGroup.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

namespace
{
struct SortingGroupTest : testing::Test, GameObjectSystem
{
    SortingGroupTest() { SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>()); }
    ~SortingGroupTest() override
    {
        DestroyAllObjects();
        // The context must not keep the pointer after the test.
        SetManagerPtrInContext(kGraphicsSettings, nullptr);
    }

    // The object is created active and without a parent, and is moved only then. A group with a
    // parent therefore also goes through a change of parent.
    static Transform& Add(Transform* parent, const char* component)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents(component, {"Transform", component});
        Transform& transform = *object.GetTransform();
        if (parent)
            transform.SetParent(parent);
        return transform;
    }
    static SortingGroup& AddGroup(Transform* parent, int32_t order = 0)
    {
        auto& group = *Add(parent, "SortingGroup").GetGameObject().GetComponent<SortingGroup>();
        group.SetSortingOrder(order);
        return group;
    }
    static SpriteRenderer& AddRenderer(Transform* parent, int16_t order = 0)
    {
        auto& renderer = *Add(parent, "SpriteRenderer").GetGameObject().GetComponent<SpriteRenderer>();
        renderer.SetSortingOrder(order);
        return renderer;
    }
    static Transform* TransformOf(const Component& component) { return component.GetGameObject().GetTransform(); }

    CapturedLog log;
};

// The three things of order 5 show how ties are settled: the hat comes before the coat, as in the
// hierarchy, and the hand after both, though it was added before the coat, because renderers
// precede groups. The finger's 9 counts only inside the hand.
TEST_F(SortingGroupTest, NumbersWhatIsInside)
{
    SortingGroup& puppet = AddGroup(nullptr, 7);
    const SpriteRenderer& hat = AddRenderer(TransformOf(puppet), 5);
    const SpriteRenderer& back = AddRenderer(TransformOf(puppet), -2);
    SortingGroup& hand = AddGroup(TransformOf(puppet), 5);
    const SpriteRenderer& finger = AddRenderer(TransformOf(hand), 9);
    const SpriteRenderer& coat = AddRenderer(TransformOf(puppet), 5);
    const auto getPlaces = [&]
    {
        GetSortingGroupManager().Update();
        std::string places;
        for (const SpriteRenderer* renderer : {&back, &hat, &coat, &finger})
            places += std::to_string(renderer->GetSortingGroupID(0)) + ":" +
                      std::to_string(renderer->GetSortingGroupOrder(0)) + " ";
        return places;
    };
    EXPECT_EQ(getPlaces(), "0:1 0:2 0:3 0:5 ");
    // The missing 4 above is the hand's own number.
    EXPECT_EQ(hand.GetOrderInContainer(), 4);
    // Layer 0 gives the high half and order 7 the low one, each raised by 0x8000.
    EXPECT_EQ(GetSortingGroupManager().GetRecords()[0].sortingKey, 0x80008007);

    // Now the hand is outermost for its finger, which gets the hand's index 1 and starts again at
    // 1.
    hand.SetSortAtRoot(true);
    EXPECT_EQ(getPlaces(), "0:1 0:2 0:3 1:1 ");
    puppet.SetEnabled(false); // the hand moves up in the list
    // The back has lost its group, and 1048575 is kNoGroup. The text is cut after the colon, since
    // the order means nothing without a group.
    EXPECT_EQ(getPlaces().substr(0, 8), "1048575:");
    EXPECT_EQ(finger.GetSortingGroupID(0), 0);
    EXPECT_EQ(GetSortingGroupManager().GetSortingGroup(0), &hand);
}

TEST_F(SortingGroupTest, RefusesMoreThanItCanNumber)
{
    SortingGroup& crowd = AddGroup(nullptr);
    // With the group itself these make 4095, the most that is allowed, so nothing may be logged
    // yet.
    for (int i = 0; i < 4094; ++i)
        AddRenderer(TransformOf(crowd));
    GetSortingGroupManager().Update();
    EXPECT_EQ(log.GetText(), "");
    const SpriteRenderer& oneMore = AddRenderer(TransformOf(crowd));
    GetSortingGroupManager().Update();
    EXPECT_EQ(log.GetText(), "Number of renderers and sorting groups handled (4096) is greater than the limit (4095), "
                             "Sorting Group is disabled.\n");
    // Even a group that is refused hands its index to its renderers.
    EXPECT_EQ(oneMore.GetSortingGroupID(0), crowd.GetIndex());
}

/// What a group's members must be, found again by plain recursion.
struct Model
{
    // Index of the outermost group and the order there; kNoGroup and 0 for a renderer outside of
    // groups.
    std::map<const Renderer*, std::pair<uint32_t, uint32_t>> places;

    // Judges by the enabled flag and the game object alone, not by whether the group has an index,
    // so it doesn't lean on the manager's bookkeeping.
    static const SortingGroup* GetActive(const Transform& transform)
    {
        const auto* group = transform.GetGameObject().GetComponent<SortingGroup>();
        return group && group->GetEnabled() && group->GetGameObject().IsActive() ? group : nullptr;
    }
    // Walks what is in no group. An active group ends the walk, and Number takes over with a count
    // that starts at 1.
    void Visit(const Transform& transform)
    {
        if (!transform.GetGameObject().IsActive())
            return;
        if (const SortingGroup* group = GetActive(transform))
        {
            uint32_t order = 1;
            Number(*group, group->GetIndex(), order);
            return;
        }
        if (const auto* renderer = transform.GetGameObject().GetComponent<SpriteRenderer>())
            places[renderer] = {SortingGroup::kNoGroup, 0};
        for (const Transform& child : transform.GetChildren())
            Visit(child);
    }
    // The count is passed by reference, so it runs on through inner groups and back out again.
    void Number(const SortingGroup& group, uint32_t root, uint32_t& order)
    {
        struct Item
        {
            uint32_t key;
            const SpriteRenderer* renderer;
            const SortingGroup* group;
        };
        std::vector<Item> renderers, groups;
        Collect(group.GetTransform(), true, renderers, groups);
        // Renderers stand before groups, each in hierarchy order. The stable sort keeps that among
        // equal keys, which gives the same rule as Member::GetPlace by another way.
        renderers.insert(renderers.end(), groups.begin(), groups.end());
        std::ranges::stable_sort(renderers, {}, &Item::key);
        // A renderer takes the current number. A group takes it too and passes on the next: at 4
        // the group is 4 and its first member 5.
        for (const Item& item : renderers)
        {
            if (item.renderer)
                places[item.renderer] = {root, order++};
            else
                Number(*item.group, root, ++order);
        }
    }
    template <class Items>
    void Collect(const Transform& transform, bool isGroupItself, Items& renderers, Items& groups)
    {
        if (!transform.GetGameObject().IsActive())
            return;
        // The group's own object must not be taken for an inner group, or nothing would be
        // collected.
        const SortingGroup* group = isGroupItself ? nullptr : GetActive(transform);
        // A group that sorts at root isn't part of this one; Visit numbers it separately, from 1.
        if (group && group->GetSortAtRoot())
            return Visit(transform);
        if (group)
            return groups.push_back({group->GetSortingKey(), nullptr, group});
        if (const auto* renderer = transform.GetGameObject().GetComponent<SpriteRenderer>())
            renderers.push_back({uint32_t(renderer->GetSortingKeys(0)), renderer, nullptr});
        for (const Transform& child : transform.GetChildren())
            Collect(child, false, renderers, groups);
    }
};

TEST_F(SortingGroupTest, KeepsUpWithAnyChange)
{
    // The seed is fixed, so a failure comes back at the same step.
    std::mt19937 random(5);
    const auto pick = [&](size_t count) { return random() % count; };
    std::vector<Transform*> all;
    for (int i = 0; i < 60; ++i)
    {
        // About one object in five is a root; the others go below any earlier one, be it a group
        // or a renderer, so the hierarchy gets deep and mixed. Every third object is a group,
        // which makes 20 groups and 40 renderers. Only four different orders are used, so ties are
        // frequent.
        Transform* parent = all.empty() || pick(5) == 0 ? nullptr : all[pick(all.size())];
        Component& component =
            i % 3 ? static_cast<Component&>(AddRenderer(parent, int16_t(pick(4)))) : AddGroup(parent, int32_t(pick(4)));
        all.push_back(TransformOf(component));
    }
    for (int step = 0; step < 400; ++step)
    {
        Transform& transform = *all[pick(all.size())];
        GameObject& object = transform.GetGameObject();
        auto* group = object.GetComponent<SortingGroup>();
        auto* renderer = object.GetComponent<SpriteRenderer>();
        switch (pick(5))
        {
        case 0:
        {
            Transform* parent = all[pick(all.size())];
            // An object can't go below itself or its own descendants. When the new parent is one
            // of these, the object becomes a root instead.
            bool isBelow = false;
            for (const Transform* above = parent; above; above = above->GetParent())
                isBelow |= above == &transform;
            transform.SetParent(isBelow ? nullptr : parent);
            break;
        }
        case 1:
            object.SetActive(!object.IsSelfActive());
            break;
        case 2:
            group ? group->SetEnabled(!group->GetEnabled()) : renderer->SetEnabled(!renderer->GetEnabled());
            break;
        case 3:
            group ? group->SetSortingOrder(int32_t(pick(4))) : renderer->SetSortingOrder(int16_t(pick(4)));
            break;
        default:
            if (group)
                group->SetSortAtRoot(!group->GetSortAtRoot());
        }
        // Checks run at steps 0, 3, 6 and so on, so up to three changes meet in one update.
        if (step % 3 != 0)
            continue; // changes come together
        GetSortingGroupManager().Update();
        Model model;
        for (const Transform* root : all)
            if (!root->GetParent())
                model.Visit(*root);
        // Those that are not seen may leave gaps.
        std::map<std::pair<uint32_t, uint32_t>, const Renderer*> inOrder;
        for (const auto& [each, place] : model.places)
        {
            // A renderer that isn't in the scene may hold an old index or number, so it is not
            // compared.
            if (!each->IsInScene())
                continue;
            ASSERT_EQ(each->GetSortingGroupID(0), place.first) << "step " << step;
            if (place.first != SortingGroup::kNoGroup)
                inOrder[place] = each;
        }
        // Orders start at 1, so the first real place is greater than this even in group 0.
        std::pair<uint32_t, uint32_t> last = {0, 0};
        for (const auto& [place, each] : inOrder)
        {
            // The index must match the model exactly, but the order only has to rise in the
            // model's sequence: real numbers 1, 3, 4 pass where the model has 1, 2, 3. With the
            // index in front, the order may start again in the next group.
            const std::pair<uint32_t, uint32_t> real = {place.first, each->GetSortingGroupOrder(0)};
            ASSERT_LT(last, real) << "step " << step;
            last = real;
        }
    }
}
} // namespace
