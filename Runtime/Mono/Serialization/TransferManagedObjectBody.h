/*
 * Runs a class's commands over one instance, then the block of referenced objects, then the
 * callbacks. One state object goes through all three steps and carries failure to the return
 * value.
 */
#pragma once

#include "Runtime/Mono/Serialization/ReferencesBlock.h"
#include "Runtime/Mono/Serialization/TransferManagedObject.h"

// Include it in source files that run the fields of script objects with a family of their own.

template <class TransferFunction>
bool TransferManagedObject(TransferFunction& transfer, ScriptingObjectPtr instance, ScriptingClassPtr scriptClass,
                           CachedClassCommandSet* commands, std::unique_ptr<ManagedReferenceRegistry>* references)
{
    const ClassCommandSet& set = commands ? commands->Get(scriptClass) : GetClassCommandSet(scriptClass);
    if constexpr (std::is_same_v<TransferFunction, SafeBinaryRead> || std::is_same_v<TransferFunction, JSONRead>)
        transfer.SetRequestedTypeName(scripting_class_get_name(scriptClass));

    ManagedReferenceTransferState state(references);
    ManagedFieldTransfer(transfer, state).TransferFields(SelectCommands(set, transfer), ManagedValueOwner(instance));
    // Asked only after the fields, because it is their transfer that is handed the state.
    if (state.IsActive())
    {
        TransferReferencesBlock(transfer, state);
        // A failed transfer leaves the object half read, so no callback may see it.
        if (!state.hasFailed)
            state.RunCallbacks(instance);
    }
    if (std::is_same_v<TransferFunction, SafeBinaryRead> && state.hasFailed)
        LogError("Should not occur! Internal logic error: please report bug.");
    return !state.hasFailed;
}
