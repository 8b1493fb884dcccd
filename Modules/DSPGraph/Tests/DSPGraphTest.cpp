/*
 * Drives a graph directly, in the place of scripts. Commands are recorded into the open block; Mix
 * completes it, mixes, reads the result and opens the next block, so that a test sees the effect
 * of its commands in the very next mix. Released nodes get their last call in Update. Kernels are
 * plain functions of the test, reached through job types with a ready entry point. Random graphs
 * are compared with a simple model, while other tests check exact samples, calls and log texts, up
 * to those for streams and output hooks.
 */
#include "Modules/DSPGraph/AudioOutputHookManager.h"
#include "Modules/DSPGraph/DSPExecuteContext.h"
#include "Modules/DSPGraph/DSPGraphRegistry.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Mono/KrallCompilerService.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/ScriptingSystem.h"

#include <chrono>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace
{
/// A kernel that calls the test.
using TestKernel = std::function<void(uint64_t argument, uint64_t reason)>;

// The data is a small allocation that holds just the address of the test's function, so two steps
// lead there: from the data to the address, and from the address to the function.
void RunTestKernel(void* data, uint64_t argument, uint64_t reason, uint64_t, int64_t)
{
    (**static_cast<const TestKernel**>(data))(argument, reason);
}
// Passes 100 as the reason, by which a function that serves both as kernel and as update can count
// its updates.
void RunTestUpdate(void* update, void* kernel, uint64_t, uint64_t, uint64_t)
{
    (**static_cast<const TestKernel**>(update))(0, 100);
}

/// A type of script jobs, as the compiler would have made it.
template <auto kFunction>
JobReflectionData* GetJobType()
{
    // Made at the first call and then kept, one for each entry point. Commands name the type of a
    // kernel by this pointer, so it has to be the same at each call.
    static JobReflectionData* const s_Type = []
    {
        const ScriptingClassPtr jobClass = TestScripts::FindGameClass("Game.Plain");
        JobReflectionData* type = JobReflectionData::Create(jobClass, jobClass, {});
        type->EnsureReady();
        // Reports the function as compiled under the key of the type, so that the type has its
        // entry point without any compiler at work.
        JobReflectionData::OnCompiledEntryPointReady(type->GetKey(), KrallCompilerService::kCompiled,
                                                     reinterpret_cast<void*>(kFunction));
        return type;
    }();
    return s_Type;
}

constexpr DSPPort kStereo = {2, 0};
constexpr uint32_t kFrames = 64;

struct DSPGraphTest : testing::Test, ScriptingSystem
{
    DSPGraphTest()
    {
        // Both types are made before the job system starts, so that they are complete when the
        // first job could need them.
        GetJobType<&RunTestKernel>();
        GetJobType<&RunTestUpdate>();
        InitializeJobSystem();
        StartGraph(kStereo);
    }
    ~DSPGraphTest() override
    {
        // The graph goes first, since it mixes by jobs.
        EndGraph();
        ShutdownJobSystem();
        DestroyJobSystem();
    }

    void StartGraph(DSPPort ofAll)
    {
        port = ofAll;
        handle = CreateDSPGraph({port, kFrames, 48000, false});
        graph = ResolveGraph(handle);
        StartBlock();
    }
    void EndGraph()
    {
        // A test may have disposed the graph by itself. Its handle then leads to nothing.
        if (ResolveGraph(handle))
            DisposeDSPGraph(handle);
    }
    void StartBlock() { block = graph->CreateCommandBlock(); }
    template <class Command>
    void Do(Command command)
    {
        graph->Record(block, std::move(command));
    }
    void Mix(uint32_t frames = kFrames, uint32_t mode = DSPGraph::kJobified)
    {
        // A test may have cancelled the block. Otherwise it is completed before the mix begins, or
        // its commands would miss this mix.
        if (graph->HasCommandBlock(block))
            graph->CompleteCommandBlock(block);
        graph->BeginMix(frames, mode);
        // One value for each channel of each frame: 64 stereo frames need 128.
        mix.resize(size_t(frames) * graph->GetChannelCount());
        graph->ReadMix(mix.data(), frames);
        StartBlock();
    }

    // The node's data holds just the address of the kernel, so the function must outlive the last
    // call. After a release, that call comes in Update.
    DSPHandle AddNode(const TestKernel& kernel, std::span<const DSPParameterDescription> parameters = {},
                      std::span<const DSPSampleProviderDescription> providers = {})
    {
        return graph->CreateNode(block, GetJobType<&RunTestKernel>(), MakeData(kernel), parameters, providers);
    }
    // The label depends on who gets the data: nodes and hooks have kMemAudio here, update requests
    // kMemNativeArray.
    static void* MakeData(const TestKernel& kernel, MemLabelId label = kMemAudio)
    {
        return NewWithLabel<const TestKernel*>(label, &kernel);
    }
    /// Adds a node whose only output is 1 everywhere.
    DSPHandle AddSource()
    {
        // Static, since nodes refer to it until their graph is gone, which is after the body of a
        // test has ended.
        static const TestKernel s_One = [](uint64_t argument, uint64_t reason)
        {
            const auto& context = *reinterpret_cast<const DSPExecuteContext*>(argument);
            if (reason == AudioKernel::kExecute)
                std::fill_n(context.outputs[0].samples, context.frameCount * context.outputs[0].channelCount, 1.0F);
        };
        const DSPHandle node = AddNode(s_One);
        Do(DSPCommands::AddPort{node, port, false});
        return node;
    }
    DSPHandle Connect(const DSPHandle& source, const DSPHandle& destination, uint32_t sourcePort = 0,
                      uint32_t destinationPort = 0)
    {
        // The handle is live from here on, but valid only once the command has made the
        // connection. That is how tests see whether it was refused.
        const DSPHandle connection = graph->CreateHandle();
        Do(DSPCommands::Connect{connection, source, sourcePort, destination, destinationPort});
        return connection;
    }

    CapturedLog log;
    DSPPort port;
    DSPHandle handle;
    DSPGraph* graph;
    DSPHandle block;
    std::vector<float> mix;
};

// --- Random graphs, beside a mix that knows no order, no jobs and no shared samples ---

/// Whole numbers of modest size: sums are exact, whatever their order.
void MakeSamples(int32_t seed, uint64_t clock, const std::vector<std::span<const float>>& inputs,
                 const std::vector<std::span<float>>& outputs)
{
    for (size_t port = 0; port < outputs.size(); ++port)
        for (size_t i = 0; i < outputs[port].size(); ++i)
        {
            // Follows the clock as well as the seed, so that a mix at the wrong time shows. Seed
            // 2, clock 0, sample 3 and port 1 give (62 + 21 + 1) % 61 = 23.
            float sum = float((uint64_t(seed) * 31 + (clock + i) * 7 + port) % 61);
            // A gain of one half can leave halves, which floor cuts off. With the 23 from above,
            // an input of 50.5 makes 73, and fmod leaves 9.
            for (const std::span<const float> input : inputs)
                sum += std::floor(input[i]);
            outputs[port][i] = std::fmod(sum, 64.0F);
        }
}

// Must not move once it is made: its kernel refers to it, and connections point to it. The model
// therefore holds each one by a unique_ptr.
struct ModelNode
{
    int32_t seed;
    uint32_t inputCount, outputCount;
    DSPHandle handle;
    TestKernel kernel;
};
struct ModelConnection
{
    const ModelNode* source; // null destination: the root
    const ModelNode* destination;
    uint32_t sourcePort, destinationPort;
    float gain;
    DSPHandle handle;
};

struct Model
{
    // Sums what comes in by the connections that end at this port. A null node means the root. The
    // size counts the samples of all channels, not frames.
    std::vector<float> MixInput(const ModelNode* node, uint32_t port, size_t size, uint64_t clock) const
    {
        std::vector<float> sum(size);
        for (const ModelConnection& connection : connections)
            if (connection.destination == node && connection.destinationPort == port)
            {
                // Goes back through the graph for each connection, so a node with several
                // listeners is worked out again for each of them. This ends because the model
                // keeps no cycles.
                const std::vector<float> samples = MixOutput(*connection.source, connection.sourcePort, size, clock);
                for (size_t i = 0; i < size; ++i)
                    sum[i] += samples[i] * connection.gain;
            }
        return sum;
    }
    std::vector<float> MixOutput(const ModelNode& node, uint32_t port, size_t size, uint64_t clock) const
    {
        std::vector<std::vector<float>> inputs, outputs(node.outputCount, std::vector<float>(size));
        for (uint32_t i = 0; i < node.inputCount; ++i)
            inputs.push_back(MixInput(&node, i, size, clock));
        MakeSamples(node.seed, clock, {inputs.begin(), inputs.end()}, {outputs.begin(), outputs.end()});
        return outputs[port];
    }
    // Tells whether sound from one node gets to the other. A node reaches itself, which rules out
    // connecting it to itself. The root is the source of no connection, so no node is reached from
    // null.
    bool Reaches(const ModelNode* from, const ModelNode* to) const
    {
        return from == to || std::any_of(connections.begin(), connections.end(),
                                         [&](const ModelConnection& connection)
                                         { return connection.source == from && Reaches(connection.destination, to); });
    }

    std::vector<std::unique_ptr<ModelNode>> nodes;
    std::vector<ModelConnection> connections;
};
} // namespace

