#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#include <algorithm>
#include <cmath>

// Two walks go through the tree behind an output. The first prepares each playable once in a frame, those above before
// those below. The second has them processed, those below first. Scripts may change the tree while they run: so inputs
// are taken by their index, again after each call, and a PlayableGraphWalk keeps all playables in memory.

static constexpr char kIsRecursive[] = "A PlayableGraph is being directly or indirectly evaluated recursively.";

/// Scripts divide by 0. No playable comes back from an endless time: it stands instead.
static double GetUsable(double number)
{
    return std::isfinite(number) ? number : 0;
}

struct PlayableWalk
{
    /// The state that a playable gets from above. An input of a delayed playable is delayed, too.
    static PlayableTreeState Enter(const Playable& playable, const PlayableTreeState& parent, double parentDelay,
                                   float weight)
    {
        PlayableTreeState state;
        state.effectiveWeight = parent.effectiveWeight * weight;
        state.weight = weight;
        state.effectiveParentDelay = parent.effectiveSpeed * parentDelay + parent.effectiveParentDelay;
        state.effectiveParentSpeed = parent.effectiveSpeed;
        state.parentPlayState = parent.effectivePlayState;
        state.effectiveSpeed = float(GetUsable(parent.effectiveSpeed * playable.m_Speed));
        if (playable.m_Delay > 0 || parent.effectivePlayState == kPlayStateDelayed)
            state.effectivePlayState = kPlayStateDelayed;
        else if (parent.effectivePlayState == kPlayStatePaused || playable.m_PlayState == kPlayStatePaused)
            state.effectivePlayState = kPlayStatePaused;
        return state;
    }

    static PlayableTreeState EnterSource(const Playable& source, const PlayableFrameInfo& frame)
    {
        PlayableTreeState above;
        above.effectiveSpeed = frame.timeScale;
        return Enter(source, above, 0, 1);
    }

    /// Playables lie anywhere in memory: the next one comes while this one is worked on.
    static void Prefetch(const Playable* playable)
    {
        __builtin_prefetch(playable);
        __builtin_prefetch(reinterpret_cast<const char*>(playable) + 64);
    }

    /// Calls the function for the inputs that count, with the port of the source and the weight.
    template <class Function>
    static void ForEachInput(const Playable& playable, int32_t port, const Function& function)
    {
        int32_t i = 0, end = playable.GetInputCount();
        if (playable.IsPassthrough())
        {
            i = uint32_t(port) < uint32_t(end) ? port : 0;
            end = std::min(end, i + 1);
        }
        for (; i < std::min(end, playable.GetInputCount()); ++i)
        {
            const PlayableInput input = playable.GetInputs()[i];
            if (i + 1 < end)
                Prefetch(playable.GetInputs()[i + 1].source);
            if (input.source)
                function(*input.source, input.sourcePort, input.weight);
        }
    }

    /// The same port of the same playable stands further up already.
    template <class Step>
    static bool IsOnPath(const Step& context)
    {
        for (const Step* above = context.parent; above; above = above->parent)
            if (&above->playable == &context.playable && above->port == context.port)
                return true;
        return false;
    }

    // --- Preparing ---

    /// Returns false when the playable has been prepared in this frame already.
    static bool PrepareOnce(TraversalContext& context)
    {
        PlayableFrameInfo& frame = context.frame;
        Playable& playable = context.playable;
        if (playable.m_LastFrameID == frame.frameID)
            return false;

        if (frame.evaluationType == kEvaluationUpdate || frame.evaluationType == kEvaluationEvaluate)
        {
            if (frame.parentPlayState == kPlayStatePlaying && playable.m_Delay > 0)
                PassDelay(context);
            const bool isDelayed = frame.parentPlayState == kPlayStateDelayed || playable.m_Delay > 0;
            const bool isPlaying = !isDelayed && frame.effectivePlayState == kPlayStatePlaying;
            if (isPlaying)
                playable.AdvanceTime(frame.effectiveSpeed * context.deltaTime);
            playable.NotifyPlayState(context);
            if (playable.HasFlag(Playable::kIsDestroyed))
                return true; // its own script has destroyed it
            if (isPlaying)
                playable.PrepareFrame(context);
            else if (isDelayed && playable.m_LeadTime >= playable.m_Delay)
                playable.InvokeCallback(kPrepareData, context);
            if (playable.m_Flags & Playable::kHasTopologyChanged)
            {
                context.hasTopologyChanged = true;
                playable.m_Flags &= ~Playable::kHasTopologyChanged;
            }
        }
        else
        {
            playable.NotifyPlayState(context);
        }
        playable.m_LastFrameID = frame.frameID;
        return true;
    }

