/*
 * Gives scripts their calls into the DSP graph, by binding native functions to the names under
 * which scripts know them. Most calls that change a graph do not touch it: they check what can be
 * checked at once, then record a command in a command block, and the graph changes when the mixing
 * side applies the completed block. Handles come in as small argument types whose CheckForScript
 * yields the exception to raise, and the functions rely on that check having passed. Other groups
 * run or schedule audio jobs, look into update requests, read sample providers and manage audio
 * memory and output hooks.
 */
#include "Modules/DSPGraph/DSPGraphCalls.h"

#include "Modules/DSPGraph/AudioOutputHookManager.h"
#include "Modules/DSPGraph/DSPGraphRegistry.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>

// Jobs get the address of their node as an argument, as in DSPGraph::RunUpdate, and PostEvent
// takes a DSPNode back. The specialization has to stand before the bindings below, because a
// template must be specialized before its first use would instantiate the general form.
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
    // Looks the graph up anew at each use and does not test for null, so it may only be used on a
    // handle that has passed CheckForScript.
    DSPGraph* operator->() const { return ResolveGraph(*this); }
};

// Asks for IsValid, which is stricter than the IsLive of LiveArgument. A node or connection can
// thus be named in the same block that creates it, while the block itself must already be there.
struct BlockArgument : DSPHandle
{
    ScriptingExceptionPtr CheckForScript() const
    {
        return IsValid() ? nullptr : CreateArgumentException("Invalid Handle");
    }
};

/// A handle of something that is there, or that still waits to be made.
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
        // The handle must be live before its index is worth reading, so this check comes first.
        if (const ScriptingExceptionPtr exception = LiveArgument::CheckForScript())
            return exception;
        // The root has index 0. Connect and Disconnect take their destination as Live instead of
        // Node, so that scripts can still connect other nodes to the root.
        return GetIndex() == 0 ? CreateArgumentException("Cannot modify root DSPGraph node") : nullptr;
    }
};

using Graph = const GraphArgument&;
using Block = const BlockArgument&;
using Node = const NodeArgument&;
using Live = const LiveArgument&;

// --- Command blocks ---

void RecordKey(Graph graph, Block block, DSPCommands::AddParameterKey&& key, const char* tooLate,
               ScriptingExceptionPtr* exception)
{
    // A key at exactly the current clock is still accepted. With the clock at 4096, a key at 4095
    // raises the exception and one at 4096 is recorded.
    if (key.clock < graph->GetDSPClock())
        *exception = CreateArgumentException("%s", tooLate);
    else
        graph->Record(block, std::move(key));
}

/// Reads a gain for each channel. A single one counts for all of them.
bool ReadAttenuation(const float* values, uint8_t count, Float4& attenuation, ScriptingExceptionPtr* exception)
{
    // A count of 0 is refused with the same message. The check comes before anything is read or
    // written, so a refused call leaves attenuation as it was.
    if (count < 1 || count > 4)
    {
        *exception = CreateArgumentException("Per-channel attenuation not supported for more than 4 channels.");
        return false;
    }
    // One value of 0.5 fills all four lanes with 0.5. Two values, 0.5 and 0.25, go to the first
    // two lanes, and the others stay as Float4{} makes them.
    attenuation = count == 1 ? Splat(*values) : Float4{};
    for (int i = 0; i < count; ++i)
        attenuation[i] = values[i];
    return true;
}

// Narrows the index without wrapping. Negative values become -1, which means appending when a
// provider is inserted and is out of range when one is set. Values that are too large become
// INT32_MAX, which fails the size check when the command is applied. For example, 4294967296
// becomes 2147483647, where a plain cast would give 0 and hit the first item.
int32_t ReadItemIndex(int64_t index)
{
    return int32_t(std::clamp<int64_t>(index, -1, INT32_MAX));
}

void CreateDSPNode(Graph graph, Block block, DSPHandle& node, JobReflectionData* job, void* data,
                   const DSPParameterDescription* parameters, uint32_t parameterCount,
                   const DSPSampleProviderDescription* providers, uint32_t providerCount)
{
    // The job may be null. If there is one, it is made ready here, in the call of the script,
    // before the graph gets hold of it.
    if (job)
        job->EnsureReady();
    // The handle comes back at once, but the node enters the table of the graph only when its
    // CreateNode command is applied. Until then the handle is good for recording further commands.
    node = graph->CreateNode(block, job, data, {parameters, parameterCount}, {providers, providerCount});
}

