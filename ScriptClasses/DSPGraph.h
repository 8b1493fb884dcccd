#pragma once

#include "ScriptClasses/QuarnEngine.h"

#include <algorithm>
#include <cstring>
#include <span>

/// Sound that scripts make by themselves, on the threads of the mixer. Kernels do the work: plain structs, without any
/// objects, that are declared once. A graph connects them:
///
///     struct Noise
///     {
///         static constexpr DSPParameter kParameters[] = {{0, 1, 0.5F}}; // the volume
///
///         void Execute(DSPExecuteContext& context) { ... } // also Initialize and Dispose, if need be
///
///         uint32_t seed = 1;
///     };
///     static const auto s_Noise = AudioKernel<Noise>::Declare("Game.Noise");
///
///     DSPGraph graph = DSPGraph::Create(2, 1024, 48000);
///     DSPCommandBlock block = graph.CreateCommandBlock();
///     DSPNode noise = block.CreateNode<Noise>();
///     block.AddOutletPort(noise, 2);
///     block.Connect(noise, 0, graph.GetRoot(), 0);
///     block.Complete(); // from the next mix on
///
/// A graph is heard through an output hook that mixes it: see AudioOutputHook.
namespace QuarnEngine
{

// --- What kernels work with ---

struct DSPParameter
{
    float min, max, defaultValue;
};

/// A field for one stream of samples, or for a list of them.
struct DSPProviderField
{
    bool isArray = false;
    uint32_t size = 1;
};

/// The samples of a port. Those of its channels take turns.
struct DSPSamples
{
    uint32_t channels;
    uint32_t format;
    float* samples; ///< null for an output that nobody hears
    bool hasData;
};

struct DSPExecuteContext
{
    /// Gets the parameter's value in each frame.
    void ReadParameter(uint32_t index, float* values)
    {
        Parameter& parameter = parameters[index];
        float start = parameter.value, step = 0;
        uint64_t startClock = clock;
        const auto aim = [&](uint32_t key)
        {
            step = key != kNoKey && keys[key].clock > startClock
                       ? (keys[key].value[0] - start) / float(keys[key].clock - startClock)
                       : 0;
        };
        uint32_t key = parameter.firstKey;
        aim(key);
        for (uint32_t i = 0; i < frames; ++i)
        {
            for (; key != kNoKey && clock + i > keys[key].clock; aim(key))
            {
                start = keys[key].value[0];
                startClock = keys[key].clock;
                key = keys[key].next;
            }
            values[i] = parameter.value = start + float(clock + i - startClock) * step;
        }
    }

    /// Reads frames from a stream that the node has. Returns how many there were.
    int32_t ReadProvider(uint32_t field, uint32_t item, std::span<float> samples)
    {
        void* provider = providers[uint32_t(providerStarts[field]) + item];
        return provider
                   ? CallEngine<"Quarn.Audio.DSPSampleProviderInternal::Internal_ReadFloatFromSampleProvider", int32_t>(
                         provider, samples.data(), uint32_t(samples.size()))
                   : 0;
    }
    /// Drops a stream that the node no longer needs.
    void DropProvider(uint32_t field, uint32_t item) { providers[uint32_t(providerStarts[field]) + item] = nullptr; }

    /// Handlers hear of it on the main thread: see DSPGraph::AddNodeEventHandler.
    template <class Event>
    void PostEvent(uint64_t type, const Event& event)
    {
        CallEngine<"Quarn.Audio.ExecuteContextInternal::Internal_PostEvent">(node, type, &event,
                                                                             uint32_t(sizeof(event)));
    }

    // The player knows this layout.
    static constexpr uint32_t kNoKey = ~0u;
    struct Parameter
    {
        float value;
        uint32_t firstKey;
        float min, max;
    };
    struct Key
    {
        uint32_t next;
        bool isUsed;
        uint64_t clock;
        float value[4];
    };

    uint64_t clock; ///< how many frames the graph has mixed before
    uint32_t bufferLength;
    uint32_t sampleRate;
    uint32_t frames;
    uint32_t inputCount;
    DSPSamples* inputs;
    uint32_t outputCount;
    DSPSamples* outputs;
    uint32_t parameterCount;
    Parameter* parameters;
    const Key* keys;
    uint32_t providerFieldCount;
    const int32_t* providerStarts;
    uint32_t providerCount;
    void** providers;
    void* node;
    uint64_t unused;
    uint32_t sampleCount;
    float* samples;
};

/// Declares a struct as a kernel, an update or a hook, and runs it for the player.
template <class Job>
struct AudioKernel
{
    struct Function : System::Delegate
    {
        void Invoke(Job& job, int64_t argument, int64_t reason) { Run(job, argument, reason); }
    };