    /// The rest of the frame, once the delay is over, belongs to the playable.
    static void PassDelay(TraversalContext& context)
    {
        PlayableFrameInfo& frame = context.frame;
        Playable& playable = context.playable;
        const double delay = playable.m_Delay - frame.effectiveParentSpeed * context.deltaTime;
        if (delay > 0)
        {
            playable.m_Delay = delay;
            context.deltaTime = 0;
            return;
        }
        playable.Play();
        context.deltaTime = -delay / frame.effectiveParentSpeed;
        frame.effectivePlayState = frame.parentPlayState;
    }

    /// Returns false when it met a playable that must not be prepared on this thread, where it stops.
    static bool Prepare(TraversalContext& context)
    {
        PlayableFrameInfo& frame = context.frame;
        Playable& playable = context.playable;
        if (frame.isInJob && !playable.IsJobSafe())
            return false;
        const bool isFirstVisit = PrepareOnce(context);
        if (!playable.HasFlag(Playable::kHasInputs) ||
            (!isFirstVisit && (!playable.IsPassthrough() || IsOnPath(context))))
            return true;

        const PlayableTreeState state = frame;
        const double delay = playable.m_Delay;
        bool isJobSafe = true;
        ForEachInput(playable, context.port,
                     [&](Playable& source, int32_t sourcePort, float weight)
                     {
                         if (!isJobSafe)
                             return;
                         static_cast<PlayableTreeState&>(frame) = Enter(source, state, delay, weight);
                         TraversalContext input{frame, source, &context, sourcePort, context.deltaTime};
                         isJobSafe = Prepare(input);
                         context.hasTopologyChanged |= input.hasTopologyChanged;
                     });
        return isJobSafe;
    }

    // --- Processing ---

    static void Process(TraversalContext& context, bool evenPaused)
    {
        PlayableFrameInfo& frame = context.frame;
        Playable& playable = context.playable;
        if (!evenPaused && playable.GetPlayState() != kPlayStatePlaying)
            return;
        // There was no cycle when it began.
        if ((playable.m_Graph->m_Flags & PlayableGraph::kNeedsCycleCheck) && IsOnPath(context))
            return;

        const PlayableTreeState state = frame;
        const double delay = playable.m_Delay;
        ForEachInput(playable, context.port,
                     [&](Playable& source, int32_t sourcePort, float weight)
                     {
                         static_cast<PlayableTreeState&>(frame) = Enter(source, state, delay, weight);
                         TraversalContext input{frame, source, &context, sourcePort, context.deltaTime};
                         Process(input, evenPaused);
                     });
        static_cast<PlayableTreeState&>(frame) = state;

        if (playable.HasFlag(Playable::kIsDestroyed))
            return;
        if (playable.GetPlayState() == kPlayStatePlaying)
            playable.ProcessFrame(context.port, frame);
        if (playable.m_TimeWrapMode == kTimeWrapNone)
            playable.m_WasProcessed = true;
    }

    // --- Cycles ---

    struct PathStep
    {
        Playable& playable;
        int32_t port;
        const PathStep* parent;
    };

