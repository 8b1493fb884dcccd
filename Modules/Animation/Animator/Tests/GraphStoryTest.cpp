/*
 * Plays random stories in which a running graph of clips and mixers is rewired, and checks after a
 * frame that the figure it moves stands just as one moved by a newly built graph of the same
 * shape. Wiring owns the clips, the table of nodes and the playing Puppet, and its Change makes
 * one random edit to them. Copy then rebuilds what each output plays inside a second, manual
 * Puppet, which is evaluated with a step of zero. The two poses are compared, and the first
 * difference ends the story with a description of it.
 */
#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Animator/Tests/StoryFigure.h"
#include "Modules/Animation/Playables/AnimationLayerMixerPlayable.h"
#include "Modules/Animation/Playables/AnimationMixerPlayable.h"

#include <gtest/gtest.h>

namespace
{
constexpr int kClipCount = 4, kNodeCount = 9, kPortCount = 3;

/// A figure that a graph of clips and mixers moves, by two outputs, the second over the first.
struct Puppet : StoryFigure
{
    explicit Puppet(DirectorUpdateMode mode) : animator(AnimatorSystem::Add<Animator>(root))
    {
        graph.SetTimeUpdateMode(mode);
        graph.Play();
        for (AnimationPlayableOutput* output : outputs)
            output->SetTarget(&animator);
        outputs[1]->sortingOrder = outputs[0]->sortingOrder + 1;
    }
    // Runs before the base destroys the figure, so the graph goes while the animator that its
    // outputs target still exists.
    ~Puppet() { graph.Destroy(); }

