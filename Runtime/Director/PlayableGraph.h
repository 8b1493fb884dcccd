#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Director/FrameRate.h"
#include "Runtime/Director/PlayableOutput.h"

enum DirectorCommandKind : uint32_t;

/// Create one on the stack to go through playables or outputs while scripts or others may change the graph: nothing is
/// freed then, and the director's commands wait. Main thread only.
class PlayableGraphWalk
{
public:
    PlayableGraphWalk() { ++s_Count; }
    PlayableGraphWalk(const PlayableGraphWalk&) = delete;
    ~PlayableGraphWalk() { --s_Count; }

    static bool IsRunning() { return s_Count > 0; }

private:
    static inline int32_t s_Count = 0;
};

/// The clock that a graph follows.
enum DirectorUpdateMode : int32_t
{
    kDSPClock = 0, ///< the sound's
    kGameTime = 1,
    kUnscaledGameTime = 2,
    kManual = 3 ///< none: it is only evaluated when somebody asks for it
};

/// Playables that feed each other, and the outputs that take what comes out at the end.
///
///     const PlayableGraphHandle handle = PlayableGraph::Create();
///     PlayableGraph& graph = *handle.Get();
///     Playable& clip = graph.CreatePlayable<AnimationClipPlayable>(walk);
///     graph.CreateOutput<AnimationPlayableOutput>(animator).SetSourcePlayable(&clip, 0);
///     graph.Play();
///
/// From the next step of the director on it is evaluated in every frame: first all playables are prepared, from the
/// outputs to the leaves, then each output has its source processed in the phase of the frame that it has chosen.
///
/// Playing, stopping and destroying take effect in the director's next step, and what scripts destroy while any graph
/// is evaluated is freed after that. So a graph may be changed at any time. Main thread only, except for what is said
/// otherwise.
class PlayableGraph
{
public:
    static PlayableGraphHandle Create();
    /// The graph is gone at once for everybody who has a handle.
    void Destroy();
    PlayableGraph(const PlayableGraph&) = delete;

    PlayableGraphHandle GetHandle(); ///< null in its last moments

    // --- Playing ---

    void Play();
    void Stop();
    bool IsPlaying() const; ///< not while the player is paused
    bool HasPlayingFlag() const { return m_Flags & kIsPlaying; }
    bool IsDone() const; ///< whether all outputs are done, and there is one

    DirectorUpdateMode GetTimeUpdateMode() const { return m_TimeUpdateMode; }
    void SetTimeUpdateMode(DirectorUpdateMode mode); ///< kManual stops it
    /// Sets when in a frame the graph is prepared. Ignored while it plays.
    void SetUpdatePhase(DirectorPhase phase);

    /// Lets its time move on only by whole frames of this rate.
    void EnableMatchFrameRate(FrameRate frameRate);
    void DisableMatchFrameRate() { m_MatchesFrameRate = false; }
    bool IsMatchFrameRateEnabled() const { return m_MatchesFrameRate; }
    FrameRate GetFrameRate() const { return m_FrameRate; }
    /// Takes over the other one's clock, with what is left of its last frame.
    void SynchronizeEvaluation(const PlayableGraph& other);

    /// Moves the graph on at once, by so many seconds. See also DirectorManager::EvaluateNow.
    void Evaluate(uint64_t audioClock, uint32_t sampleRate, double deltaTime);
    /// Evaluates the graph later in the frame, unless that happens anyway.
    void RequestDeferredEvaluation();
    bool IsBeingEvaluated() const { return m_IsEvaluating; }
    /// How long the last frame was, in the time that the game sees.
    double GetLastGameDelta() const { return m_LastDeltaTime * m_LastTimeScale; }
    double GetLastDelta() const { return m_LastDeltaTime; } ///< without the time scale
    uint32_t GetPrepareCount() const { return m_PrepareCount; }
    DirectorPhase GetUpdatePhase() const { return m_UpdatePhase; }

    /// Sets the object that scripts ask when they look for something by its name.
    void SetResolver(ScriptingObjectPtr resolver);
    ScriptingObjectPtr GetResolver() const { return m_Resolver.Resolve(); }

    // --- Playables ---

    template <class T, class... Arguments>
    T& CreatePlayable(Arguments&&... arguments)
    {
        T* playable = NewWithLabel<T>(kMemDirector, std::forward<Arguments>(arguments)...);
        AttachPlayable(*playable);
        return *playable;
    }
    /// Takes over a playable. It must be allocated under kMemDirector, with the Playable first in it.
    void AttachPlayable(Playable& playable);

    int32_t GetPlayableCount() const { return m_PlayableCount; }
    const IntrusiveList<Playable>& GetPlayables() const { return m_Playables; }
    // Root playables are those that feed nobody.
    int32_t GetRootPlayableCount();
    PlayableHandle GetRootPlayable(int32_t index);

