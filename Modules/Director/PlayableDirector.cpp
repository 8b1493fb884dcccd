#include "Modules/Director/PlayableDirector.h"

#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Director/DirectorScriptingClasses.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Director/PlayableAsset.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"

REGISTER_NATIVE_CLASS(PlayableDirector, "Director", {.initialize = &PlayableDirector::InitializeClass})

void PlayableDirector::InitializeClass()
{
    GetMessageHandler().Register<PlayableDirector, &PlayableDirector::OnClipDeleted>(kOnDidDeleteMotion);
}

PlayableDirector::PlayableDirector(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, true) {}

// --- Files ---

namespace
{
/// The references that files of version 2 have instead of bindings.
struct DirectorSceneReferences
{
    static const char* GetTypeString() { return "DirectorSceneReferences"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(asset, "asset");
        transfer.Transfer(sceneReferences, "sceneReferences");
    }

    PPtr<Object> asset;
    dynamic_array<PPtr<GameObject>> sceneReferences;
};
} // namespace

template <class TransferFunction>
void PlayableDirector::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_PlayableAsset, "m_PlayableAsset");
    TransferEnum(transfer, m_InitialState, "m_InitialState");
    TransferEnum(transfer, m_WrapMode, "m_WrapMode");
    TransferEnum(transfer, m_DirectorUpdateMode, "m_DirectorUpdateMode");
    transfer.Transfer(m_InitialTime, "m_InitialTime");
    transfer.Transfer(m_SceneBindings, "m_SceneBindings");
    transfer.Transfer(m_ExposedReferences, "m_ExposedReferences");
    transfer.Align();

    if (transfer.IsVersionSmallerOrEqual(1))
        TransferEnum(transfer, m_WrapMode, "m_ExtrapolationMode");
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        dynamic_array<DirectorSceneReferences> old(kMemTempAlloc);
        transfer.Transfer(old, "m_SceneReferences");
        for (const DirectorSceneReferences& references : old)
            if (!references.asset.IsNull() && !references.sceneReferences.empty())
                AddBindingIfMissing({references.asset, PPtr<Object>(references.sceneReferences[0].GetInstanceID())});
    }
}
IMPLEMENT_OBJECT_TRANSFER(PlayableDirector)

void PlayableDirector::CheckConsistency()
{
    Super::CheckConsistency();
    if (m_PlayableAsset && !IsPlayableAsset(m_PlayableAsset.GetInstanceID()))
        m_PlayableAsset = {};
}

void PlayableDirector::Reset()
{
    Super::Reset();
    Stop();
    m_PlayableAsset = {};
    m_InitialState = kPlayStatePlaying;
    m_WrapMode = kTimeWrapNone;
    m_DirectorUpdateMode = kGameTime;
    m_InitialTime = m_Time = 0;
}

// --- Life ---

void PlayableDirector::AwakeFromLoad(AwakeFromLoadMode mode)
{
    if (Playable* root = GetRootPlayable(); root && GetGraph() && mode == kAwakeDefault)
        root->SetTimeWrapMode(m_WrapMode);
    if (mode != kAwakeActivated) // one that is switched on again goes on where it was
    {
        m_Time = m_InitialTime;
        m_PlayState = m_InitialState;
    }
    Super::AwakeFromLoad(mode);
}

void PlayableDirector::MainThreadCleanup()
{
    DestroyGraph();
    m_Motions.Clear();
    Super::MainThreadCleanup();
}

void PlayableDirector::AddToManager()
{
    GetLateBehaviourManager().AddBehaviour(m_UpdateNode, kNativeBehaviourOrder);
    if (m_PlayState != kPlayStatePlaying)
        return;
    ScriptingExceptionPtr ignored = nullptr;
    Play(&ignored);
}

/// Keeps the play state for when the director is switched on again.
void PlayableDirector::KeepPlayState()
{
    m_Time = GetTime();
    m_PlayState = GetGraph()->IsPlaying() ? kPlayStatePlaying : kPlayStatePaused;
}

void PlayableDirector::RemoveFromManager()
{
    GetLateBehaviourManager().RemoveBehaviour(m_UpdateNode);
    if (!GetGraph() || GetEnabled())
        return;
    KeepPlayState();
    GetGraph()->Stop();
}

void PlayableDirector::Deactivate(DeactivateOperation operation)
{
    const int32_t instanceID = GetInstanceID();
    if (operation & (kWillDestroyComponentDeactivate | kWillDestroyGameObjectDeactivate))
    {
        Stop();
    }
    else if (GetGraph())
    {
        if (GetEnabled())
            KeepPlayState();
        DestroyGraph();
    }
    if (Object::FindLoaded(instanceID) == this) // scripts that hear of it may destroy it
        Super::Deactivate(operation);
}

void PlayableDirector::LateUpdate()
{
    if (HasEnded())
        Stop();
}

// --- The graph ---

