#pragma once

#include "ScriptClasses/QuarnEngine.h"

#include <limits>

/// Graphs that blend animations, sounds and scripts over time:
///
///     PlayableGraph graph = PlayableGraph::Create("blink");
///     PlayableHandle blinker = graph.CreatePlayable<Blinker>();
///     graph.CreateScriptOutput("eyes").SetSourcePlayable(blinker);
///     graph.Play();
///
/// Graphs, playables and outputs are values that name something of the player. A call throws when that is gone, or was
/// never there.
namespace QuarnEngine
{

struct FrameRate
{
    int32_t rate = 30; ///< a negative rate is multiplied by 1000 / 1001
};

enum class PlayState : int32_t
{
    Paused = 0,
    Playing = 1,
    Delayed = 2
};

/// The clock that a graph follows.
enum class DirectorUpdateMode : int32_t
{
    DSPClock = 0,
    GameTime = 1,
    UnscaledGameTime = 2,
    Manual = 3 ///< time goes on only when a script calls Evaluate
};

/// Does the work of a playable. Derived classes have any of these methods, each of which gets the playable first:
/// OnPlayableCreate, OnPlayableDestroy, OnGraphStart, OnGraphStop; with the frame behind it OnBehaviourPlay,
/// OnBehaviourPause, OnBehaviourDelay, PrepareData, PrepareFrame; and with the output's user data as well ProcessFrame.
///
///     void PrepareFrame(PlayableHandle playable, FrameData frame);
struct PlayableBehaviour : System::Object
{
};

struct PlayableGraph;

#define PLAYABLE_PROPERTY(type, name)                                                                                  \
    type Get##name() const                                                                                             \
    {                                                                                                                  \
        return CallEngine<CALL "Get" #name "_Injected", type>(*this);                                                  \
    }                                                                                                                  \
    void Set##name(type value) const                                                                                   \
    {                                                                                                                  \
        CallEngine<CALL "Set" #name "_Injected">(*this, value);                                                        \
    }

#define CALL "QuarnEngine.Playables.PlayableHandle::"
struct PlayableHandle
{
    bool IsNull() const { return CallEngine<CALL "IsNull_Injected", bool>(*this); }
    bool IsValid() const { return CallEngine<CALL "IsValid_Injected", bool>(*this); }
    bool operator==(const PlayableHandle&) const = default;

    Type* GetPlayableType() const { return CallEngine<CALL "GetPlayableType_Injected", Type*>(*this); }
    PlayableGraph GetGraph() const;
    PLAYABLE_PROPERTY(System::Object*, ScriptInstance)
    template <class T>
    T* GetBehaviour() const
    {
        return As<T>(GetScriptInstance());
    }

    void Play() const { CallEngine<CALL "Play_Injected">(*this); }
    void Pause() const { CallEngine<CALL "Pause_Injected">(*this); }
    PlayState GetPlayState() const { return CallEngine<CALL "GetPlayState_Injected", PlayState>(*this); }
    /// When a new time is set, animations call the events on the way to it, also backwards, and root motion covers that
    /// way. To start anew without that, set the time twice.
    PLAYABLE_PROPERTY(double, Time)
    PLAYABLE_PROPERTY(double, Speed)
    PLAYABLE_PROPERTY(double, Duration)
    PLAYABLE_PROPERTY(double, Delay)
    PLAYABLE_PROPERTY(float, LeadTime)
    PLAYABLE_PROPERTY(int32_t, TimeWrapMode)  ///< 0: stays at the end, 1: begins again, 2: is done
    PLAYABLE_PROPERTY(int32_t, TraversalMode) ///< 0: mixes its inputs, 1: lets each output port have one
    PLAYABLE_PROPERTY(bool, PropagateSetTime)
    double GetPreviousTime() const { return CallEngine<CALL "GetPreviousTime_Injected", double>(*this); }
    bool IsDone() const { return CallEngine<CALL "IsDone_Injected", bool>(*this); }
    void SetDone(bool isDone) const { CallEngine<CALL "SetDone_Injected">(*this, isDone); }

    PLAYABLE_PROPERTY(int32_t, InputCount)
    PLAYABLE_PROPERTY(int32_t, OutputCount)
    PlayableHandle GetInput(int32_t index) const
    {
        return CallEngine<CALL "GetInputHandle_Injected", PlayableHandle>(*this, index);
    }
    PlayableHandle GetOutput(int32_t port) const
    {
        return CallEngine<CALL "GetOutputHandle_Injected", PlayableHandle>(*this, port);
    }
    float GetInputWeight(int32_t index) const
    {
        return CallEngine<CALL "GetInputWeightFromIndex_Injected", float>(*this, index);
    }
    void SetInputWeight(int32_t index, float weight) const
    {
        CallEngine<CALL "SetInputWeightFromIndex_Injected">(*this, index, weight);
    }
    void SetInputWeight(const PlayableHandle& input, float weight) const
    {
        CallEngine<CALL "SetInputWeight_Injected">(*this, input, weight);
    }

