#pragma once

#include "Runtime/GfxDevice/SharedObject.h"

/// Takes over the reference that the caller has, such as the first one of a new object:
///
///     const auto map = Adopt(NewWithLabel<ShadowMap>(kMemTempJobAlloc, light, cull, receivers));
template <class T>
SharedObjectRef<T> Adopt(T* object)
{
    SharedObjectRef<T> reference(object);
    if (object)
        object->Release();
    return reference;
}
