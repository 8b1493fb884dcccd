#include "Modules/Animation/Playables/AnimationPlayableOutput.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Animator/AnimatorUpdate.h"
#include "Runtime/Director/BoundTarget.h"
#include "Runtime/Director/DirectorManager.h"

ScriptingClassPtr AnimationPlayableOutput::GetScriptingType() const
{
    return GetAnimationScriptingClasses().animationPlayableOutput;
}

bool AnimationPlayableOutput::IsOfType(ScriptingClassPtr type) const
{
    return type == GetAnimationScriptingClasses().animationPlayableOutput || PlayableOutput::IsOfType(type);
}

void AnimationPlayableOutput::RegisterEvaluation(dynamic_array<ProcessEntry>& entries)
{
    const bool withPhysics = m_Target && m_Target->GetUpdateMode() == kAnimatorAnimatesPhysics;
    entries.push_back({&UpdateAnimatorsFirstPass, withPhysics ? kDirectorFixedUpdate : kDirectorAnimationBegin});
    entries.push_back(
        {&UpdateAnimatorsSecondPass, withPhysics ? kDirectorFixedUpdatePostPhysics : kDirectorAnimationEnd});
}

void AnimationPlayableOutput::SetTarget(Animator* target)
{
    if (Animator* oldTarget = std::exchange(m_Target, nullptr))
        oldTarget->RemoveBoundPlayable(*this);
    m_Target = target;
    if (target && target->GetUpdateMode() == kAnimatorAnimatesPhysics)
        GetGraph().SetUpdatePhase(kDirectorFixedUpdate); // unless it plays
    if (target)
        target->AddBoundPlayable(*this);
    GetDirectorManager().MarkProcessListsDirty();
}

bool AnimationPlayableOutput::SetSourcePlayable(Playable* playable, int32_t port)
{
    if (playable == GetSourcePlayable())
        return PlayableOutput::SetSourcePlayable(playable, port);
    Animator* target = m_Target;
    if (target)
        target->RemoveBoundPlayable(*this);
    const bool isSet = PlayableOutput::SetSourcePlayable(playable, port);
    if (target)
        target->AddBoundPlayable(*this);
    return isSet;
}

AnimationPlayable* AnimationPlayableOutput::GetAnimationSource() const
{
    return GetGraph().HasCycle() ? nullptr : FindAnimationPlayable(GetSourcePlayable(), GetSourceOutputPort());
}

void AnimationPlayableOutput::BindTarget(Object* target)
{
    SetTarget(FindBoundTarget<Animator>(target));
}

void AnimationPlayableOutput::OnTopologyChanged()
{
    if (m_Target)
        m_Target->OnBoundOutputSourceChanged(*this);
}
