#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/AudioSampleProviders.h"
#include "ScriptClasses/DSPGraph.h"
#include "ScriptClasses/Script.h"

#include <cmath>
#include <numbers>

using namespace QuarnEngine;

namespace
{
constexpr uint64_t kFirstBlock = 7; // an event
constexpr int32_t kAudioKernel = 5; // an allocator
#define GRAPH "Quarn.Audio.DSPGraphInternal::Internal_"
#define UNSAFE "Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::"

/// A tone, as loud as its parameter says. It tells when it begins.
struct Tone
{
    static constexpr DSPParameter kParameters[] = {{0, 1, 0.25F}};

    void Initialize() { s_Alive++; }
    void Dispose() { s_Alive--; }
    void Execute(DSPExecuteContext& context)
    {
        if (context.clock == 0)
            context.PostEvent(kFirstBlock, frequency);
        const DSPSamples& output = context.outputs[0];
        std::vector<float> volume(context.frames);
        context.ReadParameter(0, volume.data());
        for (uint32_t i = 0; i < context.frames; ++i)
        {
            const double time = double(context.clock + i) / context.sampleRate;
            const auto sample = float(std::sin(time * frequency * 2 * std::numbers::pi)) * volume[i];
            std::fill_n(output.samples + size_t(i) * output.channels, output.channels, sample);
        }
    }

    float frequency = 1000;
    static inline int32_t s_Alive = 0;
};
const bool s_Tone = AudioKernel<Tone>::Declare("Game.Tone");

struct Retune
{
    void Update(Tone& tone) { tone.frequency = frequency; }

    float frequency;
};
const bool s_Retune = AudioKernelUpdate<Retune, Tone>::Declare("Game.Retune");

/// Plays a stream, and lets go of it when it ends.
struct Player
{
    static constexpr DSPProviderField kProviders[] = {{}};

    void Execute(DSPExecuteContext& context)
    {
        const DSPSamples& output = context.outputs[0];
        if (context.ReadProvider(0, 0, {output.samples, size_t(output.channels) * context.frames}) == 0)
            context.DropProvider(0, 0);
    }

    int32_t unused;
};
const bool s_Player = AudioKernel<Player>::Declare("Game.Player");

/// Lets a graph be heard.
struct GraphOutput
{
    void Begin(const AudioOutputFormat& outputFormat) { format = outputFormat; }
    void BeginBlock(int32_t samples)
    {
        frames = uint32_t(samples) / format.channels;
        graph.BeginMix(frames);
    }
    void ReadBlock(float* samples)
    {
        std::vector<float> mix(size_t(frames) * format.channels);
        graph.ReadMix(mix.data(), frames);
        for (uint32_t i = 0; i < mix.size(); ++i)
            samples[i % format.channels * frames + i / format.channels] = mix[i];
    }
    void Dispose() { ++s_Disposed; }

    DSPGraph graph;
    AudioOutputFormat format = {};
    uint32_t frames = 0;
    static inline int32_t s_Disposed = 0;
};
const bool s_GraphOutput = AudioOutputHook<GraphOutput>::Declare("Game.GraphOutput");

struct EventCounter : System::Delegate
{
    void Invoke(DSPEventSender& sender, void* event)
    {
        Expect(sender.node == node && *static_cast<float*>(event) == 1000);
        ++s_Count;
    }

    DSPNode node;
    static inline int32_t s_Count = 0;
};
const auto s_EventCounter =
    Class<EventCounter, System::Delegate>("Game.EventCounter").Method("Invoke", &EventCounter::Invoke);

struct UpdateListener : System::Delegate
{
    void Invoke(DSPUpdateRequest& request)
    {
        const auto* update =
            CallEngine<"Quarn.Audio.DSPNodeUpdateRequestHandleInternal::Internal_GetUpdateJobData", const Retune*>(
                graph.handle, request);
        Expect(update->frequency == 500);
        graph.DisposeUpdateRequest(request);
        ++s_Count;
    }

