#pragma once

#include "Runtime/Director/DirectorTime.h"
#include "Runtime/Director/PlayableCallbacks.h"
#include "Runtime/Director/PlayableGraph.h"

/// When in a frame a process function runs, and graphs are prepared. Each phase is a step of the player's loop.
enum DirectorPhase : uint32_t
{
    kDirectorFixedUpdate = 0,
    kDirectorFixedUpdatePostPhysics = 1,
    kDirectorUpdate = 2, ///< the phase of graphs that don't ask for another one
    kDirectorAnimationBegin = 3,
    kDirectorAnimationEnd = 4,
    kDirectorLateUpdate = 5,
    kDirectorRenderImage = 6, ///< only in frames that are drawn
    kDirectorPhaseCount = 7
};

enum DirectorCommandKind : uint32_t
{
    kDirectorPlay = 0,
    kDirectorStop = 1,
    kDirectorDestroy = 2,
    kDirectorRecheckJobSafety = 3,
    kDirectorLeaveJobs = 4,
    kDirectorDestroyPending = 5,
    kDirectorEvaluate = 6
};

/// A fixed step, for outputs that are processed in it although their graph moves on by frames.
struct DirectorFixedStep
{
    uint32_t number = 0; ///< 0: there is none at present
    double seconds = 0;  ///< since the last frame, without the time scale
};

/// Runs all playable graphs, in the steps that it has in the player's loop.
///
/// What is done to a graph as a whole (see DirectorCommandKind) waits as a command until a step begins or ends, and
/// longer while any graph is evaluated. Graphs without scripts are prepared side by side in jobs.
///
/// Main thread only, except for PostCommand and the pools.
class DirectorManager
{
public:
    DirectorManager();
    DirectorManager(const DirectorManager&) = delete;
    ~DirectorManager();

    void SetPaused(bool isPaused); ///< called when the player pauses or goes on
    bool IsPaused() const { return m_IsPaused; }

    void SampleTime();
    void FixedSampleTime();
    void RunPhase(DirectorPhase phase);
    void DeferredEvaluate();

    /// Does nothing when it is called from within a command, or while a graph is evaluated.
    void ProcessCommands();
    /// The command is dropped when the graph is gone by the time it would run. Any thread may call it.
    void PostCommand(const PlayableGraphHandle& graph, DirectorCommandKind kind);

    /// Appends the scripts of all playables and the user data of all outputs: nobody else may know them, nor the assets
    /// that they refer to.
    void AppendScriptInstances(dynamic_array<ScriptingObjectPtr>& instances);

    /// Evaluates the graph within the present frame, without moving the time on: at once, unless a step of the director
    /// is under way.
    void QueueEvaluation(const PlayableGraphHandle& graph);
    void EvaluateNow(PlayableGraph& graph, double deltaTime);

    const DirectorFixedStep& GetFixedStep() const { return m_FixedStep; }

    /// The next frame takes no time. Call it after keeping the game waiting.
    void ResetFrameTiming();

    // --- For graphs and playables ---

    PlayableConnectionsPool& GetConnectionsPool() { return m_ConnectionsPool; }
    PlayableCallbackCache& GetCallbackCache() { return m_CallbackCache; }

    // The owner of the object makes its handle, when somebody first asks.
    template <class Handle, class T>
    Handle MakeHandle(T& object, HandleNode*& node)
    {
        if (!node)
            node = TakeHandleNode();
        node->object.store(&object, std::memory_order_relaxed);
        return {{node, node->version.load(std::memory_order_relaxed)}};
    }
    /// Makes all handles invalid. The object keeps the node.
    static void InvalidateHandles(HandleNode* node);
    void ReleaseHandleNode(HandleNode*& node);

    // --- For the engine's events ---

    void RestartDspTime();     ///< call it when the sound's clock has stood still, or is another one
    void FlushCallbackCache(); ///< call it when script classes change, or go
    void DestroyAllGraphs();

    void MarkProcessListsDirty() { m_AreProcessListsDirty = true; }

private:
    friend class PlayableGraph;

    struct Command;
    struct Process
    {
        ProcessFunction function;
        dynamic_array<PlayableOutput*> outputs;
    };
    using GraphList = dynamic_array<PlayableGraph*>;

    HandleNode* TakeHandleNode();

    void CountFrames(DirectorPhase first, DirectorPhase last);
    void PrepareFrame(DirectorPhase phase);
    void PrepareWithoutSteps();
    void RefreshOutputs(PlayableGraph& graph);
    void ProcessFrame(DirectorPhase phase);
    void RebuildPhaseLists();
    void RebuildProcessLists(PlayableGraph& graph);

    void CollectCommands();
    void RunCommand(PlayableGraph& graph, DirectorCommandKind kind);
    void MarkListsDirty() { m_ArePhaseListsDirty = m_AreProcessListsDirty = true; }
    void DestroyGraph(PlayableGraph& graph);

    DirectorTimeBlock m_Time;
    DirectorTimeBlock m_FixedTime;
    float m_SecondsWithoutSteps = 0; // since the last fixed step; graphs have moved on by them already
    DirectorFixedStep m_NextFixedStep;
    DirectorFixedStep m_FixedStep; // set while outputs are processed in it

    IntrusiveList<PlayableGraph> m_ActiveGraphs; // those that play
    IntrusiveList<PlayableGraph> m_InactiveGraphs;
    // By phase, made from the active graphs
    GraphList m_JobGraphs[kDirectorPhaseCount];
    GraphList m_MainThreadGraphs[kDirectorPhaseCount];
    dynamic_array<Process> m_Processes[kDirectorPhaseCount];

    dynamic_array<PlayableGraphHandle> m_GraphsWithNotifications{kMemDirector};
    dynamic_array<PlayableGraphHandle> m_GraphsToEvaluate{kMemDirector};
    dynamic_array<Command*> m_Commands{kMemDirector}; // taken from the queue, in their order

    bool m_IsPaused = false;
    bool m_IsProcessingCommands = false;
    bool m_IsInStep = false;
    bool m_IsTimeResetRequested = false;
    bool m_ArePhaseListsDirty = false;
    bool m_AreProcessListsDirty = false;

    PlayableCallbackCache m_CallbackCache;
    PlayableConnectionsPool m_ConnectionsPool;
    AtomicStack m_CommandQueue; // the last on top
    AtomicStack m_FreeHandleNodes;
};

DirectorManager& GetDirectorManager();
