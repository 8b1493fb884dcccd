#include "Runtime/Mono/Serialization/TransferManagedObject.h"

#include "Runtime/Mono/Serialization/ReferencesBlock.h"
#include "Runtime/Profiler/ProfilerMarker.h"

/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] static ProfilerMarker s_FurtherMarkers[] = {{"RestoreManagedReferences", kProfilerLoading},
                                                             {"AwakeScriptedObjects", kProfilerLoading},
                                                             {"BackupScriptedObjects", kProfilerLoading}};

template <class TransferFunction>
bool TransferManagedObject(TransferFunction& transfer, ScriptingObjectPtr instance, ScriptingClassPtr scriptClass,
                           CachedClassCommandSet* commands, std::unique_ptr<ManagedReferenceRegistry>* references)
{
    const ClassCommandSet& set = commands ? commands->Get(scriptClass) : GetClassCommandSet(scriptClass);
    if constexpr (std::is_same_v<TransferFunction, SafeBinaryRead> || std::is_same_v<TransferFunction, JSONRead>)
        transfer.SetRequestedTypeName(scripting_class_get_name(scriptClass));

    ManagedReferenceTransferState state(references);
    ManagedFieldTransfer(transfer, state).TransferFields(SelectCommands(set, transfer), ManagedValueOwner(instance));
    if (state.IsActive())
    {
        TransferReferencesBlock(transfer, state);
        if (!state.hasFailed)
            state.RunCallbacks(instance);
    }
    if (std::is_same_v<TransferFunction, SafeBinaryRead> && state.hasFailed)
        LogError("Should not occur! Internal logic error: please report bug.");
    return !state.hasFailed;
}

template bool TransferManagedObject(StreamedBinaryWrite&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(StreamedBinaryRead&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(PPtrRemapTransfer&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(TypeTreeGenerator&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(SafeBinaryRead&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(JSONWrite&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(JSONRead&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