TEST_F(DSPGraphTest, RandomGraphsSoundAsTheirPartsDo)
{
    // The fixed seed gives the same graphs in each run, so that a failing round can be repeated.
    std::mt19937 random(7);
    // An empty range gives 0 instead of a division by zero.
    const auto pick = [&](size_t end) { return end ? random() % end : 0; };
    // Gains have four lanes, so channel counts below, at and above four are tried.
    for (const uint32_t channels : {1, 2, 3, 4, 6})
    {
        EndGraph();
        StartGraph({channels, 0});
        Model model;
        for (int round = 0; round < 150; ++round)
        {
            // The graph first grows to eight nodes, then gets another one in about every sixth
            // round.
            if (model.nodes.size() < 8 || pick(6) == 0)
            {
                ModelNode& node = *model.nodes.emplace_back(
                    new ModelNode{int32_t(pick(99)), uint32_t(pick(3)), uint32_t(1 + pick(2))});
                node.kernel = [&node](uint64_t argument, uint64_t reason)
                {
                    if (reason != AudioKernel::kExecute)
                        return;
                    const auto& context = *reinterpret_cast<const DSPExecuteContext*>(argument);
                    // An output without samples still needs room for MakeSamples. When this list
                    // grows, the inner vectors are moved and keep their memory, so the spans made
                    // earlier stay right.
                    std::vector<std::vector<float>> silent; // where nobody listens
                    std::vector<std::span<const float>> inputs;
                    std::vector<std::span<float>> outputs;
                    const auto getSize = [&](const DSPPortSamples& port)
                    { return size_t(port.channelCount) * context.frameCount; };
                    for (const DSPPortSamples& input : std::span(context.inputs, context.inputCount))
                        inputs.emplace_back(input.samples, getSize(input));
                    for (const DSPPortSamples& output : std::span(context.outputs, context.outputCount))
                        outputs.emplace_back(output.samples ? output.samples
                                                            : silent.emplace_back(getSize(output)).data(),
                                             getSize(output));
                    MakeSamples(node.seed, context.clock, inputs, outputs);
                };
                node.handle = AddNode(node.kernel);
                // Inputs come first, then outputs. Connections count the ports of either side from
                // 0.
                for (uint32_t i = 0; i < node.inputCount + node.outputCount; ++i)
                    Do(DSPCommands::AddPort{node.handle, port, i < node.inputCount});
            }
            for (int i = 0; i < 4; ++i)
            {
                const ModelNode& source = *model.nodes[pick(model.nodes.size())];
                // About one in four goes to the root, which has a single input.
                const ModelNode* destination = pick(4) ? model.nodes[pick(model.nodes.size())].get() : nullptr;
                const uint32_t inputCount = destination ? destination->inputCount : 1;
                if (inputCount == 0)
                    continue;
                const ModelConnection connection = {&source, destination, uint32_t(pick(source.outputCount)),
                                                    uint32_t(pick(inputCount)), 1};
                const bool isKnown = std::any_of(model.connections.begin(), model.connections.end(),
                                                 [&](const ModelConnection& other)
                                                 {
                                                     return other.source == &source &&
                                                            other.destination == destination &&
                                                            other.sourcePort == connection.sourcePort &&
                                                            other.destinationPort == connection.destinationPort;
                                                 });
                // Worked out before the new connection joins the model. A cycle would arise if the
                // source can already be reached from the destination, or is the same node.
                const bool isRefused = isKnown || model.Reaches(destination, &source);
                // A refused connection is sent to the graph as well, to see that it changes
                // nothing there. It stays in the model just long enough to take the handle.
                model.connections.push_back(connection);
                model.connections.back().handle =
                    Connect(source.handle, destination ? destination->handle : graph->GetRoot(), connection.sourcePort,
                            connection.destinationPort);
                if (isRefused)
                    model.connections.pop_back();
            }
            if (!model.connections.empty())
            {
                ModelConnection& connection = model.connections[pick(model.connections.size())];
                // This is 0, 0.5 or 1. Floats hold these and their products with small whole
                // numbers exactly, so that sums can be compared for equality.
                connection.gain = float(pick(3)) / 2;
                Do(DSPCommands::SetAttenuation{connection.handle, Splat(connection.gain), 0});
                const size_t removed = pick(model.connections.size());
                Do(DSPCommands::DisconnectByHandle{model.connections[removed].handle});
                model.connections.erase(model.connections.begin() + removed);
            }
            if (model.nodes.size() > 12)
            {
                const auto node = model.nodes.begin() + pick(model.nodes.size());
                Do(DSPCommands::ReleaseNode{(*node)->handle});
                // The graph drops the connections of a released node by itself, so the model has
                // to follow.
                std::erase_if(model.connections, [&](const ModelConnection& connection)
                              { return connection.source == node->get() || connection.destination == node->get(); });
                Mix(); // the kernel is still known to the model
                // Calls the kernel for the last time, so the model's node may go only after this.
                graph->Update();
                model.nodes.erase(node);
            }

            // Read before the mix, which moves the clock on.
            const uint64_t clock = graph->GetDSPClock();
            Mix(uint32_t(1 + pick(kFrames)), pick(2) ? DSPGraph::kJobified : DSPGraph::kSynchronous);
            // Null asks for what the root hears. The samples must be exactly equal for each number
            // of frames, with jobs or without.
            ASSERT_EQ(mix, model.MixInput(nullptr, 0, mix.size(), clock)) << channels << " channels, round " << round;
            for (const ModelConnection& connection : model.connections)
                ASSERT_TRUE(connection.handle.IsValid());
        }
        // The kernels end with the model at the close of this pass, while the graph lives on until
        // the next EndGraph. So the nodes have to be gone before.
        for (const std::unique_ptr<ModelNode>& node : model.nodes)
            Do(DSPCommands::ReleaseNode{node->handle});
        Mix();
        graph->Update();
    }
}

