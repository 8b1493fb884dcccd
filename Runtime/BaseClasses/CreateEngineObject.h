#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/Object.h"

/// An asset that no file holds: registered, with its defaults, and awake. For what the engine makes itself there are
/// the hide flags.
///
///     auto* texture = CreateEngineObject<Texture2D>();
template <class T>
T* CreateEngineObject(uint32_t hideFlags = 0)
{
    T* object = NewWithLabel<T>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    object->AllocateAndAssignInstanceID();
    object->Reset();
    object->AwakeFromLoad(kAwakeInstantiated);
    if (hideFlags != 0)
        object->SetHideFlags(hideFlags);
    return object;
}
