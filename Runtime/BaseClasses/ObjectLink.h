#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Serialize/PPtrTransfer.h"
#include "Runtime/Serialize/TransferFlags.h"

/// A plain pointer that is stored as a reference. For objects that live and load together, such as a game object and
/// its components: the link is followed once, when it is read, and is null when it leads nowhere or to another class.
/// What is loaded apart takes a PPtr.
template <class T>
class ObjectLink
{
public:
    constexpr ObjectLink(T* object = nullptr) : m_Object(object) {}
    operator T*() const { return m_Object; }
    T* operator->() const { return m_Object; }

    static const char* GetTypeString() { return PPtrTypeString<T>::kText.data(); }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        int32_t instanceID = Object::PointerToID(m_Object);
        TransferReference(instanceID, transfer);
        bool changed = TransferFunction::kIsReading;
        if constexpr (TransferFunction::kIsRemapping)
            changed = transfer.IsWritingBack();
        if (changed)
            m_Object =
                dynamic_object_cast<T>(Object::IDToPointerForRead(instanceID, transfer.HasFlag(kTransferThreaded)));
    }

private:
    T* m_Object;
};
