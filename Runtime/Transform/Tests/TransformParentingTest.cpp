#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Transform/Tests/Meddler.h"
#include "Runtime/Transform/Tests/TransformSystem.h"

#include <gtest/gtest.h>
#include <random>
#include <unordered_map>
#include <utility>
#include <vector>

namespace
{
struct TransformParentingTest : testing::Test, TransformSystem
{
    CapturedLog log;
};

/// The simplest tree there is.
struct Model
{
    struct Node
    {
        Transform* parent = nullptr;
        std::vector<Transform*> children;
        float x = 0;
    };
    std::unordered_map<Transform*, Node> nodes;

    void Detach(Transform* transform)
    {
        if (Transform* parent = nodes[transform].parent)
            std::erase(nodes[parent].children, transform);
        nodes[transform].parent = nullptr;
    }
    void Attach(Transform* transform, Transform* parent, size_t index)
    {
        std::vector<Transform*>& siblings = nodes[parent].children;
        siblings.insert(siblings.begin() + index, transform);
        nodes[transform].parent = parent;
    }
    bool IsBelow(Transform* transform, Transform* ancestor)
    {
        while (transform && transform != ancestor)
            transform = nodes[transform].parent;
        return transform;
    }
    void Remove(Transform* transform)
    {
        for (Transform* child : std::vector<Transform*>(nodes[transform].children))
            Remove(child);
        Detach(transform);
        nodes.erase(transform);
    }
    void ListSubtree(Transform* transform, std::vector<Transform*>& list)
    {
        list.push_back(transform);
        for (Transform* child : nodes[transform].children)
            ListSubtree(child, list);
    }

    void AddClone(Transform* source, Transform* clone, std::vector<Transform*>& all)
    {
        all.push_back(clone);
        nodes[clone].x = nodes[source].x;
        for (size_t i = 0; i < nodes[source].children.size(); ++i)
        {
            ASSERT_LT(i, clone->GetChildCount());
            AddClone(nodes[source].children[i], &clone->GetChild(uint32_t(i)), all);
            Attach(&clone->GetChild(uint32_t(i)), clone, i);
        }
    }

    /// Compares everything that a hierarchy promises.
    void Check(uint32_t rootCount)
    {
        uint32_t roots = 0;
        for (auto& [root, node] : nodes)
        {
            if (node.parent)
                continue;
            ++roots;
            ASSERT_EQ(root->GetParent(), nullptr);
            std::vector<Transform*> expected;
            ListSubtree(root, expected);
            const TransformHierarchy& hierarchy = *root->GetTransformAccess().hierarchy;
            std::vector<bool> used(hierarchy.capacity);
            uint32_t slot = 0, previous = TransformHierarchy::kNoIndex;
            for (Transform* transform : expected)
            {
                ASSERT_LT(slot, hierarchy.capacity);
                ASSERT_EQ(hierarchy.transformPointers[slot], transform);
                ASSERT_EQ(transform->GetTransformAccessUnsynced().hierarchy, &hierarchy);
                ASSERT_EQ(transform->GetTransformAccessUnsynced().index, slot);
                ASSERT_EQ(hierarchy.prevIndex[slot], previous);
                Transform* parent = nodes[transform].parent;
                ASSERT_EQ(transform->GetParent(), parent);
                ASSERT_EQ(hierarchy.parentIndices[slot],
                          parent ? parent->GetTransformAccessUnsynced().index : TransformHierarchy::kNoIndex);
                ASSERT_EQ(hierarchy.localTransforms[slot].position[0], nodes[transform].x);
                used[slot] = true;
                previous = slot;
                slot = hierarchy.nextIndex[slot];
            }
            ASSERT_EQ(slot, TransformHierarchy::kNoIndex);
            std::vector<uint32_t> deepCounts(hierarchy.capacity);
            for (; previous != TransformHierarchy::kNoIndex; previous = hierarchy.prevIndex[previous])
            {
                ASSERT_EQ(hierarchy.deepChildCount[previous], ++deepCounts[previous]);
                if (previous != 0)
                    deepCounts[hierarchy.parentIndices[previous]] += deepCounts[previous];
            }
            previous = TransformHierarchy::kNoIndex;
            for (slot = hierarchy.firstFree; slot != TransformHierarchy::kNoIndex; slot = hierarchy.nextIndex[slot])
            {
                ASSERT_FALSE(used[slot]);
                ASSERT_EQ(hierarchy.prevIndex[slot], previous);
                ASSERT_EQ(hierarchy.changedMask[slot], 0);
                used[slot] = true;
                previous = slot;
            }
            ASSERT_EQ(std::ranges::count(used, false), 0);
        }
        ASSERT_EQ(roots, rootCount);
    }
};
} // namespace

