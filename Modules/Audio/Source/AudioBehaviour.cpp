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
    m_MeasuredFrame = GetTimeManager().GetDynamicTime().m_CurFrameTime;
    m_MeasuredStep = GetTimeManager().GetFixedTime().m_CurFrameTime;
    m_MeasuredVelocity = {};
}

void AudioBehaviour::MeasureVelocity(const Vector3f& position)
{
    const auto getPassed = [](double& last, const TimeHolder& clock)
    { return float(clock.m_CurFrameTime - std::exchange(last, clock.m_CurFrameTime)); };
    const float inFrames = getPassed(m_MeasuredFrame, GetTimeManager().GetDynamicTime());
    const float inSteps = getPassed(m_MeasuredStep, GetTimeManager().GetFixedTime());
    const Vector3f way = position - std::exchange(m_MeasuredPosition, position);
    if (way != Vector3f::kZero || (inFrames > 0) == (inSteps > 0)) // otherwise, what moves the object has had no turn
        m_MeasuredVelocity.Measure(way, {inFrames, inSteps});
}
