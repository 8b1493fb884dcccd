#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Animator/Tests/StoryFigure.h"
#include "Modules/Animation/Playables/AnimationLayerMixerPlayable.h"
#include "Modules/Animation/Playables/AnimationMixerPlayable.h"

#include <gtest/gtest.h>

namespace
{
constexpr int kClipCount = 4, kNodeCount = 8, kPortCount = 3;

/// A figure that a graph of clips and mixers moves.
struct Puppet : StoryFigure
{
    explicit Puppet(DirectorUpdateMode mode) : animator(AnimatorSystem::Add<Animator>(root))
    {
        graph.SetTimeUpdateMode(mode);
        graph.Play();
        output.SetTarget(&animator);
    }
    ~Puppet() { graph.Destroy(); }

    Animator& animator;
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    AnimationPlayableOutput& output = graph.CreateOutput<AnimationPlayableOutput>();
};

/// Rewires a graph while it plays. The first node is a mixer at its root.
class Wiring
{
public:
    explicit Wiring(ToldStory& story)
    {
        for (AnimationClip*& clip : m_Clips)
        {
            clip = CreateEngineObject<AnimationClip>();
            AddStoryCurves(*clip, story, true);
            clip->GenerateMuscleClip();
        }
        for (int i = 0; i < kNodeCount; ++i)
            m_Nodes[i] = &Make(i < 2 ? kClipCount + i : i);
        puppet.output.SetSourcePlayable(m_Nodes[0], 0);
    }
    ~Wiring()
    {
        for (AnimationClip* clip : m_Clips)
            DestroyObjectImmediate(clip);
    }

    void Change(ToldStory& story);

    Puppet puppet{kGameTime};

private:
    /// A clip's playable, or one of the mixers.
    AnimationPlayable& Make(int kind) const
    {
        if (kind % 6 < kClipCount)
            return AnimatorSystem::MakePlayable(puppet.graph, *m_Clips[kind % 6]);
        AnimationPlayable& mixer =
            kind % 2 ? static_cast<AnimationPlayable&>(puppet.graph.CreatePlayable<AnimationLayerMixerPlayable>())
                     : puppet.graph.CreatePlayable<AnimationMixerPlayable>();
        mixer.SetInputCount(kPortCount);
        return mixer;
    }

    AnimationClip* m_Clips[kClipCount];
    AnimationPlayable* m_Nodes[kNodeCount];
};

void Wiring::Change(ToldStory& story)
{
    const int index = story.Pick(kNodeCount), port = story.Pick(kPortCount), choice = story.Pick(1000);
    AnimationPlayable& node = *m_Nodes[index];
    switch (story.Pick(9))
    {
    case 0:
    case 1:
    case 2:
    {
        const int source = index + 1 + choice % kNodeCount; // never round in a circle
        if (source >= kNodeCount || !node.GetInputCount() || node.GetInput(port) || m_Nodes[source]->GetOutput(0))
            return;
        story.Tell("%d feeds port %d of %d", source, port, index);
        Playable::Connect(m_Nodes[source], &node, 0, port);
        node.SetInputWeight(port, 0.25F * float(choice % 6));
        return;
    }
    case 3:
        if (!node.GetInputCount())
            return;
        story.Tell("port %d of %d is emptied", port, index);
        return node.DisconnectInput(port);
    case 4:
        story.Tell("port %d of %d weighs %g", port, index, 0.25F * float(choice % 5));
        return node.SetInputWeight(port, 0.25F * float(choice % 5));
    case 5:
        story.Tell("%d runs at %g", index, 0.5F * float(choice % 5) - 0.5F);
        return node.SetSpeed(0.5F * float(choice % 5) - 0.5F);
    case 6:
        story.Tell("%d is at %g", index, 0.13F * float(choice % 9));
        return node.SetTime(0.13F * float(choice % 9));
    case 7:
        story.Tell("%d %s", index, choice % 2 ? "plays" : "pauses");
        return choice % 2 ? node.Play() : node.Pause();
    case 8:
        if (index == 0)
            return;
        puppet.graph.DestroyPlayable(node);
        m_Nodes[index] = &Make(choice);
        story.Tell("%d is replaced by a %s", index, m_Nodes[index]->GetInputCount() ? "mixer" : "clip");
    }
}

/// Copies a playable into a graph that stands still.
AnimationPlayable& Copy(const AnimationPlayable& source, PlayableGraph& graph)
{
    AnimationPlayable* copy;
    if (const auto* clip = dynamic_cast<const AnimationClipPlayable*>(&source))
        copy = &AnimatorSystem::MakePlayable(graph, *clip->GetClip());
    else if (dynamic_cast<const AnimationLayerMixerPlayable*>(&source))
        copy = &graph.CreatePlayable<AnimationLayerMixerPlayable>();
    else
        copy = &graph.CreatePlayable<AnimationMixerPlayable>();
    copy->SetTime(source.GetTime());
    copy->SetInputCount(source.GetInputCount());
    for (int32_t i = 0; i < source.GetInputCount(); ++i)
    {
        if (const Playable* input = source.GetInput(i))
            Playable::Connect(&Copy(static_cast<const AnimationPlayable&>(*input), graph), copy, 0, i);
        copy->SetInputWeight(i, source.GetInputWeight(i));
    }
    return *copy;
}

struct GraphStoryTest : testing::Test, AnimatorSystem
{
};
} // namespace

TEST_F(GraphStoryTest, RewiredGraphsShowWhatNewOnesShow)
{
    TellStories(
        {.count = 300, .length = 25},
        [](ToldStory& story) -> std::string
        {
            if (!story.NextStep())
                return "";
            Wiring wiring(story);
            while (story.NextStep())
            {
                wiring.Change(story);
                if (story.Pick(3) == 0)
                    continue; // another change in the same frame
                RunFrame();
                const Puppet fresh(kManual);
                fresh.output.SetSourcePlayable(
                    &Copy(static_cast<AnimationPlayable&>(*wiring.puppet.output.GetSourcePlayable()), fresh.graph), 0);
                GetDirectorManager().EvaluateNow(fresh.graph, 0);
                const std::string difference = StoryPose(fresh).Compare(StoryPose(wiring.puppet));
                if (!difference.empty())
                    return difference;
            }
            return "";
        });
}
