/*
 * Turns the question which systems watch a transform into table lookups. Add gives a system's bit
 * to each class found for the given one, so GetSystemsFor needs just one index, and Update joins
 * the bits of a game object's components.
 */
#include "Runtime/Transform/ComponentTypeInterests.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

template <class Mask>
void ComponentTypeInterests<Mask>::Add(const NativeTypeRecord& type, Mask system)
{
    dynamic_array<const NativeTypeRecord*> types(kMemTempAlloc);
    TypeRegistry::FindAllDerivedClasses(type, types, true);
    for (const NativeTypeRecord* derived : types)
        m_SystemsByType[derived->runtimeTypeIndex] |= system;
    m_Systems |= system;
}

template <class Mask>
void ComponentTypeInterests<Mask>::Remove(Mask system)
{
    for (Mask& systems : m_SystemsByType)
        systems &= ~system;
    m_Systems &= ~system;
}

template <class Mask>
Mask ComponentTypeInterests<Mask>::GetSystemsFor(const Component& component) const
{
    return m_SystemsByType[component.GetRuntimeTypeIndex()];
}

template <class Mask>
Mask ComponentTypeInterests<Mask>::Update(Mask mask, const Transform& transform) const
{
    // Drops all bits set by class and finds them anew: with m_Systems 0110, a mask of 1010 keeps
    // only 1000.
    mask = (mask & ~m_Systems) | GetSystemsFor(transform);
    if (const GameObject* gameObject = transform.GetGameObjectPtr())
        for (const Component& component : gameObject->GetComponents())
        {
            if (!component.Is<Transform>()) // it may be about to be replaced
                mask |= GetSystemsFor(component);
        }
    return mask;
}

// The template bodies are visible only here, so another mask type needs its own line.
template class ComponentTypeInterests<uint32_t>;
template class ComponentTypeInterests<uint64_t>;