    static bool LeadsToCycle(const PathStep& step)
    {
        Playable& playable = step.playable;
        const bool isPassthrough = playable.IsPassthrough(); // what is behind it depends on the port
        if (isPassthrough ? IsOnPath(step) : playable.HasFlag(Playable::kIsOnPath))
            return true;
        if (!isPassthrough && playable.HasFlag(Playable::kIsFreeOfCycles))
            return false;
        playable.SetFlag(Playable::kIsOnPath, !isPassthrough);
        bool hasCycle = false;
        ForEachInput(playable, step.port,
                     [&](Playable& source, int32_t sourcePort, float) {
                         hasCycle = hasCycle || LeadsToCycle({source, sourcePort, &step});
                     });
        playable.SetFlag(Playable::kIsOnPath, false);
        playable.SetFlag(Playable::kIsFreeOfCycles, true);
        return hasCycle;
    }
};

// --- Outputs ---

void PlayableOutput::PrepareSource(PlayableFrameInfo frame, int32_t index)
{
    frame.output = this;
    PrepareFrame(frame, index);
    Playable* source = GetSourcePlayable();
    if (!source)
        return;
    static_cast<PlayableTreeState&>(frame) = PlayableWalk::EnterSource(*source, frame);
    TraversalContext context{frame, *source, nullptr, index, frame.deltaTime};
    if (!PlayableWalk::Prepare(context))
        m_Graph.RequireMainThread();
    if (context.hasTopologyChanged || (m_Graph.m_Flags & PlayableGraph::kHasTopologyChanged))
    {
        m_IsDirty = true;
        m_Graph.SetTopologyDirty();
    }
}

void PlayableOutput::ProcessSource(bool evenPaused)
{
    Playable* source = GetSourcePlayable();
    if (!source)
        return;
    if (m_Graph.m_IsEvaluating)
    {
        LogError(kIsRecursive);
        return;
    }
    PlayableGraphWalk walk;
    m_Graph.m_IsEvaluating = true;
    PlayableFrameInfo frame;
    frame.frameID = source->m_LastFrameID;
    frame.deltaTime = m_Graph.m_LastDeltaTime;
    frame.timeScale = m_Graph.m_LastTimeScale;
    frame.playerData = GetUserData();
    frame.output = this;
    static_cast<PlayableTreeState&>(frame) = PlayableWalk::EnterSource(*source, frame);
    TraversalContext context{frame, *source, nullptr, m_SourceOutputPort, frame.deltaTime};
    PlayableWalk::Process(context, evenPaused);
    m_Graph.m_IsEvaluating = false;
}

ScriptingClassPtr ScriptPlayableOutput::GetScriptingType() const
{
    return GetCoreScriptingClasses().ScriptPlayableOutput;
}

void ScriptPlayableOutput::RegisterEvaluation(dynamic_array<ProcessEntry>& entries)
{
    entries.push_back({&Process, kDirectorUpdate});
}

void ScriptPlayableOutput::Process(std::span<PlayableOutput* const> outputs)
{
    for (PlayableOutput* output : outputs)
        output->ProcessSource(false);
}

// --- Graphs ---

void PlayableGraph::PrepareFrame(EvaluationType type, uint64_t audioClock, uint32_t sampleRate, bool isInJob,
                                 double deltaTime, float timeScale)
{
    if (m_IsEvaluating)
    {
        LogError(kIsRecursive);
        return;
    }
    m_IsEvaluating = true;
    m_Flags |= kIsBeingPrepared;
    m_LastDeltaTime = deltaTime = GetUsable(deltaTime);
    ++m_PrepareCount;
    m_LastTimeScale = timeScale;
    PlayableFrameInfo frame;
    frame.frameID = m_FrameID;
    frame.deltaTime = deltaTime;
    frame.audioClock = audioClock;
    frame.sampleRate = sampleRate;
    frame.timeScale = timeScale;
    frame.evaluationType = type;
    frame.isInJob = isInJob;

    int32_t index = 0;
    ForEachOutput([&](PlayableOutput& output) { output.PrepareSource(frame, index++); });
    if (type == kEvaluationPlay && index == 0)
        LogWarning("PlayableGraph being evaluated with no outputs. Playables will not be updated");
    m_Flags &= ~(kIsBeingPrepared | kHasTopologyChanged);
    m_IsEvaluating = false;
}

