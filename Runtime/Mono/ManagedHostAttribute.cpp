/*
 * The address of this one static record is the key.
 */
#include "Runtime/Mono/ManagedHostAttribute.h"

const NativeTypeRecord& ManagedHostAttribute::GetKind()
{
    static constinit NativeTypeRecord kind;
    return kind;
}
