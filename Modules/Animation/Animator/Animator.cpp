/*
 * Holds the settings and the life of an Animator: how its fields are stored, how it is switched on
 * and off, and how it answers changes elsewhere. Setters and message handlers drop or rebuild only
 * what a change affects, from a mere report to a full Rebind. m_KeptValues, m_LastMemory and
 * m_LastBindings can outlast the internal state and are dropped separately. Visibility flows from
 * m_Renderers to m_IsVisible and on to ApplyPlayableCulling, so StartVisibility has to come first.
 * The recorder's mode decides how SetSpeed treats a speed.
 */
#include "Modules/Animation/Animator/Animator.h"

#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Controller/AnimatorOverrideController.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static void RebindAllAnimators()
{
    for (Animator* animator : FindAllObjects<Animator>())
        animator->Rebind(false);
}

/// Clothes that are seen already may be put on a figure that was not.
static void OnRendererHasOtherParents(Object* object, int32_t, MessageArgument&)
{
    // The cast holds because the callback is registered for Renderer only.
    auto& renderer = static_cast<Renderer&>(*object);
    // Null before the animation module has started and after its cleanup.
    const AnimationModuleInterface* const animation = GetAnimationModuleInterface();
    if (!animation || !renderer.IsVisibleInScene())
        return;
    animation->OnRendererBecameVisible(renderer);
    // Sent by hand, since the renderer was visible all along. OnRendererEvent takes it as a
    // renderer coming into view.
    renderer.InvokeEvent(kObjectBecameVisible);
}

void Animator::InitializeClass()
{
    MessageHandler& handler = GetMessageHandler();
    handler.RegisterMessageCallback(Renderer::GetClassType(), kOnTransformParentChanged, &OnRendererHasOtherParents);
    // The handlers differ in how much they throw away. A changed controller costs its playable and
    // all state, changed override clips leave the state machines running, and a changed clip
    // clears the internal state only.
    handler.Register<Animator, &Animator::OnControllerChanged>(kOnDidModifyAnimatorController);
    handler.Register<Animator, &Animator::OnOverrideClipsChanged>(kOnDidModifyOverrideClip);
    handler.Register<Animator, &Animator::OnClipChanged>(kOnDidModifyMotion);
    handler.Register<Animator, &Animator::OnClipDeleted>(kOnDidDeleteMotion);
    handler.Register<Animator, &Animator::OnClipEventsChanged>(kOnDidChangeMotionEvents);
    handler.Register<Animator, &Animator::OnAvatarChanged>(kOnDidModifyAvatar);
    handler.Register<Animator, &Animator::OnComponentAdded>(kOnDidAddComponent);
    GlobalCallbacks::Get().scriptsLoaded.Register(&RebindAllAnimators);
}
// The cleanup takes back the one global callback, which would otherwise still be called after the
// class is gone.
REGISTER_NATIVE_CLASS(Animator, "Animation", {.initialize = &Animator::InitializeClass, .cleanup = [] {
                                                  GlobalCallbacks::Get().scriptsLoaded.Unregister(&RebindAllAnimators);
                                              }})

template <class TransferFunction>
void Animator::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(5);
    transfer.Transfer(m_Avatar, "m_Avatar");
    transfer.Transfer(m_Controller, "m_Controller");
    transfer.Transfer(m_CullingMode, "m_CullingMode");
    transfer.Transfer(m_UpdateMode, "m_UpdateMode");
    transfer.Transfer(m_ApplyRootMotion, "m_ApplyRootMotion");
    transfer.Transfer(m_AvatarInput.linearVelocityBlending, "m_LinearVelocityBlending");
    transfer.Transfer(m_AvatarInput.stabilizeFeet, "m_StabilizeFeet");
    // Flags take one byte each. Aligning after a run of them makes reading and writing skip the
    // same padding.
    transfer.Align();
    // Data up to version 2 has a flag in place of the mode. It is read last and so replaces
    // whatever m_UpdateMode held.
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        bool animatesPhysics = false;
        transfer.Transfer(animatesPhysics, "m_AnimatePhysics");
        m_UpdateMode = animatesPhysics ? kAnimatorAnimatesPhysics : kAnimatorFollowsFrames;
    }
    transfer.Transfer(m_HasTransformHierarchy, "m_HasTransformHierarchy");
    transfer.Transfer(m_AllowConstantClipSamplingOptimization, "m_AllowConstantClipSamplingOptimization");
    transfer.Transfer(m_KeepAnimatorStateOnDisable, "m_KeepAnimatorStateOnDisable");
    transfer.Transfer(m_WriteDefaultValuesOnDisable, "m_WriteDefaultValuesOnDisable");
    transfer.Align();
    // The same setting under another name, read into the same field for data up to version 4.
    if (transfer.IsVersionSmallerOrEqual(4))
        transfer.Transfer(m_KeepAnimatorStateOnDisable, "m_KeepAnimatorControllerStateOnDisable");
    if (transfer.HasFlag(kTransferWithoutHierarchy))
        TransferDefaultValues(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Animator)