void PlayableGraph::Evaluate(uint64_t audioClock, uint32_t sampleRate, double deltaTime)
{
    if (m_IsEvaluating)
    {
        LogError(kIsRecursive);
        return;
    }
    {
        PlayableGraphWalk walk;
        m_Flags &= ~kWantsEvaluation; // first: scripts may ask for the next one
        ++m_FrameID;
        PrepareFrame(kEvaluationEvaluate, audioClock, sampleRate, false, deltaTime, 1);
        if (RefreshOutputs())
            ProcessOutputs();
        DispatchNotifications();
        ++m_FrameID;
        m_TickRemainder = 0;
    }
    if (!PlayableGraphWalk::IsRunning())
        DestroyPendingPlayables();
}

/// Returns false when there is a cycle.
bool PlayableGraph::RefreshOutputs()
{
    if (HasCycle())
        return false;
    ForEachOutput([](PlayableOutput& output) { output.RefreshIfDirty(); });
    m_Flags &= ~kAreOutputsDirty;
    return true;
}

/// Calls each function once, with all outputs that name it for the same phase.
void PlayableGraph::ProcessOutputs()
{
    struct Process
    {
        ProcessEntry entry;
        PlayableOutput* output;
    };
    dynamic_array<Process> processes(kMemTempAlloc);
    dynamic_array<ProcessEntry> entries(kMemTempAlloc);
    ForEachOutput(
        [&](PlayableOutput& output)
        {
            entries.clear();
            output.RegisterEvaluation(entries);
            for (const ProcessEntry& entry : entries)
                processes.push_back({entry, &output});
        });
    std::stable_sort(processes.begin(), processes.end(),
                     [](const Process& a, const Process& b) { return a.entry.phase < b.entry.phase; });

    dynamic_array<PlayableOutput*> outputs(kMemTempAlloc);
    for (size_t i = 0; i < processes.size(); ++i)
    {
        const ProcessEntry entry = processes[i].entry;
        if (!entry.function)
            continue;
        outputs.clear();
        for (size_t j = i; j < processes.size() && processes[j].entry.phase == entry.phase; ++j)
            if (processes[j].entry.function == entry.function)
            {
                outputs.push_back(processes[j].output);
                processes[j].entry.function = nullptr;
            }
        entry.function(outputs);
    }
}

void PlayableGraph::DispatchNotifications()
{
    static bool s_IsDispatching = false; // in any graph
    if (s_IsDispatching || !(m_Flags & kHasNotifications))
        return;
    PlayableGraphWalk walk;
    s_IsDispatching = true;
    ForEachOutput([](PlayableOutput& output) { output.DispatchNotifications(); });
    s_IsDispatching = false;
    m_Flags &= ~kHasNotifications;
    ForEachOutput(
        [&](const PlayableOutput& output)
        {
            if (!output.m_Notifications.empty()) // pushed by a receiver of a later output
                RequestNotificationDispatch();
        });
}

// --- Cycles ---

bool PlayableGraph::DetectCycle()
{
    for (Playable& playable : m_Playables)
        playable.SetFlag(Playable::kIsFreeOfCycles, false);
    bool hasCycle = false;
    ForEachOutput(
        [&](const PlayableOutput& output)
        {
            Playable* source = output.GetSourcePlayable();
            hasCycle =
                hasCycle || (source && PlayableWalk::LeadsToCycle({*source, output.GetSourceOutputPort(), nullptr}));
        });
    return hasCycle;
}

bool PlayableGraph::HasCycle()
{
    if (m_Flags & kNeedsCycleCheck)
    {
        m_Flags &= ~(kNeedsCycleCheck | kHasCycle);
        if (DetectCycle())
        {
            m_Flags |= kHasCycle;
            LogWarning("A cycle has been detected in an unnamed PlayableGraph; cycles are not supported.");
        }
    }
    return m_Flags & kHasCycle;
}