/// Whether a timeline that doesn't go on by itself has reached its end.
bool PlayableDirector::HasEnded() const
{
    const PlayableGraph* graph = GetGraph();
    const Playable* root = GetRootPlayable();
    return m_WrapMode == kTimeWrapNone && graph && graph->HasPlayingFlag() && root && root->IsDone();
}

/// Calls scripts, which may do anything.
static PlayableHandle CreateRootPlayable(int32_t asset, const PlayableGraphHandle& graph, GameObject* owner)
{
    const PlayableHandle root = CreatePlayableFromAsset(asset, graph, owner);
    double duration = 0;
    const bool hasDuration = root.IsValid() && GetPlayableAssetDuration(asset, duration);
    if (Playable* playable = root.Get(); playable && hasDuration)
        playable->SetDuration(duration);
    return root;
}

void PlayableDirector::BuildGraph(ScriptingExceptionPtr* exception)
{
    if (!m_PlayableAsset)
        return;
    DestroyGraph();
    const PlayableGraphHandle handle = PlayableGraph::Create();
    handle.Get()->SetTimeUpdateMode(m_DirectorUpdateMode);
    handle.Get()->SetResolver(GetOrCreateScriptingWrapper(this));

    const int32_t instanceID = GetInstanceID();
    const PlayableHandle rootHandle = CreateRootPlayable(m_PlayableAsset.GetInstanceID(), handle, GetGameObjectPtr());
    const bool isAlive = Object::FindLoaded(instanceID) == this;
    PlayableGraph* graph = handle.Get();
    Playable* root = rootHandle.Get();
    if (!isAlive || !graph || !root)
    {
        if (graph)
            graph->Destroy();
        if (isAlive)
            LogError("PlayableAsset returned a null Playable on Instantiate");
        return;
    }

    DestroyGraph(); // the asset may have had the director play already
    m_Graph = handle;
    m_Root = rootHandle;
    root->SetTime(m_Time);
    root->SetTimeWrapMode(m_WrapMode);
    BindOutputs(*graph, nullptr, exception);
    if (*exception)
        return;
    if (graph->GetOutputCount() == 0)
    {
        auto& output = graph->CreateOutput<ScriptPlayableOutput>();
        output.SetReferenceObject(m_PlayableAsset);
        output.SetSourcePlayable(root, 0);
    }
    LinkMotions(*graph);
}

void PlayableDirector::DestroyGraph()
{
    PlayableGraph* graph = GetGraph();
    if (!graph)
        return;
    graph->ForEachOutput([](PlayableOutput& output) { output.BindTarget(nullptr); });
    graph->Destroy();
    m_Root = {};
    m_Graph = {};
    m_Motions.Clear();
}

void PlayableDirector::OnClipDeleted(AnimationClip* clip)
{
    if (!clip->IsPersistent()) // else playables find it again if it was only unloaded
        DestroyGraph();
}

/// Links the motions to the director, so that they tell it when they are deleted.
void PlayableDirector::LinkMotions(const PlayableGraph& graph)
{
    m_Motions.Clear();
    for (Playable& playable : graph.GetPlayables())
        if (Motion* motion = dynamic_object_cast<Motion>(playable.GetOutputObject()))
            m_Motions.LinkMutually(motion->GetUsers());
}

// --- Playing ---

/// Whether it may: with a graph, and switched on.
bool PlayableDirector::CanPlay() const
{
    return GetGraph() && GetGameObjectPtr() && GetGameObject().IsActive() && GetEnabled();
}

static void TellScripts(PlayableDirector& director, ScriptingMethodPtr DirectorScriptingClasses::*method)
{
    if (GetMonoManager())
        ScriptingInvocation(GetOrCreateScriptingWrapper(&director), GetDirectorScriptingClasses().*method)
            .InvokeChecked();
}

void PlayableDirector::Play(ScriptingExceptionPtr* exception)
{
    PlayWith(nullptr, exception);
}

void PlayableDirector::PlayOnFrame(FrameRate frameRate, ScriptingExceptionPtr* exception)
{
    PlayWith(&frameRate, exception);
}

void PlayableDirector::PlayWith(const FrameRate* frameRate, ScriptingExceptionPtr* exception)
{
    const int32_t instanceID = GetInstanceID();
    const auto isAlive = [=, this] { return Object::FindLoaded(instanceID) == this; };
    if (HasEnded())
        Stop();
    if (isAlive() && !GetGraph() && GetGameObjectPtr() && GetGameObject().IsActive())
        BuildGraph(exception);
    if (isAlive())
        PlayInternal(frameRate);
}

void PlayableDirector::Resume()
{
    const int32_t instanceID = GetInstanceID();
    if (HasEnded())
        Stop();
    if (Object::FindLoaded(instanceID) == this)
        PlayInternal(nullptr);
}