/// Transfers the default values to a clone. Cloned in the middle of a movement, it would otherwise take the present
/// values for the defaults.
template <class TransferFunction>
void Animator::TransferDefaultValues(TransferFunction& transfer)
{
    // When writing, this is the original's own ID. When reading, it is replaced by the ID in the
    // data, which leads the clone back to the original.
    int32_t originalID = GetInstanceID();
    transfer.Transfer(originalID, "original");
    // Null when writing, so then only the ID is transferred. It is also null if the original is no
    // longer loaded, and the clone then keeps no values from it.
    const auto* original =
        TransferFunction::kIsReading ? dynamic_object_cast<Animator>(Object::FindLoaded(originalID)) : nullptr;
    // A bound original has its default values in its bindings. One that is not bound passes on
    // what it holds itself, so a clone of a clone still gets the first one's defaults.
    if (original && original->IsInitialized())
        m_OriginalValues = std::make_shared<KeptDefaultValues>(original->m_Rig->GetBindings());
    else if (original)
    {
        m_KeptValues = original->m_KeptValues;
        m_OriginalValues = original->m_OriginalValues;
    }
}

// --- Life ---

void Animator::MainThreadCleanup()
{
    m_IsWritingProperties = false;
    ClearInternalState();
    ClearInternalControllerPlayable();
    m_ControllerLinks.Clear(); // here, since another thread may destroy the animator
    while (!m_Outputs.empty())
    {
        // Each output forgets the animator before it leaves the list, so that none still points
        // here afterwards.
        m_Outputs.back()->ForgetTarget();
        m_Outputs.pop_back();
    }
    if (PlayableGraph* graph = m_Graph.Get())
        graph->Destroy();
    // The renderers' events carry a bare pointer to this animator, so they have to end before it
    // is destroyed.
    m_Renderers.Stop();
    m_Jobs = nullptr;
    Super::MainThreadCleanup();
}

void Animator::Reset()
{
    Super::Reset();
    m_CullingMode = kAnimatorAlwaysAnimates;
    m_ApplyRootMotion = false;
    m_HasTransformHierarchy = true;
    m_KeepAnimatorStateOnDisable = false;
}

void Animator::CheckConsistency()
{
    Super::CheckConsistency();
    // Loading writes m_Controller directly, past SetRuntimeAnimatorController. A playable made for
    // another controller is found and dropped here.
    const AnimatorControllerPlayable* playable = GetOwnControllerPlayable();
    if (playable && playable->GetController() != GetRuntimeAnimatorController())
        ClearInternalControllerPlayable();
}

void Animator::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // The fields just read may name another avatar or controller, so the bindings are made anew,
    // except when the mode is kAwakeAnimated.
    if (mode != kAwakeAnimated)
        Rebind(false);
}

void Animator::Deactivate(DeactivateOperation operation)
{
    Super::Deactivate(operation);
    ReleaseAnimatedRenderers();
    // The defaults are written while the internal state still stands, since the next step clears
    // it.
    if (m_WriteDefaultValuesOnDisable)
        WriteDefaultValues();
    ClearInternalState();
    m_LastMemory = {}; // the object may come back in another place
    // The bindings survive only if the state shall be kept, whereas the memory above goes in
    // either case.
    if (!m_KeepAnimatorStateOnDisable)
        m_LastBindings = nullptr;
    m_Renderers.Stop();
}

void Animator::AddToManager()
{
    if (GetRuntimeAnimatorController())
        CreateControllerPlayable();
    // This sets m_IsVisible, which the culling below reads. The controller's playable is created
    // before both, so that it can be paused too.
    StartVisibility();
    ApplyPlayableCulling();
}