    // These belong to the player.
    void* node = nullptr;
    uint32_t version = 0;
};
#undef CALL

/// A class implements this to hear the notifications of an output, with `void OnNotify(PlayableHandle origin,
/// System::Object* notification, System::Object* context)`.
struct INotificationReceiver
{
};

#define CALL "QuarnEngine.Playables.PlayableOutputHandle::"
struct PlayableOutputHandle
{
    bool IsNull() const { return CallEngine<CALL "IsNull_Injected", bool>(*this); }
    bool IsValid() const { return CallEngine<CALL "IsValid_Injected", bool>(*this); }
    bool operator==(const PlayableOutputHandle&) const = default;

    Type* GetPlayableOutputType() const { return CallEngine<CALL "GetPlayableOutputType_Injected", Type*>(*this); }
    PLAYABLE_PROPERTY(QuarnEngine::Object*, ReferenceObject)
    PLAYABLE_PROPERTY(System::Object*, UserData)
    PLAYABLE_PROPERTY(float, Weight)
    PlayableHandle GetSourcePlayable() const
    {
        return CallEngine<CALL "GetSourcePlayable_Injected", PlayableHandle>(*this);
    }
    void SetSourcePlayable(const PlayableHandle& source, int32_t port = 0) const
    {
        CallEngine<CALL "SetSourcePlayable_Injected">(*this, source, port);
    }
    int32_t GetSourceOutputPort() const { return CallEngine<CALL "GetSourceOutputPort_Injected", int32_t>(*this); }

    /// Sends a notification. The receivers hear it later in the frame.
    void PushNotification(const PlayableHandle& origin, System::Object* notification,
                          System::Object* context = nullptr) const
    {
        CallEngine<CALL "PushNotification_Injected">(*this, origin, notification, context);
    }
    void AddNotificationReceiver(System::Object* receiver) const
    {
        CallEngine<CALL "AddNotificationReceiver_Injected">(*this, receiver);
    }
    void RemoveNotificationReceiver(System::Object* receiver) const
    {
        CallEngine<CALL "RemoveNotificationReceiver_Injected">(*this, receiver);
    }
    Array<System::Object*>* GetNotificationReceivers() const
    {
        return static_cast<Array<System::Object*>*>(
            CallEngine<CALL "GetNotificationReceivers_Injected", TrenoxArray*>(*this));
    }

    // These belong to the player.
    void* node = nullptr;
    uint32_t version = 0;
};
#undef CALL

#define CALL "QuarnEngine.Playables.PlayableGraph::"
struct PlayableGraph
{
    static PlayableGraph Create(std::string_view name = "")
    {
        return CallEngine<CALL "Create_Injected", PlayableGraph>(name);
    }
    bool operator==(const PlayableGraph&) const = default;
    void Destroy() const { CallEngine<CALL "Destroy_Injected">(*this); }
    bool IsValid() const { return CallEngine<CALL "IsValid_Injected", bool>(*this); }

    void Play() const { CallEngine<CALL "Play_Injected">(*this); }
    void Stop() const { CallEngine<CALL "Stop_Injected">(*this); }
    bool IsPlaying() const { return CallEngine<CALL "IsPlaying_Injected", bool>(*this); }
    bool IsDone() const { return CallEngine<CALL "IsDone_Injected", bool>(*this); }
    void Evaluate(float deltaTime = 0) const { CallEngine<CALL "Evaluate_Injected">(*this, deltaTime); }
    PLAYABLE_PROPERTY(DirectorUpdateMode, TimeUpdateMode)
    PLAYABLE_PROPERTY(System::Object*, Resolver)
    void EnableMatchFrameRate(FrameRate rate) const { CallEngine<CALL "EnableMatchFrameRate_Injected">(*this, rate); }
    void DisableMatchFrameRate() const { CallEngine<CALL "DisableMatchFrameRate_Injected">(*this); }
    bool IsMatchFrameRateEnabled() const { return CallEngine<CALL "IsMatchFrameRateEnabled_Injected", bool>(*this); }
    FrameRate GetFrameRate() const { return CallEngine<CALL "GetFrameRate_Injected", FrameRate>(*this); }
    void SynchronizeEvaluation(const PlayableGraph& other) const
    {
        CallEngine<CALL "SynchronizeEvaluation_Injected">(*this, other);
    }

