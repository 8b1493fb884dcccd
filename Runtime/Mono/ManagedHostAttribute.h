#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"
#include "Runtime/Mono/ScriptingTypes.h"

class ScriptHost;

/// Carried by native classes whose objects hold a script object: script components first of all.
struct ManagedHostAttribute
{
    ScriptHost* (*getHost)(Object& object);
    /// Gives a loaded object its script, and so its script object: a new one unless there is one. Called on a loading
    /// thread.
    void (*setScript)(Object& object, int32_t scriptInstanceID, ScriptingObjectPtr existing);
    int32_t (*getExecutionOrder)(Object& object); ///< that of the script; 0 without one

    static const NativeTypeRecord& GetKind();

    /// Returns null when the class has none. Classes derived from one with a host must have an attribute of their own.
    static const ManagedHostAttribute* Of(const NativeTypeRecord& type)
    {
        return static_cast<const ManagedHostAttribute*>(type.FindAttribute(GetKind()));
    }
};
