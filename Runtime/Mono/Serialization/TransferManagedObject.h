#pragma once

#include "Runtime/Mono/Serialization/ClassCommandSet.h"
#include "Runtime/Mono/Serialization/ManagedReferenceRegistry.h"
#include "Runtime/Serialize/TransferFamilies.h"

#include <memory>

/// Transfers the stored fields of a script object, then the objects that its [SerializeReference] fields refer to:
///
///     if (ScriptingObjectPtr instance = m_Host.GetInstance())
///         if (!TransferManagedObject(transfer, instance, cache->scriptClass, &cache->commands, &m_Host.references))
///             m_Host.ReleaseInstance();
///
/// Returns false when reading failed; why is in the log. The object is then half read and must not be used.
///
/// `commands` saves the search for the class's layout. `references` is where the owner keeps the ids of referenced
/// objects: made here when the first one is met; without it, ids last for this transfer alone. The thread is attached
/// to the scripting runtime.
template <class TransferFunction>
bool TransferManagedObject(TransferFunction& transfer, ScriptingObjectPtr instance, ScriptingClassPtr scriptClass,
                           CachedClassCommandSet* commands = nullptr,
                           std::unique_ptr<ManagedReferenceRegistry>* references = nullptr);

extern template bool TransferManagedObject(StreamedBinaryWrite&, ScriptingObjectPtr, ScriptingClassPtr,
                                           CachedClassCommandSet*, std::unique_ptr<ManagedReferenceRegistry>*);
extern template bool TransferManagedObject(StreamedBinaryRead&, ScriptingObjectPtr, ScriptingClassPtr,
                                           CachedClassCommandSet*, std::unique_ptr<ManagedReferenceRegistry>*);
extern template bool TransferManagedObject(PPtrRemapTransfer&, ScriptingObjectPtr, ScriptingClassPtr,
                                           CachedClassCommandSet*, std::unique_ptr<ManagedReferenceRegistry>*);
extern template bool TransferManagedObject(TypeTreeGenerator&, ScriptingObjectPtr, ScriptingClassPtr,
                                           CachedClassCommandSet*, std::unique_ptr<ManagedReferenceRegistry>*);
extern template bool TransferManagedObject(SafeBinaryRead&, ScriptingObjectPtr, ScriptingClassPtr,
                                           CachedClassCommandSet*, std::unique_ptr<ManagedReferenceRegistry>*);
extern template bool TransferManagedObject(JSONWrite&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                           std::unique_ptr<ManagedReferenceRegistry>*);
extern template bool TransferManagedObject(JSONRead&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                                           std::unique_ptr<ManagedReferenceRegistry>*);