    PlayableHandle CreatePlayable() const
    {
        return CallEngine<CALL "CreatePlayableHandle_Injected", PlayableHandle>(*this);
    }
    template <class Behaviour>
    PlayableHandle CreatePlayable(int32_t inputCount = 0) const
    {
        const PlayableHandle playable = CreatePlayable();
        playable.SetInputCount(inputCount);
        playable.SetScriptInstance(New<Behaviour>());
        return playable;
    }
    int32_t GetPlayableCount() const { return CallEngine<CALL "GetPlayableCount_Injected", int32_t>(*this); }
    int32_t GetRootPlayableCount() const { return CallEngine<CALL "GetRootPlayableCount_Injected", int32_t>(*this); }
    PlayableHandle GetRootPlayable(int32_t index) const
    {
        return CallEngine<CALL "GetRootPlayableInternal_Injected", PlayableHandle>(*this, index);
    }
    bool Connect(const PlayableHandle& source, int32_t sourcePort, const PlayableHandle& destination,
                 int32_t destinationPort) const
    {
        return CallEngine<CALL "ConnectInternal_Injected", bool>(*this, source, sourcePort, destination,
                                                                 destinationPort);
    }
    void Disconnect(const PlayableHandle& playable, int32_t inputPort) const
    {
        CallEngine<CALL "DisconnectInternal_Injected">(*this, playable, inputPort);
    }
    void DestroyPlayable(const PlayableHandle& playable) const
    {
        CallEngine<CALL "DestroyPlayableInternal_Injected">(*this, playable);
    }
    void DestroySubgraph(const PlayableHandle& playable) const
    {
        CallEngine<CALL "DestroySubgraphInternal_Injected">(*this, playable);
    }

    PlayableOutputHandle CreateScriptOutput(std::string_view name) const
    {
        PlayableOutputHandle output;
        CallEngine<CALL "CreateScriptOutputInternal_Injected", bool>(*this, name, &output);
        return output;
    }
    void DestroyOutput(const PlayableOutputHandle& output) const
    {
        CallEngine<CALL "DestroyOutputInternal_Injected">(*this, output);
    }
    int32_t GetOutputCount() const { return CallEngine<CALL "GetOutputCount_Injected", int32_t>(*this); }
    PlayableOutputHandle GetOutput(int32_t index) const
    {
        PlayableOutputHandle output;
        CallEngine<CALL "GetOutputInternal_Injected", bool>(*this, index, &output);
        return output;
    }
    int32_t GetOutputCountByType(Type* type) const
    {
        return CallEngine<CALL "GetOutputCountByTypeInternal_Injected", int32_t>(*this, type);
    }
    PlayableOutputHandle GetOutputByType(Type* type, int32_t index) const
    {
        PlayableOutputHandle output;
        CallEngine<CALL "GetOutputByTypeInternal_Injected", bool>(*this, type, index, &output);
        return output;
    }

    // These belong to the player.
    void* node = nullptr;
    uint32_t version = 0;
};
#undef CALL
#undef PLAYABLE_PROPERTY

inline PlayableGraph PlayableHandle::GetGraph() const
{
    return CallEngine<"QuarnEngine.Playables.PlayableHandle::GetGraph_Injected", PlayableGraph>(*this);
}

/// The times and weights of a frame, as a behaviour gets them.
struct FrameData
{
    enum Flags : uint32_t
    {
        kEvaluate = 1, ///< somebody has called Evaluate, and the graph doesn't play
        kSeekOccurred = 2,
        kLooped = 4,
        kHold = 8,
        kDelayed = 16,
        kPlaying = 32
    };

    uint64_t frameId = 0;
    double deltaTime = 0;
    float weight = 0;
    float effectiveWeight = 0; ///< multiplied by the weights of everything between it and the output
    double effectiveParentDelay = 0;
    float effectiveParentSpeed = 0;
    float effectiveSpeed = 0;
    uint32_t flags = 0;
    PlayableOutputHandle output;
};

/// Builds the playables of a graph for whoever plays it, such as a PlayableDirector.
struct PlayableAsset : ScriptableObject
{
    PlayableAsset() {}

    /// Returns the playable that is above all others, or a null handle.
    virtual PlayableHandle CreatePlayable(PlayableGraph graph, GameObject* owner) { return {}; }
    virtual double GetDuration() { return std::numeric_limits<double>::infinity(); }
};

} // namespace QuarnEngine
