#include "Runtime/Director/DirectorManager.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_SampleTime("Director.SampleTime", kProfilerDirector);
static ProfilerMarker s_PrepareFrame("Director.PrepareFrame", kProfilerDirector);
static ProfilerMarker s_PrepareFrameJob("Director.PrepareFrameJob", kProfilerDirector);
static ProfilerMarker s_ProcessFrame("Director.ProcessFrame", kProfilerDirector);
static ProfilerMarker s_HouseKeeping("Director.HouseKeeping", kProfilerDirector);
static ProfilerMarker s_AdvanceTime("Director.AdvanceTime", kProfilerDirector);
static ProfilerMarker s_PlayableManagement("Director.PlayableManagement", kProfilerDirector);
static ProfilerMarker s_Update("Director.Update", kProfilerPlayerLoop);

struct DirectorManager::Command : AtomicNode
{
    Command(const PlayableGraphHandle& graph, DirectorCommandKind kind) : graph(graph), kind(kind) {}

    PlayableGraphHandle graph;
    DirectorCommandKind kind;
};

// --- Life ---

static DirectorManager* s_Director;
static InitializeCleanupRecord s_DirectorRecord(
    [](void*) { s_Director = new (AllocateWithLabel(sizeof(DirectorManager), 16, kMemDirector)) DirectorManager; },
    [](void*)
    {
        DeleteWithLabel(s_Director, kMemDirector); // playables ask for it to the last
        s_Director = nullptr;
    });

DirectorManager& GetDirectorManager()
{
    return *s_Director;
}

template <DirectorPhase kPhase>
static void RunDirectorPhase()
{
    s_Director->RunPhase(kPhase);
}

static constexpr struct
{
    PlayerLoopSystem system;
    PlayerLoopStep step;
} kSteps[] = {
    {PlayerLoopSystem::Initialization_DirectorSampleTime, [] { s_Director->SampleTime(); }},
    {PlayerLoopSystem::FixedUpdate_DirectorFixedSampleTime, [] { s_Director->FixedSampleTime(); }},
    {PlayerLoopSystem::FixedUpdate_DirectorFixedUpdate, &RunDirectorPhase<kDirectorFixedUpdate>},
    {PlayerLoopSystem::FixedUpdate_DirectorFixedUpdatePostPhysics, &RunDirectorPhase<kDirectorFixedUpdatePostPhysics>},
    {PlayerLoopSystem::Update_DirectorUpdate, &RunDirectorPhase<kDirectorUpdate>},
    {PlayerLoopSystem::PreLateUpdate_DirectorUpdateAnimationBegin, &RunDirectorPhase<kDirectorAnimationBegin>},
    {PlayerLoopSystem::PreLateUpdate_DirectorUpdateAnimationEnd, &RunDirectorPhase<kDirectorAnimationEnd>},
    {PlayerLoopSystem::PreLateUpdate_DirectorDeferredEvaluate, [] { s_Director->DeferredEvaluate(); }},
    {PlayerLoopSystem::PostLateUpdate_DirectorLateUpdate, &RunDirectorPhase<kDirectorLateUpdate>},
    {PlayerLoopSystem::PostLateUpdate_DirectorRenderImage,
     []
     {
         if (WillCurrentFrameRender() && GetGfxDevice()->IsReadyToRender())
             s_Director->RunPhase(kDirectorRenderImage);
     }},
};

static void FlushScripts()
{
    s_Director->FlushCallbackCache();
}
static void DestroyAllGraphs()
{
    s_Director->DestroyAllGraphs();
}
static void ResetFrameTiming()
{
    s_Director->ResetFrameTiming();
}
static void RestartDspTime()
{
    s_Director->RestartDspTime();
}

DirectorManager::DirectorManager()
{
    constexpr int32_t kHandleNodeCount = 128;
    for (int32_t i = 0; i < kHandleNodeCount; ++i)
        m_FreeHandleNodes.Push(NewWithLabel<HandleNode>(kMemDirector));

    for (const auto& [system, step] : kSteps)
        SetPlayerLoopStep(system, step);
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.scriptsLoaded.Register(&FlushScripts);
    callbacks.objectsTeardown.Register(&FlushScripts);
    callbacks.allObjectsDestroyed.Register(&::DestroyAllGraphs);
    callbacks.timeReset.Register(&::ResetFrameTiming);
    callbacks.audioSystemStartedUp.Register(&::RestartDspTime);
}

