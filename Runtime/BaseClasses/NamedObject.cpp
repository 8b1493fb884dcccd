#include "Runtime/BaseClasses/NamedObject.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void NamedObject::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    core::string name(m_Name.c_str(), kMemTempAlloc);
    transfer.Transfer(name, "m_Name", kMetaHidden | kMetaNotInJSON);
    if constexpr (TransferFunction::kIsReading)
        m_Name.Assign(name, kMemString);
}
IMPLEMENT_OBJECT_TRANSFER(NamedObject)
REGISTER_ABSTRACT_CLASS(EditorExtension, "Core")
REGISTER_ABSTRACT_CLASS(NamedObject, "Core")

void NamedObject::SetName(const char* name)
{
    if (m_Name == name)
        return;
    m_Name.Assign(name, GetMemoryLabel());
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(this);
}
