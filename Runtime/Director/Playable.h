#pragma once

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Director/PlayableConnections.h"
#include "Runtime/Director/PlayableFrameInfo.h"
#include "Runtime/Director/PlayableHandle.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

#include <limits>

class ClipPropertyCurveSet;
class JobReflectionData;
class Object;
class PlayableGraph;
enum PlayableCallback : int32_t;
struct ScriptFrameInfo;

/// The kind of data that a playable makes, or an output takes.
enum PlayableKind : uint32_t
{
    kPlayableAnimation = 0,
    kPlayableAudio = 1,
    kPlayableTexture = 2,
    kPlayableScript = 3 ///< anything: goes with all outputs
};

/// How a playable goes on at the end of its duration.
enum TimeWrapMode : int32_t
{
    kTimeWrapHold = 0,
    kTimeWrapLoop = 1,
    kTimeWrapNone = 2 ///< stays there, and is done
};

/// A node of a playable graph: it makes something out of what its inputs give it, at a time of its own. Each input is
/// fed by an output port of another playable, with a weight; each output port feeds one input.
///
///     Playable& mixer = graph.CreatePlayable<Playable>(kPlayableScript);
///     mixer.SetInputCount(2);
///     Playable::Connect(&clip, &mixer, 0, 1);
///     mixer.SetInputWeight(1, 0.5F);
///
/// Derived classes override what they make of a frame. The class itself serves for playables whose work a script does:
/// an instance of a script class hears of everything that happens to it.
///
/// Playables belong to their graph, which creates and destroys them. Everybody else keeps a handle. Main thread only,
/// except that a graph without scripts is prepared on another thread while the main thread waits.
class Playable
{
public:
    explicit Playable(PlayableKind kind);
    Playable(const Playable&) = delete;

    // The order of the virtual operations is part of the engine's interface.

    virtual ~Playable();

    /// Inputs beyond the count are disconnected. Negative counts are ignored.
    virtual void SetInputCount(int32_t count);
    virtual void SetInputWeight(int32_t index, float weight); ///< a negative weight is 0
    /// Called once a frame while the playable plays, from the output to the leaves.
    virtual void PrepareFrame(const TraversalContext& context);
    virtual void SetTime(double time);
    virtual Object* GetOutputObject() { return nullptr; } ///< what it plays or makes: a clip, a texture
    /// Called after the inputs', when an output asks for what the playable makes. `port` is the output port that is
    /// asked for.
    virtual void ProcessFrame(int32_t port, const PlayableFrameInfo& frame);
    virtual ScriptingClassPtr GetScriptingType() const;
    virtual bool IsOfType(ScriptingClassPtr type) const { return GetScriptingType() == type; }
    virtual void OnPlayerPaused(bool isPaused) {}
    virtual void OnPlayStateChanged(PlayState state) {} ///< called when its own state or one above it has changed
    /// Called when the playable has been disconnected and is about to be destroyed. Overrides call the base last.
    virtual void OnDestroy();
    virtual void AdvanceTime(double delta);
    /// Port -1 adds an input, with a weight of 1. Returns false when there is no such port, or the playable takes none.
    virtual bool ConnectInput(Playable* source, int32_t port, int32_t sourcePort);
    virtual void DisconnectOutput(int32_t port);

    PlayableHandle GetHandle();
    PlayableKind GetKind() const { return m_Kind; }
    PlayableGraph* GetGraph() const { return m_Graph; }

    // --- Connections ---

    /// The source's port -1 is its first, the destination's port -1 a new one. A null source empties the input. Returns
    /// false, mostly with an error in the log, when a port does not exist or is taken.
    static bool Connect(Playable* source, Playable* destination, int32_t sourcePort, int32_t destinationPort);
    void DisconnectInput(int32_t port); ///< the input's weight is 1 afterwards
    void DisconnectAllInputs();
    void DisconnectAllOutputs();

    int32_t GetInputCount() const { return int32_t(m_Connections->inputs.size()); }
    int32_t GetOutputCount() const { return int32_t(m_Connections->outputs.size()); }
    void SetOutputCount(int32_t count); ///< works as for inputs
    const PlayableInput* GetInputs() const { return m_Connections->inputs.data(); }
    // Returns null also outside of the range.
    Playable* GetInput(int32_t index) const;
    Playable* GetOutput(int32_t port) const;
    float GetInputWeight(int32_t index) const;            ///< -1 outside of the range
    int32_t FindInputIndex(const Playable* source) const; ///< the first that it feeds, or -1

    /// Whether it follows only the input with the number of the port that is asked for, instead of mixing all.
    bool IsPassthrough() const { return m_Flags & kPassthrough; }
    void SetPassthrough(bool isPassthrough) { SetFlag(kPassthrough, isPassthrough); }

    // --- Time ---

    void Play() { SetPlayState(kPlayStatePlaying); }
    void Pause() { SetPlayState(kPlayStatePaused); }
    PlayState GetPlayState() const { return m_Delay > 0 ? kPlayStateDelayed : m_PlayState; }

    double GetTime() const { return m_Time; }
    double GetPreviousTime() const { return m_PreviousTime; }
    double GetDuration() const { return m_Duration; }
    void SetDuration(double duration) { m_Duration = duration; }
    double GetSpeed() const { return m_Speed; }
    void SetSpeed(double speed) { m_Speed = speed; } ///< below 0 backwards
    TimeWrapMode GetTimeWrapMode() const { return m_TimeWrapMode; }
    void SetTimeWrapMode(TimeWrapMode mode) { m_TimeWrapMode = mode; }
    /// Whether setting its time sets that of its inputs, too.
    bool GetPropagateSetTime() const { return m_Flags & kPropagatesSetTime; }
    void SetPropagateSetTime(bool propagate) { SetFlag(kPropagatesSetTime, propagate); }

