#pragma once

#include "Runtime/Mono/Serialization/ManagedReferenceRegistry.h"

// The ids that an engine object keeps for what its script's [SerializeReference] fields refer to, as scripts ask for
// and set them. The object is named by its instance ID, and loaded if need be. Main thread.

/// Returns false, with the reason in the log, when the script object cannot have the id.
bool SetManagedReferenceIdForObject(int32_t hostInstanceID, ScriptingObjectPtr object, RefId id);
/// Returns kNoRefId when it has none.
RefId GetManagedReferenceIdForObject(int32_t hostInstanceID, ScriptingObjectPtr object);
ScriptingObjectPtr GetManagedReference(int32_t hostInstanceID, RefId id);
dynamic_array<RefId> GetManagedReferenceIdsForObject(int32_t hostInstanceID);
