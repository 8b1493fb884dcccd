/*
 * Times both directions of the conversion between muscle values and skeleton poses. A figure with
 * 64 random poses supplies the input. One benchmark turns a pose into a skeleton and corrects its
 * twist in each round; the other prepares 16 such skeletons before the clock runs and then only
 * reads them back.
 */
#include "Modules/Animation/Retargeting/HumanRetargeting.h"
#include "Modules/Animation/Retargeting/Tests/Figure.h"

#include <benchmark/benchmark.h>
#include <vector>

// A human moves all its joints: between its muscles and the 26 nodes of its skeleton.

namespace
{
struct Dancer : Figure
{
    Dancer() : Figure(1.5F, 7)
    {
        // The fixed seed of random gives every Dancer the same poses, so both benchmarks start
        // from equal input.
        std::uniform_real_distribution<float> muscle(-0.9F, 0.9F);
        for (HumanPose& pose : poses)
            for (float& value : pose.m_DoFArray)
                value = muscle(random);
    }
    // Wraps round: after poses[63] comes poses[0] again.
    const HumanPose& Next() { return poses[step++ % std::size(poses)]; }

    std::mt19937 random{5};
    HumanPose poses[64];
    size_t step = 0;
};
} // namespace

static void Humans_PoseToSkeleton(benchmark::State& state)
{
    Dancer dancer;
    HumanPose placed;
    SkeletonPose &local = *dancer.MakePose(), &global = *dancer.MakePose();
    for (auto _ : state)
    {
        HumanPoseToSkeletonPose(*dancer.human, dancer.Next(), nullptr, {}, placed, local, global, true);
        HumanFixTwist(*dancer.human, local);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Humans_PoseToSkeleton);

static void Humans_SkeletonToPose(benchmark::State& state)
{
    Dancer dancer;
    std::vector<const SkeletonPose*> skeletonPoses;
    HumanPose pose;
    SkeletonPose &global = *dancer.MakePose(), &global2 = *dancer.MakePose(), &scratch = *dancer.MakePose();
    for (size_t i = 0; i < 16; ++i)
    {
        // A new pose each time, as skeletonPoses keeps its address; global is passed again and
        // again.
        SkeletonPose& local = *dancer.MakePose();
        HumanPoseToSkeletonPose(*dancer.human, dancer.Next(), nullptr, {}, pose, local, global, true);
        HumanFixTwist(*dancer.human, local);
        skeletonPoses.push_back(&local);
    }
    size_t step = 0;
    for (auto _ : state)
    {
        HumanPoseFromSkeletonPose(*dancer.human, *skeletonPoses[step++ % skeletonPoses.size()], pose,
                                  {global, global2, scratch});
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Humans_SkeletonToPose);
