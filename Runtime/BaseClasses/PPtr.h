#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Serialize/PPtrTransfer.h"

/// A reference to an object that may not be in memory: dereferencing it loads the object. Holds the instance ID alone.
///
///     PPtr<Material> m_Material;
///     if (Material* material = m_Material)
///
/// Main thread only, except for what deals with the ID alone.
template <class T>
class PPtr
{
public:
    constexpr PPtr() = default;
    constexpr explicit PPtr(int32_t instanceID) : m_InstanceID(instanceID) {}
    PPtr(const T* object) : m_InstanceID(Object::PointerToID(object)) {}

    /// Null when there is no such object, or it is of another class.
    operator T*() const { return dynamic_object_cast<T>(Object::IDToPointer(m_InstanceID)); }
    T* operator->() const { return *this; }

    int32_t GetInstanceID() const { return m_InstanceID; }
    void SetInstanceID(int32_t instanceID) { m_InstanceID = instanceID; }
    bool IsNull() const { return m_InstanceID == 0; }

    bool operator==(const PPtr&) const = default;

    static const char* GetTypeString() { return PPtrTypeString<T>::kText.data(); }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        TransferReference(m_InstanceID, transfer);
    }

private:
    int32_t m_InstanceID = 0;
};
