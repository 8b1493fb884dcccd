/*
 * Answers from a chain of scopes, innermost first, whether a component, or anything on or below a
 * game object, is in use right now.
 */
#include "Runtime/GameCode/ComponentInUse.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

ComponentInUse* ComponentInUse::s_Innermost = nullptr;

bool ComponentInUse::IsInUse(const Component& component)
{
    for (const ComponentInUse* scope = s_Innermost; scope; scope = scope->m_Outer)
        if (&scope->m_Component == &component)
            return true;
    return false;
}

bool ComponentInUse::IsAnyInUse(const GameObject& gameObject)
{
    // Climbs from each protected component to its root, so the cost follows the depth, not the
    // number of objects below gameObject.
    for (const ComponentInUse* scope = s_Innermost; scope; scope = scope->m_Outer)
        for (const Transform* transform = scope->m_Component.GetGameObject().GetTransform(); transform;
             transform = transform->GetParent())
            if (transform->GetGameObjectPtr() == &gameObject)
                return true;
    return false;
}
