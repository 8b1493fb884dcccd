#pragma once

#include "Runtime/Director/PlayableOutput.h"

class AnimationPlayable;
class Animator;

/// Hands what a playable makes to an Animator, which may have several such outputs: it lays them over each other in the
/// order of their numbers.
class AnimationPlayableOutput final : public PlayableOutput
{
public:
    static constexpr int32_t kBuildsOnOthers = 1; ///< as a stream source

    explicit AnimationPlayableOutput(PlayableGraph& graph) : PlayableOutput(graph, kPlayableAnimation) {}

    Animator* GetTarget() const { return m_Target; }
    void SetTarget(Animator* target);
    /// Called by the target when it goes.
    void ForgetTarget() { m_Target = nullptr; }

    /// The playable that it takes animation from. Null when it leads to none, or round in a circle.
    AnimationPlayable* GetAnimationSource() const;

    // Changes of these count from the next frame on.
    int32_t sortingOrder = 100;
    int32_t streamSource = 0; ///< what its playables begin with: nothing, or what the outputs before it have made

    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void RegisterEvaluation(dynamic_array<ProcessEntry>& entries) override;
    bool SetSourcePlayable(Playable* playable, int32_t port) override;
    void BindTarget(Object* target) override;
    void OnTopologyChanged() override;
    void Cleanup() override { SetTarget(nullptr); }

private:
    Animator* m_Target = nullptr;
};
