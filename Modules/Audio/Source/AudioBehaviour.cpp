#include "Modules/Audio/Source/AudioBehaviour.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <utility>

REGISTER_ABSTRACT_CLASS(AudioBehaviour, "Audio")

static bool IsMovedByRigidbody(const GameObject& gameObject)
{
    const PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    Vector3f velocity;
    for (const Transform* t = gameObject.GetTransform(); physics && t; t = t->GetParent())
        if (physics->GetRigidbodyVelocity(t->GetGameObject(), velocity))
            return true;
    return false;
}

bool AudioBehaviour::IsUpdatedIn(VelocityUpdateMode step)
{
    if (m_VelocityUpdateMode == kAutomatic)
        m_VelocityUpdateMode = IsMovedByRigidbody(GetGameObject()) ? kFixedUpdate : kFrameUpdate;
    return m_VelocityUpdateMode == step;
}

void AudioBehaviour::AppearAt(const Vector3f& position)
{
    m_MeasuredPosition = position;
    m_MeasuredSteps = GetTimeManager().GetFixedTime().m_CurFrameTime;
    m_MeasuredVelocity = m_VelocityWithJumps = Vector3f::kZero;
}

/// Scripts move things in frames or in fixed steps, and cameras follow what either has moved. Only one of the two ways
/// to measure it is steady: the one that is more like before.
void AudioBehaviour::MeasureVelocity(const Vector3f& position)
{
    constexpr float kLargestChange = 40; // what changes more from one update to the next jumps, if only across a room
    const TimeManager& time = GetTimeManager();
    const float inverseDeltaTime = time.GetActiveTime().m_InvDeltaTime;
    const double steps = time.GetFixedTime().m_CurFrameTime;
    const auto stepTime = float(steps - std::exchange(m_MeasuredSteps, steps));
    const Vector3f way = position - m_MeasuredPosition;
    if (way == Vector3f::kZero && stepTime <= 0 && inverseDeltaTime > 0)
        return; // the next step may move it
    Vector3f velocity = way * inverseDeltaTime;
    if (stepTime > 0 && SqrMagnitude(way / stepTime - m_MeasuredVelocity) < SqrMagnitude(velocity - m_MeasuredVelocity))
        velocity = way / stepTime;
    const auto isLike = [&](const Vector3f& known)
    { return SqrMagnitude(velocity - known) <= kLargestChange * kLargestChange; };
    if (isLike(m_MeasuredVelocity) || isLike(m_VelocityWithJumps)) // who is as fast twice in a row really is
        m_MeasuredVelocity = velocity;
    m_VelocityWithJumps = velocity;
    m_MeasuredPosition = position;
}