    /// Disconnects it. Frees it at once, or as soon as no graph is evaluated any more.
    void DestroyPlayable(Playable& playable);
    /// Destroys the playable with everything that feeds it.
    void DestroySubgraph(Playable& playable);

    // --- Outputs ---

    template <class T, class... Arguments>
    T& CreateOutput(Arguments&&... arguments)
    {
        T* output = NewWithLabel<T>(kMemDirector, *this, std::forward<Arguments>(arguments)...);
        AttachOutput(*output);
        return *output;
    }
    void DestroyOutput(PlayableOutput& output);

    /// Visits them in the order of their creation. If the function may destroy one, have a PlayableGraphWalk.
    template <class Function>
    void ForEachOutput(Function function) const
    {
        for (PlayableOutput& output : m_Outputs)
            if (!output.m_IsDestroyed)
                function(output);
    }
    int32_t GetOutputCount() const;
    PlayableOutput* GetOutput(int32_t index) const; ///< below 1 the first; null when there are fewer
    int32_t GetOutputCountByType(ScriptingClassPtr type) const;
    PlayableOutput* GetOutputByType(ScriptingClassPtr type, int32_t index) const;

    // --- For the director, playables and outputs ---

    void SetTopologyDirty() { m_Flags |= kAreOutputsDirty | kAreRootsDirty | kNeedsCycleCheck; }
    /// Whether a playable leads back to itself. Then no output has its source processed, and the log says so.
    bool HasCycle();

    /// Notes that there is a playable which other threads may not prepare. Called on any thread that prepares the
    /// graph.
    void RequireMainThread();
    void RecheckJobSafety();

    void RequestNotificationDispatch();

    void ChooseUpdatePhase();
    void PrepareFrame(EvaluationType type, uint64_t audioClock, uint32_t sampleRate, bool isInJob, double deltaTime,
                      float timeScale);
    int64_t GetTickRemainder() const { return m_TickRemainder; }
    void SetTickRemainder(int64_t remainder) { m_TickRemainder = remainder; }

private:
    friend class DirectorManager;
    friend class Playable;
    friend class PlayableOutput;
    friend struct PlayableWalk;
    template <class T, class... Arguments>
    friend T* NewWithLabel(MemLabelId label, Arguments&&... arguments);
    template <class T>
    friend void DeleteWithLabel(T* object, MemLabelId label);

    enum Flags : uint16_t
    {
        kIsPlaying = 0x001,
        kWantsEvaluation = 0x002,
        kIsJobSafe = 0x004,
        kAreOutputsDirty = 0x008,
        kIsBeingPrepared = 0x010,
        kHasTopologyChanged = 0x020, // behind the playable that is being visited
        kAreRootsDirty = 0x040,
        kNeedsCycleCheck = 0x080,
        kHasCycle = 0x100,
        kHasNotifications = 0x200 // the graph is in the director's list of these
    };

    PlayableGraph();
    ~PlayableGraph();

    void PostCommand(DirectorCommandKind kind);
    void FollowClock(DirectorUpdateMode mode);
    void AttachOutput(PlayableOutput& output);

    void ProcessOutputs();
    bool RefreshOutputs();
    void DispatchNotifications();
    bool DetectCycle();

    bool AreAllPlayablesJobSafe() const;
    void RebuildRootPlayables();

    void Disconnect(Playable& playable);
    void DisconnectSubgraph(Playable& playable);
    void DestroyPendingSoon(); ///< or at once, if no graph is walked
    /// Call it only while no graph is walked.
    void DestroyPendingPlayables();
    /// Call it only once scripts can no longer reach the graph.
    void DestroyEverything();

    ListNode<PlayableGraph> m_DirectorNode{this};
    HandleNode* m_HandleNode = nullptr;
    uint16_t m_Flags = kIsJobSafe | kAreRootsDirty;
    bool m_IsEvaluating = false;
    bool m_MatchesFrameRate = false;
    bool m_IsEnding = false;
    bool m_WillDestroyPending = false; // a command waits
    DirectorUpdateMode m_TimeUpdateMode = kDSPClock;
    DirectorPhase m_UpdatePhase;
    FrameRate m_FrameRate;
    uint64_t m_FrameID = 0xDEADBEEF;
    int64_t m_TickRemainder = 0; // of the last frame, while it matches a frame rate
    double m_LastDeltaTime = 0;
    uint32_t m_PrepareCount = 0;
    float m_LastTimeScale = 1;
    int32_t m_PlayableCount = 0;
    IntrusiveList<Playable> m_Playables;
    IntrusiveList<PlayableOutput> m_Outputs;
    dynamic_array<Playable*> m_PendingPlayables{kMemDirector}; // destroyed, but not freed yet
    dynamic_array<PlayableHandle> m_RootPlayables{kMemDirector};
    ScriptingGCHandle m_Resolver;
};
