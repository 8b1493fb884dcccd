#pragma once

#include "Modules/DSPGraph/DSPCommands.h"
#include "Runtime/Jobs/ScriptJobs/DeferredJobScope.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/AtomicValueQueue.h"

struct DSPPortSamples;

/// A network in which scripts make sound. Its nodes run script jobs, its connections carry samples from one to the
/// next, and what reaches the root comes out:
///
///     const DSPHandle block = graph.CreateCommandBlock();
///     const DSPHandle tone = graph.CreateNode(block, kernelType, data, parameters, {});
///     graph.Record(block, DSPCommands::AddPort{tone, stereo, false});
///     graph.Record(block, DSPCommands::Connect{graph.CreateHandle(), tone, 0, graph.GetRoot(), 0});
///     graph.CompleteCommandBlock(block);
///     ...
///     graph.BeginMix(512, DSPGraph::kJobified); // on the mixer thread, as a rule
///     graph.ReadMix(samples, 512);
///
/// Two sides work on a graph. The main thread records commands and hears, in Update, what became of them. The mixing
/// side, whatever thread calls BeginMix, has the network: it applies the commands between two mixes. They meet in two
/// queues alone.
class DSPGraph
{
public:
    struct Settings
    {
        DSPPort output;
        uint32_t bufferLength; ///< the most frames in one mix
        uint32_t sampleRate;
        bool isDriven; ///< the engine starts each mix, not the scripts
    };

    /// How BeginMix runs. Exactly one of the first two is needed.
    enum ExecutionMode : uint32_t
    {
        kJobified = 1,
        kSynchronous = 2, ///< everything is done when the call returns
        kWithLeaves = 4   ///< nodes whose sound goes nowhere run, too
    };

    DSPGraph(DSPHandleAllocator& handles, const DSPHandle& handle, const Settings& settings);
    DSPGraph(const DSPGraph&) = delete;
    ~DSPGraph(); ///< call Dispose before

    // --- The main thread ---

    const DSPHandle& GetHandle() const { return m_Handle; }
    const DSPHandle& GetRoot() const { return m_Root.handle; }
    bool IsDriven() const { return m_Settings.isDriven; }
    uint64_t GetDSPClock() const { return m_DSPClock.load(std::memory_order_relaxed); } ///< frames mixed so far
    DSPHandle CreateHandle() { return m_Handles.Allocate(); }

    DSPHandle CreateCommandBlock();
    bool HasCommandBlock(const DSPHandle& block) const { return FindCommandBlock(block); }
    /// Adds a command to the block. If there is no such block, the command is discarded.
    void Record(const DSPHandle& block, DSPCommand&& command);
    /// Makes the block's commands take effect before the next mix. The block must exist, as for the next function.
    void CompleteCommandBlock(const DSPHandle& block);
    /// Drops the block. None of its commands takes effect, and what they hold is freed.
    void CancelCommandBlock(const DSPHandle& block);

    /// Creates a node, and runs its kernel's initialisation at once. The node has no ports yet.
    DSPHandle CreateNode(const DSPHandle& block, JobReflectionData* kernelType, void* kernelData,
                         std::span<const DSPParameterDescription> parameters,
                         std::span<const DSPSampleProviderDescription> providers);

    /// Adds a handler. The handlers of an event are called in the order in which they were added. Returns a number,
    /// which is never 0.
    uint32_t AddNodeEventHandler(uint64_t eventType, ScriptingObjectPtr handler);
    bool RemoveNodeEventHandler(uint32_t id);

    /// An update that somebody wants to hear of. The script gets the job's struct back, and has it until it disposes of
    /// the request.
    struct UpdateRequest
    {
        DSPHandle handle; ///< names nothing while the slot is free
        DSPHandle node;
        JobFence fence; ///< done when the update is done, or can't be done any more
        ScriptingGCHandle callback;
        void* data = nullptr; ///< null before it is done
        bool hasError = false;
    };
    /// Creates a request. The command names the node, the data and the jobs. The callback may be null.
    DSPHandle CreateUpdateRequest(const DSPHandle& block, DSPCommands::UpdateKernel&& command,
                                  ScriptingObjectPtr callback);
    UpdateRequest* FindUpdateRequest(const DSPHandle& request);
    void DisposeUpdateRequest(const DSPHandle& request);

    /// Handles the messages of the mixing side: disposes of released kernels, and calls handlers and callbacks. Those
    /// may do anything, even dispose of the graph.
    void Update();

    /// Ends all nodes. Nobody may mix any more, and the scripts must still be there.
    void Dispose();

    // --- The mixing side ---

    void BeginMix(uint32_t frameCount, uint32_t mode);
    /// Waits for the mix, and reads as many frames as it has.
    void ReadMix(float* samples, uint32_t frameCount);
    uint32_t GetMixFrameCount() const { return m_MixFrameCount; }
    uint32_t GetChannelCount() const { return m_Settings.output.channelCount; }

    /// Sends an event. A kernel of the node may call this on any thread. The data is copied.
    static void PostNodeEvent(const DSPNode& node, uint64_t eventType, const void* data, uint32_t size);

private:
    enum MessageType : uint8_t
    {
        kNodeReleased,
        kNodeEvent,
        kUpdateDone
    };
    struct Message
    {
        void* data;              // a node, an event, or the struct of an update
        DSPHandleRecord* record; // that of the node or of the request
        uint32_t version;
        MessageType type;
        bool hasError;

        DSPHandle GetHandle() const { return {record, version}; }
    };
    static_assert(sizeof(Message) == 24); // the queue takes no larger ones