DirectorManager::~DirectorManager()
{
    DestroyAllGraphs();
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.scriptsLoaded.Unregister(&FlushScripts);
    callbacks.objectsTeardown.Unregister(&FlushScripts);
    callbacks.allObjectsDestroyed.Unregister(&::DestroyAllGraphs);
    callbacks.timeReset.Unregister(&::ResetFrameTiming);
    callbacks.audioSystemStartedUp.Unregister(&::RestartDspTime);
    for (const auto& [system, step] : kSteps)
        SetPlayerLoopStep(system, nullptr);

    CollectCommands();
    for (Command* command : m_Commands)
        DeleteWithLabel(command, kMemDirector);
    while (AtomicNode* node = m_FreeHandleNodes.Pop())
        DeleteWithLabel(static_cast<HandleNode*>(node), kMemDirector);
}

void DirectorManager::AppendScriptInstances(dynamic_array<ScriptingObjectPtr>& instances)
{
    for (IntrusiveList<PlayableGraph>* graphs : {&m_ActiveGraphs, &m_InactiveGraphs})
        for (PlayableGraph& graph : *graphs)
        {
            for (const Playable& playable : graph.GetPlayables())
                if (const ScriptingObjectPtr instance = playable.GetScriptInstance())
                    instances.push_back(instance);
            graph.ForEachOutput(
                [&](const PlayableOutput& output)
                {
                    if (const ScriptingObjectPtr userData = output.GetUserData())
                        instances.push_back(userData);
                });
        }
}

/// Destroys at the end of the player what nobody else has destroyed.
void DirectorManager::DestroyAllGraphs()
{
    FlushCallbackCache(); // scripts hear nothing of it
    for (IntrusiveList<PlayableGraph>* graphs : {&m_ActiveGraphs, &m_InactiveGraphs})
        while (PlayableGraph* graph = graphs->GetFirst())
            DestroyGraph(*graph);
}

void DirectorManager::DestroyGraph(PlayableGraph& graph)
{
    graph.DestroyEverything();
    DeleteWithLabel(&graph, kMemDirector);
    MarkListsDirty();
}

void DirectorManager::FlushCallbackCache()
{
    ProcessCommands();
    m_CallbackCache.Flush();
}

// --- Handles ---

HandleNode* DirectorManager::TakeHandleNode()
{
    AtomicNode* node = m_FreeHandleNodes.Pop();
    return node ? static_cast<HandleNode*>(node) : NewWithLabel<HandleNode>(kMemDirector);
}

void DirectorManager::InvalidateHandles(HandleNode* node)
{
    if (!node)
        return;
    node->version.fetch_add(2, std::memory_order_relaxed);
    node->object.store(nullptr, std::memory_order_relaxed);
}

void DirectorManager::ReleaseHandleNode(HandleNode*& node)
{
    if (!node)
        return;
    InvalidateHandles(node);
    m_FreeHandleNodes.Push(std::exchange(node, nullptr));
}

// --- Time ---

void DirectorManager::SetPaused(bool isPaused)
{
    m_IsPaused = isPaused;
    for (PlayableGraph& graph : m_ActiveGraphs)
        for (Playable& playable : graph.m_Playables)
            playable.OnPlayerPaused(isPaused);
    if (!isPaused)
        RestartDspTime();
}

void DirectorManager::RestartDspTime()
{
    m_Time.RestartDspTime();
    m_FixedTime.RestartDspTime();
}

void DirectorManager::ResetFrameTiming()
{
    m_IsTimeResetRequested = true;
    RestartDspTime();
}