TEST_F(DSPGraphTest, ConnectionsThatDoNotFitAreRefused)
{
    // Made in this order, they are nodes 1 and 2 in the messages below.
    const DSPHandle a = AddSource(), b = AddSource();
    for (const DSPHandle& node : {a, b})
        Do(DSPCommands::AddPort{node, kStereo, true});
    // This input fits no output of the test. It is the second one of its node, so port 2 is the
    // first that does not exist.
    Do(DSPCommands::AddPort{b, {1, 5}, true});
    Mix();
    // The order matters: the first case makes the connection that the second one repeats, and that
    // the third one would close to a cycle.
    const struct
    {
        DSPHandle source, destination;
        uint32_t sourcePort, destinationPort;
        std::string message;
    } cases[] = {
        {a, b, 0, 0, ""},
        {a, b, 0, 0, "Trying to make DSPNode connection that already exists, aborting!\n"},
        {b, a, 0, 0, "Trying to connect two nodes that would result in a DSP cycle, aborting!\n"},
        {a, a, 0, 0, "Trying to connect two nodes that would result in a DSP cycle, aborting!\n"},
        {a, b, 1, 0, "Invalid output port 1 on node 1\n"},
        {a, b, 0, 2, "Invalid input port 2 on node 2\n"},
        {a, b, 0, 1,
         "Trying to connect incompatible DSP ports together, aborting!\n\nInput: 1 channel, format=5.\nOutput: 2 "
         "channels, format=0.\n\n"},
        {a, DSPHandle(), 0, 0, ""},
        {b, graph->GetRoot(), 0, 0, ""},
    };
    for (const auto& test : cases)
    {
        const DSPHandle connection = Connect(test.source, test.destination, test.sourcePort, test.destinationPort);
        Mix();
        EXPECT_EQ(log.TakeText(), test.message);
        // A connection to a handle that names nothing is refused without a message, so an empty
        // message alone does not mean that there is a connection.
        EXPECT_EQ(connection.IsValid(), test.message.empty() && test.destination.IsValid());
    }
    // The first command removes the connection, the second finds none. Then a parameter is named
    // with the wrong kernel type, and after that with the right type but on a node that has no
    // parameters.
    Do(DSPCommands::Disconnect{a, 0, b, 0});
    Do(DSPCommands::Disconnect{a, 0, b, 0});
    Do(DSPCommands::SetParameter{{b, nullptr, 0}, 1, 0});
    Do(DSPCommands::SetParameter{{b, GetJobType<&RunTestKernel>(), 0}, 1, 0});
    Mix();
    EXPECT_EQ(log.TakeText(), "DisconnectNodes failed to do disconnection\n"
                              "Using incorrect DSPNode for given IAudioJob implementation.\n"
                              "Trying to update parameter 0 of a DSPNode with 0\n");
}

