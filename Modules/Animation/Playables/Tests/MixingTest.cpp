#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Playables/AnimationLayerMixerPlayable.h"

#include <array>
#include <gtest/gtest.h>
#include <optional>
#include <random>

namespace
{
constexpr int kChildCount = 3;

/// The place of each child along x, if anything sets it.
using Pose = std::array<std::optional<float>, kChildCount>;

/// Mixes as the playables are told to, number by number.
struct MixingTest : testing::Test, AnimatorSystem
{
    MixingTest()
    {
        for (int i = 0; i < kChildCount; ++i)
        {
            children[i] = &MakeChild(root, names[i]);
            children[i]->SetLocalPosition(Vector3f(defaults[i], 0, 0));
        }
    }

    float Pick(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); }
    int PickInt(int end) { return int(random() % uint32_t(end)); }

    /// A still clip of some of them.
    AnimationPlayable& MakeClipPlayable(Pose& pose)
    {
        auto* clip = CreateEngineObject<AnimationClip>();
        for (int i = 0; i < kChildCount; ++i)
        {
            if (PickInt(3) == 0)
                continue;
            pose[i] = Pick(-5, 5);
            AnimationCurveVec3 curve;
            curve.AddKey({0, Vector3f(*pose[i], 0, 0)});
            curve.AddKey({1, Vector3f(*pose[i], 0, 0)});
            clip->AddPositionCurve(curve, names[i]);
        }
        clip->GenerateMuscleClip();
        return MakePlayable(graph, *clip);
    }

    AnimationPlayable& MakeTree(int depth, Pose& pose)
    {
        const int kind = depth == 0 ? 0 : PickInt(4);
        if (kind < 2)
            return MakeClipPlayable(pose);
        const int count = 1 + PickInt(3);
        AnimationPlayable& mixer = kind == 2
                                       ? static_cast<AnimationPlayable&>(graph.CreatePlayable<AnimationMixerPlayable>())
                                       : graph.CreatePlayable<AnimationLayerMixerPlayable>();
        Pose sum;
        std::array<float, kChildCount> weights = {};
        for (int i = 0; i < count; ++i)
        {
            Pose part;
            Playable::Connect(&MakeTree(depth - 1, part), &mixer, 0, -1);
            float weight = PickInt(4) == 0 ? 0 : Pick(0, 1);
            mixer.SetInputWeight(i, weight);
            if (kind == 3 && count == 1)
                weight = 1; // goes through
            for (int j = 0; j < kChildCount; ++j)
            {
                if (!part[j] || weight == 0)
                    continue;
                if (kind == 2)
                    sum[j] = sum[j].value_or(0) + weight * *part[j];
                else
                    sum[j] = std::lerp(sum[j].value_or(defaults[j]), *part[j], weight);
                weights[j] += weight;
            }
        }
        if (kind == 2)
            for (int j = 0; j < kChildCount; ++j)
                if (sum[j] && weights[j] < 1)
                    *sum[j] += (1 - weights[j]) * defaults[j];
        pose = sum;
        return mixer;
    }

    static constexpr const char* names[kChildCount] = {"a", "b", "c"};
    static constexpr float defaults[kChildCount] = {1, 2, 3};
    std::mt19937 random{17};
    PlayableGraph& graph = MakeGraph();
    GameObject& root = MakeGameObject("puppet", Vector3f::kZero);
    Animator& puppet = Add<Animator>(root);
    Transform* children[kChildCount];
};
} // namespace

TEST_F(MixingTest, TreesShowWhatTheirWeightsSay)
{
    auto& output = graph.CreateOutput<AnimationPlayableOutput>();
    output.SetTarget(&puppet);
    for (int round = 0; round < 200; ++round)
    {
        for (int i = 0; i < kChildCount; ++i)
            children[i]->SetLocalPosition(Vector3f(defaults[i], 0, 0));
        Pose pose;
        AnimationPlayable& tree = MakeTree(3, pose);
        output.SetSourcePlayable(&tree, 0);
        RunFrame();
        for (int i = 0; i < kChildCount; ++i)
            ASSERT_NEAR(children[i]->GetLocalPosition().x, pose[i].value_or(defaults[i]), 1e-4) << round << names[i];
        graph.DestroySubgraph(tree);
    }
}
