#pragma once

#include "Modules/Animation/Data/SkeletonMask.h"
#include "Modules/Animation/Playables/AnimationPlayable.h"

class AvatarMask;

/// Lays its inputs over each other, the first one at the bottom: each covers what is below as far as its weight goes,
/// or is added to it, within its mask.
class AnimationLayerMixerPlayable final : public AnimationPlayable
{
public:
    AnimationLayerMixerPlayable();
    ~AnimationLayerMixerPlayable() override;

    void SetInputCount(int32_t count) override;
    void SetInputWeight(int32_t index, float weight) override;
    bool ConnectInput(Playable* source, int32_t port, int32_t sourcePort) override;

    // --- Layers, by the numbers of the inputs. Those that don't exist change nothing. ---

    /// Sets the weight that counts for events. The input's own weight stays.
    void SetLayerWeight(uint32_t layer, float weight);
    float GetLayerWeight(uint32_t layer) const { return m_Layers[layer].weight; }
    bool IsLayerAdditive(uint32_t layer) const { return layer < m_Layers.size() && m_Layers[layer].isAdditive; }
    void SetLayerAdditive(uint32_t layer, bool isAdditive);
    /// Without transforms, the layer moves them all.
    void SetLayerMask(uint32_t layer, const HumanPoseMask& humanMask, std::span<const SkeletonMaskElement> transforms);
    void SetLayerMask(uint32_t layer, const AvatarMask& mask);

    /// A single layer that isn't additive goes through as it is, whatever its weight.
    void SetSingleLayerOptimization(bool isOptimized) { m_OptimizesSingleLayer = isOptimized; }

    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;

    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
    void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                          AnimationNodeOutput& output) override;
    void CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight) override;
    void AllocateMemory(const AnimatorEvaluationContext& context) override;
    void DeallocateMemory() override;

    /// The last result of the layer. Null without memory.
    const AnimationNodeOutput* GetLayerOutput(uint32_t layer) const;
    /// Whether the layer made that in the last frame. Layers without a weight make nothing.
    bool IsLayerShown(uint32_t layer) const { return layer < m_Layers.size() && m_Layers[layer].isShown; }

private:
    struct Layer
    {
        dynamic_array<SkeletonMaskElement> transforms{kMemAnimation};
        HumanPoseMask humanMask = FullHumanPoseMask();
        float weight = 0;
        bool isAdditive = false;
        KeptNodeOutput output; // what it made last
        bool isShown = false;
    };
    struct LayerMemory;
    struct Memory;

    bool IsSingleLayer() const { return GetInputCount() == 1 && m_OptimizesSingleLayer && !m_Layers[0].isAdditive; }
    /// Makes as many layers as there are inputs.
    void SyncLayers();
    template <class Pass>
    void Process(const AnimatorEvaluationContext& context, const AnimationPassInput& input, AnimationNodeOutput& output,
                 Pass pass);

    dynamic_array<Layer> m_Layers{kMemAnimation};
    bool m_OptimizesSingleLayer = true;
    std::unique_ptr<Memory> m_Memory;
};

/// How outputs are laid over each other, for animators that have several. The mask may be null.
struct LayerBlend
{
    const AnimatorEvaluationContext& context;
    const AnimationPassInput& input; ///< of the layer: whether it is additive, its human mask
    const ValueArrayMask* mask;
    bool hasRootMotion; ///< the layer may move the object
    float weight;

    void BlendRootMotion(AnimationNodeOutput& layer, AnimationNodeOutput& output) const;
    void BlendAnimation(AnimationNodeOutput& layer, AnimationNodeOutput& output) const;
};
