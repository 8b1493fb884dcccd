#pragma once

#include "Runtime/BaseClasses/Object.h"

/// Starts what native objects need: the classes of the engine and of the test, the object registry, the manager
/// context. The thread becomes the main thread. Stops all that in the end.
///
///     class TagManagerTest : public testing::Test, ObjectSystem
///     {
///         TagManager& tags = *MakeObject<TagManager>();
///     };
struct ObjectSystem
{
    ObjectSystem();
    ObjectSystem(const ObjectSystem&) = delete;
    ~ObjectSystem();

protected:
    static void DestroyAllObjects();
};

/// Makes an object, from any thread. It belongs to the registry; what a test leaves there is destroyed with the object
/// system.
template <class T>
T* MakeObject()
{
    return static_cast<T*>(Object::Produce(T::GetClassType(), T::GetClassType(), 0, kMemBaseObject, {}));
}
