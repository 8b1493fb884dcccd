#include "Modules/Animation/Playables/AnimatorControllerPlayable.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/Playables/ControllerInstance.h"
#include "Modules/Animation/Playables/StateMachineBehaviours.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"

#include <algorithm>

AnimatorControllerPlayable::Instance::Instance(const ControllerConstant& constant,
                                               std::shared_ptr<const ClipBindingSet> clips)
    : constant(constant), clips(std::move(clips)), memory(constant), machines(constant.m_StateMachineArray.size())
{
    consumedTriggers.resize(memory.parameters.bools.size(), false);
    for (const LayerConstant* layer : constant.m_LayerArray)
        usesIK |= layer->m_IKPass;
    for (size_t i = 0; i < machines.size(); ++i)
        for (const StateConstant* state : constant.m_StateMachineArray[i]->m_StateConstantArray)
        {
            usesIK |= state->m_IKOnFeet;
            for (const BlendTreeConstant* tree : state->m_BlendTreeConstantArray)
            {
                if (!tree)
                    continue;
                const auto leafCount = std::count_if(tree->m_NodeArray.begin(), tree->m_NodeArray.end(),
                                                     [](const BlendTreeNodeConstant* node) { return node->IsLeaf(); });
                machines[i].clipCount = std::max(machines[i].clipCount, uint32_t(leafCount));
            }
        }
}

// --- The controller ---

AnimatorControllerPlayable::AnimatorControllerPlayable()
{
    m_Capabilities = kInputsAreFixed | kWeightsAreFixed;
}

AnimatorControllerPlayable::~AnimatorControllerPlayable() = default;

void AnimatorControllerPlayable::SetController(RuntimeAnimatorController* controller)
{
    if (controller == m_Controller)
        return;
    WatchController(controller);
    Rebuild();
}

void AnimatorControllerPlayable::ReplaceController(RuntimeAnimatorController& controller)
{
    WatchController(&controller);
    UpdateClips();
}

void AnimatorControllerPlayable::WatchController(RuntimeAnimatorController* controller)
{
    m_Controller = controller;
    m_ControllerListener.Disconnect();
    m_ControllerReference = AssetReference(Object::PointerToID(controller));
    if (controller)
        m_ControllerListener.Connect(controller->GetChangeListeners(), &OnControllerChanged, this);
}

void AnimatorControllerPlayable::OnControllerChanged(void* playable, AssetChange change)
{
    auto& self = *static_cast<AnimatorControllerPlayable*>(playable);
    self.DeallocateMemory();
    if (change != kAssetClipsChanged)
    {
        self.TearDown();
        self.m_IsDirty = true;
    }
    if (change == kAssetCleanedUp)
        self.m_Controller = nullptr;
    self.InvalidateBindings();
}

void AnimatorControllerPlayable::TearDown()
{
    m_LayerMixer = nullptr;
    if (Playable* mixer = m_LayerMixerHandle.Get())
        GetGraph()->DestroySubgraph(*mixer);
    m_Instance = nullptr;
    DestroyBehaviours();
}

void AnimatorControllerPlayable::Rebuild()
{
    TearDown();
    m_IsDirty = false;
    if (!m_Controller) // it may only have been unloaded
        WatchController(PPtr<RuntimeAnimatorController>(m_ControllerReference.GetInstanceID()));
    InvalidateBindings();
    if (m_Controller)
    {
        std::shared_ptr<const ClipBindingSet> clips = m_Controller->GetAnimationSetBindings();
        const ControllerConstant* constant = m_Controller->GetAsset();
        if (constant)
        {
            m_Instance = std::make_shared<Instance>(*constant, std::move(clips));
            CreateLayers();
            InstantiateBehaviours();
        }
        else
        {
            LogWarning("The Animator Controller (%s) you have used is not valid. Animations will not play",
                       m_Controller->GetName());
        }
    }
    // These messages are sent in the middle of the evaluation, and scripts run only on the main thread.
    const bool hearsAtOnce =
        HasBehaviourFor(*this, kOnStateMachineEnter) || HasBehaviourFor(*this, kOnStateMachineExit);
    SetJobSafe(m_Instance && m_Controller->GetMultiThreadedStateMachine() && !hearsAtOnce);
}