void DirectorManager::SampleTime()
{
    ProfilerMarker::AutoSample sample(s_SampleTime);
    m_ConnectionsPool.Refill();
    const TimeManager& time = GetTimeManager();
    m_Time.deltaTime = time.GetDeltaTime();
    m_Time.unscaledDeltaTime = time.GetActiveTime().GetUnpausedDeltaTime();
    m_Time.timeScale = time.GetTimeScale();
    m_Time.SampleDspTime(GetAudioModuleInterface());
    if (std::exchange(m_IsTimeResetRequested, false))
    {
        m_Time.deltaTime = m_Time.unscaledDeltaTime = 0;
        m_Time.timeScale = 1;
    }
    CountFrames(kDirectorUpdate, kDirectorRenderImage);
}

void DirectorManager::FixedSampleTime()
{
    const TimeHolder& time = GetTimeManager().GetFixedTime();
    m_FixedTime = m_Time; // the sound's clock, and how fast the game goes
    m_FixedTime.timeScale = m_Time.timeScale != 0 ? m_Time.timeScale : 1;
    m_FixedTime.deltaTime = time.m_DeltaTime;
    m_FixedTime.unscaledDeltaTime = m_FixedTime.dspDeltaTime =
        std::max(0.0F, time.GetUnpausedDeltaTime() - std::exchange(m_SecondsWithoutSteps, 0.0F));
    const double sinceFrame = time.m_CurFrameTime - GetTimeManager().GetDynamicTime().m_LastFrameTime;
    m_NextFixedStep = {m_NextFixedStep.number + 1, std::max(0.0, sinceFrame) / m_FixedTime.timeScale};
    CountFrames(kDirectorFixedUpdate, kDirectorFixedUpdatePostPhysics);
}

void DirectorManager::CountFrames(DirectorPhase first, DirectorPhase last)
{
    ProfilerMarker::AutoSample sample(s_AdvanceTime);
    RebuildPhaseLists();
    for (uint32_t phase = first; phase <= last; ++phase)
        for (const GraphList* graphs : {&m_JobGraphs[phase], &m_MainThreadGraphs[phase]})
            for (PlayableGraph* graph : *graphs)
                ++graph->m_FrameID;
}

// --- Frames ---

void DirectorManager::RunPhase(DirectorPhase phase)
{
    ProfilerMarker::AutoSample sample(s_Update);
    m_IsInStep = true;
    ProcessCommands();
    if (phase == kDirectorUpdate && m_Time.timeScale == 0)
        PrepareWithoutSteps();
    PrepareFrame(phase);
    m_FixedStep = phase <= kDirectorFixedUpdatePostPhysics ? m_NextFixedStep : DirectorFixedStep();
    ProcessFrame(phase);
    m_FixedStep = {};
    ProcessCommands();
    m_IsInStep = false;
}

void DirectorManager::RebuildPhaseLists()
{
    if (!std::exchange(m_ArePhaseListsDirty, false))
        return;
    for (uint32_t phase = 0; phase < kDirectorPhaseCount; ++phase)
    {
        m_JobGraphs[phase].clear();
        m_MainThreadGraphs[phase].clear();
    }
    for (PlayableGraph& graph : m_ActiveGraphs)
    {
        const bool isJobSafe = graph.m_Flags & PlayableGraph::kIsJobSafe;
        (isJobSafe ? m_JobGraphs : m_MainThreadGraphs)[graph.m_UpdatePhase].push_back(&graph);
    }
}

static void PrepareGraph(PlayableGraph& graph, const DirectorTimeBlock& time, bool isInJob)
{
    const DirectorTimeBlock::Delta delta = time.ComputeGraphDeltaTime(graph);
    graph.SetTickRemainder(delta.tickRemainder);
    graph.PrepareFrame(kEvaluationUpdate, time.GetAudioClock(graph), time.sampleRate, isInJob, delta.seconds,
                       graph.GetTimeUpdateMode() == kGameTime ? time.timeScale : 1);
}