void PlayableDirector::PlayInternal(const FrameRate* frameRate)
{
    if (!CanPlay())
        return;
    PlayableGraph& graph = *GetGraph();
    if (frameRate)
    {
        graph.EnableMatchFrameRate(*frameRate);
        if (const double time = SnapTimeToFrame(*frameRate, GetTime()); time != GetTime())
            SetTime(time);
    }
    else
    {
        graph.DisableMatchFrameRate();
    }
    m_PlayState = kPlayStatePlaying;
    const bool wasPlaying = graph.IsPlaying();
    graph.Play();
    if (!wasPlaying)
        TellScripts(*this, &DirectorScriptingClasses::sendOnPlay);
}

void PlayableDirector::Pause()
{
    PlayableGraph* graph = GetGraph();
    if (!graph)
        return;
    const bool wasPlaying = graph->IsPlaying();
    graph->Stop();
    m_PlayState = kPlayStatePaused;
    m_Time = GetTime();
    if (wasPlaying)
        TellScripts(*this, &DirectorScriptingClasses::sendOnPause);
}

void PlayableDirector::Stop()
{
    m_PlayState = m_InitialState;
    const bool hadGraph = GetGraph();
    DestroyGraph();
    m_Time = m_InitialTime;
    if (hadGraph)
        TellScripts(*this, &DirectorScriptingClasses::sendOnStop);
}

bool PlayableDirector::IsPlaying() const
{
    const PlayableGraph* graph = GetGraph();
    const Playable* root = GetRootPlayable();
    return graph && (graph->GetTimeUpdateMode() != kManual || m_DirectorUpdateMode == kManual) && IsAddedToManager() &&
           !(root && root->IsDone()) && graph->IsPlaying();
}

void PlayableDirector::Evaluate(ScriptingExceptionPtr* exception)
{
    const int32_t instanceID = GetInstanceID();
    if (!GetGraph())
        BuildGraph(exception);
    if (!*exception && Object::FindLoaded(instanceID) == this && GetGraph())
        GetDirectorManager().QueueEvaluation(m_Graph);
}

void PlayableDirector::EvaluateNextFrame(ScriptingExceptionPtr* exception)
{
    if (!GetGameObjectPtr() || !GetGameObject().IsActive() || !GetEnabled())
        return;
    const int32_t instanceID = GetInstanceID();
    if (!GetGraph())
        BuildGraph(exception);
    if (!*exception && Object::FindLoaded(instanceID) == this && GetGraph())
        GetGraph()->RequestDeferredEvaluation();
}

void PlayableDirector::RebuildGraph(ScriptingExceptionPtr* exception)
{
    if (GetGraph() && GetGraph()->IsBeingEvaluated())
    {
        LogError("PlayableDirector::RebuildGraph can not be called while the graph is being evaluated.");
        return;
    }
    const bool wasPlaying = IsAddedToManager() ? IsPlaying() : m_PlayState == kPlayStatePlaying;
    const int32_t instanceID = GetInstanceID();
    const auto isAlive = [=, this] { return Object::FindLoaded(instanceID) == this; };
    m_Time = GetTime();
    DestroyGraph();
    GetDirectorManager().ProcessCommands();
    if (!isAlive())
        return;
    BuildGraph(exception);
    if (*exception || !isAlive())
        return;
    GetDirectorManager().ProcessCommands();
    if (!isAlive())
        return;
    m_PlayState = kPlayStatePaused;
    if (!wasPlaying || !GetGraph())
        return;
    if (IsAddedToManager())
        GetGraph()->Play();
    m_PlayState = kPlayStatePlaying;
}

// --- Settings ---

void PlayableDirector::SetPlayableAsset(const Object* asset)
{
    DestroyGraph();
    m_PlayableAsset = asset;
}

Object* PlayableDirector::GetPlayableAsset() const
{
    return PPtr<MonoBehaviour>(m_PlayableAsset.GetInstanceID());
}

double PlayableDirector::GetDuration() const
{
    double duration = 0;
    return m_PlayableAsset && GetPlayableAssetDuration(m_PlayableAsset.GetInstanceID(), duration) ? duration : 0;
}

double PlayableDirector::GetTime() const
{
    const Playable* root = GetGraph() ? GetRootPlayable() : nullptr;
    return root ? root->GetTime() : m_Time;
}

void PlayableDirector::SetTime(double time)
{
    m_Time = time;
    if (Playable* root = GetGraph() ? GetRootPlayable() : nullptr)
        root->SetTime(time);
}

void PlayableDirector::SetWrapMode(TimeWrapMode mode)
{
    m_WrapMode = mode;
    if (Playable* root = GetRootPlayable())
        root->SetTimeWrapMode(mode);
}

void PlayableDirector::SetPlayOnAwake(bool play)
{
    const PlayState state = play ? kPlayStatePlaying : kPlayStatePaused;
    if (std::exchange(m_InitialState, state) != state)
        m_PlayState = state; // it may have been read long before it is switched on
}

void PlayableDirector::SetTimeUpdateMode(DirectorUpdateMode mode)
{
    if (std::exchange(m_DirectorUpdateMode, mode) != mode && GetGraph())
        GetGraph()->SetTimeUpdateMode(mode);
}