void AnimatorControllerPlayable::CreateLayers()
{
    Instance& instance = *m_Instance;
    const auto& layers = instance.constant.m_LayerArray;
    m_LayerMixer = &GetGraph()->CreatePlayable<AnimationLayerMixerPlayable>();
    m_LayerMixerHandle = m_LayerMixer->GetHandle();
    m_LayerMixer->SetInternal();
    ConnectInside(*m_LayerMixer, *this, GetInputCount() ? 0 : -1);
    m_LayerMixer->SetInputCount(int32_t(layers.size()));

    for (uint32_t i = 0; i < layers.size(); ++i)
    {
        const LayerConstant& layer = *layers[i];
        if (layer.m_StateMachineIndex == kNoStateMachine)
        {
            instance.mixers.push_back(nullptr);
            continue;
        }
        Instance::Machine& machine = instance.machines[layer.m_StateMachineIndex];
        auto& mixer = GetGraph()->CreatePlayable<LayerStateMixer>();
        mixer.SetInternal();
        ConnectInside(mixer, *m_LayerMixer, int32_t(i));
        mixer.CreateInputs(machine.clipCount);
        mixer.SetClips(instance.clips);
        instance.mixers.push_back(&mixer);
        const uint32_t slot = layer.m_StateMachineSynchronizedLayerIndex;
        if (slot == 0 && machine.owner == -1)
            machine.owner = int32_t(i);
        machine.layers.push_back({&mixer, &instance.memory.layers[i], slot, 0});

        const SkeletonMask* mask = layer.m_SkeletonMask;
        m_LayerMixer->SetLayerMask(i, layer.m_BodyMask,
                                   mask
                                       ? std::span<const SkeletonMaskElement>(mask->m_Data.begin(), mask->m_Data.size())
                                       : std::span<const SkeletonMaskElement>());
        m_LayerMixer->SetLayerAdditive(i, layer.m_LayerBlendingMode == kLayerAdds);
    }
    for (Instance::Machine& machine : instance.machines)
        std::stable_sort(machine.layers.begin(), machine.layers.end(),
                         [](const StateMachineLayer& a, const StateMachineLayer& b) { return a.slot < b.slot; });
    ApplyLayerSettings();
}

void AnimatorControllerPlayable::UpdateClips()
{
    if (!m_Instance)
        return;
    Instance& instance = *m_Instance;
    instance.clips = m_Controller->GetAnimationSetBindings();
    for (size_t i = 0; i < instance.mixers.size(); ++i)
    {
        LayerStateMixer* mixer = instance.mixers[i];
        if (!mixer)
            continue;
        mixer->SetClips(instance.clips);
        const LayerConstant& layer = *instance.constant.m_LayerArray[i];
        const auto& states = instance.constant.m_StateMachineArray[layer.m_StateMachineIndex]->m_StateConstantArray;
        if (states.empty())
            continue;
        const StateMachineMemory& memory = instance.memory.stateMachines[layer.m_StateMachineIndex];
        const auto update = [&](StatePlayer player, const StateProgress& progress)
        {
            mixer->GetPlayer(player).UpdateClips(
                states[progress.index]->GetBlendTree(layer.m_StateMachineSynchronizedLayerIndex), *instance.clips);
        };
        if (memory.mustResetMixers) // the transition has ended, but its players have yet to change places
            update(kNextPlayer, memory.states[kCurrentState]);
        else if (!memory.hasFrozenSource)
            update(kCurrentPlayer, memory.states[kCurrentState]);
        if (memory.isInTransition)
            update(kNextPlayer, memory.states[kNextState]);
    }
}

void AnimatorControllerPlayable::OnDestroy()
{
    TearDown();
    m_ControllerListener.Disconnect();
    AnimationPlayable::OnDestroy();
}

ScriptingClassPtr AnimatorControllerPlayable::GetScriptingType() const
{
    return GetAnimationScriptingClasses().animatorControllerPlayable;
}
bool AnimatorControllerPlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetAnimationScriptingClasses().animatorControllerPlayable || AnimationPlayable::IsOfType(type);
}

// --- Scripts on states ---