    DSPGraph graph;
    static inline int32_t s_Count = 0;
};
const auto s_UpdateListener =
    Class<UpdateListener, System::Delegate>("Game.UpdateListener").Method("Invoke", &UpdateListener::Invoke);

// --- A graph that is heard ---

DSPGraph s_Graph;
DSPNode s_Node;
AudioOutputHook<GraphOutput> s_Hook;

void PlayGraph()
{
    s_Graph = DSPGraph::Create(2, 1024, 48000);
    DSPCommandBlock block = s_Graph.CreateCommandBlock();
    s_Node = block.CreateNode<Tone>();
    block.AddOutletPort(s_Node, 2);
    block.Connect(s_Node, 0, s_Graph.GetRoot(), 0);
    block.Complete();
    auto* counter = New<EventCounter>();
    counter->node = s_Node;
    s_Graph.AddNodeEventHandler(kFirstBlock, counter);
    s_Hook = AudioOutputHook<GraphOutput>::Create({s_Graph});
}

void RetuneGraph()
{
    s_Graph.Update();
    Expect(EventCounter::s_Count == 1);
    auto* listener = New<UpdateListener>();
    listener->graph = s_Graph;
    DSPCommandBlock block = s_Graph.CreateCommandBlock();
    block.CreateUpdateRequest<Tone>(s_Node, Retune{500}, listener);
    block.SetFloat<Tone>(s_Node, 0, 0.5F, 480);
    block.Complete();
}

void PlayStream()
{
    auto* provider = AudioSampleProvider::Create(2, 48000);
    const std::vector<float> samples(96, 0.5F);
    provider->QueueSampleFrames(samples.data(), 48);
    DSPCommandBlock block = s_Graph.CreateCommandBlock();
    block.ReleaseNode(s_Node);
    s_Node = block.CreateNode<Player>();
    block.AddOutletPort(s_Node, 2);
    block.SetProvider(s_Node, 0, 0, provider->id, true);
    block.Connect(s_Node, 0, s_Graph.GetRoot(), 0);
    block.Complete();
}

void StopGraph()
{
    s_Graph.Update();
    Expect(UpdateListener::s_Count == 1 && Tone::s_Alive == 0);
    DSPCommandBlock block = s_Graph.CreateCommandBlock();
    block.ReleaseNode(s_Node);
    block.Complete();
    s_Hook.Dispose();
    s_Graph.Dispose(); // at once, though the hook is still in use
    ExpectThrows<System::ArgumentException>([] { s_Graph.GetClock(); });
}

void CheckStopped()
{
    Expect(GraphOutput::s_Disposed == 1);
    ExpectThrows<System::ArgumentException>([] { s_Hook.Dispose(); });
}

/// Plays for a while, and leaves everything behind.
struct Organist : MonoBehaviour
{
    void Start() { PlayGraph(); }
    void Update()
    {
        if (s_Graph.GetClock() > 24000)
            Application::Quit(7);
    }
};
const auto s_Organist = Class<Organist, MonoBehaviour>("Game.Organist");

// --- What is wrong ---

void CheckArguments()
{
    const auto throws = [](std::string_view message, auto call)
    {
        try
        {
            call();
        }
        catch (const Scripting::Thrown& thrown)
        {
            if (thrown->message->Utf8() == message)
                return;
            throw;
        }
        Scripting::Throw<System::InvalidOperationException>("nothing thrown: " + std::string(message));
    };
    DSPGraph graph = DSPGraph::Create(2, 64, 48000);
    const DSPNode root = graph.GetRoot();
    DSPCommandBlock block = graph.CreateCommandBlock();
    const DSPNode node = block.CreateNode<Tone>();
    block.AddOutletPort(node, 2); // the node is known to its own block
    const DSPConnection connection = block.Connect(node, 0, root, 0);

    throws("Cannot modify root DSPGraph node", [&] { block.SetFloat<Tone>(root, 0, 1); });
    throws("Cannot modify root DSPGraph node", [&] { block.Connect(root, 0, node, 0); });
    throws("Invalid Handle", [&] { block.AddInletPort({}, 1); });
    throws("Per-channel attenuation not supported for more than 4 channels.",
           [&] { block.SetAttenuation(connection, {}); });
    throws("Per-channel attenuation not supported for more than 4 channels.",
           [&] {
               block.AddAttenuationKey(connection, 0, {1, 1, 1, 1, 1});
           });
    throws("Received invalid AudioSampleProvider id.", [&] { block.InsertProvider(node, 0, 0, 0); });
    block.Complete();
    block.Complete();
    throws("Invalid Handle", [&] { block.Cancel(); });
    throws("Invalid Handle", [&] { block.ReleaseNode(node); });

    float samples[128];
    throws("Execution mode must contain exactly one of: (jobified, synchronous)", [&] { graph.BeginMix(64, 3); });
    throws("Execution mode must contain exactly one of: (jobified, synchronous)", [&] { graph.BeginMix(64, 4); });
    graph.BeginMix(0, DSPGraph::kJobified | DSPGraph::kWithLeaves);
    throws("Incompatible buffer passed to ReadMix, buffer of size 64 does not match previous read length 128",
           [&] { graph.ReadMix(samples, 32); });
    graph.ReadMix(samples, 64);
    Expect(samples[2] != 0 && graph.GetClock() == 64);
    graph.Update(); // nobody waits for events

    block = graph.CreateCommandBlock();
    block.AddFloatKey<Tone>(node, 0, 64, 1);
    throws("Cannot schedule new key in DSP clock past", [&] { block.AddFloatKey<Tone>(node, 0, 63, 1); });
    throws("Cannot schedule new sustain in DSP clock past", [&] { block.SustainFloat<Tone>(node, 0, 63); });
    block.Cancel();

    block = graph.CreateCommandBlock();
    block.ReleaseNode(node);
    block.Complete();
    graph.Dispose();
    Expect(Tone::s_Alive == 0);
    throws("Invalid Graph Handle", [&] { graph.CreateCommandBlock(); });

#define PROVIDER "Quarn.Audio.DSPSampleProviderInternal::Internal_"
    const uint32_t id = AudioSampleProvider::Create(2, 44100)->id;
    float* const none = nullptr;
    Expect(CallEngine<PROVIDER "GetSampleRateById", uint32_t>(id) == 44100);
    Expect(CallEngine<PROVIDER "GetChannelCountById", uint8_t>(id) == 2);
    Expect(CallEngine<PROVIDER "ReadFloatFromSampleProviderById", int32_t>(id, none, 0u) == 0);
    throws("Sample buffer cannot be null.",
           [&] { CallEngine<PROVIDER "ReadFloatFromSampleProviderById", int32_t>(id, none, 1u); });
    throws("Received invalid AudioSampleProvider id.",
           [&] { CallEngine<PROVIDER "GetChannelCountById", uint8_t>(99999u); });
    throws("Not Implemented.",
           [&] { CallEngine<PROVIDER "ReadSInt16FromSampleProviderById", int32_t>(id, none, none, none); });
    CallEngine<"QuarnEngine.Experimental.Audio.AudioSampleProvider::InternalRemove">(id);
}

// --- Jobs that scripts run by themselves ---

/// Writes down when and why it runs. It has memory of its own meanwhile.
struct Step
{
    struct Function : System::Delegate
    {
        void Invoke(Step& step, int64_t argument, int64_t reason)
        {
            step.trace->append(std::to_string(step.number) + (reason == 3 ? " " : "! "));
            void* block = CallEngine<UNSAFE "Malloc", void*>(int64_t(8), 8, kAudioKernel);
            Expect(block);
            CallEngine<UNSAFE "Free">(block, kAudioKernel);
        }
    };

