#include "Runtime/Serialize/ReplacedClassIDs.h"

#include "Runtime/BaseClasses/TypeRegistry.h"

const NativeTypeRecord& ReplacedClassIDs::GetKind()
{
    static constinit NativeTypeRecord kind;
    return kind;
}

const NativeTypeRecord* ReplacedClassIDs::FindReplacement(int32_t persistentTypeID)
{
    // Asked once for each type in a file, and few classes carry the attribute.
    for (const NativeTypeRecord* type : TypeRegistry::GetRuntimeTypes())
        if (const void* attribute = type->FindAttribute(GetKind()))
            for (const int32_t replaced : static_cast<const ReplacedClassIDs*>(attribute)->persistentTypeIDs)
                if (replaced == persistentTypeID)
                    return type;
    return nullptr;
}