void AnimatorControllerPlayable::InstantiateBehaviours()
{
    const std::shared_ptr<Instance> instance = m_Instance;
    const dynamic_array<PPtr<MonoBehaviour>> originals = m_Controller->GetBehaviours();
    dynamic_array<PPtr<MonoBehaviour>> behaviours(kMemAnimation);
    for (const PPtr<MonoBehaviour> reference : originals)
    {
        MonoBehaviour* original = reference;
        const bool isCopied = original && original->GetScriptHost().HasInstance() &&
                              !original->GetScriptHost().GetCache()->sharedBetweenAnimators;
        if (!isCopied)
        {
            behaviours.push_back(reference);
            continue;
        }
        const core::string name = original->GetScriptHost().GetScriptClassName();
        MonoBehaviour* copy = nullptr;
        {
            const DestructionBan ban;
            copy = dynamic_object_cast<MonoBehaviour>(CloneObject(*original));
        }
        if (copy)
            copy->SetHideFlags(kHiddenAndNeverSaved);
        behaviours.push_back(copy);
        if (m_Instance != instance) // the script has reset the animator
        {
            LogError("An animator Reset was caused during %s::Awake. This will lead to undefined behaviour",
                     name.c_str());
            std::swap(m_Behaviours, behaviours);
            DestroyBehaviours();
            std::swap(m_Behaviours, behaviours);
            return;
        }
    }
    m_Behaviours = std::move(behaviours);
}

void AnimatorControllerPlayable::DestroyBehaviours()
{
    const dynamic_array<PPtr<MonoBehaviour>> behaviours = std::move(m_Behaviours);
    m_Behaviours.clear();
    for (const PPtr<MonoBehaviour> reference : behaviours)
    {
        auto* behaviour = dynamic_object_cast<MonoBehaviour>(Object::FindLoaded(reference.GetInstanceID()));
        if (behaviour && !behaviour->IsPersistent() && behaviour->GetScriptHost().HasInstance() &&
            !behaviour->GetScriptHost().GetCache()->sharedBetweenAnimators)
            DestroyObjectImmediate(behaviour);
    }
}

void AnimatorControllerPlayable::OnStateMachineMessage(uint32_t fullPathID, int32_t layer, StateMachineMessage message)
{
    if (!m_Behaviours.empty())
        SendStateMachineMessage(*this, fullPathID, layer, message);
}

// --- The state machines ---

void AnimatorControllerPlayable::PrepareFrame(const TraversalContext& context)
{
    m_PlaybackSpeed = float(context.frame.effectiveSpeed);
    if (m_Instance && !m_Instance->memory.isHeld)
        Advance(float(context.frame.effectiveSpeed * context.deltaTime));
}

void AnimatorControllerPlayable::Advance(float deltaTime)
{
    if (!m_Instance || !m_LayerMixer)
        return;
    if (m_Instance->memory.phase == ControllerMemory::kNotStarted && deltaTime != 0)
        m_Instance->memory.phase = ControllerMemory::kFirstUpdate;
    UpdateStateMachines(deltaTime);
    MarkRoot();
}

/// Tells the playable at the root what is needed here: the animator asks only that one.
void AnimatorControllerPlayable::MarkRoot()
{
    AnimationPlayable& root = FindRoot();
    if (NeedsRebinding() || (m_LayerMixer && m_LayerMixer->NeedsRebinding()))
        root.MarkForRebinding();
    bool wantsPose = false;
    if (m_Instance)
        for (LayerStateMixer* mixer : m_Instance->mixers)
            wantsPose |= mixer && mixer->TakeWantsPose();
    if (wantsPose)
        root.SetWantsPose(true);
}

void AnimatorControllerPlayable::FinishFirstUpdate()
{
    if (m_Instance && m_Instance->memory.phase == ControllerMemory::kFirstUpdate)
        m_Instance->memory.phase = ControllerMemory::kRunning;
}

