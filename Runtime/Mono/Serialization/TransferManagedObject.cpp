/*
 * Instantiates the managed object transfer for seven transfer families, so that the header's
 * extern declarations have definitions to link against. The template's body is included here, and
 * callers that need only these families can do with the header. The marker table beside them takes
 * no part in the transfer.
 */
#include "Runtime/Mono/Serialization/TransferManagedObject.h"

#include "Runtime/Mono/Serialization/TransferManagedObjectBody.h"
#include "Runtime/Profiler/ProfilerMarker.h"

/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] static ProfilerMarker s_FurtherMarkers[] = {{"RestoreManagedReferences", kProfilerLoading},
                                                             {"AwakeScriptedObjects", kProfilerLoading},
                                                             {"BackupScriptedObjects", kProfilerLoading}};

// The header tells its includers not to instantiate this signature themselves. If a family is
// declared there and dropped here, its callers fail at link time.
template bool TransferManagedObject(StreamedBinaryWrite&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(StreamedBinaryRead&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(PPtrRemapTransfer&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(TypeTreeGenerator&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
// For this family and for JSONRead the body also compiles a call to SetRequestedTypeName, so both
// classes must keep that method.
template bool TransferManagedObject(SafeBinaryRead&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(JSONWrite&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
template bool TransferManagedObject(JSONRead&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                    std::unique_ptr<ManagedReferenceRegistry>*);
