/*
 * Plays legacy clips on a game object: it keeps states for the clips, advances them in time and
 * has a mixer blend them into transforms and properties. BuildStates makes the states from the
 * clip list, and the component is in the AnimationManager's list only while it has states and is
 * enabled, active and visible. UpdateAnimation syncs layers, advances the states, works off the
 * queue and then samples. Scripts called on the way can change the states, so removed ones are
 * kept until the nesting count is back at zero. Clips that AddClip creates are counted across
 * components and destroyed with their last owner.
 */
#include "Modules/Animation/Legacy/Animation.h"

#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/AnimationManager.h"
#include "Modules/Animation/Legacy/ClipSampling.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <map>

static void RegisterOldNames()
{
    // The second name of each pair is the one that Transfer asks for, so data stored under the
    // first one can still be read.
    RegisterAllowNameConversion("Animation", "m_PlayFixedFrameRate", "m_AnimatePhysics");
    RegisterAllowNameConversion("Animation", "m_AnimateIfVisible", "m_AnimateOnlyIfVisible");
}
REGISTER_NATIVE_CLASS(Animation, "Animation", {.initialize = &RegisterOldNames})

static int32_t ToKnownCullingType(int32_t type)
{
    return type == 2 || type == 3 ? int32_t(kAnimateWhenVisible) : type;
}

template <class TransferFunction>
void Animation::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_Animation, "m_Animation");
    transfer.Transfer(m_Animations, "m_Animations", kMetaAssetList);
    transfer.Transfer(m_WrapMode, "m_WrapMode");
    transfer.Transfer(m_PlayAutomatically, "m_PlayAutomatically");
    transfer.Transfer(m_AnimatePhysics, "m_AnimatePhysics");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        // Data up to version 2 gives the culling type as a flag. It is converted before
        // m_CullingType is transferred, so a value read under that name wins.
        bool onlyIfVisible = false;
        transfer.Transfer(onlyIfVisible, "m_AnimateOnlyIfVisible");
        m_CullingType = onlyIfVisible ? kAnimateWhenVisible : kAlwaysAnimate;
    }
    transfer.Transfer(m_CullingType, "m_CullingType");
    if (TransferFunction::kIsReading)
        m_CullingType = ToKnownCullingType(m_CullingType);
}
IMPLEMENT_OBJECT_TRANSFER(Animation)

// --- Life ---

/// How many components own each clip that AddClip has made. Several may share one.
static std::map<int32_t, uint32_t> s_OwnerCounts;

void Animation::OwnClip(int32_t clip)
{
    // A component counts once for a clip, however often it adds it, because MainThreadCleanup
    // takes away just one.
    if (m_OwnedClips.insert(clip).second)
        ++s_OwnerCounts[clip];
}

void Animation::ShareClip(int32_t clip)
{
    // A clip without an entry wasn't created by AddClip. It stays out of the count, so that
    // cleanup doesn't destroy a clip that belongs to someone else.
    if (s_OwnerCounts.contains(clip))
        OwnClip(clip);
}

void Animation::MainThreadCleanup()
{
    // Queue entries hold bare pointers to states, so they go before the states do.
    m_Queue.clear();
    m_States.clear();
    m_RemovedStates.clear();
    m_ManagerNode.Unlink();
    WatchRenderers(false);
    m_Mixer.ReleaseMaterialProperties();
    m_Mixer.Unbind();
    // When two components share a clip, its count is 2: the first cleanup lowers it to 1, and the
    // second reaches 0 and destroys the clip. The set is emptied first, so nothing that the
    // destruction triggers finds the clip in it.
    for (const int32_t clip : std::exchange(m_OwnedClips, {}))
        if (--s_OwnerCounts[clip] == 0)
        {
            s_OwnerCounts.erase(clip);
            DestroyObjectImmediate(Object::IDToPointer(clip));
        }
    Super::MainThreadCleanup();
}

void Animation::Reset()
{
    Super::Reset();
    Stop();
    m_CullingType = kAlwaysAnimate;
    m_WrapMode = kWrapDefault;
    m_PlayAutomatically = true;
    m_Animation = nullptr;
    m_Animations.clear();
}

