#include "Runtime/Serialize/PPtrTransfer.h"

#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

template <class TransferFunction>
void TransferReference(int32_t& instanceID, TransferFunction& transfer)
{
    if constexpr (TransferFunction::kIsRemapping)
    {
        transfer.RemapReference(instanceID);
    }
    else
    {
        LocalSerializedObjectIdentifier identifier;
        if constexpr (TransferFunction::kIsWriting)
            identifier = GetPersistentManager()->InstanceIDToLocalSerializedObjectIdentifier(instanceID);
        transfer.Transfer(identifier.localSerializedFileIndex, "m_FileID", kMetaHidden);
        transfer.Transfer(identifier.pathID, "m_PathID", kMetaHidden);
        if constexpr (TransferFunction::kIsReading)
            instanceID = GetPersistentManager()->LocalSerializedObjectIdentifierToInstanceID(identifier);
    }
}

template void TransferReference(int32_t&, StreamedBinaryWrite&);
template void TransferReference(int32_t&, StreamedBinaryRead&);
template void TransferReference(int32_t&, PPtrRemapTransfer&);
template void TransferReference(int32_t&, TypeTreeGenerator&);
template void TransferReference(int32_t&, SafeBinaryRead&);