    static bool Declare(const std::string& name)
    {
        Class<Job>{name};
        Class<Function, System::Delegate>(name + "Function").Method("Invoke", &Function::Invoke);
        return true;
    }

    /// Returns the player's description of the job.
    static void* GetReflectionData()
    {
        static void* const s_Data = CreateReflectionData<Function, Job>();
        return s_Data;
    }

    template <class F, class Struct>
    static void* CreateReflectionData()
    {
        return CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::CreateJobReflectionData", void*>(
            System::Type::Of<Struct>(), System::Type::Of<Struct>(), static_cast<System::Object*>(New<F>()),
            static_cast<System::Object*>(nullptr), static_cast<System::Object*>(nullptr));
    }

    /// Returns a copy, which the player frees.
    static void* Copy(const Job& job)
    {
        void* copy = CallEngine<"Quarn.Audio.AudioMemoryManager::Internal_AllocateAudioMemory", void*>(
            uint32_t(sizeof(Job)), uint32_t(alignof(Job)));
        return new (copy) Job(job);
    }

private:
    static void Run(Job& job, int64_t argument, int64_t reason)
    {
        enum
        {
            kExecute,
            kInitialize,
            kDispose
        };
        if constexpr (requires { job.Execute(*reinterpret_cast<DSPExecuteContext*>(argument)); })
            if (reason == kExecute)
                job.Execute(*reinterpret_cast<DSPExecuteContext*>(argument));
        if constexpr (requires { job.Initialize(); })
            if (reason == kInitialize)
                job.Initialize();
        if constexpr (requires { job.Dispose(); })
            if (reason == kDispose)
                job.Dispose();
    }
};

/// Changes a kernel between two mixes: a struct with `void Update(Kernel& kernel)`.
template <class Update, class Kernel>
struct AudioKernelUpdate
{
    struct Function : System::Delegate
    {
        void Invoke(Update& update, Kernel& kernel, int64_t, int64_t) { update.Update(kernel); }
    };

    static bool Declare(const std::string& name)
    {
        Class<Update>{name};
        Class<Function, System::Delegate>(name + "Function").Method("Invoke", &Function::Invoke);
        return true;
    }
    static void* GetReflectionData()
    {
        static void* const s_Data = AudioKernel<Update>::template CreateReflectionData<Function, Update>();
        return s_Data;
    }
};

// --- Graphs ---

/// Names a part of a graph.
struct DSPHandle
{
    bool operator==(const DSPHandle&) const = default;

    void* slot = nullptr;
    uint32_t version = 0;
};
struct DSPNode : DSPHandle
{
};
struct DSPConnection : DSPHandle
{
};
struct DSPUpdateRequest : DSPHandle
{
};

/// The first argument of an event's handler.
struct DSPEventSender
{
    DSPNode node;
    DSPHandle graph;
};

/// Changes that take effect together, when the block is complete.
#define CALL "Quarn.Audio.DSPCommandBlockInternal::Internal_"
struct DSPCommandBlock
{
    template <class Kernel>
    DSPNode CreateNode(const Kernel& kernel = {})
    {
        std::span<const DSPParameter> parameters;
        if constexpr (requires { Kernel::kParameters; })
            parameters = Kernel::kParameters;
        std::span<const DSPProviderField> providers;
        if constexpr (requires { Kernel::kProviders; })
            providers = Kernel::kProviders;
        DSPNode node;
        CallEngine<CALL "CreateDSPNode">(graph, handle, &node, AudioKernel<Kernel>::GetReflectionData(),
                                         AudioKernel<Kernel>::Copy(kernel), parameters.data(),
                                         uint32_t(parameters.size()), providers.data(), uint32_t(providers.size()));
        return node;
    }
    void ReleaseNode(DSPNode node) { CallEngine<CALL "ReleaseDSPNode">(graph, handle, node); }
    void AddInletPort(DSPNode node, uint32_t channels, uint32_t format = 0)
    {
        CallEngine<CALL "AddInletPort">(graph, handle, node, channels, format);
    }
    void AddOutletPort(DSPNode node, uint32_t channels, uint32_t format = 0)
    {
        CallEngine<CALL "AddOutletPort">(graph, handle, node, channels, format);
    }

