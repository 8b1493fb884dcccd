#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/DynamicArray.h"

/// Finds all objects of a class and of those derived from it:
///
///     for (Camera* camera : FindAllObjects<Camera>())
///         camera->ResetAspect();
///
/// They come in no order; `FindAllObjectsInOrder` sorts them by their instance IDs. A loop that may destroy objects it
/// has yet to visit takes `Object::FindAllDerivedObjectIDs` instead. Main thread only.
template <class T>
dynamic_array<T*> FindAllObjects(bool isSorted = false)
{
    dynamic_array<Object*> objects(kMemTempAlloc);
    Object::FindObjectsOfType(T::GetClassType(), objects, isSorted);
    dynamic_array<T*> found(kMemTempAlloc);
    found.reserve(objects.size());
    for (Object* object : objects)
        found.push_back(static_cast<T*>(object));
    return found;
}

template <class T>
dynamic_array<T*> FindAllObjectsInOrder()
{
    return FindAllObjects<T>(true);
}
