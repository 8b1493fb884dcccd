#include "Modules/Audio/Source/AudioBehaviour.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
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