void Animator::RemoveFromManager()
{
    // The graph is only stopped here; MainThreadCleanup destroys it.
    if (PlayableGraph* graph = m_Graph.Get())
        graph->Stop();
}

// --- Settings ---

template <class T>
void Animator::SetField(T& field, T value)
{
    // The exchange stores the new value and returns the old one, so setting the same value again
    // reports nothing.
    if (std::exchange(field, value) != value)
        ReportObjectChanged(this);
}

void Animator::SetApplyRootMotion(bool apply)
{
    SetField(m_ApplyRootMotion, apply);
}
void Animator::SetLinearVelocityBlending(bool blend)
{
    SetField(m_AvatarInput.linearVelocityBlending, blend);
}
void Animator::SetStabilizeFeet(bool stabilize)
{
    SetField(m_AvatarInput.stabilizeFeet, stabilize);
}
void Animator::SetAllowConstantClipSamplingOptimization(bool allow)
{
    SetField(m_AllowConstantClipSamplingOptimization, allow);
}

void Animator::SetRuntimeAnimatorController(RuntimeAnimatorController* controller)
{
    RuntimeAnimatorController* old = m_Controller;
    if (controller == old)
        return;
    const bool isOverride = controller && controller->Is<AnimatorOverrideController>();
    // An override without a controller beneath it has no state machines to run. It is refused
    // before anything changes, and the old controller stays.
    if (isOverride && !controller->GetAsset())
    {
        LogError(
            "Could not set Runtime Animator Controller. The controller %s is an AnimatorOverrideController with no "
            "AnimatorController to override.",
            controller->GetName());
        return;
    }
    m_KeptValues = nullptr;
    AnimatorControllerPlayable* playable = GetOwnControllerPlayable();
    // Going from controller A to an override of A keeps the states, as does going from one
    // override of A to another. An override of B, a plain controller or null takes the other
    // branch and starts over, even when it is A itself that comes back.
    if (isOverride && playable && m_Rig && GetBaseAnimatorController(controller) == GetBaseAnimatorController(old))
    {
        // Its state machines go on, with other clips.
        m_Controller = controller;
        // Before the clips change, so that a property that only the old clips drove does not stay
        // at its last animated value.
        WriteDefaultValues();
        playable->ReplaceController(*controller);
        if (IsInitialized())
            RebindClips();
    }
    else
    {
        m_Controller = controller;
        Rebind(true);
    }
    ReportObjectChanged(this);
}

Avatar* Animator::GetAvatar() const
{
    return m_Avatar;
}

void Animator::SetAvatar(Avatar* avatar)
{
    if (avatar == GetAvatar())
        return;
    m_Avatar = avatar;
    // The root was that of the old avatar.
    m_AvatarRoot = 0;
    Rebind(true);
    ReportObjectChanged(this);
}

void Animator::SetCullingMode(int32_t mode)
{
    if (std::exchange(m_CullingMode, mode) == mode)
        return;
    // A mode that always animates does not watch renderers, so watching starts or ends with the
    // mode. The culling then works with the fresh answer.
    StartVisibility();
    ApplyPlayableCulling();
    ReportObjectChanged(this);
}

void Animator::SetUpdateMode(int32_t mode)
{
    if (std::exchange(m_UpdateMode, mode) == mode)
        return;
    ReportObjectChanged(this);
    GetDirectorManager().MarkProcessListsDirty(); // the outputs run in other phases
    PlayableGraph* graph = m_Graph.Get();
    if (!graph)
        return;
    // The graph stands still while its mode changes. It plays again only if the animator is in the
    // manager, so a disabled one does not start to move.
    graph->Stop();
    ApplyUpdateMode();
    if (IsAddedToManager())
        graph->Play();
}

void Animator::SetHasTransformHierarchy(bool has)
{
    if (std::exchange(m_HasTransformHierarchy, has) == has)
        return;
    ClearInternalState();
    ReportObjectChanged(this);
}

void Animator::SetKeepAnimatorStateOnDisable(bool keep)
{
    if (std::exchange(m_KeepAnimatorStateOnDisable, keep) == keep)
        return;
    // Values kept under the old setting are dropped. An animator that is bound takes them anew at
    // once.
    m_KeptValues = nullptr;
    if (IsInitialized())
        KeepDefaultValues();
}