TEST_F(TransformParentingTest, StaysEqualToANaiveTree)
{
    std::mt19937 random(3);
    const auto below = [&](size_t count) { return count == 0 ? 0 : random() % count; };
    Model model;
    std::vector<Transform*> all;
    for (int step = 0; step < 3000; ++step)
    {
        if (all.size() < 200)
        {
            Transform& added = Add();
            model.nodes[&added].x = float(step);
            added.SetLocalPosition(Vector3f(float(step), 0, 0));
            all.push_back(&added);
        }
        Transform* transform = all[below(all.size())];
        Transform* other = all[below(all.size())];
        switch (below(8))
        {
        case 0:
        {
            const int32_t index = int32_t(below(12)) - 2;
            transform->SetSiblingIndex(index);
            if (Transform* parent = model.nodes[transform].parent)
            {
                model.Detach(transform);
                model.Attach(transform, parent, std::min<size_t>(uint32_t(index), model.nodes[parent].children.size()));
            }
            break;
        }
        case 1:
            ASSERT_TRUE(transform->SetParent(nullptr, Transform::kKeepLocalPose));
            model.Detach(transform);
            break;
        case 2:
            transform->SetHierarchyCapacity(transform->GetHierarchyCount() + uint32_t(below(20)));
            break;
        case 3:
            if (step % 8 == 0)
            {
                DestroyObjectImmediate(transform->GetGameObjectPtr());
                model.Remove(transform);
                std::erase_if(all, [&](Transform* t) { return !model.nodes.contains(t); });
            }
            else if (all.size() < 200)
            {
                Object* clone =
                    step % 2 ? CloneObject(*transform) : InstantiateObjectWithParent(*transform, *other, false);
                model.AddClone(transform, static_cast<Transform*>(clone), all);
                if (step % 2 == 0)
                    model.Attach(static_cast<Transform*>(clone), other, model.nodes[other].children.size());
            }
            break;
        default:
            ASSERT_EQ(transform->SetParent(other, Transform::kKeepLocalPose), !model.IsBelow(other, transform));
            if (!model.IsBelow(other, transform) && model.nodes[transform].parent != other)
            {
                model.Detach(transform);
                model.Attach(transform, other, model.nodes[other].children.size());
            }
        }
        ASSERT_NO_FATAL_FAILURE(model.Check(scene.GetRootCount())) << "step " << step;
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TransformParentingTest, HoldsManyTransforms)
{
    constexpr uint32_t kCount = 100000;
    std::mt19937 random(4);
    Model model;
    std::vector<Transform*> all;
    for (uint32_t i = 0; i < kCount; ++i)
    {
        Transform* parent = all.empty() ? nullptr : all[random() % all.size()];
        all.push_back(&Add("", parent));
        model.nodes[all.back()];
        if (parent)
            model.Attach(all.back(), parent, model.nodes[parent].children.size());
    }
    for (int i = 0; i < 2000; ++i)
    {
        Transform* transform = all[random() % kCount];
        Transform* parent = all[random() % kCount];
        if (!transform->SetParent(parent, Transform::kKeepLocalPose) || model.nodes[transform].parent == parent)
            continue;
        model.Detach(transform);
        model.Attach(transform, parent, model.nodes[parent].children.size());
    }
    model.Check(1);
}

TEST_F(TransformParentingTest, RefusesWhatCannotBe)
{
    Transform& root = Add("root");
    Transform& child = Add("child", &root);
    EXPECT_TRUE(child.SetParent(&root));
    EXPECT_FALSE(root.SetParent(&child)); // without a word
    EXPECT_FALSE(root.SetParent(&root));
    child.MoveAfterSibling(&root);
    EXPECT_EQ(log.TakeText(), "");

    Transform& bare = *MakeObject<Transform>();
    bare.Reset();
    EXPECT_FALSE(child.SetParent(&bare));
    EXPECT_EQ(log.TakeText(), "Cannot set Transform parent during initialization or destruction.\n");
    EXPECT_EQ(child.GetParent(), &root);

    child.SetHierarchyCapacityFromScript(1);
    EXPECT_EQ(log.TakeText(), "Changing desired transform hierarchy capacity (1) to the current transform count (2)\n");
    EXPECT_EQ(root.GetHierarchyCapacity(), 2u);
}

TEST_F(TransformParentingTest, WhatComesIntoAClosedDrawerIsThereWhenItOpens)
{
    Transform& drawer = Add("drawer");
    Transform& spoon = Add("spoon");
    drawer.SetLocalScale({2, 0, 0});
    spoon.SetParent(&drawer);
    EXPECT_EQ(spoon.GetLocalScale(), Vector3f(0.5F, 1, 1));
}

TEST_F(TransformParentingTest, LivesWithScriptsThatInterfere)
{
    // Who hears of the change first, who is destroyed, and whether the change takes place.
    const struct
    {
        const MessageIdentifier& message;
        const char* destroyed;
        bool result;
    } cases[] = {{kOnBeforeTransformParentChanged, "child", false},
                 {kOnBeforeTransformParentChanged, "new parent", false},
                 {kOnBeforeTransformParentChanged, "old parent", false}, // and the child with it
                 {kOnTransformParentChanged, "child", true},
                 {kOnTransformParentChanged, "new parent", true},
                 {kOnTransformParentChanged, "old parent", true},
                 {kOnTransformChildrenChanged, "child", true},
                 {kOnTransformChildrenChanged, "new parent", true}};
    for (const auto& [message, destroyed, result] : cases)
    {
        Transform& oldParent = Add("old parent");
        Transform& newParent = Add("new parent");
        Transform& child = Add("child", &oldParent);
        for (Transform* transform : {&oldParent, &newParent, &child})
            Meddler::AddTo(*transform);
        Meddler::s_Message = &message;
        Meddler::s_Victim = &FindGameObject(destroyed);
        EXPECT_EQ(child.SetParent(&newParent), result) << message.GetName() << ", " << destroyed;
        EXPECT_EQ(Meddler::s_Victim, nullptr) << message.GetName() << ", " << destroyed;
        while (!scene.GetRoots().IsEmpty())
            DestroyObjectImmediate(scene.GetRoots().GetFirst()->GetGameObjectPtr());
    }
    EXPECT_EQ(log.GetText(), "");
}
