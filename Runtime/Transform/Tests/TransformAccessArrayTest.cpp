#include "Runtime/Transform/TransformAccessArray.h"

#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Jobs/JobRanges.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/Tests/TransformSystem.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <vector>

namespace
{
struct TransformAccessArrayTest : testing::Test, TransformSystem
{
    static std::vector<Transform*> List(const TransformAccessArray& array)
    {
        std::vector<Transform*> transforms;
        for (uint32_t i = 0; i < array.GetLength(); ++i)
            transforms.push_back(array.GetTransform(i));
        return transforms;
    }

    /// Every transform is in one group, and every hierarchy too.
    static void CheckGroups(TransformAccessArray& array)
    {
        array.UpdateSortedGroups();
        std::vector<uint32_t> ends(2 * array.GetGroupCount());
        JobRanges ranges;
        array.FillJobRanges(ranges, ends.data());
        std::set<const TransformHierarchy*> seen;
        std::multiset<Transform*> grouped, expected;
        for (uint32_t group = 0; group < array.GetGroupCount(); ++group)
        {
            std::set<const TransformHierarchy*> hierarchies;
            for (uint32_t i = ends[2 * group]; i < ends[2 * group + 1]; ++i)
            {
                const TransformAccess& access = array.GetSortedTransformAccess()[i];
                hierarchies.insert(access.hierarchy);
                grouped.insert(access.hierarchy->transformPointers[access.index]);
                ASSERT_EQ(grouped.count(array.GetTransform(array.GetSortedToUserIndex()[i])) > 0, true);
            }
            for (const TransformHierarchy* hierarchy : hierarchies)
                ASSERT_TRUE(seen.insert(hierarchy).second);
        }
        for (Transform* transform : List(array))
            if (transform)
                expected.insert(transform);
        ASSERT_EQ(grouped, expected);
    }
};
} // namespace

TEST_F(TransformAccessArrayTest, FollowsItsTransforms)
{
    std::mt19937 random(2);
    TransformAccessArray array(0, 3);
    std::vector<Transform*> model, all;
    for (int step = 0; step < 2000; ++step)
    {
        if (all.size() < 40)
            all.push_back(&Add());
        Transform* transform = all[random() % all.size()];
        Transform* other = all[random() % all.size()];
        const uint32_t index = model.empty() ? 0 : uint32_t(random() % model.size());
        switch (random() % 8)
        {
        case 0:
        case 1:
            array.Add(transform);
            model.push_back(transform);
            break;
        case 2:
            if (model.empty())
                break;
            array.RemoveAtSwapBack(index);
            model[index] = model.back();
            model.pop_back();
            break;
        case 3:
            if (model.empty())
                break;
            array.SetTransform(index, other);
            model[index] = other;
            break;
        case 4:
            if (step % 16 != 0)
                break;
            model.assign(all.begin(), all.begin() + random() % all.size());
            array.SetTransforms(model.data(), uint32_t(model.size()));
            break;
        case 5:
        {
            if (step % 4 != 0)
                break;
            std::erase_if(all,
                          [&](Transform* t)
                          {
                              const bool isDestroyed = t->IsChildOf(*transform);
                              if (isDestroyed)
                                  std::ranges::replace(model, t, nullptr);
                              return isDestroyed;
                          });
            DestroyObjectImmediate(transform->GetGameObjectPtr());
            break;
        }
        default:
            transform->SetParent(random() % 4 ? other : nullptr);
        }
        ASSERT_EQ(List(array), model) << "step " << step;
        ASSERT_NO_FATAL_FAILURE(CheckGroups(array)) << "step " << step;
    }
}

TEST_F(TransformAccessArrayTest, HasNothingForJobsOnceItIsEmptied)
{
    TransformAccessArray array(0, 1);
    array.Add(&Add());
    array.UpdateSortedGroups();
    array.SetTransforms(nullptr, 0);
    array.UpdateSortedGroups();
    EXPECT_EQ(array.GetGroupCount(), 0u);
}

TEST_F(TransformAccessArrayTest, NeverDividesAHierarchy)
{
    TransformAccessArray array(100, 4);
    for (const int count : {60, 30, 10})
    {
        Transform& root = Add();
        array.Add(&root);
        for (int i = 1; i < count; ++i)
            array.Add(&Add("", &root));
    }
    array.UpdateSortedGroups();
    EXPECT_GE(array.GetGroupCount(), 2u); // by their addresses, two may share one

    // The transform may also be replaced by one of another class.
    GameObject& gameObject = array.GetTransform(99)->GetGameObject();
    gameObject.AddComponentInternal(&RectTransform::GetClassType(), nullptr, nullptr);
    EXPECT_EQ(array.GetTransform(99), gameObject.GetTransform());
    DestroyObjectImmediate(&gameObject);
    EXPECT_EQ(array.GetTransform(99), nullptr);

    TransformAccessArray empty(0, 0);
    empty.UpdateSortedGroups();
    EXPECT_EQ(empty.GetGroupCount(), 0u);
}