    Animator& animator;
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    // Must stay declared below the graph: members are set up in order, and these are created from
    // it.
    AnimationPlayableOutput* const outputs[2] = {&graph.CreateOutput<AnimationPlayableOutput>(),
                                                 &graph.CreateOutput<AnimationPlayableOutput>()};
};

/// Rewires a graph while it plays. The first two nodes are mixers at its roots.
class Wiring
{
public:
    explicit Wiring(ToldStory& story)
    {
        // Make reads these clips, so they have to be filled before the nodes.
        for (AnimationClip*& clip : m_Clips)
        {
            clip = CreateEngineObject<AnimationClip>();
            AddStoryCurves(*clip, story, story.Toss());
            clip->GenerateMuscleClip();
        }
        // Nodes 0, 2 and 4 become plain mixers, and 1 and 5 layer mixers; 3, 6, 7 and 8 play clips
        // 3, 0, 1 and 2.
        for (int i = 0; i < kNodeCount; ++i)
            m_Nodes[i] = &Make(i < 3 ? kClipCount + i % 2 : i);
        for (int i : {0, 1})
            puppet.outputs[i]->SetSourcePlayable(m_Nodes[i], 0);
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
        // Kinds repeat after six: 0 to 3 choose a clip, 4 a plain mixer and 5 a layer mixer. So 14
        // gives clip 2, and 11 gives layers, as 11 % 6 is 5 and 11 is odd.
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
    // All numbers are drawn before the case is known, so each change takes the same four picks
    // from the story, whatever it does with them.
    const int index = story.Pick(kNodeCount), port = story.Pick(kPortCount), choice = story.Pick(1000);
    AnimationPlayable& node = *m_Nodes[index];
    switch (story.Pick(13))
    {
    case 0:
    case 1:
    case 2:
    {
        // A source has a higher index than the node it feeds, so no chain can lead back. With
        // index 2 and choice 13 it is 2 + 1 + 4 = 7.
        const int source = index + 1 + choice % kNodeCount; // never round in a circle
        // Node 1 belongs to the second output and must not become an input. A node that already
        // feeds another is refused as well, so each node has one place in the graph and Copy meets
        // it once.
        if (source == 1 || source >= kNodeCount || !node.GetInputCount() || node.GetInput(port) ||
            m_Nodes[source]->GetOutput(0))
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
        // Speeds go from -0.5 to 1.5 in halves, so time may also run backwards or, at 0, stand
        // still.
        story.Tell("%d runs at %g", index, 0.5F * float(choice % 5) - 0.5F);
        return node.SetSpeed(0.5F * float(choice % 5) - 0.5F);
    case 6:
        story.Tell("%d is at %g", index, 0.13F * float(choice % 9));
        return node.SetTime(0.13F * float(choice % 9));
    case 7:
        story.Tell("%d %s", index, choice % 2 ? "plays" : "pauses");
        return choice % 2 ? node.Play() : node.Pause();
    case 8:
        // The outputs were given the first two nodes just once, in the constructor, so these are
        // not replaced.
        if (index < 2)
            return;
        puppet.graph.DestroyPlayable(node);
        // The new node takes over the old index, so the rule that sources have higher ones still
        // holds.
        m_Nodes[index] = &Make(choice);
        return story.Tell("%d is replaced by a %s", index, m_Nodes[index]->GetInputCount() ? "mixer" : "clip");
    case 9:
        puppet.outputs[index % 2]->SetWeight(0.25F * float(choice % 5));
        return story.Tell("output %d weighs %g", index % 2, 0.25F * float(choice % 5));
    case 10:
        if (auto* layers = dynamic_cast<AnimationLayerMixerPlayable*>(&node))
        {
            layers->SetLayerAdditive(uint32_t(port), choice % 2);
            story.Tell("port %d of %d %s", port, index, choice % 2 ? "adds" : "covers");
        }
        return;
    case 11:
        story.Tell("the animator is off and on");
        puppet.animator.SetEnabled(false);
        // One frame passes while the animator is off; without it, off and on would fall into the
        // same frame.
        AnimatorSystem::RunFrame();
        return puppet.animator.SetEnabled(true);
    case 12:
        story.Tell("the animator begins anew");
        return puppet.animator.Rebind(true);
    }
}

/// Copies a playable into a graph that stands still.
AnimationPlayable& Copy(const AnimationPlayable& source, PlayableGraph& graph)
{
    AnimationPlayable* copy;
    // The clip itself is shared by both graphs; only its playable is new.
    if (const auto* clip = dynamic_cast<const AnimationClipPlayable*>(&source))
        copy = &AnimatorSystem::MakePlayable(graph, *clip->GetClip());
    else if (const auto* layers = dynamic_cast<const AnimationLayerMixerPlayable*>(&source))
    {
        auto& copiedLayers = graph.CreatePlayable<AnimationLayerMixerPlayable>();
        // The ports come first, since the flags below are set on them by index.
        copiedLayers.SetInputCount(kPortCount);
        for (uint32_t i = 0; i < kPortCount; ++i)
            copiedLayers.SetLayerAdditive(i, layers->IsLayerAdditive(i));
        copy = &copiedLayers;
    }
    else
        copy = &graph.CreatePlayable<AnimationMixerPlayable>();
    // Speed and pausing are left out: the copy is evaluated with a step of 0, so it needs the time
    // but not how fast it runs.
    copy->SetTime(source.GetTime());
    copy->SetInputCount(source.GetInputCount());
    for (int32_t i = 0; i < source.GetInputCount(); ++i)
    {
        if (const Playable* input = source.GetInput(i))
            Playable::Connect(&Copy(static_cast<const AnimationPlayable&>(*input), graph), copy, 0, i);
        // Stands outside the check above, so an empty port hands on its weight as well.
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
            // Building the wiring takes a step of its own, so a story without steps ends before
            // anything is made.
            if (!story.NextStep())
                return "";
            Wiring wiring(story);
            while (story.NextStep())
            {
                wiring.Change(story);
                if (story.Pick(3) == 0)
                    continue; // another change in the same frame
                RunFrame();
                // Made anew for each comparison, so it carries nothing over from earlier ones. In
                // manual mode it waits for the call of EvaluateNow below.
                const Puppet fresh(kManual);
                fresh.animator.SetAllowConstantClipSamplingOptimization(false);
                for (int i : {0, 1})
                {
                    const AnimationPlayableOutput& output = *wiring.puppet.outputs[i];
                    fresh.outputs[i]->SetWeight(output.GetWeight());
                    fresh.outputs[i]->SetSourcePlayable(
                        &Copy(static_cast<AnimationPlayable&>(*output.GetSourcePlayable()), fresh.graph), 0);
                }
                GetDirectorManager().EvaluateNow(fresh.graph, 0);
                // The fresh pose is the one asked, as Compare words its own values as the expected
                // ones.
                const std::string difference = StoryPose(fresh).Compare(StoryPose(wiring.puppet));
                if (!difference.empty())
                    return difference;
            }
            return "";
        });
}