void ReleaseDSPNode(Graph graph, Block block, Node node)
{
    // The node keeps working until the block is applied; then its connections go with it.
    graph->Record(block, DSPCommands::ReleaseNode{node});
}

void AddInletPort(Graph graph, Block block, Node node, uint32_t channelCount, uint32_t format)
{
    // The last member makes it an input. Ports are appended when the command is applied, so the
    // order of these calls gives the port numbers that Connect uses, counted separately for inputs
    // and outputs.
    graph->Record(block, DSPCommands::AddPort{node, {channelCount, format}, true});
}

void AddOutletPort(Graph graph, Block block, Node node, uint32_t channelCount, uint32_t format)
{
    graph->Record(block, DSPCommands::AddPort{node, {channelCount, format}, false});
}

void SetFloat(Graph graph, Block block, Node node, const JobReflectionData* job, uint32_t parameter, float value,
              uint32_t frameCount)
{
    // The job only says which kernel type the script believes the node to have. It is compared
    // when the command is applied and never run from here, so it needs no EnsureReady.
    graph->Record(block, DSPCommands::SetParameter{{node, job, parameter}, value, frameCount});
}

void AddFloatKey(Graph graph, Block block, Node node, const JobReflectionData* job, uint32_t parameter, uint64_t clock,
                 float value, ScriptingExceptionPtr* exception)
{
    RecordKey(graph, block, {{node, job, parameter}, clock, value, false}, "Cannot schedule new key in DSP clock past",
              exception);
}

void SustainFloat(Graph graph, Block block, Node node, const JobReflectionData* job, uint32_t parameter, uint64_t clock,
                  ScriptingExceptionPtr* exception)
{
    // The value of 0 is not used: for a sustained key, the graph passes on a null pointer in place
    // of the value.
    RecordKey(graph, block, {{node, job, parameter}, clock, 0, true}, "Cannot schedule new sustain in DSP clock past",
              exception);
}

// Lets an update job work on the kernel of a node, with nobody asking for the result.
// CreateUpdateRequest is the variant that reports back.
void UpdateAudioJob(Graph graph, Block block, Node node, void* data, JobReflectionData* update,
                    const JobReflectionData* job)
{
    if (update)
        update->EnsureReady();
    // The empty members are the fence and the request. Without a live request, the mixing side
    // frees data once the command is applied, whether the update ran or not, so the script must
    // not use or free it after this call.
    graph->Record(block, DSPCommands::UpdateKernel{node, {}, {}, data, update, job});
}

void CreateUpdateRequest(Graph graph, Block block, Node node, DSPHandle& request, ScriptingObjectPtr callback,
                         void* data, JobReflectionData* update, const JobReflectionData* job)
{
    if (update)
        update->EnsureReady();
    // With a request, data is not freed when the command is applied. It goes back in a kUpdateDone
    // message together with the outcome, and scripts reach both through the calls on update
    // requests below.
    request = graph->CreateUpdateRequest(block, {node, {}, {}, data, update, job}, callback);
}

void Connect(Graph graph, Block block, Node source, uint32_t sourcePort, Live destination, uint32_t destinationPort,
             DSPHandle& connection)
{
    // The handle is made here rather than when the command is applied, so that the script can set
    // the attenuation of the connection in the same block. If the graph refuses the connection,
    // for example because it would close a cycle, the handle gets no index and later commands with
    // it find nothing.
    connection = graph->CreateHandle();
    graph->Record(block, DSPCommands::Connect{connection, source, sourcePort, destination, destinationPort});
}

void Disconnect(Graph graph, Block block, Node source, uint32_t sourcePort, Live destination, uint32_t destinationPort)
{
    // Names the connection by its two ends, which works without its handle. If no such connection
    // exists when the command is applied, an error is logged.
    graph->Record(block, DSPCommands::Disconnect{source, sourcePort, destination, destinationPort});
}

void DisconnectByHandle(Graph graph, Block block, Live connection)
{
    // Unlike Disconnect, this is silently ignored if the connection has gone by the time the
    // command is applied, for example together with one of its nodes.
    graph->Record(block, DSPCommands::DisconnectByHandle{connection});
}