void AnimatorControllerPlayable::UpdateStateMachines(float deltaTime)
{
    const std::shared_ptr<Instance> instance = m_EvaluatedInstance = m_Instance; // scripts may end it
    ControllerMemory& memory = instance->memory;
    std::fill(instance->consumedTriggers.begin(), instance->consumedTriggers.end(), false);
    for (size_t i = 0; i < instance->machines.size(); ++i)
    {
        Instance::Machine& machine = instance->machines[i];
        if (machine.owner == -1)
            continue;
        for (StateMachineLayer& layer : machine.layers)
        {
            const auto index = layer.memory - memory.layers.data();
            const bool counts = instance->constant.m_LayerArray[index]->m_SyncedLayerAffectsTiming;
            layer.timingWeight = layer.slot == 0 ? 1 : counts ? layer.memory->weight : 0;
            layer.isShown = m_LayerMixer->IsLayerShown(uint32_t(index));
        }
        const StateMachineInput input = {.deltaTime = deltaTime,
                                         .speed = m_AnimatorSpeed,
                                         .layers = machine.layers,
                                         .layerIndex = machine.owner,
                                         .isFirstUpdate = memory.phase == ControllerMemory::kFirstUpdate,
                                         .parameters = memory.parameters,
                                         .consumedTriggers = instance->consumedTriggers,
                                         .clips = instance->clips.get(),
                                         .blendTrees = instance->blendTrees,
                                         .listener = *this};
        EvaluateStateMachine(*instance->constant.m_StateMachineArray[i], input, memory.stateMachines[i],
                             machine.output);
        memory.stateMachines[i].mustRebuildPlayers = false;
        if (IsStopped())
            return;
    }
    m_EvaluatedInstance = nullptr;
    for (size_t i = 0; i < instance->consumedTriggers.size(); ++i)
        if (instance->consumedTriggers[i])
            memory.parameters.bools[i] = false;
    ApplyLayerSettings();
}

void AnimatorControllerPlayable::ApplyLayerSettings()
{
    const dynamic_array<LayerMemory>& layers = m_Instance->memory.layers;
    for (uint32_t i = 0; i < layers.size(); ++i)
    {
        m_LayerMixer->SetInputWeight(int32_t(i), i == 0 ? 1 : layers[i].weight * layers[i].autoWeight);
        m_LayerMixer->SetLayerWeight(i, i == 0 ? 1 : layers[i].weight);
    }
}

// --- Recordings ---

const ControllerMemory* AnimatorControllerPlayable::GetControllerMemory() const
{
    return m_Instance ? &m_Instance->memory : nullptr;
}

void AnimatorControllerPlayable::SetHeld(bool isHeld)
{
    if (m_Instance)
        m_Instance->memory.isHeld = isHeld;
}

void AnimatorControllerPlayable::RestoreMemory(const ControllerMemory& memory)
{
    if (!m_Instance || m_Instance->memory.controller != memory.controller)
        return;
    // Copies each in place, since the layers point to their memory.
    ControllerMemory& own = m_Instance->memory;
    std::copy(memory.stateMachines.begin(), memory.stateMachines.end(), own.stateMachines.begin());
    std::copy(memory.layers.begin(), memory.layers.end(), own.layers.begin());
    own.parameters = memory.parameters;
    own.phase = memory.phase;
    own.isHeld = true;
    for (size_t i = 0; i < own.stateMachines.size(); ++i)
    {
        own.stateMachines[i].mustRebuildPlayers = true;
        for (const StateMachineLayer& layer : m_Instance->machines[i].layers)
            static_cast<LayerStateMixer*>(layer.mixer)
                ->RestoreSource(own.stateMachines[i].hasFrozenSource, m_Instance->machines[i].output.ikOnFeet);
    }
}

// --- For the animator ---

/// Parameters that have the names of curves follow them.
struct AnimatorControllerPlayable::ParameterCurves
{
    struct Curve
    {
        uint32_t parameter; ///< index among the float parameters
        uint32_t value;     ///< index of the float that the curve drives
        float before = 0;   ///< what the parameter was when the step began
    };

    ParameterCurves(const AnimatorEvaluationContext& context, const Instance& instance);
    ~ParameterCurves()
    {
        DestroyValueArrayMask(floats, allocator);
        DestroyValueArray(defaultValues, allocator);
        DestroyValueArray(previousValues, allocator);
    }