// Walking all ways through such a graph would take longer than anybody waits.
TEST_F(DSPGraphTest, ManyWaysThroughAGraphTakeNoTime)
{
    DSPHandle last = AddSource();
    Do(DSPCommands::AddPort{last, kStereo, false});
    for (int i = 0; i < 60; ++i)
    {
        const DSPHandle next = AddSource();
        Do(DSPCommands::AddPort{next, kStereo, false});
        // Two connections from each node to the next double the number of ways at each step. After
        // 60 steps there are 2 to the power of 60, more than 10 to the power of 18, so a walk must
        // not enter a node again for each way.
        for (const uint32_t port : {0, 1})
        {
            Do(DSPCommands::AddPort{next, kStereo, true});
            Connect(last, next, port, port);
        }
        last = next;
    }
    Connect(last, graph->GetRoot());
    Mix();
    // The kernels ignore their inputs, so the last node gives 1, whatever came before it.
    EXPECT_EQ(mix, std::vector<float>(2 * kFrames, 1));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(DSPGraphTest, AttenuationsFollowTheirKeys)
{
    const DSPHandle connection = Connect(AddSource(), graph->GetRoot());
    // The source is 1 everywhere, so the left channel shows the gain itself.
    const auto getGains = [&](uint32_t frames)
    {
        Mix(frames);
        std::vector<float> gains;
        for (uint32_t i = 0; i < frames; ++i)
            gains.push_back(mix[2 * i]);
        return gains;
    };
    const auto set = [&](float value, uint32_t frames) {
        Do(DSPCommands::SetAttenuation{connection, Splat(value), frames});
    };
    const auto addKey = [&](uint64_t clock, float value, bool isSustained = false) {
        Do(DSPCommands::AddAttenuationKey{connection, clock, Splat(value), isSustained});
    };
    using Gains = std::vector<float>;

    EXPECT_EQ(getGains(2), (Gains{1, 1}));
    set(0, 0);
    EXPECT_EQ(getGains(2), (Gains{0, 0}));
    set(1, 1);
    // A fade of one frame has its key at the present frame, which still shows the old value. The
    // new one comes with the next frame.
    EXPECT_EQ(getGains(2), (Gains{0, 1}));
    set(2, 2);
    EXPECT_EQ(getGains(2), (Gains{1, 2}));
    set(6, 5);
    // Set at clock 8, the key lies at 8 + 5 - 1 = 12. The step is (6 - 2) / 4 = 1, which gives 2,
    // 3, 4, 5 and 6. With no key left, the gain stays there.
    EXPECT_EQ(getGains(6), (Gains{2, 3, 4, 5, 6, 6})); // now at 14
    addKey(16, 0);
    addKey(18, 9, true);
    addKey(20, 1);
    // From 6 at clock 14 the gain falls by 3 a frame to 0 at 16. The sustained key ignores its 9
    // and holds 0 until 18. Then the gain rises by 0.5 a frame to 1 at 20.
    EXPECT_EQ(getGains(8), (Gains{6, 3, 0, 0, 0, 0.5F, 1, 1}));
    set(-3, 4);
    // The way from 1 to -3 takes three steps of -4/3. The first one already leads to -1/3, which
    // Advance raises to 0.
    EXPECT_EQ(getGains(4), (Gains{1, 0, 0, 0}));
    set(-3, 0);
    // Without frames, Set stores the value itself and leaves no keys, so nothing raises it to 0
    // here.
    EXPECT_EQ(getGains(1), (Gains{-3}));

    // The clock is at 27 now. The key at 26 is too late, the first one at 30 is taken, and the
    // next two are refused since they do not lie behind it.
    addKey(26, 1);
    addKey(30, 1);
    addKey(30, 2);
    addKey(29, 2, true);
    getGains(1);
    EXPECT_EQ(log.TakeText(), "Scheduling float key for DSP clock in the past\n"
                              "Adding non-consecutive change key to parameter, aborting.\n"
                              "Adding non-consecutive change key to parameter, aborting.\n");

    // Several keys may have passed while nobody listened: the last one counts.
    DSPKeyPool keys(kMemTest);
    DSPKeyedValue gain;
    for (const uint64_t clock : {1, 2, 3})
    {
        const Float4 value = Splat(float(clock));
        keys.AddKey(gain, clock, &value, 0);
    }
    // Clock 10 lies behind the three keys, so the loop in Advance takes them one after the other.
    // Then no key is left, the step is 0, and the value stays 3.
    EXPECT_EQ(DSPKeyPool::Ramp(keys, gain, 10).Advance()[0], 3);
}

TEST_F(DSPGraphTest, KernelsHaveTheirParameters)
{
    constexpr DSPParameterDescription kParameter = {-1, 1, 0.5F};
    std::vector<float> values;
    uint32_t keys = 0;
    // Walks the list by itself, as kernels do. The last key that falls into this mix leaves its
    // value in the parameter, where the next mix finds it.
    const TestKernel kernel = [&](uint64_t argument, uint64_t reason)
    {
        if (reason != AudioKernel::kExecute)
            return;
        const auto& context = *reinterpret_cast<const DSPExecuteContext*>(argument);
        DSPParameterValue& parameter = context.parameters[0];
        EXPECT_EQ(parameter.maximum, 1);
        values.push_back(parameter.value);
        keys = 0;
        for (uint32_t key = parameter.firstKey; key != DSPKey::kNone; key = context.keys[key].next)
        {
            ++keys;
            if (context.keys[key].clock < context.clock + context.frameCount)
                parameter.value = context.keys[key].value[0];
        }
    };
    const DSPHandle node = AddNode(kernel, {&kParameter, 1});
    Do(DSPCommands::AddPort{node, kStereo, false});
    Connect(node, graph->GetRoot());
    const DSPCommands::ParameterName name = {node, GetJobType<&RunTestKernel>(), 0};
    // The mixes begin at 0, 64, 128 and 192. The key at 10 is met in the first, the one at 100 in
    // the second. Each value is noted before the keys are read: 0.5, then 0.7, then 0.9 twice.
    Do(DSPCommands::AddParameterKey{name, 10, 0.7F, false});
    Do(DSPCommands::AddParameterKey{name, 100, 0.9F, false});
    Mix();
    EXPECT_EQ(keys, 2u);
    Mix();
    Mix();
    EXPECT_EQ(keys, 1u); // the one that was met in the mix before goes with this one
    Mix();
    EXPECT_EQ(keys, 0u);
    EXPECT_EQ(values, (std::vector<float>{0.5F, 0.7F, 0.9F, 0.9F}));
    Do(DSPCommands::SetParameter{name, 0.1F, 0});
    // The kernel refers to locals of this test, which end before the fixture disposes the graph.
    // So the node has to go here, with its last call in Update.
    Do(DSPCommands::ReleaseNode{node});
    Mix();
    graph->Update();
}

TEST_F(DSPGraphTest, KernelsHaveMemoryAndAnEnd)
{
    std::vector<uint64_t> reasons;
    void* memory = nullptr;
    const TestKernel kernel = [&](uint64_t argument, uint64_t reason)
    {
        reasons.push_back(reason);
        if (reason != AudioKernel::kInitialize)
            return;
        memory = AllocateAudioKernelMemory(100);
        EXPECT_EQ(uintptr_t(memory) % 16, 0u);
        // Freed at once, so it does not count as leaked. The 100 bytes above are kept on purpose
        // and make the one leak that the log reports.
        EXPECT_TRUE(FreeAudioKernelMemory(AllocateAudioKernelMemory(50)));
        EXPECT_EQ(AllocateAudioKernelMemory(~uint64_t(0)), nullptr);
    };
    // A kernel cannot free what another one has allocated.
    const TestKernel thief = [&](uint64_t, uint64_t) { EXPECT_FALSE(FreeAudioKernelMemory(memory)); };
    const DSPHandle node = AddNode(kernel);
    const DSPHandle other = AddNode(thief);
    // Outside a kernel's call no node could own the memory, so none is given out.
    EXPECT_EQ(AllocateAudioKernelMemory(1), nullptr);
    Mix();
    Do(DSPCommands::ReleaseNode{node});
    Mix();
    EXPECT_FALSE(node.IsLive());
    // The node is connected to nothing, so the mixes have not executed it. Its handle is dead
    // already, but the dispose call waits for Update.
    EXPECT_EQ(reasons, std::vector<uint64_t>{AudioKernel::kInitialize});
    graph->Update();
    EXPECT_EQ(reasons, (std::vector<uint64_t>{AudioKernel::kInitialize, AudioKernel::kDispose}));
    EXPECT_EQ(log.TakeText(), "1 leaked DSP node allocations\n");

    // What a cancelled block has made ends at once.
    const DSPHandle cancelled = AddNode(kernel);
    const DSPHandle connection = Connect(cancelled, graph->GetRoot());
    graph->CancelCommandBlock(block);
    EXPECT_FALSE(cancelled.IsLive());
    EXPECT_FALSE(connection.IsLive());
    // The cancelled node adds an initialize and a dispose call to the two from before, without any
    // mix.
    EXPECT_EQ(reasons.size(), 4u);
    EXPECT_EQ(log.TakeText(), "1 leaked DSP node allocations\n");

    // The block was cancelled, so this mix has no commands. The other node was not released and is
    // counted when the graph goes.
    Mix();
    DisposeDSPGraph(handle);
    EXPECT_FALSE(other.IsLive());
    EXPECT_EQ(log.TakeText(), "Destroyed 1 DSPNodes that were not cleaned up. Memory leak may result.\n");
}

TEST_F(DSPGraphTest, WhoWaitsForAnUpdateIsNeverForgotten)
{
    int updates = 0;
    const TestKernel kernel = [&](uint64_t, uint64_t reason) { updates += reason == 100; };
    const DSPHandle node = AddNode(kernel);
    const auto request = [&](const JobReflectionData* kernelType)
    {
        return graph->CreateUpdateRequest(
            block, {node, {}, {}, MakeData(kernel, kMemNativeArray), GetJobType<&RunTestUpdate>(), kernelType},
            nullptr);
    };
    // The bad request names no kernel type, which cannot match the type of its node.
    const DSPHandle good = request(GetJobType<&RunTestKernel>()), bad = request(nullptr);
    const DSPHandle unwanted = request(GetJobType<&RunTestKernel>());
    const JobFence fences[] = {graph->FindUpdateRequest(good)->fence, graph->FindUpdateRequest(bad)->fence};
    graph->DisposeUpdateRequest(unwanted);
    EXPECT_FALSE(IsFenceDone(fences[0]));
    Mix();
    // The refused request must have its fence done, too, or whoever waits for it would hang.
    SyncFences(fences, 2);
    EXPECT_EQ(updates, 2);
    EXPECT_EQ(log.TakeText(), "DSPNode passed to UpdateAudioJob does not match generic signature of method\n");
    // The fence tells that the mixing side is through with the request. The data comes only with
    // Update.
    EXPECT_EQ(graph->FindUpdateRequest(good)->data, nullptr);
    graph->Update();
    EXPECT_NE(graph->FindUpdateRequest(good)->data, nullptr);
    EXPECT_FALSE(graph->FindUpdateRequest(good)->hasError);
    EXPECT_TRUE(graph->FindUpdateRequest(bad)->hasError);
    graph->DisposeUpdateRequest(good);
    EXPECT_EQ(graph->FindUpdateRequest(good), nullptr);

    const JobFence cancelled = graph->FindUpdateRequest(request(GetJobType<&RunTestKernel>()))->fence;
    graph->CancelCommandBlock(block);
    // No mix will carry out a cancelled block, so the cancelling itself has to finish the fence.
    EXPECT_TRUE(IsFenceDone(cancelled));
    // Goes to the block just cancelled and must do no harm. The release that counts is the one in
    // the new block below.
    Do(DSPCommands::ReleaseNode{node});
    StartBlock();
    Do(DSPCommands::ReleaseNode{node});
    Mix();
    graph->Update();
}

// The root does not wait for it, but whoever changes the graph does.
TEST_F(DSPGraphTest, LeavesMayRunLongerThanTheRoot)
{
    std::atomic<int> finished = 0;
    std::vector<uint64_t> clocks;
    const TestKernel slow = [&](uint64_t argument, uint64_t reason)
    {
        if (reason != AudioKernel::kExecute)
            return;
        const auto& context = *reinterpret_cast<const DSPExecuteContext*>(argument);
        // Long enough for the root to be ready well before this node.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        context.outputs[0].samples[0] = 1;
        // A plain vector will do if the runs of a node follow each other. The test reads it only
        // after the mix that removes the node.
        clocks.push_back(context.clock);
        ++finished;
    };
    const DSPHandle leaf = AddNode(slow);
    // Its output leads nowhere, so the root can do without it. It runs only because the mixes
    // below ask for leaves.
    Do(DSPCommands::AddPort{leaf, kStereo, true});
    Do(DSPCommands::AddPort{leaf, kStereo, false});
    const DSPHandle source = AddSource();
    Connect(source, leaf);
    Connect(source, graph->GetRoot());
    for (int i = 0; i < 2; ++i)
    {
        Mix(kFrames, DSPGraph::kJobified | DSPGraph::kWithLeaves);
        EXPECT_EQ(mix[0], 1);
    }
    Do(DSPCommands::ReleaseNode{leaf});
    // To release the node, the graph must wait for its second run. Leaves are not asked for here,
    // so there is no third.
    Mix();
    EXPECT_EQ(finished, 2);
    EXPECT_EQ(clocks, (std::vector<uint64_t>{0, kFrames}));
    graph->Update();
}

// --- Streams of samples ---

TEST_F(DSPGraphTest, ProducersHearOfTheFirstAndTheLastWhoPlaysTheirStream)
{
    struct : FakeAudio
    {
        AudioSampleProvider* AcquireSampleProvider(uint32_t id) override
        {
            if (!SampleProviderExists(id))
                return nullptr;
            // Counts what was acquired and not yet released. It must be back at 0 once no node and
            // no command holds a stream.
            ++references;
            // The number itself serves as the address. It must not be dereferenced; the trace just
            // turns it back into the number.
            return reinterpret_cast<AudioSampleProvider*>(uintptr_t(id));
        }
        void ReleaseSampleProvider(AudioSampleProvider&) override { --references; }
        bool SampleProviderExists(uint32_t id) override { return id > 0 && id != removed; }
        void RemoveSampleProvider(uint32_t id) override
        {
            trace += " removed " + std::to_string(id);
            removed = id;
        }
        void SetSampleProviderUsed(AudioSampleProvider& provider, bool isUsed) override
        {
            trace += (isUsed ? " used " : " free ") + std::to_string(uintptr_t(&provider));
        }
        std::string TakeTrace() { return std::exchange(trace, ""); }

        int references = 0;
        uint32_t removed = 0;
        std::string trace;
    } audio;
    // A single stream, a list that starts empty, and a list of two empty places. The first has one
    // place although its size is 0.
    constexpr DSPSampleProviderDescription kFields[] = {{false, 0}, {true, 0}, {true, 2}};
    std::vector<uintptr_t> seen;
    std::vector<int32_t> starts;
    const TestKernel kernel = [&](uint64_t argument, uint64_t reason)
    {
        if (reason != AudioKernel::kExecute)
            return;
        const auto& context = *reinterpret_cast<const DSPExecuteContext*>(argument);
        starts.assign(context.providerArrayStarts, context.providerArrayStarts + 3);
        seen.clear();
        for (AudioSampleProvider*& provider : std::span(context.providers, context.providerCount))
        {
            seen.push_back(uintptr_t(provider));
            // A kernel lets a stream go by clearing its place. The producer hears of it with the
            // next mix.
            if (seen.back() == 9) // has had enough of it
                provider = nullptr;
        }
    };
    // The other node is connected to nothing and does not run, so what is seen comes from the
    // first one.
    const DSPHandle node = AddNode(kernel, {}, kFields), other = AddNode(kernel, {}, kFields);
    Do(DSPCommands::AddPort{node, kStereo, false});
    Connect(node, graph->GetRoot());
    const auto set = [&](const DSPHandle& node, uint32_t array, int32_t item, uint32_t id, bool isInserted = false,
                         bool isOwned = false) {
        Do(DSPCommands::SetSampleProvider{node, SampleProviderRef(id), array, item, isInserted, isOwned});
    };
    set(node, 0, 0, 5);
    set(other, 0, 0, 5);
    set(node, 1, -1, 9, true);
    set(node, 1, 0, 8, true, true);
    Mix();
    // Both nodes take stream 5, but its producer is told only once.
    EXPECT_EQ(audio.TakeTrace(), " used 5 used 9 used 8");
    // Stream 8 was inserted before 9. The three fields have one, two and two places, one behind
    // the other, so they start at 0, 1 and 3.
    EXPECT_EQ(seen, (std::vector<uintptr_t>{5, 8, 9, 0, 0}));
    EXPECT_EQ(starts, (std::vector<int32_t>{0, 1, 3}));
    Mix();
    EXPECT_EQ(audio.TakeTrace(), " free 9");
    EXPECT_EQ(seen, (std::vector<uintptr_t>{5, 8, 0, 0, 0}));

    Do(DSPCommands::RemoveSampleProvider{node, 0, 0});
    Mix();
    EXPECT_EQ(audio.TakeTrace(), ""); // the other node has it, too
    Do(DSPCommands::ReleaseNode{other});
    Do(DSPCommands::RemoveSampleProvider{node, 1, -1});
    Mix();
    graph->Update();
    // Stream 5 becomes free when the other node goes. Stream 8 belongs to the graph, so it is also
    // removed, just before its producer is told.
    EXPECT_EQ(audio.TakeTrace(), " free 5 removed 8 free 8");
    EXPECT_EQ(audio.references, 0);

    set(node, 2, 2, 1);
    set(node, 2, 2, 1, true);
    set(node, 3, 0, 1);
    Do(DSPCommands::RemoveSampleProvider{node, 2, 2});
    Mix();
    // The list has places 0 and 1, and inserting at 2 is refused like setting. The refused streams
    // must be given back as well, which the last check of the test would show.
    EXPECT_EQ(log.TakeText(), "Trying to set provider at index 2 in array of size 2\n"
                              "Trying to insert provider at index 2 in array of size 2\n"
                              "Trying to change provider array 3 of a DSPNode with 3\n"
                              "Trying to remove provider at index 2 in array of size 2\n");
    set(node, 2, 1, 3);
    // The fake module and the kernel end with this test, before the graph does, so the node must
    // let go of both here.
    Do(DSPCommands::ReleaseNode{node});
    Mix();
    graph->Update();
    EXPECT_EQ(audio.references, 0);
}

// --- Hooks ---

TEST_F(DSPGraphTest, HooksAddToTheMix)
{
    AudioOutputHookManager& hooks = AudioOutputHookManager::Get();
    hooks.SetOutputFormat({2, 2, 4, 48000});
    std::string calls;
    const TestKernel ramp = [&](uint64_t argument, uint64_t reason)
    {
        // Each reason becomes a digit, so that one string tells which calls came and in what
        // order.
        calls += std::to_string(reason);
        if (reason != 1)
            return;
        // With reason 1, the argument leads to the pointer to the sample buffer, not to the
        // samples themselves.
        float* samples = *reinterpret_cast<float**>(argument);
        for (int i = 0; i < 4; ++i) // two frames on the left, then two on the right
            samples[i] = float(i + 1);
    };
    // Writes nothing, and must not disturb what the other hook adds.
    const TestKernel lazy = [](uint64_t, uint64_t) {};
    const auto mixBlock = [&](uint32_t sampleCount)
    {
        float output[] = {10, 10, 10, 10, 10};
        hooks.BeginMix(sampleCount);
        hooks.ReadMix(output, sampleCount);
        return std::vector<float>(output, std::end(output));
    };
    JobReflectionData* type = GetJobType<&RunTestKernel>();
    const DSPHandle hook = hooks.AsyncCreateAudioOutput(type, MakeData(ramp));
    EXPECT_TRUE(hook.IsLive());
    hooks.AsyncCreateAudioOutput(type, MakeData(lazy));
    // The 1, 2 on the left and 3, 4 on the right are woven into 1, 3, 2, 4 and added to the tens.
    // The fifth sample stays as it was.
    EXPECT_EQ(mixBlock(5), (std::vector<float>{11, 13, 12, 14, 10})); // half a frame is none
    EXPECT_EQ(calls, "401");
    hooks.AsyncDisposeAudioOutput(hook);
    // Disposing twice does no harm, but the log says that the handle is invalid.
    hooks.AsyncDisposeAudioOutput(hook);
    EXPECT_EQ(mixBlock(4), std::vector<float>(5, 10));
    EXPECT_FALSE(hook.IsLive());
    // The mix has only taken the hook away. Its kernel gets the last call, with reason 3, here.
    hooks.DisposePending();
    EXPECT_EQ(calls, "4013");
    EXPECT_FALSE(hooks.AsyncCreateAudioOutput(type, nullptr).IsLive());
    EXPECT_EQ(log.TakeText(), "Invalid handle passed to AudioOutputHookManager::RemoveJobInternal\n"
                              "NULL jobData in AudioOutputHookManager::AsyncCreateAudioOutput\n");

    // One that was never added ends as well, and nobody waits for a mixer that may be paused.
    hooks.AsyncCreateAudioOutput(type, MakeData(ramp));
    hooks.FlushAll();
    // The new hook has added 4 and 3: it was begun and ended without a mix in between.
    EXPECT_EQ(calls, "401343");
}