void SetAttenuation(Graph graph, Block block, Live connection, const float* values, uint8_t count, uint32_t frameCount,
                    ScriptingExceptionPtr* exception)
{
    Float4 attenuation;
    // On failure ReadAttenuation has already set the exception, and nothing is recorded.
    if (ReadAttenuation(values, count, attenuation, exception))
        graph->Record(block, DSPCommands::SetAttenuation{connection, attenuation, frameCount});
}

void AddAttenuationKey(Graph graph, Block block, Live connection, uint64_t clock, const float* values, uint8_t count,
                       ScriptingExceptionPtr* exception)
{
    Float4 attenuation;
    if (ReadAttenuation(values, count, attenuation, exception))
        graph->Record(block, DSPCommands::AddAttenuationKey{connection, clock, attenuation, false});
}

void SustainAttenuation(Graph graph, Block block, Live connection, uint64_t clock)
{
    // The empty value is not used, as in SustainFloat, because the last member marks the key as
    // sustained.
    graph->Record(block, DSPCommands::AddAttenuationKey{connection, clock, {}, true});
}

void SetSampleProvider(Graph graph, Block block, const DSPHandle& node, uint32_t array, int64_t item, uint32_t id,
                       bool isOwned)
{
    // The node is a bare handle without the checks of NodeArgument. If it leads to no node, that
    // shows only when the command is applied, as an error in the log. The false makes this a
    // replacement of an existing item, so an index of -1 is refused there.
    graph->Record(
        block, DSPCommands::SetSampleProvider{node, SampleProviderRef(id), array, ReadItemIndex(item), false, isOwned});
}

void InsertSampleProvider(Graph graph, Block block, const DSPHandle& node, uint32_t array, int64_t item, uint32_t id,
                          bool isOwned, ScriptingExceptionPtr* exception)
{
    // An insertion needs a provider, so 0 is refused here, while SetSampleProvider lets it pass.
    if (id == 0)
        *exception = CreateArgumentException("Received invalid AudioSampleProvider id.");
    else
        graph->Record(block, DSPCommands::SetSampleProvider{node, SampleProviderRef(id), array, ReadItemIndex(item),
                                                            true, isOwned});
}

void RemoveSampleProvider(Graph graph, Block block, const DSPHandle& node, uint32_t array, int32_t item)
{
    // A negative item removes all providers of the array. The index already has 32 bits, so it
    // needs no ReadItemIndex.
    graph->Record(block, DSPCommands::RemoveSampleProvider{node, array, item});
}

void Complete(Graph graph, const DSPHandle& block)
{
    // A block that the graph does not know is silently ignored here, whereas Cancel raises an
    // exception for it. Both take a bare handle, so that this test decides and not the check of
    // BlockArgument.
    if (graph->HasCommandBlock(block))
        graph->CompleteCommandBlock(block);
}

void Cancel(Graph graph, const DSPHandle& block, ScriptingExceptionPtr* exception)
{
    if (graph->HasCommandBlock(block))
        graph->CancelCommandBlock(block);
    else
        *exception = CreateArgumentException("Invalid Handle");
}

// Adjacent string literals are joined when compiling, so that BLOCK "Connect" yields the whole
// name of the call. The macros of the other groups work in the same way.
#define BLOCK "Quarn.Audio.DSPCommandBlockInternal::Internal_"
void BindCommandBlockCalls()
{
    BindInternalCall<&CreateDSPNode>(BLOCK "CreateDSPNode");
    BindInternalCall<&ReleaseDSPNode>(BLOCK "ReleaseDSPNode");
    BindInternalCall<&AddInletPort>(BLOCK "AddInletPort");
    BindInternalCall<&AddOutletPort>(BLOCK "AddOutletPort");

    BindInternalCall<&SetFloat>(BLOCK "SetFloat");
    BindInternalCall<&AddFloatKey>(BLOCK "AddFloatKey");
    BindInternalCall<&SustainFloat>(BLOCK "SustainFloat");

    BindInternalCall<&UpdateAudioJob>(BLOCK "UpdateAudioJob");
    BindInternalCall<&CreateUpdateRequest>(BLOCK "CreateUpdateRequest");

    BindInternalCall<&Connect>(BLOCK "Connect");
    BindInternalCall<&Disconnect>(BLOCK "Disconnect");
    BindInternalCall<&DisconnectByHandle>(BLOCK "DisconnectByHandle");
    BindInternalCall<&SetAttenuation>(BLOCK "SetAttenuation");
    BindInternalCall<&AddAttenuationKey>(BLOCK "AddAttenuationKey");
    BindInternalCall<&SustainAttenuation>(BLOCK "SustainAttenuation");

    BindInternalCall<&SetSampleProvider>(BLOCK "SetSampleProvider");
    BindInternalCall<&InsertSampleProvider>(BLOCK "InsertSampleProvider");
    BindInternalCall<&RemoveSampleProvider>(BLOCK "RemoveSampleProvider");

    BindInternalCall<&Complete>(BLOCK "Complete");
    BindInternalCall<&Cancel>(BLOCK "Cancel");
}