    std::string* trace;
    int32_t number;
};
const auto s_Step = Class<Step>("Game.Step");
const auto s_StepFunction =
    Class<Step::Function, System::Delegate>("Game.StepFunction").Method("Invoke", &Step::Function::Invoke);

void CheckJobs()
{
    static void* const type = AudioKernel<Step>::CreateReflectionData<Step::Function, Step>();
    std::string trace;
    Step steps[] = {{&trace, 0}, {&trace, 1}, {&trace, 2}};
    void* memory = nullptr;
    CallEngine<GRAPH "InitializeJob">(&steps[0], type, &memory);
    CallEngine<GRAPH "ExecuteJob">(&steps[1], type, int64_t(0), &memory);
    CallEngine<GRAPH "DisposeJob">(&steps[2], type, &memory);
    Expect(trace == "0! 1! 2! " && !memory);
    ExpectThrows<System::InvalidOperationException>(
        [] { CallEngine<UNSAFE "Malloc", void*>(int64_t(8), 8, kAudioKernel); });

    // Each after those before it.
    struct JobHandle
    {
        uint64_t group = 0;
        uint64_t version = 0;
    } fences[3], none;
    JobHandle* const order[] = {&fences[0], &fences[1], &fences[0], &fences[2], &fences[0], &fences[1]};
    struct
    {
        void* type;
        void* step;
        void* argument;
        void** memory;
        uint32_t entryPoint, firstFence, fenceCount;
    } const jobs[] = {{type, &steps[0], nullptr, &memory, 0, 0, 1},
                      {type, &steps[1], nullptr, &memory, 0, 1, 2},
                      {type, &steps[2], nullptr, &memory, 0, 3, 3}};
    void* const unused = nullptr;
    trace.clear();
    CallEngine<GRAPH "ScheduleGraph_Injected">(none, &jobs[0], 3u, unused, &order[0]);
    CallEngine<GRAPH "SyncFenceNoWorkSteal_Injected">(fences[2]);
    Expect(trace == "0 1 2 ");
}

const auto s_Calls = Class<void, System::Object>("Game.DSPGraphs")
                         .StaticMethod("CheckJobs", &CheckJobs)
                         .StaticMethod("PlayGraph", &PlayGraph)
                         .StaticMethod("RetuneGraph", &RetuneGraph)
                         .StaticMethod("PlayStream", &PlayStream)
                         .StaticMethod("StopGraph", &StopGraph)
                         .StaticMethod("CheckStopped", &CheckStopped)
                         .StaticMethod("CheckArguments", &CheckArguments);
} // namespace
