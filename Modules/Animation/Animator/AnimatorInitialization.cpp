#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Animator/PropertyWriting.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Controller/ControllerConstant.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Playables/StateMachineBehaviours.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <algorithm>

// How an animator gets all that it plays with.

void Animator::Initialize()
{
    const GameObject* gameObject = GetGameObjectPtr();
    if (m_IsWritingProperties || !gameObject || !gameObject->IsActive())
        return;
    ClearInternalState();

    const AvatarConstant* constant = nullptr;
    if (Avatar* avatar = GetAvatar())
    {
        m_AvatarLink.Attach(avatar->GetUsers());
        constant = avatar->GetAvatarConstant();
    }
    if (!constant && !m_HasTransformHierarchy)
        return;
    if (m_Jobs && m_HasTransformHierarchy)
        constant = m_Jobs->ChooseAvatar(constant, GetAvatar(), GetAvatarRoot().GetGameObject());
    m_Rig =
        std::make_unique<AnimatorRig>(*gameObject->GetTransform(), GetAvatarRoot(), constant, m_HasTransformHierarchy);
    m_Rig->avatar.memory = m_LastMemory;
    m_Rig->avatar.memory.isFirstEvaluation |= !m_IsVisible; // out of sight, there may be no second one
    m_Rig->ReadRoot();
    m_Rig->context.animator = this;
    if (const auto original = std::move(m_OriginalValues))
    {
        m_Rig->Bind(original->GetClips(), m_AllowConstantClipSamplingOptimization, original.get());
        m_Rig->GetBindings().TakeDefaultValues(*original);
        m_LastBindings = m_Rig->Unbind();
    }
    CreateControllerPlayable();
    CollectControllerPlayables();
    SetupControllerBindings();
    BindPlayables();
    if (IsInitialized())
        m_Rig->GetBindings().GetMaterialRenderers(m_AnimatedRenderers);
}

void Animator::Rebind(bool writeDefaultValues)
{
    const bool isBound = IsInitialized();
    if (writeDefaultValues)
    {
        WriteDefaultValues();
        ClearInternalControllerPlayable();
    }
    if (isBound)
    {
        ClearControllerDataSet();
        m_LastBindings = nullptr; // what it shows becomes the default
    }
    Initialize();
    StartVisibility();
    ApplyPlayableCulling();
}

void Animator::ClearInternalState()
{
    if (m_IsWritingProperties)
    {
        m_MustClear = true;
        return;
    }
    m_MustClear = false;
    InvokeEvent(kObjectAnimatorEvent);
    SyncFence(m_ConsumerFence);
    ClearControllerDataSet();
    if (m_Rig)
    {
        m_LastMemory = m_Rig->avatar.memory;
        m_Rig = nullptr;
    }
    m_AvatarRoot = 0;
    m_AvatarLink.Detach();
    if (m_RecorderMode != kRecorderOffline)
        StopRecording();
    if (!IsAddedToManager() && !m_KeepAnimatorStateOnDisable)
        ClearInternalControllerPlayable();
}

void Animator::ReleaseAnimatedRenderers()
{
    for (const int32_t id : std::exchange(m_AnimatedRenderers, dynamic_array<int32_t>(kMemAnimation)))
        if (auto* renderer = dynamic_object_cast<Renderer>(Object::FindLoaded(id)))
            renderer->SetPropertyBlock(nullptr);
}

// --- The avatar ---

Transform& Animator::GetAvatarRoot()
{
    if (auto* root = dynamic_object_cast<Transform>(Object::FindLoaded(m_AvatarRoot)))
        return *root;
    Transform* root = GetGameObject().GetTransform();
    const Avatar* avatar = GetAvatar();
    if (avatar && avatar->GetAvatarConstant() && avatar->GetAvatarConstant()->m_AvatarSkeleton)
        if (Transform* found = FindAvatarRoot(*avatar->GetAvatarConstant(), *root, m_HasTransformHierarchy))
            root = found;
    m_AvatarRoot = root->GetInstanceID();
    return *root;
}

