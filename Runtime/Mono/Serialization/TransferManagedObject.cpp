#include "Runtime/Mono/Serialization/TransferManagedObject.h"

#include "Runtime/Serialize/TransferFamiliesAll.h"

// Provisional: transfers nothing yet.
template <class TransferFunction>
bool TransferManagedObject(TransferFunction&, ScriptingObjectPtr, ScriptingClassPtr, CachedClassCommandSet*,
                           std::unique_ptr<ManagedReferenceRegistry>*)
{
    return true;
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