void DirectorManager::PrepareFrame(DirectorPhase phase)
{
    RebuildPhaseLists();
    const GraphList& jobGraphs = m_JobGraphs[phase];
    const GraphList& mainThreadGraphs = m_MainThreadGraphs[phase];
    if (jobGraphs.empty() && mainThreadGraphs.empty())
        return;

    ProfilerMarker::AutoSample sample(s_PrepareFrame);
    PlayableGraphWalk walk;
    struct JobData
    {
        const GraphList& graphs;
        const DirectorTimeBlock& time;
    } data{jobGraphs, phase <= kDirectorFixedUpdatePostPhysics ? m_FixedTime : m_Time};
    if (!jobGraphs.empty())
    {
        JobFence fence;
        ScheduleJobForEach(
            fence,
            [](void* userData, uint32_t index)
            {
                ProfilerMarker::AutoSample sample(s_PrepareFrameJob);
                const auto& data = *static_cast<const JobData*>(userData);
                PrepareGraph(*data.graphs[index], data.time, true);
            },
            &data, uint32_t(jobGraphs.size()));
        SyncFence(fence);
    }
    for (PlayableGraph* graph : mainThreadGraphs)
        PrepareGraph(*graph, data.time, false);

    for (const GraphList* graphs : {&jobGraphs, &mainThreadGraphs})
        for (PlayableGraph* graph : *graphs)
            RefreshOutputs(*graph);
}

void DirectorManager::RefreshOutputs(PlayableGraph& graph)
{
    if (!(graph.m_Flags & PlayableGraph::kAreOutputsDirty))
        return;
    m_AreProcessListsDirty = true;
    graph.RefreshOutputs();
}

/// There are no fixed steps while the game's time stands still. Graphs that follow them go on if their clock does.
void DirectorManager::PrepareWithoutSteps()
{
    m_SecondsWithoutSteps += m_Time.unscaledDeltaTime;
    PlayableGraphWalk walk;
    for (PlayableGraph& graph : m_ActiveGraphs)
    {
        if (graph.m_UpdatePhase > kDirectorFixedUpdatePostPhysics || graph.GetTimeUpdateMode() == kGameTime)
            continue;
        ++graph.m_FrameID;
        PrepareGraph(graph, m_Time, false);
        RefreshOutputs(graph);
    }
}

void DirectorManager::ProcessFrame(DirectorPhase phase)
{
    if (std::exchange(m_AreProcessListsDirty, false))
    {
        ProfilerMarker::AutoSample sample(s_PlayableManagement);
        for (dynamic_array<Process>& processes : m_Processes)
            processes.clear();
        for (PlayableGraph& graph : m_ActiveGraphs)
            RebuildProcessLists(graph);
    }
    if (m_Processes[phase].empty())
        return;
    ProfilerMarker::AutoSample sample(s_ProcessFrame);
    PlayableGraphWalk walk;
    for (const Process& process : m_Processes[phase])
        process.function(process.outputs);
}

void DirectorManager::RebuildProcessLists(PlayableGraph& graph)
{
    const DirectorPhase phase = graph.GetUpdatePhase();
    graph.ChooseUpdatePhase(); // somebody may follow the physics no longer
    m_ArePhaseListsDirty |= graph.GetUpdatePhase() != phase;
    if (graph.HasCycle())
        return;
    dynamic_array<ProcessEntry> entries(kMemTempAlloc);
    graph.ForEachOutput(
        [&](PlayableOutput& output)
        {
            entries.clear();
            output.RegisterEvaluation(entries);
            for (const ProcessEntry& entry : entries)
            {
                dynamic_array<Process>& processes = m_Processes[entry.phase];
                Process* process = std::find_if(processes.begin(), processes.end(),
                                                [&](const Process& known) { return known.function == entry.function; });
                if (process == processes.end())
                    process = &processes.emplace_back(Process{entry.function, {}});
                process->outputs.push_back(&output);
            }
        });
}

void DirectorManager::EvaluateNow(PlayableGraph& graph, double deltaTime)
{
    const DirectorFixedStep step = std::exchange(m_FixedStep, {}); // scripts may ask for it in there
    graph.Evaluate(m_Time.GetAudioClock(graph), m_Time.sampleRate, deltaTime);
    m_FixedStep = step;
}

