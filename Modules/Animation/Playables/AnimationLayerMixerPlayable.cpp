/*
 * Blends the inputs as layers, from input 0 upwards, into one output. A frame takes two passes
 * through the same loop: root motion first, then the animation. An input is evaluated into an
 * output of its own, cut by its layer's mask and blended onto what the layers below have left. The
 * first pass stores which root values a layer wrote and the second puts those marks back, so their
 * order matters. Masks and buffers are built in AllocateMemory; a new number of layers or a new
 * mask therefore invalidates the bindings, while weights and additive flags are read during the
 * passes.
 */
#include "Modules/Animation/Playables/AnimationLayerMixerPlayable.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Avatar/AvatarMask.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"

#include <algorithm>
#include <vector>

// What a layer needs between two bindings. It has no destructor: `mask` and `root` come from the
// allocator of Memory, which also frees them.
struct AnimationLayerMixerPlayable::LayerMemory
{
    LayerMemory(const AnimatorEvaluationContext& context, Layer& layer, HeapRuntimeAllocator& allocator);

    // Belongs to the Layer, not to this memory, so it outlasts DeallocateMemory.
    AnimationNodeOutput& output;
    ValueArrayMask* mask = nullptr; ///< what the layer may change; null for everything
    ValueArrayMask* root;           ///< what the first pass has written of the object's own transform
    // Whether the layer's mask lets root motion through. Fixed at binding time, which is one
    // reason why a new mask needs a new binding.
    bool hasRootMotion = true;
};

struct AnimationLayerMixerPlayable::Memory
{
    // The layers hold raw pointers, so their masks are freed here, while the allocator still
    // exists.
    ~Memory()
    {
        for (const auto& layer : layers)
            for (ValueArrayMask* mask : {layer->mask, layer->root})
                DestroyValueArrayMask(mask, allocator);
        DestroyValueArray(below, allocator);
    }

    HeapRuntimeAllocator allocator{kMemAnimation};
    std::vector<std::unique_ptr<LayerMemory>> layers;
    ValueArray* below = nullptr; ///< the result of all layers below the one that is evaluated
};

// Turns the layer's list of transforms into one flag per bound value. An empty list means no
// restriction, and `mask` then stays null; a list whose weights are all 0 blocks every transform
// except those with path 0.
AnimationLayerMixerPlayable::LayerMemory::LayerMemory(const AnimatorEvaluationContext& context, Layer& layer,
                                                      HeapRuntimeAllocator& allocator)
    : output(*layer.output), root(CreateValueArrayMask(*context.layout, allocator))
{
    // An element that is listed with weight 0 counts as left out, just like one that isn't listed.
    const auto isMeant = [&](uint32_t path)
    {
        return std::any_of(layer.transforms.begin(), layer.transforms.end(),
                           [&](const SkeletonMaskElement& element)
                           { return element.m_PathHash == path && element.m_Weight > 0; });
    };
    const AvatarConstant& avatar = *context.avatar;
    // A human avatar takes the answer from the human mask alone. Otherwise a list of transforms
    // has to contain the root motion bone with a weight above 0, and an avatar without such a bone
    // gets no root motion from a layer with a list.
    if (avatar.IsHuman())
        hasRootMotion = layer.humanMask.Test(HumanPoseMask::kRoot);
    else if (!layer.transforms.empty())
        hasRootMotion =
            avatar.HasRootMotionBone() && isMeant(avatar.m_AvatarSkeleton->m_ID[avatar.m_RootMotionBoneIndex]);
    if (layer.transforms.empty())
        return;

    mask = CreateValueArrayMask(*context.layout, allocator);
    // Starts with everything allowed. The loops below overwrite ints, objects, positions,
    // rotations and scales; other values, such as floats, stay allowed whatever the list says.
    ValueArrayMaskFill(*mask, true);
    // Ints and objects share `m_IntValues`, with the objects behind the ints, so the index runs on
    // across both lists. With 3 ints and 2 objects, the objects get places 3 and 4. The order of
    // the two lists must match that of the values.
    uint32_t place = 0;
    for (const auto* bindings : {&context.clips->ints, &context.clips->objects})
        for (const GenericBinding& binding : *bindings)
            mask->m_IntValues[place++] = binding.path == 0 || isMeant(binding.path);
    for (const ValueConstant& value : context.layout->m_ValueArray)
    {
        const bool isValueMeant = value.m_ID == 0 || isMeant(value.m_ID);
        if (value.m_Type == kPositionValue)
            mask->m_PositionValues[value.m_Index] = isValueMeant;
        else if (value.m_Type == kQuaternionValue)
            mask->m_QuaternionValues[value.m_Index] = isValueMeant;
        else if (value.m_Type == kScaleValue)
            mask->m_ScaleValues[value.m_Index] = isValueMeant;
    }
}

