/*
 * Holds the playables and outputs of one graph, and tells the director manager what to do with it.
 * Playing, stopping and ending are posted as commands that carry a handle of the graph, while the
 * playing flag changes at once for those who ask. Playables are destroyed in two steps: Disconnect
 * cuts one off and queues it, and DestroyPendingPlayables lets it clean up and frees it. The
 * second step is put off by a command while a PlayableGraphWalk is running. The list of root
 * playables is rebuilt only when somebody asks after a change.
 */
#include "Runtime/Director/PlayableGraph.h"

#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_DestroyPendingPlayables("PlayableGraph.DestroyPendingPlayables", kProfilerDirector);

PlayableGraphHandle PlayableGraph::Create()
{
    auto* graph = NewWithLabel<PlayableGraph>(kMemDirector);
    GetDirectorManager().m_InactiveGraphs.PushBack(graph->m_DirectorNode);
    return graph->GetHandle();
}

PlayableGraph::PlayableGraph() : m_UpdatePhase(kDirectorUpdate) {}

PlayableGraph::~PlayableGraph()
{
    m_Resolver.ReleaseAndClear();
    GetDirectorManager().ReleaseHandleNode(m_HandleNode);
}

// Ends the graph for its users now and leaves the rest to the command. The old handles are
// invalidated first; PostCommand then makes a new one through GetHandle, which the command needs
// to find the graph.
void PlayableGraph::Destroy()
{
    m_Resolver.ReleaseAndClear();
    DirectorManager::InvalidateHandles(m_HandleNode);
    PostCommand(kDirectorDestroy);
}

PlayableGraphHandle PlayableGraph::GetHandle()
{
    // An ending graph gives out empty handles, so nobody can get hold of it again during its
    // destruction.
    return m_IsEnding ? PlayableGraphHandle()
                      : GetDirectorManager().MakeHandle<PlayableGraphHandle>(*this, m_HandleNode);
}

void PlayableGraph::PostCommand(DirectorCommandKind kind)
{
    GetDirectorManager().PostCommand(GetHandle(), kind);
}

void PlayableGraph::SetResolver(ScriptingObjectPtr resolver)
{
    // The strong reference keeps the resolver alive, so the old one is let go first. Null just
    // leaves the graph without a resolver.
    m_Resolver.ReleaseAndClear();
    if (resolver)
        m_Resolver.AcquireStrong(resolver);
}

// --- Playing ---

/// Chooses when the graph is evaluated. If some outputs follow the physics and others need frames, as cameras and
/// sounds do, frames decide, and the first are evaluated in between.
void PlayableGraph::ChooseUpdatePhase()
{
    // Relies on the order of the phases: those up to this one belong to the physics, later ones to
    // the frame. A graph already in a frame phase stays there.
    if (m_UpdatePhase > kDirectorFixedUpdatePostPhysics)
        return;
    dynamic_array<ProcessEntry> entries(kMemTempAlloc);
    ForEachOutput([&](PlayableOutput& output) { output.RegisterEvaluation(entries); });
    const auto isInFrame = [](const ProcessEntry& entry) { return entry.phase > kDirectorFixedUpdatePostPhysics; };
    if (std::any_of(entries.begin(), entries.end(), isInFrame))
        m_UpdatePhase = kDirectorUpdate;
}

void PlayableGraph::Play()
{
    if (m_Flags & kIsPlaying)
        return;
    // Comes before the flag and the command, as the phase is meant to be fixed once the graph
    // plays.
    ChooseUpdatePhase();
    if ((m_Flags & kIsJobSafe) && !AreAllPlayablesJobSafe())
        m_Flags &= ~kIsJobSafe;
    // A manual graph only gets the flag. FollowClock posts the command if it is given a clock
    // later.
    if (m_TimeUpdateMode != kManual)
        PostCommand(kDirectorPlay);
    m_Flags |= kIsPlaying;
}

void PlayableGraph::Stop()
{
    if (!(m_Flags & kIsPlaying))
        return;
    PostCommand(kDirectorStop);
    m_Flags &= ~kIsPlaying;
}

bool PlayableGraph::IsPlaying() const
{
    // The flag alone does not do: while the game is playing and the director is paused, the graph
    // does not count as playing.
    return HasPlayingFlag() && !(::IsPlaying() && GetDirectorManager().IsPaused());
}

bool PlayableGraph::IsDone() const
{
    // A graph without outputs is never done. Otherwise one unfinished output is enough for false.
    bool isDone = GetOutputCount() > 0;
    ForEachOutput([&](const PlayableOutput& output) { isDone = isDone && output.IsDone(); });
    return isDone;
}

void PlayableGraph::SetTimeUpdateMode(DirectorUpdateMode mode)
{
    if (mode == m_TimeUpdateMode)
        return;
    // The order matters little to a clock but the stop belongs to kManual alone;
    // SynchronizeEvaluation calls FollowClock directly and so leaves the playing flag as it is.
    FollowClock(mode);
    if (mode == kManual)
        Stop();
}