    /// Changes a parameter. It takes so many frames to reach the value.
    template <class Kernel>
    void SetFloat(DSPNode node, uint32_t parameter, float value, uint32_t frames = 0)
    {
        CallEngine<CALL "SetFloat">(graph, handle, node, AudioKernel<Kernel>::GetReflectionData(), parameter, value,
                                    frames);
    }
    template <class Kernel>
    void AddFloatKey(DSPNode node, uint32_t parameter, uint64_t clock, float value)
    {
        CallEngine<CALL "AddFloatKey">(graph, handle, node, AudioKernel<Kernel>::GetReflectionData(), parameter, clock,
                                       value);
    }
    template <class Kernel>
    void SustainFloat(DSPNode node, uint32_t parameter, uint64_t clock)
    {
        CallEngine<CALL "SustainFloat">(graph, handle, node, AudioKernel<Kernel>::GetReflectionData(), parameter,
                                        clock);
    }

    /// The handler's `void Invoke(DSPUpdateRequest& request)` is called when it is done. Someone must dispose of the
    /// request: see DSPGraph.
    template <class Kernel, class Update>
    DSPUpdateRequest CreateUpdateRequest(DSPNode node, const Update& update, System::Delegate* handler = nullptr)
    {
        constexpr int32_t kPersistent = 4;
        void* copy = CallEngine<"Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::Malloc", void*>(
            int64_t(sizeof(Update)), int32_t(alignof(Update)), kPersistent);
        new (copy) Update(update);
        DSPUpdateRequest request;
        CallEngine<CALL "CreateUpdateRequest">(graph, handle, node, &request, handler, copy,
                                               AudioKernelUpdate<Update, Kernel>::GetReflectionData(),
                                               AudioKernel<Kernel>::GetReflectionData());
        return request;
    }

    DSPConnection Connect(DSPNode output, uint32_t outputPort, DSPNode input, uint32_t inputPort)
    {
        DSPConnection connection;
        CallEngine<CALL "Connect">(graph, handle, output, outputPort, input, inputPort, &connection);
        return connection;
    }
    void Disconnect(DSPNode output, uint32_t outputPort, DSPNode input, uint32_t inputPort)
    {
        CallEngine<CALL "Disconnect">(graph, handle, output, outputPort, input, inputPort);
    }
    void Disconnect(DSPConnection connection) { CallEngine<CALL "DisconnectByHandle">(graph, handle, connection); }
    /// Sets one volume for all channels, or one for each of up to four.
    void SetAttenuation(DSPConnection connection, std::initializer_list<float> volumes, uint32_t frames = 0)
    {
        CallEngine<CALL "SetAttenuation">(graph, handle, connection, volumes.begin(), uint32_t(volumes.size()), frames);
    }
    void AddAttenuationKey(DSPConnection connection, uint64_t clock, std::initializer_list<float> volumes)
    {
        CallEngine<CALL "AddAttenuationKey">(graph, handle, connection, clock, volumes.begin(),
                                             uint32_t(volumes.size()));
    }
    void SustainAttenuation(DSPConnection connection, uint64_t clock)
    {
        CallEngine<CALL "SustainAttenuation">(graph, handle, connection, clock);
    }

    // Streams of samples are named by their numbers: see AudioSampleProvider. The graph may take one over.
    void SetProvider(DSPNode node, uint32_t field, int64_t item, uint32_t id, bool isOwned = false)
    {
        CallEngine<CALL "SetSampleProvider">(graph, handle, node, field, item, id, isOwned);
    }
    void InsertProvider(DSPNode node, uint32_t field, int64_t item, uint32_t id, bool isOwned = false)
    {
        CallEngine<CALL "InsertSampleProvider">(graph, handle, node, field, item, id, isOwned);
    }
    void RemoveProvider(DSPNode node, uint32_t field, int32_t item)
    {
        CallEngine<CALL "RemoveSampleProvider">(graph, handle, node, field, item);
    }

    void Complete() { CallEngine<CALL "Complete">(graph, handle); }
    void Cancel() { CallEngine<CALL "Cancel">(graph, handle); }

    DSPHandle graph;
    DSPHandle handle;
};
#undef CALL

