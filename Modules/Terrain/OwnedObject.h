#pragma once

#include "Runtime/BaseClasses/Object.h"

#include <utility>

/// The flags of textures that scripts may come by, but not destroy.
constexpr uint32_t kHiddenAndLasting = kHiddenAndNeverSaved | kHideFlagIsResetting;

/// A texture or a material that terrains have made for themselves, and destroy. Somebody else may destroy it first:
/// then this is null. Main thread only.
template <class T>
class OwnedObject
{
public:
    using bitwise_movable = OwnedObject;

    OwnedObject() = default;
    explicit OwnedObject(T* object) : m_InstanceID(Object::PointerToID(object)) {}
    OwnedObject(OwnedObject&& other) noexcept : m_InstanceID(std::exchange(other.m_InstanceID, 0)) {}
    OwnedObject& operator=(OwnedObject other) noexcept
    {
        std::swap(m_InstanceID, other.m_InstanceID);
        return *this;
    }
    ~OwnedObject() { Reset(); }

    operator T*() const { return m_InstanceID ? static_cast<T*>(Object::FindLoaded(m_InstanceID)) : nullptr; }
    T* operator->() const { return *this; }
    void Reset()
    {
        if (const int32_t id = std::exchange(m_InstanceID, 0))
            DeleteObjectInternal(Object::FindLoaded(id));
    }

private:
    int32_t m_InstanceID = 0;
};