void Animation::AwakeFromLoad(AwakeFromLoadMode mode)
{
    if (mode & kAwakeActivated) // what a script has played before begins now, when it is seen
        for (const auto& state : m_States)
            state->RestartClock();
    Super::AwakeFromLoad(mode);
    // An instantiated copy refers to the same clips as its original. Counting it as an owner keeps
    // those clips alive when the original is destroyed first.
    if (mode & kAwakeInstantiated)
        for (const PPtr<AnimationClip>& clip : m_Animations)
            ShareClip(clip.GetInstanceID());
    // Without states there is nothing to show, so watching waits until BuildStates has made some.
    WatchRenderers(m_CullingType == kAnimateWhenVisible && !m_States.empty());

    constexpr int32_t kBegins = kAwakeFromFile | kAwakeInstantiated | kAwakeActivated;
    const GameObject* gameObject = GetGameObjectPtr();
    if (mode & kBegins && m_PlayAutomatically && gameObject && gameObject->IsActive())
        PlayDefaultAnimation(kStopAll);
}

void Animation::Deactivate(DeactivateOperation operation)
{
    Stop();
    m_Mixer.ReleaseMaterialProperties();
    m_Mixer.Unbind();
    Super::Deactivate(operation);
}

void Animation::AddToManager()
{
    // Starts from being in no list and joins again only if all conditions hold. So this has to be
    // called after a change to any of them, and repeated calls do no harm.
    m_ManagerNode.Unlink();
    const GameObject* gameObject = GetGameObjectPtr();
    if (GetEnabled() && IsVisible() && gameObject && gameObject->IsActive() && !m_States.empty())
        AnimationManager::Get().Add(m_ManagerNode, m_AnimatePhysics);
}

// --- Settings ---

void Animation::SetClip(PPtr<AnimationClip> clip)
{
    m_Animation = clip;
    ReportObjectChanged(this);
}

void Animation::SetWrapMode(int32_t wrapMode)
{
    m_WrapMode = wrapMode;
    // Overrides the mode of existing states, even where AddState took it from the clip.
    for (const auto& state : m_States)
        state->SetWrapMode(wrapMode);
    ReportObjectChanged(this);
}

void Animation::SetPlayAutomatically(bool play)
{
    m_PlayAutomatically = play;
    ReportObjectChanged(this);
}

void Animation::SetAnimatePhysics(bool animate)
{
    m_AnimatePhysics = animate;
    ReportObjectChanged(this);
    // The list depends on the flag given to Add, so a component that is already in one has to be
    // added anew.
    if (m_ManagerNode.IsInList())
        AnimationManager::Get().Add(m_ManagerNode, animate);
}

// --- Visibility ---

void Animation::SetCullingType(int32_t cullingType)
{
    m_CullingType = ToKnownCullingType(cullingType);
    WatchRenderers(m_CullingType == kAnimateWhenVisible && !m_States.empty());
    // WatchRenderers returns early when it only stops watching, without touching the list, so the
    // list is brought up to date here.
    AddToManager();
    ReportObjectChanged(this);
}

/// Watches the renderers that are there now, or none.
void Animation::WatchRenderers(bool watch)
{
    m_Renderers.Stop();
    const GameObject* gameObject = GetGameObjectPtr();
    if (!watch || !gameObject)
        return;
    m_Renderers.Start(*gameObject->GetTransform());
    SetVisible(m_Renderers.IsAnyVisible());
}

/// Shows the present pose at once when the object comes into sight.
void Animation::SetVisible(bool visible)
{
    m_IsVisible = visible;
    // Several renderers may report one after another. Comparing the list membership before and
    // after limits the extra update to the moment when the component joins.
    const bool wasUpdated = m_ManagerNode.IsInList();
    AddToManager();
    if (!wasUpdated && m_ManagerNode.IsInList())
        UpdateAnimation(GetTimeManager().GetCurTime());
}