void DirectorManager::DeferredEvaluate()
{
    using Handles = dynamic_array<PlayableGraphHandle>; // scripts may ask for more: in the next frame
    for (const PlayableGraphHandle& handle : Handles(std::move(m_GraphsToEvaluate)))
        if (const PlayableGraph* graph = handle.Get(); graph && (graph->m_Flags & PlayableGraph::kWantsEvaluation))
            PostCommand(handle, kDirectorEvaluate);
    ProcessCommands();
    for (const PlayableGraphHandle& handle : Handles(std::move(m_GraphsWithNotifications)))
        if (PlayableGraph* graph = handle.Get())
            graph->DispatchNotifications();
    ProcessCommands();
}

// --- Commands ---

void DirectorManager::PostCommand(const PlayableGraphHandle& graph, DirectorCommandKind kind)
{
    m_CommandQueue.Push(NewWithLabel<Command>(kMemDirector, graph, kind));
}

void DirectorManager::QueueEvaluation(const PlayableGraphHandle& graph)
{
    if (graph.IsValid())
        PostCommand(graph, kDirectorEvaluate);
    if (!m_IsInStep)
        ProcessCommands();
}

/// The queue has the last on top.
void DirectorManager::CollectCommands()
{
    const size_t first = m_Commands.size();
    for (AtomicNode* node = m_CommandQueue.PopAll(); node; node = node->GetNext())
        m_Commands.push_back(static_cast<Command*>(node));
    std::reverse(m_Commands.begin() + first, m_Commands.end());
}

void DirectorManager::ProcessCommands()
{
    if (m_IsProcessingCommands || PlayableGraphWalk::IsRunning() || (m_CommandQueue.IsEmpty() && m_Commands.empty()))
        return;
    ProfilerMarker::AutoSample sample(s_HouseKeeping);
    m_IsProcessingCommands = true;
    constexpr int32_t kMaximumRounds = 16; // scripts may answer each command with another one
    for (int32_t round = 1; round <= kMaximumRounds; ++round)
    {
        CollectCommands();
        if (m_Commands.empty())
            break;
        for (Command* command : dynamic_array<Command*>(std::move(m_Commands)))
        {
            PlayableGraph* graph = command->graph.Get();
            if (graph && (command->kind != kDirectorEvaluate || round < kMaximumRounds))
                RunCommand(*graph, command->kind);
            DeleteWithLabel(command, kMemDirector);
        }
    }

    CollectCommands(); // the rest waits for the next call, except for evaluations
    erase_if(m_Commands,
             [](Command* command)
             {
                 if (command->kind != kDirectorEvaluate)
                     return false;
                 DeleteWithLabel(command, kMemDirector);
                 return true;
             });
    m_IsProcessingCommands = false;
}

void DirectorManager::RunCommand(PlayableGraph& graph, DirectorCommandKind kind)
{
    const auto tellPlayables = [&](EvaluationType type)
    {
        PlayableGraphWalk walk;
        graph.PrepareFrame(type, 0, 0, false, 0, 1);
        if (type != kEvaluationPlay)
            graph.DispatchNotifications();
    };

    ++graph.m_FrameID;
    switch (kind)
    {
    case kDirectorPlay:
        tellPlayables(kEvaluationPlay);
        ++graph.m_FrameID;
        m_ActiveGraphs.PushBack(graph.m_DirectorNode);
        MarkListsDirty();
        break;
    case kDirectorStop:
        tellPlayables(kEvaluationStop);
        m_InactiveGraphs.PushBack(graph.m_DirectorNode);
        MarkListsDirty();
        break;
    case kDirectorDestroy:
        tellPlayables(kEvaluationDestroy);
        DestroyGraph(graph);
        break;
    case kDirectorRecheckJobSafety:
    {
        const uint16_t before = graph.m_Flags;
        graph.m_Flags &= ~PlayableGraph::kIsJobSafe;
        if (graph.AreAllPlayablesJobSafe())
            graph.m_Flags |= PlayableGraph::kIsJobSafe;
        if (graph.m_Flags != before)
            MarkListsDirty();
        break;
    }
    case kDirectorLeaveJobs:
        graph.m_Flags &= ~PlayableGraph::kIsJobSafe;
        MarkListsDirty();
        break;
    case kDirectorDestroyPending:
        graph.DestroyPendingPlayables();
        break;
    case kDirectorEvaluate:
        EvaluateNow(graph, 0);
        break;
    }
}