    struct NodeEvent;
    struct NodeEventHandler
    {
        uint32_t id;
        uint64_t eventType;
        ScriptingGCHandle object;
    };

    // These are for the main thread.
    DSPCommandBlock* FindCommandBlock(const DSPHandle& block) const;
    DSPCommandBlock* TakeCommandBlock(const DSPHandle& block);
    void Discard(const DSPCommand& command);
    void Discard(const DSPCommands::CreateNode& command);
    void Discard(const DSPCommands::Connect& command);
    void Discard(const DSPCommands::UpdateKernel& command);
    template <class Command>
    void Discard(const Command&)
    {
    }
    void HandleMessage(const Message& message);
    void ClearMessages();
    void DispatchNodeEvent(const DSPHandle& node, const NodeEvent& event);
    void CompleteUpdateRequest(const DSPHandle& request, void* data, bool hasError);
    static void DisposeNode(DSPNode* node);

    // These apply commands on the mixing side.
    void ApplyCommands();
    void Apply(const DSPCommands::CreateNode& command);
    void Apply(const DSPCommands::ReleaseNode& command);
    void Apply(const DSPCommands::AddPort& command);
    void Apply(const DSPCommands::SetParameter& command);
    void Apply(const DSPCommands::AddParameterKey& command);
    void Apply(const DSPCommands::UpdateKernel& command);
    void Apply(const DSPCommands::Connect& command);
    void Apply(const DSPCommands::Disconnect& command);
    void Apply(const DSPCommands::DisconnectByHandle& command);
    void Apply(const DSPCommands::SetAttenuation& command);
    void Apply(const DSPCommands::AddAttenuationKey& command);
    void Apply(DSPCommands::SetSampleProvider& command);
    void Apply(const DSPCommands::RemoveSampleProvider& command);
    void Apply(const DSPCommands::DestroyLeftoverNodes& command);
    bool RunUpdate(const DSPCommands::UpdateKernel& command);

    // These are for the network.
    DSPNode* FindNode(const DSPHandle& handle) const;
    DSPConnection* FindConnection(const DSPHandle& handle);
    uint32_t FindConnection(const DSPNode& source, uint32_t sourcePort, const DSPNode& destination,
                            uint32_t destinationPort) const;
    DSPKeyedValue* FindParameter(const DSPCommands::ParameterName& parameter);
    SampleProviderArray* FindProviders(DSPNode& node, uint32_t array);
    bool PathExists(DSPNode& from, const DSPNode& to);
    void Disconnect(uint32_t index);
    void RemoveNode(DSPNode& node);
    void RemoveDroppedProviders(DSPNode& node);

    // These make a mix.
    bool PrepareMix(uint32_t frameCount, uint32_t mode);
    void WaitForNodes();
    void FinishMix();
    void BuildMixOrder(uint32_t mode);
    void AddToMixOrder(DSPNode& last);
    DSPNode* FindPartner(const DSPNode& node) const;
    void ScheduleMixJobs();
    void Execute(DSPNode& node);
    DSPExecuteContext& GetContextWithRoom(DSPNode& node) const;
    void PrepareExecuteContext(DSPNode& node);
    void AssignSamples(DSPNode& node);
    void MixInputs(DSPNode& node);
    void MixInput(DSPConnection& connection, const DSPPortSamples& source, DSPPortSamples& destination);
    void RunKernel(DSPNode& node);

    DSPHandleAllocator& m_Handles;
    const DSPHandle m_Handle;
    const Settings m_Settings;

    AtomicValueQueue<DSPCommandBlock*> m_Completed{kMemAudio}; // from the main thread to the mixing side
    AtomicValueQueue<Message> m_Messages{kMemAudio};           // from the mixing side to the main thread
    AtomicStack m_FreeBlocks;

    // These belong to the main thread.
    dynamic_array<DSPCommandBlock*> m_CommandBlocks{kMemAudio}; // being recorded. Null: a free place.
    dynamic_array<NodeEventHandler> m_EventHandlers{kMemAudio};
    dynamic_array<UpdateRequest> m_UpdateRequests{kMemAudio};

    // These belong to the mixing side.
    DSPNode m_Root;                             // runs no kernel. The sound of the graph is what comes in here.
    dynamic_array<DSPNode*> m_Nodes{kMemAudio}; // begins with the root. Null stands for a free place.
    dynamic_array<DSPConnection> m_Connections{kMemAudio};
    uint32_t m_FreeConnection = DSPConnection::kNone;
    DSPKeyPool m_Keys{kMemAudio};
    SampleProviderUses m_ProviderUses{kMemAudio};
    dynamic_array<DSPNode*> m_MixOrder{kMemAudio}; // sources first, the root last. Empty: it has to be found again
    bool m_HasLeaves = false;                      // the order contains nodes whose sound goes nowhere
    uint32_t m_Walk = 0;
    struct Step
    {
        DSPNode* node;
        uint32_t nextConnection;
    };
    dynamic_array<Step> m_Path{kMemAudio}; // the way of a walk through the graph
    dynamic_array<JobFence> m_Dependencies{kMemAudio};
    dynamic_array<float> m_Output{kMemAudio};
    DeferredJobScope m_DeferredJobs{kMemAudio}; // jobs that kernels want to schedule
    uint64_t m_MixClock = 0;                    // the clock at the first frame of the mix
    uint32_t m_MixFrameCount = 0;
    std::atomic<uint64_t> m_DSPClock{0};
};