const AvatarConstant* Animator::GetAvatarConstant() const
{
    const Avatar* avatar = GetAvatar();
    return avatar ? avatar->GetAvatarConstant() : nullptr;
}

AvatarInstance* Animator::GetHumanInstance()
{
    AvatarInstance* avatar = GetAvatarInstance();
    return avatar && avatar->constant.IsHuman() ? avatar : nullptr;
}

Transform* Animator::GetBoneTransform(int32_t bone)
{
    if (!m_Rig)
        Initialize();
    if (!m_Rig || !m_Rig->avatar.constant.IsHuman())
        return nullptr;
    const AvatarConstant& avatar = m_Rig->avatar.constant;
    const int32_t node = avatar.m_Human->FindNode(bone);
    return node == -1 ? nullptr : m_Rig->transforms.GetTransform(avatar.m_HumanSkeletonIndexArray[node]);
}

bool Animator::IsBoneTransform(const Transform& transform) const
{
    return IsInitialized() && m_Rig->transforms.Contains(transform);
}

bool Animator::GetSkeletonMatrices(std::span<const uint16_t> nodes, const Matrix4x4f& worldToSpace,
                                   Matrix4x4f* matrices)
{
    if (!m_Rig)
        Initialize();
    if (!m_Rig || m_Rig->GetGlobalMatrices().empty())
        return false;
    Matrix4x4f rootToSpace;
    MultiplyMatrices3x4(worldToSpace, GetAvatarRoot().GetLocalToWorldMatrix(), rootToSpace);
    for (size_t i = 0; i < nodes.size(); ++i)
        MultiplyMatrices3x4(rootToSpace, m_Rig->GetGlobalMatrices()[nodes[i]], matrices[i]);
    return true;
}

// --- Clips ---

dynamic_array<AnimationClip*> Animator::CollectAnimationClips()
{
    dynamic_array<AnimationClip*> clips(kMemAnimation);
    ForEachSource([&](AnimationPlayable& source) { source.CollectAnimationClips(clips); });
    m_HasAnimationEvents = false;
    m_ClipLinks.Clear();
    m_ControllerLinks.Clear();
    for (AnimationClip* clip : clips)
    {
        m_HasAnimationEvents |= clip->HasEvents();
        clip->GetUsers().LinkMutually(m_ClipLinks);
    }
    ForEachSource([&](AnimationPlayable& source) { source.AddObjectUsers(m_ControllerLinks); });
    return clips;
}

void Animator::SetupControllerBindings()
{
    const dynamic_array<AnimationClip*> clips = CollectAnimationClips();
    const dynamic_array<GenericBinding> others =
        m_Jobs ? m_Jobs->handles.GetDrivenValues() : dynamic_array<GenericBinding>(kMemTempAlloc);
    std::shared_ptr<const ClipBindingSet> bindings;
    RuntimeAnimatorController* controller = GetRuntimeAnimatorController();
    if (controller && m_Outputs.size() == 1 && m_Outputs[0] == m_Output.Get() && others.empty())
        bindings = controller->GetAnimationSetBindings();
    else if (!clips.empty() || !others.empty())
        bindings = BuildClipBindingSet(std::span<AnimationClip* const>(clips.data(), clips.size()), others);
    if (!bindings || !m_Rig)
        return;
    m_Rig->Bind(std::move(bindings), m_AllowConstantClipSamplingOptimization, m_KeptValues.get(), m_LastBindings.get());
    m_LastBindings = nullptr;
    if (m_Jobs)
        m_Jobs->Bind(m_Rig->context);
    KeepDefaultValues();
}

/// While the state is kept, what the object was like before it was first animated counts, not what it shows by now.
void Animator::KeepDefaultValues()
{
    if (!m_KeepAnimatorStateOnDisable || !GetOwnControllerPlayable())
        return;
    if (m_KeptValues && m_KeptValues->Fit(m_Rig->GetBindings()))
        m_Rig->SetDefaultValues(m_KeptValues->GetValues());
    else
        m_KeptValues = std::make_shared<KeptDefaultValues>(m_Rig->GetBindings());
}

