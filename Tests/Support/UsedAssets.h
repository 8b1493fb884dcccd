#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/TransferFlags.h"

#include <vector>

/// What an object keeps in memory when unused assets go, by instance ID.
inline std::vector<int32_t> FindUsedAssets(Object& object)
{
    struct References : InstanceIDRemapper
    {
        int32_t Remap(int32_t instanceID, uint32_t) override
        {
            found.push_back(instanceID);
            return instanceID;
        }
        std::vector<int32_t> found;
    } references;
    PPtrRemapTransfer transfer(kTransferForUnusedAssets, references, false);
    object.VirtualTransferRemapPPtrs(transfer);
    return references.found;
}
