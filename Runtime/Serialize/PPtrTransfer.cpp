/*
 * Converts between the instance ID used at run time and the form that a transfer family needs.
 * Remapping and JSON deal with the ID itself; the other families transfer a pair of file index and
 * path ID. For stored objects that pair is looked up before writing and resolved again after
 * reading.
 */
#include "Runtime/Serialize/PPtrTransfer.h"

#include "Runtime/Serialize/JSONRead.h"
#include "Runtime/Serialize/JSONWrite.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/ReferenceResolver.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

template <class TransferFunction>
void TransferReference(int32_t& instanceID, TransferFunction& transfer)
{
    if constexpr (TransferFunction::kIsRemapping)
    {
        transfer.RemapReference(instanceID);
    }
    else if constexpr (TransferFunction::kIsJSON)
    {
        transfer.Transfer(instanceID, "instanceID");
    }
    else
    {
        // Bytes that stay in memory hold the instance ID itself.
        const bool isStored = transfer.HasFlag(kTransferOfObject);
        // Outside stored objects the file index carries the instance ID and the path ID is 0, so
        // -1204 travels as -1204 and 0, with no lookup on either side.
        LocalSerializedObjectIdentifier identifier = {instanceID, 0};
        if (TransferFunction::kIsWriting && isStored)
            identifier = GetPersistentManager()->InstanceIDToLocalSerializedObjectIdentifier(instanceID);
        transfer.Transfer(identifier.localSerializedFileIndex, "m_FileID", kMetaHidden | kMetaNotAnimatable);
        transfer.Transfer(identifier.pathID, "m_PathID", kMetaHidden | kMetaNotAnimatable);
        if constexpr (TransferFunction::kIsReading)
        {
            if (!isStored)
                instanceID = identifier.localSerializedFileIndex;
            else if (ReferenceResolver* resolver = ReferenceResolver::Current())
                instanceID = resolver->ResolveInstanceID(identifier);
            else
                instanceID = GetPersistentManager()->LocalSerializedObjectIdentifierToInstanceID(identifier);
        }
    }
}

// The header declares these as extern and shows no body, so a further family needs a line in both
// places, or it won't link.
template void TransferReference(int32_t&, StreamedBinaryWrite&);
template void TransferReference(int32_t&, StreamedBinaryRead&);
template void TransferReference(int32_t&, PPtrRemapTransfer&);
template void TransferReference(int32_t&, TypeTreeGenerator&);
template void TransferReference(int32_t&, SafeBinaryRead&);
template void TransferReference(int32_t&, JSONWrite&);
template void TransferReference(int32_t&, JSONRead&);