    /// Adds the parameters to values that were shown before, which don't have them once the animator has bound again.
    const ValueArray* AddParameters(const ValueArray* shown) const
    {
        if (!shown || !previousValues)
            return shown;
        ValueArrayCopy(*shown, *previousValues);
        for (const Curve& curve : curves)
            previousValues->m_FloatValues[curve.value] = curve.before;
        return previousValues;
    }

    HeapRuntimeAllocator allocator{kMemAnimation};
    dynamic_array<Curve> curves{kMemAnimation};
    ValueArrayMask* floats = nullptr;     ///< the floats that the first pass needs; null without any
    ValueArray* defaultValues = nullptr;  ///< the animator's, with the first values of parameters
    ValueArray* previousValues = nullptr; ///< the last step's, with parameters as they are; null without curves
};

AnimatorControllerPlayable::ParameterCurves::ParameterCurves(const AnimatorEvaluationContext& context,
                                                             const Instance& instance)
{
    defaultValues = CreateValueArray(*context.layout, allocator);
    ValueArrayCopy(*context.defaultValues, *defaultValues);
    const dynamic_array<GenericBinding>& bindings = context.clips->floats;
    for (uint32_t value = 0; instance.constant.m_Values && value < bindings.size(); ++value)
    {
        if (bindings[value].path != 0 || bindings[value].typeID != kAnimatorTypeID)
            continue;
        const int32_t index = FindValueIndex(instance.constant.m_Values, bindings[value].attribute);
        if (index == -1 || instance.constant.m_Values->m_ValueArray[index].m_Type != kFloatValue)
            continue;
        const uint32_t parameter = instance.constant.m_Values->m_ValueArray[index].m_Index;
        curves.push_back({parameter, value});
        defaultValues->m_FloatValues[value] = instance.memory.parameters.restingFloats[parameter];
    }
    if (!curves.empty())
        previousValues = CreateValueArray(*context.layout, allocator);
    const int32_t gravityWeight = context.clips->gravityWeight;
    if (curves.empty() && gravityWeight == -1)
        return;
    floats = CreateValueArrayMask(*context.layout, allocator);
    ValueArrayMaskClear(*floats);
    for (const Curve& curve : curves)
        floats->m_FloatValues[curve.value] = true;
    if (gravityWeight != -1)
        floats->m_FloatValues[gravityWeight] = true;
}

void AnimatorControllerPlayable::AllocateMemory(const AnimatorEvaluationContext& context)
{
    m_Animator = context.animator;
    if (m_Instance)
        m_ParameterCurves = std::make_unique<ParameterCurves>(context, *m_Instance);
    AnimationPlayable::AllocateMemory(context);
}

void AnimatorControllerPlayable::DeallocateMemory()
{
    m_Animator = nullptr;
    m_ParameterCurves = nullptr;
    AnimationPlayable::DeallocateMemory();
}

void AnimatorControllerPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context,
                                                   const AnimationPassInput& input, AnimationNodeOutput& output)
{
    if (!m_ParameterCurves || !m_LayerMixer)
        return output.ResetMotion();
    dynamic_array<float>& parameters = m_Instance->memory.parameters.floats;
    AnimationPassInput layerInput = input;
    layerInput.deltaTime *= m_AnimatorSpeed * m_PlaybackSpeed;
    layerInput.defaultValues = m_ParameterCurves->defaultValues;
    if (m_ParameterCurves->floats)
        layerInput.earlyFloats = m_ParameterCurves->floats;
    for (ParameterCurves::Curve& curve : m_ParameterCurves->curves)
        output.values.m_FloatValues[curve.value] = curve.before = parameters[curve.parameter];
    layerInput.previousValues = m_ParameterCurves->AddParameters(input.previousValues);
    m_LayerMixer->ProcessRootMotion(context, layerInput, output);
    for (const ParameterCurves::Curve& curve : m_ParameterCurves->curves)
        parameters[curve.parameter] = output.mask.m_FloatValues[curve.value]
                                          ? output.values.m_FloatValues[curve.value]
                                          : m_ParameterCurves->defaultValues->m_FloatValues[curve.value];
}