void PlayableGraph::FollowClock(DirectorUpdateMode mode)
{
    if (std::exchange(m_TimeUpdateMode, mode) == kManual && mode != kManual && HasPlayingFlag())
        PostCommand(kDirectorPlay); // it has waited for a clock
}

void PlayableGraph::SetUpdatePhase(DirectorPhase phase)
{
    // Ignored while the graph plays, so the phase cannot change under a running graph.
    if (!HasPlayingFlag())
        m_UpdatePhase = phase;
}

void PlayableGraph::EnableMatchFrameRate(FrameRate frameRate)
{
    m_FrameRate = frameRate;
    m_MatchesFrameRate = true;
}

void PlayableGraph::SynchronizeEvaluation(const PlayableGraph& other)
{
    FollowClock(other.m_TimeUpdateMode);
    m_MatchesFrameRate = other.m_MatchesFrameRate;
    if (m_MatchesFrameRate)
    {
        m_FrameRate = other.m_FrameRate;
        // The remainder is copied too, so that both graphs reach their next tick together and not
        // just at the same rate.
        m_TickRemainder = other.m_TickRemainder;
    }
}

void PlayableGraph::RequestDeferredEvaluation()
{
    // The flag keeps the graph from being listed twice. A graph that plays in this frame needs no
    // extra evaluation.
    if ((m_Flags & kWantsEvaluation) || (IsPlayingThisFrame() && IsPlaying()))
        return;
    m_Flags |= kWantsEvaluation;
    GetDirectorManager().m_GraphsToEvaluate.push_back(GetHandle());
}

void PlayableGraph::RequestNotificationDispatch()
{
    if (m_Flags & kHasNotifications)
        return;
    m_Flags |= kHasNotifications;
    GetDirectorManager().m_GraphsWithNotifications.push_back(GetHandle());
}

// --- Playables ---

void PlayableGraph::AttachPlayable(Playable& playable)
{
    // The playable may come from another graph, whose count must go down.
    if (playable.m_Graph)
        --playable.m_Graph->m_PlayableCount;
    if (!playable.IsJobSafe())
        RequireMainThread();
    playable.m_Graph = this;
    m_Playables.PushBack(playable.m_GraphNode);
    ++m_PlayableCount;
    SetTopologyDirty();
}

bool PlayableGraph::AreAllPlayablesJobSafe() const
{
    for (const Playable& playable : m_Playables)
        if (!playable.IsJobSafe())
            return false;
    return true;
}

void PlayableGraph::RequireMainThread()
{
    // The command is posted only if the graph plays and was job safe until now, so the flag must
    // be read before it is cleared.
    if (HasPlayingFlag() && (m_Flags & kIsJobSafe))
        PostCommand(kDirectorLeaveJobs);
    m_Flags &= ~kIsJobSafe;
}

void PlayableGraph::RecheckJobSafety()
{
    if (HasPlayingFlag())
        PostCommand(kDirectorRecheckJobSafety);
}

void PlayableGraph::RebuildRootPlayables()
{
    if (!(m_Flags & kAreRootsDirty))
        return;
    m_Flags &= ~kAreRootsDirty;
    m_RootPlayables.clear();
    for (Playable& playable : m_Playables)
    {
        const dynamic_array<Playable*>& outputs = playable.m_Connections->outputs;
        // Ports can be there without being connected, so a root is a playable whose outputs are
        // all null, not one with an empty array.
        const bool isRoot = std::none_of(outputs.begin(), outputs.end(), [](Playable* output) { return output; });
        if (isRoot && !playable.HasFlag(Playable::kIsDestroyed))
            m_RootPlayables.push_back(playable.GetHandle());
    }
}

int32_t PlayableGraph::GetRootPlayableCount()
{
    RebuildRootPlayables();
    return int32_t(m_RootPlayables.size());
}

PlayableHandle PlayableGraph::GetRootPlayable(int32_t index)
{
    // The unsigned comparison also catches negative numbers: -1 becomes 4294967295. Asking for the
    // count brings the list up to date before it is indexed.
    return uint32_t(index) < uint32_t(GetRootPlayableCount()) ? m_RootPlayables[index] : PlayableHandle();
}

// --- Destruction ---

void PlayableGraph::Disconnect(Playable& playable)
{
    // First step of the destruction. Must be called once for a playable, or it would be queued and
    // freed twice; callers check kIsDestroyed before. The object itself lives on until
    // DestroyPendingPlayables.
    playable.DisconnectAllInputs();
    playable.DisconnectAllOutputs();
    playable.m_Flags |= Playable::kIsDestroyed;
    DirectorManager::InvalidateHandles(playable.m_HandleNode);
    m_PendingPlayables.push_back(&playable);
    SetTopologyDirty();
}