    /// The playable starts once its delay has passed, in the time of those above it.
    double GetDelay() const { return m_Delay; }
    void SetDelay(double delay) { m_Delay = delay > 0 ? delay : 0; }
    /// How long before the end of its delay it is told to get its data ready.
    float GetLeadTime() const { return m_LeadTime; }
    void SetLeadTime(float time);

    bool IsDone() const;
    void SetDone(bool isDone) { SetFlag(kIsDone, isDone); }

    // --- Scripts ---

    /// An object of a class derived from PlayableBehaviour, or null.
    void SetScriptInstance(ScriptingObjectPtr instance);
    ScriptingObjectPtr GetScriptInstance() const { return m_ScriptInstance.Resolve(); }
    /// Lets fields of the script instance follow the curves of an AnimationClip. Null ends that.
    void SetAnimatedProperties(Object* clip);

    /// Makes the playable run a script's job, with its data.
    void SetJob(JobReflectionData* reflection, void* data);
    JobReflectionData* GetJobReflectionData() const { return m_JobReflectionData; }
    void* GetJobData() const { return m_JobData; }

    bool CanChangeInputs() const { return !(m_Capabilities & kInputsAreFixed); }
    bool CanSetWeights() const { return !(m_Capabilities & kWeightsAreFixed); }
    bool CanDestroy() const { return !(m_Capabilities & kIsIndestructible); }

    /// Whether other threads may prepare it. Never with a script instance.
    bool IsJobSafe() const { return (m_Flags & kIsJobSafe) && m_CallbackTable == 0; }
    void SetJobSafe(bool isJobSafe);

protected:
    // Restrictions for scripts. Derived classes set them in their constructors.
    enum Capabilities : uint32_t
    {
        kInputsAreFixed = 1,
        kWeightsAreFixed = 2,
        kIsIndestructible = 4
    };
    uint32_t m_Capabilities = 0;

    enum Flags : uint32_t
    {
        kIsJobSafe = 0x001,
        kIsDestroyed = 0x002, ///< it is disconnected, and waits to be freed
        kHasSetTime = 0x004,  ///< since the last advance
        kPropagatesSetTime = 0x008,
        kHasStarted = 0x010, ///< scripts have heard that the graph starts
        kHasStopped = 0x020,
        kIsDone = 0x040,
        kHasMovedOn = 0x080, ///< the last advance moved the time: nobody had set it
        kHasTopologyChanged = 0x100,
        kHasLooped = 0x200, ///< in the last advance
        kIsHeld = 0x400,    ///< the last advance ended at the duration
        kPassthrough = 0x800,
        kIsBeingDestroyed = 0x1000, ///< along with its inputs, which come first
        kIsPropagatingTime = 0x2000,
        kHasInputs = 0x10000, ///< saves most playables a look at their connections
        kIsOnPath = 0x4000,   // while cycles are searched: the search has come through this playable
        kIsFreeOfCycles = 0x8000
    };
    bool HasFlag(Flags flag) const { return m_Flags & flag; }
    void SetFlag(Flags flag, bool value) { m_Flags = value ? m_Flags | flag : m_Flags & ~flag; }

private:
    friend class PlayableGraph;
    friend class PlayableOutput;
    friend struct PlayableWalk;

    void SetPlayState(PlayState state)
    {
        m_PlayState = state;
        m_Delay = 0;
    }
    bool HasReachedDuration() const;

    bool ConnectOutput(Playable* destination, int32_t port);
    void DropInput(PlayableInput& input);
    void DisconnectOutputsFrom(int32_t firstPort);
    void MarkTopologyChanged();

    // These are for the script instance; see PlayableCallbacks.h.
    ScriptFrameInfo ConvertFrameInfo(const PlayableFrameInfo& frame, double deltaTime) const;
    void NotifyPlayState(const TraversalContext& context);
    void NotifyGraphStopped();
    void InvokeCallback(PlayableCallback callback, const TraversalContext& context);
    void InvokeCallback(PlayableCallback callback, const PlayableFrameInfo* frame = nullptr, double deltaTime = 0);

    // Read in every frame
    uint32_t m_Flags = kIsJobSafe | kHasTopologyChanged;
    PlayState m_PlayState = kPlayStatePlaying;
    uint64_t m_LastFrameID = ~0ULL; // of the last visit
    double m_Delay = 0;
    double m_Time = 0;
    double m_PreviousTime = 0;
    double m_Duration = std::numeric_limits<double>::max();
    double m_Speed = 1;
    PlayableConnections* m_Connections;
    float m_LeadTime = 0;
    TimeWrapMode m_TimeWrapMode = kTimeWrapNone;
    int16_t m_CallbackTable = 0; // of the script instance; 0: not known yet, -1: none
    uint8_t m_LastPlayState = 255;
    uint8_t m_AnnouncedPlayState = 255;
    bool m_WasProcessed = false; // since its time has changed

    PlayableKind m_Kind;
    PlayableGraph* m_Graph = nullptr;
    HandleNode* m_HandleNode = nullptr; // once somebody has asked for a handle
    ListNode<Playable> m_GraphNode{this};
    ScriptingGCHandle m_ScriptInstance;
    ClipPropertyCurveSet* m_AnimatedProperties = nullptr;
    JobReflectionData* m_JobReflectionData = nullptr;
    void* m_JobData = nullptr;
};
