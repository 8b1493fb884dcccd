#pragma once

#include "Modules/Animation/Playables/AnimationPlayable.h"

/// Adds up its inputs by their weights. If these add up to less than 1, the pose that the object has by default fills
/// the rest; above 1, values overshoot.
class AnimationMixerPlayable : public AnimationPlayable
{
public:
    AnimationMixerPlayable();
    ~AnimationMixerPlayable() override;

    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;

    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
    void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                          AnimationNodeOutput& output) override;
    void DeallocateMemory() override;

private:
    struct Mix;

    template <class Pass>
    void Process(Pass pass, AnimationNodeOutput& output);

    std::unique_ptr<Mix> m_Mix;
};