void PlayableGraph::DisconnectSubgraph(Playable& playable)
{
    if (playable.m_Flags & (Playable::kIsDestroyed | Playable::kIsBeingDestroyed))
        return;
    playable.m_Flags |= Playable::kIsBeingDestroyed; // its inputs may lead back to it
    // Sources go first, so they are also queued, and told, before the playable that they feed.
    for (int32_t i = 0; i < playable.GetInputCount(); ++i)
        if (Playable* source = playable.GetInput(i))
            DisconnectSubgraph(*source);
    Disconnect(playable);
}

void PlayableGraph::DestroyPlayable(Playable& playable)
{
    if (playable.HasFlag(Playable::kIsDestroyed))
        return;
    Disconnect(playable);
    DestroyPendingSoon();
}

void PlayableGraph::DestroySubgraph(Playable& playable)
{
    DisconnectSubgraph(playable);
    DestroyPendingSoon();
}

void PlayableGraph::DestroyPendingSoon()
{
    // Frees at once if no walk is running. Otherwise the first request posts a command, and
    // further ones are covered by it.
    if (!PlayableGraphWalk::IsRunning())
        DestroyPendingPlayables();
    else if (!std::exchange(m_WillDestroyPending, true))
        PostCommand(kDirectorDestroyPending);
}

void PlayableGraph::DestroyPendingPlayables()
{
    ProfilerMarker::AutoSample sample(s_DestroyPendingPlayables);
    // Reset at the start, so that a request made by a script further down can post a new command.
    m_WillDestroyPending = false;
    {
        PlayableGraphWalk walk;
        ForEachOutput([](PlayableOutput& output) { output.ValidateSource(); });
    }
    // The queue is moved out, because scripts may add to it during the loop. What they add waits
    // for the next call.
    const dynamic_array<Playable*> playables(std::move(m_PendingPlayables));
    for (Playable* playable : playables)
    {
        {
            PlayableGraphWalk walk; // scripts may destroy others
            playable->OnDestroy();
        }
        playable->DisconnectAllInputs(); // scripts may have connected it again
        playable->DisconnectAllOutputs();
        --m_PlayableCount;
        DeleteWithLabel(playable, kMemDirector);
    }

    for (auto next = m_Outputs.begin(); next != m_Outputs.end();)
    {
        PlayableOutput& output = *next;
        // Moves on before the output is deleted, since its list node goes with it.
        ++next;
        if (output.m_IsDestroyed)
            DeleteWithLabel(&output, kMemDirector);
    }
}

void PlayableGraph::DestroyEverything()
{
    DirectorManager::InvalidateHandles(m_HandleNode);
    // The playables go before the outputs. The second call below then deletes the outputs that
    // were let go, and playables that scripts queued during the first.
    m_IsEnding = true; // scripts can add nothing any more
    for (Playable& playable : m_Playables)
        if (!playable.HasFlag(Playable::kIsDestroyed))
            Disconnect(playable);
    DestroyPendingPlayables();
    {
        PlayableGraphWalk walk;
        ForEachOutput([](PlayableOutput& output) { output.LetGo(); });
    }
    DestroyPendingPlayables();
}

// --- Outputs ---

void PlayableGraph::AttachOutput(PlayableOutput& output)
{
    m_Outputs.PushBack(output.m_GraphNode);
}

void PlayableGraph::DestroyOutput(PlayableOutput& output)
{
    if (output.m_IsDestroyed)
        return;
    {
        // The walk keeps destruction that is requested inside LetGo from running in the middle of
        // it. It ends with the block, so DestroyPendingSoon can free right away unless an outer
        // walk is running.
        PlayableGraphWalk walk;
        output.LetGo();
    }
    DestroyPendingSoon();
}

int32_t PlayableGraph::GetOutputCount() const
{
    int32_t count = 0;
    ForEachOutput([&](const PlayableOutput&) { ++count; });
    return count;
}

PlayableOutput* PlayableGraph::GetOutput(int32_t index) const
{
    PlayableOutput* found = nullptr;
    ForEachOutput(
        [&](PlayableOutput& output)
        {
            // ForEachOutput has no early exit here, so `found` keeps later outputs from replacing
            // the match. With index 2, two outputs count it down to 0 and the third is taken.
            if (!found && index-- <= 0)
                found = &output;
        });
    return found;
}

int32_t PlayableGraph::GetOutputCountByType(ScriptingClassPtr type) const
{
    int32_t count = 0;
    ForEachOutput([&](const PlayableOutput& output) { count += output.GetScriptingType() == type; });
    return count;
}

PlayableOutput* PlayableGraph::GetOutputByType(ScriptingClassPtr type, int32_t index) const
{
    PlayableOutput* found = nullptr;
    ForEachOutput(
        [&](PlayableOutput& output)
        {
            // The index is last in the condition, so outputs of other types do not count it down.
            if (!found && output.GetScriptingType() == type && index-- == 0)
                found = &output;
        });
    return found;
}