void Animator::SetSpeed(float speed)
{
    // Only recording and playback allow a negative speed: -1 stays -1 there but becomes 0 when the
    // recorder is offline. Zero and NaN become 0 offline as well.
    m_Speed = m_RecorderMode != kRecorderOffline || speed > 0 ? speed : 0;
    if (AnimatorControllerPlayable* playable = GetOwnControllerPlayable())
    {
        // What the playable gets depends on the recorder's mode, so StopRecording and
        // StartPlayback call SetSpeed again with the speed unchanged.
        playable->SetHeld(IsPlayingBack());
        playable->SetAnimatorSpeed(IsPlayingBack() ? 1 : m_Speed); // recorded times have the speed in them
    }
}

// --- What others tell it ---

void Animator::OnControllerChanged()
{
    m_KeptValues = nullptr;
    ClearInternalState();
    ClearInternalControllerPlayable();
    m_LastMemory = {};
    m_LastBindings = nullptr; // it starts over, and is shown as it is until then
}

void Animator::OnOverrideClipsChanged()
{
    m_KeptValues = nullptr;
    // This reaches every controller playable, not just the animator's own, and each stays in its
    // present state.
    ForEachController([](AnimatorControllerPlayable& playable) { playable.UpdateClips(); });
    if (IsInitialized())
        RebindClips();
}

void Animator::OnClipChanged()
{
    m_KeptValues = nullptr;
    ClearInternalState();
}

void Animator::OnClipEventsChanged(AnimationClip* clip)
{
    // Only ever raised here: a clip that loses its events does not lower the flag, as other clips
    // may still have some.
    m_HasAnimationEvents |= clip && clip->HasEvents();
}

void Animator::OnAvatarChanged()
{
    ClearInternalState();
    // The memory was that of the old avatar's pose and is not carried over to the changed one.
    m_LastMemory = {};
}

void Animator::OnComponentAdded(Component* component)
{
    if (component->Is<Renderer>())
        StartVisibility();
    else if (component->Is<Transform>()) // the one that was animated has made way for it
        Rebind(false);
}

// --- Visibility ---

void Animator::StartVisibility()
{
    const GameObject* gameObject = GetGameObjectPtr();
    if (!gameObject || !gameObject->IsActive())
        return;
    m_Renderers.Stop();
    // Visible unless watching shows otherwise. An animator that always animates leaves with this
    // answer and watches nothing.
    m_IsVisible = true;
    if (m_CullingMode == kAnimatorAlwaysAnimates)
        return;
    m_Renderers.Start(*gameObject->GetTransform());
    // Asked once at the start, because the events tell only of later changes.
    m_IsVisible = m_Renderers.IsAnyVisible();
}

void Animator::OnRendererEvent(void* userData, ObjectEvent event)
{
    auto& animator = *static_cast<Animator*>(userData);
    // One renderer in view is enough. When one of two disappears, the other is asked, and the
    // animator stays visible if that one is.
    animator.OnVisibilityChanged(event == kObjectBecameVisible || animator.m_Renderers.IsAnyVisible());
}

/// Pauses playables that would move on unseen. Those that others have paused stay so.
void Animator::ApplyPlayableCulling()
{
    // The list is moved into a temporary that lives as long as the loop, so nothing that Play
    // causes can change it underway. Playables destroyed meanwhile give null, and those already
    // playing again are left alone.
    for (const PlayableHandle& handle : dynamic_array<PlayableHandle>(std::move(m_CulledPlayables)))
        if (Playable* playable = handle.Get(); playable && playable->GetPlayState() == kPlayStatePaused)
            playable->Play();
    // A list that was moved from need not be empty.
    m_CulledPlayables.clear();
    // Everything paused earlier is playing again by now, so each call decides afresh and may be
    // repeated at will.
    if (m_IsVisible || m_CullingMode != kAnimatorCullsCompletely || !IsAddedToManager())
        return;
    ForEachSource(
        [&](AnimationPlayable& source)
        {
            // Only playables that were running are paused and listed. One that was paused already
            // stays off the list, and so is not started later.
            if (source.GetPlayState() != kPlayStatePlaying)
                return;
            source.Pause();
            m_CulledPlayables.push_back(source.GetHandle());
        });
}

// --- Recording ---