// --- Layers ---

void AnimationLayerMixerPlayable::SyncLayers()
{
    // Returning here keeps the bindings valid when nothing has changed, as this runs on every call
    // of a setter. A resize keeps the settings of the layers that remain and gives new ones the
    // defaults.
    if (m_Layers.size() == size_t(GetInputCount()))
        return;
    m_Layers.resize(GetInputCount());
    InvalidateBindings();
}

void AnimationLayerMixerPlayable::SetInputCount(int32_t count)
{
    // The base goes first, since SyncLayers reads the new count from GetInputCount.
    AnimationPlayable::SetInputCount(count);
    SyncLayers();
}

bool AnimationLayerMixerPlayable::ConnectInput(Playable* source, int32_t port, int32_t sourcePort)
{
    const bool isConnected = AnimationPlayable::ConnectInput(source, port, sourcePort);
    // Runs whether or not the connection succeeded; it does nothing if the number of inputs is the
    // same.
    SyncLayers();
    return isConnected;
}

void AnimationLayerMixerPlayable::SetInputWeight(int32_t index, float weight)
{
    AnimationPlayable::SetInputWeight(index, weight);
    // Keeps the layer's weight equal to the input's. A negative index turns into a huge one, -1
    // into 4294967295, and fails the range check there.
    SetLayerWeight(uint32_t(index), weight);
}

void AnimationLayerMixerPlayable::SetLayerWeight(uint32_t layer, float weight)
{
    // Layers are brought up to the number of inputs before the index is checked. An index beyond
    // them is ignored without a message.
    SyncLayers();
    if (layer < m_Layers.size())
        m_Layers[layer].weight = weight;
}

void AnimationLayerMixerPlayable::SetLayerAdditive(uint32_t layer, bool isAdditive)
{
    SyncLayers();
    if (layer < m_Layers.size())
        m_Layers[layer].isAdditive = isAdditive;
}

void AnimationLayerMixerPlayable::SetLayerMask(uint32_t layer, const HumanPoseMask& humanMask,
                                               std::span<const SkeletonMaskElement> transforms)
{
    SyncLayers();
    if (layer >= m_Layers.size())
        return;
    m_Layers[layer].humanMask = humanMask;
    // Copies the elements, so the span has to live only as long as this call. The overload below
    // relies on that, as it passes a local array.
    m_Layers[layer].transforms.assign(transforms.data(), transforms.data() + transforms.size());
    // The value masks and `hasRootMotion` are derived from these settings in LayerMemory, so they
    // have to be built anew.
    InvalidateBindings();
}

void AnimationLayerMixerPlayable::SetLayerMask(uint32_t layer, const AvatarMask& mask)
{
    const dynamic_array<SkeletonMaskElement> transforms = mask.GetSkeletonMask();
    SetLayerMask(layer, mask.GetHumanPoseMask(), transforms);
}

void AnimationLayerMixerPlayable::AllocateMemory(const AnimatorEvaluationContext& context)
{
    SyncLayers();
    m_Memory = std::make_unique<Memory>();
    m_Memory->below = CreateValueArray(*context.layout, m_Memory->allocator);
    for (Layer& layer : m_Layers)
    {
        // `&=` doesn't short-circuit, so Fit also runs for layers that aren't shown. It comes
        // before LayerMemory, which binds a reference to the layer's output.
        layer.isShown &= layer.output.Fit(*context.layout, *context.defaultValues, context.avatar->IsHuman());
        m_Memory->layers.push_back(std::make_unique<LayerMemory>(context, layer, m_Memory->allocator));
    }
    // Tests the flag, not the number of inputs: with it, the bottom layer's mask doesn't hold back
    // root motion even if other layers lie above it.
    if (m_OptimizesSingleLayer && !m_Memory->layers.empty())
        m_Memory->layers[0]->hasRootMotion = true;
    AnimationPlayable::AllocateMemory(context);
}

