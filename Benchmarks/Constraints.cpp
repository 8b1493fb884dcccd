/*
 * Times the update of 10,000 parent constraints, each with a leader and a follower under parents
 * of their own. The engine's version moves the leaders between rounds and then lets the constraint
 * manager update all followers. The Eigen version does only the bare arithmetic for as many pairs,
 * on one thread, as a measure of what the calculation itself costs.
 */
#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/JobThreads.h"

#include <Eigen/Geometry>
#include <benchmark/benchmark.h>
#include <vector>

// Things that follow others, each in a hierarchy of its own.

static constexpr int kConstraintCount = 10000;

static void Constraints_Update(benchmark::State& state)
{
    // The job threads come first among the bases, so they are still there while the animation
    // system is torn down.
    struct System : JobThreads, AnimationSystem
    {
        static Transform& MakeChild()
        {
            Transform& child = *MakeGameObject("", Vector3f(0, 1, 0)).GetTransform();
            child.SetParent(MakeGameObject("", Vector3f(1, 2, 3)).GetTransform());
            return child;
        }
        static ParentConstraint& AddConstraint(Transform& follower)
        {
            return Add<ParentConstraint>(follower.GetGameObject());
        }
    } system;
    std::vector<Transform*> leaders;
    for (int i = 0; i < kConstraintCount; ++i)
    {
        leaders.push_back(&System::MakeChild());
        ParentConstraint& constraint = System::AddConstraint(System::MakeChild());
        // The source has to be added before its offset can be set by index 0.
        constraint.AddSource({leaders.back(), 1});
        constraint.SetTranslationOffset(0, Vector3f(0, 0, 1));
        constraint.SetActive(true);
    }
    float x = 0;
    for (auto _ : state)
    {
        // Moving the leaders isn't measured, but it is needed: x grows in each round, so every
        // update has new positions to follow.
        state.PauseTiming();
        x += 1;
        for (Transform* leader : leaders)
            leader->SetLocalPosition(Vector3f(x, 0, 0));
        state.ResumeTiming();
        ConstraintManager::Get().Update();
    }
    state.SetItemsProcessed(state.iterations() * kConstraintCount);
}
BENCHMARK(Constraints_Update)->UseRealTime()->MeasureProcessCPUTime();

static void Constraints_Update_Eigen(benchmark::State& state)
{
    // Input and result of one constraint side by side; the loop writes only the last two.
    struct Pair
    {
        Eigen::Isometry3f leaderParent, leader, offset, followerParent;
        Eigen::Vector3f position;
        Eigen::Quaternionf rotation;
    };
    std::vector<Pair> pairs(kConstraintCount);
    for (Pair& pair : pairs)
    {
        pair.leaderParent = pair.followerParent = Eigen::Translation3f(1, 2, 3) * Eigen::Quaternionf::Identity();
        pair.leader = pair.offset = Eigen::Translation3f(0, 1, 0) * Eigen::Quaternionf::Identity();
    }
    for (auto _ : state)
    {
        for (Pair& pair : pairs)
        {
            // Down the leader's hierarchy to the wanted place in the world, then into the space of
            // the follower's parent. With the values above that is (1, 4, 3), and (0, 2, 0)
            // relative to the parent.
            const Eigen::Isometry3f wanted = pair.leaderParent * pair.leader * pair.offset;
            // For an isometry Eigen inverts by transposing the rotation, which is cheaper than a
            // general inverse.
            const Eigen::Isometry3f local = pair.followerParent.inverse() * wanted;
            pair.position = local.translation();
            pair.rotation = Eigen::Quaternionf(local.linear());
        }
        // The input never changes, so without this the compiler could compute the results once and
        // skip later rounds.
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kConstraintCount);
}
BENCHMARK(Constraints_Update_Eigen)->UseRealTime();
