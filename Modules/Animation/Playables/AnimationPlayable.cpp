#include "Modules/Animation/Playables/AnimationPlayable.h"

#include "Runtime/Director/PlayableGraph.h"

const ClipCurveMap* AnimatorEvaluationContext::FindClip(const AnimationClip* clip) const
{
    for (const ClipCurveMap& map : clips->clips)
        if (map.clip == clip)
            return &map;
    return nullptr;
}

AnimationPlayable* FindAnimationPlayable(Playable* playable, int32_t port)
{
    while (playable && playable->GetKind() != kPlayableAnimation)
    {
        if (port < 0 || port >= playable->GetInputCount())
            return nullptr;
        const PlayableInput& input = playable->GetInputs()[port];
        playable = input.source;
        port = input.sourcePort;
    }
    return static_cast<AnimationPlayable*>(playable);
}

AnimationPlayable* AnimationPlayable::GetAnimationInput(int32_t index) const
{
    if (index >= GetInputCount())
        return nullptr;
    const PlayableInput& input = GetInputs()[index];
    return FindAnimationPlayable(input.source, input.sourcePort);
}

void AnimationPlayable::OnDestroy()
{
    DeallocateMemory();
    Playable::OnDestroy();
}

bool AnimationPlayable::ConnectInput(Playable* source, int32_t port, int32_t sourcePort)
{
    const bool isConnected = Playable::ConnectInput(source, port, sourcePort);
    m_HaveInputsChanged = true;
    return isConnected;
}

void AnimationPlayable::DisconnectOutput(int32_t port)
{
    Playable::DisconnectOutput(port);
    m_HaveInputsChanged = true;
}

void ConnectInside(AnimationPlayable& source, AnimationPlayable& destination, int32_t port)
{
    Playable::Connect(&source, &destination, 0, port);
    source.m_HaveInputsChanged = destination.m_HaveInputsChanged = false;
}

// --- The same to all inputs ---

void AnimationPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                          AnimationNodeOutput& output)
{
    for (int32_t i = 0; i < GetInputCount(); ++i)
        if (AnimationPlayable* source = GetAnimationInput(i, context))
            source->ProcessRootMotion(context, input, output);
}

void AnimationPlayable::ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                         AnimationNodeOutput& output)
{
    for (int32_t i = 0; i < GetInputCount(); ++i)
        if (AnimationPlayable* source = GetAnimationInput(i, context))
            source->ProcessAnimation(context, input, output);
}

void AnimationPlayable::CollectAnimationClips(dynamic_array<AnimationClip*>& clips)
{
    ForEachAnimationInput([&](AnimationPlayable& source, int32_t) { source.CollectAnimationClips(clips); });
}

void AnimationPlayable::CapturePose(const AnimatorEvaluationContext& context, const AnimationNodeOutput& shown)
{
    m_HaveInputsChanged = m_WantsPose = false;
    ForEachAnimationInput([&](AnimationPlayable& source, int32_t) { source.CapturePose(context, shown); });
}

void AnimationPlayable::CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight)
{
    ForEachAnimationInput([&](AnimationPlayable& source, int32_t i)
                          { source.CollectAnimationEvents(events, weight * GetInputWeight(i)); });
}

void AnimationPlayable::CollectControllerPlayables(dynamic_array<AnimatorControllerPlayable*>& playables)
{
    ForEachAnimationInput([&](AnimationPlayable& source, int32_t) { source.CollectControllerPlayables(playables); });
}

void AnimationPlayable::AddObjectUsers(NotificationLinks& users)
{
    ForEachAnimationInput([&](AnimationPlayable& source, int32_t) { source.AddObjectUsers(users); });
}

// --- Memory ---

void AnimationPlayable::AllocateMemory(const AnimatorEvaluationContext& context)
{
    m_BoundVersion = context.version;
    m_AreBindingsInvalid = false;
}

void AnimationPlayable::DeallocateMemory()
{
    m_BoundVersion = 0;
}

AnimationPlayable& AnimationPlayable::FindRoot()
{
    AnimationPlayable* root = this;
    Playable* playable = this;
    // Stops where the way forks, and after as many steps as there are playables, in case it leads in a circle.
    for (int32_t left = GetGraph()->GetPlayableCount(); playable && left > 0; --left)
    {
        if (playable->GetKind() == kPlayableAnimation)
            root = static_cast<AnimationPlayable*>(playable);
        playable = playable->GetOutputCount() == 1 ? playable->GetOutput(0) : nullptr;
    }
    return *root;
}

void AnimationPlayable::InvalidateBindings()
{
    m_AreBindingsInvalid = true;
    FindRoot().m_NeedsRebinding = true;
}

void AnimationPlayable::AllocateTree(const AnimatorEvaluationContext& context)
{
    if (NeedsMemory() || !IsBoundTo(context))
    {
        DeallocateMemory();
        AllocateMemory(context);
    }
    m_NeedsRebinding = false;
    ForEachAnimationInput([&](AnimationPlayable& source, int32_t) { source.AllocateTree(context); });
}

bool AnimationPlayable::DoesTreeNeedRebinding(const AnimatorEvaluationContext& context) const
{
    bool isNeeded = NeedsRebinding() || !IsBoundTo(context);
    ForEachAnimationInput([&](const AnimationPlayable& source, int32_t)
                          { isNeeded = isNeeded || source.DoesTreeNeedRebinding(context); });
    return isNeeded;
}

void AnimationPlayable::DeallocateTree()
{
    DeallocateMemory();
    m_NeedsRebinding = false;
    ForEachAnimationInput([](AnimationPlayable& source, int32_t) { source.DeallocateTree(); });
}