void AnimationLayerMixerPlayable::DeallocateMemory()
{
    // Drops the masks and `below`, but not the layers with their settings and outputs. Until the
    // next AllocateMemory, the passes just clear their output and GetLayerOutput returns null.
    m_Memory = nullptr;
    AnimationPlayable::DeallocateMemory();
}

const AnimationNodeOutput* AnimationLayerMixerPlayable::GetLayerOutput(uint32_t layer) const
{
    return m_Memory && layer < m_Memory->layers.size() ? &m_Memory->layers[layer]->output : nullptr;
}

// Defaulted here because Memory and LayerMemory are complete types only in this place, and the
// pointer to them needs that to delete them.
AnimationLayerMixerPlayable::AnimationLayerMixerPlayable() = default;
AnimationLayerMixerPlayable::~AnimationLayerMixerPlayable() = default;

ScriptingClassPtr AnimationLayerMixerPlayable::GetScriptingType() const
{
    return GetAnimationScriptingClasses().animationLayerMixerPlayable;
}
bool AnimationLayerMixerPlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetAnimationScriptingClasses().animationLayerMixerPlayable || AnimationPlayable::IsOfType(type);
}

// --- The passes ---

void LayerBlend::BlendRootMotion(AnimationNodeOutput& layer, AnimationNodeOutput& output) const
{
    // Narrows the layer's own marks before anything is blended, so the blends below and the marks
    // kept for the second pass see only what the mask allows.
    if (mask)
        ValueArrayMaskAnd(*mask, layer.mask);
    const ValueArray& defaults = input.GetDefaults(context);
    const bool isHuman = context.avatar->IsHuman();
    const HumanPoseMask humanMask = input.humanMask & layer.humanParts;
    output.humanParts = output.humanParts | humanMask;
    // Asks what the layer has delivered, not what the input's mask wants. Without a needed root
    // transform, that is enough to blend the root values; with one, the layer's mask must allow
    // root motion too, and for humans the human mask must include the root.
    const bool isRootMeant = layer.humanParts.Test(HumanPoseMask::kRoot);
    // Root motion may travel in the values.
    if (isRootMeant &&
        (!input.needsRootTransform || (hasRootMotion && (!isHuman || input.humanMask.Test(HumanPoseMask::kRoot)))))
        ValueArrayBlendLayerTQS(context.rootValues, defaults, layer.values, layer.mask, input.isAdditive, output.values,
                                output.mask, weight);
    if (input.earlyFloats)
        ValueArrayBlendLayerFloats(defaults, layer.values, layer.mask, input.isAdditive, output.values, output.mask,
                                   weight);
    // Additive layers don't touch the motion: they may change the root values above, but what
    // lower layers gave as motion stays.
    if (!layer.hasRootMotion || !input.needsRootMotion || !hasRootMotion || !isRootMeant || input.isAdditive)
        return;
    MotionOutputLerp(output.motion, layer.motion, isHuman, humanMask, weight);
    output.hasRootMotion = true;
}

