#include "Modules/Animation/Animator/TargetMatch.h"

#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Playables/AnimatorControllerPlayable.h"

#include <algorithm>
#include <cmath>

std::optional<float> TargetMatch::Start(const Request& request, const AnimatorControllerPlayable& playable)
{
    AnimatorStateInfo state;
    if (request.bodyPart < 0 || request.bodyPart >= kTargetBodyPartCount || IsRunning() ||
        playable.GetLayerCount() == 0 || playable.IsInTransition(0) || !playable.GetStateInfo(0, kCurrentState, state))
        return {};
    // In this time through the state, or the next. It may have begun already.
    const float cycles = std::trunc(state.normalizedTime), fraction = state.normalizedTime - cycles;
    float start = cycles + request.startTime, target = cycles + request.targetTime;
    if (request.startTime < fraction)
    {
        if (request.targetTime > fraction)
        {
            start = cycles + fraction;
        }
        else
        {
            start += 1;
            target += 1;
        }
    }
    if (start > target)
    {
        if (!state.loop)
            return {};
        target += 1;
    }
    m_StartTime = start;
    m_StateID = state.name;
    m_Position = request.position;
    m_Rotation =
        Length3(ToLanes(request.rotation)) > 0 || request.rotation.w != 0 ? request.rotation : Quaternionf::kIdentity;
    m_Weights = request.weights;
    m_IsFinishing = false;
    return target;
}

void TargetMatch::Apply(const AnimatorControllerPlayable* playable, AvatarInstance& avatar)
{
    if (!IsRunning())
        return;
    AnimatorStateInfo state = {};
    if (playable && playable->GetLayerCount() != 0)
    {
        playable->GetStateInfo(0, kCurrentState, state);
        const bool isInState = state.name == m_StateID || state.path == m_StateID || state.fullPath == m_StateID;
        if (playable->IsInTransition(0) || !isInState)
        {
            if (!m_Completes)
                return Stop();
            m_IsFinishing = true;
        }
    }
    if (state.normalizedTime < m_StartTime && !m_IsFinishing)
        return;

    const AvatarInput& input = avatar.input;
    const float step = state.length > 0 ? input.deltaTime / state.length : 0;
    const float left = input.targetTime - state.normalizedTime; // after this step
    const float share = m_IsFinishing || left <= 0 ? 1 : std::clamp(step / (left + step), 0.0F, 1.0F);

    xform part = avatar.output->motion.motionX;
    if (m_IsFinishing)
    {
        part = {};
        if (avatar.constant.IsHuman() && input.targetBodyPart >= kTargetBody)
            part = input.targetBodyPart == kTargetBody
                       ? avatar.output->humanPose->m_RootX
                       : avatar.output->humanPose->m_GoalArray[input.targetBodyPart - kFirstTargetGoal].m_X;
    }
    if (input.targetBodyPart >= kFirstTargetGoal)
        part.q = QuatNormalizeSafe(QuatMul(part.q, HumanGetGoalAxisRotation(input.targetBodyPart - kFirstTargetGoal)));
    CorrectMotion(avatar, part, share);
    if (share == 1)
        Stop();
}

/// The part is as seen from where the step leads the object.
void TargetMatch::CorrectMotion(AvatarInstance& avatar, const xform& part, float share) const
{
    const float scale = avatar.constant.IsHuman() ? avatar.constant.m_Human->m_Scale : 1;
    const xform& root = avatar.memory.avatarX;
    const xform placedPart = {part.t * scale, part.q};
    xform delta = avatar.output->motion.GetDelta();
    const auto place = [&] { return root * xform{delta.t * scale, delta.q} * placedPart; };

    Float4 turn = QuatMul(ToLanes(m_Rotation), QuatConjugate(place().q));
    turn = turn[3] < 0 ? -turn : turn;
    turn = QuatNormalizeSafe(kIdentityRotation + (turn - kIdentityRotation) * (m_Weights.rotation * share));
    const xform turned = {{}, QuatMul(turn, (root * delta).q)};
    delta.q = QuatNormalizeSafe(RelativeTo(root, turned).q);

    const Float4 way = (ToLanes(m_Position) - place().t) * ToLanes(m_Weights.position) * share;
    delta.t += QuatRotate(QuatConjugate(root.q), way) * TransformMath::InvertScale(root.s) / scale;
    avatar.output->motion.SetDelta(delta);
}