// --- Graphs ---

void CreateGraph(DSPHandle& graph, uint32_t format, uint32_t channelCount, uint32_t bufferLength, uint32_t sampleRate)
{
    // Scripts pass the format before the channel count, while the port takes the channel count
    // first. Both are uint32_t, so the compiler would not notice if they were swapped.
    graph = CreateDSPGraph({{channelCount, format}, bufferLength, sampleRate, false});
}

void CreateDSPCommandBlock(Graph graph, DSPHandle& block)
{
    block = graph->CreateCommandBlock();
}

uint32_t AddNodeEventHandler(Graph graph, uint64_t eventType, ScriptingObjectPtr handler)
{
    // The returned number is what RemoveNodeEventHandler takes to find the handler again.
    return graph->AddNodeEventHandler(eventType, handler);
}

bool RemoveNodeEventHandler(Graph graph, uint32_t id)
{
    return graph->RemoveNodeEventHandler(id);
}

// Takes a bare handle and resolves the graph itself, so that the result is written in either case:
// if the graph is not found, the script gets an empty handle along with the exception.
void AllocateHandle(const DSPHandle& graph, DSPHandle& handle, ScriptingExceptionPtr* exception)
{
    DSPGraph* found = ResolveGraph(graph);
    handle = found ? found->CreateHandle() : DSPHandle();
    if (!found)
        *exception = CreateArgumentException("Invalid Graph Handle");
}

void BeginMix(Graph graph, uint32_t frameCount, uint32_t mode, ScriptingExceptionPtr* exception)
{
    const bool isJobified = mode & DSPGraph::kJobified, isSynchronous = mode & DSPGraph::kSynchronous;
    // True both when neither flag is set and when both are, so that exactly one gets through.
    // Other bits of the mode are not looked at here and reach the graph as they are.
    if (isJobified == isSynchronous)
        *exception = CreateArgumentException("Execution mode must contain exactly one of: (jobified, synchronous)");
    else if (graph->IsDriven())
        *exception = CreateInvalidOperationException("Cannot explicitly call BeginMix on a graph that is driven.");
    else
        graph->BeginMix(frameCount, mode);
}

// Copies out the mix that BeginMix started. The frame count has to be that of the mix, because a
// part of it cannot be read.
void ReadMix(Graph graph, float* samples, uint32_t frameCount, ScriptingExceptionPtr* exception)
{
    // Sizes count samples, not frames. After a mix of 512 frames in 2 channels, mixSize is 1024.
    // Asking for 256 frames gives a size of 512 and raises the exception.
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
    // Without an audio module no thread counts as the mixer thread, so the call fails then too.
    AudioModuleInterface* audio = GetAudioModuleInterface();
    if (audio && audio->CanMix())
        return true;
    *exception = CreateInvalidOperationException("This operation must be performed on the mixer thread");
    return false;
}

// Bound under the name AssertMainThread. It sets an exception as well as returning false, so a
// script cannot use it as a quiet query.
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
    // The job must not be null here, unlike in CreateDSPNode.
    job->EnsureReady();
    // Runs on the calling thread's behalf, outside of any command block. The 0 is the entry point,
    // the same parameter that ScheduleJobs fills from its entry.
    RunAudioJobs(memory, {{data, job}}, 0, argument, reason);
}

void InitializeJob(void* data, JobReflectionData* job, AudioKernelMemory* memory)
{
    // Initializing and disposing take no context, so the argument is 0. Only ExecuteJob passes one
    // on.
    RunJob(data, job, 0, memory, AudioKernel::kInitialize);
}

void ExecuteJob(void* data, JobReflectionData* job, uint64_t context, AudioKernelMemory* memory)
{
    RunJob(data, job, context, memory, AudioKernel::kExecute);
}

void DisposeJob(void* data, JobReflectionData* job, AudioKernelMemory* memory)
{
    RunJob(data, job, 0, memory, AudioKernel::kDispose);
}

