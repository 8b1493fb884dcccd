#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Modules/Animation/Constraints/PositionConstraint.h"
#include "Modules/Animation/Constraints/ScaleConstraint.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>

namespace
{
using Constraints = std::vector<IConstraint*>;

/// The rule as it is told, without any haste.
struct NaiveRanking
{
    explicit NaiveRanking(const Constraints& constraints) : all(constraints) {}

    static bool IsUsable(const IConstraint& c) { return c.HasWork() && c.GetGameObject().IsActive(); }
    static bool IsAbove(const Transform* above, const Transform* transform)
    {
        while (transform && transform != above)
            transform = transform->GetParent();
        return transform;
    }
    static const Transform* GetTransform(const IConstraint& c) { return c.GetGameObject().GetTransform(); }

    void Collect(const IConstraint& constraint, std::set<IConstraint*>& found) const
    {
        for (const ConstraintSource& source : constraint.GetSources())
            for (IConstraint* other : all)
                if (IsUsable(*other) && IsAbove(GetTransform(*other), source.sourceTransform) &&
                    found.insert(other).second)
                    Collect(*other, found);
    }

    std::map<const IConstraint*, int64_t> GetRanks() const
    {
        Constraints working;
        for (IConstraint* c : all)
            if (c->IsAddedToManager() && c->HasWork())
                working.push_back(c);
        std::map<const IConstraint*, int64_t> inHierarchy;
        for (size_t i = 0; i < working.size(); ++i)
        {
            const Transform* own = GetTransform(*working[i]);
            int64_t rank = 0;
            for (size_t j = i; j < working.size(); ++j)
                rank += GetTransform(*working[j]) == own;
            for (const IConstraint* other : all)
                rank += IsUsable(*other) && GetTransform(*other) != own && IsAbove(own, GetTransform(*other));
            inHierarchy[working[i]] = rank;
        }
        std::map<const IConstraint*, int64_t> ranks = inHierarchy;
        for (const IConstraint* c : working)
        {
            std::set<IConstraint*> dependencies;
            Collect(*c, dependencies);
            for (const IConstraint* other : dependencies)
                if (ranks.contains(other))
                    ranks[other] += inHierarchy[c];
        }
        return ranks;
    }

    const Constraints& all;
};

struct ConstraintOrderTest : testing::Test, AnimationSystem
{
    /// Of a class that the game object doesn't have yet.
    static IConstraint& AddConstraint(GameObject& gameObject)
    {
        if (!gameObject.GetComponent<PositionConstraint>())
            return Add<PositionConstraint>(gameObject);
        if (!gameObject.GetComponent<ScaleConstraint>())
            return Add<ScaleConstraint>(gameObject);
        return Add<ParentConstraint>(gameObject);
    }
};
} // namespace

TEST_F(ConstraintOrderTest, RanksLikeTheNaiveRule)
{
    std::mt19937 random(3);
    for (int round = 0; round < 100; ++round)
    {
        std::vector<Transform*> transforms;
        for (int i = 0; i < 12; ++i)
        {
            transforms.push_back(MakeGameObject("", Vector3f::kZero).GetTransform());
            if (i > 0 && random() % 3)
                transforms[i]->SetParent(transforms[random() % i]);
        }
        Constraints constraints;
        IntrusiveList<IConstraint> known, enabled;
        std::vector<std::unique_ptr<ListNode<IConstraint>>> nodes;
        for (int i = 0; i < 8; ++i)
        {
            GameObject* host;
            do
                host = &transforms[random() % 12]->GetGameObject();
            while (host->GetComponent<ParentConstraint>()); // it is full
            IConstraint& c = AddConstraint(*host);
            for (uint32_t sources = random() % 3; sources > 0; --sources)
                c.AddSource({transforms[random() % 12], 1});
            c.SetActive(random() % 8);
            constraints.push_back(&c);
        }
        constraints[random() % 8]->SetEnabled(false);
        transforms[random() % 12]->GetGameObject().SetActive(false);
        for (IConstraint* c : constraints)
        {
            known.PushBack(*nodes.emplace_back(std::make_unique<ListNode<IConstraint>>(c)));
            if (c->IsAddedToManager())
                enabled.PushBack(*nodes.emplace_back(std::make_unique<ListNode<IConstraint>>(c)));
        }

        dynamic_array<RankedConstraint> sorted;
        SortConstraintsByDependencies(known, enabled, sorted);
        std::map<const IConstraint*, int64_t> ranks;
        for (size_t i = 0; i < sorted.size(); ++i)
        {
            ranks[sorted[i].constraint] = sorted[i].rank;
            EXPECT_GE(sorted[i ? i - 1 : 0].rank, sorted[i].rank);
        }
        EXPECT_EQ(ranks, NaiveRanking(constraints).GetRanks());
    }
}

TEST_F(ConstraintOrderTest, ChainsFollowInOneFrame)
{
    Transform& leader = *MakeGameObject("leader", Vector3f(5, 0, 0)).GetTransform();
    std::vector<PositionConstraint*> chain;
    for (int i = 0; i < 40; ++i)
        chain.push_back(&Add<PositionConstraint>(MakeGameObject("", Vector3f::kZero)));
    for (int i = 0; i < 40; ++i) // the last one made is the first to move
    {
        chain[i]->AddSource({i == 39 ? &leader : chain[i + 1]->GetGameObject().GetTransform(), 1});
        chain[i]->SetActive(true);
    }
    ConstraintManager::Get().Update();
    EXPECT_EQ(chain[0]->GetGameObject().GetTransform()->GetPosition(), Vector3f(5, 0, 0));
}
