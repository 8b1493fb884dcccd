#include "Modules/Audio/Source/AudioBehaviour.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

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
    m_MeasuredVelocity = m_VelocityWithJumps = Vector3f::kZero;
}

void AudioBehaviour::MeasureVelocity(const Vector3f& position)
{
    constexpr float kLargestChange = 40; // what changes more from one update to the next jumps, if only across a room
    const Vector3f velocity = (position - m_MeasuredPosition) * GetTimeManager().GetActiveTime().m_InvDeltaTime;
    const auto isLike = [&](const Vector3f& known)
    { return SqrMagnitude(velocity - known) <= kLargestChange * kLargestChange; };
    if (isLike(m_MeasuredVelocity) || isLike(m_VelocityWithJumps)) // who is as fast twice in a row really is
        m_MeasuredVelocity = velocity;
    m_VelocityWithJumps = velocity;
    m_MeasuredPosition = position;
}
