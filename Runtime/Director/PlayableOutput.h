#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Director/Playable.h"

#include <span>

enum DirectorPhase : uint32_t;

/// Takes what outputs of any number of graphs want processed in a phase of the frame. The outputs are good for the call
/// alone; some may have lost their source.
using ProcessFunction = void (*)(std::span<PlayableOutput* const> outputs);

struct ProcessEntry
{
    ProcessFunction function;
    DirectorPhase phase;
};

/// The end of a playable graph: it takes what one playable makes, and applies it to a target. Derived classes know what
/// to: an animator, an audio source, a texture. They name the functions that do it:
///
///     void ScriptPlayableOutput::RegisterEvaluation(dynamic_array<ProcessEntry>& entries)
///     {
///         entries.push_back({&Process, kDirectorUpdate});
///     }
///
/// Playables and scripts send notifications through an output; its receivers hear them later in the frame.
///
/// Outputs belong to their graph: see PlayableGraph::CreateOutput. Main thread only, except that PrepareFrame may be
/// called on another thread while the main thread waits.
class PlayableOutput
{
public:
    PlayableOutput(PlayableGraph& graph, PlayableKind kind) : m_Kind(kind), m_Graph(graph) {}
    PlayableOutput(const PlayableOutput&) = delete;

    // The order of the virtual operations is part of the engine's interface.

    virtual ~PlayableOutput() = default;
    virtual ScriptingClassPtr GetScriptingType() const;
    virtual bool IsOfType(ScriptingClassPtr type) const;
    virtual void RegisterEvaluation(dynamic_array<ProcessEntry>& entries) = 0;
    /// Returns false when the playable is of another kind, or, with an error in the log, when another output has this
    /// port of it. Setting the present source again doesn't change the port.
    virtual bool SetSourcePlayable(Playable* playable, int32_t port);
    virtual Playable* ValidateSource(); ///< forgets the source if it is gone
    /// The player of the graph tells the output for which object of the scene it is meant, or null. See
    /// FindBoundTarget.
    virtual void BindTarget(Object* target) {}
    virtual void OnTopologyChanged() = 0; ///< called for changes in the source or behind it; the graph has no cycle
    virtual void Cleanup() {}             ///< called when the output goes, still with its source
    /// Called before its source is prepared. `index` is its number in the graph.
    virtual void PrepareFrame(const PlayableFrameInfo& frame, int32_t index) {}

    PlayableOutputHandle GetHandle();
    PlayableKind GetKind() const { return m_Kind; }
    PlayableGraph& GetGraph() const { return m_Graph; }

    Playable* GetSourcePlayable() const; ///< null once it is destroyed
    int32_t GetSourceOutputPort() const { return m_SourceOutputPort; }
    float GetWeight() const { return m_Weight; }
    void SetWeight(float weight) { m_Weight = weight; }
    /// The object by which others tell the output from its siblings.
    Object* GetReferenceObject() const;
    void SetReferenceObject(const Object* object);
    ScriptingObjectPtr GetUserData() const { return m_UserData.Resolve(); }
    void SetUserData(ScriptingObjectPtr object);
    bool IsDone() const; ///< the source has reached its end, or is gone

    /// Process functions call it: it calls ProcessFrame of the source and of all that feeds it, inputs first.
    void ProcessSource(bool evenPaused);

    // --- Notifications ---

    void PushNotification(const PlayableHandle& origin, ScriptingObjectPtr notification, ScriptingObjectPtr context);
    /// An object that has the method OnNotify. It is not kept alive. Components hear nothing while they are disabled.
    void AddNotificationReceiver(ScriptingObjectPtr receiver);
    void RemoveNotificationReceiver(ScriptingObjectPtr receiver);
    void ClearNotificationReceivers();
    ScriptingArrayPtr GetNotificationReceivers() const;

private:
    friend class PlayableGraph;

    struct Notification
    {
        PlayableHandle origin;
        ScriptingGCHandle notification;
        ScriptingGCHandle context;
    };
    struct Receiver
    {
        ScriptingGCHandle object; // weak
        ScriptingMethodPtr onNotify;
    };

    void RefreshIfDirty();
    void PrepareSource(PlayableFrameInfo frame, int32_t index);
    void DispatchNotifications();
    static void ReleaseNotifications(dynamic_array<Notification>& notifications);
    /// Lets go of all that it holds. Nobody finds it afterwards.
    void LetGo();

    PlayableKind m_Kind;
    bool m_IsDirty = false;     // the source has changed, or something behind it
    bool m_IsDestroyed = false; // waits until no graph is walked
    PlayableGraph& m_Graph;
    HandleNode* m_HandleNode = nullptr;
    ListNode<PlayableOutput> m_GraphNode{this};
    PlayableHandle m_Source;
    int32_t m_SourceOutputPort = 0;
    float m_Weight = 1;
    int32_t m_ReferenceObject = 0; // instance ID
    ScriptingGCHandle m_UserData;
    dynamic_array<Notification> m_Notifications{kMemDirector};
    dynamic_array<Receiver> m_Receivers{kMemDirector};
};

/// An output whose work is all done by scripts.
class ScriptPlayableOutput final : public PlayableOutput
{
public:
    explicit ScriptPlayableOutput(PlayableGraph& graph) : PlayableOutput(graph, kPlayableScript) {}

    ScriptingClassPtr GetScriptingType() const override;
    void RegisterEvaluation(dynamic_array<ProcessEntry>& entries) override;
    void BindTarget(Object* target) override; ///< becomes its user data; null changes nothing
    void OnTopologyChanged() override {}

private:
    static void Process(std::span<PlayableOutput* const> outputs);
};