void ExecuteUpdateJob(void* updateData, JobReflectionData* update, void* data, JobReflectionData* job,
                      AudioKernelMemory* memory, const DSPHandle& request, JobFence& fence)
{
    update->EnsureReady();
    job->EnsureReady();
    // The update job comes first and the kernel that it works on second, the same order as in
    // DSPGraph::RunUpdate.
    RunAudioJobs(memory, {{updateData, update}, {data, job}}, 0, 0, AudioKernel::kExecute);
    // Comes last, since whoever waits for the fence takes the update as finished.
    CompleteManualJobFence(fence);
}

/// One of the jobs that scripts schedule together.
struct ScheduledJob
{
    JobReflectionData* job;
    void* data;
    uint64_t argument;
    AudioKernelMemory* memory;
    // Handed to RunAudioJobs as its entry point.
    uint32_t entryPoint;
    uint32_t firstFence; ///< its own; behind it are those that it waits for
    // Counts its own fence too: 3 means its own and two to wait for, and 1 means that it waits for
    // none.
    uint32_t fenceCount;
};
// Scripts fill an array of these, so the layout must agree on both sides. With 64-bit pointers,
// the four members of 8 bytes take 32 and the three of 4 bytes take 12. That makes 44, padded to
// 48 for alignment.
static_assert(sizeof(ScheduledJob) == 48);

