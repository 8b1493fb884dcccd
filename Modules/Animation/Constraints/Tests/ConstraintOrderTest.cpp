#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Modules/Animation/Constraints/PositionConstraint.h"
#include "Modules/Animation/Constraints/ScaleConstraint.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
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
    /// Adds a constraint of a class that the game object doesn't have yet.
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
    EXPECT_EQ(chain[0]->GetTransform().GetPosition(), Vector3f(5, 0, 0));
}

/// The order that is kept from frame to frame is the same as one that has just been found.
TEST_F(ConstraintOrderTest, EveryChangeCounts)
{
    std::mt19937 random(8);
    std::vector<Transform*> transforms;
    std::vector<PPtr<IConstraint>> constraints;
    const auto pickTransform = [&] { return transforms[random() % transforms.size()]; };
    const auto pickVector = [&] { return Vector3f(float(random() % 9), float(random() % 9), float(random() % 9)); };
    const auto addTransform = [&] { transforms.push_back(MakeGameObject("", pickVector()).GetTransform()); };
    const auto addConstraint = [&]
    {
        GameObject& host = pickTransform()->GetGameObject();
        if (host.GetComponent<ParentConstraint>())
            return;
        IConstraint& constraint = AddConstraint(host);
        constraint.AddSource({pickTransform(), 1});
        constraint.SetActive(true);
        constraints.emplace_back(&constraint);
    };
    for (int i = 0; i < 12; ++i)
        addTransform();
    for (int i = 0; i < 8; ++i)
        addConstraint();

    const auto changeSomething = [&]
    {
        IConstraint* constraint = constraints[random() % constraints.size()];
        const uint32_t kind = random() % 12;
        if (kind == 0)
            return addTransform();
        if (kind == 1)
            return addConstraint();
        if (kind == 2)
            return void(pickTransform()->SetParent(random() % 3 ? pickTransform() : nullptr));
        if (kind == 3)
            return pickTransform()->GetGameObject().SetActive(random() % 4);
        if (kind == 4 && transforms.size() > 8)
        {
            Transform* doomed = pickTransform();
            std::erase_if(transforms, [&](Transform* transform) { return transform->IsChildOf(*doomed); });
            return DestroyObjectImmediate(&doomed->GetGameObject());
        }
        if (!constraint)
            return;
        switch (kind)
        {
        case 5:
            return void(constraint->AddSource({pickTransform(), float(random() % 3)}));
        case 6:
            return constraint->RemoveSource(int32_t(random() % 3));
        case 7:
            return constraint->SetSource(0, {pickTransform(), float(random() % 3)});
        case 8:
            return constraint->SetActive(random() % 4);
        case 9:
            return constraint->SetEnabled(random() % 4);
        case 10:
            return constraint->SetWeight(float(random() % 3) / 2);
        default:
            if (auto* position = dynamic_object_cast<PositionConstraint>(constraint))
                position->SetOffset(pickVector());
        }
    };
    const auto update = [&](const std::vector<Vector3f>& start)
    {
        for (size_t i = 0; i < transforms.size(); ++i)
        {
            transforms[i]->SetLocalPositionAndRotation(start[i], Quaternionf::kIdentity);
            transforms[i]->SetLocalScale(Vector3f::kOne);
        }
        ConstraintManager::Get().Update();
        std::vector<Vector3f> positions;
        for (const Transform* transform : transforms)
            positions.push_back(transform->GetLocalPosition());
        return positions;
    };
    for (int frame = 0; frame < 2000; ++frame)
    {
        if (transforms.empty())
            addTransform();
        changeSomething();
        std::vector<Vector3f> start;
        for (size_t i = 0; i < transforms.size(); ++i)
            start.push_back(pickVector());
        const std::vector<Vector3f> kept = update(start);
        ConstraintManager::Get().ForgetOrder();
        ASSERT_EQ(kept, update(start)) << "frame " << frame;
    }
}
