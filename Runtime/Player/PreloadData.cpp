/*
 * Transfers the preload list's fields, one template serving both reading and writing.
 */
#include "Runtime/Player/PreloadData.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/WeakReferencesAttribute.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void PreloadData::Transfer(TransferFunction& transfer)
{
    // The base class goes first; keep order and names in step with data already written.
    Super::Transfer(transfer);
    transfer.Transfer(m_Assets, "m_Assets");
    transfer.Transfer(m_Dependencies, "m_Dependencies");
    transfer.Transfer(m_ExplicitDataLayout, "m_ExplicitDataLayout");
}
IMPLEMENT_OBJECT_TRANSFER(PreloadData)
REGISTER_NATIVE_CLASS(PreloadData, "Core", {}, "", {&kWeakReferencesAttribute, 1})
