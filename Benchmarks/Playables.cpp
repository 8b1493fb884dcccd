/*
 * Times one frame of a playing graph of 10,000 playables in a tree, once with an output that
 * registers nothing to process and once with a script output. The graph is built and runs three
 * frames before the timed loop, in which time advances, the director samples it and the update
 * phase runs. A TBB flow graph of the same form, whose nodes just add to a number, serves as a
 * comparison.
 */
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/GameObjectSystem.h"

#include <benchmark/benchmark.h>
#include <oneapi/tbb/flow_graph.h>

#include <memory>
#include <vector>

// What a frame does to a tree of playables that play, ten below each.

static constexpr int kPlayableCount = 10000;

/// Has nothing processed.
struct QuietOutput : PlayableOutput
{
    explicit QuietOutput(PlayableGraph& graph) : PlayableOutput(graph, kPlayableScript) {}
    void RegisterEvaluation(dynamic_array<ProcessEntry>&) override {}
    void OnTopologyChanged() override {}
};

template <class Output>
static void Playables(benchmark::State& state)
{
    const GameObjectSystem objects;
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    std::vector<Playable*> playables;
    for (int i = 0; i < kPlayableCount; ++i)
    {
        playables.push_back(&graph.CreatePlayable<Playable>(kPlayableScript));
        // The parent is (i - 1) / 10: playables 1 to 10 hang below 0, and 25 below 2. The last,
        // 9999, is reached through 9, 99 and 999.
        if (i > 0)
            Playable::Connect(playables[i], playables[(i - 1) / 10], 0, -1);
    }
    graph.CreateOutput<Output>().SetSourcePlayable(playables[0], 0);
    graph.SetTimeUpdateMode(kGameTime);
    graph.Play();
    const auto runFrame = []
    {
        GetTimeManager().Update(0);
        GetDirectorManager().SampleTime();
        GetDirectorManager().RunPhase(kDirectorUpdate);
    };
    for (int i = 0; i < 3; ++i)
        runFrame(); // time begins
    for (auto _ : state)
        runFrame();
    // The last playable is on the deepest level, so its time shows that frames reached the bottom
    // of the tree.
    if (!(playables.back()->GetTime() > 0))
        state.SkipWithError("the last one stands");
    state.SetItemsProcessed(state.iterations() * kPlayableCount);
}
BENCHMARK(Playables<QuietOutput>)->Name("Playables_Prepare");
BENCHMARK(Playables<ScriptPlayableOutput>)->Name("Playables_PrepareAndProcess");

static void Playables_Prepare_TBBFlowGraph(benchmark::State& state)
{
    using Node = oneapi::tbb::flow::continue_node<oneapi::tbb::flow::continue_msg>;
    oneapi::tbb::flow::graph graph;
    std::vector<double> times(kPlayableCount);
    std::vector<std::unique_ptr<Node>> nodes;
    for (int i = 0; i < kPlayableCount; ++i)
    {
        // The node keeps a reference into times, which has its full size from the start and never
        // grows. Nodes are held by pointer so that their edges stay valid while the vector grows.
        nodes.push_back(std::make_unique<Node>(graph, [&time = times[i]](const auto&) { time += 0.01; }));
        if (i > 0)
            oneapi::tbb::flow::make_edge(*nodes[(i - 1) / 10], *nodes[i]);
    }
    for (auto _ : state)
    {
        // The root has no predecessor, so one message starts it; each other node runs once its
        // parent has finished.
        nodes[0]->try_put({});
        graph.wait_for_all();
    }
    state.SetItemsProcessed(state.iterations() * kPlayableCount);
}
BENCHMARK(Playables_Prepare_TBBFlowGraph);