void Animator::StartRecording(int32_t frameCount)
{
    // Recording needs a rig and cannot begin during playback, which StopRecording has to end
    // first.
    if (!m_Rig || m_RecorderMode == kRecorderPlayback)
        return;
    m_Recorder.AllocateFrames(frameCount);
    m_RecorderMode = kRecorderRecord;
}

void Animator::StopRecording()
{
    m_RecorderMode = kRecorderOffline;
    // Offline again, the speed may no longer be negative: a speed of -1 is turned into 0 here.
    SetSpeed(m_Speed);
}

void Animator::StartPlayback()
{
    // A recording in progress has to be stopped before it can be played.
    if (m_RecorderMode == kRecorderRecord)
        return;
    m_RecorderMode = kRecorderPlayback;
    SetSpeed(m_Speed);
}

void Animator::SetPlaybackTime(float time)
{
    if (IsInitialized() && GetOwnControllerPlayable() && m_RecorderMode == kRecorderPlayback)
        SeekRecorder(time);
}

void Animator::SeekRecorder(float time)
{
    // Cleared first, so that a time without a frame leaves both at 0.
    m_PlaybackDelta = m_PlaybackTime = 0;
    const AnimatorRecorder::Frame* frame = m_Recorder.SeekFrame(time);
    if (!frame)
        return;
    m_PlaybackTime = time;
    // What is left between the frame and the wanted time: for 1.05 and a frame at 1.0 it is 0.05.
    // For a frame later than the wanted time it is 0, never negative.
    m_PlaybackDelta = std::max(time - frame->time, 0.0F);
    // This needs a rig, which SetPlaybackTime makes sure of before it calls.
    m_Rig->avatar.memory = frame->avatar;
    // A frame recorded without a controller restores the avatar only.
    if (AnimatorControllerPlayable* playable = GetOwnControllerPlayable(); playable && frame->controller)
        playable->RestoreMemory(*frame->controller);
}

// --- Statistics ---

core::string Animator::GetStats()
{
    AnimationClipStats sum = {};
    uint32_t clipCount = 0;
    // An animator that is not bound has no clips to count, and the text then shows zeros.
    if (IsInitialized())
        for (const ClipCurveMap& map : m_Rig->GetBindings().GetClips()->clips)
        {
            // Places without a clip are not counted.
            if (!map.clip)
                continue;
            AnimationClipStats stats = {};
            map.clip->GetStats(stats);
            ++clipCount;
            // Adds up one counter after another through pointers to members. A counter missing
            // from this list would stay 0 in the sum.
            for (const auto member :
                 {&AnimationClipStats::positionCurves, &AnimationClipStats::quaternionCurves,
                  &AnimationClipStats::eulerCurves, &AnimationClipStats::scaleCurves, &AnimationClipStats::muscleCurves,
                  &AnimationClipStats::genericCurves, &AnimationClipStats::pptrCurves, &AnimationClipStats::totalCurves,
                  &AnimationClipStats::constantCurves, &AnimationClipStats::denseCurves,
                  &AnimationClipStats::streamCurves})
                sum.*member += stats.*member;
        }
    // A percentage of all curves: 3 of 12 give 25. Without any curves it is 0, which avoids
    // dividing by zero.
    const auto share = [&](uint32_t count)
    { return sum.totalCurves == 0 ? 0 : float(count) / float(sum.totalCurves) * 100; };

    core::string text;
    if (m_CullingMode != kAnimatorCullsCompletely)
        text += core::Format("Animator is %s\n", m_IsVisible ? "visible" : "not visible");
    text += core::Format("Clip Count: %d\n", clipCount);
    text += core::Format("Curves Pos: %d Quat: %d Euler: %d Scale: %d Muscles: %d Generic: %d PPtr: %d\n",
                         sum.positionCurves, sum.quaternionCurves, sum.eulerCurves, sum.scaleCurves, sum.muscleCurves,
                         sum.genericCurves, sum.pptrCurves);
    text += core::Format("Curves Count: %d Constant: %d (%.1f%%) Dense: %d (%.1f%%) Stream: %d (%.1f%%)\n",
                         sum.totalCurves, sum.constantCurves, share(sum.constantCurves), sum.denseCurves,
                         share(sum.denseCurves), sum.streamCurves, share(sum.streamCurves));
    return text;
}