void Animation::OnRendererEvent(void* userData, ObjectEvent event)
{
    auto& animation = *static_cast<Animation*>(userData);
    // One renderer going out of sight doesn't hide the object while another is still visible, so
    // the others are asked. Destruction is left alone here.
    if (event != kObjectWillBeDestroyed)
        animation.SetVisible(event == kObjectBecameVisible || animation.m_Renderers.IsAnyVisible());
}

// --- Clips and their states ---

AnimationClip* Animation::CheckLegacyClip(AnimationClip* clip) const
{
    // Null passes through without a warning, so callers have one test for both an empty reference
    // and a refused clip.
    if (!clip || clip->IsLegacy())
        return clip;
    LogWarningObject(clip->GetInstanceID(),
                     "The AnimationClip '%s' used by the Animation component '%s' must be marked as Legacy.",
                     clip->GetName(), GetName());
    return nullptr;
}

void Animation::AddState(AnimationClip& clip, const core::string& name)
{
    // The clip's own wrap mode comes first; the component's applies only if the clip leaves it at
    // the default.
    const int32_t wrapMode = clip.GetWrapMode() != kWrapDefault ? clip.GetWrapMode() : m_WrapMode;
    m_States.push_back(std::make_unique<AnimationState>(name, &clip, wrapMode, GetTimeManager().GetCurTime()));
}

void Animation::BuildStates()
{
    // Existing states are kept, so calling this again is cheap and doesn't reset their times.
    if (!m_States.empty() || m_Animations.empty())
        return;
    for (const PPtr<AnimationClip>& reference : m_Animations)
        if (AnimationClip* clip = CheckLegacyClip(reference))
            AddState(*clip, clip->GetName());
    // AwakeFromLoad and SetCullingType don't watch renderers while there are no states, so this
    // makes up for it.
    if (m_CullingType == kAnimateWhenVisible && !m_States.empty())
        WatchRenderers(true);
    AddToManager();
}

void Animation::AddClip(AnimationClip& source, const core::string& name, int32_t firstFrame, int32_t lastFrame,
                        bool addLoopFrame)
{
    AnimationClip* clip = CheckLegacyClip(&source);
    if (!clip)
        return;

    // The source itself is used if it is wanted whole and under its own name. Otherwise a copy is
    // made, so that the source keeps its name and curves.
    const bool isPart = firstFrame != kFirstFrame || lastFrame != kLastFrame || addLoopFrame;
    if (isPart || name != source.GetName())
    {
        clip = CreateEngineObject<AnimationClip>();
        CopySerialized(source, *clip);
        clip->SetName(name.c_str());
        if (isPart)
        {
            // Frame 30 at 60 samples per second is 0.5 seconds. The two open values stand for the
            // start and the end of the source.
            const auto getTime = [&](int32_t frame, int32_t open, float end)
            { return frame == open ? end : float(frame) / source.GetSampleRate(); };
            CopyClipRange(source, *clip, getTime(firstFrame, kFirstFrame, source.GetStartTime()),
                          getTime(lastFrame, kLastFrame, source.GetLength()), addLoopFrame);
        }
        OwnClip(clip->GetInstanceID());
    }
    // Does nothing for a copy made above, which is owned already. It matters for a source that
    // another component's AddClip created: this component becomes an owner, too.
    ShareClip(clip->GetInstanceID());

    // Names identify clips here, so a clip of the same name is replaced in its place in the list.
    // Null entries are skipped.
    const auto place = std::find_if(m_Animations.begin(), m_Animations.end(),
                                    [&](const AnimationClip* other) { return other && name == other->GetName(); });
    if (place != m_Animations.end())
        *place = clip;
    else
        m_Animations.push_back(clip);

    // Without states there is nothing to bring up to date, since BuildStates will read the list
    // that has just changed.
    if (!m_States.empty())
    {
        if (AnimationState* replaced = GetState(name))
            RemoveState(*replaced);
        AddState(*clip, name);
        AddToManager();
    }
    ReportObjectChanged(this);
}

/// Answers for clips and for states.
template <class Match>
void Animation::RemoveClips(Match matches)
{
    if (erase_if(m_Animations, [&](const AnimationClip* clip) { return clip && matches(*clip); }) == 0)
        return;
    // Collected first, because RemoveState erases from m_States and would break the loop over it.
    dynamic_array<AnimationState*> removed(kMemTempAlloc);
    for (const auto& state : m_States)
        if (matches(*state))
            removed.push_back(state.get());
    for (AnimationState* state : removed)
        RemoveState(*state);
}