void AnimatorControllerPlayable::ProcessAnimation(const AnimatorEvaluationContext& context,
                                                  const AnimationPassInput& input, AnimationNodeOutput& output)
{
    if (!m_ParameterCurves || !m_LayerMixer)
    {
        ValueArrayMaskClear(output.mask);
        return output.ResetHuman();
    }
    AnimationPassInput layerInput = input;
    layerInput.defaultValues = m_ParameterCurves->defaultValues;
    layerInput.previousValues = m_ParameterCurves->AddParameters(input.previousValues);
    m_LayerMixer->ProcessAnimation(context, layerInput, output);
}

void AnimatorControllerPlayable::CapturePose(const AnimatorEvaluationContext& context, const AnimationNodeOutput& shown)
{
    SetWantsPose(false);
    if (!m_LayerMixer || !m_Instance)
        return;
    for (uint32_t i = 0; i < m_Instance->mixers.size(); ++i)
        if (const AnimationNodeOutput* layer = m_LayerMixer->GetLayerOutput(i); layer && m_Instance->mixers[i])
            m_Instance->mixers[i]->CapturePose(context, *layer);
}

void AnimatorControllerPlayable::CollectAnimationClips(dynamic_array<AnimationClip*>& clips)
{
    if (m_Instance)
        for (AnimationClip* clip : m_Controller->GetAnimationClips())
            if (clip)
                clips.push_back(clip);
}

void AnimatorControllerPlayable::CollectControllerPlayables(dynamic_array<AnimatorControllerPlayable*>& playables)
{
    playables.push_back(this);
}

void AnimatorControllerPlayable::AddObjectUsers(NotificationLinks& users)
{
    if (m_Controller)
        m_Controller->GetUsers().LinkMutually(users);
    AnimationPlayable::AddObjectUsers(users);
}

void AnimatorControllerPlayable::CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight)
{
    if (!m_Instance || !m_LayerMixer)
        return;
    const auto collect = [&](const LayerStateMixer& mixer, StatePlayer player, uint32_t messages, float layerWeight)
    {
        const StatePlayerPlayable& state = mixer.GetPlayer(player);
        const float stateWeight = mixer.GetPlayerWeight(player) * layerWeight;
        for (uint32_t i = 0; i < state.GetClipCount(); ++i)
        {
            const float clipWeight = state.GetInputWeight(int32_t(i));
            AnimationClipPlayable& clip = state.GetClipPlayable(i);
            if (clipWeight == 0)
            {
                if (stateWeight > 0)
                    clip.SetLastEventWeight(stateWeight); // blended in later, it isn't entered again
                continue;
            }
            const bool isLeft = messages & kOnStateExit;
            const float eventWeight = clipWeight * stateWeight;
            if (eventWeight != 0 || isLeft || (messages & kOnStateEnter))
                clip.CollectAnimationEvents(events, isLeft ? 0 : eventWeight);
        }
    };
    for (uint32_t i = 0; i < m_Instance->mixers.size(); ++i)
    {
        const LayerStateMixer* mixer = m_Instance->mixers[i];
        const float layerWeight = m_LayerMixer->GetLayerWeight(i) * weight;
        if (!mixer || layerWeight == 0)
            continue;
        const StateMachineOutput& output =
            m_Instance->machines[m_Instance->constant.m_LayerArray[i]->m_StateMachineIndex].output;
        if (!mixer->HasFrozenSource())
            collect(*mixer, kCurrentPlayer, output.currentMessages, layerWeight);
        collect(*mixer, kNextPlayer, output.nextMessages, layerWeight);
    }
}

uint32_t AnimatorControllerPlayable::IsParameterControlledByCurve(uint32_t id) const
{
    if (!m_Instance)
        return kParameterNotInitialized;
    const int32_t index = FindValueIndex(m_Instance->constant.m_Values, id);
    if (index == -1)
        return kParameterDoesNotExist;
    const ValueConstant& constant = m_Instance->constant.m_Values->m_ValueArray[index];
    const bool isControlled =
        constant.m_Type == kFloatValue && m_ParameterCurves &&
        std::any_of(m_ParameterCurves->curves.begin(), m_ParameterCurves->curves.end(),
                    [&](const ParameterCurves::Curve& curve) { return curve.parameter == constant.m_Index; });
    return isControlled ? kParameterIsControlledByCurve : kParameterDone;
}
