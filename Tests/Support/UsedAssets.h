#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/TransferFlags.h"

#include <vector>

// What stays in memory when unused assets go, by instance ID.

/// Finds what systems use that are no objects.
inline std::vector<int32_t> FindUsedAssets()
{
    dynamic_array<int32_t> used(kMemTempAlloc);
    GetGCRootCallbacks().Invoke(used);
    return {used.begin(), used.end()};
}

/// Finds what an object uses.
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