void Animation::RemoveClip(const AnimationClip& clip)
{
    struct
    {
        const AnimationClip& clip;
        bool operator()(const AnimationClip& other) const { return &other == &clip; }
        bool operator()(AnimationState& state) const { return state.GetClip() == &clip; }
    } matches{clip};
    RemoveClips(matches);
}

void Animation::RemoveClip(const core::string& name)
{
    RemoveClips([&](const auto& item) { return name == item.GetName(); });
}

/// Removes a state with its copies. It stays in memory for now, since it may be firing an event right now.
void Animation::RemoveState(AnimationState& state)
{
    // The state is looked up by its address, before anything in it is read. RemoveClips and
    // UpdateAnimation may pass one that has already gone, for example a copy that went with its
    // original.
    const auto place =
        std::find_if(m_States.begin(), m_States.end(), [&](const auto& other) { return other.get() == &state; });
    if (place == m_States.end())
        return;
    // Moving the pointer keeps the state alive for the calls below, which still use it.
    m_RemovedStates.push_back(std::move(*place));
    m_States.erase(place);
    state.Stop();
    state.RemoveWithNextUpdate();
    erase_if(m_Queue, [&](const QueuedAnimation& entry) { return entry.state == &state; });

    // Collected first, since the recursion erases from m_States. It ends because a state leaves
    // that list before its copies are handled.
    dynamic_array<AnimationState*> copies(kMemTempAlloc);
    for (const auto& other : m_States)
        if (other->GetOriginal() == &state)
            copies.push_back(other.get());
    // Outside any nesting, the inner call frees all removed states, including `state`, so `state`
    // must not be used from here on.
    for (AnimationState* copy : copies)
        RemoveState(*copy);
    DropRemovedStates();
}

void Animation::DropRemovedStates()
{
    // A count above 0 means that UpdateAnimation or Sample is still running and may hold bare
    // pointers to these states.
    if (m_Nesting == 0)
        m_RemovedStates.clear();
}

// --- A frame ---

void Animation::UpdateAnimation(double globalTime, bool poseMayWait)
{
    // Comes before the states advance, so that those in a synced layer move on from a common phase
    // at a common pace.
    for (const int32_t layer : m_SyncedLayers)
        SyncLayerTime(layer);

    // From here to the decrement, RemoveState frees nothing, which keeps the bare pointers below
    // valid. The list is copied because a script called by an event can add or remove states
    // during the loop.
    ++m_Nesting;
    dynamic_array<AnimationState*> states(kMemTempAlloc), stopped(kMemTempAlloc);
    for (const auto& state : m_States)
        states.push_back(state.get());
    for (AnimationState* state : states)
    {
        // A state that has just stopped is needed for one more sample, so its removal waits until
        // after SampleStates. Others that are due are removed right away.
        if (state->IsEnabled() && state->UpdateTime(*this, globalTime))
            stopped.push_back(state);
        else if (state->IsPendingRemoval())
            RemoveState(*state);
    }
    ProcessQueue();

    // A script may have played one of them again, or removed it.
    const auto isGone = [this](const AnimationState* state)
    { return std::none_of(m_States.begin(), m_States.end(), [&](const auto& other) { return other.get() == state; }); };
    erase_if(stopped, [&](const AnimationState* state) { return state->IsEnabled() || isGone(state); });
    // A state that has stopped needs its last pose even if no other state counts any more.
    if (!stopped.empty() || HasStateToSample())
        SampleStates(stopped, poseMayWait);
    for (AnimationState* state : stopped)
        if (state->IsPendingRemoval())
            RemoveState(*state);
    --m_Nesting;
    DropRemovedStates();
}

bool Animation::HasStateToSample() const
{
    return std::any_of(m_States.begin(), m_States.end(),
                       [](const auto& state) { return state->GetClipToPlay() && state->Counts(); });
}

