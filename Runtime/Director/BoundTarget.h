#pragma once

#include "Runtime/GameCode/GameObject.h"

/// Finds what an output needs in the object that it is bound to: its component of a class, or the object itself if it
/// is one.
template <class T>
T* FindBoundTarget(Object* bound)
{
    if (const GameObject* gameObject = dynamic_object_cast<GameObject>(bound))
        return gameObject->GetComponent<T>();
    return dynamic_object_cast<T>(bound);
}