void Animator::ClearControllerDataSet()
{
    if (m_IsWritingProperties)
    {
        m_MustClear = true;
        return;
    }
    ForEachSource([](AnimationPlayable& source) { source.DeallocateTree(); });
    if (m_Jobs)
        m_Jobs->ExpireStreams();
    if (IsInitialized())
        m_LastBindings = m_Rig->Unbind();
    m_ClipLinks.Clear();
}

/// Binds the clips again when the same state machines play other clips, or more of them.
void Animator::RebindClips()
{
    ClearControllerDataSet();
    if (m_IsWritingProperties)
        return;
    if (m_Rig && Object::FindLoaded(m_AvatarRoot) != &m_Rig->root) // it has been destroyed
        return Initialize();
    SetupControllerBindings();
    BindPlayables();
}

void Animator::BindPlayables()
{
    if (IsInitialized())
        ForEachSource([&](AnimationPlayable& source) { source.AllocateTree(m_Rig->context); });
    m_HasStateMachineBehaviours = m_HasStateMoveBehaviours = false;
    ForEachController(
        [&](const AnimatorControllerPlayable& playable)
        {
            m_HasStateMachineBehaviours |= !playable.GetBehaviours().empty();
            m_HasStateMoveBehaviours |= HasBehaviourFor(playable, kOnStateMove);
        });
}

void Animator::WriteDefaultValues()
{
    if (!IsInitialized() || m_IsWritingProperties)
        return;
    const PropertyWriting writing(*this);
    m_Rig->WriteDefaultValues(m_ApplyRootMotion, GetWriteOptions());
}

TransformWriteOptions Animator::GetWriteOptions() const
{
    if (m_UpdateMode != kAnimatorAnimatesPhysics)
        return {};
    return {.addedSystems = TransformChangeDispatch::Get().GetSystemMaskForInterests(kInterestAnimation)};
}

// --- Its own graph ---

void Animator::ApplyUpdateMode()
{
    PlayableGraph& graph = *m_Graph.Get();
    graph.SetTimeUpdateMode(m_UpdateMode == kAnimatorIgnoresTimeScale ? kUnscaledGameTime : kGameTime);
    graph.SetUpdatePhase(m_UpdateMode == kAnimatorAnimatesPhysics ? kDirectorFixedUpdate : kDirectorAnimationBegin);
}

void Animator::CreateControllerPlayable()
{
    RuntimeAnimatorController* controller = GetRuntimeAnimatorController();
    if (!controller)
        return;
    const PlayableGraphWalk walk; // scripts on states wake up meanwhile
    if (!m_Graph.IsValid())
    {
        m_Graph = PlayableGraph::Create();
        ApplyUpdateMode();
    }
    PlayableGraph& graph = *m_Graph.Get();
    if (!m_Output.IsValid())
    {
        auto& output = graph.CreateOutput<AnimationPlayableOutput>();
        output.sortingOrder = -1; // before those of other graphs
        m_Output = output.GetHandle();
        output.SetTarget(this);
    }
    if (!GetOwnControllerPlayable())
    {
        auto& playable = graph.CreatePlayable<AnimatorControllerPlayable>();
        m_ControllerPlayable = playable.GetHandle();
        playable.SetController(controller);
        if (GetOwnControllerPlayable() != &playable)
            return; // the scripts on its states have changed their animator
        playable.SetAnimatorSpeed(m_Speed);
        m_Output.Get()->SetSourcePlayable(&playable, 0);
    }
    if (IsAddedToManager())
        graph.Play();
}

