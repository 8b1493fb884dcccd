/*
 * Compares what it costs to run 1000 nodes in the engine's DSPGraph and in oneTBB's flow graph.
 * The first graph is recorded through a command block and then mixed again and again on a thread
 * of its own, in jobs or synchronously. The second consists of ten chains of tiny bodies, started
 * by a broadcast node and awaited as a whole.
 */
#include "Modules/DSPGraph/DSPGraphRegistry.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Tests/Support/ObjectSystem.h"

#include <benchmark/benchmark.h>
#include <memory>
#include <oneapi/tbb/flow_graph.h>
#include <thread>
#include <vector>

// What a mix costs besides the kernels: nodes that do nothing, in ten rows that meet at the end.

static constexpr int kRows = 10, kNodesInRow = 100;

static void DSPGraph_Nodes(benchmark::State& state)
{
    const ObjectSystem objects;
    InitializeJobSystem();
    constexpr DSPPort kMono = {1, 0};
    constexpr uint32_t kFrames = 64;
    const DSPHandle handle = CreateDSPGraph({kMono, kFrames, 48000, false});
    DSPGraph& graph = *ResolveGraph(handle);
    const DSPHandle block = graph.CreateCommandBlock();
    for (int row = 0; row < kRows; ++row)
    {
        DSPHandle previous;
        // One step more than there are nodes: at i = 100 the root takes the node's place, so that
        // the end of the row is connected to it. A row thus has 99 connections within itself and
        // one to the root.
        for (int i = 0; i <= kNodesInRow; ++i)
        {
            const DSPHandle node =
                i == kNodesInRow ? graph.GetRoot() : graph.CreateNode(block, nullptr, nullptr, {}, {});
            // Ports are recorded before the connection that uses them.
            if (i < kNodesInRow)
                for (const bool isInput : {true, false})
                    graph.Record(block, DSPCommands::AddPort{node, kMono, isInput});
            if (i > 0)
                graph.Record(block, DSPCommands::Connect{graph.CreateHandle(), previous, 0, node, 0});
            previous = node;
        }
    }
    graph.CompleteCommandBlock(block);
    float samples[kFrames];
    std::thread mixer(
        [&]
        {
            // The state is iterated on this thread alone. The benchmark's own thread waits in
            // join, so the graph is not disposed of while it is being mixed.
            for (auto _ : state)
            {
                graph.BeginMix(kFrames, uint32_t(state.range(0)));
                graph.ReadMix(samples, kFrames);
            }
        });
    mixer.join();
    state.SetItemsProcessed(state.iterations() * kRows * kNodesInRow);
    DisposeDSPGraph(handle);
    ShutdownJobSystem();
    DestroyJobSystem();
}
BENCHMARK(DSPGraph_Nodes)->ArgName("mode")->Arg(DSPGraph::kJobified)->Arg(DSPGraph::kSynchronous)->UseRealTime();

static void DSPGraph_Nodes_TBBFlowGraph(benchmark::State& state)
{
    using Node = oneapi::tbb::flow::continue_node<oneapi::tbb::flow::continue_msg>;
    oneapi::tbb::flow::graph graph;
    // Sized once, since the nodes keep references to its elements.
    std::vector<float> samples(kRows * kNodesInRow);
    oneapi::tbb::flow::broadcast_node<oneapi::tbb::flow::continue_msg> start(graph);
    std::vector<std::unique_ptr<Node>> nodes;
    for (float& sample : samples)
    {
        nodes.push_back(std::make_unique<Node>(graph, [&sample](const auto&) { sample += 1; }));
        // The new node's index is size - 1. Nodes 0, 100, 200 and so on begin a row and follow the
        // broadcast node; the others follow the node before them.
        if ((nodes.size() - 1) % kNodesInRow)
            oneapi::tbb::flow::make_edge(**(nodes.end() - 2), *nodes.back());
        else
            oneapi::tbb::flow::make_edge(start, *nodes.back());
    }
    for (auto _ : state)
    {
        start.try_put({});
        graph.wait_for_all();
    }
    state.SetItemsProcessed(state.iterations() * int64_t(samples.size()));
}
BENCHMARK(DSPGraph_Nodes_TBBFlowGraph)->UseRealTime();
