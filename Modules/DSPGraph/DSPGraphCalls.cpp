#include "Modules/DSPGraph/DSPGraphCalls.h"

#include "Modules/DSPGraph/AudioOutputHookManager.h"
#include "Modules/DSPGraph/DSPGraphRegistry.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>

template <>
constexpr bool kIsHeldByAddress<DSPNode> = true;

namespace
{
// --- Handles that scripts pass ---

struct GraphArgument : DSPHandle
{
    ScriptingExceptionPtr CheckForScript() const
    {
        return ResolveGraph(*this) ? nullptr : CreateArgumentException("Invalid Graph Handle");
    }
    DSPGraph* operator->() const { return ResolveGraph(*this); }
};

struct BlockArgument : DSPHandle
{
    ScriptingExceptionPtr CheckForScript() const
    {
        return IsValid() ? nullptr : CreateArgumentException("Invalid Handle");
    }
};

/// Of something that may still wait to be made.
struct LiveArgument : DSPHandle
{
    ScriptingExceptionPtr CheckForScript() const
    {
        return IsLive() ? nullptr : CreateArgumentException("Invalid Handle");
    }
};

/// A node that scripts may change.
struct NodeArgument : LiveArgument
{
    ScriptingExceptionPtr CheckForScript() const
    {
        if (const ScriptingExceptionPtr exception = LiveArgument::CheckForScript())
            return exception;
        return GetIndex() == 0 ? CreateArgumentException("Cannot modify root DSPGraph node") : nullptr;
    }
};

// --- Command blocks ---

void AddFloatKey(const GraphArgument& graph, const BlockArgument& block, DSPCommands::AddParameterKey&& key,
                 const char* tooLate, ScriptingExceptionPtr* exception)
{
    if (key.clock < graph->GetDSPClock())
        *exception = CreateArgumentException("%s", tooLate);
    else
        graph->Record(block, std::move(key));
}

/// One value is for all channels.
bool ReadAttenuation(const float* values, uint8_t count, Float4& attenuation, ScriptingExceptionPtr* exception)
{
    if (count < 1 || count > 4)
    {
        *exception = CreateArgumentException("Per-channel attenuation not supported for more than 4 channels.");
        return false;
    }
    attenuation = count == 1 ? Splat(*values) : Float4{};
    for (int i = 0; i < count; ++i)
        attenuation[i] = values[i];
    return true;
}

int32_t ReadItemIndex(int64_t index)
{
    return int32_t(std::clamp<int64_t>(index, -1, INT32_MAX));
}

#define BLOCK "Quarn.Audio.DSPCommandBlockInternal::Internal_"
void BindCommandBlockCalls()
{
    using Graph = const GraphArgument&;
    using Block = const BlockArgument&;
    using Node = const NodeArgument&;
    using Live = const LiveArgument&;

    BindInternalCall(
        BLOCK "CreateDSPNode",
        [](Graph graph, Block block, DSPHandle& node, JobReflectionData* job, void* data,
           const DSPParameterDescription* parameters, uint32_t parameterCount,
           const DSPSampleProviderDescription* providers, uint32_t providerCount)
        {
            if (job)
                job->EnsureReady();
            node = graph->CreateNode(block, job, data, {parameters, parameterCount}, {providers, providerCount});
        });
    BindInternalCall(BLOCK "ReleaseDSPNode",
                     [](Graph graph, Block block, Node node) { graph->Record(block, DSPCommands::ReleaseNode{node}); });
    BindInternalCall(BLOCK "AddInletPort",
                     [](Graph graph, Block block, Node node, uint32_t channelCount, uint32_t format) {
                         graph->Record(block, DSPCommands::AddPort{node, {channelCount, format}, true});
                     });
    BindInternalCall(BLOCK "AddOutletPort",
                     [](Graph graph, Block block, Node node, uint32_t channelCount, uint32_t format) {
                         graph->Record(block, DSPCommands::AddPort{node, {channelCount, format}, false});
                     });

    BindInternalCall(BLOCK "SetFloat",
                     [](Graph graph, Block block, Node node, const JobReflectionData* job, uint32_t parameter,
                        float value, uint32_t frameCount) {
                         graph->Record(block, DSPCommands::SetParameter{{node, job, parameter}, value, frameCount});
                     });
    BindInternalCall(BLOCK "AddFloatKey",
                     [](Graph graph, Block block, Node node, const JobReflectionData* job, uint32_t parameter,
                        uint64_t clock, float value, ScriptingExceptionPtr* exception)
                     {
                         AddFloatKey(graph, block, {{node, job, parameter}, clock, value, false},
                                     "Cannot schedule new key in DSP clock past", exception);
                     });
    BindInternalCall(BLOCK "SustainFloat",
                     [](Graph graph, Block block, Node node, const JobReflectionData* job, uint32_t parameter,
                        uint64_t clock, ScriptingExceptionPtr* exception)
                     {
                         AddFloatKey(graph, block, {{node, job, parameter}, clock, 0, true},
                                     "Cannot schedule new sustain in DSP clock past", exception);
                     });

    BindInternalCall(
        BLOCK "UpdateAudioJob",
        [](Graph graph, Block block, Node node, void* data, JobReflectionData* update, const JobReflectionData* job)
        {
            if (update)
                update->EnsureReady();
            graph->Record(block, DSPCommands::UpdateKernel{node, {}, {}, data, update, job});
        });
    BindInternalCall(BLOCK "CreateUpdateRequest",
                     [](Graph graph, Block block, Node node, DSPHandle& request, ScriptingObjectPtr callback,
                        void* data, JobReflectionData* update, const JobReflectionData* job)
                     {
                         if (update)
                             update->EnsureReady();
                         request = graph->CreateUpdateRequest(block, {node, {}, {}, data, update, job}, callback);
                     });

    BindInternalCall(
        BLOCK "Connect",
        [](Graph graph, Block block, Node source, uint32_t sourcePort, Live destination, uint32_t destinationPort,
           DSPHandle& connection)
        {
            connection = graph->CreateHandle();
            graph->Record(block, DSPCommands::Connect{connection, source, sourcePort, destination, destinationPort});
        });
    BindInternalCall(
        BLOCK "Disconnect",
        [](Graph graph, Block block, Node source, uint32_t sourcePort, Live destination, uint32_t destinationPort) {
            graph->Record(block, DSPCommands::Disconnect{source, sourcePort, destination, destinationPort});
        });
    BindInternalCall(BLOCK "DisconnectByHandle", [](Graph graph, Block block, Live connection)
                     { graph->Record(block, DSPCommands::DisconnectByHandle{connection}); });
    BindInternalCall(BLOCK "SetAttenuation",
                     [](Graph graph, Block block, Live connection, const float* values, uint8_t count,
                        uint32_t frameCount, ScriptingExceptionPtr* exception)
                     {
                         Float4 attenuation;
                         if (ReadAttenuation(values, count, attenuation, exception))
                             graph->Record(block, DSPCommands::SetAttenuation{connection, attenuation, frameCount});
                     });
    BindInternalCall(
        BLOCK "AddAttenuationKey",
        [](Graph graph, Block block, Live connection, uint64_t clock, const float* values, uint8_t count,
           ScriptingExceptionPtr* exception)
        {
            Float4 attenuation;
            if (ReadAttenuation(values, count, attenuation, exception))
                graph->Record(block, DSPCommands::AddAttenuationKey{connection, clock, attenuation, false});
        });
    BindInternalCall(BLOCK "SustainAttenuation",
                     [](Graph graph, Block block, Live connection, uint64_t clock) {
                         graph->Record(block, DSPCommands::AddAttenuationKey{connection, clock, {}, true});
                     });

    BindInternalCall(
        BLOCK "SetSampleProvider",
        [](Graph graph, Block block, const DSPHandle& node, uint32_t array, int64_t item, uint32_t id, bool isOwned)
        {
            graph->Record(block, DSPCommands::SetSampleProvider{node, SampleProviderRef(id), array, ReadItemIndex(item),
                                                                false, isOwned});
        });
    BindInternalCall(BLOCK "InsertSampleProvider",
                     [](Graph graph, Block block, const DSPHandle& node, uint32_t array, int64_t item, uint32_t id,
                        bool isOwned, ScriptingExceptionPtr* exception)
                     {
                         if (id == 0)
                             *exception = CreateArgumentException("Received invalid AudioSampleProvider id.");
                         else
                             graph->Record(block, DSPCommands::SetSampleProvider{node, SampleProviderRef(id), array,
                                                                                 ReadItemIndex(item), true, isOwned});
                     });
    BindInternalCall(BLOCK "RemoveSampleProvider",
                     [](Graph graph, Block block, const DSPHandle& node, uint32_t array, int32_t item) {
                         graph->Record(block, DSPCommands::RemoveSampleProvider{node, array, item});
                     });

    BindInternalCall(BLOCK "Complete",
                     [](Graph graph, const DSPHandle& block)
                     {
                         if (graph->HasCommandBlock(block))
                             graph->CompleteCommandBlock(block);
                     });
    BindInternalCall(BLOCK "Cancel",
                     [](Graph graph, const DSPHandle& block, ScriptingExceptionPtr* exception)
                     {
                         if (graph->HasCommandBlock(block))
                             graph->CancelCommandBlock(block);
                         else
                             *exception = CreateArgumentException("Invalid Handle");
                     });
}

// --- Graphs ---

void BeginMix(const GraphArgument& graph, uint32_t frameCount, uint32_t mode, ScriptingExceptionPtr* exception)
{
    const bool isJobified = mode & DSPGraph::kJobified, isSynchronous = mode & DSPGraph::kSynchronous;
    if (isJobified == isSynchronous)
        *exception = CreateArgumentException("Execution mode must contain exactly one of: (jobified, synchronous)");
    else if (graph->IsDriven())
        *exception = CreateInvalidOperationException("Cannot explicitly call BeginMix on a graph that is driven.");
    else
        graph->BeginMix(frameCount, mode);
}

void ReadMix(const GraphArgument& graph, float* samples, uint32_t frameCount, ScriptingExceptionPtr* exception)
{
    const uint32_t size = graph->GetChannelCount() * frameCount;
    const uint32_t mixSize = graph->GetChannelCount() * graph->GetMixFrameCount();
    if (graph->IsDriven())
        *exception = CreateInvalidOperationException("Cannot explicitly call ReadMix on a graph that is driven.");
    else if (size != mixSize)
        *exception = CreateInvalidOperationException("Incompatible buffer passed to ReadMix, buffer of size %u does "
                                                     "not match previous read length %u",
                                                     size, mixSize);
    else
        graph->ReadMix(samples, frameCount);
}

bool AssertMixerThread(void*, ScriptingExceptionPtr* exception)
{
    AudioModuleInterface* audio = GetAudioModuleInterface();
    if (audio && audio->CanMix())
        return true;
    *exception = CreateInvalidOperationException("This operation must be performed on the mixer thread");
    return false;
}

bool IsOnMainThread(void*, ScriptingExceptionPtr* exception)
{
    if (CurrentThread::IsMainThread())
        return true;
    *exception = CreateInvalidOperationException("This operation must be performed on the main thread");
    return false;
}

// --- Jobs that scripts run by themselves ---

void RunJob(void* data, JobReflectionData* job, uint64_t argument, AudioKernelMemory* memory,
            AudioKernel::Reason reason)
{
    job->EnsureReady();
    RunAudioJobs(memory, {{data, job}}, 0, argument, reason);
}

void ExecuteUpdateJob(void* updateData, JobReflectionData* update, void* data, JobReflectionData* job,
                      AudioKernelMemory* memory, const DSPHandle& request, JobFence& fence)
{
    update->EnsureReady();
    job->EnsureReady();
    RunAudioJobs(memory, {{updateData, update}, {data, job}}, 0, 0, AudioKernel::kExecute);
    CompleteManualJobFence(fence);
}

/// One of the jobs that scripts schedule together.
struct ScheduledJob
{
    JobReflectionData* job;
    void* data;
    uint64_t argument;
    AudioKernelMemory* memory;
    uint32_t entryPoint;
    uint32_t firstFence; ///< its own; behind it are those that it waits for
    uint32_t fenceCount;
};
static_assert(sizeof(ScheduledJob) == 48);

void ScheduleJobs(const JobFence& dependency, ScheduledJob* jobs, uint32_t count, void* unused, JobFence** fences)
{
    constexpr int32_t kJobsPerBatch = 1000;
    JobBatchDispatcher dispatcher(kJobsPerBatch);
    dynamic_array<JobFence> dependencies(kMemTempAlloc);
    for (ScheduledJob& job : std::span(jobs, count))
    {
        dependencies.clear();
        for (uint32_t i = 1; i < job.fenceCount; ++i)
            dependencies.push_back(*fences[job.firstFence + i]);
        dispatcher.ScheduleJobMultipleDependencies(
            *fences[job.firstFence],
            [](void* userData)
            {
                const auto& job = *static_cast<const ScheduledJob*>(userData);
                RunAudioJobs(job.memory, {{job.data, job.job}}, int(job.entryPoint), job.argument,
                             AudioKernel::kRunInGraph);
            },
            &job, dependencies.data(), dependencies.size());
    }
}

#define GRAPH "Quarn.Audio.DSPGraphInternal::Internal_"
void BindGraphCalls()
{
    using Graph = const GraphArgument&;
    BindInternalCall(
        GRAPH "CreateDSPGraph",
        [](DSPHandle& graph, uint32_t format, uint32_t channelCount, uint32_t bufferLength, uint32_t sampleRate) {
            graph = CreateDSPGraph({{channelCount, format}, bufferLength, sampleRate, false});
        });
    BindInternalCall(GRAPH "DisposeDSPGraph", [](Graph graph) { DisposeDSPGraph(graph); });
    BindInternalCall(GRAPH "CreateDSPCommandBlock",
                     [](Graph graph, DSPHandle& block) { block = graph->CreateCommandBlock(); });
    BindInternalCall(GRAPH "AddNodeEventHandler", [](Graph graph, uint64_t eventType, ScriptingObjectPtr handler)
                     { return graph->AddNodeEventHandler(eventType, handler); });
    BindInternalCall(GRAPH "RemoveNodeEventHandler",
                     [](Graph graph, uint32_t id) { return graph->RemoveNodeEventHandler(id); });
    BindInternalCall(GRAPH "GetRootDSP", [](Graph graph, DSPHandle& root) { root = graph->GetRoot(); });
    BindInternalCall(GRAPH "GetDSPClock", [](Graph graph) { return graph->GetDSPClock(); });
    BindInternalCall<&BeginMix>(GRAPH "BeginMix");
    BindInternalCall<&ReadMix>(GRAPH "ReadMix");
    BindInternalCall(GRAPH "Update", [](Graph graph) { graph->Update(); });
    BindInternalCall<&AssertMixerThread>(GRAPH "AssertMixerThread");
    BindInternalCall<&IsOnMainThread>(GRAPH "AssertMainThread");
    BindInternalCall(GRAPH "AllocateHandle_Injected",
                     [](const DSPHandle& graph, DSPHandle& handle, ScriptingExceptionPtr* exception)
                     {
                         DSPGraph* found = ResolveGraph(graph);
                         handle = found ? found->CreateHandle() : DSPHandle();
                         if (!found)
                             *exception = CreateArgumentException("Invalid Graph Handle");
                     });

    BindInternalCall(GRAPH "InitializeJob", [](void* data, JobReflectionData* job, AudioKernelMemory* memory)
                     { RunJob(data, job, 0, memory, AudioKernel::kInitialize); });
    BindInternalCall(GRAPH "ExecuteJob",
                     [](void* data, JobReflectionData* job, uint64_t context, AudioKernelMemory* memory)
                     { RunJob(data, job, context, memory, AudioKernel::kExecute); });
    BindInternalCall<&ExecuteUpdateJob>(GRAPH "ExecuteUpdateJob");
    BindInternalCall(GRAPH "DisposeJob", [](void* data, JobReflectionData* job, AudioKernelMemory* memory)
                     { RunJob(data, job, 0, memory, AudioKernel::kDispose); });
    BindInternalCall<&ScheduleJobs>(GRAPH "ScheduleGraph_Injected");
    BindInternalCall(GRAPH "SyncFenceNoWorkSteal_Injected", [](const JobFence& fence) { WaitForFence(fence, true); });
}

// --- Update requests ---

/// Null, with an exception, when there is none.
const DSPGraph::UpdateRequest* FindRequest(const GraphArgument& graph, const DSPHandle& request,
                                           ScriptingExceptionPtr* exception)
{
    const DSPGraph::UpdateRequest* found = graph->FindUpdateRequest(request);
    if (!found)
        *exception = CreateArgumentException("Invalid Handle");
    return found;
}

#define REQUEST "Quarn.Audio.DSPNodeUpdateRequestHandleInternal::Internal_"
void BindUpdateRequestCalls()
{
    using Graph = const GraphArgument&;
    BindInternalCall(REQUEST "GetUpdateJobData",
                     [](Graph graph, const DSPHandle& request, ScriptingExceptionPtr* exception) -> void*
                     {
                         const auto* found = FindRequest(graph, request, exception);
                         return found ? found->data : nullptr;
                     });
    BindInternalCall(REQUEST "HasError",
                     [](Graph graph, const DSPHandle& request, ScriptingExceptionPtr* exception)
                     {
                         const auto* found = FindRequest(graph, request, exception);
                         return found && found->hasError;
                     });
    BindInternalCall(REQUEST "GetDSPNode",
                     [](Graph graph, const DSPHandle& request, DSPHandle& node, ScriptingExceptionPtr* exception)
                     {
                         if (const auto* found = FindRequest(graph, request, exception))
                             node = found->node;
                     });
    BindInternalCall(REQUEST "GetFence",
                     [](Graph graph, const DSPHandle& request, JobFence& fence, ScriptingExceptionPtr* exception)
                     {
                         if (const auto* found = FindRequest(graph, request, exception))
                             fence = found->fence;
                     });
    BindInternalCall(REQUEST "Dispose",
                     [](Graph graph, const DSPHandle& request, ScriptingExceptionPtr* exception)
                     {
                         if (FindRequest(graph, request, exception))
                             graph->DisposeUpdateRequest(request);
                     });
}

// --- Sample providers ---

int32_t ReadUnsupportedSamples(uint64_t, void*, void*, void*, ScriptingExceptionPtr* exception)
{
    *exception = CreateQuarnException("Not Implemented.");
    return -1;
}

int32_t ReadSamples(AudioSampleProvider& provider, float* samples, uint32_t count, ScriptingExceptionPtr* exception)
{
    if (samples || count == 0)
        return int32_t(GetAudioModuleInterface()->ConsumeSampleFrames(provider, samples, count));
    *exception = CreateArgumentException("Sample buffer cannot be null.");
    return -1;
}

SampleProviderRef FindProvider(uint32_t id, ScriptingExceptionPtr* exception)
{
    SampleProviderRef provider(id);
    if (!provider)
        *exception = CreateArgumentException("Received invalid AudioSampleProvider id.");
    return provider;
}

/// The engine's address of one that the script holds.
AudioSampleProvider& GetProvider(void* address)
{
    return *static_cast<AudioSampleProvider*>(address);
}

#define PROVIDER "Quarn.Audio.DSPSampleProviderInternal::Internal_"
void BindSampleProviderCalls()
{
    for (const char* name : {PROVIDER "ReadUInt8FromSampleProvider", PROVIDER "ReadSInt16FromSampleProvider",
                             PROVIDER "ReadUInt8FromSampleProviderById", PROVIDER "ReadSInt16FromSampleProviderById"})
        BindInternalCall<&ReadUnsupportedSamples>(name);

    BindInternalCall(PROVIDER "ReadFloatFromSampleProvider",
                     [](void* provider, float* samples, uint32_t count, ScriptingExceptionPtr* exception)
                     { return ReadSamples(GetProvider(provider), samples, count, exception); });
    BindInternalCall(
        PROVIDER "GetChannelCount", [](void* provider)
        { return uint8_t(GetAudioModuleInterface()->GetSampleProviderChannelCount(GetProvider(provider))); });
    BindInternalCall(PROVIDER "GetSampleRate", [](void* provider)
                     { return GetAudioModuleInterface()->GetSampleProviderSampleRate(GetProvider(provider)); });

    BindInternalCall(PROVIDER "ReadFloatFromSampleProviderById",
                     [](uint32_t id, float* samples, uint32_t count, ScriptingExceptionPtr* exception)
                     {
                         const SampleProviderRef provider = FindProvider(id, exception);
                         return provider ? ReadSamples(*provider.Get(), samples, count, exception) : -1;
                     });
    BindInternalCall(PROVIDER "GetChannelCountById",
                     [](uint32_t id, ScriptingExceptionPtr* exception)
                     {
                         const SampleProviderRef provider = FindProvider(id, exception);
                         return provider
                                    ? uint8_t(GetAudioModuleInterface()->GetSampleProviderChannelCount(*provider.Get()))
                                    : uint8_t(255);
                     });
    BindInternalCall(PROVIDER "GetSampleRateById",
                     [](uint32_t id, ScriptingExceptionPtr* exception)
                     {
                         const SampleProviderRef provider = FindProvider(id, exception);
                         return provider ? GetAudioModuleInterface()->GetSampleProviderSampleRate(*provider.Get())
                                         : ~0u;
                     });
}

// --- Memory, hooks, events ---

void BindOtherCalls()
{
    BindInternalCall("Quarn.Audio.AudioMemoryManager::Internal_AllocateAudioMemory",
                     [](uint32_t size, uint32_t alignment) { return AllocateWithLabel(size, alignment, kMemAudio); });
    BindInternalCall("Quarn.Audio.AudioMemoryManager::Internal_FreeAudioMemory",
                     [](void* memory) { FreeWithLabel(memory, kMemAudio); });
    BindInternalCall("Quarn.Audio.AudioOutputHookManager::Internal_CreateAudioOutputHook",
                     [](DSPHandle& hook, JobReflectionData* job, void* data)
                     {
                         if (job)
                             job->EnsureReady();
                         hook = AudioOutputHookManager::Get().AsyncCreateAudioOutput(job, data);
                     });
    BindInternalCall("Quarn.Audio.AudioOutputHookManager::Internal_DisposeAudioOutputHook",
                     [](const DSPHandle& hook, ScriptingExceptionPtr* exception)
                     {
                         if (hook.IsLive())
                             AudioOutputHookManager::Get().AsyncDisposeAudioOutput(hook);
                         else
                             *exception = CreateArgumentException("Disposing invalid AudioOutputHook");
                     });
    BindInternalCall("Quarn.Audio.ExecuteContextInternal::Internal_PostEvent",
                     [](const DSPNode& node, uint64_t eventType, const void* data, uint32_t size)
                     { DSPGraph::PostNodeEvent(node, eventType, data, size); });
}
} // namespace

void BindDSPGraphCalls()
{
    BindOtherCalls();
    BindCommandBlockCalls();
    BindGraphCalls();
    BindUpdateRequestCalls();
    BindSampleProviderCalls();
}