// Schedules each job behind the fences that its entry names. The fences to wait for are copied by
// value, so a job must stand in the array behind those it depends on, whose fences have been
// written by then.
void ScheduleJobs(const JobFence& dependency, ScheduledJob* jobs, uint32_t count, void* unused, JobFence** fences)
{
    constexpr int32_t kJobsPerBatch = 1000;
    JobBatchDispatcher dispatcher(kJobsPerBatch);
    dynamic_array<JobFence> dependencies(kMemTempAlloc);
    for (ScheduledJob& job : std::span(jobs, count))
    {
        // One array serves all jobs, so the fences of the previous job have to go first.
        dependencies.clear();
        // Starts at 1 to skip the job's own fence. With firstFence 4 and fenceCount 3, the job
        // waits for fences 5 and 6, and fence 4 becomes its own.
        for (uint32_t i = 1; i < job.fenceCount; ++i)
            dependencies.push_back(*fences[job.firstFence + i]);
        dispatcher.ScheduleJobMultipleDependencies(
            *fences[job.firstFence],
            [](void* userData)
            {
                // The worker gets only the address of the entry, so the array of the script must
                // stay in place and unchanged until the jobs have run.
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
    BindInternalCall<&CreateGraph>(GRAPH "CreateDSPGraph");
    BindInternalCall(GRAPH "DisposeDSPGraph", [](Graph graph) { DisposeDSPGraph(graph); });
    BindInternalCall<&CreateDSPCommandBlock>(GRAPH "CreateDSPCommandBlock");
    BindInternalCall<&AddNodeEventHandler>(GRAPH "AddNodeEventHandler");
    BindInternalCall<&RemoveNodeEventHandler>(GRAPH "RemoveNodeEventHandler");
    BindInternalCall(GRAPH "GetRootDSP", [](Graph graph, DSPHandle& root) { root = graph->GetRoot(); });
    BindInternalCall(GRAPH "GetDSPClock", [](Graph graph) { return graph->GetDSPClock(); });
    BindInternalCall<&BeginMix>(GRAPH "BeginMix");
    BindInternalCall<&ReadMix>(GRAPH "ReadMix");
    BindInternalCall(GRAPH "Update", [](Graph graph) { graph->Update(); });
    BindInternalCall<&AssertMixerThread>(GRAPH "AssertMixerThread");
    BindInternalCall<&IsOnMainThread>(GRAPH "AssertMainThread");
    BindInternalCall<&AllocateHandle>(GRAPH "AllocateHandle_Injected");

    BindInternalCall<&InitializeJob>(GRAPH "InitializeJob");
    BindInternalCall<&ExecuteJob>(GRAPH "ExecuteJob");
    BindInternalCall<&ExecuteUpdateJob>(GRAPH "ExecuteUpdateJob");
    BindInternalCall<&DisposeJob>(GRAPH "DisposeJob");
    BindInternalCall<&ScheduleJobs>(GRAPH "ScheduleGraph_Injected");
    BindInternalCall(GRAPH "SyncFenceNoWorkSteal_Injected", [](const JobFence& fence) { WaitForFence(fence, true); });
}

// --- Update requests ---

/// Returns null, with an exception, when there is none.
const DSPGraph::UpdateRequest* FindRequest(Graph graph, const DSPHandle& request, ScriptingExceptionPtr* exception)
{
    // Shared by the calls below. They test the result before using it, because setting the
    // exception does not end the native function.
    const DSPGraph::UpdateRequest* found = graph->FindUpdateRequest(request);
    if (!found)
        *exception = CreateArgumentException("Invalid Handle");
    return found;
}

void* GetUpdateJobData(Graph graph, const DSPHandle& request, ScriptingExceptionPtr* exception)
{
    const auto* found = FindRequest(graph, request, exception);
    return found ? found->data : nullptr;
}

bool HasError(Graph graph, const DSPHandle& request, ScriptingExceptionPtr* exception)
{
    const auto* found = FindRequest(graph, request, exception);
    // False also comes back when there is no such request, so the result means something only
    // without an exception.
    return found && found->hasError;
}

void GetDSPNode(Graph graph, const DSPHandle& request, DSPHandle& node, ScriptingExceptionPtr* exception)
{
    // Without a request, node keeps the value that the script passed in. GetFence treats its fence
    // likewise.
    if (const auto* found = FindRequest(graph, request, exception))
        node = found->node;
}

void GetFence(Graph graph, const DSPHandle& request, JobFence& fence, ScriptingExceptionPtr* exception)
{
    if (const auto* found = FindRequest(graph, request, exception))
        fence = found->fence;
}

void Dispose(Graph graph, const DSPHandle& request, ScriptingExceptionPtr* exception)
{
    // Only a request that the graph still knows is disposed of; otherwise the script gets the
    // exception of FindRequest.
    if (FindRequest(graph, request, exception))
        graph->DisposeUpdateRequest(request);
}

#define REQUEST "Quarn.Audio.DSPNodeUpdateRequestHandleInternal::Internal_"
void BindUpdateRequestCalls()
{
    BindInternalCall<&GetUpdateJobData>(REQUEST "GetUpdateJobData");
    BindInternalCall<&HasError>(REQUEST "HasError");
    BindInternalCall<&GetDSPNode>(REQUEST "GetDSPNode");
    BindInternalCall<&GetFence>(REQUEST "GetFence");
    BindInternalCall<&Dispose>(REQUEST "Dispose");
}

// --- Sample providers ---

int32_t ReadUnsupportedSamples(uint64_t, void*, void*, void*, ScriptingExceptionPtr* exception)
{
    *exception = CreateQuarnException("Not Implemented.");
    // The same value that ReadSamples returns on failure, which cannot be mistaken for a number of
    // frames.
    return -1;
}

int32_t ReadSamples(AudioSampleProvider& provider, float* samples, uint32_t count, ScriptingExceptionPtr* exception)
{
    // A null buffer is fine as long as nothing is to be read. Otherwise the result is what the
    // audio module reports as consumed, and -1 means failure.
    if (samples || count == 0)
        return int32_t(GetAudioModuleInterface()->ConsumeSampleFrames(provider, samples, count));
    *exception = CreateArgumentException("Sample buffer cannot be null.");
    return -1;
}

SampleProviderRef FindProvider(uint32_t id, ScriptingExceptionPtr* exception)
{
    // The reference tests false if the id leads to no provider. Callers keep it in a local
    // variable for as long as they use the provider.
    SampleProviderRef provider(id);
    if (!provider)
        *exception = CreateArgumentException("Received invalid AudioSampleProvider id.");
    return provider;
}

/// The provider at an address that a script holds.
AudioSampleProvider& GetProvider(void* address)
{
    // The cast cannot check anything, so the address must be that of a provider that still exists.
    // The calls that take an id look it up instead.
    return *static_cast<AudioSampleProvider*>(address);
}

int32_t ReadFloatFromSampleProvider(void* provider, float* samples, uint32_t count, ScriptingExceptionPtr* exception)
{
    return ReadSamples(GetProvider(provider), samples, count, exception);
}

uint8_t GetChannelCount(void* provider)
{
    return uint8_t(GetAudioModuleInterface()->GetSampleProviderChannelCount(GetProvider(provider)));
}

uint32_t GetSampleRate(void* provider)
{
    return GetAudioModuleInterface()->GetSampleProviderSampleRate(GetProvider(provider));
}

int32_t ReadFloatFromSampleProviderById(uint32_t id, float* samples, uint32_t count, ScriptingExceptionPtr* exception)
{
    const SampleProviderRef provider = FindProvider(id, exception);
    return provider ? ReadSamples(*provider.Get(), samples, count, exception) : -1;
}

uint8_t GetChannelCountById(uint32_t id, ScriptingExceptionPtr* exception)
{
    const SampleProviderRef provider = FindProvider(id, exception);
    // On failure the result is 255, next to the exception.
    return provider ? uint8_t(GetAudioModuleInterface()->GetSampleProviderChannelCount(*provider.Get())) : uint8_t(255);
}

uint32_t GetSampleRateById(uint32_t id, ScriptingExceptionPtr* exception)
{
    const SampleProviderRef provider = FindProvider(id, exception);
    // On failure the result is 4294967295, the largest uint32_t.
    return provider ? GetAudioModuleInterface()->GetSampleProviderSampleRate(*provider.Get()) : ~0u;
}

#define PROVIDER "Quarn.Audio.DSPSampleProviderInternal::Internal_"
void BindSampleProviderCalls()
{
    // One function serves all four names. Its first parameter is a uint64_t, which has room for
    // the address of a provider as well as for an id.
    for (const char* name : {PROVIDER "ReadUInt8FromSampleProvider", PROVIDER "ReadSInt16FromSampleProvider",
                             PROVIDER "ReadUInt8FromSampleProviderById", PROVIDER "ReadSInt16FromSampleProviderById"})
        BindInternalCall<&ReadUnsupportedSamples>(name);

    BindInternalCall<&ReadFloatFromSampleProvider>(PROVIDER "ReadFloatFromSampleProvider");
    BindInternalCall<&GetChannelCount>(PROVIDER "GetChannelCount");
    BindInternalCall<&GetSampleRate>(PROVIDER "GetSampleRate");

    BindInternalCall<&ReadFloatFromSampleProviderById>(PROVIDER "ReadFloatFromSampleProviderById");
    BindInternalCall<&GetChannelCountById>(PROVIDER "GetChannelCountById");
    BindInternalCall<&GetSampleRateById>(PROVIDER "GetSampleRateById");
}

// --- Memory, hooks, events ---

void* AllocateAudioMemory(uint32_t size, uint32_t alignment)
{
    return AllocateWithLabel(size, alignment, kMemAudio);
}

void FreeAudioMemory(void* memory)
{
    // Uses the same label as AllocateAudioMemory, because memory has to be given back under the
    // label it was allocated with.
    FreeWithLabel(memory, kMemAudio);
}

void CreateAudioOutputHook(DSPHandle& hook, JobReflectionData* job, void* data)
{
    if (job)
        job->EnsureReady();
    hook = AudioOutputHookManager::Get().AsyncCreateAudioOutput(job, data);
}

void DisposeAudioOutputHook(const DSPHandle& hook, ScriptingExceptionPtr* exception)
{
    // IsLive also lets through a hook that still waits to be made, so a script may dispose of one
    // right after creating it.
    if (hook.IsLive())
        AudioOutputHookManager::Get().AsyncDisposeAudioOutput(hook);
    else
        *exception = CreateArgumentException("Disposing invalid AudioOutputHook");
}

void PostEvent(const DSPNode& node, uint64_t eventType, const void* data, uint32_t size)
{
    // Needs no graph handle, since the node is all that is passed to say where the event comes
    // from.
    DSPGraph::PostNodeEvent(node, eventType, data, size);
}

void BindOtherCalls()
{
    BindInternalCall<&AllocateAudioMemory>("Quarn.Audio.AudioMemoryManager::Internal_AllocateAudioMemory");
    BindInternalCall<&FreeAudioMemory>("Quarn.Audio.AudioMemoryManager::Internal_FreeAudioMemory");
    BindInternalCall<&CreateAudioOutputHook>("Quarn.Audio.AudioOutputHookManager::Internal_CreateAudioOutputHook");
    BindInternalCall<&DisposeAudioOutputHook>("Quarn.Audio.AudioOutputHookManager::Internal_DisposeAudioOutputHook");
    BindInternalCall<&PostEvent>("Quarn.Audio.ExecuteContextInternal::Internal_PostEvent");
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