void Animator::ClearInternalControllerPlayable()
{
    m_TargetMatch.Stop(); // the state is gone without having been left
    PlayableGraph* graph = m_Graph.Get();
    if (AnimatorControllerPlayable* playable = GetOwnControllerPlayable())
    {
        if (PlayableOutput* output = m_Output.Get())
            output->SetSourcePlayable(nullptr, 0);
        graph->DestroySubgraph(*playable);
        m_ControllerPlayable = {};
    }
    if (!graph || GetRuntimeAnimatorController())
        return;
    if (auto* output = static_cast<AnimationPlayableOutput*>(m_Output.Get()))
        output->SetTarget(nullptr);
    graph->Destroy();
    m_Graph = {};
    m_Output = {};
}

void Animator::CollectControllerPlayables()
{
    dynamic_array<AnimatorControllerPlayable*> playables(kMemTempAlloc);
    ForEachSource([&](AnimationPlayable& source) { source.CollectControllerPlayables(playables); });
    m_ControllerPlayables.clear();
    for (AnimatorControllerPlayable* playable : playables)
    {
        playable->RebuildIfDirty();
        m_ControllerPlayables.push_back(playable->GetHandle());
    }
}

AnimatorControllerPlayable* Animator::GetFirstController() const
{
    for (const PlayableHandle& handle : m_ControllerPlayables)
        if (Playable* playable = handle.Get())
            return static_cast<AnimatorControllerPlayable*>(playable);
    return nullptr;
}

// --- What outputs tell it ---

void Animator::AddBoundPlayable(AnimationPlayableOutput& output)
{
    if (contains(m_Outputs, &output))
        return;
    const Playable* source = output.GetSourcePlayable();
    m_Outputs.insert(source && source == GetOwnControllerPlayable() ? m_Outputs.begin() : m_Outputs.end(), &output);
    if (!source)
        return;
    ClearControllerDataSet();
    ApplyPlayableCulling();
    CollectControllerPlayables();
}

void Animator::RemoveBoundPlayable(AnimationPlayableOutput& output)
{
    AnimationPlayableOutput** place = std::find(m_Outputs.begin(), m_Outputs.end(), &output);
    if (place == m_Outputs.end())
        return;
    const Playable* source = output.GetSourcePlayable();
    if (source)
        ClearControllerDataSet(); // while it still knows all of them
    erase(m_Outputs, &output);
    if (!source)
        return;
    if (source == GetOwnControllerPlayable())
        m_RecorderMode = kRecorderOffline;
    CollectControllerPlayables();
}

void Animator::OnBoundOutputSourceChanged(AnimationPlayableOutput& output)
{
    const GameObject* gameObject = GetGameObjectPtr();
    if (!output.GetAnimationSource() || !gameObject || !gameObject->IsActive())
        return;
    CollectControllerPlayables();
    if (!IsInitialized())
        return;
    // Any source may play clips that nobody knows yet; and scripts may have put the object together since it was bound.
    bool mustRebind = m_Rig->avatar.memory.isFirstEvaluation;
    ForEachSource([&](const AnimationPlayable& each) { mustRebind |= each.DoesTreeNeedRebinding(m_Rig->context); });
    if (mustRebind)
    {
        WriteDefaultValues();
        RebindClips();
    }
    else
    {
        BindPlayables();
    }
}

// --- For scripts ---

bool Animator::SupportsOnAnimatorMove() const
{
    return GetGameObject().WillHandleMessage(kOnAnimatorMove);
}

void Animator::SetTarget(int32_t bodyPart, float normalizedTime)
{
    if (!GetAvatarInstance() || bodyPart < 0 || bodyPart >= kTargetBodyPartCount || !GetOwnControllerPlayable())
        return;
    m_AvatarInput.targetBodyPart = bodyPart;
    m_AvatarInput.targetTime = normalizedTime;
}

void Animator::MatchTarget(const TargetMatch::Request& request, bool completes)
{
    m_TargetMatch.SetCompletes(completes);
    const AnimatorControllerPlayable* playable = GetOwnControllerPlayable();
    if (playable && IsInitialized())
        if (const std::optional<float> time = m_TargetMatch.Start(request, *playable))
            SetTarget(request.bodyPart, *time);
}
