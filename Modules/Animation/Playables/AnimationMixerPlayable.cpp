#include "Modules/Animation/Playables/AnimationMixerPlayable.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"

/// The memory for mixing several inputs. Most mixers hardly ever need it, since only one of their inputs has a weight.
struct AnimationMixerPlayable::Mix
{
    explicit Mix(const AnimatorEvaluationContext& context)
        : output(*context.layout, context.avatar->IsHuman())
        , weights(*CreateValueArrayWeights(*context.layout, allocator))
    {
    }
    ~Mix() { DestroyValueArrayWeights(&weights, allocator); }

    HeapRuntimeAllocator allocator{kMemAnimation};
    AnimationNodeOutput output; ///< takes what one input after the other gives
    ValueArrayWeights& weights;
};

namespace
{
/// The operations of the two passes on the output: with no inputs, before the first one, for each, and in the end.
struct MixingPass
{
    MixingPass(const AnimatorEvaluationContext& context, const AnimationPassInput& input)
        : context(context), input(input), isHuman(context.avatar->IsHuman())
    {
    }
    const ValueArray* GetDefaults() const { return input.isAdditive ? nullptr : &input.GetDefaults(context); }

    const AnimatorEvaluationContext& context;
    const AnimationPassInput& input;
    const bool isHuman;
};

struct RootMotionMixing : MixingPass
{
    using MixingPass::MixingPass;

    void Evaluate(AnimationPlayable& source, AnimationNodeOutput& output) const
    {
        source.ProcessRootMotion(context, input, output);
    }
    void Clear(AnimationNodeOutput& output) const
    {
        ValueArrayMaskClear(output.mask);
        output.ResetMotion();
    }
    void Begin(AnimationNodeOutput& output) const
    {
        ValueArrayMaskClear(output.mask);
        output.hasRootMotion = false;
        if (input.needsRootMotion)
            MotionOutputClearForBlend(output.motion, isHuman);
    }
    void Add(AnimationNodeOutput& output, const AnimationNodeOutput& source, ValueArrayWeights& weights,
             float weight) const
    {
        output.hasRootMotion |= source.hasRootMotion;
        if (input.needsRootMotion)
            MotionOutputAccumulate(output.motion, source.motion, isHuman, input.humanMask, weight);
        ValueArrayAccumulateTQS(context.rootValues, source.values, source.mask, output.values, output.mask, weights,
                                weight);
        if (input.earlyFloats)
            ValueArrayAccumulateFloats(source.values, source.mask, output.values, output.mask, weights, weight);
    }
    void End(AnimationNodeOutput& output, const ValueArrayWeights& weights, float sum) const
    {
        ValueArrayNormalizeAccumulatedTQS(context.rootValues, GetDefaults(), output.mask, weights, output.values);
        if (input.earlyFloats)
            ValueArrayNormalizeAccumulatedFloats(GetDefaults(), output.mask, weights, output.values);
        if (input.needsRootMotion)
            MotionOutputNormalize(output.motion, isHuman, input.humanMask, sum);
    }
};

struct AnimationMixing : MixingPass
{
    using MixingPass::MixingPass;

    void Evaluate(AnimationPlayable& source, AnimationNodeOutput& output) const
    {
        source.ProcessAnimation(context, input, output);
    }
    void Clear(AnimationNodeOutput& output) const
    {
        ValueArrayMaskClear(output.mask);
        output.ResetHuman();
    }
    void Begin(AnimationNodeOutput& output) const
    {
        ValueArrayMaskClear(output.mask);
        output.hasRootMotion = output.hasMuscles = false;
        if (!isHuman)
            return;
        HumanPoseZero(*output.humanPose);
        HumanPoseZero(*output.bodyPose);
    }
    void Add(AnimationNodeOutput& output, AnimationNodeOutput& source, ValueArrayWeights& weights, float weight) const
    {
        ValueArrayAccumulate(source.values, source.mask, output.values, output.mask, weights, weight);
        output.hasRootMotion |= source.hasRootMotion;
        if (!isHuman)
            return;
        output.footIK |= source.footIK;
        output.playableIK |= source.playableIK;
        output.hasMuscles |= source.hasMuscles;
        MatchHumanPoses(*context.avatar->m_Human, output, source);
        HumanPoseAccumulate(*output.humanPose, *source.humanPose, weight);
        HumanPoseAccumulate(*output.bodyPose, *source.bodyPose, weight);
    }
    void End(AnimationNodeOutput& output, const ValueArrayWeights& weights, float sum) const
    {
        ValueArrayNormalizeAccumulated(GetDefaults(), output.mask, weights, output.values);
        if (!isHuman)
            return;
        HumanPoseNormalizeAccumulated(*output.humanPose, sum);
        HumanPoseNormalizeAccumulated(*output.bodyPose, sum);
    }
};
} // namespace

template <class Pass>
void AnimationMixerPlayable::Process(Pass pass, AnimationNodeOutput& output)
{
    struct Input
    {
        AnimationPlayable* playable;
        float weight;
    };
    if (!HasMemory())
        return pass.Clear(output);
    dynamic_array<Input> inputs(kMemTempAlloc); // those with a weight
    inputs.reserve(GetInputCount());
    for (int32_t i = 0; i < GetInputCount(); ++i)
        if (const float weight = GetInputWeight(i); weight > 0)
            if (AnimationPlayable* source = GetAnimationInput(i, pass.context); source && source->GetDelay() <= 0)
                inputs.push_back({source, weight});
    if (inputs.empty())
        return pass.Clear(output);
    if (inputs.size() == 1 && inputs[0].weight == 1)
        return pass.Evaluate(*inputs[0].playable, output);

    if (!m_Mix)
        m_Mix = std::make_unique<Mix>(pass.context);
    pass.Begin(output);
    ValueArrayWeightsFill(m_Mix->weights, 0);
    float sum = 0;
    for (const Input& input : inputs)
    {
        pass.Clear(m_Mix->output); // some playables only add to what they find, and that is the last input's
        pass.Evaluate(*input.playable, m_Mix->output);
        pass.Add(output, m_Mix->output, m_Mix->weights, input.weight);
        sum += input.weight;
    }
    pass.End(output, m_Mix->weights, sum);
}

void AnimationMixerPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context,
                                               const AnimationPassInput& input, AnimationNodeOutput& output)
{
    Process(RootMotionMixing(context, input), output);
}

void AnimationMixerPlayable::ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                              AnimationNodeOutput& output)
{
    Process(AnimationMixing(context, input), output);
}

void AnimationMixerPlayable::DeallocateMemory()
{
    m_Mix = nullptr;
    AnimationPlayable::DeallocateMemory();
}

AnimationMixerPlayable::AnimationMixerPlayable() = default;
AnimationMixerPlayable::~AnimationMixerPlayable() = default;

ScriptingClassPtr AnimationMixerPlayable::GetScriptingType() const
{
    return GetAnimationScriptingClasses().animationMixerPlayable;
}
bool AnimationMixerPlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetAnimationScriptingClasses().animationMixerPlayable || AnimationPlayable::IsOfType(type);
}