void LayerBlend::BlendAnimation(AnimationNodeOutput& layer, AnimationNodeOutput& output) const
{
    if (mask)
        ValueArrayMaskAnd(*mask, layer.mask);
    // ValueArrayBlendLayer marks ints as not written if they keep the value from below. Here they stay marked.
    dynamic_array<bool> writtenInts(output.mask.m_IntValues.begin(), output.mask.m_IntValues.end(), kMemTempAlloc);
    ValueArrayBlendLayer(input.GetDefaults(context), layer.values, layer.mask, input.isAdditive, output.values,
                         output.mask, weight);
    // If a lower layer wrote an int and this one leaves it alone, the blend may clear its mark;
    // the saved copy sets it again. Marks that the blend has newly set are kept.
    for (size_t i = 0; i < writtenInts.size(); ++i)
        output.mask.m_IntValues[i] |= writtenInts[i];
    output.hasRootMotion |= layer.hasRootMotion && hasRootMotion;

    if (!context.avatar->IsHuman())
        return;
    const Human& human = *context.avatar->m_Human;
    // One layer that asks for IK is enough, whatever its weight; a higher layer can't switch it
    // off again.
    output.footIK |= layer.footIK;
    output.playableIK |= layer.playableIK;
    if (layer.hasMuscles)
    {
        HumanPoseMask humanMask = input.humanMask & layer.humanParts;
        // Recorded before the mask is narrowed further, so the output reports the fingers even for
        // an avatar without hands, and the root even if the layer had no root motion.
        output.humanParts = output.humanParts | humanMask;
        humanMask.Set(HumanPoseMask::kRoot, humanMask.Test(HumanPoseMask::kRoot) && layer.hasRootMotion);
        humanMask.Set(HumanPoseMask::kLeftFingers, humanMask.Test(HumanPoseMask::kLeftFingers) && human.m_HasLeftHand);
        humanMask.Set(HumanPoseMask::kRightFingers,
                      humanMask.Test(HumanPoseMask::kRightFingers) && human.m_HasRightHand);
        // Has to come before the blend. `output.hasMuscles` is updated only at the end, so here it
        // still tells whether a lower layer brought muscles.
        MatchHumanPoses(human, output, layer);
        const auto blend = input.isAdditive ? &HumanPoseAddMasked : &HumanPoseBlendMasked;
        blend(*output.humanPose, *layer.humanPose, humanMask, weight);
        if (humanMask.Test(HumanPoseMask::kRoot))
            blend(*output.bodyPose, *layer.bodyPose, humanMask, weight);
    }
    output.hasMuscles |= layer.hasMuscles;
}

// The loop that both passes share. A Pass supplies Clear, Evaluate, KeepCopy for the single layer
// and Blend for the stack.
template <class Pass>
void AnimationLayerMixerPlayable::Process(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                          AnimationNodeOutput& output, Pass pass)
{
    // Comes before the returns below, so that without memory or a source the output is marked as
    // unwritten instead of showing the last frame. The sizes differ when inputs were added or
    // removed after the last binding.
    pass.Clear(output);
    if (!m_Memory || m_Memory->layers.size() != size_t(GetInputCount()))
        return;
    if (IsSingleLayer())
    {
        AnimationPlayable* source = GetAnimationInput(0, context);
        if (!source)
            return;
        // The source writes straight into the output, without a blend, so the input's weight and
        // the additive flag have no effect here.
        AnimationPassInput layerInput = input;
        layerInput.isAdditive = false;
        layerInput.humanMask = m_Layers[0].humanMask;
        m_Layers[0].isShown = true;
        pass.Evaluate(*source, context, layerInput, output);
        output.humanParts = output.humanParts & layerInput.humanMask;
        if (const ValueArrayMask* mask = m_Memory->layers[0]->mask)
            ValueArrayMaskAnd(*mask, output.mask);
        // Comes after the masking, so the copy that GetLayerOutput hands out is cut in the same
        // way as the output.
        return pass.KeepCopy(context, layerInput, output, m_Memory->layers[0]->output);
    }

    output.humanParts = {};
    // `below` starts as a full copy of the values found in the output; after that, only values
    // marked as written are brought over. Before layer 2, it thus holds the results of layers 0
    // and 1, and the starting values wherever neither wrote.
    ValueArrayCopy(output.values, *m_Memory->below);
    for (int32_t i = 0; i < GetInputCount(); ++i)
    {
        // A sole input counts fully: a weight of 0.3 becomes 1. Among several, a weight of 0 means
        // that the source isn't evaluated in this pass.
        const float weight = GetInputCount() == 1 ? 1 : GetInputWeight(i);
        AnimationPlayable* source = weight > 0 ? GetAnimationInput(i, context) : nullptr;
        m_Layers[i].isShown = source && source->GetDelay() <= 0;
        if (!m_Layers[i].isShown)
            continue;
        ValueArrayCopyMasked(output.values, *m_Memory->below, output.mask);
        LayerMemory& layer = *m_Memory->layers[i];
        AnimationPassInput layerInput = input;
        layerInput.isAdditive = m_Layers[i].isAdditive;
        // Replaces the caller's human mask rather than narrowing it.
        layerInput.humanMask = m_Layers[i].humanMask;
        layerInput.previousValues = m_Memory->below;
        pass.Clear(layer.output); // some playables only add to what they find, and that is the last frame's
        pass.Evaluate(*source, context, layerInput, layer.output);
        pass.Blend({context, layerInput, layer.mask, layer.hasRootMotion, weight}, layer, output);
    }
}

void AnimationLayerMixerPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context,
                                                    const AnimationPassInput& input, AnimationNodeOutput& output)
{
    struct Pass
    {
        void Clear(AnimationNodeOutput& output) const
        {
            output.ResetMotion();
            ValueArrayMaskClear(output.mask);
        }
        void Evaluate(AnimationPlayable& source, const AnimatorEvaluationContext& context,
                      const AnimationPassInput& input, AnimationNodeOutput& output) const
        {
            source.ProcessRootMotion(context, input, output);
        }
        void KeepCopy(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                      const AnimationNodeOutput& output, AnimationNodeOutput& layer) const
        {
            MotionOutputCopy(layer.motion, output.motion, context.avatar->IsHuman(), input.humanMask);
            layer.motion.deltaTime = input.deltaTime;
            layer.hasRootMotion = output.hasRootMotion;
        }
        void Blend(const LayerBlend& blend, LayerMemory& layer, AnimationNodeOutput& output) const
        {
            layer.output.motion.deltaTime = blend.input.deltaTime; // a pose captured from it needs this
            blend.BlendRootMotion(layer.output, output);
            // The second pass clears the layer's mask before it evaluates, so the root marks are
            // put aside here, after BlendRootMotion has cut them by the layer's mask.
            ValueArrayMaskCopyTQS(blend.context.rootValues, layer.output.mask, *layer.root);
        }
    };
    Process(context, input, output, Pass());
}

void AnimationLayerMixerPlayable::ProcessAnimation(const AnimatorEvaluationContext& context,
                                                   const AnimationPassInput& input, AnimationNodeOutput& output)
{
    struct Pass
    {
        // Doesn't call ResetMotion, since the motion comes from the first pass of the same frame.
        void Clear(AnimationNodeOutput& output) const
        {
            ValueArrayMaskClear(output.mask);
            output.ResetHuman();
            output.hasRootMotion = false;
        }
        void Evaluate(AnimationPlayable& source, const AnimatorEvaluationContext& context,
                      const AnimationPassInput& input, AnimationNodeOutput& output) const
        {
            source.ProcessAnimation(context, input, output);
        }
        /// Keeps a copy of this layer's pose for those who may want to go on from it.
        void KeepCopy(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                      AnimationNodeOutput& output, AnimationNodeOutput& layer) const
        {
            ValueArrayCopy(output.values, layer.values);
            ValueArrayMaskCopy(output.mask, layer.mask);
            // The first pass fills `root` only when it blends, so there are no stored marks to
            // restore for a single layer. The copy's root values simply count as written.
            ValueArrayMaskSetTQS(context.rootValues, layer.mask, true);
            if (!context.avatar->IsHuman())
                return;
            // Cuts the output's own pose, not just the copy. HumanPoseCopy takes its target first,
            // unlike ValueArrayCopy above.
            HumanPoseApplyMask(*output.humanPose, input.humanMask);
            HumanPoseCopy(*layer.humanPose, *output.humanPose);
            HumanPoseCopy(*layer.bodyPose, *output.bodyPose);
        }
        void Blend(const LayerBlend& blend, LayerMemory& layer, AnimationNodeOutput& output) const
        {
            blend.BlendAnimation(layer.output, output);
            // Restored only after the blend, so that marks from the first pass don't make this one
            // blend the root values again.
            ValueArrayMaskCopyTQS(blend.context.rootValues, *layer.root, layer.output.mask);
        }
    };
    Process(context, input, output, Pass());
}

void AnimationLayerMixerPlayable::CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight)
{
    const bool isSingle = GetInputCount() == 1 && m_OptimizesSingleLayer;
    ForEachAnimationInput(
        [&](AnimationPlayable& source, int32_t i)
        {
            // Matches the passes, which ignore the input's weight here: a mixer weight of 0.3
            // gives 1, and 0 stays 0.
            if (isSingle)
                source.CollectAnimationEvents(events, weight > 0 ? 1 : 0);
            else if (m_Layers[i].weight > 0)
                source.CollectAnimationEvents(events, GetInputWeight(i) * weight);
        });
}