#define CALL "Quarn.Audio.DSPGraphInternal::Internal_"
struct DSPGraph
{
    static DSPGraph Create(uint32_t channels, uint32_t bufferLength, uint32_t sampleRate, uint32_t format = 0)
    {
        DSPGraph graph;
        CallEngine<CALL "CreateDSPGraph">(&graph.handle, format, channels, bufferLength, sampleRate);
        return graph;
    }
    void Dispose() { CallEngine<CALL "DisposeDSPGraph">(handle); }

    DSPCommandBlock CreateCommandBlock()
    {
        DSPCommandBlock block = {handle, {}};
        CallEngine<CALL "CreateDSPCommandBlock">(handle, &block.handle);
        return block;
    }
    DSPNode GetRoot()
    {
        DSPNode root;
        CallEngine<CALL "GetRootDSP">(handle, &root);
        return root;
    }
    uint64_t GetClock() { return CallEngine<CALL "GetDSPClock", uint64_t>(handle); }

    /// Adds a handler, which has `void Invoke(DSPEventSender& sender, void* event)`.
    uint32_t AddNodeEventHandler(uint64_t type, System::Delegate* handler)
    {
        return CallEngine<CALL "AddNodeEventHandler", uint32_t>(handle, type, handler);
    }
    bool RemoveNodeEventHandler(uint32_t id) { return CallEngine<CALL "RemoveNodeEventHandler", bool>(handle, id); }
    void DisposeUpdateRequest(DSPUpdateRequest request)
    {
        CallEngine<"Quarn.Audio.DSPNodeUpdateRequestHandleInternal::Internal_Dispose">(handle, request);
    }
    /// Calls handlers, and ends the kernels of released nodes. Call it once a frame.
    void Update() { CallEngine<CALL "Update">(handle); }

    // These are for scripts that mix the graph themselves.
    static constexpr uint32_t kJobified = 1, kSynchronous = 2, kWithLeaves = 4;
    void BeginMix(uint32_t frames, uint32_t mode = kJobified) { CallEngine<CALL "BeginMix">(handle, frames, mode); }
    void ReadMix(float* samples, uint32_t frames) { CallEngine<CALL "ReadMix">(handle, samples, frames); }

    DSPHandle handle;
};
#undef CALL

// --- Hooks ---

struct AudioOutputFormat
{
    uint32_t channels;
    uint32_t speakerMode;
    uint64_t bufferLength;
    uint32_t sampleRate;
};

/// Adds to what the game plays. The struct has any of these methods, which the mixer calls:
///
///     void Begin(const AudioOutputFormat& format);  // once
///     void BeginBlock(int32_t samples);             // counts are of all channels
///     void ReadBlock(float* samples);               // channel after channel
///     void Dispose();                               // at last, on the main thread
template <class Hook>
struct AudioOutputHook
{
    struct Function : System::Delegate
    {
        void Invoke(Hook& hook, int64_t argument, int64_t reason)
        {
            enum
            {
                kBeginBlock = 0,
                kReadBlock = 1,
                kDispose = 3,
                kBegin = 4
            };
            if constexpr (requires { hook.Begin(*reinterpret_cast<const AudioOutputFormat*>(argument)); })
                if (reason == kBegin)
                    hook.Begin(*reinterpret_cast<const AudioOutputFormat*>(argument));
            if constexpr (requires { hook.BeginBlock(int32_t(argument)); })
                if (reason == kBeginBlock)
                    hook.BeginBlock(int32_t(argument));
            if (reason == kReadBlock)
                hook.ReadBlock(*reinterpret_cast<float**>(argument));
            if constexpr (requires { hook.Dispose(); })
                if (reason == kDispose)
                    hook.Dispose();
        }
    };

    static bool Declare(const std::string& name)
    {
        Class<Hook>{name};
        Class<Function, System::Delegate>(name + "Function").Method("Invoke", &Function::Invoke);
        return true;
    }

    static AudioOutputHook Create(const Hook& hook)
    {
        static void* const s_Data = AudioKernel<Hook>::template CreateReflectionData<Function, Hook>();
        AudioOutputHook result;
        CallEngine<"Quarn.Audio.AudioOutputHookManager::Internal_CreateAudioOutputHook">(&result.handle, s_Data,
                                                                                         AudioKernel<Hook>::Copy(hook));
        return result;
    }
    void Dispose() { CallEngine<"Quarn.Audio.AudioOutputHookManager::Internal_DisposeAudioOutputHook">(handle); }

    DSPHandle handle;
};

} // namespace QuarnEngine