void Animation::Sample()
{
    // Sampling can reach scripts, which may remove states, so these are kept as in
    // UpdateAnimation.
    ++m_Nesting;
    if (HasStateToSample())
        SampleStates({}, false);
    --m_Nesting;
    DropRemovedStates();
}

/// Applies all states. Those that have stopped show their last pose once more.
void Animation::SampleStates(const dynamic_array<AnimationState*>& stopped, bool poseMayWait)
{
    if (m_IsSampling) // a script that heard of a value asks for more
        return;
    uint32_t dirtyMask = 0;
    // Asks all states without stopping at the first hit, so that no state keeps a mark that this
    // sample has dealt with.
    for (const auto& state : m_States)
        dirtyMask |= state->TakeDirtyMask();
    if (dirtyMask & AnimationState::kOrderDirty)
        std::stable_sort(m_States.begin(), m_States.end(),
                         [](const auto& a, const auto& b) {
                             // Higher layers come first, and within a layer names run backwards:
                             // "walk" before "run". The sort is stable, so states with equal layer
                             // and name keep their order.
                             return a->GetLayer() != b->GetLayer() ? a->GetLayer() > b->GetLayer()
                                                                   : a->GetName() > b->GetName();
                         });
    if (dirtyMask & AnimationState::kCurvesDirty || m_Mixer.NeedsBinding())
        m_Mixer.Bind(m_States, GetTransform());

    if (poseMayWait)
    {
        TransformHierarchy& hierarchy = *GetTransform().GetTransformAccess().hierarchy;
        // The return skips the properties and the stop frames below as well, so a pose may wait
        // only if no state has stopped and DrivesOnly agrees.
        if (stopped.empty() && m_Mixer.DrivesOnly(hierarchy))
            return AnimationManager::Get().AddPose(*this, hierarchy);
        AnimationManager::Get().WritePoses(); // may be in the same hierarchy
    }
    // UpdateAnimation passes only states that are no longer enabled, so they have to be marked to
    // take part in WritePose. The second loop takes the mark away again.
    for (AnimationState* state : stopped)
        state->BeginStopFrameSample();
    if (WritePose())
        GetTransform().PrepareHierarchyForChanges();
    for (AnimationState* state : stopped)
        state->EndStopFrameSample();

    // Writing properties can call scripts. The ban lasts until the function returns, and the flag
    // makes a nested SampleStates return at once.
    const DestructionBan ban;
    m_IsSampling = true;
    m_Mixer.WriteProperties();
    m_IsSampling = false;
}

bool Animation::WritePose()
{
    return m_Mixer.WritePose(m_States, GetTransform(), m_AnimatePhysics);
}

void Animation::SyncLayerTime(int32_t layer)
{
    const auto forEach = [&](auto visit)
    {
        // A length of 0 is left out, as both visits would divide by it or scale with it.
        for (const auto& state : m_States)
            if (state->GetLayer() == layer && state->IsEnabled() && state->GetLength() > 0) // poses have no pace
                visit(*state, state->GetLength());
    };
    // Averages pace and phase in clip lengths, by weight. For two states of equal weight and speed
    // 1, with lengths of 1 and 2 seconds, the pace is (1 + 0.5) / 2 = 0.75 cycles per second.
    float speed = 0, time = 0, total = 0;
    forEach(
        [&](const AnimationState& state, float length)
        {
            // A negative weight counts as 0, so it can't pull the average the wrong way or cancel
            // the total.
            const float weight = std::max(state.GetWeight(), 0.0F);
            speed += state.GetSpeed() / length * weight;
            time += float(state.GetTime()) / length * weight;
            total += weight;
        });
    // With hardly any weight there is no meaningful average, and the division would blow up, so
    // the states keep their own time and speed.
    if (total <= 0.0001F)
        return;
    forEach(
        [&](AnimationState& state, float length)
        {
            // In the example above, the speeds become 0.75 and 1.5, so both clips take 1.33
            // seconds for a cycle. Phases of 0.5 and 0.25 meet at 0.375, which is 0.375 seconds in
            // the first and 0.75 in the second.
            state.SetSyncedSpeed(speed / total * length);
            state.SetTime(time / total * length);
        });
}
